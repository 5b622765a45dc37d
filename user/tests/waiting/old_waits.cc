/* Calls of earlier releases that wait take the shorter times, and end as today's do. */
#include "abi/old_records.h"
#include "abi/sigevent.h"
#include "abi/siginfo.h"
#include "check.h"
#include "measure.h"
#include <aio.h>
#include <errno.h>
#include <fcntl.h>
#include <mqueue.h>
#include <signal.h>
#include <string.h>
#include <sys/event.h>
#include <time.h>
#include <unistd.h>

extern "C" {
// Hands old 32-bit time records to the compatibility entry points and checks the error, the
// duration and the values that come back. main first sets up sources from which nothing can come:
// a kqueue without events, an empty message queue, a full one, and a read from an empty pipe. The
// waits of the table then run to their limits. Only afterwards does a byte go into the pipe, so
// the same read serves first as a pending one and then as a finished one. A pending signal and a
// silent timer follow.
int compat_50__lwp_park(const timespec50 *, lwpid_t unpark, const void *, const void *);
int compat_60__lwp_park(const timespec *, lwpid_t unpark, const void *, const void *);
int compat_50___sigtimedwait(const sigset_t *, siginfo_data *, timespec50 *);
int compat_50_aio_suspend(const aiocb *const *, int count, const timespec50 *);
int compat_50_kevent(int fd, const struct kevent *, int, struct kevent *, int, const timespec50 *);
int compat_50_mq_timedreceive(mqd_t, char *, unsigned, unsigned *, const timespec50 *);
int compat_50_mq_timedsend(mqd_t, const char *, unsigned, unsigned, const timespec50 *);
int compat_50_pselect(int, void *, void *, void *, const timespec50 *, const sigset_t *);
int compat_50_timer_gettime(timer_t, itimerspec50 *);
int compat_50_timer_settime(timer_t, int flags, const itimerspec50 *, itimerspec50 *);
}

static constexpr int LIMIT = 20000000; /* ns */

static int queue, pipe_ends[2];
static mqd_t empty, full;
static aiocb reading;
static char text[8];

static mqd_t open_queue(const char *name)
{
    struct mq_attr attributes = {};
    // Room for one message, so that a single mq_send in main is enough to make a sender wait.
    attributes.mq_maxmsg = 1;
    attributes.mq_msgsize = sizeof(text);
    // A name left by a run that broke off would make O_EXCL fail. Usually there is none, so the
    // result is ignored.
    mq_unlink(name);
    const mqd_t mqd = mq_open(name, O_RDWR | O_CREAT | O_EXCL, 0600, &attributes);
    // The name can go at once; the queue lives on for as long as its descriptor is open.
    CHECK(mqd != mqd_t(-1) && mq_unlink(name) == 0);
    return mqd;
}

/* Each waits until the limit, which is a while or a time of day; then it tells this error. */
static constexpr struct {
    const char *name;
    bool time_of_day;
    int error;
    // A lambda without captures converts to this plain pointer, which is why the descriptors it
    // needs are static.
    int (*wait)(timespec50 limit);
} waits[] = {
    {"kevent", false, 0,
     [](timespec50 limit) {
         struct kevent event;
         return compat_50_kevent(queue, nullptr, 0, &event, 1, &limit);
     }},
    {"pselect", false, 0,
     [](timespec50 limit) {
         return compat_50_pselect(0, nullptr, nullptr, nullptr, &limit, nullptr);
     }},
    {"__sigtimedwait", false, EAGAIN,
     [](timespec50 limit) {
         // Signal n is bit n - 1 of the set: signal 1 would be 1u << 0.
         const sigset_t set = {{1u << (SIGUSR1 - 1)}};
         return compat_50___sigtimedwait(&set, nullptr, &limit);
     }},
    {"aio_suspend", false, EAGAIN,
     [](timespec50 limit) {
         const aiocb *const list[] = {&reading};
         return compat_50_aio_suspend(list, 1, &limit);
     }},
    {"mq_timedreceive", true, ETIMEDOUT,
     [](timespec50 limit) {
         // The buffer must hold mq_msgsize bytes, or the call would fail with EMSGSIZE instead of
         // waiting.
         return compat_50_mq_timedreceive(empty, text, sizeof(text), nullptr, &limit);
     }},
    {"mq_timedsend", true, ETIMEDOUT,
     [](timespec50 limit) { return compat_50_mq_timedsend(full, text, 1, 0, &limit); }},
    {"_lwp_park", true, ETIMEDOUT,
     [](timespec50 limit) { return compat_50__lwp_park(&limit, 0, nullptr, nullptr); }},
    {"_lwp_park of 6.0", true, ETIMEDOUT,
     [](timespec50 limit) {
         const timespec longer = {limit.tv_sec, limit.tv_nsec};
         return compat_60__lwp_park(&longer, 0, nullptr, nullptr);
     }},
};

