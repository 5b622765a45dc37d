/* Notes: what objects do with them, and how they end. */
#include "abi/errno.h"
#include "io/event/queue.h"
#include "kern/alloc/kmem.h"
#include "kern/sched/switch.h"
#include "kern/sync/biglock.h"
#include "kern/thread/lwp.h"
#include "lib/container/hash_table.h"
#include "machine/atomic.h"

note_record *note_alloc(unsigned flags)
{
    // Depending on `flags` this may give null, which is passed on to the caller.
    auto record = kmem_new<note_record>(flags);
    if (record)
        mutex_init(&record->ki_foplock, MUTEX_DEFAULT, IPL_NONE);
    return record;
}

void note_free(note_record *record)
{
    mutex_destroy(&record->ki_foplock);
    kmem_delete(record);
}

// Holds the big kernel lock around calls of filters that lack FILTEROP_MPSAFE. The need is
// remembered, not asked again at the end: attaching may replace `kn_fop`, and looking at the new
// filter's flags could then release a lock that was never taken, or keep one.
class filter_biglock
{
public:
    explicit filter_biglock(const filterops *ops) : needed_(!(ops->f_flags & FILTEROP_MPSAFE))
    {
        if (needed_)
            _kernel_lock(1);
    }
    ~filter_biglock()
    {
        if (needed_)
            _kernel_unlock(-1, nullptr);
    }
    filter_biglock(const filter_biglock &) = delete;
    filter_biglock &operator=(const filter_biglock &) = delete;

private:
    bool needed_;
};

int filter_attach(knote *kn)
{
    const filter_biglock guard(kn->kn_fop);
    return kn->kn_fop->f_attach(kn);
}

void filter_detach(knote *kn)
{
    const filter_biglock guard(kn->kn_fop);
    kn->kn_fop->f_detach(kn);
}

int filter_event(knote *kn, long hint)
{
    const filter_biglock guard(kn->kn_fop);
    return kn->kn_fop->f_event(kn, hint);
}

void klist_init(klist *notes)
{
    *notes = {};
}

/* A change of the object asks them all, and nobody else runs meanwhile. */
int klist_insert(klist *notes, knote *kn, unsigned most)
{
    unsigned count = 0;

    // Only notes of the same user count. With `most` 16, as for queues that watch a queue, a
    // user's 17th note gets ENOMEM, however many others have.
    for (const knote &other : *notes)
        count += other.kn_user == kn->kn_user;
    if (count >= most)
        return ENOMEM;
    notes->push_front(kn);
    return 0;
}

bool klist_remove(klist *notes, knote *kn)
{
    notes->remove(kn);
    // True tells the caller that nobody watches the object any more.
    return notes->empty();
}

void klist_fini(klist *notes)
{
    for (knote &kn : *notes) {
        // note_end holds this lock while it detaches, so the filter cannot change in the middle of
        // that. A later detach finds the nop filter and leaves the vanished object alone.
        const mutex_guard guard(record_of(&kn)->ki_foplock);
        kn.kn_fop = is_on_descriptor(&kn) ? &nop_fd_filtops : &nop_filtops;
    }
    *notes = {};
}

void knote_post(klist *notes, long hint)
{
    for (knote &kn : *notes) {
        // The filter is asked before `kq_lock` is taken; only activating the note needs that lock.
        if (filter_event(&kn, hint) == 0)
            continue;
        const mutex_spin_guard guard(kn.kn_kq->kq_lock);
        note_activate(&kn);
    }
}

void knote_set_eof(knote *kn, std::uint32_t flags)
{
    const mutex_spin_guard guard(kn->kn_kq->kq_lock);
    kn->kn_kevent.flags |= EV_EOF | flags;
}

void knote_clear_eof(knote *kn)
{
    const mutex_spin_guard guard(kn->kn_kq->kq_lock);
    kn->kn_kevent.flags &= ~EV_EOF;
}

/* One thread will do: it wakes the next if something is left. So do queues that watch this one. */
static void wake_scanner(kqueue *kq) REQUIRES(kq->kq_lock)
{
    kq->kq_told = kq->kq_stays = false;
    cv_signal(&kq->kq_cv);
    // `kq_lock` is held here, and filt_kqueue of a watching queue looks at this same queue. The
    // hint lets its filter_guard know that the lock is taken already.
    selnotify(&kq->kq_sel, 0, NOTE_SUBMIT);
}

void note_enqueue(knote *kn)
{
    kqueue *kq = kn->kn_kq;

    KASSERT(mutex_owned(&kq->kq_lock));
    // One more would carry into the bits above the count, where flags such as KQ_CLOSING are.
    KASSERT((kq->kq_count & KQ_COUNT) < KQ_MAXCOUNT);
    kn->kn_status |= KN_ACTIVE | KN_QUEUED;
    kq->kq_head.push_back(kn);
    kq->kq_count++;
    wake_scanner(kq);
}

void note_activate(knote *kn)
{
    KASSERT((kn->kn_status & KN_MARKER) == 0);
    // A note about to end must not get back on the queue.
    if (kn->kn_status & KN_WILLDETACH)
        return;
    if ((kn->kn_status & (KN_QUEUED | KN_DISABLED)) == 0)
        return note_enqueue(kn);
    // A disabled note only remembers that it is active and stays off the queue. One that is queued
    // already gets no second entry, but a scanner is woken again.
    kn->kn_status |= KN_ACTIVE;
    if (kn->kn_status & KN_QUEUED)
        wake_scanner(kn->kn_kq);
}

