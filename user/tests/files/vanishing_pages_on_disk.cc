/*
 * Programs write from pages, and read into pages, that another thread takes out of memory again and
 * again. Records that several of them append stay whole.
 */
#include "abi/syscall.h"
#include "children.h"
#include "on_disk.h"
#include "threads.h"
#include <fcntl.h>
#include <string.h>
#include <sys/mman.h>

static constexpr int PROCESSES = 3, RECORDS = 40, MOST = 50000, PAGE = 8192;

/* Its length, and then bytes that tell whose it is. */
struct record {
    int length;
    unsigned char author, number, bytes[MOST];
};

static record *memory;

static void take_pages_away(int)
{
    for (;;) {
        msync(memory, sizeof(record), MS_INVALIDATE | MS_SYNC);
        sleep_milliseconds(20);
    }
}

/* What is too long to stay together has no gaps either, and nothing twice. */
static void append_much(int author)
{
    constexpr int pieces = 4, length = pieces * sizeof(record);
    char name[] = "much0";
    name[4] += author;
    const int fd = open(name, O_WRONLY | O_CREAT | O_APPEND, 0600);
    const std::uint32_t start = vaddr_t(memory), size = sizeof(record);
    const std::uint32_t all[] = {start, size, start, size, start, size, start, size};
    for (int i = 1; i <= 4; i++) {
        CHECK(thread_call(SYS_writev, fd, all, pieces) == length);
        CHECK(lseek(fd, 0, SEEK_END) == i * length);
    }
    close(fd);
    unlink(name);
}

static void write_records(int author)
{
    static thread taker;
    char name[] = "memory0";
    name[6] += author;
    const int own = open(name, O_RDWR | O_CREAT, 0600), fd = open("records", O_WRONLY | O_APPEND);
    CHECK(ftruncate(own, sizeof(record)) == 0);
    memory = static_cast<record *>(
        mmap(nullptr, sizeof(record), PROT_READ | PROT_WRITE, MAP_SHARED, own, 0));
    CHECK(memory != MAP_FAILED);
    start_thread(&taker, take_pages_away, 0);
    for (int i = 0; i < RECORDS; i++) {
        const std::uint32_t length = 6 + (i * 7919 + author * 104729) % MOST, half = length / 2;
        memory->length = length;
        memory->author = author;
        memory->number = i;
        memset(memory->bytes, author * 64 + i, length - 6);
        const vaddr_t start = vaddr_t(memory);
        const std::uint32_t pieces[] = {start, half, start + half, length - half};
        CHECK((i % 2 ? thread_call(SYS_writev, fd, pieces, 2) : write(fd, memory, length)) ==
              int(length));
    }
    append_much(author);
    unlink(name);
}

/* By way of a mapping whose pages go, too. */
static int find_records()
{
    static thread taker;
    int found = 0, next[PROCESSES] = {};
    const int fd = open("records", O_RDONLY), own = open("memory", O_RDWR | O_CREAT, 0600);
    CHECK(ftruncate(own, sizeof(record)) == 0);
    memory = static_cast<record *>(
        mmap(nullptr, sizeof(record), PROT_READ | PROT_WRITE, MAP_SHARED, own, 0));
    start_thread(&taker, take_pages_away, 0);
    while (read(fd, memory, 6) == 6) {
        const int author = memory->author, number = memory->number, rest = memory->length - 6;
        if (author >= PROCESSES || number != next[author] || rest < 0 || rest > MOST ||
            read(fd, memory->bytes, rest) != rest)
            break;
        int right = 0;
        while (right < rest && memory->bytes[right] == (author * 64 + number) % 256)
            right++;
        if (right < rest)
            break;
        next[author]++;
        found++;
    }
    return found;
}

/* Of any length, as long as its memory stays. */
static void append_long_records()
{
    static char data[9 << 17];
    const int fd = open("long", O_RDWR | O_CREAT | O_APPEND, 0600);
    pid_t writers[PROCESSES];
    for (int i = 0; i < PROCESSES; i++)
        writers[i] = in_child([=] {
            memset(data, 'a' + i, sizeof(data));
            for (int record = 0; record < 2; record++)
                CHECK(write(fd, data, sizeof(data)) == sizeof(data));
        });
    for (const pid_t writer : writers)
        expect_success(writer);
    for (int record = 0; record < 2 * PROCESSES; record++) {
        CHECK(pread(fd, data, sizeof(data), record * off_t{sizeof(data)}) == sizeof(data));
        CHECK(data[0] >= 'a' && memcmp(data, data + 1, sizeof(data) - 1) == 0);
    }
    CHECK(close(fd) == 0 && unlink("long") == 0);
}

static int append_together()
{
    append_long_records();
    close(open("records", O_WRONLY | O_CREAT | O_TRUNC, 0600));
    pid_t writers[PROCESSES];
    for (int i = 0; i < PROCESSES; i++)
        writers[i] = in_child([i] { write_records(i); });
    for (const pid_t writer : writers)
        expect_success(writer);
    expect_success(in_child([] { CHECK(find_records() == PROCESSES * RECORDS); }));
    CHECK(unlink("records") == 0 && unlink("memory") == 0);
    return failed_checks;
}

int main()
{
    return run_on_disk(append_together);
}
