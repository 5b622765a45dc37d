/*
 * Queues that watch queues.
 *
 * An event passes upwards with the locks of all queues on its way held, so there must be no ring,
 * and not too many levels. Each queue knows how many levels it has below it, or had once. Queues
 * that watch each other are of one descriptor table, whose lock is held here.
 *
 * Each note that an event puts on a queue asks all notes about that queue, so there are few of
 * these.
 */
#include "abi/errno.h"
#include "io/event/queue.h"

static constexpr unsigned MAX_DEPTH = 4, MOST_WATCHERS = 16;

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

static void filt_kqdetach(knote *kn)
{
    kqueue *kq = watched_queue(kn);
    const mutex_spin_guard guard(kq->kq_lock);

    selremove_knote(&kq->kq_sel, kn);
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
    kn->kn_fop = &kqread_filtops;
    mutex_spin_enter(&kq->kq_lock);
    const int error = klist_insert(&kq->kq_sel.sel_klist, kn, MOST_WATCHERS);
    mutex_spin_exit(&kq->kq_lock);
    if (error == 0)
        make_deeper(watcher, kq->kq_depth + 1);
    return error;
}
