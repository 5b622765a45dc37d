#include "io/event/scan.h"

#include "abi/errno.h"
#include "kern/signal/in_sleep.h"
#include "kern/time/clock/timespec.h"
#include "kern/time/timer/timeout.h"

static constexpr unsigned LONG_WALK = 64; /* notes with nothing to tell */

/*
 * Another thread has just been told of what is left, and may be about to take it: the others leave
 * it a tick for that.
 */
static int leave_to_others(kqueue *kq) LETS_GO(kq->kq_lock)
{
    const int error = kq->kq_sleepers.sleep(&kq->kq_cv, &kq->kq_lock, 1);
    if (error == EWOULDBLOCK) {
        kq->kq_stays = kq->kq_told;
        return 0;
    }
    if (error)
        cv_signal(&kq->kq_cv);
    return error;
}

/* EWOULDBLOCK: the time is up. */
static int wait_for_events(kqueue *kq, timespec *limit, timespec *start) LETS_GO(kq->kq_lock)
{
    while ((kq->kq_count & KQ_COUNT) == 0) {
        const int ticks = !limit ? 0 : is_zero(*limit) ? -1 : gettimeleft(limit, start);
        if (limit && ticks <= 0)
            return EWOULDBLOCK;

        int error = kq->kq_sleepers.sleep(&kq->kq_cv, &kq->kq_lock, ticks);
        if (error == 0 && kq->kq_told && !kq->kq_stays)
            error = leave_to_others(kq);
        if (error)
            return error;
    }
    return 0;
}

/*
 * One walk over the queue. A marker tells where it ended when the walk began, so that what is put
 * back meanwhile is not told twice. Only one walk at a time goes on: the others wait at its
 * marker.
 */
class event_scan
{
public:
    event_scan(kqueue *kq, event_sink *sink) : kq_(kq), fdp_(kq->kq_fdp), sink_(sink) {}

    int run(timespec *limit, timespec *start);

private:
    int walk() LETS_GO(kq_->kq_lock);
    knote *next_note() LETS_GO(fdp_->fd_lock) LETS_GO(kq_->kq_lock);
    bool take(knote *) LETS_GO(kq_->kq_lock);
    void tell(knote *) LETS_GO(fdp_->fd_lock) LETS_GO(kq_->kq_lock);
    int flush() LETS_GO(fdp_->fd_lock) LETS_GO(kq_->kq_lock);
    bool wants_more() const { return std::size_t(batched_) < sink_->room; }

    void lock() ACQUIRES(fdp_->fd_lock, kq_->kq_lock)
    {
        mutex_enter(&fdp_->fd_lock);
        mutex_spin_enter(&kq_->kq_lock);
    }
    void unlock() RELEASES(fdp_->fd_lock, kq_->kq_lock)
    {
        mutex_exit(&fdp_->fd_lock);
        mutex_spin_exit(&kq_->kq_lock);
    }

    kqueue *kq_;
    filedesc *fdp_;
    event_sink *sink_;
    knote marker_ = {};
    int batched_ = 0;
    struct kevent batch_[KQ_NEVENTS];
};

/* The first note, once nobody else is at it; the marker when that comes first. */
knote *event_scan::next_note()
{
    for (;;) {
        knote *kn = kq_->kq_head.first();
        if (kn == &marker_)
            return kn;
        if ((kn->kn_status & KN_MARKER) || record_of(kn)->ki_influx > 0) {
            mutex_exit(&fdp_->fd_lock);
            cv_wait(&kq_->kq_settled, &kq_->kq_lock);
        } else if (kn->kn_status & KN_WILLDETACH) {
            unlock();
            kpause("kqscan", false, 1, nullptr);
            lock();
            continue;
        } else {
            return kn;
        }
        mutex_spin_exit(&kq_->kq_lock);
        lock();
    }
}

/*
 * Take a note off the queue, where it still counts. False: there is nothing to tell after all, and
 * it does not count any more.
 */
