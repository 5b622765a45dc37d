/* A file that processes write through memory and by calls, and cut, against a byte model. */
#include "check.h"
#include "children.h"
#include <fcntl.h>
#include <signal.h>
#include <string.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

// One file is changed by calls, through a shared mapping and by cuts, and the same changes are
// made to a byte array that all processes share; compare() holds calls, mapping and array against
// each other. The array has no lock, so processes take turns, or the parent fills it in after the
// children have ended. The order in main() matters: keep_private() needs the bytes that
// write_together() leaves, copy_within() needs the full length, and read_behind_the_end() cuts it.
// The last two tests use files of their own, but the very last borrows the array as shared memory.
static constexpr unsigned PAGE = 8192, MOST = 9 * PAGE, PROCESSES = 3;

// Bytes from size on are kept zero, because a file that grows shows zeros there. So growing only
// has to change size.
struct model {
    unsigned state, size;
    unsigned char bytes[MOST];
};

static model *wanted;
static unsigned char *mapped; /* shared, as long as the file ever gets */
static int fd;

// The state is shared, so what a child draws is not drawn again by its parent. It must not be
// zero, as shifts and XORs would leave it zero for good; limit must not be zero either.
static unsigned below(unsigned limit)
{
    unsigned &s = wanted->state;
    s ^= s << 13;
    s ^= s >> 17;
    s ^= s << 5;
    return s % limit;
}

static void resize(unsigned size)
{
    CHECK(ftruncate(fd, size) == 0);
    // Cut from 5000 to 100 and lengthened again, the file must not show its old bytes 100 to 4999.
    if (size < wanted->size)
        memset(wanted->bytes + size, 0, MOST - size);
    wanted->size = size;
}

static void change()
{
    unsigned char data[3000];
    // At most 70727 + 3000 = 73727, so a change ends within MOST, and within the mapping.
    const unsigned at = below(MOST - sizeof(data)), length = 1 + below(sizeof(data));
    memset(data, int(below(256)), length);
    switch (below(4)) {
    case 0:
        resize(below(MOST));
        return;
    case 1:
        CHECK(pwrite(fd, data, length, at) == int(length));
        // A write that begins behind the end leaves a gap, which is zero in the file and already
        // zero in the model.
        if (at + length > wanted->size)
            wanted->size = at + length;
        break;
    default:
        // A store does not lengthen a file, and on a page wholly behind the end it raises SIGBUS.
        if (at + length > wanted->size) {
#ifdef __mips__ /* not every machine forgets what is behind the end of a file */
            // The rest of the last page is made dirty: for size 8200 that is 8184 bytes, for a
            // multiple of PAGE none. The model stays zero there, so these bytes must not show when
            // the file grows.
            memset(mapped + wanted->size, data[0], -wanted->size % PAGE);
#endif
            return;
        }
        memcpy(mapped + at, data, length);
    }
    memcpy(wanted->bytes + at, data, length);
}

static void compare()
{
    static unsigned char read_back[MOST];
    // MOST is asked for, not size, so that a file longer than the model is noticed too.
    CHECK(pread(fd, read_back, MOST, 0) == int(wanted->size));
    CHECK(memcmp(read_back, wanted->bytes, wanted->size) == 0);
    CHECK(memcmp(mapped, wanted->bytes, wanted->size) == 0);
}

static void take_turns()
{
    for (int turn = 0; turn < 60; turn++) {
        const pid_t pid = started(fork());
        for (int i = 0; i < 8; i++)
            if (pid == 0)
                change();
        if (pid == 0) {
            compare();
            _exit(failed_checks != 0);
        }
        int status;
        // The parent goes on only when the child has ended; otherwise both would change the model
        // at once.
        CHECK(wait(&status) == pid && status == 0);
        change();
        compare();
    }
}

