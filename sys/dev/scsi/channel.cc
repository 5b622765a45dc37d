/* Channels: the devices on them, and what makes their queues stop and go on. */
#include "abi/errno.h"
#include "dev/scsi/commands.h"
#include "dev/scsi/scsipi_impl.h"
#include "dev/tree/autoconf.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "kern/thread/kthread.h"
#include "machine/atomic.h"

// The completion thread gets the channel as its argument and may run at once, so both lists and
// the device table are set up before it is created. A failed creation panics, so 0 is the only
// result that callers see.
int scsipi_channel_init(scsipi_channel *chan) HAS_IT_ALONE
{
    scsipi_init();
    chan->chan_queue.init();
    chan->chan_complete.init();
    for (auto &bucket : chan->chan_periphtab)
        bucket = {};

    if (kthread_create(
            {.function = scsipi_completion_thread, .argument = chan, .flags = KTHREAD_MPSAFE},
            &chan->chan_thread, "%s", chan->chan_name) != 0) {
        aprint_error_dev(chan->chan_adapter->adapt_dev,
                         "unable to create completion thread for channel %d\n", chan->chan_channel);
        panic("scsipi_channel_init");
    }
    return 0;
}

// Sets the flag, wakes the thread and sleeps until chan_thread is null, which
// scsipi_completion_thread() sets under the same lock before it signals chan_cv_thr. With no
// thread it returns at once.
void scsipi_channel_shutdown(scsipi_channel *chan)
{
    mutex_guard guard(*chan_mtx(chan));
    chan->chan_tflags |= SCSIPI_CHANT_SHUTDOWN;
    cv_broadcast(&chan->chan_cv_comp);
    while (chan->chan_thread)
        cv_wait(&chan->chan_cv_thr, chan_mtx(chan));
}

/* Devices. */

static std::uint32_t hash(std::uint32_t so_far, std::int64_t number)
{
    // Takes in the eight bytes of the number from the top down. The cast to unsigned makes the
    // shift well behaved for negative numbers, and the 32-bit result wraps on overflow.
    for (int shift = 56; shift >= 0; shift -= 8)
        so_far = so_far * 257 + (std::uint64_t(number) >> shift & 0xff);
    return so_far * 257;
}

// The target's hash is the starting value for the LUN, so the order of the two counts. Different
// addresses can still share a bucket, so whoever walks one must compare both numbers.
static auto &periph_bucket(scsipi_channel *chan, int target, int lun) REQUIRES(scsi_lock)
{
    return chan->chan_periphtab[hash(hash(5381, target), lun) % SCSIPI_CHAN_PERIPH_BUCKETS];
}

// Gives null if the allocation fails. The new device belongs to no channel yet;
// scsipi_insert_periph() makes it visible to lookups.
scsipi_periph *scsipi_alloc_periph(unsigned flags) HAS_IT_ALONE
{
    auto *periph = kmem_new<scsipi_periph>(flags);
    if (!periph)
        return nullptr;
    periph->periph_openings = 1;
    // A set bit is a free tag, so all tags start out free; release_slot() sets a bit again when
    // its command ends.
    for (std::uint32_t &tags : periph->periph_freetags)
        tags = 0xffffffff;
    cv_init(&periph->periph_cv, "periph");
    callout_init(&periph->periph_callout, CALLOUT_MPSAFE);
    return periph;
}

// callout_halt() waits for a timed thaw that is already running, and that one takes the channel's
// lock. The caller must therefore not hold this lock, and the memory goes only after callout and
// condition variable are done with.
void scsipi_free_periph(scsipi_periph *periph)
{
    scsipi_free_opcodeinfo(periph);
    callout_halt(&periph->periph_callout, nullptr);
    callout_destroy(&periph->periph_callout);
    cv_destroy(&periph->periph_cv);
    kmem_delete(periph);
}

// Does not look for a device with the same address. A second one would go in front and hide the
// first from lookups, so callers have to look first.
void scsipi_insert_periph(scsipi_channel *chan, scsipi_periph *periph)
{
    mutex_guard guard(*chan_mtx(chan));
    periph_bucket(chan, periph->periph_target, periph->periph_lun).push_front(periph);
}

// Takes no lock, unlike scsipi_insert_periph(). Lookups walk the same lists under the channel's
// lock, so the caller has to hold it here.
void scsipi_remove_periph(scsipi_channel *, scsipi_periph *periph)
{
    list<scsipi_periph, &scsipi_periph::periph_hash>::remove(periph);
}