static void wait_for_nothing()
{
    for (const auto &w : waits) {
        // A while is just 20 ms, {0, 20000000}. A time of day is counted from now: a start at 5.99
        // s ends at 6.01 s, passed as {6, 10000000}.
        const long long start = nanoseconds(CLOCK_REALTIME),
                        end = w.time_of_day ? start + LIMIT : LIMIT;
        // Success leaves errno alone, so without this the entries that expect 0 would see the
        // error of the wait before.
        errno = 0;
        w.wait({std::int32_t(end / 1000000000), std::int32_t(end % 1000000000)});
        const int error = errno;
        const long long waited = nanoseconds(CLOCK_REALTIME) - start;
        // From 20 ms to just under 200 ms is accepted: never early, with slack for a busy machine.
        if (error == w.error && waited >= LIMIT && waited < 10 * LIMIT)
            continue;
        print(w.name, ": error ", error, " after ", waited, " ns");
        failed_checks++;
    }
}

static void signal_comes()
{
    const sigset_t set = {{1u << (SIGUSR1 - 1)}};
    timespec50 limit = {1, 0};
    siginfo_data info = {};

    // Blocked before it is sent, or the default action of SIGUSR1 would end the process.
    CHECK(sigprocmask(SIG_BLOCK, &set, nullptr) == 0 && kill(getpid(), SIGUSR1) == 0);
    // This takes the signal off the pending ones, so that unblocking it afterwards delivers
    // nothing.
    CHECK(compat_50___sigtimedwait(&set, &info, &limit) == 0 && info._signo == SIGUSR1);
    CHECK(sigprocmask(SIG_UNBLOCK, &set, nullptr) == 0);
}

static void timers()
{
    sigevent event = {.sigev_notify = SIGEV_NONE};
    // The interval comes first: 100 s until the first expiry, then one every 5 s and 6 ns.
    const itimerspec50 setting = {{5, 6}, {100, 0}};
    itimerspec50 left, old;
    timer_t timer;

    CHECK(timer_create(CLOCK_MONOTONIC, &event, &timer) == 0);
    CHECK(compat_50_timer_settime(timer, 0, &setting, nullptr) == 0);
    // Some of the 100 s has passed by now, hence 99 whole seconds are enough.
    CHECK(compat_50_timer_gettime(timer, &left) == 0 && left.it_value.tv_sec >= 99);
    CHECK(left.it_interval.tv_sec == 5 && left.it_interval.tv_nsec == 6);
    CHECK(compat_50_timer_settime(timer, 0, &setting, &old) == 0 && old.it_interval.tv_nsec == 6);
    CHECK(timer_delete(timer) == 0);
}

int main()
{
    queue = kqueue();
    empty = open_queue("/empty.test");
    full = open_queue("/full.test");
    CHECK(mq_send(full, text, 1, 0) == 0 && pipe(pipe_ends) == 0);
    reading.aio_fildes = pipe_ends[0];
    reading.aio_buf = reinterpret_cast<vaddr_t>(text);
    reading.aio_nbytes = 1;
    // With nothing in the pipe this read stays pending, as the aio_suspend of the table needs.
    CHECK(aio_read(&reading) == 0);
    wait_for_nothing();
    CHECK(write(pipe_ends[1], "x", 1) == 1);
    const aiocb *const list[] = {&reading};
    CHECK(compat_50_aio_suspend(list, 1, nullptr) == 0 && aio_return(&reading) == 1);
    // An empty list without a limit has nothing to wait for, and must fail rather than sleep for
    // ever.
    CHECK(compat_50_aio_suspend(list, 0, nullptr) == -1 && errno == EAGAIN);
    signal_comes();
    timers();
    return failed_checks != 0;
}
