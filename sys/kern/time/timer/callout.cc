/*
 * There is one CPU, so a callout's owner never changes. Everything here still goes by the
 * owner that the callout names.
 */
#include "kern/time/timer/callout_cpu.h"

#include "kern/base/printf.h"
#include "kern/sched/softint.h"
#include "kern/sched/switch.h"
#include "kern/thread/lwp.h"

// Set by callout_init() and cleared by callout_destroy(), so that use before the one or after the
// other trips an assertion.
static constexpr unsigned CALLOUT_MAGIC = 0x11deeba1;

// Static, so that callouts can name it as their owner before callout_startup() has run.
constinit callout_cpu callout_cpu0 = {};
static constinit void *callout_sih = nullptr;

static void check_magic(const callout *c)
{
    KASSERT(c->c_magic == CALLOUT_MAGIC);
}

/* Lists. */

static void make_empty(callout_link *head)
{
    // An empty list is a head that points to itself, so adding and removing need no test for null.
    head->next = head->prev = head;
}

static bool is_empty(const callout_link *head)
{
    return head->next == head;
}

// Goes in just before the head, which is the end of the ring. The callout must not be on a list
// already.
static void callout_append(callout_link *head, callout *c)
{
    callout_link *link = &c->c_list;

    link->next = head;
    link->prev = head->prev;
    head->prev->next = link;
    head->prev = link;
}

static void callout_unlink(callout *c)
{
    callout_link *link = &c->c_list;

    // The callout's own links stay stale after this; CALLOUT_PENDING is what tells whether they
    // mean anything.
    KASSERT(link->next->prev == link && link->prev->next == link);
    link->next->prev = link->prev;
    link->prev->next = link->next;
}

/* Append all of `from` and leave it empty. */
static void move_all(callout_link *to, callout_link *from)
{
    // Splicing an empty ring would tie the head of `from` into `to`.
    if (is_empty(from))
        return;
    // Four links change however many callouts move, which keeps the clock interrupt short.
    from->next->prev = to->prev;
    to->prev->next = from->next;
    from->prev->next = to;
    to->prev = from->prev;
    make_empty(from);
}

/* The wheel. */

static callout_link *callout_bucket(callout_cpu *cc, unsigned wheel, unsigned ticks)
{
    // Each wheel is indexed by its own eight bits of the tick. For tick 0x12345, wheel 1 takes
    // 0x23, which is entry 256 + 35 = 291.
    return &cc->cc_wheel[wheel * CALLOUT_BUCKETS + (ticks >> 8 * wheel) % CALLOUT_BUCKETS];
}

bool callout_cpu_tick(callout_cpu *cc)
{
    mutex_spin_guard guard(cc->cc_lock);
    const unsigned ticks = ++cc->cc_ticks;

    /* A wheel moves on when the one below has gone round. */
    move_all(&cc->cc_todo, callout_bucket(cc, 0, ticks));
    // The shift keeps the bits below this wheel's own, and they must all be zero. At tick 0x10000
    // wheels 1 and 2 each give up a bucket; wheel 3 does not, as 0x10000 << 8 is not 0.
    for (unsigned wheel = 1; wheel < CALLOUT_WHEELS && ticks << (32 - 8 * wheel) == 0; wheel++)
        move_all(&cc->cc_todo, callout_bucket(cc, wheel, ticks));
    return !is_empty(&cc->cc_todo);
}

static void put_on_wheel(callout_cpu *cc, callout *c, unsigned delay)
{
    // The delay chooses the wheel, the due tick the bucket. At tick 1000, one due at 1500 goes to
    // wheel 1, bucket 5, which is emptied at 1280; the remaining 220 ticks then put it on wheel 0.
    // A delay of exactly 256 lands in the current tick's bucket, which has been emptied already
    // and comes round again just in time.
    const unsigned wheel = delay <= 1u << 8 ? 0 : delay <= 1u << 16 ? 1 : delay <= 1u << 24 ? 2 : 3;
    callout_append(callout_bucket(cc, wheel, c->c_time), c);
}

/* Running. */

