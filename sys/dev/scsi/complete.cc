/*
 * Commands that the adapter is through with. Those without an error end where the adapter says
 * so; for the others the channel's thread finds out what went wrong, and tries again.
 *
 * From a failure until somebody has looked at it, the device's queue is frozen, so that commands
 * stay in their order.
 */
#include "abi/errno.h"
#include "dev/scsi/commands.h"
#include "dev/scsi/passthrough.h"
#include "dev/scsi/scsipi_impl.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "kern/print/message.h"
#include "kern/sched/switch.h"
#include "kern/thread/kthread.h"
#include "kern/time/clock/ticks.h"
#include "lib/libkern/minmax.h"

static constexpr std::uint8_t REQUEST_SENSE = 0x03;

/* The adapter has slot and tag back. */
static void release_slot(scsipi_xfer *xs) REQUIRES(scsi_lock)
{
    scsipi_periph *periph = xs->xs_periph;
    openings_of(periph->periph_channel)++;
    // periph_active is left alone, so drain_locked() goes on waiting for a command whose slot is
    // already free.
    periph->periph_sent--;
    // Tag 37 is bit 5 of word 1. A command without a tag holds PERIPH_UNTAG instead and gives that
    // back.
    if (xs->xs_control & (XS_CTL_SIMPLE_TAG | XS_CTL_ORDERED_TAG | XS_CTL_HEAD_TAG))
        periph->periph_freetags[xs->xs_tag_id / 32] |= 1u << xs->xs_tag_id % 32;
    else
        periph->periph_flags &= ~PERIPH_UNTAG;
}

static void mark_done(scsipi_xfer *xs) REQUIRES(scsi_lock)
{
    scsipi_periph *periph = xs->xs_periph;

    xs->xs_status = xs->xs_status | XS_STS_DONE;
    // An asynchronous command is completed on behalf of its caller, a polled one by the caller
    // itself; with both flags it would have two owners.
    if ((xs->xs_control & XS_CTL_ASYNC) && (xs->xs_control & XS_CTL_POLL))
        panic("scsipi_done: ASYNC and POLL");
    // Taken back by scsipi_complete(), or by restart() if the command is sent again.
    if (xs->error != XS_NOERROR)
        scsipi_periph_freeze_locked(periph, 1);
    // A freeze of its own: a failed command with this flag freezes the device twice, and
    // completion takes back only the one for the error.
    if (xs->xs_control & XS_CTL_FREEZE_PERIPH)
        scsipi_periph_freeze_locked(periph, 1);
    if (xs->error == XS_BUSY && xs->status == SCSI_CHECK) {
        periph->periph_flags |= PERIPH_SENSE;
        // Remembered so that a bus reset finds the command while its sense data are still to be
        // fetched.
        periph->periph_xscheck = xs;
    }
}

/* To who waits for it, or to the thread. */
static void finish_for_caller(scsipi_xfer *xs) REQUIRES(scsi_lock)
{
    scsipi_channel *chan = channel_of(xs);
    if (xs->xs_control & XS_CTL_ASYNC) {
        chan->chan_complete.push_back(xs);
        // One condition variable serves the whole channel, so all sleepers are woken and test for
        // themselves. A polled command wakes nobody.
        cv_broadcast(&chan->chan_cv_comp);
    } else if (!(xs->xs_control & XS_CTL_POLL)) {
        cv_broadcast(&chan->chan_cv_xs);
    }
}

void scsipi_done(scsipi_xfer *xs)
{
    scsipi_channel *chan = channel_of(xs);
    bool polls = false, complete = false;
    {
        mutex_guard guard(*chan_mtx(chan));
        // The adapter may report a command that scsipi_end_xs() has already ended, as after a
        // reset. Slot and tag must not be given back twice.
        if (!(xs->xs_status & XS_STS_DONE)) {
            release_slot(xs);
            mark_done(xs);
            // Both answers are worked out under the lock, because once it is released a waiting
            // caller may finish with the command and free it.
            polls = xs->xs_control & XS_CTL_POLL;
            complete = (xs->xs_control & XS_CTL_ASYNC) && xs->error == XS_NOERROR;
            if (!complete)
                finish_for_caller(xs);
        }
    }
    // A polled command belongs to its caller again, so neither it nor the queue is touched here.
    if (polls)
        return;
    if (complete)
        scsipi_complete(xs);
    scsipi_run_queue(chan);
}

