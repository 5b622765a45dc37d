/* Memory that programs map, share with their children, protect and give back. */
#include "check.h"
#include <errno.h>
#include <signal.h>
#include <string.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

/* The larger one of the two machines' pages. */
#ifdef __mips__
constexpr unsigned PAGE = 8192;
#else
// With system pages of 4096 bytes this is two of them, with 16384 it is one. Either way a multiple
// of PAGE is where a page starts, as mprotect() and fixed mappings need it.
static const unsigned PAGE = getpagesize() > 8192 ? getpagesize() : 8192;
#endif
constexpr int PAGES = 8;
constexpr int RW = PROT_READ | PROT_WRITE;

static char *map(int pages, int flags, int prot = RW, void *where = nullptr)
{
    // Being anonymous, the memory starts as zeroes, which several tests count on. The flags have
    // to say whether it is shared or private.
    void *memory = mmap(where, pages * PAGE, prot, flags | MAP_ANONYMOUS, -1, 0);
    CHECK(memory != MAP_FAILED);
    return static_cast<char *>(memory);
}

/* How a child ends that does this: its exit status, or minus a signal. */
template <class Deed>
static int child_does(Deed deed)
{
    int status = 0;
    const pid_t pid = started(fork());
    if (pid == 0)
        _exit(deed());
    CHECK(waitpid(pid, &status, 0) == pid);
    // An exit status keeps only eight bits, so a deed should return 0 to 255. Negative results are
    // then left for signals: 'x' comes back as 120, a forbidden access as -SIGSEGV.
    return WIFSIGNALED(status) ? -WTERMSIG(status) : WEXITSTATUS(status);
}

static bool all_zero(const char *memory, int size)
{
    for (int i = 0; i < size; i++)
        if (memory[i] != 0)
            return false;
    return true;
}

static void share_with_children()
{
    char *shared = map(PAGES, MAP_SHARED), *own = map(PAGES, MAP_PRIVATE);

    CHECK(all_zero(shared, PAGES * PAGE) && all_zero(own, PAGES * PAGE));
    shared[PAGE] = own[PAGE] = 1;
    // The child reads 1 * 10 + 1, so it saw 11. Its additions reach the parent through the shared
    // page only, which makes 2 * 10 + 1 = 21, and the pages it touched first make 7 * 10 + 0 = 70.
    const int seen = child_does([=] {
        const int result = shared[PAGE] * 10 + own[PAGE];
        shared[PAGE]++;
        own[PAGE]++;
        shared[5 * PAGE] = own[5 * PAGE] = 7; /* pages that the parent has never touched */
        return result;
    });
    print("the child saw ", seen, "; the parent sees ", shared[PAGE] * 10 + own[PAGE], " and ",
          shared[5 * PAGE] * 10 + own[5 * PAGE]);
    CHECK(munmap(shared, PAGES * PAGE) == 0);
    CHECK(munmap(own, PAGES * PAGE) == 0);
}

static void protect()
{
    char *memory = map(PAGES, MAP_PRIVATE);

    memset(memory, 'x', PAGES * PAGE);
    CHECK(mprotect(memory + 2 * PAGE, 2 * PAGE, PROT_READ) == 0);
    CHECK(mprotect(memory + 4 * PAGE, PAGE, PROT_NONE) == 0);
    CHECK(munmap(memory + 6 * PAGE, PAGE) == 0);
    // By now pages 2 and 3 can only be read, page 4 allows nothing and page 6 is gone; the others
    // are as before. Each access has a child of its own, so a signal ends only that child, and the
    // 'y' lands in its private copy.
    for (int page = 0; page < PAGES; page++) {
        volatile char *byte = memory + page * PAGE + 100;
        const int read = child_does([=] { return *byte; });
        const int write = child_does([=] {
            *byte = 'y';
            return *byte;
        });
        print("page ", page, ": ",
              read == -SIGSEGV ? "no"
              : read == 'x'    ? "read"
                               : "?",
              " ",
              write == -SIGSEGV ? "no"
              : write == 'y'    ? "write"
                                : "?");
    }
    // Ends before the hole at page 6. Page 4 has to show its old 'x' again: taking away all access
    // must not lose what a page holds.
    CHECK(mprotect(memory + 2 * PAGE, 3 * PAGE, RW) == 0);
    memory[3 * PAGE] = 'z';
    CHECK(memory[4 * PAGE] == 'x');
    // The range includes the hole, which munmap() accepts.
    CHECK(munmap(memory, PAGES * PAGE) == 0);
}

