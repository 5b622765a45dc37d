/*
 * Reading and writing a part of a file that is in memory already is quick, but none of the rules is
 * left out.
 */
#include "on_disk.h"
#include <fcntl.h>
#include <signal.h>
#include <string.h>
#include <sys/event.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/wait.h>

// A single open file is led through the rules for reads and writes: mode bits, size limit, events,
// faults in the buffer, times, the end of the file and writes that the disk has yet to get. The
// steps share the descriptor, its position and data, and overwrite() fixes their order. Several
// count on a length of exactly sizeof(data), which keep_to_the_limit() restores after its cuts and
// find_the_end() then exceeds.
static char data[3 * 8192];
static int fd;

/* The number of bytes, or the error as a negative number. */
static int write_at(off_t offset, std::size_t length)
{
    lseek(fd, offset, SEEK_SET);
    const ssize_t written = write(fd, data, length);
    return written == -1 ? -errno : int(written);
}

static struct stat status()
{
    struct stat st;
    CHECK(fstat(fd, &st) == 0);
    return st;
}

// The child has its own copy of fd and failed_checks, so it may open the file anew; its failures
// reach the parent through the exit status.
template <class Deed>
static void in_child(Deed deed)
{
    if (started(fork()) == 0) {
        deed();
        _exit(failed_checks != 0);
    }
    int status;
    CHECK(wait(&status) > 0 && status == 0);
}

static void lose_privileges()
{
    CHECK(fchmod(fd, 06777) == 0);
    // The superuser's write leaves the set-user-ID and set-group-ID bits, that of user 100 below
    // takes them away.
    CHECK(write_at(0, 10) == 10 && (status().st_mode & 07777) == 06777);
    in_child([] {
        // The group goes first: once the user is 100, the process may no longer change it.
        CHECK(setgid(100) == 0 && setuid(100) == 0 && (fd = open("file", O_RDWR)) >= 0);
        CHECK(write_at(0, 10) == 10);
    });
    CHECK((status().st_mode & 07777) == 0777);

    /* By a mapping, too, but for who only has a copy, or could give them back. */
    static constexpr struct {
        // The mode is not set again between the cases, so the only one that loses bits has to be
        // the last.
        int uid, kind;
        mode_t left;
    } cases[] = {{0, MAP_SHARED, 06777}, {100, MAP_PRIVATE, 06777}, {100, MAP_SHARED, 0777}};
    CHECK(fchmod(fd, 06777) == 0);
    for (const auto &c : cases) {
        in_child([&] {
            CHECK(setgid(c.uid) == 0 && setuid(c.uid) == 0 && (fd = open("file", O_RDWR)) >= 0);
            // Mapped for reading only at first, so that the right to write comes with mprotect().
            void *memory = mmap(nullptr, 10, PROT_READ, c.kind, fd, 0);
            CHECK(mprotect(memory, 10, PROT_READ | PROT_WRITE) == 0);
            *static_cast<volatile char *>(memory) = 1;
        });
        CHECK((status().st_mode & 07777) == c.left);
    }
}

static void keep_to_the_limit()
{
    // The limit and the signal handler end with the child.
    in_child([] {
        const rlimit limit = {9000, 9000};
        static int signals;
        signal(SIGXFSZ, [](int) { signals++; });
        const off_t size = status().st_size;
        CHECK(size > 10000 && setrlimit(RLIMIT_FSIZE, &limit) == 0);
        // 1000 + 8000 is just the limit. One byte further nothing is written, though 7999 bytes
        // would have fitted, and the signal comes once.
        CHECK(write_at(1000, 8000) == 8000 && write_at(1001, 8000) == -EFBIG && signals == 1);

        CHECK(ftruncate(fd, size + 1) == -1 && errno == EFBIG && signals == 2);
        CHECK(truncate("file", size + 1) == -1 && errno == EFBIG && signals == 3);
        /* What is longer may stay so, and become shorter. */
        CHECK(ftruncate(fd, size) == 0 && ftruncate(fd, 9001) == 0 && ftruncate(fd, 10) == 0);
        // Having been longer before does not help: from 9000 the file may not grow to 9001 again.
        CHECK(ftruncate(fd, 9000) == 0 && ftruncate(fd, 9001) == -1 && signals == 4);
    });
    // The child has left 9000 bytes; the later steps need the full length.
    CHECK(write_at(0, sizeof(data)) == sizeof(data));
}