static void callout_fire(callout_cpu *cc, callout *c) LETS_GO(cc->cc_lock)
{
    // Set before the call, so that a handler which schedules its callout again has the last word
    // on the flags. Function and argument are copied out for use without the lock.
    c->c_flags = (c->c_flags & ~CALLOUT_PENDING) | CALLOUT_FIRED | CALLOUT_INVOKING;
    void (*function)(void *) = c->c_func;
    void *argument = c->c_arg;
    cc->cc_active = c;
    // The handler runs unlocked, since it may well call callout_schedule(), which takes this lock.
    mutex_spin_exit(&cc->cc_lock);

    function(argument);
    KASSERTMSG_TEXT(curlwp->l_blcnt == 0, "l->l_blcnt == 0",
                    "callout %p func %p leaked %d biglocks", (void *)c, (void *)function,
                    curlwp->l_blcnt);

    /* From here on the callout may be gone. */
    mutex_spin_enter(&cc->cc_lock);
    cc->cc_active = nullptr;
    if (cc->cc_nwait > 0) {
        // All waiters are woken and each looks again for itself. sleepq_wake() gives up the lock,
        // but the loop in callout_cpu_run() needs it held, hence the second enter.
        cc->cc_nwait = 0;
        sleepq_wake(&cc->cc_sleepq, cc, ~0u, &cc->cc_lock);
        mutex_spin_enter(&cc->cc_lock);
    }
}

void callout_cpu_run(callout_cpu *cc)
{
    mutex_spin_guard guard(cc->cc_lock);

    // Lets callout_halt() and callout_destroy() recognise a call that comes from the handler
    // itself.
    cc->cc_lwp = curlwp;
    // Starts from the head each time, because callout_fire() drops the lock and the list may
    // change. A callout that its handler scheduled again is due a tick later at least, so it goes
    // to the wheel unless the clock has moved on.
    while (!is_empty(&cc->cc_todo)) {
        // Valid because `c_list` is the first member of a callout.
        auto c = reinterpret_cast<callout *>(cc->cc_todo.next);
        check_magic(c);
        KASSERT(c->c_func != NULL);
        KASSERT(c->c_cpu == cc);
        KASSERT((c->c_flags & CALLOUT_PENDING) != 0);
        KASSERT((c->c_flags & CALLOUT_FIRED) == 0);
        callout_unlink(c);

        // The signed difference survives the wrap of the tick counter: due at 5 with the counter
        // at 0xfffffffe gives 7.
        const int delay = int(unsigned(c->c_time) - cc->cc_ticks);
        if (delay > 0) {
            put_on_wheel(cc, c, delay);
            continue;
        }
        // A late callout is counted and still runs.
        if (delay < 0)
            cc->cc_ev_late.ev_count++;
        callout_fire(cc, c);
    }
    cc->cc_lwp = nullptr;
}

static void callout_softclock(void *)
{
    KASSERT_TEXT(curlwp->l_cpu == curcpu(), "l->l_cpu == curcpu()");
    callout_cpu_run(curcpu()->ci_data.cpu_callout);
}

void callout_hardclock()
{
    if (callout_cpu_tick(curcpu()->ci_data.cpu_callout))
        softint_schedule(callout_sih);
}

/* A callout's life. */

void callout_init(callout *c, unsigned flags)
{
    KASSERT((flags & ~CALLOUT_FLAGMASK) == 0);

    callout_cpu *cc = curcpu()->ci_data.cpu_callout;
    // Before callout_startup() there is no owner to be found, so the static one is taken.
    if (!(flags & CALLOUT_MPSAFE) || !cc) {
        flags |= CALLOUT_BOUND;
        cc = &callout_cpu0;
    }
    c->c_func = nullptr;
    c->c_cpu = cc;
    // `c_time` and `c_list` are left unset: nothing reads a meaning into them until
    // CALLOUT_PENDING is set.
    c->c_flags = flags;
    c->c_magic = CALLOUT_MAGIC;
}

/* Whether the callout's handler runs in a thread other than the current one. */
static bool callout_running_somewhere_else(const callout *c, const callout_cpu *cc)
    REQUIRES(cc->cc_lock)
{
    KASSERT(c->c_cpu == cc);
    // A handler that halts its own callout must not wait for itself, so the current thread does
    // not count.
    return cc->cc_active == c && cc->cc_lwp != curlwp;
}

/* Without the lock: only a handler finds its own callout to be the active one. */
void callout_destroy(callout *c) UNCHECKED_LOCKS
{
    KASSERTMSG(c->c_magic == CALLOUT_MAGIC, "callout %p: c_magic (%#x) != CALLOUT_MAGIC (%#x)",
               (void *)c, c->c_magic, CALLOUT_MAGIC);
    KASSERTMSG((c->c_flags & CALLOUT_PENDING) == 0,
               "pending callout %p: c_func (%p) c_flags (%#x) destroyed from %p", (void *)c,
               (void *)c->c_func, c->c_flags, __builtin_return_address(0));
    KASSERTMSG(!callout_running_somewhere_else(c, c->c_cpu),
               "running callout %p: c_func (%p) c_flags (%#x) destroyed from %p", (void *)c,
               (void *)c->c_func, c->c_flags, __builtin_return_address(0));
    c->c_magic = 0;

    /* By its own handler: while that goes on, the memory may become another callout. */
    if (c->c_cpu->cc_active == c)
        c->c_cpu->cc_active = nullptr;
}

