/* The way of a transfer from its creation to its callback. */
#include "abi/errno.h"
#include "dev/usb/device/device.h"
#include "dev/usb/device/quirk.h"
#include "kern/alloc/kmem.h"
#include "lib/libkern/string.h"

// Carries a transfer through its life: it is created for a pipe, set up, queued, handed to the
// controller, ended and called back. usbd_transfer copies outgoing data and queues the transfer
// under the bus lock; usb_transfer_complete takes it off, copies incoming data, runs the callback
// and starts the next one on a serialised pipe. The queue, up_running and up_callingxfer of the
// pipe tie these two together and change under that lock. A transfer has to be in the state
// USBD_NOT_STARTED when it is submitted, which the setup functions see to.
static usbd_xfer *create_empty(usbd_pipe *pipe, unsigned frames)
{
    usbd_bus *bus = pipe->up_dev->ud_bus;
    usbd_xfer *xfer = bus->ub_methods->ubm_allocx(bus, frames);
    if (!xfer)
        return nullptr;
    xfer->ux_bus = bus;
    callout_init(&xfer->ux_callout, CALLOUT_MPSAFE);
    callout_setfunc(&xfer->ux_callout, usbd_xfer_timeout, xfer);
    cv_init(&xfer->ux_cv, "usbxfer");
    usb_init_task(&xfer->ux_aborttask, usbd_xfer_timeout_task, xfer);
    return xfer;
}

// When this fails, ux_buf stays null, and destroy_empty then knows that there is no buffer to
// free. Memory from kmem_alloc needs no check, since KM_SLEEP waits until there is some.
static int allocate_buffer(usbd_xfer *xfer, std::size_t length)
{
    const usbd_bus *bus = xfer->ux_bus;
    KASSERT(xfer->ux_buf == NULL);
    KASSERT_TEXT(length != 0, "size != 0");

    if (bus->ub_usedma) {
        KASSERT((bus->ub_dmaflags & USBMALLOC_COHERENT) == 0);
        if (usb_allocmem(bus->ub_dmatag, length, 0, bus->ub_dmaflags, &xfer->ux_dmabuf))
            return ENOMEM;
        xfer->ux_buf = xfer->ux_dmabuf.address();
    } else {
        xfer->ux_buf = kmem_alloc(length, KM_SLEEP);
    }
    xfer->ux_bufsize = length;
    return 0;
}

static void free_buffer(usbd_xfer *xfer)
{
    KASSERT(xfer->ux_bufsize != 0);
    if (xfer->ux_bus->ub_usedma)
        usb_freemem(&xfer->ux_dmabuf);
    else
        kmem_free(xfer->ux_buf, xfer->ux_bufsize);
    xfer->ux_buf = nullptr;
    xfer->ux_bufsize = 0;
}

// Takes the bus lock through usbd_xfer_forget_timeout and may sleep there, so the caller must not
// hold that lock.
static void destroy_empty(usbd_xfer *xfer)
{
    usbd_bus *bus = xfer->ux_bus;
    if (xfer->ux_buf)
        free_buffer(xfer);
    // The callout and the abort task both use the transfer. They have to be over before the
    // callout is destroyed and the memory given back.
    usbd_xfer_forget_timeout(xfer);
    cv_destroy(&xfer->ux_cv);
    callout_destroy(&xfer->ux_callout);
    bus->ub_methods->ubm_freex(bus, xfer);
}

// Writes the result only on success. With a length of 0 the transfer gets no buffer, and can then
// carry no data: usbd_transfer asserts that there is one.
int usbd_create_xfer(usbd_pipe *pipe, std::size_t length, unsigned flags, unsigned frames,
                     usbd_xfer **result)
{
    usbd_xfer *xfer = create_empty(pipe, frames);
    if (!xfer)
        return ENOMEM;
    xfer->ux_pipe = pipe;
    xfer->ux_flags = flags;
    xfer->ux_nframes = frames;
    xfer->ux_methods = pipe->up_methods;

    int error = length > 0 ? allocate_buffer(xfer, length) : 0;
    // Runs last, when the pipe, the methods and the buffer are in place. If it fails, upm_fini is
    // not called, so it has to undo its own work.
    if (!error && xfer->ux_methods->upm_init)
        error = xfer->ux_methods->upm_init(xfer);
    if (error) {
        destroy_empty(xfer);
        return error;
    }
    *result = xfer;
    return 0;
}