// Ends a command without the adapter's report. The caller holds the channel's lock, and a command
// that is already done stays as it is.
void scsipi_end_xs(scsipi_xfer *xs, scsipi_xfer_result result)
{
    scsipi_channel *chan = channel_of(xs);

    if (xs->xs_status & XS_STS_DONE)
        return;
    // A command still in the queue has neither slot nor tag, so only one that was sent gives them
    // back. Otherwise the counts would grow too large.
    bool waits = false;
    for (const scsipi_xfer &queued : chan->chan_queue)
        waits = waits || &queued == xs;
    if (waits)
        chan->chan_queue.remove(xs);
    else
        release_slot(xs);
    // Must come before mark_done(), which freezes the device according to the error.
    xs->error = result;
    mark_done(xs);
    finish_for_caller(xs);
}

/* The device and its adapter decide how often. */
static void complain_of_periph(scsipi_periph *periph, const char *format, ...)
{
    // The limit is kept for each device, so a noisy one does not silence the others.
    if (!periph->periph_complaints.allows())
        return;
    scsipi_printaddr(periph);
    FORWARD(vprintf, format);
}

static void sense_for_sense(const scsipi_xfer *xs)
{
    scsipi_printaddr(xs->xs_periph);
    printf("request sense for a request sense ?\n");
    // Takes back the freeze that mark_done() made for the failed sense command, since
    // scsipi_complete() returns right after this call.
    scsipi_periph_thaw(xs->xs_periph, 1);
    if (xs->resid < xs->datalen) {
        printf("we read %d bytes of sense anyway:\n", xs->datalen - xs->resid);
        scsipi_print_sense_data(reinterpret_cast<const scsi_sense_data *>(xs->data), 0);
    }
}

/* For adapters that do not fetch the sense data by themselves. */
static void request_sense(scsipi_xfer *xs)
{
    scsipi_periph *periph = xs->xs_periph;
    std::uint8_t command[6] = {REQUEST_SENSE, 0, 0, 0, sizeof(xs->sense)};
    // With XS_CTL_FREEZE_PERIPH the device is frozen again when this command ends, so the queue
    // stays stopped while the first command's fate is decided. XS_CTL_REQSENSE marks it for the
    // reset code and keeps scsipi_complete() from asking for sense about sense.
    unsigned control = XS_CTL_URGENT | XS_CTL_DATA_IN | XS_CTL_THAW_PERIPH | XS_CTL_FREEZE_PERIPH |
                       XS_CTL_REQSENSE;
    // If the first command could not sleep, this one cannot either.
    if (xs->xs_control & XS_CTL_POLL)
        control |= XS_CTL_POLL | XS_CTL_NOSLEEP;

    {
        mutex_guard guard(*chan_mtx(periph->periph_channel));
        periph->periph_flags |= PERIPH_SENSE;
    }
    const int error = scsipi_command(periph, command, sizeof(command),
                                     reinterpret_cast<std::uint8_t *>(&xs->sense),
                                     sizeof(xs->sense), 0, 1000, nullptr, control);
    {
        mutex_guard guard(*chan_mtx(periph->periph_channel));
        periph->periph_flags &= ~PERIPH_SENSE;
        periph->periph_xscheck = nullptr;
    }
    // The outcome becomes the first command's error, which error_of() judges next. EINTR is what
    // error_of() gives for a sense command hit by a reset, so the first command counts as reset
    // too and may be retried.
    switch (error) {
    case 0:
        xs->error = XS_SENSE;
        return;
    case EINTR:
        xs->error = XS_RESET;
        return;
    case EIO:
        xs->error = XS_DRIVER_STUFFUP;
        return;
    default:
        xs->error = XS_DRIVER_STUFFUP;
        complain_of_periph(periph, "request sense failed with error %d\n", error);
    }
}

/* The device took fewer commands than it had been given. */
static int queue_full(scsipi_xfer *xs)
{
    scsipi_periph *periph = xs->xs_periph;
    int openings;
    {
        const mutex_guard guard(*chan_mtx(periph->periph_channel));
        // The refused command is itself among the active ones. With 5 active and 16 openings the
        // device evidently took 4, so that is the new limit.
        openings = min(periph->periph_active, periph->periph_openings) - 1;
    }
    if (openings < 0) {
        scsipi_printaddr(periph);
        printf("QUEUE FULL resulted in < 0 openings\n");
        panic("scsipi_done");
    }
    if (openings == 0) {
        complain_of_periph(periph, "QUEUE FULL resulted in 0 openings\n");
        // With no openings at all the device would never get another command.
        openings = 1;
    }
    scsipi_max_openings event = {periph->periph_target, periph->periph_lun, openings};
    // Called without the lock, which scsipi_async_event() takes itself. The retry that follows
    // costs none of the command's retries.
    scsipi_async_event(periph->periph_channel, ASYNC_EVENT_MAX_OPENINGS, &event);
    return ERESTART;
}

