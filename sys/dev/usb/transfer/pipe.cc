/* Pipes: opening and closing them, and who uses an interface. */
#include "dev/usb/transfer/pipe.h"
#include "dev/usb/device/device.h"
#include "dev/usb/device/request.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"

// What `up_async_task` runs; usbd_close_pipe() waits for it before the pipe is freed.
static void clear_stall(void *pipe)
{
    usbd_clear_endpoint_stall(static_cast<usbd_pipe *>(pipe));
}

// `ui_busy` counts references by pipes, and -1 means locked: at 2 this gives USBD_IN_USE, at 0 it
// locks. Locking twice is not refused but fails the assertion, so callers must keep out of each
// other's way.
usbd_status usbd_iface_lock(usbd_interface *iface)
{
    mutex_guard guard(*lock_of(iface->ui_dev->ud_bus));
    KASSERTMSG(iface->ui_busy != -1, "interface is locked");
    KASSERTMSG(iface->ui_busy >= 0, "%lld", static_cast<long long>(iface->ui_busy));
    if (iface->ui_busy != 0)
        return USBD_IN_USE;
    iface->ui_busy = -1;
    return USBD_NORMAL_COMPLETION;
}

void usbd_iface_unlock(usbd_interface *iface)
{
    mutex_guard guard(*lock_of(iface->ui_dev->ud_bus));
    KASSERTMSG(iface->ui_busy == -1, "interface is not locked, busy=%lld",
               static_cast<long long>(iface->ui_busy));
    iface->ui_busy = 0;
}

void usbd_iface_exlock(usbd_interface *iface)
{
    mutex_guard guard(*lock_of(iface->ui_dev->ud_bus));
    KASSERTMSG(iface->ui_busy == 0, "interface is not idle, busy=%lld",
               static_cast<long long>(iface->ui_busy));
    iface->ui_busy = -1;
}

bool usbd_iface_locked(usbd_interface *iface)
{
    mutex_guard guard(*lock_of(iface->ui_dev->ud_bus));
    return iface->ui_busy == -1;
}

// Each success needs one usbd_iface_pipeunref(). While the count is above 0 nobody can lock the
// interface to reconfigure it.
usbd_status usbd_iface_piperef(usbd_interface *iface)
{
    mutex_guard guard(*lock_of(iface->ui_dev->ud_bus));
    KASSERTMSG(iface->ui_busy >= -1, "%lld", static_cast<long long>(iface->ui_busy));
    if (iface->ui_busy == -1)
        return USBD_IN_USE;
    iface->ui_busy++;
    return USBD_NORMAL_COMPLETION;
}

void usbd_iface_pipeunref(usbd_interface *iface)
{
    mutex_guard guard(*lock_of(iface->ui_dev->ud_bus));
    KASSERTMSG(iface->ui_busy != -1, "interface is locked");
    KASSERTMSG(iface->ui_busy != 0, "interface not in use");
    KASSERTMSG(iface->ui_busy >= 1, "%lld", static_cast<long long>(iface->ui_busy));
    iface->ui_busy--;
}

usbd_status usbd_endpoint_acquire(usbd_device *dev, usbd_endpoint *endpoint, unsigned flags)
{
    mutex_guard guard(*lock_of(dev->ud_bus));
    if (endpoint->ue_refcnt == INT32_MAX || ((flags & USBD_EXCLUSIVE) && endpoint->ue_refcnt != 0))
        return USBD_IN_USE;
    endpoint->ue_refcnt++;
    return USBD_NORMAL_COMPLETION;
}

void usbd_endpoint_release(usbd_device *dev, usbd_endpoint *endpoint)
{
    mutex_guard guard(*lock_of(dev->ud_bus));
    KASSERT(endpoint->ue_refcnt > 0);
    endpoint->ue_refcnt--;
}

// With an interface, the caller must already hold a reference to it, as usbd_open_pipe_ival()
// does: none is taken here, yet usbd_close_pipe() drops one.
usbd_status usbd_setup_pipe_flags(usbd_device *dev, usbd_interface *iface, usbd_endpoint *endpoint,
                                  int interval, usbd_pipe **result, unsigned flags)
{
    usbd_bus *bus = dev->ud_bus;

    /* A controller divides by it. */
    if (UE_GET_SIZE(endpoint->ue_edesc->wMaxPacketSize) == 0)
        return USBD_INVAL;
    if (usbd_status err = usbd_endpoint_acquire(dev, endpoint, flags))
        return err;

    // The controller's own record begins with usbd_pipe, so the bus tells the size, and
    // kmem_free() must be given the same one.
    auto *pipe = kmem_new_sized<usbd_pipe>(bus->ub_pipesize);
    pipe->up_dev = dev;
    pipe->up_iface = iface;
    pipe->up_endpoint = endpoint;
    pipe->up_interval = interval;
    pipe->up_flags = flags;
    // Set before ubm_open(), so that the controller can still change it for this pipe.
    pipe->up_serialise = true;
    cv_init(&pipe->up_callingcv, "usbpipecb");

    if (usbd_status err = bus->ub_methods->ubm_open(pipe)) {
        cv_destroy(&pipe->up_callingcv);
        kmem_free(pipe, bus->ub_pipesize);
        usbd_endpoint_release(dev, endpoint);
        return err;
    }
    KASSERT(pipe->up_methods->upm_start || !pipe->up_serialise);
    usb_init_task(&pipe->up_async_task, clear_stall, pipe);
    *result = pipe;
    return USBD_NORMAL_COMPLETION;
}