void usbd_destroy_xfer(usbd_xfer *xfer)
{
    if (xfer->ux_methods->upm_fini)
        xfer->ux_methods->upm_fini(xfer);
    destroy_empty(xfer);
}

void usbd_setup_xfer(usbd_xfer *xfer, void *argument, void *buffer, std::uint32_t length,
                     unsigned flags, std::uint32_t timeout, usbd_callback callback) HAS_IT_ALONE
{
    xfer->ux_priv = argument;
    xfer->ux_buffer = buffer;
    xfer->ux_length = length;
    xfer->ux_actlen = 0;
    xfer->ux_flags = flags;
    xfer->ux_timeout = timeout;
    xfer->ux_status = USBD_NOT_STARTED;
    xfer->ux_callback = callback;
    // A transfer may have carried a request before. Were the mark left, usbd_xfer_isread would
    // take the direction from the old request.
    xfer->ux_rqflags &= ~URQ_REQUEST;
    // Clears the number of frames given at creation or by an earlier isochronous setup;
    // usbd_setup_isoc_xfer sets its own after this call.
    xfer->ux_nframes = 0;
}

void usbd_setup_default_xfer(usbd_xfer *xfer, [[maybe_unused]] usbd_device *dev,
                             const usbd_request_setup &what)
{
    KASSERT(xfer->ux_pipe == dev->ud_pipe0);
    /* The request itself says how long its data is: an empty packet would be one too many. */
    const unsigned flags = what.flags & ~USBD_FORCE_SHORT_XFER;
    usbd_setup_xfer(xfer, what.argument, what.buffer, what.length, flags, what.timeout,
                    what.callback);
    xfer->ux_request = what.request;
    // Has to follow usbd_setup_xfer, which clears this mark.
    xfer->ux_rqflags |= URQ_REQUEST;
}

// Keeps the pointer to the lengths and not a copy, so the array has to outlive the transfer. The
// data lie in the transfer's own buffer, one frame after another: three frames of 192 bytes need
// 576 bytes of it.
void usbd_setup_isoc_xfer(usbd_xfer *xfer, void *argument, std::uint16_t *lengths, unsigned frames,
                          unsigned flags, usbd_callback callback)
{
    const unsigned packet = xfer->ux_pipe->up_endpoint->ue_edesc->wMaxPacketSize;
    std::uint32_t total = 0;
    for (unsigned i = 0; i < frames; i++) {
        // wMaxPacketSize holds both the size of a packet and how many of them fit in one interval;
        // a frame may fill them all.
        KASSERT(lengths[i] <= UE_GET_SIZE(packet) * UE_GET_TRANS(packet));
        total += lengths[i];
    }
    KASSERT(total <= xfer->ux_bufsize);
    usbd_setup_xfer(xfer, argument, nullptr, total, flags, USBD_NO_TIMEOUT, callback);
    xfer->ux_frlengths = lengths;
    xfer->ux_nframes = frames;
}

// A null pointer leaves out that answer. The length is what has moved, not what was asked for.
void usbd_get_xfer_status(usbd_xfer *xfer, void **argument, void **buffer, std::uint32_t *length,
                          usbd_status *status)
{
    if (argument)
        *argument = xfer->ux_priv;
    if (buffer)
        *buffer = xfer->ux_buffer;
    if (length)
        *length = xfer->ux_actlen;
    if (status)
        *status = xfer->ux_status;
}

bool usbd_xfer_isread(const usbd_xfer *xfer)
{
    // The default pipe carries requests in both directions, so there the request decides and not
    // the endpoint's address.
    if (xfer->ux_rqflags & URQ_REQUEST)
        return xfer->ux_request.bmRequestType & UT_READ;
    return xfer->ux_pipe->up_endpoint->ue_edesc->bEndpointAddress & UE_DIR_IN;
}

/* Whether data have to be copied between the driver's buffer and the transfer's own. */
static bool has_foreign_buffer(const usbd_xfer *xfer)
{
    return xfer->ux_length > 0 && xfer->ux_buffer != xfer->ux_buf;
}

