/*
 * Checks how calcru divides run time, on one static process without threads, so that p_rtime alone
 * is its run time. One test compares the shares with a table of exact values, the other lets ticks
 * and time grow at random and looks for a reported time that falls.
 */
#include "kern/process/limits/pstats.h"
#include "kern/process/proc.h"
#include "kern/test/ktest.h"

static constinit proc process = {};

static void prepare()
{
    // SDEAD lets calcru run without p_lock, which this process does not have. The reported times
    // are cleared too, or one case would set a floor for the next.
    process = {{.p_stat = SDEAD}};
    mutex_init(&process.p_stmutex, MUTEX_DEFAULT, IPL_HIGH);
}

static std::uint64_t microseconds(const timeval &time)
{
    return time.tv_sec * 1000000ull + time.tv_usec;
}

KTEST(run_time_is_divided_by_ticks)
{
    constexpr time_t year = 365 * 86400;
    // The last row has 2^41 ticks in all, which share_of halves ten times, to 2^31, before it
    // divides.
    static constexpr struct {
        std::uint64_t user, system, interrupt;
        time_t seconds;
        std::uint64_t utime, stime, itime; /* expected, in microseconds */
    } cases[] = {
        {0, 0, 0, 9, 4500000, 4500000, 0},
        {1, 2, 1, 8, 2000000, 4000000, 2000000},
        {100ull * year, 300ull * year, 0, 4 * year, 1000000ull * year, 3000000ull * year, 0},
        {1ull << 40, 1ull << 40, 0, 400 * year, 200000000ull * year, 200000000ull * year, 0},
    };

    for (auto &c : cases) {
        timeval user, system, interrupt, total;

        prepare();
        process.p_uticks = c.user;
        process.p_sticks = c.system;
        process.p_iticks = c.interrupt;
        process.p_rtime = {c.seconds, 0};
        calcru(&process, &user, &system, &interrupt, &total);
        KCHECK_EQ(microseconds(user), c.utime);
        KCHECK_EQ(microseconds(system), c.stime);
        KCHECK_EQ(microseconds(interrupt), c.itime);
        KCHECK_EQ(total.tv_sec, c.seconds);
    }
}

/* More ticks in the kernel make the program's share smaller, but not what was told before. */
KTEST(reported_times_never_fall)
{
    timeval user, system, last_user = {}, last_system = {};

    prepare();
    for (unsigned i = 0; i < 500; i++) {
        process.p_uticks += ktest_random() % 3;
        // About once in 50 rounds, 60 system ticks come at once, against one user tick a round on
        // average, so the user share drops suddenly.
        process.p_sticks += ktest_random() % 50 == 0 ? 60 : 0;
        process.p_rtime.frac += std::uint64_t{ktest_random()} << 28;
        calcru(&process, &user, &system, nullptr, nullptr);
        KCHECK(microseconds(user) >= microseconds(last_user));
        KCHECK(microseconds(system) >= microseconds(last_system));
        last_user = user;
        last_system = system;
    }
}
