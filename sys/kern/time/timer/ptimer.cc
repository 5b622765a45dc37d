/*
 * Carries the timers of processes from expiry to signal. A timer that fires is only put on a
 * global queue; a soft interrupt, which can take proc_lock, empties that queue and sends the
 * signals. An expiry that finds its timer still queued, or its signal still pending, is counted as
 * an overrun instead. ptimer_init() must come before the first timer fires, for firing schedules
 * the handler that it establishes.
 */
#include "kern/time/timer/ptimer.h"

#include "abi/clock.h"
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/process/proc.h"
#include "kern/sched/softint.h"
#include "kern/signal/signal.h"
#include "kern/signal/sigset.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/clock/timespec.h"
#include "kern/time/timer/timeout.h"
#include <climits>
#include <utility>

static constinit tailq<ptimer, &ptimer::pt_chain> ptimer_queue;
static constinit void *ptimer_sih = nullptr;

/* Firing. */

static void count_overruns(int *total, unsigned more)
{
    *total = more < unsigned(INT_MAX - *total) ? *total + int(more) : INT_MAX;
}

static void ptimer_fire(itimer *it) REQUIRES(itimer_mutex)
{
    auto *pt = record_of<ptimer, &ptimer::pt_itimer>(it);

    // The signal cannot be sent from here: ptimer_signal() needs proc_lock, which is taken before
    // itimer_mutex, and that one is already held.
    KASSERT(itimer_lock_held());
    if (pt->pt_ev.sigev_notify != SIGEV_SIGNAL) {
        it->it_unheeded = true;
        return;
    }
    // One entry in the queue stands for both expiries. To push the same link twice would break the
    // list.
    if (pt->pt_queued) {
        count_overruns(&it->it_overruns, 1);
        return;
    }
    ptimer_queue.push_back(pt);
    pt->pt_queued = true;
    softint_schedule(ptimer_sih);
}

static constinit const itimer_ops ptimer_itimer_ops = {
    .ito_fire = ptimer_fire,
    .ito_realtime_changed = nullptr,
};

// Enters and leaves with both locks held, but lets go of itimer_mutex around kpsignal(). From then
// on the timer may be freed, so neither `pt` nor `it` is used after that.
static void ptimer_signal(ptimer *pt) REQUIRES(proc_lock) LETS_GO(itimer_mutex)
{
    proc *p = pt->pt_proc;
    itimer &it = pt->pt_itimer;
    // The timers of setitimer(), entries 0 to 3, have SIGALRM, SIGVTALRM or SIGPROF here. These
    // are below SIGRTMIN, so ptimer_bit() gets no entry that would make its shift negative.
    const int sig = pt->pt_ev.sigev_signo;
    ksiginfo ksi = {};

    /* A process that is ending has no table any more. */
    if (!p->p_timers || pt->pt_ev.sigev_notify != SIGEV_SIGNAL)
        return;
    /*
     * From SIGRTMIN on, signals wait one by one, and each timer has its own. But while there is no
     * room for more, it does not try again at each tick.
     */
    ksi.ksi_timer = sig >= SIGRTMIN ? ptimer_bit(pt->pt_entry) : 0;
    // With a bit of its own, a timer looks at that alone: entry 6 tests 1 << 2, and another
    // timer's pending signal of the same number does not count as its own.
    const bool pending = ksi.ksi_timer && !p->p_sigpend.sp_full
                             ? (p->p_sigpend.sp_timers & ksi.ksi_timer) != 0
                             : sigismember(&p->p_sigpend.sp_set, sig);
    it.it_unheeded = pending || sigismember(&p->p_sigctx.ps_sigignore, sig);
    if (pending) { /* once delivered, it stands for these, too */
        // The one more is the expiry at hand: with two overruns counted while it was queued,
        // pt_poverruns grows by three.
        count_overruns(&pt->pt_poverruns, unsigned(std::exchange(it.it_overruns, 0)) + 1);
        return;
    }
    ksi.ksi_info._signo = sig;
    ksi.ksi_info._code = SI_TIMER;
    ksi.ksi_info._reason._rt._value = pt->pt_ev.sigev_value;
    // A signal sent anew begins a new count, with the expiries that came while the timer was
    // queued.
    pt->pt_poverruns = it.it_overruns;
    it.it_overruns = 0;

    /* The timer may go now; the process stays, for proc_lock is held. */
    itimer_unlock();
    kpsignal(p, &ksi, nullptr);
    itimer_lock();
}