static int retry_or(scsipi_xfer *xs, int otherwise)
{
    // A command with 4 retries gets ERESTART four times, then the other result.
    if (xs->xs_retries <= 0)
        return otherwise;
    xs->xs_retries--;
    return ERESTART;
}

/* The next try comes a second later. */
static int retry_when_idle(scsipi_xfer *xs)
{
    scsipi_periph *periph = xs->xs_periph;
    scsipi_channel *chan = periph->periph_channel;

    // Comes before the retries are counted: a full queue is no failure of the command.
    if (xs->error == XS_BUSY && xs->status == SCSI_QUEUE_FULL)
        return queue_full(xs);
    if (retry_or(xs, EBUSY) == EBUSY)
        return EBUSY;
    // A polled command cannot count on a callout, and before the thread is active nobody would be
    // kicked, so the wait happens right here.
    if ((xs->xs_control & XS_CTL_POLL) || !(chan->chan_flags & SCSIPI_CHAN_TACTIVE)) {
        kpause("xsbusy", false, hz, nullptr);
    } else if (!callout_pending(&periph->periph_callout)) {
        scsipi_periph_freeze(periph, 1);
        callout_reset(&periph->periph_callout, hz, scsipi_periph_timed_thaw, periph);
    }
    return ERESTART;
}

static int error_of(scsipi_xfer *xs)
{
    scsipi_periph *periph = xs->xs_periph;
    scsipi_channel *chan = periph->periph_channel;

    switch (xs->error) {
    case XS_NOERROR:
        return 0;
    case XS_SENSE:
    case XS_SHORTSENSE:
        return chan->chan_bustype->bustype_interpret_sense(xs);
    case XS_DRIVER_STUFFUP:
        complain_of_periph(periph, "generic HBA error\n");
        return EIO;
    case XS_RESOURCE_SHORTAGE:
        complain_of_periph(periph, "adapter resource shortage\n");
        [[fallthrough]];
    case XS_BUSY:
        return retry_when_idle(xs);
    case XS_SELTIMEOUT:
    case XS_TIMEOUT:
        /* While devices are looked for, most are not there. */
        if (!scsipi_lookup_periph(chan, periph->periph_target, periph->periph_lun))
            return EIO;
        return retry_or(xs, EIO);
    case XS_RESET:
        // For a sense command EINTR tells request_sense() about the reset; others are tried again
        // while they have retries left.
        return xs->xs_control & XS_CTL_REQSENSE ? EINTR : retry_or(xs, EIO);
    case XS_REQUEUE:
        // The adapter only wants the command back in the queue, so no retry is used up.
        return ERESTART;
    default:
        complain_of_periph(periph, "invalid return code from adapter: %d\n", xs->error);
        return EIO;
    }
}

/* As if it were new, but in its old place. */
static int restart(scsipi_xfer *xs)
{
    mutex_guard guard(*chan_mtx(channel_of(xs)));
    xs->error = XS_NOERROR;
    xs->status = SCSI_OK;
    xs->resid = xs->datalen;
    // Without this scsipi_done() would take the next report for a second one and ignore it.
    xs->xs_status = xs->xs_status & ~XS_STS_DONE;
    xs->xs_requeuecnt++;
    // Must happen before the thaw, or commands that were queued later could overtake this one.
    if (int error = scsipi_enqueue(xs))
        return error;
    scsipi_periph_thaw_locked(xs->xs_periph, 1);
    return ERESTART;
}

