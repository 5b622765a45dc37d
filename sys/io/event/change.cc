/* Changes that a program makes to the notes of a queue. */
#include "abi/errno.h"
#include "io/event/queue.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/cred.h"
#include "kern/thread/lwp.h"
#include "machine/atomic.h"
#include "uvm/uvm.h"
#include <climits>
#include <utility>

// A note is known by its queue, ident and filter together. The list may hold notes of other
// queues, so all three are compared.
static knote *find_note(const note_list &notes, const kqueue *kq, const struct kevent *kev)
{
    for (knote &kn : notes)
        if (kn.kn_kq == kq && kn.kn_kevent.ident == kev->ident &&
            kn.kn_kevent.filter == kev->filter)
            return &kn;
    return nullptr;
}

/* The note keeps the descriptor's file, if that is what it watches. */
static void enter_note(note_record *kn, filedesc *fdp, fd_guard &fp) REQUIRES(fdp->fd_lock)
{
    if (!is_on_descriptor(kn)) {
        note_enter_hash(kn, fdp);
        return;
    }
    const int fd = kn->kn_kevent.ident;
    // The note takes over the reference that `change_note` got, and so the file outlasts that
    // call.
    kn->kn_fp = fp.keep();
    notes_on(fdp->fd_dt->dt_ff[fd]).push_front(kn);
    fdp->fd_notes++;
    // Tracks the highest descriptor that has notes; here it can only rise.
    if (fd > fdp->fd_lastkqfile)
        fdp->fd_lastkqfile = fd;
}

static int add_note(kqueue *kq, struct kevent *kev, kfilter *filter, note_record *kn, fd_guard &fp)
    LETS_GO(kq->kq_fdp->fd_lock)
{
    kn->kn_kq = kq;
    kn->kn_user = kauth_cred_geteuid(curlwp->l_cred);
    kn->kn_kfilter = filter;
    kn->kn_fop = filter->filtops;
    // What the program asks for is kept apart, and the event starts with zeros in both fields,
    // since filters report there: a timerfd puts its count in `data`.
    kn->kn_sfflags = std::exchange(kev->fflags, 0);
    kn->kn_sdata = std::exchange(kev->data, 0);
    kn->kn_kevent = *kev;
    atomic_inc_uint(&filter->refcnt);
    // The note is in its list before the filter attaches, so a failure has to take it out again.
    enter_note(kn, kq->kq_fdp, fp);

    mutex_enter(&kn->ki_foplock);
    const int error = filter_attach(kn);
    mutex_exit(&kn->ki_foplock);
    if (error) {
        mutex_spin_enter(&kq->kq_lock);
        note_will_end(kn);
        mutex_spin_exit(&kq->kq_lock);
        // Comes back without `fd_lock`. It is taken again, so that the caller holds it whether or
        // not this went well.
        note_end(kn, kq->kq_fdp, false);
        mutex_enter(&kq->kq_fdp->fd_lock);
    }
    return error;
}

static int modify_note(kqueue *kq, knote *kn, struct kevent *kev)
{
    // The filter's lock comes before the queue's, here as in `look_at_note`; the other order could
    // deadlock.
    const mutex_guard filter_guard(record_of(kn)->ki_foplock);
    const mutex_spin_guard guard(kq->kq_lock);

    kn->kn_kevent.udata = kev->udata;
    // Timers and user events judge the change themselves; the others just get new wishes.
    if (!is_on_descriptor(kn) && kn->kn_fop->f_touch)
        return kn->kn_fop->f_touch(kn, kev, EVENT_REGISTER);
    kn->kn_sfflags = kev->fflags;
    kn->kn_sdata = kev->data;
    return 0;
}

/* What it watches may be ready already. */
static void look_at_note(kqueue *kq, knote *kn, std::uint32_t flags)
{
    const mutex_guard filter_guard(record_of(kn)->ki_foplock);
    // The filter is asked before the queue's spin lock is taken, with the note's own lock held.
    const bool ready = filter_event(kn, 0);
    const mutex_spin_guard guard(kq->kq_lock);

    if (ready)
        note_activate(kn);
    if (flags & EV_DISABLE) {
        kn->kn_status |= KN_DISABLED;
        note_dequeue(kn); /* who polls the queue would look for it in vain */
    }
    // A note about to be detached must not come back into the queue.
    if ((flags & EV_ENABLE) && !(kn->kn_status & KN_WILLDETACH)) {
        kn->kn_status &= ~KN_DISABLED;
        // What became ready while the note was disabled is queued now; one already queued must not
        // go in twice.
        if ((kn->kn_status & (KN_ACTIVE | KN_QUEUED)) == KN_ACTIVE)
            note_enqueue(kn);
    }
}

