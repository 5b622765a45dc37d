/*
 * Watchdogs: a driver sets `if_watchdog_timer` to some seconds when it begins to send and to 0 when
 * that has worked. When the timer runs out, a thread calls the driver's `slowtimo`.
 *
 * Once a second the callout counts. While the work is on its way, it does not.
 */
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "kern/sysctl/sysctl.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/timer/callout.h"
#include "net/interface/impl.h"

// The callout and the work take turns: the callout queues the work and stops, and the work
// schedules the callout again when it is done.
struct if_watchdog_rec {
    kmutex isd_lock;
    callout isd_callout;
    work isd_work;
    ifnet *isd_ifp;
    bool isd_queued GUARDED_BY(isd_lock);
    bool isd_dying GUARDED_BY(isd_lock);
    bool isd_trigger GUARDED_BY(isd_lock); /* somebody wants it to run out now */
};

// True only on the step from 1 to 0. A timer of 3 gives false, false and true, and one at 0 stays
// off. The raised level keeps a driver's interrupt from changing the timer between the test and
// the decrement.
static bool count_down(ifnet *ifp)
{
    const spl_guard level(IPL_VM);
    return ifp->if_watchdog_timer != 0 && --ifp->if_watchdog_timer == 0;
}

static void if_slowtimo_intr(void *argument)
{
    auto isd = static_cast<if_watchdog_rec *>(argument);
    mutex_guard guard(isd->isd_lock);

    if (isd->isd_dying)
        return;
    // A trigger skips the countdown and leaves the timer as it is.
    if (!isd->isd_trigger && !count_down(isd->isd_ifp)) {
        callout_schedule(&isd->isd_callout, hz);
    } else if (!isd->isd_queued) {
        // Marks the work as pending, so that it is not put on the queue a second time.
        isd->isd_queued = true;
        workqueue_enqueue(ifwdog_wq, &isd->isd_work, nullptr);
    }
}

void if_slowtimo_work(work *wk, void *)
{
    auto isd = record_of<if_watchdog_rec, &if_watchdog_rec::isd_work>(wk);
    ifnet *ifp = isd->isd_ifp;
    {
        const spl_guard level(IPL_VM);
        // The record's lock is not held while the driver works, which may take long.
        ifp->if_ops.slowtimo(ifp);
    }

    mutex_guard guard(isd->isd_lock);
    if (isd->isd_trigger) {
        isd->isd_trigger = false;
        printf("%s: watchdog triggered\n", ifp->if_name);
    }
    isd->isd_queued = false;
    // A dying record must not start its callout again, because if_slowtimo_stop() is about to free
    // it.
    if (!isd->isd_dying)
        callout_schedule(&isd->isd_callout, hz);
}

static int sysctl_if_watchdog(const sysctl_request *r, const sysctlnode *node)
{
    auto isd = static_cast<if_watchdog_rec *>(node->sysctl_data.low);
    int trigger = 0, error;
    // Only writing a value other than 0 goes on from here.
    if (!sysctl_new_int(r, node, &trigger, &error) || !trigger)
        return error;

    mutex_guard guard(isd->isd_lock);
    KASSERT(!isd->isd_dying);
    isd->isd_trigger = true;
    // Moves the callout forward, so that the trigger does not wait for the rest of the second.
    callout_schedule(&isd->isd_callout, 0);
    return 0;
}

void if_slowtimo_start(ifnet *ifp)
{
    auto isd = kmem_new<if_watchdog_rec>();

    mutex_init(&isd->isd_lock, MUTEX_DEFAULT, IPL_SOFTCLOCK);
    callout_init(&isd->isd_callout, CALLOUT_MPSAFE);
    callout_setfunc(&isd->isd_callout, if_slowtimo_intr, isd);
    isd->isd_ifp = ifp;
    ifp->if_slowtimo_rec = isd;
    // The first call is made by hand; after that the callout and the work keep each other going.
    if_slowtimo_intr(isd);

    const sysctl_item trigger[] = {{.number = CTL_CREATE,
                                    .name = "trigger",
                                    .type = CTLTYPE_INT,
                                    .flags = CTLFLAG_READWRITE,
                                    .data = isd,
                                    .handler = sysctl_if_watchdog}};
    // The watchdog runs without its node too, so a failure is only reported.
    if (if_create_settings(ifp, "watchdog", trigger))
        printf("%s: could not attach sysctl watchdog nodes\n", ifp->if_name);
}

void if_slowtimo_stop(ifnet *ifp)
{
    if_watchdog_rec *isd = ifp->if_slowtimo_rec;
    if (!isd)
        return;
    {
        mutex_guard guard(isd->isd_lock);
        // Must come first: from here on neither the callout nor the work schedules the callout
        // again.
        isd->isd_dying = true;
    }
    // Waits for a running callout, so the lock that it takes must not be held here. The work comes
    // second, since that last callout may still have queued it.
    callout_halt(&isd->isd_callout, nullptr);
    workqueue_wait(ifwdog_wq, &isd->isd_work);
    callout_destroy(&isd->isd_callout);
    mutex_destroy(&isd->isd_lock);
    kmem_delete(isd);
    ifp->if_slowtimo_rec = nullptr;
    ifp->if_ops.slowtimo = nullptr;
}