scsipi_periph *scsipi_lookup_periph_locked(scsipi_channel *chan, int target, int lun)
{
    // Here -1 is simply out of range and finds nothing; only for_each_periph() takes it as a
    // wildcard.
    if (target < 0 || target >= chan->chan_ntargets || lun < 0 || lun >= chan->chan_nluns)
        return nullptr;
    for (scsipi_periph &periph : periph_bucket(chan, target, lun))
        if (periph.periph_target == target && periph.periph_lun == lun)
            return &periph;
    return nullptr;
}

// The lock is gone when the pointer comes back, so something else must keep the device from being
// detached while the caller uses it.
scsipi_periph *scsipi_lookup_periph(scsipi_channel *chan, int target, int lun)
{
    mutex_guard guard(*chan_mtx(chan));
    return scsipi_lookup_periph_locked(chan, target, lun);
}

/* Calls the function for each device in the range. -1 stands for all. */
template <class Function>
static void for_each_periph(scsipi_channel *chan, int target, int lun, Function function)
    REQUIRES(scsi_lock)
{
    // With 8 targets, -1 becomes the range 0 to 7, while target 3 becomes 3 to 3. The adapter's
    // own address, chan_id, is left out either way.
    const int last_target = target == -1 ? chan->chan_ntargets - 1 : target;
    const int last_lun = lun == -1 ? chan->chan_nluns - 1 : lun;
    for (int t = target == -1 ? 0 : target; t <= last_target; t++) {
        if (t == chan->chan_id)
            continue;
        // Every address is looked up afresh and the device is not touched after the call, so the
        // function may give up the lock and even have the device removed.
        for (int l = lun == -1 ? 0 : lun; l <= last_lun; l++)
            if (scsipi_periph *periph = scsipi_lookup_periph_locked(chan, t, l))
                function(periph);
    }
}

// Detaches what the range covers and gives the first error. A valid range without devices is a
// success.
int scsipi_target_detach(scsipi_channel *chan, int target, int lun, int flags)
{
    if (target != -1 && (target < 0 || target >= chan->chan_ntargets || target == chan->chan_id))
        return EINVAL;
    if (lun != -1 && (lun < 0 || lun >= chan->chan_nluns))
        return EINVAL;

    int error = 0;
    mutex_guard guard(*chan_mtx(chan));
    for_each_periph(chan, target, lun, [&](scsipi_periph *periph) LETS_GO(scsi_lock) {
        // The walk cannot be broken off, so after a failure the remaining devices are just passed
        // over.
        if (error != 0)
            return;
        // After a successful config_detach() the device may be freed, so its address is saved for
        // the check below.
        const int t = periph->periph_target, l = periph->periph_lun;
        // Detaching can sleep and runs the driver's own code, so it cannot happen under the
        // channel's lock.
        mutex_exit(chan_mtx(chan));
        error = config_detach(periph->periph_dev, flags);
        mutex_enter(chan_mtx(chan));
        if (error == 0)
            KASSERT(scsipi_lookup_periph_locked(chan, t, l) == NULL);
    });
    return error;
}

static void drain_locked(scsipi_periph *periph) LETS_GO(scsi_lock)
{
    // cv_wait() gives up the lock while it sleeps, so the count is tested again after each wakeup.
    // The flag is also set anew each time, in case the waker has cleared it.
    while (periph->periph_active > 0) {
        periph->periph_flags |= PERIPH_WAITDRAIN;
        cv_wait(&periph->periph_cv, chan_mtx(periph->periph_channel));
    }
}

void scsipi_wait_drain(scsipi_periph *periph)
{
    mutex_guard guard(*chan_mtx(periph->periph_channel));
    drain_locked(periph);
}

// Must be entered with the channel's lock held, since drain_locked() sleeps on it;
// scsipi_wait_drain() is the one that takes the lock itself.
void scsipi_kill_pending(scsipi_periph *periph)
{
    periph->periph_channel->chan_bustype->bustype_kill_pending(periph);
    drain_locked(periph);
}

/* Freezing. Before a channel has attached there is no lock, and nobody else. */

class SCOPED_GUARD channel_guard
{
public:
    // Whether to lock is decided once and kept in lock_. The destructor thus releases just what
    // was taken, even if adapt_running changes in between.
    explicit channel_guard(scsipi_channel *chan) ACQUIRES(scsi_lock)
        : lock_(chan->chan_adapter->adapt_running > 0 ? chan_mtx(chan) : nullptr)
    {
        if (lock_)
            mutex_enter(lock_);
    }
    ~channel_guard() RELEASES()
    {
        if (lock_)
            mutex_exit(lock_);
    }
    // A copy would release the same lock a second time.
    channel_guard(const channel_guard &) = delete;
    channel_guard &operator=(const channel_guard &) = delete;
    explicit operator bool() const { return lock_ != nullptr; }

private:
    kmutex *lock_;
};

