/*
 * Random calls that arrange memory, against a model of pages. What the page tables say is asked of
 * the kernel, with calls that read or write the program's memory and refuse politely.
 */
#include "check.h"
#include "random.h"
#include <errno.h>
#include <initializer_list>
#include <signal.h>
#include <string.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <time.h>
#include <unistd.h>

// Each random call goes to the kernel and to pages[], a model of the 48 pages from base on.
// one_call() picks a range and a deed; the deed checks that the kernel accepts or refuses as the
// model foretells, and then changes the model in the same way. agrees() compares all pages with it
// every eighth round, and every 500th round in a forked child, which has inherited both. The first
// failure ends the rounds, because model and memory may differ from then on. The data segment and
// shared memory are tested afterwards, without the model.
constexpr unsigned PAGE = 8192;
constexpr int PAGES = 48;
constexpr int ROUNDS = 6000;
constexpr int INHERIT_COPY = 1;

/* Far from everything else, with free space on both sides. */
static char *const base = reinterpret_cast<char *>(0x30000000);

// What the model knows of a page. The value is that of its first byte, and it is kept while the
// protection forbids reading it. The other fields mean something only if the page is mapped.
struct page {
    bool mapped;
    int prot;
    char value;
};
static page pages[PAGES];

static char *at(int number)
{
    return base + number * PAGE;
}

static bool readable(const char *memory)
{
    // Only the first byte of a page is given a value, so the set read from here is empty and
    // blocks nothing. If the page cannot be read, the call fails and no signal comes.
    return sigprocmask(SIG_BLOCK, reinterpret_cast<const sigset_t *>(memory + 16), nullptr) == 0;
}

static bool writable(char *memory)
{
    // With no new set the mask stays as it is, and the old one is stored in the page. No signals
    // are blocked, so that writes zeroes, away from the byte that the model follows.
    return sigprocmask(SIG_BLOCK, nullptr, reinterpret_cast<sigset_t *>(memory + 32)) == 0;
}

static bool all_are(int first, int end, bool (*holds)(const page &))
{
    for (int i = first; i < end; i++)
        if (!holds(pages[i]))
            return false;
    return true;
}

static bool is_mapped(const page &pg)
{
    return pg.mapped;
}

static bool is_free(const page &pg)
{
    return !pg.mapped;
}

static int random_prot()
{
    // Reading and writing is there twice, so that half of the picks leave a page that store_some()
    // can fill.
    static constexpr int prots[] = {PROT_NONE, PROT_READ, PROT_READ | PROT_WRITE,
                                    PROT_READ | PROT_WRITE};
    return prots[random_below(4)];
}

static void map_some(int first, int end)
{
    const int prot = random_prot();
    const int flags = MAP_ANON | MAP_FIXED | (random_below(3) == 0 ? MAP_SHARED : MAP_PRIVATE);

    // The range may hold mapped pages. MAP_FIXED replaces them, so the model forgets their values
    // and has zeroes.
    CHECK(mmap(at(first), (end - first) * PAGE, prot, flags, -1, 0) == at(first));
    for (int i = first; i < end; i++)
        pages[i] = {true, prot, 0};
}

static void unmap_some(int first, int end)
{
    // Free pages in the range are no error, so nothing is asked of the model first.
    CHECK(munmap(at(first), (end - first) * PAGE) == 0);
    for (int i = first; i < end; i++)
        pages[i] = {};
}

static void protect_some(int first, int end)
{
    const int prot = random_prot();

    CHECK(mprotect(at(first), (end - first) * PAGE, prot) == 0);
    // Free pages get a protection in the model, too. That does no harm: whoever looks at it asks
    // first whether the page is mapped, and mapping sets it anew.
    for (int i = first; i < end; i++)
        pages[i].prot = prot;
}

static void store_some(int first, int end)
{
    for (int i = first; i < end; i++)
        if (pages[i].mapped && (pages[i].prot & PROT_WRITE))
            *at(i) = pages[i].value = char(random_below(100));
}

/* Another size in place, if that is possible, or another place for all of it. */
static void resize(int first, int end)
{
    // From one page to three more than there are: a range of 4 pages becomes 1 to 7 pages long.
    const int size = 1 + int(random_below(end - first + 3));
    const int new_end = first + size;

    // A range with holes is left out, and so is growth beyond the window or over pages that are in
    // use.
    if (!all_are(first, end, is_mapped) || new_end > PAGES ||
        (new_end > end && !all_are(end, new_end, is_free)))
        return;
    void *result = mremap(at(first), (end - first) * PAGE, at(first), size * PAGE, MAP_FIXED);
    CHECK(result == at(first));
    for (int i = new_end; i < end; i++)
        pages[i] = {};
    // New pages are zeroes and take the protection of the last old one, even if the pages before
    // it have others. This loop runs only for growth, when the one above has cleared nothing.
    for (int i = end; i < new_end; i++)
        pages[i] = {true, pages[end - 1].prot, 0};
}