template <class Deed>
static void tell_who_watches(unsigned news, Deed deed)
{
    const timespec now = {};
    const int queue = kqueue();
    // EV_CLEAR resets the event when it is fetched, so each deed below has to cause a new one.
    struct kevent event = {std::uint32_t(fd), EVFILT_VNODE, EV_ADD | EV_CLEAR, news};
    for (int i = 0; i < 3; i++)
        deed(); /* nobody has to know yet */
    CHECK(kevent(queue, &event, 1, nullptr, 0, &now) == 0);
    // What happened before the registration must not be reported. The time of zero keeps the call
    // from waiting.
    CHECK(kevent(queue, nullptr, 0, &event, 1, &now) == 0);
    for (int i = 0; i < 3; i++) {
        deed();
        CHECK(kevent(queue, nullptr, 0, &event, 1, &now) == 1 && event.fflags == news);
    }
    CHECK(close(queue) == 0);
}

/* A page of the buffer that is not there yet, or not at all, shows in the middle of the copy. */
static void bring_in_the_buffer()
{
    constexpr std::size_t PAGE = 8192, HALF = 2048;
    for (std::size_t i = 0; i < sizeof(data); i++)
        data[i] = char(i / 4 + i);
    CHECK(write_at(0, 2 * HALF) == 2 * HALF);
    auto *pages = static_cast<char *>(
        mmap(nullptr, 3 * PAGE, PROT_READ | PROT_WRITE, MAP_ANON | MAP_PRIVATE, -1, 0));
    CHECK(munmap(pages + 2 * PAGE, PAGE) == 0);
    for (int i = 1; i <= 2; i++) {
        // The buffer begins 2048 bytes before a page ends and is twice as long. The store below
        // brings in its first page only; the next is untouched in the first round and unmapped in
        // the second.
        char *buffer = pages + i * PAGE - HALF;
        *buffer = 1;
        lseek(fd, 0, SEEK_SET);
        const ssize_t count = read(fd, buffer, 2 * HALF);
        if (i == 1)
            CHECK(count == 2 * HALF && lseek(fd, 0, SEEK_CUR) == count &&
                  memcmp(buffer, data, count) == 0);
        else
            CHECK(count == -1 && errno == EFAULT);
    }
    CHECK(munmap(pages, 2 * PAGE) == 0);
}

static void note_the_times()
{
    // A time long past, so that any update shows without waiting for the clock.
    const timespec old[] = {{1000, 0}, {1000, 0}};
    CHECK(futimens(fd, old) == 0);
    CHECK(write_at(0, 100) == 100);
    CHECK(status().st_mtim.tv_sec != 1000 && status().st_atim.tv_sec == 1000);
    // Reading nothing does not count as an access.
    CHECK(read(fd, data, 0) == 0 && status().st_atim.tv_sec == 1000);
    CHECK(read(fd, data, 100) == 100 && status().st_atim.tv_sec != 1000);

    /* Now the buffer, too, is there and the program's own. */
    CHECK(futimens(fd, old) == 0 && status().st_atim.tv_sec == 1000);
    CHECK(read(fd, data, 100) == 100 && status().st_atim.tv_sec != 1000);
}

static void find_the_end()
{
    // From 24576 the file grows to 24586, then by two appends to 24591 and 24596. The second
    // append ignores that the position was set to 0.
    const int size = sizeof(data);
    lseek(fd, size - 10, SEEK_SET);
    CHECK(read(fd, data, 100) == 10 && read(fd, data, 100) == 0 && read(fd, data, 0) == 0);
    CHECK(write_at(size - 10, 20) == 20 && status().st_size == size + 10);
    const int appending = open("file", O_WRONLY | O_APPEND);
    CHECK(write(appending, data, 5) == 5 && status().st_size == size + 15);
    CHECK(lseek(appending, 0, SEEK_SET) == 0 && write(appending, data, 5) == 5);
    CHECK(status().st_size == size + 20 && close(appending) == 0);
}