/* Serialised pipes: hand the next transfer to the controller. */
static void start_next(usbd_pipe *pipe) REQUIRES(usb_lock)
{
    KASSERT(pipe->up_methods != NULL);
    KASSERT(pipe->up_methods->upm_start != NULL);
    KASSERT(pipe->up_serialise == true);

    while (usbd_xfer *xfer = pipe->up_queue.first()) {
        const usbd_status err = pipe->up_methods->upm_start(xfer);
        if (err == USBD_IN_PROGRESS)
            return;
        // Cleared before usb_transfer_complete, which would otherwise call start_next again. So a
        // row of transfers that all fail to start is worked off by this loop and not by recursion.
        pipe->up_running = false;
        if (err == USBD_NORMAL_COMPLETION)
            return;
        /* Transfers end one at a time: who calls back for another one goes on from here. */
        if (pipe->up_callingxfer)
            return;
        /* Whoever queued it was told that it is in progress, and waits for the end. */
        xfer->ux_status = err;
        usb_transfer_complete(xfer);
        // The callback runs without the lock and may have submitted a transfer that is now
        // running. On a repeating pipe the transfer is still first in the queue, and another round
        // would start the same one again.
        if (pipe->up_running || pipe->up_repeat)
            return;
    }
    pipe->up_running = false;
}

static void take_off_pipe(usbd_pipe *pipe, usbd_xfer *xfer) REQUIRES(usb_lock)
{
    // enqueue_transfer asserts this state, so a callback can submit the same transfer again.
    xfer->ux_state = XFER_BUSY;
    pipe->up_queue.remove(xfer);
    /* Whoever ends all transfers of the pipe, or one behind it, may be waiting for this one. */
    if (pipe->up_abortlwp || !pipe->up_serialise)
        cv_broadcast(&pipe->up_callingcv);
}

/* Queue a transfer, and give it to the controller if that is free. */
static usbd_status enqueue_transfer(usbd_pipe *pipe, usbd_xfer *xfer) REQUIRES(usb_lock)
{
    // Refused before anything is changed: the transfer is not queued and gets no callback.
    if (pipe->up_aborting)
        return USBD_CANCELLED;
    KASSERT(xfer->ux_state == XFER_BUSY);
    pipe->up_queue.push_back(xfer);
    xfer->ux_state = XFER_ONQU;
    // It only waits in the queue here; start_next hands it over when those before it have ended.
    // Pipes that are not serialised pass each transfer on at once.
    if (pipe->up_running && pipe->up_serialise)
        return USBD_IN_PROGRESS;

    pipe->up_running = true;
    const usbd_status err = pipe->up_methods->upm_transfer(xfer);
    // The error goes back to the submitter in place of a callback. start_next then goes on with
    // what else is queued, or clears up_running if there is nothing.
    if (err != USBD_NORMAL_COMPLETION && err != USBD_IN_PROGRESS) {
        take_off_pipe(pipe, xfer);
        if (pipe->up_serialise)
            start_next(pipe);
    }
    return err;
}

/* A signal has come. The transfer may be behind others, with the controller, or ending. */
static void give_up_transfer(usbd_pipe *pipe, usbd_xfer *xfer)
    LETS_GO(lock_of(pipe->up_dev->ud_bus))
{
    // Still behind others, so the controller knows nothing of it and taking it off the queue is
    // enough. Setting ux_done ends the loop in wait_for.
    if (xfer->ux_status == USBD_NOT_STARTED) {
        take_off_pipe(pipe, xfer);
        xfer->ux_status = USBD_CANCELLED;
        xfer->ux_done = true;
        return;
    }
    pipe->up_methods->upm_abort(xfer);
    // This wait ignores further signals: the buffer is in use until usb_transfer_complete has run.
    while (!xfer->ux_done)
        cv_wait(&xfer->ux_cv, lock_of(pipe->up_dev->ud_bus));
}

