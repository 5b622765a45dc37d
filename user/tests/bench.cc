/* What the calls cost that programs make most, in instructions. */
#include "check.h"
#include <signal.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

/* The board's counter moves with every second instruction. */
static unsigned instructions()
{
    unsigned count;
    asm volatile("rdhwr %0, $2" : "=r"(count));
    // The counter may wrap around; unsigned differences stay right as long as one measurement is
    // below 2^32.
    return count * 2;
}

constexpr int PAGE = 8192;
constexpr int PAGES = 200;
static volatile char memory[PAGES * PAGE];

// Prints the average of the rounds, rounded down, with the loop's own cost in it. Rounds count
// from 1, as 0 was the unmeasured one.
template <class Deed>
static void measure(const char *what, int rounds, Deed deed)
{
    deed(0); /* what is done only once */
    const unsigned start = instructions();
    for (int i = 1; i <= rounds; i++)
        deed(i);
    print(what, ": ", (instructions() - start) / rounds);
}

int main()
{
    measure("null call", 1000, [](int) { getppid(); });
    // Each round must touch a page for the first time: round 0 takes the first, and rounds 1 to
    // 199 the others, up to the end of the array.
    measure("zero-filled page of 8 KiB", PAGES - 1, [](int i) { memory[i * PAGE] = 1; });
    measure("mapping and unmapping 1 MiB", 500, [](int) {
        void *mapped =
            mmap(nullptr, 1 << 20, PROT_READ | PROT_WRITE, MAP_ANON | MAP_PRIVATE, -1, 0);
        munmap(mapped, 1 << 20);
    });
    measure("the same with a page touched", 500, [](int) {
        void *mapped =
            mmap(nullptr, 1 << 20, PROT_READ | PROT_WRITE, MAP_ANON | MAP_PRIVATE, -1, 0);
        *static_cast<volatile char *>(mapped) = 1;
        munmap(mapped, 1 << 20);
    });
    // Static, so that the handler needs no capture and can be a plain function.
    static int caught = 0;
    static const pid_t me = getpid();
    signal(SIGUSR1, [](int) { caught++; });
    measure("signal to oneself", 1000, [](int) { kill(me, SIGUSR1); });
    // The 1000 measured rounds and the one before; a signal that was merged with another would be
    // missing.
    CHECK(caught == 1001);
    measure("fork, exit, wait", 50, [](int) {
        if (fork() == 0)
            _exit(0);
        wait(nullptr);
    });
    return failed_checks != 0;
}
