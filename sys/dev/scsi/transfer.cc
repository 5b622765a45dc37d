/* Commands on their way to the adapter. */
#include "abi/errno.h"
#include "dev/scsi/scsipi_impl.h"
#include "dev/tree/device.h"
#include "kern/alloc/pool.h"
#include "kern/base/printf.h"
#include "kern/base/system.h"
#include "kern/sync/once.h"
#include "lib/libkern/string.h"
#include <bit>
#include <span>

// Carries SCSI commands from a caller to the adapter and back. A transfer is allotted against the
// device's openings, filled in, queued on its channel, picked when device and adapter both have
// room, handed over, awaited, completed and given back, which wakes waiters or starts queued work.
// The channel lock guards queue, counts and flags; several steps let go of it to sleep or to call
// the adapter, so what was read before may have changed after. periph_active counts ordinary
// transfers allotted, periph_sent goes up as commands are handed over.
static constinit pool_of<scsipi_xfer> scsipi_xfer_pool = {};
static constinit once_t scsipi_once = {};

static constexpr unsigned XS_CTL_TAGMASK = XS_CTL_SIMPLE_TAG | XS_CTL_ORDERED_TAG | XS_CTL_HEAD_TAG;
static constexpr int LONGEST_TIMEOUT = 24 * 60 * 60 * 1000; /* above it, a device's word is wrong */

static int create_pool()
{
    pool_init(&scsipi_xfer_pool, {.name = "scxspl", .ipl = IPL_VM});
    pool_prime(&scsipi_xfer_pool, 1);
    return 0;
}

void scsipi_init()
{
    // Callers may come here repeatedly: the first one makes the pool, the others find it ready.
    RUN_ONCE(&scsipi_once, create_pool);
}

/* Takes the right to have one more transfer, if there is one free. */
static bool reserve_opening(scsipi_periph *periph, unsigned control) REQUIRES(scsi_lock)
{
    if (!(control & XS_CTL_URGENT)) {
        // An ordinary transfer needs a free opening. With 4 openings and periph_active at 3 it
        // gets in and makes the count 4; the next one is turned away.
        if (periph->periph_active >= periph->periph_openings ||
            (periph->periph_flags & PERIPH_RECOVERING))
            return false;
        periph->periph_active++;
        return true;
    }
    // Urgent transfers are not counted, so they get in even when all openings are taken: the
    // command being recovered still holds its own.
    if (periph->periph_active > periph->periph_openings)
        return false;
    /* Sense data are fetched in the middle of whatever else goes on. */
    if (control & XS_CTL_REQSENSE)
        return true;
    if (periph->periph_flags & (PERIPH_SENSE | PERIPH_RECOVERY_ACTIVE))
        return false;
    // The flag is itself the reservation, so one recovery command runs at a time until unreserve()
    // clears it.
    periph->periph_flags |= PERIPH_RECOVERY_ACTIVE;
    return true;
}

// Needs the same control bits that reserve_opening() saw, or it gives back the wrong thing: the
// count for ordinary transfers, the flag for urgent ones, nothing for urgent sense requests.
static void unreserve(scsipi_periph *periph, unsigned control) REQUIRES(scsi_lock)
{
    if (!(control & XS_CTL_URGENT))
        periph->periph_active--;
    else if (!(control & XS_CTL_REQSENSE))
        periph->periph_flags &= ~PERIPH_RECOVERY_ACTIVE;
}

static void start_queued(scsipi_periph *periph) REQUIRES(scsi_lock)
{
    if (periph->periph_switch->psw_start && device_is_active(periph->periph_dev))
        periph->periph_switch->psw_start(periph);
}

/* After a thread's command come queued transfers, which threads could keep out for ever. */
static void take_turns(scsipi_periph *periph, unsigned control) REQUIRES(scsi_lock)
{
    if (control & (XS_CTL_NOSLEEP | XS_CTL_URGENT) || !(periph->periph_flags & PERIPH_QUEUE_NEXT))
        return;
    start_queued(periph);
    periph->periph_flags &= ~PERIPH_QUEUE_NEXT;
}

