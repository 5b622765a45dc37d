/*
 * Steering the clock and keeping CPUs free of interrupts: what programs may ask, and what they get
 * when they ask nonsense.
 */
#include "abi/clock.h"
#include "abi/sysctl.h"
#include "as_user.h"
#include "children.h"
#include "measure.h"
#include "threads.h"
#include <errno.h>
#include <fcntl.h>
#include <initializer_list>
#include <mqueue.h>
#include <semaphore.h>
#include <string.h>
#include <sys/event.h>
#include <sys/resource.h>
#include <sys/sysctl.h>
#include <sys/time.h>
#include <sys/timex.h>
#include <unistd.h>

// Tries system calls that set the time of day, wait on a clock, limit processor time or direct
// interrupts to CPUs, and compares the results with those wanted. main runs the tests one after
// another in one process and turns failed_checks into the exit status. The two tests that change
// the time of day read it first and put it back last, so that later tests start from nearly the
// old time. What the lambdas for threads and other users share is static, because they capture
// nothing.
struct interrupt_request {
    char source[64];
    const void *cpus;
    unsigned size;
};

/* The number of kern.intr's child; 0: there is none. */
static int child(const int *path, unsigned length, const char *name)
{
    static sysctlnode nodes[128];
    sysctlnode query = {};
    std::size_t size = sizeof(nodes);
    int where[4];

    // CTL_QUERY behind the path asks for the children of the node that the path names. It takes
    // one of the four places, so length can be 3 at most.
    memcpy(where, path, length * sizeof(int));
    where[length] = CTL_QUERY;
    query.sysctl_flags = SYSCTL_VERSION;
    if (sysctl(where, length + 1, nodes, &size, &query, sizeof(query)) != 0)
        return 0;
    // size went in as the room in bytes and has come back as the bytes filled, so the loop sees
    // just the nodes of this answer.
    for (unsigned i = 0; i < size / sizeof(sysctlnode); i++)
        if (strcmp(nodes[i].sysctl_name, name) == 0)
            return nodes[i].sysctl_num;
    return 0;
}

/* 0 or the error of asking this of these CPUs. */
static int ask(const char *node, const void *cpus, unsigned size = 4)
{
    int path[3] = {CTL_KERN};
    // The second lookup needs the number that the first one has put into path[1], so the order
    // matters.
    path[1] = child(path, 1, "intr");
    path[2] = child(path, 2, node);
    const interrupt_request request = {"irq", cpus, size};
    return sysctl(path, 3, nullptr, nullptr, &request, sizeof(request)) ? errno : 0;
}

static void try_interrupts()
{
    // Sets of CPUs as bit masks: bit 0 is the first CPU, bit 1 the second.
    static constexpr unsigned none = 0, first = 1, second = 2;

    // All three nodes must refuse an empty set, a set of 4000 bytes and an address outside the
    // program's own memory.
    for (const char *node : {"affinity", "intr", "nointr"}) {
        CHECK(ask(node, &none) == EINVAL);
        CHECK(ask(node, &first, 4000) == EINVAL);
        CHECK(ask(node, reinterpret_cast<void *>(0x80000000)) == EFAULT);
    }
    CHECK(ask("affinity", &first) == EOPNOTSUPP);
    CHECK(ask("nointr", &second) == EINVAL);
    CHECK(ask("nointr", &first) == EINVAL); /* nothing can be moved away */
    CHECK(ask("intr", &first) == 0);
    // ask returns the error number itself, not -1 with errno, so the lambda turns the wanted EPERM
    // into 0 and everything else into -1.
    expect_error(1000, "lifting a shield", [] { return ask("intr", &first) == EPERM ? 0 : -1; }, 0);
}

static void try_clock()
{
    timex clock = {};
    ntptimeval now;

    // Without any modes the call just reads. Its result is the state of the clock, so success is
    // not 0 here but TIME_ERROR, as nobody has synchronized it.
    CHECK(ntp_adjtime(&clock) == TIME_ERROR && (clock.status & STA_UNSYNC));
    CHECK(ntp_gettime(nullptr) == TIME_ERROR);
    CHECK(ntp_gettime(&now) == TIME_ERROR && now.time_state == TIME_OK);
    CHECK(ntp_adjtime(reinterpret_cast<timex *>(0x80000000)) == -1 && errno == EFAULT);

    static timex wish = {.modes = MOD_FREQUENCY, .freq = 65536};
    expect_error(1000, "steering the clock", [] { return ntp_adjtime(&wish); }, EPERM);
    // With no modes left the same call changes nothing, and then an ordinary user may make it.
    wish.modes = 0;
    expect_error(1000, "asking about the clock", [] { return ntp_adjtime(&wish); }, 0);
}