usbd_status usbd_setup_pipe(usbd_device *dev, usbd_interface *iface, usbd_endpoint *endpoint,
                            int interval, usbd_pipe **pipe)
{
    return usbd_setup_pipe_flags(dev, iface, endpoint, interval, pipe, 0);
}

// The address includes the direction bit, so 0x01 and 0x81 are two endpoints. One without a
// descriptor ends the search, even if a later one would match.
static usbd_status find_endpoint(usbd_interface *iface, std::uint8_t address,
                                 usbd_endpoint **result)
{
    for (unsigned i = 0; i < iface->ui_idesc->bNumEndpoints; i++) {
        usbd_endpoint *endpoint = &iface->ui_endpoints[i];
        if (!endpoint->ue_edesc)
            return USBD_IOERROR;
        if (endpoint->ue_edesc->bEndpointAddress == address) {
            *result = endpoint;
            return USBD_NORMAL_COMPLETION;
        }
    }
    return USBD_BAD_ADDRESS;
}

// The reference comes first, so that the interface cannot be locked while its endpoints are
// searched. It is given back here on failure; otherwise the pipe keeps it until usbd_close_pipe().
usbd_status usbd_open_pipe_ival(usbd_interface *iface, std::uint8_t address, unsigned flags,
                                usbd_pipe **pipe, int interval)
{
    if (usbd_status err = usbd_iface_piperef(iface))
        return err;

    usbd_endpoint *endpoint;
    usbd_status err = find_endpoint(iface, address, &endpoint);
    if (!err)
        err = usbd_setup_pipe_flags(iface->ui_dev, iface, endpoint, interval, pipe, flags);
    if (err)
        usbd_iface_pipeunref(iface);
    return err;
}

usbd_status usbd_open_pipe(usbd_interface *iface, std::uint8_t address, unsigned flags,
                           usbd_pipe **pipe)
{
    return usbd_open_pipe_ival(iface, address, flags, pipe, USBD_DEFAULT_INTERVAL);
}

usbd_status usbd_open_pipe_intr(usbd_interface *iface, const usbd_repeated_transfer &what,
                                usbd_pipe **result)
{
    usbd_pipe *pipe;
    if (usbd_status err =
            usbd_open_pipe_ival(iface, what.address, USBD_EXCLUSIVE | (what.flags & USBD_CB_MPSAFE),
                                &pipe, what.interval))
        return err;

    usbd_xfer *xfer;
    if (usbd_create_xfer(pipe, what.length, what.flags, 0, &xfer)) {
        usbd_close_pipe(pipe);
        return USBD_NOMEM;
    }
    usbd_setup_xfer(xfer, what.argument, what.buffer, what.length, what.flags, USBD_NO_TIMEOUT,
                    what.callback);
    // Both are set before the start, as the transfer may end, and its callback run, before
    // usbd_transfer() returns.
    pipe->up_intrxfer = xfer;
    pipe->up_repeat = true;
    *result = pipe;

    const usbd_status err = usbd_transfer(xfer);
    if (err == USBD_IN_PROGRESS)
        return USBD_NORMAL_COMPLETION;
    // Cleared first, or usbd_close_pipe() would destroy the transfer a second time.
    pipe->up_intrxfer = nullptr;
    pipe->up_repeat = false;
    usbd_destroy_xfer(xfer);
    usbd_close_pipe(pipe);
    return err;
}

/* Never given to the controller: no callback hears of it, but a thread may wait for it. */
static void drop_queued(usbd_pipe *pipe, usbd_xfer *xfer) REQUIRES(usb_lock)
{
    xfer->ux_state = XFER_BUSY;
    pipe->up_queue.remove(xfer);
    xfer->ux_done = true;
    cv_broadcast(&xfer->ux_cv);
}

/* Callbacks run, and the hardware lets go. */
static void abort_all(usbd_pipe *pipe) LETS_GO(usb_lock)
{
    const usbd_bus *bus = pipe->up_dev->ud_bus;
    KASSERT(mutex_owned(lock_of(bus)));
    KASSERTMSG(pipe->up_abortlwp == NULL, "pipe->up_abortlwp=%p",
               static_cast<void *>(pipe->up_abortlwp));
    // The waits below drop the lock, so the flags are set first, and this field lets the assertion
    // above catch a second thread. A callback of this pipe must not get here: it would wait for
    // its own end.
    pipe->up_abortlwp = curlwp;
    pipe->up_repeat = false;
    pipe->up_running = false;
    pipe->up_aborting = true;

    // The head is read afresh each time, since the queue may change during a wait. With one
    // transfer in progress and two not started behind it, upm_abort() is called for the first, and
    // the others are dropped without callbacks.
    while (usbd_xfer *xfer = pipe->up_queue.first()) {
        if (pipe->up_callingxfer) {
            cv_wait(&pipe->up_callingcv, lock_of(bus));
            continue;
        }
        if (xfer->ux_status == USBD_NOT_STARTED) {
            drop_queued(pipe, xfer);
            continue;
        }
        pipe->up_methods->upm_abort(xfer);
        /* A time-out may be ending it already. */
        while (pipe->up_queue.first() == xfer && xfer->ux_status != USBD_NOT_STARTED)
            cv_wait(&pipe->up_callingcv, lock_of(bus));
    }
    // An empty queue does not mean that the last callback has returned.
    while (pipe->up_callingxfer)
        cv_wait(&pipe->up_callingcv, lock_of(bus));

    KASSERT(pipe->up_abortlwp == curlwp);
    pipe->up_abortlwp = nullptr;
}

