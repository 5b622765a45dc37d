/* Programs that want more memory than the board has: some of them end, all others go on. */
#include "children.h"
#include "settings.h"

constexpr int PAGE = 8192;
constexpr int GREEDY = 3;
constexpr int MODEST = 40;
constexpr unsigned MUCH = 54 << 20; /* of which there is enough for one */

/* Two of these do not fit. */
static volatile char memory[100 << 20];

static void use(unsigned size)
{
    for (unsigned at = 0; at < size; at += PAGE)
        memory[at] = 1;
}

/* One that was stopped on its way out keeps all that it has, and is the one to end. */
static void want_what_a_stopped_one_has()
{
    int status = 0;
    const pid_t stopped = in_child([] {
        set("proc.curproc.stopexit", 1);
        CHECK(setuid(1000) == 0);
        use(MUCH);
    });
    CHECK(waitpid(stopped, &status, WUNTRACED) == stopped && WIFSTOPPED(status));
    expect_success(in_child([] { use(MUCH); }));
    kill(stopped, SIGKILL);
    CHECK(waitpid(stopped, &status, 0) == stopped);
}

/* A database saves what it has had by way of a copy, and grows meanwhile. */
static void save_by_copy()
{
    use(MUCH);
    const pid_t copy = in_child([] { sleep_a_moment(20'000); });
    for (unsigned size = 0; size < MUCH + MUCH / 6; size += 1 << 20) {
        use(size);
        sleep_a_moment(10); /* in which a copy that has to end can do so */
    }
    int status = 0;
    CHECK(waitpid(copy, &status, 0) == copy && WIFSIGNALED(status));
}

int main()
{
    int killed = 0, ended = 0;

    want_what_a_stopped_one_has();
    expect_success(in_child(save_by_copy));

    for (int i = 0; i < GREEDY; i++) {
        if (fork() == 0) {
            use(sizeof(memory));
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