/* Who waits until a time of day hears when the clock gets there at once. */
static void set_clock_forward()
{
    static int word, messages, events;
    static sem_t sem;
    // -1 while the thread still waits, 0 if its wait ended in the wrong way.
    static volatile int results[6]; /* 1: as it should be */
    static thread sleepers[6];
    static timespec when;
    // Six ways to wait for the same absolute moment. The index chooses the function, the thread
    // and the place in results alike. Nobody wakes these threads, so apart from the plain sleep
    // and the timer event a timeout is the right end.
    static constexpr void (*sleep[])(int) = {
        [](int i) { results[i] = thread_call(SYS_clock_nanosleep, 0, 1, &when, nullptr) == 0; },
        [](int i) {
            // word stays 0, the value expected, so the thread does wait. The BITSET form takes the
            // time as a moment, where plain FUTEX_WAIT takes a duration.
            results[i] = futex(&word, FUTEX_WAIT_BITSET | FUTEX_CLOCK_REALTIME, 0, &when, nullptr,
                               0, -1) == -ETIMEDOUT;
        },
        [](int i) {
            results[i] = thread_call(SYS_park, 0, 1, &when, 0, nullptr, nullptr) == -ETIMEDOUT;
        },
        [](int i) { results[i] = thread_call(SYS__ksem_timedwait, sem.id, &when) == -ETIMEDOUT; },
        [](int i) {
            char byte;
            results[i] = thread_call(SYS___mq_timedreceive50, messages, &byte, 1, nullptr, &when) ==
                         -ETIMEDOUT;
        },
        [](int i) {
            // The timer counts in whole seconds, which is why the moment has no nanoseconds.
            const struct kevent timer = {1, EVFILT_TIMER, EV_ADD, NOTE_ABSTIME | NOTE_SECONDS,
                                         std::int64_t(when.tv_sec)};
            struct kevent event;
            results[i] = thread_call(SYS_kevent, events, &timer, 1, &event, 1, nullptr) == 1 &&
                         event.data == 1;
        }};
    // One message of one byte: the receiver's buffer must hold the longest message, and it has a
    // single byte.
    static constexpr mq_attr size = {0, 1, 1};
    timespec now, past;

    CHECK(sem_init(&sem, 0, 0) == 0);
    CHECK((messages = mq_open("/none", O_RDWR | O_CREAT, 0600, &size)) != -1);
    CHECK((events = kqueue()) != -1);
    clock_gettime(CLOCK_REALTIME, &past);
    when = {past.tv_sec + 5000, 0};
    for (int i = 0; i < 6; i++) {
        // Set before the thread starts, or the result of one that returns at once would be
        // overwritten.
        results[i] = -1;
        CHECK(start_thread(&sleepers[i], sleep[i], i) == 0);
    }
    // The steps add up to 4000, 4900 and 5100 seconds. The first two stay short of the 5000 waited
    // for, and the check at the start of the next round finds everybody still asleep; the last one
    // passes the moment.
    for (const int step : {4000, 900, 200}) {
        sleep_milliseconds(30);
        for (const int result : results)
            CHECK(result == -1);
        clock_gettime(CLOCK_REALTIME, &now);
        now.tv_sec += step;
        CHECK(thread_call(SYS_clock_settime, CLOCK_REALTIME, &now) == 0);
    }
    sleep_milliseconds(100);
    for (int i = 0; i < 6; i++) {
        if (results[i] != 1)
            print("sleeper ", i, ": ", results[i]);
        // The result is looked at first, so that a thread which still sleeps is not joined and
        // cannot hold up the test.
        CHECK(results[i] == 1 && join_thread(&sleepers[i]) == 0);
    }
    CHECK(thread_call(SYS_clock_settime, CLOCK_REALTIME, &past) == 0);
    CHECK(close(events) == 0 && mq_close(messages) == 0 && mq_unlink("/none") == 0);
    CHECK(sem_destroy(&sem) == 0);
}

/* Who sleeps for some time does so whatever the time of day becomes. */
static void set_clock_while_somebody_sleeps()
{
    static int word;
    static volatile int slept[2];
    static thread sleepers[2];
    static constexpr timespec time = {0, 200000000};
    // Both name the clock of the time of day but give a duration: the flags are 0 for the sleep,
    // and FUTEX_WAIT is the relative form.
    static constexpr void (*sleep[])() = {
        [] { CHECK(thread_call(SYS_clock_nanosleep, CLOCK_REALTIME, 0, &time, nullptr) == 0); },
        [] { CHECK(futex(&word, FUTEX_WAIT | FUTEX_CLOCK_REALTIME, 0, &time) == -ETIMEDOUT); }};
    timespec past, other;
    clock_gettime(CLOCK_REALTIME, &past);
    // If the wait were kept as a time of day, the step forward would end it at once and the step
    // back would stretch it by 5000 seconds. The bounds of 200 and 1000 ms below tell both from a
    // right one.
    for (const int step : {5000, -5000}) {
        const auto measure = [](int i) {
            const int start = milliseconds();
            sleep[i]();
            slept[i] = milliseconds() - start;
        };
        for (int i = 0; i < 2; i++)
            CHECK(start_thread(&sleepers[i], measure, i) == 0);
        // By now both should be asleep, with about 150 of their 200 ms to go.
        sleep_milliseconds(50);
        other = {past.tv_sec + step, 0};
        CHECK(thread_call(SYS_clock_settime, CLOCK_REALTIME, &other) == 0);
        for (int i = 0; i < 2; i++)
            CHECK(join_thread(&sleepers[i]) == 0 && slept[i] >= 200 && slept[i] < 1000);
    }
    CHECK(thread_call(SYS_clock_settime, CLOCK_REALTIME, &past) == 0);
}