void usbd_suspend_pipe(usbd_pipe *pipe)
{
    mutex_guard guard(*lock_of(pipe->up_dev->ud_bus));
    abort_all(pipe);
}

void usbd_resume_pipe(usbd_pipe *pipe)
{
    mutex_guard guard(*lock_of(pipe->up_dev->ud_bus));
    KASSERT(pipe->up_queue.empty());
    pipe->up_aborting = false;
}

void usbd_abort_pipe(usbd_pipe *pipe)
{
    usbd_suspend_pipe(pipe);
    usbd_resume_pipe(pipe);
}

// Takes no lock and waits for nothing, as nobody would wake it. Transfers are dropped up to the
// first in progress: of "not started, in progress, not started" the last two stay queued, and
// `up_running` is left alone.
void usbd_take_over_pipe(usbd_pipe *pipe) SYSTEM_STANDS_STILL
{
    pipe->up_callingxfer = nullptr;
    pipe->up_abortlwp = nullptr;
    pipe->up_aborting = false;
    /* The controller has only those that are in progress. */
    while (usbd_xfer *xfer = pipe->up_queue.first()) {
        if (xfer->ux_status == USBD_IN_PROGRESS)
            return;
        drop_queued(pipe, xfer);
    }
    pipe->up_running = false;
}

// usbd_abort_pipe() ends by resuming the pipe, which would let new transfers to a lost device
// begin; hence the test.
void usbd_abort_default_pipe(usbd_device *dev)
{
    /* Of a device that is gone it is suspended, and stays so. */
    if (!read_unlocked(dev->ud_pipe0->up_aborting))
        usbd_abort_pipe(dev->ud_pipe0);
}

void usbd_close_pipe(usbd_pipe *pipe)
{
    KASSERT_TEXT(pipe != nullptr, "pipe != NULL");
    usbd_device *dev = pipe->up_dev;
    usbd_bus *bus = dev->ud_bus;

    mutex_enter(lock_of(bus));
    if (!pipe->up_queue.empty()) {
        printf("WARNING: pipe closed with active xfers on addr %d\n", dev->ud_addr);
        abort_all(pipe);
    }
    KASSERT(pipe->up_queue.empty());
    // Threads that wait for a transfer still use the pipe, so they must have left before it is
    // torn down.
    while (pipe->up_sleepers > 0)
        cv_wait(&pipe->up_callingcv, lock_of(bus));
    pipe->up_methods->upm_close(pipe);
    mutex_exit(lock_of(bus));
    cv_destroy(&pipe->up_callingcv);

    if (pipe->up_intrxfer)
        usbd_destroy_xfer(pipe->up_intrxfer);
    // The task uses the pipe and its endpoint, so it must be over before the endpoint and
    // interface are released and the pipe is freed.
    usb_rem_task_wait(&pipe->up_async_task, USB_TASKQ_DRIVER);
    usbd_endpoint_release(dev, pipe->up_endpoint);
    if (pipe->up_iface)
        usbd_iface_pipeunref(pipe->up_iface);
    kmem_free(pipe, bus->ub_pipesize);
}

// The abort leaves the pipe open to new transfers, so the driver must start none in between; else
// usbd_close_pipe() warns and aborts again.
void usbd_kill_pipe(usbd_pipe *pipe)
{
    usbd_abort_pipe(pipe);
    usbd_close_pipe(pipe);
}

// Both sides must start again from the same data toggle: the controller's is reset here, the
// device's by the request. Were only one reset, the next packet could be taken for a repeat and
// dropped. The status is the request's alone.
usbd_status usbd_clear_endpoint_stall(usbd_pipe *pipe)
{
    usbd_clear_endpoint_toggle(pipe);
    return usbd_clear_endpoint_feature(pipe->up_dev, pipe->up_endpoint->ue_edesc->bEndpointAddress,
                                       UF_ENDPOINT_HALT);
}

// Returns before the halt is cleared, and the outcome is not reported, since clear_stall() ignores
// the status.
void usbd_clear_endpoint_stall_async(usbd_pipe *pipe)
{
    usb_add_task(&pipe->up_async_task, USB_TASKQ_DRIVER);
}

void usbd_clear_endpoint_toggle(usbd_pipe *pipe)
{
    pipe->up_methods->upm_cleartoggle(pipe);
}