static void schedule_locked(callout_cpu *cc, callout *c, int to_ticks) REQUIRES(cc->cc_lock)
{
    KASSERT(to_ticks >= 0);
    KASSERT(c->c_func != NULL);

    /* Never within this tick: a handler that always comes back at once would run for ever. */
    const unsigned when = cc->cc_ticks + (to_ticks > 0 ? to_ticks : 1);
    const unsigned before = c->c_time;
    c->c_time = int(when);
    // A new schedule forgets the last firing, so callout_stop() reports on the time since this
    // call.
    c->c_flags &= ~(CALLOUT_FIRED | CALLOUT_INVOKING);

    if (c->c_flags & CALLOUT_PENDING) {
        /* Put off, it is found in its old place in time, and moves on from there. */
        if (int(when - before) >= 0)
            return;
        callout_unlink(c);
    }
    c->c_flags |= CALLOUT_PENDING;
    // The work list is seen at the next tick, in time even for a delay of 1.
    callout_append(&cc->cc_todo, c);
}

void callout_setfunc(callout *c, void (*func)(void *), void *argument)
{
    check_magic(c);
    KASSERT(func != NULL);

    // Function and argument change under one lock, so callout_fire() never picks up a mixed pair.
    mutex_spin_guard guard(c->c_cpu->cc_lock);
    c->c_func = func;
    c->c_arg = argument;
}

void callout_reset(callout *c, int ticks, void (*func)(void *), void *argument)
{
    check_magic(c);
    KASSERT(func != NULL);

    mutex_spin_guard guard(c->c_cpu->cc_lock);
    c->c_func = func;
    c->c_arg = argument;
    schedule_locked(c->c_cpu, c, ticks);
}

void callout_schedule(callout *c, int ticks)
{
    check_magic(c);

    mutex_spin_guard guard(c->c_cpu->cc_lock);
    schedule_locked(c->c_cpu, c, ticks);
}

/* The first tick from then on in which there is room for one more. */
static unsigned plan_unheeded(callout_cpu *cc, unsigned ticks) REQUIRES(cc->cc_lock)
{
    // The 33rd request for a tick moves on to the next one. At 256 ticks ahead the plan ends, and
    // the delay is returned uncounted.
    for (; ticks < UNHEEDED_TICKS; ticks++) {
        const unsigned tick = cc->cc_ticks + ticks;
        auto &plan = cc->cc_unheeded[tick % UNHEEDED_TICKS];
        // Ticks 256 apart share an entry, such as 1044 and 1300 in entry 20; a count left by
        // another tick starts over. Stopping a callout gives no place back.
        if (plan.tick != tick)
            plan = {tick, 0};
        if (plan.count < UNHEEDED_IN_TICK) {
            plan.count++;
            break;
        }
    }
    return ticks;
}

void callout_schedule_unheeded(callout *c, int ticks)
{
    check_magic(c);

    mutex_spin_guard guard(c->c_cpu->cc_lock);
    schedule_locked(c->c_cpu, c, plan_unheeded(c->c_cpu, ticks > 0 ? ticks : 1));
}

static bool callout_cancel(callout *c) REQUIRES(c->c_cpu->cc_lock)
{
    const bool fired = c->c_flags & CALLOUT_FIRED;

    if (c->c_flags & CALLOUT_PENDING)
        callout_unlink(c);
    // Clearing CALLOUT_FIRED makes a second stop return false.
    c->c_flags &= ~(CALLOUT_PENDING | CALLOUT_FIRED);
    return fired;
}

bool callout_stop(callout *c)
{
    check_magic(c);

    // Does not wait: a handler that has started may still be running on return. callout_halt() is
    // for callers that need it finished.
    mutex_spin_guard guard(c->c_cpu->cc_lock);
    return callout_cancel(c);
}

/* Sleep until the running handler, whichever it is, returns. */
static void wait_for_handler(callout_cpu *cc) RELEASES(cc->cc_lock)
{
    lwp *l = curlwp;

    KASSERT(l->l_wchan == NULL);
    cc->cc_nwait++;
    cc->cc_ev_block.ev_count++;
    l->l_kpriority = true;
    // The thread is now guarded by `cc_lock`, which callout_fire() needs to wake anyone, so no
    // wakeup slips in between the count and the sleep.
    lwp_lock_with(curlwp, &cc->cc_lock);
    sleepq_enqueue(&cc->cc_sleepq, cc, "callout", &sleep_syncobj, false);
    sleepq_block(0, false, &sleep_syncobj);
}