/* Each has every third byte: whoever wrote back more than its own would harm the others. */
static void write_together()
{
    resize(MOST);
    for (unsigned self = 0; self < PROCESSES; self++)
        if (started(fork()) == 0) {
            for (unsigned at = self; at < MOST; at += PROCESSES) {
                const unsigned char byte = static_cast<unsigned char>(at * 7 + self);
                // Stretches of 512 bytes alternate: byte 100 goes through the call, byte 513
                // through memory. Each page thus gets both kinds of writes from all processes.
                if (at / 512 % 2)
                    mapped[at] = byte;
                else
                    CHECK(pwrite(fd, &byte, 1, at) == 1);
            }
            _exit(failed_checks != 0);
        }
    int status;
    while (wait(&status) > 0)
        CHECK(status == 0);
    // The writer of a byte was at % PROCESSES. Byte 100 is 700 + 1 = 701, which is stored as 189.
    for (unsigned at = 0; at < MOST; at++)
        wanted->bytes[at] = static_cast<unsigned char>(at * 7 + at % PROCESSES);
    compare();
}

/* What is read or written is memory that shows the same file, of which nothing is mapped yet. */
static void copy_within()
{
    CHECK(munmap(mapped, MOST) == 0);
    mapped = static_cast<unsigned char *>(
        mmap(nullptr, MOST, PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0));
    // Source and destination never overlap, as memcpy() on the model demands.
    static constexpr struct {
        unsigned to, from, length;
    } copies[] = {{100, 3 * PAGE - 100, 2 * PAGE}, {6 * PAGE + 7, PAGE, PAGE}, {4000, 10, 50}};
    for (const auto &[to, from, length] : copies) {
        CHECK(pwrite(fd, mapped + from, length, to) == int(length));
        memcpy(wanted->bytes + to, wanted->bytes + from, length);
        // Reading from one byte further on makes the way back a change: the byte at from gets what
        // was at from + 1.
        CHECK(pread(fd, mapped + from, length, to + 1) == int(length));
        memcpy(wanted->bytes + from, wanted->bytes + to + 1, length);
    }
    void *volatile nowhere = reinterpret_cast<void *>(16); /* which the compiler would notice */
    // It must fail without a trace; compare() would show a change at 50.
    CHECK(pwrite(fd, nowhere, PAGE, 50) == -1);
    compare();
}

static void keep_private()
{
    void *at = mmap(nullptr, MOST, PROT_READ | PROT_WRITE, MAP_PRIVATE, fd, 0);
    auto *own = static_cast<unsigned char *>(at);
    for (unsigned i = 0; i < MOST; i += PAGE)
        own[i] = static_cast<unsigned char>(~wanted->bytes[i]);
    compare();
    for (unsigned i = 0; i < MOST; i += PAGE)
        mapped[i] = wanted->bytes[i] = 5;
    // The model holds 5 here by now, so the old byte is computed again from the pattern of
    // write_together(). For i = 8192 that is 2, and its complement is 253.
    for (unsigned i = 0; i < MOST; i += PAGE)
        CHECK(own[i] == static_cast<unsigned char>(~((i * 7 + i % PROCESSES) & 0xff)));
    CHECK(munmap(own, MOST) == 0);
}

static void read_behind_the_end()
{
#ifdef __mips__
    constexpr unsigned BEHIND = 2 * PAGE;
#else /* other machines may have larger pages */
    constexpr unsigned BEHIND = 8 * PAGE;
#endif
    resize(PAGE);
    if (started(fork()) == 0) {
        signal(SIGBUS, [](int) { _exit(7); });
        // The child ends with 7 if the signal comes, else with the byte that it could read.
        _exit(static_cast<volatile unsigned char *>(mapped)[BEHIND]);
    }
    int status;
    wait(&status);
    print("behind the end: ", WEXITSTATUS(status));
}

/* Its last page can be written already when the file gets a hole there. What stays is the file. */
static void store_into_hole()
{
    const int grown = open("grown", O_CREAT | O_TRUNC | O_RDWR, 0644);
    auto *at = static_cast<unsigned char *>(
        mmap(nullptr, 3 * PAGE, PROT_READ | PROT_WRITE, MAP_SHARED, grown, 0));
    CHECK(ftruncate(grown, 1000) == 0);
    at[999] = 1;
    CHECK(ftruncate(grown, 3 * PAGE) == 0);
    // This is on the page that at[999] has made dirty, while PAGE + 1000 is on one that nobody has
    // touched. The third page stays a hole.
    at[PAGE - 1000] = 2;
    at[PAGE + 1000] = 3;
    CHECK(munmap(at, 3 * PAGE) == 0);
    close(grown);
}