static void ptimer_intr(void *)
{
    mutex_guard tree(proc_lock);

    itimer_lock();
    // Takes the head afresh at each turn, as the queue may change while ptimer_signal() lets go of
    // the mutex. pt_queued is cleared first, so that an expiry in that gap queues the timer again.
    while (ptimer *pt = ptimer_queue.pop_front()) {
        KASSERT(pt->pt_queued);
        pt->pt_queued = false;
        ptimer_signal(pt);
    }
    itimer_unlock();
}

void ptimer_init()
{
    ptimer_sih = softint_establish(SOFTINT_CLOCK | SOFTINT_MPSAFE, ptimer_intr, nullptr);
}

void ptimer_tick(lwp *l, bool user)
{
    const proc *p = l->l_proc;

    // Spares the lock at the tick when there are no timers. The table may go after this look,
    // hence the second one under the mutex.
    if (p->p_timers == nullptr)
        return;
    mutex_spin_guard guard(itimer_mutex);
    ptimers *pts = p->p_timers;
    if (!pts)
        return;
    // Virtual time passes only in the program, profiling time in the kernel as well. `tick` is in
    // microseconds: 10000 become 10000000 ns.
    if (user)
        itimer_decr(&pts->pts_virtual, tick * 1000);
    itimer_decr(&pts->pts_prof, tick * 1000);
}

/* The table. */

static ptimers *ptimers_alloc(proc *p)
{
    if (p->p_timers)
        return p->p_timers;
    // Allocated before the spin mutex is taken, under which nothing may sleep. Of two threads that
    // get here at once, the second finds the table set and frees its spare.
    ptimers *spare = kmem_new<ptimers>();
    {
        mutex_spin_guard guard(itimer_mutex);
        if (!p->p_timers)
            p->p_timers = std::exchange(spare, nullptr);
    }
    if (spare)
        kmem_delete(spare);
    return p->p_timers;
}

ptimer *ptimer_find(timer_t id)
{
    const ptimers *pts = curproc()->p_timers;

    KASSERT(itimer_lock_held());
    return pts && id >= CLOCK_PROF && id < TIMER_MAX ? pts->pts_timers[id] : nullptr;
}

void ptimer_free(ptimers *pts, int entry)
{
    // Out of the table first, so that nobody finds the timer if the poison lets go of the mutex.
    ptimer *pt = std::exchange(pts->pts_timers[entry], nullptr);

    itimer_poison(&pt->pt_itimer);
    if (pt->pt_queued) /* perhaps only now: the poison may have waited for the timer to fire */
        ptimer_queue.remove(pt);
    // This gives up itimer_mutex, which is why callers that go on must lock it again.
    itimer_fini(&pt->pt_itimer);
    kmem_delete(pt);
}

void ptimers_free(proc *p, int which)
{
    ptimers *pts = p->p_timers;

    if (!pts)
        return;
    itimer_lock();
    // Unhooked before the loop, which drops the mutex at each timer: the soft interrupt and the
    // tick then see no table and leave it alone.
    if (which == TIMERS_ALL)
        p->p_timers = nullptr;
    for (int entry = which == TIMERS_ALL ? 0 : TIMER_MIN; entry < TIMER_MAX; entry++) {
        if (!pts->pts_timers[entry])
            continue;
        ptimer_free(pts, entry);
        itimer_lock();
    }
    // After TIMERS_POSIX, timers of setitimer() may remain in entries 0 to 3, and then the table
    // must stay.
    for (const ptimer *pt : pts->pts_timers) {
        if (pt) {
            itimer_unlock();
            return;
        }
    }
    p->p_timers = nullptr;
    itimer_unlock();
    kmem_delete(pts);
}

/* Setting timers. */

static int signal_of_clock(clockid_t clock)
{
    return clock == CLOCK_VIRTUAL ? SIGVTALRM : clock == CLOCK_PROF ? SIGPROF : SIGALRM;
}

/* Put a new timer into its place in the table. */
static void ptimer_install(ptimers *pts, ptimer *pt, int entry, clockid_t clock,
                           const sigevent *event) REQUIRES(itimer_mutex)
{
    itimer_list *timers = clock == CLOCK_VIRTUAL ? &pts->pts_virtual
                          : clock == CLOCK_PROF  ? &pts->pts_prof
                                                 : nullptr;

    itimer_init(&pt->pt_itimer, &ptimer_itimer_ops, clock, timers);
    // Without an event, the signal carries the entry as its value, which for timer_create() is the
    // timer's id.
    pt->pt_ev = event ? *event : sigevent{SIGEV_SIGNAL, signal_of_clock(clock), {entry}, 0, 0};
    pt->pt_entry = entry;
    pt->pt_proc = curproc();
    pts->pts_timers[entry] = pt;
}