static usbd_status wait_for(usbd_pipe *pipe, usbd_xfer *xfer) LETS_GO(lock_of(pipe->up_dev->ud_bus))
{
    const usbd_bus *bus = pipe->up_dev->ud_bus;

    pipe->up_sleepers++;
    while (!xfer->ux_done) {
        // With polling a transfer has to be done by the time it has been submitted, for nobody
        // would wake a sleeper.
        if (bus->ub_usepolling)
            panic("usbd_transfer: not done");
        // If the transfer ended just as the signal came, ux_done is set and its real status is
        // returned.
        if (!(xfer->ux_flags & USBD_SYNC_INTR))
            cv_wait(&xfer->ux_cv, lock_of(bus));
        else if (cv_wait_sig(&xfer->ux_cv, lock_of(bus)) && !xfer->ux_done)
            give_up_transfer(pipe, xfer);
    }
    // The last sleeper tells whoever waits on the pipe that no thread uses it in here any more.
    if (--pipe->up_sleepers == 0)
        cv_broadcast(&pipe->up_callingcv);
    return xfer->ux_status;
}

/* Requests and isochronous packets may have no data. Others send an empty packet if told to. */
static bool may_be_empty(const usbd_xfer *xfer)
{
    return (xfer->ux_rqflags & URQ_REQUEST) || xfer->ux_nframes > 0 ||
           ((xfer->ux_flags & USBD_FORCE_SHORT_XFER) && !usbd_xfer_isread(xfer));
}

usbd_status usbd_transfer(usbd_xfer *xfer)
{
    usbd_pipe *pipe = xfer->ux_pipe;
    KASSERT(xfer->ux_status == USBD_NOT_STARTED);

    if (xfer->ux_length > 0) {
        KASSERT_TEXT(xfer->ux_buf != nullptr, "xfer->ux_length == 0 || xfer->ux_buf != NULL");
        // A null buffer means that the driver works in the transfer's own. It is filled in before
        // the comparison, so that nothing is copied.
        if (!xfer->ux_buffer)
            xfer->ux_buffer = xfer->ux_buf;
        // Outgoing data have to be in place before queueing, since the controller may start at
        // once.
        if (has_foreign_buffer(xfer) && !usbd_xfer_isread(xfer))
            memcpy(xfer->ux_buf, xfer->ux_buffer, xfer->ux_length);
    } else if (!may_be_empty(xfer)) {
        return USBD_INVAL;
    }

    mutex_guard guard(*lock_of(pipe->up_dev->ud_bus));
    // Cleared before queueing, because the transfer may end before enqueue_transfer returns, and
    // that must not be wiped out.
    xfer->ux_done = false;
    const usbd_status err = enqueue_transfer(pipe, xfer);
    if (err != USBD_NORMAL_COMPLETION && err != USBD_IN_PROGRESS)
        return err;
    if (!(xfer->ux_flags & USBD_SYNC_XFER)) {
        KASSERTMSG(err != USBD_NORMAL_COMPLETION, "asynchronous xfer %p completed synchronously",
                   static_cast<void *>(xfer));
        return USBD_IN_PROGRESS;
    }
    return wait_for(pipe, xfer);
}

usbd_status usbd_sync_transfer(usbd_xfer *xfer)
{
    // The flag stays in the transfer until the next setup writes ux_flags anew.
    xfer->ux_flags |= USBD_SYNC_XFER;
    return usbd_transfer(xfer);
}

usbd_status usbd_sync_transfer_sig(usbd_xfer *xfer)
{
    xfer->ux_flags |= USBD_SYNC_XFER | USBD_SYNC_INTR;
    return usbd_transfer(xfer);
}

static void call_back(usbd_pipe *pipe, usbd_xfer *xfer, bool polling) REQUIRES(usb_lock)
{
    if (polling) {
        xfer->ux_callback(xfer, xfer->ux_priv, xfer->ux_status);
        return;
    }
    KASSERT(pipe->up_callingxfer == NULL);
    // While this is set, start_next completes no other transfer of the pipe, and usbd_xfer_abort
    // waits on a pipe that is not serialised. The lock is let go so that the callback can submit
    // transfers, which takes it.
    pipe->up_callingxfer = xfer;
    {
        const bus_unlocked guard(xfer->ux_bus);
        xfer->ux_callback(xfer, xfer->ux_priv, xfer->ux_status);
    }
    // Compares the pointer only; the contents may already belong to a new submission.
    KASSERT(pipe->up_callingxfer == xfer);
    pipe->up_callingxfer = nullptr;
    cv_broadcast(&pipe->up_callingcv);
}

