/*
 * A program is larger than the memory of a board with 64 MiB. What does not fit there lies in a
 * file of a server, and even the way there takes memory. Signals do not end the wait for it.
 */
#include "abi/swap.h"
#include "children.h"
#include "on_server.h"
#include "random.h"
#include <fcntl.h>
#include <sys/mman.h>

extern "C" int swapctl(int command, const void *argument, int misc);

static constexpr unsigned PAGE = 8192, WORDS = PAGE / 4;
static constexpr unsigned SWAP = 16 << 20, OWN = (57 << 20) / PAGE;
static unsigned char changes[OWN];
static unsigned (*pages)[WORDS];

static void change(unsigned i)
{
    changes[i]++;
    pages[i][0] = pages[i][WORDS - 1] = i << 8 | changes[i];
}

static bool is_right(unsigned i)
{
    const unsigned value = i << 8 | changes[i];
    return pages[i][0] == value && pages[i][WORDS - 1] == value;
}

static pid_t start_to_disturb(pid_t whom)
{
    signal(SIGTERM, [](int) {});
    return in_child([=] {
        while (kill(whom, SIGTERM) == 0)
            sleep_a_moment(10);
    });
}

static int need_much()
{
    unsigned wrong = 0, state = 1;

    const int fd = open("swap", O_RDWR | O_CREAT, 0600);
    CHECK(ftruncate(fd, SWAP) == 0 && close(fd) == 0);
    CHECK(swapctl(SWAPCTL_ON, "/mnt/swap", 0) == 0);
    const pid_t disturbing = start_to_disturb(getpid());
    void *memory = mmap(nullptr, OWN * PAGE, PROT_READ | PROT_WRITE, MAP_ANON | MAP_PRIVATE, -1, 0);
    CHECK(memory != MAP_FAILED);
    pages = static_cast<unsigned(*)[WORDS]>(memory);
    for (unsigned i = 0; i < OWN; i++)
        change(i);
    for (unsigned n = 0; n < OWN / 10; n++) {
        const unsigned i = next_below(state, OWN);
        wrong += !is_right(i);
        change(i);
    }
    CHECK(wrong == 0);
    CHECK(kill(disturbing, SIGKILL) == 0 && waitpid(disturbing, nullptr, 0) == disturbing);
    munmap(memory, OWN * PAGE);
    CHECK(swapctl(SWAPCTL_OFF, "/mnt/swap", 0) == 0);
    struct stat status;
    CHECK(stat("/other/swap", &status) == 0 && status.st_blocks > 1000);
    CHECK(unlink("swap") == 0);
    return failed_checks;
}

int main()
{
    return run_on_server(need_much);
}
