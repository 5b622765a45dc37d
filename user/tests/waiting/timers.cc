/* Timers send their signals when they should, as often as they should. */
#include "check.h"
#include "measure.h"
#include <errno.h>
#include <initializer_list>
#include <signal.h>
#include <sys/time.h>
#include <time.h>
#include <unistd.h>

// Starts interval timers and POSIX timers and checks when, how often and with what value their
// signals arrive. note_signal counts them by number in `caught`, and wait_for watches that count,
// so main installs the handler before anything else. The counts carry over from one part to the
// next; a part either resets them or allows for what came before. SIGRTMIN has no handler: it
// stays blocked and is fetched with sigtimedwait.
static constexpr int MS = 1000000; /* in nanoseconds */

// Volatile, because the handler changes it while wait_for is reading it in a loop.
static volatile int caught[64];
static volatile int last_value, last_code;

static void note_signal(int signal, siginfo_t *info, void *)
{
    caught[signal] = caught[signal] + 1;
    last_value = info->si_value.sival_int;
    last_code = info->si_code;
}

/* Sleep or compute until so many signals have come, and tell how long that took. */
static long long wait_for(int signal, int count, bool busy)
{
    const long long start = nanoseconds();
    const timespec moment = {0, MS};

    // `count` is a total since the last reset, not a number of new signals. After 20 s the wait is
    // given up and the check below fails.
    while (caught[signal] < count && nanoseconds() - start < 20000ll * MS)
        if (!busy)
            nanosleep(&moment, nullptr);
    CHECK(caught[signal] >= count);
    return nanoseconds() - start;
}

static void clocks_of_a_process()
{
    // The virtual and profiling clocks advance only while the process uses the processor, so
    // waiting for them must be busy.
    static constexpr struct {
        int which, signal;
        bool busy;
        const char *name;
    } clocks[] = {
        {ITIMER_REAL, SIGALRM, false, "real"},
        {ITIMER_VIRTUAL, SIGVTALRM, true, "virtual"},
        {ITIMER_PROF, SIGPROF, true, "profiling"},
    };

    for (const auto &clock : clocks) {
        // The interval comes first: `once` runs out after 50 ms and stops, `often` after 50 ms and
        // then every 20 ms.
        const itimerval once = {{0, 0}, {0, 50000}}, often = {{0, 20000}, {0, 50000}}, off = {};
        itimerval left;

        CHECK(setitimer(clock.which, &once, nullptr) == 0);
        CHECK(getitimer(clock.which, &left) == 0);
        CHECK(left.it_value.tv_sec == 0 && left.it_value.tv_usec > 0);
        CHECK(left.it_value.tv_usec <= 60000); /* a tick more than asked for */
        CHECK(wait_for(clock.signal, 1, clock.busy) >= 30ll * MS);
        CHECK(getitimer(clock.which, &left) == 0);
        CHECK(left.it_value.tv_sec == 0 && left.it_value.tv_usec == 0);

        CHECK(setitimer(clock.which, &often, nullptr) == 0);
        // One of the six came from `once`. The other five take 50 + 4 * 20 = 130 ms, less some
        // slack.
        CHECK(wait_for(clock.signal, 6, clock.busy) >= 110ll * MS);
        CHECK(setitimer(clock.which, &off, &left) == 0);
        CHECK(left.it_interval.tv_usec == 20000 && left.it_value.tv_usec > 0);
        const int before = caught[clock.signal];
        // Three intervals of 20 ms, in which a timer that was still running would be noticed.
        const timespec moment = {0, 60 * MS};
        nanosleep(&moment, nullptr);
        CHECK(caught[clock.signal] == before);
        print("the ", clock.name, " timer works");
    }
    const itimerval wrong = {{0, 0}, {0, 1000000}}, negative = {{0, 0}, {-1, 0}};
    CHECK(setitimer(ITIMER_REAL, &wrong, nullptr) == -1 && errno == EINVAL);
    CHECK(setitimer(ITIMER_REAL, &negative, nullptr) == -1 && errno == EINVAL);
    CHECK(setitimer(77, &wrong, nullptr) == -1 && errno == EINVAL);
}