static void move(int first, int end)
{
    const int target = int(random_below(PAGES - (end - first) + 1));
    const int shift = target - first;
    // Has to be found out before the call. If the target overlaps the range itself, it is not
    // free: moving pages 10 to 13 to page 12 meets 12 and 13, and the kernel has to refuse.
    const bool free = all_are(target, target + end - first, is_free);
    page moved[PAGES];

    if (!all_are(first, end, is_mapped) || shift == 0)
        return;
    void *result =
        mremap(at(first), (end - first) * PAGE, at(target), (end - first) * PAGE, MAP_FIXED);
    CHECK((result == at(target)) == free);
    if (!free)
        return;
    // The whole model is copied first, since the next loop clears the old places before the new
    // ones are filled.
    memcpy(moved, pages, sizeof(pages));
    for (int i = first; i < end; i++)
        pages[i] = {};
    for (int i = first; i < end; i++)
        pages[i + shift] = moved[i];
}

static void lock_some(int first, int end)
{
    // One free page in the range, or one without any access, and the whole call has to fail.
    const bool possible =
        all_are(first, end, [](const page &pg) { return pg.mapped && pg.prot != PROT_NONE; });

    CHECK((mlock(at(first), (end - first) * PAGE) == 0) == possible);
    // Half of the locks stay, so that later calls unmap, move and protect locked pages as well.
    if (possible && random_below(2))
        CHECK(munlock(at(first), (end - first) * PAGE) == 0);
}

static void ask_for_residence(int first, int end)
{
    char resident[PAGES];

    // Only success is compared. Which pages are in memory is up to the kernel, so the answers are
    // not looked at.
    CHECK((mincore(at(first), (end - first) * PAGE, resident) == 0) ==
          all_are(first, end, is_mapped));
}

/* Memory somewhere else, at an address with many zeroes at its end. */
static void map_anywhere()
{
    // 13 to 20 zero bits, which means alignments from 8 KB, a single page, to 1 MB.
    const int shift = 13 + int(random_below(8));
    const unsigned size = (1 + random_below(20)) * PAGE;
    void *memory = mmap(nullptr, size, PROT_READ | PROT_WRITE,
                        MAP_ANON | MAP_PRIVATE | shift << MAP_ALIGNMENT_SHIFT, -1, 0);
    CHECK(memory != MAP_FAILED && unsigned(memory) % (1u << shift) == 0);
    // In the window it would change pages behind the model's back.
    CHECK(memory >= at(PAGES) || memory < base);
    memset(memory, 1, size);
    CHECK(munmap(memory, size) == 0);
}

static bool agrees()
{
    bool good = true;

    for (int i = 0; i < PAGES && good; i++) {
        const page &pg = pages[i];
        // The order matters: the byte is read directly only when the kernel has confirmed that it
        // can be, as this read would otherwise end the program.
        good = readable(at(i)) == (pg.mapped && pg.prot != PROT_NONE) &&
               writable(at(i)) == (pg.mapped && (pg.prot & PROT_WRITE)) &&
               (!pg.mapped || pg.prot == PROT_NONE || *at(i) == pg.value);
        if (!good)
            print("page ", i, ": ", pg.mapped, " ", pg.prot, " ", int(pg.value));
    }
    return good;
}

static void one_call()
{
    const int first = int(random_below(PAGES));
    const int left = PAGES - first;
    // One to seven pages that end in the window: from page 45 on, end is 46 to 48.
    const int end = first + 1 + int(random_below(left < 7 ? left : 7));

    switch (random_below(13)) {
    case 0:
    case 1:
        return map_some(first, end);
    case 2:
    case 12:
        return unmap_some(first, end);
    case 3:
        return protect_some(first, end);
    case 4:
        return resize(first, end);
    case 5:
    case 6:
        return move(first, end);
    case 7:
        return lock_some(first, end);
    case 8:
        return ask_for_residence(first, end);
    case 9:
        return map_anywhere();
    default:
        return store_some(first, end);
    }
}

/* The end of the data segment moves up and down; what was below it stays. */
extern "C" int set_break(void *) asm("break");

