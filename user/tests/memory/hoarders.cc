/*
 * Processes that together hold so many megabytes, and use all of them until the system goes down.
 *
 * usage: hoarders MEGABYTES
 */
#include "children.h"
#include "random.h"
#include <sys/mman.h>

static constexpr unsigned PAGE = 8192, MEGABYTE = 1 << 20, SHARE = 4 * MEGABYTE;

[[noreturn]] static void hoard(unsigned seed)
{
    auto *memory = static_cast<volatile unsigned *>(
        mmap(nullptr, SHARE, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANON, -1, 0));
    CHECK(memory != MAP_FAILED);
    const auto word = [=](unsigned page) -> volatile unsigned &
    {
        return memory[page * (PAGE / sizeof(*memory))];
    };
    for (unsigned page = 0; page < SHARE / PAGE; page++)
        word(page) = page + seed;
    for (random_state = seed;; sleep_a_moment(1)) {
        const unsigned page = random_below(SHARE / PAGE);
        CHECK(word(page) == page + seed);
        word(page) = page + seed;
    }
}

int main(int argc, char **words)
{
    unsigned megabytes = 0;
    for (const char *digit = argc == 2 ? words[1] : ""; *digit; digit++)
        megabytes = megabytes * 10 + unsigned(*digit - '0');
    for (unsigned seed = 1; seed <= megabytes * MEGABYTE / SHARE; seed++)
        if (started(fork()) == 0)
            hoard(seed);
    while (wait(nullptr) > 0)
        continue;
    return 0;
}
