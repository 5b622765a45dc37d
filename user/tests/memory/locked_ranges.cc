/*
 * Threads lock, use, unmap and replace the same memory at random, parts of a file and anonymous
 * pages, while another process leaves them hardly any. Once all is unlocked, no more pages have to
 * stay in memory than before.
 */
#include "abi/uvmexp.h"
#include "children.h"
#include "measure.h"
#include "on_disk.h"
#include "random.h"
#include "threads.h"
#include <fcntl.h>
#include <sys/mman.h>
#include <sys/swap.h>

// After adding swap and starting a child that keeps using more memory than was free, rounds of
// threads make random calls on one window of 48 pages at base. The threads share that window, the
// file and the seed, from which each derives a random state of its own. When a round's threads are
// joined and everything is unlocked, the number of wired pages has to be what it was before the
// first round. That number is read only when the child has touched all its pages, so the order of
// the setup matters. Writing with swap full comes last, after that child has ended.
static constexpr unsigned PAGE = 8192, PAGES = 48, MEGABYTE = 1 << 20, SWAP = 12 * MEGABYTE;
static constexpr int THREADS = 4, ROUNDS = 200, STEPS = 20;

static char *const base = reinterpret_cast<char *>(0x30000000);
static thread threads[THREADS];
static unsigned seed;
static int file;

static uvmexp memory()
{
    std::size_t size = 0;
    auto *record = static_cast<uvmexp *>(read_setting("vm.uvmexp", &size));
    CHECK(record);
    const uvmexp result = *record;
    free(record);
    return result;
}

/* Half of the parts of the file reach beyond its end, where nothing can be locked. */
static void map_some(unsigned &state, char *start, unsigned length)
{
    static constexpr int flags[] = {MAP_SHARED, MAP_PRIVATE, MAP_SHARED | MAP_ANON,
                                    MAP_PRIVATE | MAP_ANON};
    const int kind = flags[next_below(state, 4)];
    const bool anonymous = kind & MAP_ANON;
    // MAP_FIXED puts the new pages over what is there, even if another thread has locked it or is
    // using it. Twelve pages from page 40 of the file would end four beyond its 48.
    mmap(start, length, PROT_READ | PROT_WRITE, kind | MAP_FIXED, anonymous ? -1 : file,
         anonymous ? 0 : next_below(state, PAGES) * PAGE);
}

/* All of the memory is zeroes: the kernel reads and writes empty sets of signals there. */
static void use_some(unsigned &state, char *start, unsigned length)
{
    const bool writes = next_below(state, 2);
    for (unsigned at = 0; at < length; at += PAGE) {
        auto *set = reinterpret_cast<sigset_t *>(start + at);
        // A page that cannot be used makes the call fail, where a plain access would end the
        // process with a signal. So the result does not matter.
        thread_call(SYS_sigprocmask, SIG_BLOCK, writes ? nullptr : set, writes ? set : nullptr);
    }
}

/* With blocks of its own, so that what is not in memory has to be read. */
static void fill_file()
{
    static const char zeroes[PAGES * PAGE] = {};
    // pwrite() leaves the offset of the descriptor alone, which the threads share, so several may
    // fill the file at once.
    pwrite(file, zeroes, sizeof(zeroes), 0);
}

static void any_deed(unsigned &state)
{
    const unsigned first = next_below(state, PAGES);
    // Keeps the range inside the window: from page 45 only 3 pages are left, so the length is 1 to
    // 3 pages and not up to 12.
    const unsigned most = PAGES - first < 12 ? PAGES - first : 12;
    const unsigned length = (1 + next_below(state, most)) * PAGE;
    char *start = base + first * PAGE;

    // The numbers 12 to 15 fall to the default, so a quarter of the deeds use memory. Results are
    // ignored, since other threads may have unmapped or protected the range and a call may then
    // rightly fail.
    switch (next_below(state, 16)) {
    case 0:
    case 1:
        return map_some(state, start, length);
    case 2:
        if (next_below(state, 4) == 0)
            munmap(start, length);
        return;
    case 3:
    case 4:
    case 5:
        mlock(start, length);
        // Three times in four the lock goes again at once. Otherwise it is left for other threads
        // to run into, and for munlockall() at the latest.
        if (next_below(state, 4))
            munlock(start, length);
        return;
    case 6:
        munlock(start, length);
        return;
    case 7:
    case 8:
        msync(start, length, MS_SYNC | MS_INVALIDATE);
        return;
    case 9:
        mprotect(start, length, next_below(state, 3) ? PROT_READ | PROT_WRITE : PROT_READ);
        return;
    case 10:
        if (next_below(state, 4) == 0) {
            // Cutting the file takes pages from under its mappings, locked ones too, before it
            // gets its full length back.
            ftruncate(file, next_below(state, PAGES) * PAGE);
            fill_file();
        }
        return;
    case 11:
        if (next_below(state, 4) == 0)
            expect_success(in_child([&] { use_some(state, start, length); }));
        return;
    default:
        use_some(state, start, length);
    }
}