/*
 * In one call. If that cannot be finished, it has not happened, however far behind the end it was.
 */
static void write_much()
{
    constexpr int MUCH = 2 * 1024 * 1024, PAGE = 8192;
    auto *words = static_cast<int *>(
        mmap(nullptr, MUCH + PAGE, PROT_READ | PROT_WRITE, MAP_ANON | MAP_PRIVATE, -1, 0));
    // The byte behind the buffer is certain to fault, so a write of MUCH + 1 fails only after 2 MB
    // could be copied.
    CHECK(munmap(reinterpret_cast<char *>(words) + MUCH, PAGE) == 0);
    for (int i = 0; i < MUCH / 4; i++)
        words[i] = i * 1999;
    const struct stat before = status();
    lseek(fd, 40 * 1024 * 1024 + 100, SEEK_SET);
    CHECK(write(fd, words, MUCH + 1) == -1 && errno == EFAULT);
    // Neither a new length nor blocks for the part already copied may remain.
    CHECK(status().st_size == before.st_size && status().st_blocks == before.st_blocks);

    // An odd offset, so that pages of the file and of the buffer do not line up.
    lseek(fd, 5, SEEK_SET);
    CHECK(write(fd, words, MUCH) == MUCH);
    // Otherwise a read that brought nothing would find the right words still there.
    memset(words, 0, MUCH);
    lseek(fd, 5, SEEK_SET);
    CHECK(read(fd, words, MUCH) == MUCH);
    int wrong = 0;
    for (int i = 0; i < MUCH / 4; i++)
        wrong += words[i] != i * 1999;
    CHECK(wrong == 0);
    CHECK(munmap(words, MUCH) == 0);
}

/* The disk gets the last version of what is written over and over, also while it is on its way. */
static void change_what_is_being_written()
{
    constexpr int LENGTH = 65536, PIECE = 8192, ROUNDS = 50;
    auto *memory = static_cast<char *>(
        mmap(nullptr, LENGTH, PROT_READ | PROT_WRITE, MAP_ANON | MAP_PRIVATE, -1, 0));
    for (int round = 1; round <= ROUNDS; round++)
        for (int at = 0; at < LENGTH; at += PIECE) {
            // The same buffer is used again at once, so the write must have taken its bytes before
            // it returned.
            memset(memory + at, round + at / PIECE, PIECE);
            CHECK(pwrite(fd, memory + at, PIECE, at) == PIECE);
        }
    // Mapped only for msync(), which writes the pages out and drops them, so that pread() gets
    // what the disk has.
    void *file = mmap(nullptr, LENGTH, PROT_READ, MAP_SHARED, fd, 0);
    CHECK(msync(file, LENGTH, MS_SYNC | MS_INVALIDATE) == 0 && munmap(file, LENGTH) == 0);
    CHECK(pread(fd, memory, LENGTH, 0) == LENGTH);
    int wrong = 0;
    // Piece 3 must hold 53; a 52 would be left from the round before.
    for (int at = 0; at < LENGTH; at++)
        wrong += memory[at] != char(ROUNDS + at / PIECE);
    CHECK(wrong == 0);
    CHECK(munmap(memory, LENGTH) == 0);
}

static int overwrite()
{
    fd = open("file", O_CREAT | O_RDWR, 0600);
    // The first write makes the file, the others find its pages in memory.
    for (int i = 0; i < 3; i++)
        CHECK(write_at(0, sizeof(data)) == sizeof(data));
    lose_privileges();
    keep_to_the_limit();
    tell_who_watches(NOTE_WRITE, [] { CHECK(write_at(20, 5) == 5); });
    // These go on from position 25, where the last write ended; six reads of 5 bytes stay well
    // before the end.
    tell_who_watches(NOTE_READ, [] { CHECK(read(fd, data, 5) == 5); });
    bring_in_the_buffer();
    note_the_times();
    find_the_end();
    write_much();
    change_what_is_being_written();
    CHECK(close(fd) == 0 && unlink("file") == 0);
    return 0;
}

int main()
{
    return run_on_disk(overwrite);
}