static void timers_of_its_own()
{
    timer_t first, second;
    sigevent event = {};
    itimerspec setting = {{0, 0}, {0, 30 * MS}}, left;

    event.sigev_notify = SIGEV_SIGNAL;
    event.sigev_signo = SIGUSR1;
    event.sigev_value.sival_int = 4711;
    CHECK(timer_create(CLOCK_MONOTONIC, &event, &first) == 0);
    // Without an event the timer sends SIGALRM, which is what the waits for `second` count.
    CHECK(timer_create(CLOCK_REALTIME, nullptr, &second) == 0);
    CHECK(first != second);
    CHECK(timer_settime(first, 0, &setting, nullptr) == 0);
    wait_for(SIGUSR1, 1, false);
    print("value ", last_value, last_code == SI_TIMER ? " from a timer" : " from somewhere");

    /* The old setting is told as the time that is left. */
    setting.it_value.tv_sec = 1000;
    // The 30 ms from above are still in tv_nsec. They may pass before the next call, and 1000
    // whole seconds are still left.
    CHECK(timer_settime(second, 0, &setting, nullptr) == 0);
    CHECK(timer_settime(second, 0, &setting, &left) == 0);
    CHECK(left.it_value.tv_sec == 1000);

    /* Until a time that is over, or soon will be. */
    timespec time;
    clock_gettime(CLOCK_REALTIME, &time);
    // The real interval timer has used this signal before.
    caught[SIGALRM] = 0;
    setting.it_value = time;
    CHECK(timer_settime(second, TIMER_ABSTIME, &setting, nullptr) == 0);
    CHECK(wait_for(SIGALRM, 1, false) < 1000ll * MS);
    setting.it_value.tv_sec = time.tv_sec + 1;
    CHECK(timer_settime(second, TIMER_ABSTIME, &setting, nullptr) == 0);
    // Two in all: one for the time that was over and one for this.
    wait_for(SIGALRM, 2, false);
    clock_gettime(CLOCK_REALTIME, &time);
    CHECK(time.tv_sec > setting.it_value.tv_sec ||
          (time.tv_sec == setting.it_value.tv_sec && time.tv_nsec >= setting.it_value.tv_nsec));

    /* While the signal is blocked, more of them are one, and counted. */
    sigset_t set;
    sigemptyset(&set);
    sigaddset(&set, SIGUSR1);
    CHECK(sigprocmask(SIG_BLOCK, &set, nullptr) == 0);
    // In 220 ms it runs out about 11 times: one signal stays pending and about 10 are overruns, of
    // which 7 are enough.
    setting = {{0, 20 * MS}, {0, 20 * MS}};
    caught[SIGUSR1] = 0;
    CHECK(timer_settime(first, 0, &setting, nullptr) == 0);
    time = {0, 220 * MS};
    nanosleep(&time, nullptr);
    CHECK(caught[SIGUSR1] == 0);
    CHECK(sigprocmask(SIG_UNBLOCK, &set, nullptr) == 0);
    // A pending signal that is unblocked is delivered before sigprocmask returns, so no waiting is
    // needed.
    CHECK(caught[SIGUSR1] >= 1);
    print("many more: ", timer_getoverrun(first) >= 7 ? "yes" : "no");

    CHECK(timer_delete(first) == 0);
    // The id is no longer valid once its timer is deleted.
    CHECK(timer_gettime(first, &left) == -1 && errno == EINVAL);
    CHECK(timer_delete(second) == 0);
    setting.it_value.tv_nsec = -1;
    CHECK(timer_create(clockid_t(99), nullptr, &first) == -1 && errno == EINVAL);
    event.sigev_signo = 1000;
    CHECK(timer_create(CLOCK_MONOTONIC, &event, &first) == -1 && errno == EINVAL);
}

// Starts a timer that runs out once after 1 ms, and sleeps 30 ms so that it has done so on return.
// The caller must have SIGRTMIN blocked, or its default action would end the process.
static timer_t begin_timer(int value)
{
    const itimerspec soon = {{0, 0}, {0, MS}};
    const timespec moment = {0, 30 * MS};
    sigevent event = {};
    timer_t timer;

    event.sigev_notify = SIGEV_SIGNAL;
    event.sigev_signo = SIGRTMIN;
    event.sigev_value.sival_int = value;
    CHECK(timer_create(CLOCK_MONOTONIC, &event, &timer) == 0);
    CHECK(timer_settime(timer, 0, &soon, nullptr) == 0);
    nanosleep(&moment, nullptr);
    return timer;
}

/* The signal of each one waits, though all have the same number; also in a place that was free. */
static void one_number_for_all()
{
    // A limit of zero: sigtimedwait takes what is pending and does not wait for more.
    const timespec now = {};
    sigset_t set;
    siginfo_t info;
    bool told[4] = {};

    sigemptyset(&set);
    sigaddset(&set, SIGRTMIN);
    CHECK(sigprocmask(SIG_BLOCK, &set, nullptr) == 0);
    begin_timer(0);
    begin_timer(1);
    // Deleted after it has run out, which leaves a free place for the next timer. Whether its
    // signal still comes is left open, so told[2] is not checked.
    CHECK(timer_delete(begin_timer(2)) == 0);
    begin_timer(3);
    // The value tells the timers apart and is the index here, so it must stay from 0 to 3.
    while (sigtimedwait(&set, &info, &now) == SIGRTMIN)
        told[info.si_value.sival_int] = true;
    CHECK(told[0] && told[1] && told[3]);
}

int main()
{
    struct sigaction action = {};
    action.sa_sigaction = note_signal;
    // Without this flag the handler would not be given the siginfo that it reads.
    action.sa_flags = SA_SIGINFO;
    sigemptyset(&action.sa_mask);
    for (int signal : {SIGALRM, SIGVTALRM, SIGPROF, SIGUSR1})
        CHECK(sigaction(signal, &action, nullptr) == 0);

    clocks_of_a_process();
    timers_of_its_own();
    one_number_for_all();

    /* Those that are left go with the process. */
    timer_t timer;
    const itimerspec setting = {{0, 10 * MS}, {0, 10 * MS}};
    const itimerval again = {{0, 10000}, {0, 10000}};
    CHECK(timer_create(CLOCK_REALTIME, nullptr, &timer) == 0);
    // Neither this timer nor the profiling one below is stopped, so both are still running when
    // main returns.
    CHECK(timer_settime(timer, 0, &setting, nullptr) == 0);
    CHECK(setitimer(ITIMER_PROF, &again, nullptr) == 0);
    return failed_checks != 0;
}