// Freezes add up: after two of them the queue stays stopped until both have been thawed.
void scsipi_channel_freeze(scsipi_channel *chan, int count)
{
    channel_guard guard(chan);
    chan->chan_qfreeze += count;
}

void scsipi_channel_thaw(scsipi_channel *chan, int count)
{
    bool run;
    {
        channel_guard guard(chan);
        // Stops at zero: 3 less 1 leaves 2, but 1 less 3 leaves 0. Too many thaws are thus
        // forgiven here, while scsipi_periph_thaw_locked() panics.
        chan->chan_qfreeze = chan->chan_qfreeze > count ? chan->chan_qfreeze - count : 0;
        // Decided under the lock but acted on after it, because scsipi_run_queue() is called
        // without the lock. Before the channel has attached the guard is false, and nothing is
        // started.
        run = guard && chan->chan_qfreeze == 0;
    }
    if (run)
        scsipi_run_queue(chan);
}

// Has the form of a callout's function and takes back one freeze, so whoever arms it has to freeze
// the channel by one.
void scsipi_channel_timed_thaw(void *argument)
{
    scsipi_channel_thaw(static_cast<scsipi_channel *>(argument), 1);
}

void scsipi_periph_freeze_locked(scsipi_periph *periph, int count)
{
    periph->periph_qfreeze += count;
}

// Wakes those who wait for the device once the last freeze is gone, but does not start the
// channel's queue; that is up to the caller. A count below zero means that some thaw had no
// freeze, hence the panic.
void scsipi_periph_thaw_locked(scsipi_periph *periph, int count)
{
    periph->periph_qfreeze -= count;
    if (periph->periph_qfreeze < 0) {
        scsipi_printaddr(periph);
        printf("periph freeze count < 0");
        panic("periph freeze count < 0");
    }
    if (periph->periph_qfreeze == 0 && periph->periph_waiting > 0)
        cv_broadcast(&periph->periph_cv);
}

void scsipi_periph_freeze(scsipi_periph *periph, int count)
{
    mutex_guard guard(*chan_mtx(periph->periph_channel));
    scsipi_periph_freeze_locked(periph, count);
}

void scsipi_periph_thaw(scsipi_periph *periph, int count)
{
    mutex_guard guard(*chan_mtx(periph->periph_channel));
    scsipi_periph_thaw_locked(periph, count);
}

// Takes back the freeze that retry_when_idle() made when it armed the callout.
void scsipi_periph_timed_thaw(void *argument)
{
    auto *periph = static_cast<scsipi_periph *>(argument);
    scsipi_channel *chan = periph->periph_channel;
    {
        mutex_guard guard(*chan_mtx(chan));
        callout_stop(&periph->periph_callout);
        scsipi_periph_thaw_locked(periph, 1);
        // Once the thread serves the channel, running the queue is left to it instead of being
        // done in the callout. It sleeps on chan_cv_comp and finds the flag there.
        if (chan->chan_flags & SCSIPI_CHAN_TACTIVE) {
            chan->chan_tflags |= SCSIPI_CHANT_KICK;
            cv_broadcast(&chan->chan_cv_comp);
            return;
        }
    }
    scsipi_run_queue(chan);
}

/* Events that adapters report. */

static void set_openings(scsipi_channel *chan, const scsipi_max_openings &event) REQUIRES(scsi_lock)
{
    for_each_periph(chan, event.mo_target, event.mo_lun,
                    [&](scsipi_periph *periph) REQUIRES(scsi_lock) {
                        // The number normally only falls: a device at 16 goes to 8 on an event
                        // with 8, but a later 32 changes nothing unless PERIPH_GROW_OPENINGS is
                        // set.
                        if (event.mo_openings < periph->periph_openings ||
                            (periph->periph_flags & PERIPH_GROW_OPENINGS))
                            periph->periph_openings = event.mo_openings;
                    });
}

/* Whoever waits for sense data waits in vain. */
static void bus_was_reset(scsipi_channel *chan) REQUIRES(scsi_lock)
{
    for (scsipi_xfer &xs : chan->chan_queue)
        if (xs.xs_control & XS_CTL_REQSENSE)
            scsipi_end_xs(&xs, XS_RESET);
    for_each_periph(chan, -1, -1, [](scsipi_periph *periph) REQUIRES(scsi_lock) {
        // These commands ended with a check condition, and the reset has wiped out the sense data.
        // With XS_RESET in place of XS_BUSY, scsipi_complete() does not ask for them and
        // error_of() tries the command again.
        if (periph->periph_xscheck)
            periph->periph_xscheck->error = XS_RESET;
    });
}