int note_check_share(const filedesc *fdp)
{
    constexpr unsigned SHARE = 8; /* of all memory, for one program */
    // With 1 GiB of memory, the notes of one program may fill 128 MiB.
    return fdp->fd_notes < ptoa(uvmexp.npages) / SHARE / sizeof(note_record) ? 0 : ENOMEM;
}

/* Null in `kn`: there is none. EBADF: the descriptor is being closed. */
static int look_for(const struct kevent *kev, bool on_descriptor, kqueue *kq, knote **kn)
    REQUIRES(kq->kq_fdp->fd_lock)
{
    if (on_descriptor) {
        // The index is good because `change_note` has got the file of this descriptor and still
        // holds it.
        fdfile *ff = kq->kq_fdp->fd_dt->dt_ff[kev->ident];
        if (ff->ff_refcnt & FR_CLOSING)
            return EBADF;
        *kn = find_note(notes_on(ff), kq, kev);
    } else if (kq->kq_fdp->fd_knhash) {
        *kn = find_note(notes_about(kq->kq_fdp, kev->ident), kq, kev);
    }
    return 0;
}

static int may_add(const kqueue *kq, std::uint32_t flags) REQUIRES(kq->kq_fdp->fd_lock)
{
    return flags & EV_ADD ? note_check_share(kq->kq_fdp) : ENOENT;
}

static int change_note(kqueue *kq, struct kevent *kev, kfilter *filter, note_record **fresh)
{
    const bool on_descriptor = filter->filtops->f_flags & FILTEROP_ISFD;
    const std::uint32_t flags = kev->flags;
    // The ident is wider than an int. Without the bound, 2^32 + 3 would be cut to descriptor 3.
    fd_guard fp(kev->ident,
                on_descriptor && kev->ident <= INT_MAX ? fd_getfile(kev->ident) : nullptr);

    if (on_descriptor && !fp)
        return EBADF;
    mutex_enter(&kq->kq_fdp->fd_lock);
    KASSERT((kq->kq_count & KQ_CLOSING) == 0);

    knote *kn = nullptr;
    int error = look_for(kev, on_descriptor, kq, &kn);
    if (kn && (flags & EV_DELETE)) {
        // Releases `fd_lock` itself, hence the return without an exit.
        note_delete(kn, kq->kq_fdp);
        return 0;
    }
    if (kn) {
        // Adding what is there already changes it, and the fresh record stays unused.
        error = modify_note(kq, kn, kev);
    } else if (error == 0) {
        error = may_add(kq, flags);
        if (error == 0) {
            // Leaves null behind, so that `kqueue_register` does not free a record now in use.
            note_record *record = std::exchange(*fresh, nullptr);
            kn = record;
            error = add_note(kq, kev, filter, record, fp);
        }
    }
    if (error == 0)
        look_at_note(kq, kn, flags);
    mutex_exit(&kq->kq_fdp->fd_lock);
    return error;
}

/* Timers and the program's own events keep state of their own; no other filter may. */
static int check_filter(const kfilter *filter)
{
    if (!filter || !filter->filtops)
        return EINVAL;
    const filterops *ops = filter->filtops;
    return ops->f_touch && ops != &timer_filtops && ops != &user_filtops ? ENOTSUP : 0;
}

int kqueue_register(kqueue *kq, struct kevent *kev)
{
    // These flags are the system's own, and a program cannot pass them in.
    kev->flags &= ~EV_SYSFLAGS;
    // Allocated ahead of all locks, since this may sleep.
    note_record *fresh = kev->flags & EV_ADD ? note_alloc(KM_SLEEP) : nullptr;

    // Keeps the filter in place until `add_note` has counted its reference.
    rw_enter(&kqueue_filter_lock, RW_READER);
    kfilter *filter = kfilter_byfilter(kev->filter);
    int error = check_filter(filter);
    if (error == 0)
        error = change_note(kq, kev, filter, &fresh);
    rw_exit(&kqueue_filter_lock);
    // Still here when the note existed already or the change was refused early.
    if (fresh)
        note_free(fresh);
    return error;
}