// ERESTART means that the command is queued again and still in use, so a caller that waits for it
// has to go on waiting. Called without the channel's lock, as the steps below take it themselves.
int scsipi_complete(scsipi_xfer *xs)
{
    scsipi_periph *periph = xs->xs_periph;
    const bool async = xs->xs_control & XS_CTL_ASYNC;

    if (async && !xs->bp)
        panic("scsipi_complete: XS_CTL_ASYNC but no buf");
    if (xs->error == XS_BUSY && xs->status == SCSI_CHECK) {
        // Ends the recursion: request_sense() sends a command that itself comes through here, and
        // must not cause another one.
        if (xs->xs_control & XS_CTL_REQSENSE) {
            sense_for_sense(xs);
            return EINVAL;
        }
        request_sense(xs);
    }
    // A user's command gets its raw result: no retries, no interpretation by the bus, and no call
    // of the driver's hook.
    if (xs->xs_control & XS_CTL_USERCMD) {
        if (xs->error != XS_NOERROR)
            scsipi_periph_thaw(periph, 1);
        scsipi_note_news(xs);
        scsipi_user_done(xs);
        return 0;
    }

    int error = error_of(xs);
    if (error == ERESTART) {
        error = restart(xs);
        if (error == ERESTART)
            return ERESTART;
    }
    if (xs->error != XS_NOERROR)
        scsipi_periph_thaw(periph, 1);
    // The driver sees the final error while the command still exists; an asynchronous one is freed
    // just below.
    if (periph->periph_switch->psw_done)
        periph->periph_switch->psw_done(xs, error);
    // Nobody waits for an asynchronous command, so it is given back here. Other callers still need
    // theirs.
    if (async) {
        mutex_guard guard(*chan_mtx(periph->periph_channel));
        scsipi_put_xs(xs);
    }
    return error;
}

static void grow_resources(scsipi_channel *chan) LETS_GO(scsi_lock)
{
    // Cleared before the request, so that the test at the end sees only a shortage that came up
    // anew in the meantime.
    chan->chan_tflags &= ~SCSIPI_CHANT_GROWRES;
    // The adapter's hook and scsipi_channel_thaw() run without the lock, as the thaw takes it and
    // may run the queue.
    mutex_exit(chan_mtx(chan));
    scsipi_adapter_request(chan, ADAPTER_REQ_GROW_RESOURCES, nullptr);
    scsipi_channel_thaw(chan, 1);
    mutex_enter(chan_mtx(chan));
    // Still short: a tenth of a second's pause keeps the thread from spinning. With hz at 100 that
    // is 10 ticks, and max() makes it at least one where the division gives 0.
    if (chan->chan_tflags & SCSIPI_CHANT_GROWRES)
        kpause("scsizzz", false, max(hz / 10, 1), chan_mtx(chan));
}

/* Does one thing that there is to do. False: the channel is being shut down. */
static bool serve_channel(scsipi_channel *chan) LETS_GO(scsi_lock)
{
    scsipi_xfer *xs = chan->chan_complete.first();

    // Tested under the lock that cv_wait() gives up, so no wakeup is lost between test and sleep.
    // Returning true makes the caller look at everything again.
    if (!xs && chan->chan_tflags == 0) {
        cv_wait(&chan->chan_cv_comp, chan_mtx(chan));
        return true;
    }
    if (chan->chan_tflags & SCSIPI_CHANT_CALLBACK) {
        chan->chan_tflags &= ~SCSIPI_CHANT_CALLBACK;
        // Runs with the channel's lock held, so a callback must not call anything that takes it.
        chan->chan_callback(chan, chan->chan_callback_arg);
        return true;
    }
    if (chan->chan_tflags & SCSIPI_CHANT_GROWRES) {
        grow_resources(chan);
        return true;
    }
    // A kick has no work of its own; it only leads to the run of the queue below. It comes before
    // shutdown, so one that is pending is still served.
    if (chan->chan_tflags & SCSIPI_CHANT_KICK) {
        chan->chan_tflags &= ~SCSIPI_CHANT_KICK;
    } else if (chan->chan_tflags & SCSIPI_CHANT_SHUTDOWN) {
        return false;
    } else {
        // Reached only when no flag above is set. The command leaves the list before the lock is
        // given up, so it is completed just once.
        chan->chan_complete.remove(xs);
        mutex_exit(chan_mtx(chan));
        scsipi_complete(xs);
        mutex_enter(chan_mtx(chan));
    }
    mutex_exit(chan_mtx(chan));
    scsipi_run_queue(chan);
    mutex_enter(chan_mtx(chan));
    return true;
}

void scsipi_completion_thread(void *argument)
{
    auto *chan = static_cast<scsipi_channel *>(argument);

    // Runs without the lock and before the channel counts as active, so commands sent from here
    // wait out a busy device themselves.
    if (chan->chan_init_cb)
        chan->chan_init_cb(chan, chan->chan_init_cb_arg);
    {
        mutex_guard guard(*chan_mtx(chan));
        // From now on timed thaws and retries of busy commands rely on this thread.
        chan->chan_flags |= SCSIPI_CHAN_TACTIVE;
        while (serve_channel(chan))
            continue;
        // This is what scsipi_channel_shutdown() waits for. Once the lock is released the channel
        // may be gone, so nothing after it may touch the channel.
        chan->chan_thread = nullptr;
        cv_broadcast(&chan->chan_cv_thr);
    }
    kthread_exit(0);
}