void note_dequeue(knote *kn)
{
    kqueue *kq = kn->kn_kq;

    // note_end calls this whether the note is queued or not; without the test the count would go
    // wrong.
    if ((kn->kn_status & KN_QUEUED) == 0)
        return;
    kn->kn_status &= ~KN_QUEUED;
    kq->kq_head.remove(kn);
    kq->kq_count--;
}

// The caller holds the queue's lock, as claim_note does. The thread noted here is the one that may
// end the note; others back off.
void note_will_end(knote *kn)
{
    kn->kn_status |= KN_WILLDETACH;
    record_of(kn)->ki_ender = curlwp;
}

void note_enter_hash(knote *kn, filedesc *fdp)
{
    constexpr unsigned KN_HASHSIZE = 64;

    KASSERT(mutex_owned(&fdp->fd_lock));
    // Made when the first note of this kind comes, so most tables can do without.
    if (!fdp->fd_knhash)
        fdp->fd_knhash = hashinit(KN_HASHSIZE, HASH_LIST, true, &fdp->fd_knhashmask);
    notes_about(fdp, kn->kn_kevent.ident).push_front(kn);
    fdp->fd_notes++;
}

// Needs `fd_lock`, and a note marked by note_will_end and out of flux; returns with `fd_lock`
// released and the note freed. `leave_object` is false when there is no object to detach from.
void note_end(knote *kn, filedesc *fdp, bool leave_object)
{
    kqueue *kq = kn->kn_kq;
    note_record *record = record_of(kn);

    KASSERT(mutex_owned(&fdp->fd_lock));
    KASSERT(read_unlocked(kn->kn_status) & KN_WILLDETACH);
    if (leave_object) {
        const mutex_guard guard(record->ki_foplock);
        filter_detach(kn);
    }
    // Off the list while `fd_lock` is still held, so nobody can find the note once the lock is
    // gone.
    note_list::remove(kn);
    fdp->fd_notes--;

    mutex_spin_enter(&kq->kq_lock);
    KASSERT(record->ki_influx == 0);
    KASSERT((kn->kn_status & KN_BUSY) == 0); /* who tells it has `fd_lock` */
    note_dequeue(kn);
    mutex_spin_exit(&kq->kq_lock);
    mutex_exit(&fdp->fd_lock);

    // The descriptor's number is read from the note, so this comes before note_free. The use of
    // the filter is given back late too, as kfilter_unregister may succeed from then on.
    if (is_on_descriptor(kn))
        fd_putfile(kn->kn_kevent.ident);
    atomic_dec_uint(&kn->kn_kfilter->refcnt);
    note_free(record);
}

/* False: another thread ends the note. Nothing of it may be touched once `fd_lock` is released. */
static bool claim_note(knote *kn)
{
    const mutex_spin_guard guard(kn->kn_kq->kq_lock);

    // A mark made by this same thread is no obstacle: it goes on with what it began.
    if ((kn->kn_status & KN_WILLDETACH) && record_of(kn)->ki_ender != curlwp)
        return false;
    note_will_end(kn);
    return true;
}

/* In flux, a note is used by somebody who needs `fd_lock`. It is ours to end, so it stays. */
static void settle_unlocked(knote *kn, filedesc *fdp) LETS_GO(fdp->fd_lock)
{
    // Whoever uses the note may need `fd_lock` to finish, so waiting with it held would never end.
    // `kq_lock` guards the count, and cv_wait releases it while asleep.
    mutex_exit(&fdp->fd_lock);
    mutex_spin_enter(&kn->kn_kq->kq_lock);
    while (record_of(kn)->ki_influx > 0)
        cv_wait(&kn->kn_kq->kq_settled, &kn->kn_kq->kq_lock);
    mutex_spin_exit(&kn->kn_kq->kq_lock);
    mutex_enter(&fdp->fd_lock);
}

// Called with `fd_lock` held and returns without it in either case. True means that the note is
// gone.
bool note_delete(knote *kn, filedesc *fdp)
{
    if (!claim_note(kn)) {
        mutex_exit(&fdp->fd_lock);
        return false;
    }
    if (record_of(kn)->ki_influx > 0)
        settle_unlocked(kn, fdp);
    note_end(kn, fdp, true);
    return true;
}

void note_end_all(note_list *notes, filedesc *fdp, const kqueue *kq)
{
    KASSERT(mutex_owned(&fdp->fd_lock));
    for (knote *kn = notes->first(); kn;) {
        // Without a `kq` the notes of all queues on the list are ended.
        if (kq && kn->kn_kq != kq) {
            kn = note_list::next(kn);
            continue;
        }
        if (note_delete(kn, fdp))
            preempt_point();
        else
            kpause("knote", false, 1, nullptr);
        // Taken again before the list is looked at, and thus held on return, as callers expect.
        mutex_enter(&fdp->fd_lock);
        kn = notes->first(); /* anything may have changed */
    }
}

void knote_fdclose(unsigned fd)
{
    filedesc *fdp = curlwp->l_fd;
    const mutex_guard guard(fdp->fd_lock);

    // A null queue, as the descriptor goes away for every queue that watches it.
    note_end_all(&notes_on(fdp->fd_dt->dt_ff[fd]), fdp, nullptr);
}
