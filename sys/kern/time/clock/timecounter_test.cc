/*
 * Checks the clock from outside: uptime read by a thread and a callout at once, setting the time
 * of day, and changing counters while time runs. The last test registers a counter made from the
 * CPU's own at a sixteenth of its rate, so a wrong scale would show at once in the elapsed time.
 * It reaches the sysctl handlers through request(), which walks the tree and dispatches in the
 * kernel. The tests change the running system's clock and counter, and put them back at the end.
 */
#include "abi/errno.h"
#include "kern/sysctl/tree.h"
#include "kern/test/ktest.h"
#include "kern/test/threads.h"
#include "kern/time/clock/tc.h"
#include "kern/time/clock/timecounter.h"
#include "kern/time/clock/timespec.h"
#include "kern/time/timer/callout.h"
#include "lib/libkern/string.h"
#include "machine/cpu_counter.h"

static bool earlier(const bintime &a, const bintime &b)
{
    return a.sec != b.sec ? a.sec < b.sec : a.frac < b.frac;
}

// Shared by the test and its callout. After the start only the callout writes `last` and
// `readings`; the test just polls `readings` to know when to stop.
struct reader {
    callout ch;
    bintime last;
    unsigned readings;
};

/* In the middle of other readings. */
static void read_again(void *argument)
{
    auto r = static_cast<reader *>(argument);
    bintime now;

    binuptime(&now);
    KCHECK(!earlier(now, r->last));
    r->last = now;
    r->readings++;
    callout_schedule(&r->ch, 1);
}

// Thread and callout each compare with their own last reading, so neither needs a lock for `last`.
KTEST(uptime_never_goes_back)
{
    reader r = {};
    bintime last = {}, now, coarse;

    callout_init(&r.ch, CALLOUT_MPSAFE);
    callout_reset(&r.ch, 1, read_again, &r);
    while (r.readings < 40) {
        getbinuptime(&coarse);
        binuptime(&now);
        KCHECK(!earlier(now, last));
        // The coarse time is read first and tells of a tick already past, so the precise one may
        // equal it but not lie before it.
        KCHECK(!earlier(now, coarse));
        last = now;
    }
    // The callout schedules itself again on each run and lives on this stack, so it has to be
    // stopped before the function returns.
    callout_halt(&r.ch, nullptr);
    callout_destroy(&r.ch);
}

KTEST(clock_is_set_and_uptime_goes_on)
{
    timespec old, now, uptime_before, uptime_after, boot;
    const timespec year_2100 = {4102444800, 500000000};

    nanotime(&old);
    nanouptime(&uptime_before);
    tc_setclock(&year_2100);
    nanouptime(&uptime_after);
    nanotime(&now);
    getnanoboottime(&boot);
    // Uptime is read right before and after the setting; less than 1 ms between them shows that
    // the jump did not reach it.
    KCHECK(uptime_after - uptime_before < (timespec{0, 1000000}));
    KCHECK(year_2100 <= now && now - year_2100 < (timespec{0, 1000000}));
    KCHECK(now - uptime_after - boot < (timespec{0, 1000000}));
    KCHECK_EQ(time_second, year_2100.tv_sec);
    getnanotime(&now);
    // Allows for 1 ns lost in rounding. If a tick came in between, the difference is negative, as
    // {-1, 990000000} for 10 ms, and passes too.
    KCHECK(year_2100 - now < (timespec{0, 2}));
    tc_setclock(&old);
}

// The shift divides by 16, matching `tc_frequency`, and the mask matches `tc_counter_mask`. The
// three have to change together.
static std::uint32_t slow_count(timecounter *)
{
    return cpu_counter32() >> 4 & 0xffffff;
}

