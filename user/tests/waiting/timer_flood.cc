/*
 * Thousands of timers that run out faster than anybody can say so: whether or not somebody wants to
 * hear of them, others get their share of the processor.
 */
#include "children.h"
#include "measure.h"
#include <errno.h>
#include <signal.h>
#include <sys/event.h>
#include <sys/resource.h>
#include <sys/timerfd.h>
#include <time.h>

static constexpr int CROWD = 90; /* processes, with up to 32 timers each */
static constexpr itimerspec OFTEN = {{0, 1000}, {0, 1000}};

static void arm_signals()
{
    /* Whoever cannot be told its number has none. */
    CHECK(timer_create(CLOCK_MONOTONIC, nullptr, reinterpret_cast<timer_t *>(16)) == -1 &&
          errno == EFAULT);
    for (int i = 0; i < 32; i++) { /* all that there can be */
        sigevent event = {};
        event.sigev_notify = SIGEV_SIGNAL;
        event.sigev_signo = SIGRTMIN + i % 30;
        timer_t timer;
        CHECK(timer_create(CLOCK_MONOTONIC, &event, &timer) == 0);
        CHECK(timer_settime(timer, 0, &OFTEN, nullptr) == 0);
    }
}

static void block_signals()
{
    sigset_t all;
    sigfillset(&all);
    sigprocmask(SIG_SETMASK, &all, nullptr);
    arm_signals();
}

static void handle_signals(void (*handler)(int))
{
    for (int i = SIGRTMIN; i <= SIGRTMAX; i++)
        signal(i, handler);
    arm_signals();
}

static void open_timers()
{
    for (int i = 0; i < 16; i++) {
        const int fd = timerfd_create(CLOCK_MONOTONIC, 0);
        CHECK(fd >= 0 && timerfd_settime(fd, 0, &OFTEN, nullptr) == 0);
    }
}

static void queue_events()
{
    const int queue = kqueue();
    for (unsigned i = 0; i < 40; i++) {
        const struct kevent kev = {i, EVFILT_TIMER, EV_ADD, NOTE_USECONDS, 1};
        CHECK(kevent(queue, &kev, 1, nullptr, 0, nullptr) == 0);
    }
}

static constexpr struct {
    const char *what;
    void (*start)();
} floods[] = {
    {"signals that are blocked", block_signals},
    {"signals that are ignored", [] { handle_signals(SIG_IGN); }},
    {"signals that are caught", [] { handle_signals([](int) {}); }},
    {"descriptors", open_timers},
    {"events", queue_events},
};

/* How much an ordinary program gets done in a while. */
static int work()
{
    int steps = 0;
    for (const long long end = nanoseconds() + 300'000'000; nanoseconds() < end; steps++)
        continue;
    return steps;
}

int main()
{
    const int undisturbed = work();

    for (const auto &flood : floods) {
        const staying_children<CROWD> crowd([&flood] {
            setpriority(PRIO_PROCESS, 0, 20);
            flood.start();
        });
        const int share = work() * 100ll / undisturbed;
        if (share < 30)
            print(flood.what, " leave ", share, "% of the processor to others");
        CHECK(share >= 30);
    }
    return failed_checks != 0;
}