/* A fixed mapping takes the place of what was there, and of nothing else. */
static void replace()
{
    char *memory = map(PAGES, MAP_PRIVATE);

    memset(memory, 'x', PAGES * PAGE);
    CHECK(map(2, MAP_PRIVATE | MAP_FIXED, RW, memory + 3 * PAGE) == memory + 3 * PAGE);
    for (int page = 0; page < PAGES; page++)
        CHECK(memory[page * PAGE + 9] == (page == 3 || page == 4 ? 0 : 'x'));
    /* What is in the way of a hint stays. */
    char *elsewhere = map(1, MAP_PRIVATE, RW, memory + 3 * PAGE);
    // Without MAP_FIXED the address is only a wish, and since page 3 is taken the new page has to
    // lie outside all eight.
    CHECK(elsewhere < memory || elsewhere >= memory + PAGES * PAGE);
    CHECK(munmap(elsewhere, PAGE) == 0);
    CHECK(munmap(memory, PAGES * PAGE) == 0);
}

/* So much that no table has room for every page. */
static void share_much()
{
    constexpr int MANY = 20000;
    char *memory = map(MANY, MAP_SHARED);
    const int places[] = {0, 1, 700, MANY / 2, MANY - 1};

    // The hole lies between the places 700 and 10000, so the mapping is in two parts and each must
    // still find its own pages.
    CHECK(munmap(memory + 800 * PAGE, PAGE) == 0);
    // One child per place writes a page that the parent has not touched: 1 at place 700, 100 at
    // place 19999. The next child has to find these numbers and adds one, so that the parent reads
    // 2 and 101.
    for (int place : places)
        CHECK(child_does([=] { return memory[place * PAGE] = char(place % 100 + 1); }) ==
              place % 100 + 1);
    CHECK(child_does([=] {
              for (int place : places)
                  if (memory[place * PAGE]++ != place % 100 + 1)
                      return 1;
              // Nobody has written page 2, so it yields 0, which also stands for success here.
              return int(memory[PAGE * 2]);
          }) == 0);
    for (int place : places)
        CHECK(memory[place * PAGE] == place % 100 + 2);
    CHECK(munmap(memory, MANY * PAGE) == 0);
}

static void keep_in_memory()
{
    char *memory = map(PAGES, MAP_PRIVATE);

    CHECK(mlock(memory, 2 * PAGE) == 0);
    // The page is locked in the parent, yet the child's addition must go to a copy: it gets 1, and
    // the parent still reads 0.
    CHECK(child_does([=] { return ++memory[0]; }) == 1);
    CHECK(memory[0] == 0);
    CHECK(munlock(memory, 2 * PAGE) == 0);
    CHECK(munlock(memory, PAGE) == 0); /* there is nothing to do */
    CHECK(msync(memory, PAGE, MS_SYNC) == 0);
    CHECK(munmap(memory, PAGES * PAGE) == 0);
    errno = 0;
    // The range has just been unmapped, so there is nothing to lock.
    CHECK(mlock(memory, PAGE) == -1 && errno == ENOMEM);
}

static void refuse()
{
    struct {
        const char *what;
        std::size_t length;
        int flags;
        int fd;
        std::size_t address;
    } const cases[] = {
        {"no length", 0, MAP_PRIVATE, 0, 0},
        {"no file", PAGE, MAP_PRIVATE, 77, 0},
        {"not at a page", PAGE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_FIXED, -1, 0x10000123},
    };
    for (const auto &each : cases) {
        // Cleared so that an error left from the case before cannot pass for this one's.
        errno = 0;
        void *memory = mmap(reinterpret_cast<void *>(each.address), each.length, PROT_READ,
                            each.flags, each.fd, 0);
        print(each.what, ": ",
              memory != MAP_FAILED ? "mapped"
              : errno == EINVAL    ? "EINVAL"
              : errno == EBADF     ? "EBADF"
                                   : "another error");
    }
    errno = 0;
    // To wait for the writing and not to wait exclude each other, so the call has to fail whatever
    // is at the address.
    CHECK(msync(reinterpret_cast<void *>(0x10000000), PAGE, MS_SYNC | MS_ASYNC) == -1);
    print("msync: ", errno == EINVAL ? "EINVAL" : "another error");
}

int main()
{
    share_with_children();
    share_much();
    protect();
    replace();
    keep_in_memory();
    refuse();
    return failed_checks != 0;
}