// What the argument points to depends on the event, and a reset ignores it. Once the adapter runs,
// the lock is taken here, so callers must not hold it; queue_full() gives it up first.
void scsipi_async_event(scsipi_channel *chan, scsipi_async_event_t event, void *argument)
{
    channel_guard guard(chan);
    switch (event) {
    case ASYNC_EVENT_MAX_OPENINGS:
        set_openings(chan, *static_cast<const scsipi_max_openings *>(argument));
        break;
    case ASYNC_EVENT_XFER_MODE:
        if (chan->chan_bustype->bustype_async_event_xfer_mode)
            chan->chan_bustype->bustype_async_event_xfer_mode(chan, argument);
        break;
    case ASYNC_EVENT_RESET:
        bus_was_reset(chan);
        break;
    }
}

int scsipi_thread_call_callback(scsipi_channel *chan, void (*callback)(scsipi_channel *, void *),
                                void *argument)
{
    // There is room for one callback only. EBUSY means that an earlier one has not been started
    // yet, ESRCH that no thread exists to run it.
    mutex_guard guard(*chan_mtx(chan));
    if (!chan->chan_thread)
        return ESRCH;
    if (chan->chan_tflags & SCSIPI_CHANT_CALLBACK)
        return EBUSY;
    // The thread does not take this freeze back after the callback, so the callback's side has to
    // thaw the channel by one.
    chan->chan_qfreeze++;
    chan->chan_callback = callback;
    chan->chan_callback_arg = argument;
    chan->chan_tflags |= SCSIPI_CHANT_CALLBACK;
    cv_broadcast(&chan->chan_cv_comp);
    return 0;
}

/* Adapters negotiate while a command runs, so one is sent if the mode is wanted at once. */
void scsipi_set_xfer_mode(scsipi_channel *chan, int target, int immediate)
{
    // The device with the lowest LUN speaks for the whole target: its capabilities go into the
    // request. Without any device nothing is asked.
    scsipi_periph *first = nullptr;
    for (int lun = 0; lun < chan->chan_nluns && !first; lun++)
        first = scsipi_lookup_periph(chan, target, lun);
    if (!first)
        return;
    scsipi_xfer_mode mode = {target, first->periph_cap, 0, 0};
    scsipi_adapter_request(chan, ADAPTER_REQ_SET_XFER_MODE, &mode);
    if (immediate)
        scsipi_test_unit_ready(first, XS_CTL_DISCOVERY | XS_CTL_IGNORE_NOT_READY |
                                          XS_CTL_IGNORE_MEDIA_CHANGE |
                                          XS_CTL_IGNORE_ILLEGAL_REQUEST);
}

/* Adapters. */

int scsipi_adapter_addref(scsipi_adapter *adapt)
{
    // Only the step from 0 to 1 turns the adapter on. One without the hook is merely counted.
    if (atomic_inc_uint_nv(&adapt->adapt_refcnt) != 1 || !adapt->adapt_enable)
        return 0;
    int error = scsipi_adapter_enable(adapt, 1);
    // The failed reference is taken back, so the caller must not drop it, and the next one tries
    // to enable the adapter again.
    if (error != 0)
        atomic_dec_uint(&adapt->adapt_refcnt);
    return error;
}

void scsipi_adapter_delref(scsipi_adapter *adapt)
{
    // What this holder wrote must be visible before its reference is gone, since another holder
    // may then be the one to turn the adapter off.
    membar_release();
    if (atomic_dec_uint_nv(&adapt->adapt_refcnt) == 0 && adapt->adapt_enable)
        scsipi_adapter_enable(adapt, 0);
}

void scsipi_adapter_minphys(scsipi_channel *chan, buf *bp)
{
    chan->chan_adapter->adapt_minphys(bp);
}

// This hook and adapt_minphys are called unchecked, so every adapter has to set them; adapt_ioctl
// and adapt_enable may be null.
void scsipi_adapter_request(scsipi_channel *chan, scsipi_adapter_req_t request, void *argument)
{
    chan->chan_adapter->adapt_request(chan, request, argument);
}

int scsipi_adapter_ioctl(scsipi_channel *chan, unsigned long command, void *data, int flag, proc *p)
{
    const scsipi_adapter *adapt = chan->chan_adapter;
    return adapt->adapt_ioctl ? adapt->adapt_ioctl(chan, command, data, flag, p) : ENOTTY;
}

// Does not test the hook; scsipi_adapter_addref() and scsipi_adapter_delref() do so before they
// call.
int scsipi_adapter_enable(scsipi_adapter *adapt, int on)
{
    return adapt->adapt_enable(adapt->adapt_dev, on);
}
