/*
 * Keeps the account of what a process has used: it makes and frees the records and puts together
 * what getrusage reports. getrusage1 holds p_lock while ruspace, calcru and rulwps fill the answer
 * in turn from the address space, the run time and the threads. calcru splits the measured run
 * time by tick counts and remembers what it told in p_xutime and p_xstime, so that later answers
 * do not fall below it. pstats_init has to run before the first record is made.
 */
#include "kern/process/limits/pstats.h"
#include "abi/errno.h"
#include "kern/alloc/pool.h"
#include "kern/process/proc.h"
#include "kern/process/syscalls.h"
#include "kern/sched/run_time.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/timecounter.h"
#include "kern/time/clock/timespec.h"
#include "lib/libkern/string.h"
#include "machine/copy.h"
#include "uvm/map/map.h"

static constinit pool_cache_of<pstats> *pstats_cache = nullptr;

void pstats_init()
{
    pstats_cache = pool_cache_init<pstats>({.name = "pstatspl"});
}

// May sleep for memory. p_start is not filled in here, so it has to be set before start_time is
// asked about the new process.
pstats *pstatscopy(const pstats *from)
{
    pstats *copy = pool_cache_get(pstats_cache, PR_WAITOK);

    copy->p_ru = {};
    copy->p_cru = {};
    copy->p_timer = from->p_timer;
    copy->p_prof = from->p_prof;
    return copy;
}

void pstatsfree(pstats *ps)
{
    pool_cache_put(pstats_cache, ps);
}

timeval start_time(const proc *p)
{
    timeval boot;
    getmicroboottime(&boot);
    return boot + p->p_stats->p_start;
}

void ruadd(rusage *to, const rusage *more)
{
    to->ru_utime = to->ru_utime + more->ru_utime;
    to->ru_stime = to->ru_stime + more->ru_stime;
    if (more->ru_maxrss > to->ru_maxrss)
        to->ru_maxrss = more->ru_maxrss;
    to->ru_ixrss += more->ru_ixrss;
    to->ru_idrss += more->ru_idrss;
    to->ru_isrss += more->ru_isrss;
    to->ru_minflt += more->ru_minflt;
    to->ru_majflt += more->ru_majflt;
    to->ru_nswap += more->ru_nswap;
    to->ru_inblock += more->ru_inblock;
    to->ru_oublock += more->ru_oublock;
    to->ru_msgsnd += more->ru_msgsnd;
    to->ru_msgrcv += more->ru_msgrcv;
    to->ru_nsignals += more->ru_nsignals;
    to->ru_nvcsw += more->ru_nvcsw;
    to->ru_nivcsw += more->ru_nivcsw;
}

void rulwps(proc *p, rusage *ru)
{
    KASSERT(mutex_owned(p->p_lock));
    for (const lwp &l : p->p_lwps) {
        ruadd(ru, &l.l_ru);
        // l_ncsw counts both kinds of switches: 10 of them, 3 involuntary, leave 7 voluntary ones.
        ru->ru_nvcsw += l.l_ncsw - l.l_nivcsw;
        ru->ru_nivcsw += l.l_nivcsw;
    }
}

void ruspace(proc *p)
{
    // Kilobytes in a page: with pages of 4096 bytes it is 4, and 100 pages are reported as 400.
    constexpr int page = PAGE_SIZE / 1024;
    const vmspace *vm = p->p_vmspace;
    rusage *ru = &p->p_stats->p_ru;

    // Without an address space, the sizes already in p_ru stay as they are.
    if (!vm)
        return;
    ru->ru_ixrss = vm->vm_textpages * page;
    ru->ru_idrss = vm->vm_datapages * page;
    ru->ru_isrss = vm->vm_stackpages * page;
    ru->ru_maxrss = vm->vm_rsspeak * page;
}

/* With p_lock held, unless the process is dead and changes no more. */
static bintime run_time(proc *p) REQUIRES(p->p_lock)
{
    bintime total = p->p_rtime;

    for (lwp &l : p->p_lwps) {
        lwp_lock(&l);
        const bintime used = lwp_run_time(&l);
        lwp_unlock(&l);
        bintime_add(&total, &used);
    }
    return total;
}