int timer_create1(clockid_t clock, const sigevent *event, timer_t *id)
{
    if (unsigned(clock) > CLOCK_MONOTONIC)
        return EINVAL;
    if (event && (unsigned(event->sigev_notify) > SIGEV_HIGHEST ||
                  (event->sigev_notify == SIGEV_SIGNAL &&
                   (event->sigev_signo <= 0 || event->sigev_signo >= NSIG))))
        return EINVAL;

    ptimers *pts = ptimers_alloc(curproc());
    auto *pt = kmem_new<ptimer>();
    {
        mutex_spin_guard guard(itimer_mutex);
        for (int entry = TIMER_MIN; entry < TIMER_MAX; entry++) {
            // The lowest free entry wins, so a first timer gets id 4. Search and installation
            // share one hold of the mutex, or two threads could take the same entry.
            if (!pts->pts_timers[entry]) {
                ptimer_install(pts, pt, entry, clock, event);
                *id = entry;
                return 0;
            }
        }
    }
    kmem_delete(pt);
    return EAGAIN;
}

int dotimer_settime(timer_t id, int flags, const itimerspec *wanted, itimerspec *old)
{
    itimerspec setting = *wanted;
    int error;

    if (itimespecfix(&setting.it_value) || itimespecfix(&setting.it_interval))
        return EINVAL;

    mutex_spin_guard guard(itimer_mutex);
    // After ERESTART the id is looked up again, for the timer may have been deleted meanwhile.
    // `old` is read again, too, so that it is what this setting replaces.
    do {
        ptimer *pt = ptimer_find(id);
        if (!pt)
            return EINVAL;
        itimer_gettime(&pt->pt_itimer, old);
        error = itimer_settime(&pt->pt_itimer, &setting, flags);
    } while (error == ERESTART);
    return error;
}

int dotimer_gettime(timer_t id, itimerspec *setting)
{
    mutex_spin_guard guard(itimer_mutex);
    const ptimer *pt = ptimer_find(id);

    if (!pt)
        return EINVAL;
    itimer_gettime(&pt->pt_itimer, setting);
    return 0;
}

int dosetitimer(int which, const itimerval *wanted)
{
    timeval value = wanted->it_value, interval = wanted->it_interval;

    if (unsigned(which) > CLOCK_MONOTONIC || itimerfix(&value) || itimerfix(&interval))
        return EINVAL;
    const itimerspec setting = {{interval.tv_sec, interval.tv_usec * 1000},
                                {value.tv_sec, value.tv_usec * 1000}};
    const proc *p = curproc();
    if (is_zero(value) && (!p->p_timers || !p->p_timers->pts_timers[which]))
        return 0;

    ptimers *pts = ptimers_alloc(curproc());
    ptimer *spare = nullptr;
    // Starts as ERESTART to enter the loop, and installing a timer leaves it so: the next turn
    // sets the new timer. After an allocation, done without the mutex, the entry is looked at
    // again.
    int error = ERESTART;
    itimer_lock();
    while (error == ERESTART) {
        if (ptimer *pt = pts->pts_timers[which]) {
            error = itimer_settime(&pt->pt_itimer, &setting, 0);
        } else if (spare) {
            ptimer_install(pts, std::exchange(spare, nullptr), which, which, nullptr);
        } else {
            itimer_unlock();
            spare = kmem_new<ptimer>();
            itimer_lock();
        }
    }
    itimer_unlock();
    if (spare) /* another thread was faster */
        kmem_delete(spare);
    return error;
}

int dogetitimer(int which, itimerval *setting)
{
    // Stays zero when there is no such timer, which the caller sees as one that is not running.
    itimerspec precise = {};

    if (unsigned(which) > CLOCK_MONOTONIC)
        return EINVAL;
    {
        mutex_spin_guard guard(itimer_mutex);
        const ptimers *pts = curproc()->p_timers;
        if (pts && pts->pts_timers[which])
            itimer_gettime(&pts->pts_timers[which]->pt_itimer, &precise);
    }
    *setting = {timespec2timeval(precise.it_interval), timespec2timeval(precise.it_value)};
    return 0;
}