/* How much moved decides whether a transfer that went well did. */
static void settle_status(usbd_xfer *xfer) REQUIRES(usb_lock)
{
    const usbd_pipe *pipe = xfer->ux_pipe;
    if (xfer->ux_status == USBD_TIMEOUT && !usbd_xfer_isread(xfer) &&
        (pipe->up_dev->ud_quirks->uq_flags & USBQ_OUT_TIMEOUT_OK)) {
        xfer->ux_status = USBD_NORMAL_COMPLETION;
        // Counted as moved in full, or the next test would turn it into a short transfer.
        xfer->ux_actlen = xfer->ux_length;
    }
    // If 100 of 512 bytes moved, the status becomes USBD_SHORT_XFER, unless USBD_SHORT_OK is set.
    if (xfer->ux_status == USBD_NORMAL_COMPLETION && xfer->ux_actlen < xfer->ux_length &&
        !(xfer->ux_flags & USBD_SHORT_OK))
        xfer->ux_status = USBD_SHORT_XFER;
}

// The caller holds the bus lock, except when polling, and has set the final status and ux_actlen.
// The lock is dropped during the callback, which is why polling and repeat are read once at the
// start.
void usb_transfer_complete(usbd_xfer *xfer)
{
    usbd_pipe *pipe = xfer->ux_pipe;
    usbd_bus *bus = xfer->ux_bus;
    const bool polling = bus->ub_usepolling;
    const bool repeat = pipe->up_repeat;
    KASSERT(polling || mutex_owned(lock_of(bus)));
    KASSERTMSG(xfer->ux_state == XFER_ONQU, "xfer %p state is %x", static_cast<void *>(xfer),
               xfer->ux_state);

    settle_status(xfer);
    // Noted before the callback, which may submit the transfer again and so overwrite its status.
    // It follows settle_status, so a time-out forgiven there does not count.
    const bool erred = xfer->ux_status == USBD_CANCELLED || xfer->ux_status == USBD_TIMEOUT;
    if (!repeat) {
        KASSERTMSG(!pipe->up_queue.empty(), "pipe %p is empty, but xfer %p wants to complete",
                   static_cast<void *>(pipe), static_cast<void *>(xfer));
        KASSERTMSG(xfer == pipe->up_queue.first(), "xfer %p is not start of queue (%p is at start)",
                   static_cast<void *>(xfer), static_cast<void *>(pipe->up_queue.first()));
        take_off_pipe(pipe, xfer);
    }
    bus->ub_stats[pipe->up_endpoint->ue_edesc->bmAttributes & UE_XFERTYPE]++;

    pipe->up_methods->upm_done(xfer);
    // Copies only what arrived: after 100 of 512 bytes the rest of the driver's buffer is
    // untouched.
    if (has_foreign_buffer(xfer) && xfer->ux_actlen > 0 && usbd_xfer_isread(xfer))
        memcpy(xfer->ux_buffer, xfer->ux_buf, xfer->ux_actlen);

    /*
     * From here on the driver may set the transfer up again in its callback, and a thread that
     * waits for it may free it.
     */
    const bool synchronous = xfer->ux_flags & USBD_SYNC_XFER;
    // An asynchronous transfer is done before its callback, which may submit it again. A
    // synchronous one is not, so that its waiting thread cannot go on while the callback still
    // uses it.
    xfer->ux_done = !synchronous;
    if (xfer->ux_callback)
        call_back(pipe, xfer, polling);
    if (synchronous) {
        xfer->ux_done = true;
        if (!polling)
            cv_broadcast(&xfer->ux_cv);
    }

    if (repeat) {
        // The transfer has stayed in the queue, and is made ready for its next round.
        xfer->ux_actlen = 0;
        xfer->ux_status = USBD_NOT_STARTED;
    } else if (erred && pipe->up_iface) {
        pipe->up_running = false; /* the driver looks first what has happened */
        return;
    }
    // A transfer that the callback submitted while up_running was set has only been queued, and is
    // started here.
    if (pipe->up_running && pipe->up_serialise)
        start_next(pipe);
}