static scsipi_xfer *get_locked(scsipi_periph *periph, unsigned control) LETS_GO(scsi_lock)
{
    scsipi_channel *chan = periph->periph_channel;
    for (;;) {
        take_turns(periph, control);
        if (reserve_opening(periph, control))
            break;
        if (control & XS_CTL_NOSLEEP)
            return nullptr;
        periph->periph_waiting++;
        // A wakeup promises nothing: scsipi_put_xs() wakes all waiters, and another may take the
        // opening first. So the loop reserves afresh.
        cv_wait(&periph->periph_cv, chan_mtx(chan));
        periph->periph_waiting--;
    }

    scsipi_xfer *xs;
    if (control & XS_CTL_NOSLEEP) {
        xs = pool_get(&scsipi_xfer_pool, PR_NOWAIT);
    } else {
        // The pool may sleep, so the lock has to go. The opening is already reserved and can't be
        // lost meanwhile, but must be given back below if there is no memory.
        mutex_exit(chan_mtx(chan));
        xs = pool_get(&scsipi_xfer_pool, PR_WAITOK);
        mutex_enter(chan_mtx(chan));
    }
    if (!xs) {
        unreserve(periph, control);
        scsipi_printaddr(periph);
        printf("unable to allocate %sscsipi_xfer\n", control & XS_CTL_URGENT ? "URGENT " : "");
        return nullptr;
    }
    // Clears what an earlier user left in the memory. It has to come before the callout is set up,
    // which it would wipe.
    new (xs) scsipi_xfer{};
    callout_init(&xs->xs_callout, CALLOUT_MPSAFE);
    xs->xs_periph = periph;
    xs->xs_control = control;
    periph->periph_xferq.push_back(xs);
    return xs;
}

/* Who must not sleep has the lock already. */
scsipi_xfer *scsipi_get_xs(scsipi_periph *periph, unsigned control) UNCHECKED_LOCKS
{
    KASSERT(!cold);
    if ((control & (XS_CTL_URGENT | XS_CTL_ASYNC)) == (XS_CTL_URGENT | XS_CTL_ASYNC)) {
        scsipi_printaddr(periph);
        printf("URGENT and ASYNC\n");
        panic("scsipi_get_xs");
    }
    if (control & XS_CTL_NOSLEEP)
        return get_locked(periph, control);
    mutex_guard guard(*chan_mtx(periph->periph_channel));
    return get_locked(periph, control);
}

// Call it with the channel lock held, since the device's list, counts and flags change. The
// transfer is gone afterwards.
void scsipi_put_xs(scsipi_xfer *xs)
{
    scsipi_periph *periph = xs->xs_periph;
    // Kept aside because unreserve() needs it after the transfer has gone back to the pool.
    const unsigned control = xs->xs_control;

    periph->periph_xferq.remove(xs);
    callout_destroy(&xs->xs_callout);
    pool_put(&scsipi_xfer_pool, xs);

    // The command being recovered still holds its opening, so the count can't be zero during a
    // recovery. The test must precede unreserve(), which changes both sides of it.
    if ((periph->periph_flags & PERIPH_RECOVERY_ACTIVE) && periph->periph_active == 0) {
        scsipi_printaddr(periph);
        printf("recovery without a command to recovery for\n");
        panic("scsipi_put_xs");
    }
    unreserve(periph, control);
    if (periph->periph_active == 0 && (periph->periph_flags & PERIPH_WAITDRAIN)) {
        periph->periph_flags &= ~PERIPH_WAITDRAIN;
        cv_broadcast(&periph->periph_cv);
    }
    // With no thread waiting, the driver's own queue may use the opening. Otherwise the threads
    // are woken, and after a thread's command PERIPH_QUEUE_NEXT makes take_turns() start the queue
    // first.
    if (periph->periph_waiting == 0) {
        start_queued(periph);
        return;
    }
    if (!(control & XS_CTL_ASYNC))
        periph->periph_flags |= PERIPH_QUEUE_NEXT;
    cv_broadcast(&periph->periph_cv);
}

/* Behind those of the same device that have failed as often, ahead of its newer ones. */
static void requeue_xfer(scsipi_channel *chan, scsipi_xfer *xs) REQUIRES(scsi_lock)
{
    for (scsipi_xfer &other : chan->chan_queue) {
        if (other.xs_periph == xs->xs_periph && other.xs_requeuecnt < xs->xs_requeuecnt) {
            chan->chan_queue.insert_after(&other, xs);
            return;
        }
    }
    chan->chan_queue.push_back(xs);
}