/*
 * A pipe's bytes come from memory that the disk has to bring first, and go to such memory. Another
 * process uses the pipe meanwhile.
 */
static void share_pipe_with_slow_process()
{
    constexpr int MANY = PAGE + 3000, FEW = 300;
    const int cold = open("cold", O_CREAT | O_TRUNC | O_RDWR, 0644);
    auto *at = static_cast<unsigned char *>(
        mmap(nullptr, 2 * PAGE, PROT_READ | PROT_WRITE, MAP_SHARED, cold, 0));
    static unsigned char all[MANY + FEW];
    int fds[2], wrong = 0, length = 0;

    CHECK(pipe(fds) == 0 && ftruncate(cold, 2 * PAGE) == 0);
    /* All of its buffer is in memory then. */
    CHECK(write(fds[1], all, sizeof(all)) == int(sizeof(all)));
    CHECK(read(fds[0], all, sizeof(all)) == int(sizeof(all)));
    // Values go from 1 to 251, so the 255 of the other writer can be told apart.
    for (int i = 0; i < MANY; i++)
        at[i] = static_cast<unsigned char>(i % 251 + 1);
    CHECK(msync(at, 2 * PAGE, MS_SYNC | MS_INVALIDATE) == 0);
    const pid_t writer = in_child([&] {
        for (int i = 0; i < FEW; i++) {
            volatile char byte = '\377'; /* so is this */
            CHECK(write(fds[1], const_cast<char *>(&byte), 1) == 1);
        }
    });
    // Nobody reads until both writers are done, so the pipe has to hold all 11492 bytes.
    CHECK(write(fds[1], at, MANY) == MANY);
    expect_success(writer);
    CHECK(read(fds[0], all, sizeof(all)) == int(sizeof(all)));
    // The bytes of the two writers may be mixed in any way, but those from the mapping must keep
    // their order.
    for (unsigned char byte : all)
        if (byte != 255)
            wrong += byte != length++ % 251 + 1;
    CHECK(wrong == 0 && length == MANY);

    /* Each byte gets to one of two readers. */
    CHECK(write(fds[1], all, sizeof(all)) == int(sizeof(all)) && close(fds[1]) == 0);
    CHECK(msync(at, 2 * PAGE, MS_SYNC | MS_INVALIDATE) == 0);
    const pid_t reader = in_child([&] {
        // The child hands over its bytes in the model, which no longer describes the file after
        // this. Its loop ends because the writing end was closed before the fork.
        wanted->size = 0;
        while (read(fds[0], wanted->bytes + wanted->size, 1) == 1)
            wanted->size++;
    });
    const int got = read(fds[0], at, MANY);
    expect_success(reader);
    int sum = 0;
    for (unsigned char byte : all)
        sum += byte;
    for (int i = 0; i < got; i++)
        sum -= at[i];
    for (unsigned i = 0; i < wanted->size; i++)
        sum -= wanted->bytes[i];
    // Who gets which byte is open, so only the number and the sum can be checked.
    CHECK(got + wanted->size == sizeof(all) && sum == 0);
    CHECK(munmap(at, 2 * PAGE) == 0 && unlink("cold") == 0);
    close(cold);
    close(fds[0]);
}

int main()
{
    fd = open("mapped", O_CREAT | O_TRUNC | O_RDWR, 0644);
    wanted = static_cast<model *>(
        mmap(nullptr, sizeof(model), PROT_READ | PROT_WRITE, MAP_ANON | MAP_SHARED, -1, 0));
    wanted->state = 12345;
    mapped = static_cast<unsigned char *>(
        mmap(nullptr, MOST, PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0));
    take_turns();
    write_together();
    keep_private();
    copy_within();
    read_behind_the_end();
    compare();
    store_into_hole();
    share_pipe_with_slow_process();
    CHECK(munmap(mapped, MOST) == 0 && munmap(wanted, sizeof(model)) == 0);
    close(fd);
    return failed_checks != 0;
}