/* Meanwhile the handler may have scheduled its own callout again, as handlers often do. */
static void relock_and_cancel(callout_cpu *cc, callout *c) ACQUIRES(cc->cc_lock)
{
    mutex_spin_enter(&cc->cc_lock);
    callout_cancel(c);
}

/* `interlock` may be null. */
static void callout_wait(callout *c, callout_cpu *cc, kmutex *interlock)
    RELEASES(cc->cc_lock) UNCHECKED_LOCKS
{
    /* The handler may want the interlock, and nobody sleeps with a spin mutex held. */
    if (interlock) {
        // With both locks dropped the callout may be scheduled again or its handler may end, so it
        // is cancelled anew and the loop tests afresh.
        mutex_spin_exit(&cc->cc_lock);
        mutex_exit(interlock);
        relock_and_cancel(cc, c);
    }
    // A wakeup tells that some handler has returned, not that it was this one.
    while (callout_running_somewhere_else(c, cc)) {
        wait_for_handler(cc);
        relock_and_cancel(cc, c);
    }
    // Released before the interlock is taken, as mutex_enter() may sleep.
    mutex_spin_exit(&cc->cc_lock);
    if (interlock)
        mutex_enter(interlock);
}

bool callout_halt(callout *c, kmutex *interlock)
{
    check_magic(c);
    // Waiting means sleeping, which an interrupt cannot do.
    KASSERT(!cpu_intr_p());
    KASSERT(interlock == NULL || mutex_owned(interlock));

    callout_cpu *cc = c->c_cpu;
    mutex_spin_enter(&cc->cc_lock);
    callout_cancel(c);
    if (callout_running_somewhere_else(c, cc)) {
        callout_wait(c, cc, interlock);
        // Tells that it waited, unlike callout_stop(), which tells that the callout had fired.
        return true;
    }
    mutex_spin_exit(&cc->cc_lock);
    return false;
}

/* Without the lock: the answer may be out of date at once in either case. */
static bool any_flag(const callout *c, unsigned flags)
{
    check_magic(c);
    return __atomic_load_n(&c->c_flags, __ATOMIC_RELAXED) & flags;
}

bool callout_pending(callout *c)
{
    return any_flag(c, CALLOUT_PENDING);
}

bool callout_expired(callout *c)
{
    return any_flag(c, CALLOUT_FIRED);
}

bool callout_invoking(callout *c)
{
    return any_flag(c, CALLOUT_INVOKING);
}

bool callout_active(callout *c)
{
    return any_flag(c, CALLOUT_PENDING | CALLOUT_FIRED);
}

void callout_ack(callout *c)
{
    check_magic(c);

    mutex_spin_guard guard(c->c_cpu->cc_lock);
    c->c_flags &= ~CALLOUT_INVOKING;
}

/* Start-up. */

void callout_cpu_setup(callout_cpu *cc)
{
    // The clock interrupt takes this lock, so holders must keep that interrupt out.
    mutex_init(&cc->cc_lock, MUTEX_DEFAULT, IPL_SCHED);
    sleepq_init(&cc->cc_sleepq);
    make_empty(&cc->cc_todo);
    // A head still zero would not count as empty, and the first tick would follow its null links.
    for (callout_link &head : cc->cc_wheel)
        make_empty(&head);
}

void callout_startup()
{
    KASSERT(curcpu()->ci_data.cpu_callout == NULL);
    callout_cpu_setup(&callout_cpu0);
    curcpu()->ci_data.cpu_callout = &callout_cpu0;
}

void callout_init_cpu(cpu_info *ci)
{
    // callout_startup() must have run on this CPU's record by now.
    callout_cpu *cc = ci->ci_data.cpu_callout;

    callout_sih = softint_establish(SOFTINT_CLOCK | SOFTINT_MPSAFE, callout_softclock, nullptr);
    if (!callout_sih)
        panic("callout_init_cpu (2)");

    const unsigned index = ci->ci_data.cpu_index;
    snprintf(cc->cc_name1, sizeof(cc->cc_name1), "late/%u", index);
    snprintf(cc->cc_name2, sizeof(cc->cc_name2), "wait/%u", index);
    evcnt_attach_dynamic(&cc->cc_ev_late, EVCNT_TYPE_MISC, nullptr, "callout", cc->cc_name1);
    evcnt_attach_dynamic(&cc->cc_ev_block, EVCNT_TYPE_MISC, nullptr, "callout", cc->cc_name2);
    cc->cc_cpu = ci;
}