int scsipi_enqueue(scsipi_xfer *xs)
{
    scsipi_channel *chan = channel_of(xs);

    // A polled command has to run at once, and entries already queued could go before it, so it is
    // refused unless the queue is empty.
    if ((xs->xs_control & XS_CTL_POLL) && !chan->chan_queue.empty()) {
        xs->error = XS_DRIVER_STUFFUP;
        return EAGAIN;
    }
    if (xs->xs_control & XS_CTL_URGENT)
        chan->chan_queue.push_front(xs);
    else if (xs->xs_requeuecnt != 0)
        requeue_xfer(chan, xs);
    else
        chan->chan_queue.push_back(xs);
    // The freeze is lifted only after the insertion; the device's other commands can't be started
    // before this one has its place.
    if (xs->xs_control & XS_CTL_THAW_PERIPH)
        scsipi_periph_thaw_locked(xs->xs_periph, 1);
    return 0;
}

static bool can_run(const scsipi_xfer &xs) REQUIRES(scsi_lock)
{
    const scsipi_periph *periph = xs.xs_periph;
    // These three stop urgent commands too. With 2 openings and periph_sent at 2, nothing goes out
    // until the count falls.
    if (periph->periph_sent >= periph->periph_openings || periph->periph_qfreeze != 0 ||
        (periph->periph_flags & PERIPH_UNTAG))
        return false;
    return (xs.xs_control & XS_CTL_URGENT) ||
           !(periph->periph_flags & (PERIPH_RECOVERING | PERIPH_SENSE));
}

// Keeps to the queue's order but passes over devices that can't take a command now, so a busy one
// does not block its neighbours.
static scsipi_xfer *find_runnable(const scsipi_channel *chan) REQUIRES(scsi_lock)
{
    for (scsipi_xfer &xs : chan->chan_queue)
        if (can_run(xs))
            return &xs;
    return nullptr;
}

static bool take_slot(scsipi_channel *chan) REQUIRES(scsi_lock)
{
    // A reference, because the decrement has to reach the shared count.
    int &openings = openings_of(chan);
    if (openings <= 0)
        return false;
    openings--;
    return true;
}

/* False: there is none now, and the queue will be run again when there may be. */
static bool find_slot(scsipi_channel *chan) LETS_GO(scsi_lock)
{
    if (take_slot(chan))
        return true;
    if (!(chan->chan_flags & SCSIPI_CHAN_CANGROW))
        return false;
    // An active channel thread is left to do the growing. The freeze stops the queue meanwhile,
    // and SCSIPI_CHANT_GROWRES keeps it from being counted twice for one request.
    if (chan->chan_flags & SCSIPI_CHAN_TACTIVE) {
        if (!(chan->chan_tflags & SCSIPI_CHANT_GROWRES)) {
            chan->chan_qfreeze++;
            chan->chan_tflags |= SCSIPI_CHANT_GROWRES;
            cv_broadcast(&chan->chan_cv_comp);
        }
        return false;
    }
    mutex_exit(chan_mtx(chan));
    scsipi_adapter_request(chan, ADAPTER_REQ_GROW_RESOURCES, nullptr);
    mutex_enter(chan_mtx(chan));
    return take_slot(chan);
}

static void take_tag(scsipi_xfer *xs) REQUIRES(scsi_lock)
{
    scsipi_periph *periph = xs->xs_periph;
    if (!(xs->xs_control & XS_CTL_TAGMASK)) {
        // An untagged command has its device to itself: can_run() refuses others while this flag
        // stands.
        periph->periph_flags |= PERIPH_UNTAG;
        return;
    }
    // A set bit is a free tag. If the first word is 0 and the second is 0x8, word is 1 and bit is
    // 3, so the tag is 1 * 32 + 3 = 35, and clearing the bit marks it as taken.
    for (int word = 0; std::uint32_t &tags : periph->periph_freetags) {
        if (tags != 0) {
            const int bit = std::countr_zero(tags);
            tags &= ~(1u << bit);
            xs->xs_tag_id = std::uint8_t(word * 32 + bit);
            if (xs->xs_tag_id >= periph->periph_openings) {
                scsipi_printaddr(periph);
                printf("WARNING: tag %d greater than available openings %d\n", xs->xs_tag_id,
                       periph->periph_openings);
            }
            return;
        }
        word++;
    }
    scsipi_printaddr(periph);
    printf("no free tags\n");
    panic("scsipi_get_tag");
}