/* A part of a time, as ticks tell it. Years of microseconds times ticks would not fit 64 bits. */
static std::uint64_t share_of(std::uint64_t time, std::uint64_t ticks, std::uint64_t all)
{
    // Halving both numbers keeps their ratio and brings the divisor below 2^32. As ticks is no
    // larger than the divisor, the remainder times ticks then fits 64 bits. The divisor must not
    // be 0.
    while (all >> 32) {
        all >>= 1;
        ticks >>= 1;
    }
    return time / all * ticks + time % all * ticks / all;
}

static timeval timeval_of_usage(std::uint64_t time)
{
    const std::uint64_t seconds = time / 1000000; /* the rest without a second division */
    return {time_t(seconds), suseconds_t(time - seconds * 1000000)};
}

/*
 * What was once reported as used stays used: a rise of one time is taken from the other, but
 * for the microsecond that the divisions may have lost.
 */
static void never_go_back(std::uint64_t *time, std::uint64_t reported, std::uint64_t *other,
                          std::uint64_t other_reported)
{
    // Unsigned, so callers come here only when *time is below what was reported. Reported 600 and
    // 300, now 590 and 410: 10 are missing, which gives 600 and 400. With 305 in place of 410, the
    // other time becomes its reported 300.
    const std::uint64_t missing = reported - *time;

    *time = reported;
    *other = *other > other_reported + missing ? *other - missing : other_reported;
}

void calcru(proc *p, timeval *user, timeval *system, timeval *interrupt, timeval *total)
{
    KASSERT(p->p_stat == SDEAD || mutex_owned(p->p_lock));

    // Held across all three reads, so that the counts belong to the same moment.
    mutex_spin_enter(&p->p_stmutex);
    const std::uint64_t uticks = p->p_uticks, sticks = p->p_sticks, iticks = p->p_iticks;
    mutex_spin_exit(&p->p_stmutex);

    const bintime ran = run_time(p);
    const timeval ran_decimal = bintime2timeval(&ran);
    const std::uint64_t time = ran_decimal.tv_sec * std::uint64_t{1000000} + ran_decimal.tv_usec;
    const std::uint64_t ticks = uticks + sticks + iticks;
    std::uint64_t utime = ticks ? share_of(time, uticks, ticks) : time / 2;
    std::uint64_t stime = ticks ? share_of(time, sticks, ticks) : time / 2;

    // One call is enough even if both times fell, since it also keeps the other one from going
    // below its reported value.
    if (utime < p->p_xutime)
        never_go_back(&utime, p->p_xutime, &stime, p->p_xstime);
    else if (stime < p->p_xstime)
        never_go_back(&stime, p->p_xstime, &utime, p->p_xutime);

    // Only a time that is handed out becomes the floor for later calls; a null pointer leaves the
    // old floor.
    if (system) {
        p->p_xstime = stime;
        *system = timeval_of_usage(stime);
    }
    if (user) {
        p->p_xutime = utime;
        *user = timeval_of_usage(utime);
    }
    // A nonzero iticks also means a nonzero sum of ticks, so share_of does not divide by 0.
    if (interrupt)
        *interrupt = timeval_of_usage(iticks ? share_of(time, iticks, ticks) : 0);
    if (total)
        *total = ran_decimal;
}

int getrusage1(proc *p, int who, rusage *ru)
{
    mutex_guard guard(*p->p_lock);

    switch (who) {
    case RUSAGE_SELF:
        ruspace(p);
        *ru = p->p_stats->p_ru;
        calcru(p, &ru->ru_utime, &ru->ru_stime, nullptr, nullptr);
        // Added to the caller's copy and not to p_ru, or the next call would count the threads
        // again.
        rulwps(p, ru);
        return 0;
    case RUSAGE_CHILDREN:
        *ru = p->p_stats->p_cru;
        return 0;
    default:
        return EINVAL;
    }
}

int sys___getrusage50(lwp *l, const sys___getrusage50_args *uap, register_t *)
{
    rusage ru;

    memset(&ru, 0, sizeof(ru));
    if (int error = getrusage1(l->l_proc, uap->who, &ru))
        return error;
    // getrusage1 has released p_lock by now; copying to user memory may fault and sleep.
    return copyout(ru, uap->rusage);
}
