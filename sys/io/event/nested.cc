/*
 * Queues that watch queues.
 *
 * An event passes upwards with the locks of all queues on its way held, so there must be no ring,
 * and not too many levels. Each queue knows how many levels it has below it, or had once. Queues
 * that watch each other are of one descriptor table, whose lock is held here.
 *
 * Each note that an event puts on a queue asks all notes about that queue. So there are few of
 * these, and not many about all queues together, whatever one user builds of them.
 */
#include "abi/errno.h"
#include "io/event/queue.h"
#include "kern/auth/cred.h"
#include "kern/process/identity/uidinfo.h"
#include "kern/thread/lwp.h"

static constexpr unsigned MAX_DEPTH = 4, MOST_WATCHERS = 16, MOST_NESTED = 1024;

/* Notes about queues. The `kn_hook` of each is the user whose place it has. */
static constinit volatile unsigned nested_notes = 0;

static kqueue *watched_queue(const knote *kn)
{
    return static_cast<kqueue *>(kn->kn_fp->f_data);
}

/* May it, and those above it, have so many levels below, with another queue there? */
static bool may_be_deeper(const kqueue *kq, unsigned depth, const kqueue *below)
{
    if (kq == below)
        return false;
    if (kq->kq_depth >= depth)
        return true; /* and so have those above it, and `below` is none of them */
    if (depth > MAX_DEPTH)
        return false;
    for (const knote &kn : kq->kq_sel.sel_klist)
        if (!may_be_deeper(kn.kn_kq, depth + 1, below))
            return false;
    return true;
}

static void make_deeper(kqueue *kq, unsigned depth)
{
    if (kq->kq_depth >= depth)
        return;
    kq->kq_depth = depth;
    for (const knote &kn : kq->kq_sel.sel_klist)
        make_deeper(kn.kn_kq, depth + 1);
}

static void give_place(knote *kn)
{
    uid_give_place(static_cast<uidinfo *>(kn->kn_hook), &uidinfo::ui_nestedcnt, &nested_notes);
}

static void filt_kqdetach(knote *kn)
{
    kqueue *kq = watched_queue(kn);
    const mutex_spin_guard guard(kq->kq_lock);

    selremove_knote(&kq->kq_sel, kn);
    give_place(kn);
}

static int filt_kqueue(knote *kn, long hint)
{
    kqueue *kq = watched_queue(kn);
    const filter_guard guard(kq->kq_lock, hint);

    kn->kn_kevent.data = kq->kq_count & KQ_COUNT;
    return kn->kn_kevent.data != 0;
}

static constexpr filterops kqread_filtops = {
    .f_flags = FILTEROP_ISFD | FILTEROP_MPSAFE,
    .f_detach = filt_kqdetach,
    .f_event = filt_kqueue,
};

int kqueue_kqfilter(file *fp, knote *kn)
{
    auto kq = static_cast<kqueue *>(fp->f_data);
    kqueue *watcher = kn->kn_kq;

    KASSERT(mutex_owned(&watcher->kq_fdp->fd_lock));
    if (kn->kn_kevent.filter != EVFILT_READ || !may_be_deeper(watcher, kq->kq_depth + 1, kq))
        return EINVAL;
    kn->kn_hook =
        uid_take_place(curlwp->l_cred, &uidinfo::ui_nestedcnt, &nested_notes, MOST_NESTED);
    if (!kn->kn_hook)
        return ENOMEM;
    kn->kn_fop = &kqread_filtops;
    mutex_spin_enter(&kq->kq_lock);
    const int error = selrecord_knote(&kq->kq_sel, kn, MOST_WATCHERS);
    mutex_spin_exit(&kq->kq_lock);
    if (error)
        give_place(kn);
    else
        make_deeper(watcher, kq->kq_depth + 1);
    return error;
}