/* Signals at each tick neither shorten a wait nor make it last for ever. */
static void wait_while_signals_come()
{
    static constexpr itimerval each_tick = {{0, 10000}, {0, 10000}}, never = {};
    const sigset_t none = {};

    // The handler does nothing, but without it the first SIGALRM would end the program instead of
    // interrupting a wait.
    signal(SIGALRM, [](int) {});
    CHECK(setitimer(ITIMER_REAL, &each_tick, nullptr) == 0);
    for (const int length : {5, 10, 30, 35}) {
        sleep_milliseconds(1);
        // Computing for 7 ms lets the wait begin some way after the wake-up, not right at it.
        for (const int begin = milliseconds(); milliseconds() < begin + 7;)
            continue;
        timespec left = {0, length * 1000000};
        const long long start = nanoseconds();
        // The set is empty, so the call ends by a signal's interruption or by EAGAIN when the time
        // is up. Going on with left relies on the call storing what remains: 30 ms begun afresh
        // after each signal, one every 10 ms, would never pass.
        while (take_signal(&none, nullptr, &left) == -1 && errno != EAGAIN)
            continue;
        const long long waited = nanoseconds() - start;
        if (waited < length * 1000000 || waited > (length + 30) * 1000000)
            print("waited for ", waited, " ns instead of ", length, " ms");
        CHECK(waited >= length * 1000000 && waited <= (length + 30) * 1000000);
    }
    CHECK(setitimer(ITIMER_REAL, &never, nullptr) == 0);
}

/* Clocks that stand still while somebody sleeps, or do not exist. */
static void try_strange_clocks()
{
    const timespec moment = {0, 1000000};
    // Without a number the bit means the calling thread; the other clock belongs to process 29999,
    // which is taken not to exist.
    const clockid_t own = CLOCK_THREAD_CPUTIME_BIT, nobodys = CLOCK_PROCESS_CPUTIME_BIT | 29999;
    timespec resolution;

    // clock_nanosleep returns its error as a positive value, unlike clock_getres below, whose
    // error arrives negated.
    CHECK(thread_call(SYS_clock_nanosleep, own, 0, &moment, nullptr) == EINVAL);
    CHECK(thread_call(SYS_clock_getres, own, &resolution) == 0);
    CHECK(thread_call(SYS_clock_getres, nobodys, &resolution) == -ESRCH);
}

/* Whoever is warned of the limit of processor time may set another one, which counts at once. */
static void change_limit_of_time()
{
    static volatile int warnings;
    static const auto use_time_until_warned = [](unsigned limit) {
        // Read before the limit is set, since the signal may come as soon as it is.
        const int before = warnings;
        const rlimit limits = {limit, 10};
        CHECK(setrlimit(RLIMIT_CPU, &limits) == 0);
        timespec used;
        // Uses up processor time itself. The bound of 5 seconds makes a missing warning a failed
        // check instead of an endless loop.
        do
            clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &used);
        while (warnings == before && used.tv_sec < 5);
        CHECK(used.tv_sec == time_t(limit));
    };
    // Used time and limits belong to the whole process, so a child spends them and the parent
    // keeps its own.
    expect_success(in_child([] {
        /* None of them for a whole second, but together for nearly one. */
        static thread crew[4];
        const auto compute = [](int) {
            timespec used;
            // Four threads of 240 ms make 960 ms. The main thread then needs some 40 ms more to
            // reach the limit of 1 second, provided that the time of all threads is added up.
            do
                clock_gettime(CLOCK_THREAD_CPUTIME_BIT, &used);
            while (used.tv_nsec < 240000000);
            sleep_milliseconds(1000000);
        };
        for (thread &each : crew)
            CHECK(start_thread(&each, compute, 0) == 0);
        sleep_milliseconds(1500);
        // Must come before the first limit, because SIGXCPU ends a process that does not handle
        // it.
        signal(SIGXCPU, [](int) { warnings = warnings + 1; });
        use_time_until_warned(1);
        use_time_until_warned(2);
    }));
}

int main()
{
    change_limit_of_time();
    set_clock_forward();
    set_clock_while_somebody_sleeps();
    wait_while_signals_come();
    try_strange_clocks();
    try_clock();
    try_interrupts();
    return failed_checks != 0;
}
