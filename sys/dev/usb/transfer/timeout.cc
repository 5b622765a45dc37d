/*
 * Time-outs of transfers. A callout only queues a task: to take a transfer away from a controller
 * one has to sleep. Both look again whether there is still something to end, so that neither has
 * to be stopped when the transfer ends by itself, and a transfer that starts again meanwhile only
 * asks them to begin anew.
 */
#include "dev/usb/bus/bus.h"
#include "kern/time/clock/ticks.h"

static int ticks_of(std::uint32_t ms)
{
    return ms < 0x20000 ? int(ms * hz / 1000) : int(ms / 1000 * hz);
}

static void arm_xfer_timeout(usbd_xfer *xfer)
{
    KASSERT(!callout_pending(&xfer->ux_callout));
    callout_schedule(&xfer->ux_callout, ticks_of(xfer->ux_timeout));
}

void usbd_xfer_schedule_timeout(usbd_xfer *xfer)
{
    if (xfer->ux_timeout_set) {
        xfer->ux_timeout_reset = true;
    } else if (xfer->ux_timeout != USBD_NO_TIMEOUT && !xfer->ux_bus->ub_usepolling) {
        arm_xfer_timeout(xfer);
        xfer->ux_timeout_set = true;
    }
}

/* Whether the transfer is to be ended now. Also does what else the moment asks for. */
static bool is_overdue(usbd_xfer *xfer) REQUIRES(usb_lock)
{
    usbd_bus *bus = xfer->ux_bus;
    KASSERT(xfer->ux_timeout_set);
    KASSERT(!callout_pending(&xfer->ux_callout));
    KASSERT(!usb_task_pending(&xfer->ux_aborttask));

    if (bus->ub_methods->ubm_dying(bus)) {
        xfer->ux_timeout_reset = false;
    } else if (xfer->ux_timeout_reset) {
        xfer->ux_timeout_reset = false;
        if (xfer->ux_timeout != USBD_NO_TIMEOUT && !bus->ub_usepolling) {
            arm_xfer_timeout(xfer);
            return false;
        }
    } else if (xfer->ux_status == USBD_IN_PROGRESS) {
        return true;
    }
    xfer->ux_timeout_set = false;
    return false;
}

void usbd_xfer_timeout(void *argument)
{
    auto *xfer = static_cast<usbd_xfer *>(argument);
    mutex_guard guard(*lock_of(xfer->ux_bus));
    if (is_overdue(xfer))
        usb_add_task(&xfer->ux_aborttask, USB_TASKQ_HC);
    callout_ack(&xfer->ux_callout);
}

void usbd_xfer_timeout_task(void *argument)
{
    auto *xfer = static_cast<usbd_xfer *>(argument);
    usbd_bus *bus = xfer->ux_bus;
    mutex_guard guard(*lock_of(bus));
    if (!is_overdue(xfer))
        return;
    KASSERT(!xfer->ux_timeout_reset);
    xfer->ux_timeout_set = false;
    xfer->ux_status = USBD_TIMEOUT;
    bus->ub_methods->ubm_abortx(xfer);
    usb_transfer_complete(xfer);
}

void usbd_xfer_cancel_timeout_async(usbd_xfer *xfer)
{
    if (!xfer->ux_timeout_set)
        return;
    xfer->ux_timeout_reset = false;
    if (!callout_stop(&xfer->ux_callout)) {
        xfer->ux_timeout_set = false;
        return;
    }
    /* It has fired. Unless its function or the task still runs, nobody else clears the flag. */
    if (!callout_invoking(&xfer->ux_callout) && usb_rem_task(&xfer->ux_aborttask))
        xfer->ux_timeout_set = false;
}

void usbd_xfer_forget_timeout(usbd_xfer *xfer)
{
    {
        mutex_guard guard(*lock_of(xfer->ux_bus));
        xfer->ux_timeout_reset = false;
        callout_halt(&xfer->ux_callout, lock_of(xfer->ux_bus));
    }
    usb_rem_task_wait(&xfer->ux_aborttask, USB_TASKQ_HC);
}

/* Whether nothing of the pipe that began before it is left, not even a callback. */
static bool is_next(const usbd_xfer *xfer) REQUIRES(usb_lock)
{
    const usbd_pipe *pipe = xfer->ux_pipe;
    return pipe->up_serialise || (pipe->up_queue.first() == xfer && !pipe->up_callingxfer);
}

bool usbd_xfer_trycomplete(usbd_xfer *xfer)
{
    if (xfer->ux_status != USBD_IN_PROGRESS || !is_next(xfer))
        return false;
    usbd_xfer_cancel_timeout_async(xfer);
    return true;
}

void usbd_xfer_abort(usbd_xfer *xfer)
{
    usbd_bus *bus = xfer->ux_bus;
    usbd_pipe *pipe = xfer->ux_pipe;
    KASSERT(mutex_owned(lock_of(bus)));
    while (xfer->ux_status == USBD_IN_PROGRESS && !is_next(xfer))
        cv_wait(&pipe->up_callingcv, lock_of(bus));
    if (xfer->ux_status != USBD_IN_PROGRESS)
        return;
    usbd_xfer_cancel_timeout_async(xfer);
    xfer->ux_status = USBD_CANCELLED;
    bus->ub_methods->ubm_abortx(xfer);
    usb_transfer_complete(xfer);
    if (!pipe->up_serialise)
        usb_schedsoftintr(bus); /* for those behind it that have ended meanwhile */
}