// Call it without the channel lock, which it takes itself. Each round searches from the head
// again, as the queue may change while the adapter is called.
void scsipi_run_queue(scsipi_channel *chan)
{
    const mutex_guard guard(*chan_mtx(chan));

    while (chan->chan_qfreeze == 0) {
        scsipi_xfer *xs = find_runnable(chan);
        if (!xs)
            return;
        const bool polls = xs->xs_control & XS_CTL_POLL;
        if (!find_slot(chan)) {
            if (polls) {
                scsipi_printaddr(xs->xs_periph);
                printf("polling command but no adapter resources");
            }
            return;
        }
        // All of this happens before the lock is let go, so the command can't be picked twice and
        // can_run() already counts it. After the request it may be finished and given back, so it
        // is not touched again.
        chan->chan_queue.remove(xs);
        take_tag(xs);
        xs->xs_periph->periph_sent++;
        mutex_exit(chan_mtx(chan));
        scsipi_adapter_request(chan, ADAPTER_REQ_RUN_XFER, xs);
        mutex_enter(chan_mtx(chan));
    }
}

/* Some devices say themselves how long a command may take. */
static void stretch_timeout(scsipi_xfer *xs)
{
    const scsipi_opcodes *opcodes = xs->xs_periph->periph_opcs;
    if (xs->timeout <= 0 || !opcodes)
        return;
    // Seconds become milliseconds, in 64 bits against overflow. A figure of 120 gives 120000 and
    // replaces a timeout of 60000; 100000 gives 100000000, above LONGEST_TIMEOUT's 86400000, and
    // is ignored.
    const std::uint64_t wanted = opcodes->opcode_info[xs->cmd[0]].ti_timeout * std::uint64_t{1000};
    if (wanted > std::uint64_t(xs->timeout) && wanted < LONGEST_TIMEOUT)
        xs->timeout = int(wanted);
}

static void choose_tag(scsipi_xfer *xs) REQUIRES(scsi_lock)
{
    const scsipi_periph *periph = xs->xs_periph;
    // Tags need a device whose mode is known and has tagged queueing on. Sense requests go
    // untagged even there.
    if (!(periph->periph_flags & PERIPH_MODE_VALID) || !(periph->periph_mode & PERIPH_CAP_TQING) ||
        (xs->xs_control & XS_CTL_REQSENSE)) {
        xs->xs_control &= ~XS_CTL_TAGMASK;
        xs->xs_tag_type = 0;
        return;
    }
    if (!(xs->xs_control & XS_CTL_TAGMASK))
        xs->xs_control |= xs->xs_control & XS_CTL_URGENT ? XS_CTL_HEAD_TAG : XS_CTL_SIMPLE_TAG;
    // Two tag bits at once match no case and end in the panic.
    switch (xs->xs_control & XS_CTL_TAGMASK) {
    case XS_CTL_ORDERED_TAG:
        xs->xs_tag_type = MSG_ORDERED_Q_TAG;
        break;
    case XS_CTL_SIMPLE_TAG:
        xs->xs_tag_type = MSG_SIMPLE_Q_TAG;
        break;
    case XS_CTL_HEAD_TAG:
        xs->xs_tag_type = MSG_HEAD_OF_Q_TAG;
        break;
    default:
        scsipi_printaddr(xs->xs_periph);
        printf("invalid tag mask 0x%08x\n", xs->xs_control & XS_CTL_TAGMASK);
        panic("scsipi_execute_xs");
    }
}

static void run_queue_unlocked(scsipi_channel *chan) LETS_GO(scsi_lock)
{
    // scsipi_run_queue() takes this lock itself, so keeping it across the call would deadlock.
    mutex_exit(chan_mtx(chan));
    scsipi_run_queue(chan);
    mutex_enter(chan_mtx(chan));
}

