/*
 * There is one CPU, so a broadcast is a call on that one. It still goes through the thread
 * or the soft interrupt: that it ran there is what callers wait for.
 */
#include "kern/cpu/xcall.h"

#include "kern/base/evcnt.h"
#include "kern/base/system.h"
#include "kern/cpu/info.h"
#include "kern/sched/preempt.h"
#include "kern/sched/softint.h"
#include "kern/sync/condvar.h"
#include "kern/sync/mutex.h"
#include "kern/thread/kthread.h"
#include "machine/ipl.h"

/* The calls of one priority, one after the other. */
struct xc_state {
    kmutex xc_lock;
    kcondvar xc_busy; /* the call in flight is complete */
    xcfunc_t xc_func;
    void *xc_arg1;
    void *xc_arg2;
    // Equal to xc_donep when nothing is in flight, and otherwise one ahead, because xc_begin()
    // waits until the two are equal.
    std::uint64_t xc_headp; /* calls made */
    std::uint64_t xc_donep; /* calls completed */
    unsigned xc_ipl;        /* of a high-priority call: which of xc_sihs */
};

static constinit xc_state xc_low_pri = {};
static constinit xc_state xc_high_pri = {};
static constinit evcnt xc_unicast_ev = {};
static constinit evcnt xc_broadcast_ev = {};

/* The soft interrupts that high-priority calls may choose from, most urgent first. */
static constexpr unsigned xc_levels[SOFTINT_COUNT] = {SOFTINT_SERIAL, SOFTINT_NET, SOFTINT_BIO,
                                                      SOFTINT_CLOCK};
// In the order of xc_levels, so one index serves both tables.
static constinit void *xc_sihs[SOFTINT_COUNT] = {};

// The index travels in bits 8 to 15 of the flags, clear of XC_HIGHPRI in bit 0. Plain XC_HIGHPRI
// thus means index 0, SOFTINT_SERIAL.
static constexpr unsigned XC_IPL_SHIFT = 8;
static constexpr unsigned XC_IPL_MASK = 0xff00;
// Tells xc_wait() which of the two states the ticket's number belongs to.
static constexpr xcall_ticket XC_PRI_BIT = xcall_ticket{1} << 63; /* of high priority */

static void xc__highpri_intr(void *)
{
    xc_state *xc = &xc_high_pri;

    /* Function and arguments stay as they are while the call is in flight. */
    xcfunc_t func = xc->xc_func;
    KASSERTMSG(!cpu_intr_p(), "high priority xcall for function %p", (void *)func);
    KASSERT(func != NULL);
    func(xc->xc_arg1, xc->xc_arg2);

    // Taken only after the function has returned: once the counts are equal, the next caller may
    // overwrite function and arguments.
    mutex_guard guard(xc->xc_lock);
    KASSERT(xc->xc_donep < xc->xc_headp);
    if (++xc->xc_donep == xc->xc_headp)
        cv_broadcast(&xc->xc_busy);
}

static void xc_thread(void *)
{
    cpu_data *cpu = &curcpu()->ci_data;
    xc_state *xc = &xc_low_pri;

    mutex_enter(&xc->xc_lock);
    for (;;) {
        while (!cpu->cpu_xcall_pending) {
            // The end of a call is announced here and not where xc_donep is raised. The lock is
            // held from there to here, so nobody sees the count without the wakeup following. The
            // wakeup is for waiters in xc_wait() and xc_begin() alike.
            if (xc->xc_headp == xc->xc_donep)
                cv_broadcast(&xc->xc_busy);
            cv_wait(&cpu->cpu_xcall, &xc->xc_lock);
        }
        // Cleared while the lock is still held, so that the call runs once.
        cpu->cpu_xcall_pending = false;
        xcfunc_t func = xc->xc_func;
        void *arg1 = xc->xc_arg1;
        void *arg2 = xc->xc_arg2;
        // The function may sleep, and callers need the lock meanwhile to wait for it.
        mutex_exit(&xc->xc_lock);

        KASSERT(func != NULL);
        func(arg1, arg2);

        mutex_enter(&xc->xc_lock);
        xc->xc_donep++;
    }
}

static void xc_init()
{
    mutex_init(&xc_low_pri.xc_lock, MUTEX_DEFAULT, IPL_NONE);
    cv_init(&xc_low_pri.xc_busy, "xclocv");
    // xc__highpri_intr() takes this lock too, hence the level of the most urgent soft interrupt it
    // runs in.
    mutex_init(&xc_high_pri.xc_lock, MUTEX_DEFAULT, IPL_SOFTSERIAL);
    cv_init(&xc_high_pri.xc_busy, "xchicv");

    for (unsigned i = 0; i < SOFTINT_COUNT; i++) {
        xc_sihs[i] = softint_establish(xc_levels[i] | SOFTINT_MPSAFE, xc__highpri_intr, nullptr);
        KASSERT(xc_sihs[i] != NULL);
    }

    evcnt_attach_dynamic(&xc_unicast_ev, EVCNT_TYPE_MISC, nullptr, "crosscall", "unicast");
    evcnt_attach_dynamic(&xc_broadcast_ev, EVCNT_TYPE_MISC, nullptr, "crosscall", "broadcast");
}

