/* Programs that want more memory than the board has: some of them end, all others go on. */
#include "check.h"
#include <signal.h>
#include <sys/wait.h>
#include <time.h>
#include <unistd.h>

constexpr int PAGE = 8192;
constexpr int GREEDY = 3;
constexpr int MODEST = 40;

/* Two of these do not fit. */
static volatile char memory[100 << 20];

static void use_all()
{
    for (unsigned at = 0; at < sizeof(memory); at += PAGE)
        memory[at] = 1;
}

int main()
{
    int killed = 0, ended = 0;

    for (int i = 0; i < GREEDY; i++) {
        if (fork() == 0) {
            use_all();
            _exit(0);
        }
    }
    /* Some of these are made when hardly any memory is left. */
    for (int i = 0; i < MODEST; i++) {
        if (fork() == 0)
            _exit(7);
        const timespec moment = {0, 50'000'000};
        nanosleep(&moment, nullptr);
    }

    int status;
    while (wait(&status) > 0) {
        killed += WIFSIGNALED(status) && WTERMSIG(status) == SIGKILL;
        ended += WIFEXITED(status) && WEXITSTATUS(status) == 7;
    }
    CHECK(killed > 0);
    CHECK(ended == MODEST);
    return failed_checks != 0;
}