static void work(int number)
{
    // The lowest bit keeps the state from being zero. From seed 1000, thread 0 starts with 1001
    // and thread 1 with 8919.
    unsigned state = (seed + unsigned(number) * 7919) | 1;
    for (int i = 0; i < STEPS; i++)
        any_deed(state);
}

/* The ranges stay mapped: unmapping them could free a page that nobody has unlocked. */
static void one_round(int wired)
{
    for (int i = 0; i < THREADS; i++)
        CHECK(start_thread(&threads[i], work, i) == 0);
    for (const thread &each : threads)
        CHECK(join_thread(&each) == 0);
    // Only after all threads are joined can nobody lock anything again before the count is read.
    CHECK(munlockall() == 0);
    const int left = memory().wired - wired;
    if (left != 0)
        print("seed ", seed, ": ", left, " more pages are locked");
    CHECK(left == 0);
}

static void press(unsigned size, int ready)
{
    auto *pages = static_cast<volatile char *>(
        mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANON, -1, 0));
    for (unsigned round = 0;; round++) {
        for (unsigned at = 0; at < size; at += PAGE)
            pages[at] = 1;
        // The first pass has touched every page, and the parent waits for this byte. Later passes
        // keep the pages in demand.
        if (round == 0)
            CHECK(write(ready, "", 1) == 1);
        sleep_a_moment(100);
    }
}

/* What somebody holds fills all of swap, and then others write a long file. */
static void write_while_swap_is_full()
{
    static const char piece[8 * PAGE] = {};
    const staying_children<1> idle([] {
        auto *next = static_cast<volatile char *>(
            mmap(nullptr, 200 * MEGABYTE, PROT_WRITE, MAP_PRIVATE | MAP_ANON, -1, 0));
        // Stops at about 99 percent: of 1500 available pages, 1485 in swap only are enough, as
        // 148500 / 99 is no longer below 1500.
        for (uvmexp now = memory(); now.swpgonly * 100 / 99 < now.swpgavail; now = memory())
            for (int i = 0; i < 8; i++, next += PAGE)
                *next = 1;
    });
    const int fd = open("long", O_CREAT | O_RDWR, 0600);
    for (unsigned at = 0; at < SWAP; at += sizeof(piece)) {
        const int start = milliseconds();
        CHECK(write(fd, piece, sizeof(piece)) == sizeof(piece));
        CHECK(milliseconds() - start < 1000);
    }
    CHECK(close(fd) == 0 && unlink("long") == 0);
}

static int lock_under_pressure()
{
    static const char zeroes[MEGABYTE] = {};
    int ends[2];
    char byte;

    set_longest_wait(30000);
    const int swap = open("swap", O_CREAT | O_RDWR, 0600);
    // The blocks are really written, because swapctl() refuses a file that has only a length.
    for (unsigned at = 0; at < SWAP; at += MEGABYTE)
        CHECK(write(swap, zeroes, MEGABYTE) == MEGABYTE);
    CHECK(close(swap) == 0 && swapctl(SWAPCTL_ON, "/mnt/swap", 0) == 0);
    file = open("file", O_CREAT | O_RDWR, 0600);
    fill_file();
    CHECK(pipe(ends) == 0);
    // Half of swap more than is free, 768 pages, so that something has to leave memory while swap
    // keeps some room.
    const unsigned size = unsigned(memory().free) * PAGE + SWAP / 2;
    const pid_t presser = in_child([&] { press(size, ends[1]); });
    CHECK(read(ends[0], &byte, 1) == 1);

    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    seed = unsigned(now.tv_nsec);
    const int wired = memory().wired;
    for (int i = 0; i < ROUNDS && failed_checks == 0; i++, seed += 1000003)
        one_round(wired);
    CHECK(munmap(base, PAGES * PAGE) == 0);
    CHECK(memory().wired == wired);

    end_child(presser);
    write_while_swap_is_full();
    CHECK(swapctl(SWAPCTL_OFF, "/mnt/swap", 0) == 0);
    CHECK(unlink("swap") == 0 && unlink("file") == 0);
    for (const int fd : {file, ends[0], ends[1]})
        close(fd);
    return 0;
}

int main()
{
    return run_on_disk(lock_under_pressure, MNT_ASYNC);
}