static void move_break()
{
    extern char end asm("_end");
    // The first page boundary at or after the end of the data: 0x41234 becomes 0x42000.
    char *const start = reinterpret_cast<char *>((unsigned(&end) + PAGE - 1) & -PAGE);

    CHECK(set_break(start + 10 * PAGE) == 0);
    memset(start, 5, 10 * PAGE);
    // Pages 4 to 9 go while they are full of fives. When two of them come back, they have to be
    // zeroes, and the last byte of page 3 still a five.
    CHECK(set_break(start + 4 * PAGE) == 0);
    CHECK(set_break(start + 6 * PAGE) == 0);
    CHECK(start[4 * PAGE - 1] == 5 && start[4 * PAGE] == 0);
    CHECK(set_break(nullptr) == -1 && errno == ENOMEM);
    CHECK(set_break(reinterpret_cast<void *>(PAGE)) == -1 && errno == ENOMEM); /* below the data */
    CHECK(set_break(start) == 0);
    CHECK(!readable(start));
}

/* What a shared mapping gains is new, and shared too, however large it is; and can be given up. */
static void grow_shared()
{
    for (const int size : {4, 400}) {
        auto *memory = static_cast<char *>(
            mmap(nullptr, 2 * size * PAGE, PROT_READ | PROT_WRITE, MAP_ANON | MAP_SHARED, -1, 0));
        char *last = memory + (2 * size - 1) * PAGE;
        *last = 5;
        // Gives up the upper half, where the five is, and the next call takes it back. A page that
        // had survived would show that five.
        CHECK(mremap(memory, 2 * size * PAGE, memory, size * PAGE, MAP_FIXED) == memory);
        CHECK(mremap(memory, size * PAGE, memory, 2 * size * PAGE, MAP_FIXED) == memory);
        CHECK(*last == 0);
        if (started(fork()) == 0) {
            *last = 7;
            _exit(0);
        }
        wait(nullptr);
        CHECK(*last == 7);
        CHECK(madvise(memory, 2 * size * PAGE, MADV_DISCARD) == 0);
        CHECK(*last == 0);
        CHECK(munmap(memory, 2 * size * PAGE) == 0);
    }
}

/* Inherited as a copy, shared memory is as it was at the fork, and the child's own. */
static void copy_shared()
{
    for (const int size : {4, 400}) {
        auto *memory = static_cast<char *>(
            mmap(nullptr, 2 * size * PAGE, PROT_READ | PROT_WRITE, MAP_ANON | MAP_SHARED, -1, 0));
        char *last = memory + (size - 1) * PAGE;
        int written[2], status;
        char byte = 0;

        // Leaves free space right behind the mapping, into which the child can grow it in place.
        CHECK(munmap(memory + size * PAGE, size * PAGE) == 0);
        CHECK(minherit(memory, size * PAGE, INHERIT_COPY) == 0);
        CHECK(pipe(written) == 0);
        *memory = 5;
        if (started(fork()) == 0) {
            // Waits until the parent has written its sixes. Only then does finding 5 and 0 prove
            // that the child has the memory as it was at the fork.
            const bool told = read(written[0], &byte, 1) == 1;
            const bool kept = *memory == 5 && *last == 0;
            *memory = 7;
            /* What the copy gains is new, too. */
            const bool grown =
                mremap(memory, size * PAGE, memory, 2 * size * PAGE, MAP_FIXED) == memory &&
                last[PAGE] == 0;
            last[PAGE] = 8;
            _exit(told && kept && grown);
        }
        *memory = *last = 6;
        CHECK(write(written[1], &byte, 1) == 1);
        CHECK(wait(&status) > 0 && WIFEXITED(status) && WEXITSTATUS(status) == 1);
        CHECK(*memory == 6);
        close(written[0]);
        close(written[1]);
        CHECK(munmap(memory, size * PAGE) == 0);
    }
}

int main()
{
    timespec start;

    /* When the test begins depends on the board's seed. */
    clock_gettime(CLOCK_MONOTONIC, &start);
    // Zero nanoseconds become 1, so the state does not start as zero.
    random_state = unsigned(start.tv_nsec) ?: 1;
    for (int round = 0; round < ROUNDS && failed_checks == 0; round++) {
        one_call();
        if (round % 8 == 0)
            CHECK(agrees());
        if (round % 500 == 0) {
            int status;
            // The child compares its inherited memory with its inherited model and exits with 1 if
            // they agree. In the parent, the next calls then work on pages that have been through
            // a fork.
            if (started(fork()) == 0)
                _exit(agrees());
            wait(&status);
            CHECK(WIFEXITED(status) && WEXITSTATUS(status) == 1);
        }
        if (failed_checks)
            print("in round ", round);
    }
    move_break();
    grow_shared();
    copy_shared();
    return failed_checks != 0;
}