void xc_init_cpu(cpu_info *ci)
{
    // The locks and condition variables must exist before the thread is created, as it uses them
    // right away.
    xc_init();
    cv_init(&ci->ci_data.cpu_xcall, "xcall");
    [[maybe_unused]] int error = kthread_create(
        {.function = xc_thread, .priority = PRI_XCALL, .flags = KTHREAD_MPSAFE, .cpu = ci}, nullptr,
        "xcall/%u", ci->ci_data.cpu_index);
    KASSERT(error == 0);
}

// `level` must be one of xc_levels, as the search ends only on a match. SOFTINT_BIO is at index 2
// and gives 0x200.
unsigned xc_encode_softint(unsigned level)
{
    unsigned i = 0;
    while (xc_levels[i] != level)
        i++;
    return i << XC_IPL_SHIFT;
}

unsigned xc_encode_ipl(int ipl)
{
    switch (ipl) {
    case IPL_SOFTSERIAL:
        return xc_encode_softint(SOFTINT_SERIAL);
    case IPL_SOFTBIO:
        return xc_encode_softint(SOFTINT_BIO);
    }
    panic("Invalid IPL: %d", ipl);
}

static void xc_ipi_handler()
{
    // Read without the lock: the call is in flight and cannot complete before it is scheduled
    // below, so no other caller can change the level.
    const unsigned ipl = xc_high_pri.xc_ipl;

    KASSERT_TEXT(ipl < SOFTINT_COUNT, "xc->xc_ipl < __arraycount(xc_sihs)");
    kpreempt_disable();
    softint_schedule(xc_sihs[ipl]);
    kpreempt_enable();
}

/* Once the last call is complete, the state is the caller's. Returns with the lock held. */
static void xc_begin(xc_state *xc, xcfunc_t func, void *arg1, void *arg2) ACQUIRES(xc->xc_lock)
{
    KASSERT(!cpu_intr_p() && !cpu_softintr_p());

    mutex_enter(&xc->xc_lock);
    // Tested again after each wakeup, since another waiting caller may have started its call
    // first.
    while (xc->xc_headp != xc->xc_donep)
        cv_wait(&xc->xc_busy, &xc->xc_lock);
    xc->xc_func = func;
    xc->xc_arg1 = arg1;
    xc->xc_arg2 = arg2;
}

static xcall_ticket xc_lowpri(evcnt *event, xcfunc_t func, void *arg1, void *arg2)
{
    xc_state *xc = &xc_low_pri;
    cpu_data *cpu = &cpu_info_store.ci_data;

    xc_begin(xc, func, arg1, arg2);
    event->ev_count++;
    // The ticket is the count that xc_donep reaches when this call completes. With both counts at
    // 4, the call gets ticket 5.
    const xcall_ticket where = ++xc->xc_headp;
    // Set under the lock, so the thread cannot miss the signal between its test and its sleep.
    cpu->cpu_xcall_pending = true;
    cv_signal(&cpu->cpu_xcall);
    mutex_exit(&xc->xc_lock);
    return where;
}

static xcall_ticket xc_highpri(unsigned flags, xcfunc_t func, void *arg1, void *arg2)
{
    xc_state *xc = &xc_high_pri;

    xc_begin(xc, func, arg1, arg2);
    xc->xc_ipl = (flags & XC_IPL_MASK) >> XC_IPL_SHIFT;
    const xcall_ticket where = ++xc->xc_headp;
    // Must be released before the soft interrupt is scheduled, because the handler takes the same
    // lock when it is done.
    mutex_exit(&xc->xc_lock);

    xc_ipi_handler();
    return where | XC_PRI_BIT;
}

xcall_ticket xc_broadcast(unsigned flags, xcfunc_t func, void *arg1, void *arg2)
{
    // The function has returned by then, so ticket 0 is never waited for: no count is below it.
    if (!mp_online) {
        func(arg1, arg2);
        return 0;
    }
    // Each priority has a state of its own, so a high-priority call does not wait for an ordinary
    // one and may run in the middle of it.
    return flags & XC_HIGHPRI ? xc_highpri(flags, func, arg1, arg2)
                              : xc_lowpri(&xc_broadcast_ev, func, arg1, arg2);
}

xcall_ticket xc_unicast(unsigned flags, xcfunc_t func, void *arg1, void *arg2,
                        [[maybe_unused]] cpu_info *ci)
{
    KASSERT(ci != NULL);
    KASSERT_TEXT(ci == curcpu(), "ci == NULL || curcpu() == ci");

    if (!mp_online) {
        spl_guard closed(IPL_SOFTSERIAL);
        func(arg1, arg2);
        return 0;
    }
    return flags & XC_HIGHPRI ? xc_highpri(flags, func, arg1, arg2)
                              : xc_lowpri(&xc_unicast_ev, func, arg1, arg2);
}

void xc_wait(xcall_ticket where)
{
    if (!mp_online)
        return;
    KASSERT(!cpu_intr_p() && !cpu_softintr_p());

    xc_state *xc = where & XC_PRI_BIT ? &xc_high_pri : &xc_low_pri;
    where &= ~XC_PRI_BIT;

    mutex_guard guard(xc->xc_lock);
    // xc_donep only grows, so an old ticket returns at once: with 7 calls done, ticket 5 needs no
    // wait.
    while (xc->xc_donep < where)
        cv_wait(&xc->xc_busy, &xc->xc_lock);
}

static void xc_nop(void *, void *) {}

void xc_barrier(unsigned flags)
{
    // The empty call starts only after the previous one of its priority is complete, so on return
    // those made earlier are through as well.
    xc_wait(xc_broadcast(flags, xc_nop, nullptr, nullptr));
}