bool event_scan::take(knote *kn)
{
    KASSERT((kn->kn_status & KN_BUSY) == 0);
    kn->kn_status &= ~KN_QUEUED;
    kq_->kq_head.remove(kn);
    if (kn->kn_kevent.flags & EV_ONESHOT && !(kn->kn_status & KN_DISABLED))
        return true;

    bool pending = false;
    if (!(kn->kn_status & KN_DISABLED)) {
        kn->kn_status |= KN_BUSY;
        mutex_spin_exit(&kq_->kq_lock);
        mutex_enter(&record_of(kn)->ki_foplock);
        pending = filter_event(kn, 0);
        mutex_exit(&record_of(kn)->ki_foplock);
        mutex_spin_enter(&kq_->kq_lock);
        kn->kn_status &= ~KN_BUSY;
        if (kn->kn_status & KN_QUEUED)
            pending = false; /* something happened meanwhile: it comes again */
        else if (!pending)
            kn->kn_status &= ~KN_ACTIVE;
    }
    if (!pending)
        kq_->kq_count--;
    return pending;
}

void event_scan::tell(knote *kn)
{
    struct kevent *record = &batch_[batched_++];
    const std::uint32_t flags = kn->kn_kevent.flags;

    if (!is_on_descriptor(kn) && kn->kn_fop->f_touch)
        kn->kn_fop->f_touch(kn, record, EVENT_PROCESS);
    else
        *record = kn->kn_kevent;

    if (flags & EV_ONESHOT) {
        kq_->kq_count--;
        note_will_end(kn);
        mutex_spin_exit(&kq_->kq_lock);
        note_end(kn, fdp_, true);
        lock();
        return;
    }
    if (flags & EV_CLEAR) {
        kn->kn_kevent.data = 0;
        kn->kn_kevent.fflags = 0;
    }
    if (flags & EV_DISPATCH)
        kn->kn_status |= KN_DISABLED;
    if (flags & (EV_CLEAR | EV_DISPATCH)) {
        kn->kn_status &= ~KN_ACTIVE;
        kq_->kq_count--;
        return;
    }
    kn->kn_status |= KN_QUEUED; /* as long as it holds: behind the marker */
    kq_->kq_head.push_back(kn);
}

/* Tell what there is, and let others run. */
int event_scan::flush()
{
    int error = 0;

    unlock();
    if (batched_ > 0)
        error = sink_->put(batch_, batched_);
    batched_ = 0;
    if (killed_at_preempt_point())
        error = EINTR;
    lock();
    return error;
}

int event_scan::walk()
{
    int error = 0;

    marker_.kn_kq = kq_;
    marker_.kn_status = KN_MARKER;
    kq_->kq_head.push_back(&marker_);
    kq_->kq_told = true;
    mutex_spin_exit(&kq_->kq_lock);
    lock();
    for (unsigned seen = 1; error == 0 && wants_more(); seen++) {
        knote *kn = next_note();
        if (kn == &marker_)
            break;
        if (take(kn))
            tell(kn);
        if (batched_ == KQ_NEVENTS || seen % LONG_WALK == 0)
            error = flush();
    }
    if (kq_->kq_head.first() != &marker_)
        kq_->kq_told = false; /* there was no room for some of it */
    kq_->kq_head.remove(&marker_);
    cv_broadcast(&kq_->kq_settled);
    if (kq_->kq_count & KQ_COUNT)
        cv_signal(&kq_->kq_cv);
    if (error == 0 && batched_ > 0)
        error = flush();
    mutex_exit(&fdp_->fd_lock);
    return error;
}

int event_scan::run(timespec *limit, timespec *start)
{
    const mutex_spin_guard guard(kq_->kq_lock);
    int error;

    do {
        error = wait_for_events(kq_, limit, start);
        if (error == 0)
            error = walk();
    } while (error == 0 && sink_->used == 0);
    return error == EWOULDBLOCK ? 0 : error;
}

int kqueue_scan(kqueue *kq, event_sink *sink, timespec *limit, timespec *start)
{
    event_scan scan(kq, sink);
    return scan.run(limit, start);
}