/* Runs below kern.timecounter. */
static int request(const char *name, void *old, std::size_t *length, const char *fresh)
{
    sysctl_lock(true);
    // Stays if no node has the name.
    int error = ENOENT;
    for (const sysctlnode &top : sysctl_children(&sysctl_root)) {
        if (top.sysctl_num != CTL_KERN)
            continue;
        for (const sysctlnode &tc : sysctl_children(&top)) {
            if (strcmp(tc.sysctl_name, "timecounter") != 0)
                continue;
            for (const sysctlnode &node : sysctl_children(&tc)) {
                if (strcmp(node.sysctl_name, name) != 0)
                    continue;
                const int path[] = {CTL_KERN, tc.sysctl_num, node.sysctl_num};
                // No lwp is given, so the handler for `hardware` skips authorization. `newlen`
                // counts the NUL.
                sysctl_request r = {
                    .name = path,
                    .namelen = 3,
                    .oldp = as_user_ptr(old).as<char>(),
                    .oldlenp = length,
                    .newp = as_user_ptr(fresh),
                    .newlen = fresh ? strlen(fresh) + 1 : 0,
                    .oname = path,
                };
                error = sysctl_dispatch(&r, nullptr);
            }
        }
    }
    sysctl_unlock();
    return error;
}

static bool counter_in_use(const char *name)
{
    char text[64];
    std::size_t length = sizeof(text);

    return request("hardware", text, &length, nullptr) == 0 && strcmp(text, name) == 0;
}

KTEST(best_counter_keeps_the_time)
{
    const std::uint64_t usual = tc_getfrequency();
    timecounter slow = {
        .tc_get_timecount = slow_count,
        .tc_poll_pps = nullptr,
        .tc_counter_mask = 0xffffff,
        .tc_frequency = usual / 16,
        .tc_name = "slow",
        .tc_quality = 99,
        .tc_priv = nullptr,
        .tc_next = nullptr,
    };
    std::size_t length = 0;
    timespec before, after;

    /* Not as good as the one in use. */
    tc_init(&slow);
    KCHECK(!counter_in_use("slow"));
    KCHECK_EQ(tc_detach(&slow), 0);
    KCHECK_EQ(tc_detach(&slow), ESRCH);

    /* Better; then broken, then chosen by name all the same. */
    slow.tc_quality = 1000;
    nanouptime(&before);
    tc_init(&slow);
    KCHECK(counter_in_use("slow"));
    KCHECK_EQ(tc_getfrequency(), usual / 16);
    tc_gonebad(&slow);
    // The bad counter is not dropped at once; two ticks are enough for the usual one to take over.
    kpause("test", false, 2, nullptr);
    KCHECK_EQ(tc_getfrequency(), usual);
    KCHECK_EQ(request("hardware", nullptr, &length, "slow"), 0);
    KCHECK_EQ(request("hardware", nullptr, &length, "none"), EINVAL);
    // At 100 ticks a second this is about one second timed by the slow counter, the bulk of what
    // is measured below.
    kpause("test", false, 100, nullptr);
    KCHECK_EQ(tc_getfrequency(), usual / 16);

    char text[200];
    length = sizeof(text);
    KCHECK_EQ(request("choice", text, &length, nullptr), 0);
    KCHECK_EQ(length, strlen(text));
    KCHECK(strncmp(text, "slow(q=-100, f=6250000 Hz) clockinterrupt(q=0, f=100 Hz) ", 57) == 0);
    // The first text takes 26 characters and a NUL. The second needs 30 with its blank, and a NUL,
    // but only 14 bytes are left.
    length = 40; /* room for the first */
    KCHECK_EQ(request("choice", text, &length, nullptr), 0);
    KCHECK_EQ(length, 26);
    length = 200;
    KCHECK_EQ(request("choice", text, &length, "slow"), EPERM);

    KCHECK_EQ(tc_detach(&slow), 0);
    KCHECK_EQ(tc_getfrequency(), usual);
    nanouptime(&after);
    // The pauses add up to 102 ticks, 1.02 s. The changes of counter in between may neither lose
    // nor add time.
    KCHECK((timespec{1, 10000000}) < after - before && after - before < (timespec{1, 100000000}));

    /* Wraps more often than the clock ticks. */
    slow.tc_quality = 1000;
    // At 6.25 MHz this wraps after some 21 ms, two ticks, and is accepted. 0xffff wraps after 10.5
    // ms, too close to the 10 ms tick, and its quality is lowered to -2000.
    slow.tc_counter_mask = 0x1ffff;
    tc_init(&slow);
    KCHECK_EQ(slow.tc_quality, 1000);
    KCHECK_EQ(tc_detach(&slow), 0);
    slow.tc_counter_mask = 0xffff;
    tc_init(&slow);
    KCHECK_EQ(slow.tc_quality, -2000);
    KCHECK(!counter_in_use("slow"));
    KCHECK_EQ(tc_detach(&slow), 0);
}