static int refuse_command(scsipi_xfer *xs, int error) LETS_GO(scsi_lock)
{
    scsipi_channel *chan = channel_of(xs);
    scsipi_printaddr(xs->xs_periph);
    // scsipi_enqueue() fails for polled commands only, so any other failure means a broken rule.
    if (!(xs->xs_control & XS_CTL_POLL)) {
        printf("not polling, but enqueue failed with %d\n", error);
        panic("scsipi_execute_xs");
    }
    printf("should have flushed queue?\n");
    scsipi_put_xs(xs);
    run_queue_unlocked(chan);
    return error;
}

static void wait_until_done(scsipi_xfer *xs) LETS_GO(scsi_lock)
{
    scsipi_channel *chan = channel_of(xs);
    while (!(xs->xs_status & XS_STS_DONE)) {
        if (xs->xs_control & XS_CTL_POLL) {
            scsipi_printaddr(xs->xs_periph);
            printf("polling command not done\n");
            panic("scsipi_execute_xs");
        }
        cv_wait(&chan->chan_cv_xs, chan_mtx(chan));
    }
}

// Call it with the channel lock held; it is held again on return. The transfer is used up,
// whatever the result, and the caller must not look at it again.
int scsipi_execute_xs(scsipi_xfer *xs)
{
    scsipi_channel *chan = channel_of(xs);
    const bool was_async = xs->xs_control & XS_CTL_ASYNC;

    KASSERT(!cold);
    stretch_timeout(xs);
    chan->chan_bustype->bustype_cmd(xs);
    xs->xs_status = xs->xs_status & ~XS_STS_DONE;
    xs->error = XS_NOERROR;
    xs->resid = xs->datalen;
    xs->status = SCSI_OK;
    choose_tag(xs);

    if (chan->chan_adapter->adapt_flags & SCSIPI_ADAPT_POLL_ONLY)
        xs->xs_control |= XS_CTL_POLL;
    // Asynchronous work needs the channel's thread. Without it, or when polling, the caller waits
    // here instead, and was_async remembers what was asked for.
    if (!chan->chan_thread || (xs->xs_control & XS_CTL_POLL))
        xs->xs_control &= ~XS_CTL_ASYNC;
    const bool async = xs->xs_control & XS_CTL_ASYNC;
    if (async && !xs->bp)
        panic("scsipi_execute_xs: XS_CTL_ASYNC but no buf");

    if (int error = scsipi_enqueue(xs))
        return refuse_command(xs, error);
    run_queue_unlocked(chan);
    if (async)
        return 0; /* it may be gone already */

    int error;
    for (;;) {
        wait_until_done(xs);
        // Completion runs without the lock. On ERESTART the queue is run and the wait begins anew,
        // while the transfer keeps its opening.
        mutex_exit(chan_mtx(chan));
        error = scsipi_complete(xs);
        if (error != ERESTART)
            break;
        scsipi_run_queue(chan);
        mutex_enter(chan_mtx(chan));
    }
    /* Whoever wanted it asynchronous was told by the driver's done routine. */
    if (was_async)
        error = 0;
    mutex_enter(chan_mtx(chan));
    scsipi_put_xs(xs);
    run_queue_unlocked(chan);
    return error;
}

int scsipi_command(scsipi_periph *periph, void *cmd, int cmdlen, std::uint8_t *data, int datalen,
                   int retries, int timeout, buf *bp, unsigned control)
{
    // Without XS_CTL_NOSLEEP the lock is taken inside and the call may wait, so the caller must
    // not hold it.
    scsipi_xfer *xs = scsipi_get_xs(periph, control & ~XS_CTL_NOSLEEP);
    if (!xs)
        return ENOMEM;
    // The command is copied and its caller's buffer may go; `data` is only pointed to and has to
    // last until the transfer is done.
    KASSERT(cmdlen <= int{sizeof(xs->cmdstore)});
    memcpy(xs->cmdstore, cmd, std::size_t(cmdlen));
    xs->cmd = xs->cmdstore;
    xs->cmdlen = cmdlen;
    xs->data = data;
    xs->datalen = datalen;
    xs->xs_retries = retries;
    xs->timeout = timeout;
    xs->bp = bp;
    mutex_guard guard(*chan_mtx(periph->periph_channel));
    return scsipi_execute_xs(xs);
}
