/*
 * What event queues can watch of a server's files. The server tells nobody when they change. So, as
 * long as any file is watched, a thread asks for its attributes now and then.
 *
 * That is an errand of the file's mount: a silent server keeps no news of others. `nfskq_lock` is
 * not held while the server is asked: the errand refers to the file's record, and to its vnode,
 * meanwhile.
 */
#include "abi/errno.h"
#include "io/descriptor/event.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/cred.h"
#include "kern/thread/kthread.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"
#include "lib/libkern/list.h"
#include "miscfs/genfs/genfs.h"
#include "nfs/node/attributes.h"
#include "nfs/node/ops.h"
#include <utility>

namespace
{
/* A file that is watched, and how it was the last time. */
struct nfs_kqentry {
    list_link<nfs_kqentry> link;
    vnode *vp;
    errand look;
    bool is_due;   /* the errand, which its server may keep for long */
    unsigned uses; /* notes that watch it, and the errand */
    bool known;    /* the rest is from the server */
    timespec mtime;
    timespec ctime;
    unsigned nlink;
    unsigned resized; /* `n_resized` */
    unsigned grown;   /* `n_grown` */
};
} // namespace

static constinit kmutex nfskq_lock = {};
static constinit kcondvar nfskq_cv = {};
static constinit list<nfs_kqentry, &nfs_kqentry::link> kevlist GUARDED_BY(nfskq_lock);
static constinit lwp *nfskq_thread GUARDED_BY(nfskq_lock) = nullptr;
static constinit bool nfskq_thread_exit GUARDED_BY(nfskq_lock) = false;

static bool is_news(timespec *known, const timespec &now)
{
    return !nfs_same_time(std::exchange(*known, now), now);
}

static bool is_news(unsigned *known, unsigned now)
{
    return std::exchange(*known, now) != now;
}

/* What has happened to the file since the last time, as far as one can see. With its lock. */
static std::uint32_t take_news(nfs_kqentry *entry, const vattr &va)
{
    const nfsnode *np = VTONFS(entry->vp);
    const bool resized = is_news(&entry->resized, np->n_resized);
    std::uint32_t events = 0;

    if (is_news(&entry->mtime, va.va_mtime) || resized)
        events |= NOTE_WRITE;
    if (is_news(&entry->grown, np->n_grown))
        events |= NOTE_EXTEND;
    if (is_news(&entry->ctime, va.va_ctime))
        events |= NOTE_ATTRIB;
    if (is_news(&entry->nlink, va.va_nlink))
        events |= NOTE_LINK;
    return std::exchange(entry->known, true) ? events : 0;
}

/*
 * Who waits for the server here would keep all other files waiting, if the vnode's lock did. As
 * long as the attributes are good, the server is not asked: others may have done so.
 */
static void look_at_watched(nfs_kqentry *entry)
{
    vnode *vp = entry->vp;
    std::uint32_t events = 0;
    vattr va;

    if (vn_lock(vp, LK_SHARED | LK_NOWAIT))
        return;
    if (VOP_GETATTR(vp, &va, curlwp->l_cred) == 0)
        events = take_news(entry, va);
    VOP_UNLOCK(vp);
    if (events)
        vn_knote_post(vp, events);
}

static void release_watched(nfs_kqentry *entry) REQUIRES(nfskq_lock)
{
    if (--entry->uses > 0)
        return;
    kevlist.remove(entry);
    kmem_delete(entry);
}

static void run_look(errand *look)
{
    auto *entry = record_of<nfs_kqentry, &nfs_kqentry::look>(look);
    vnode *vp = entry->vp;

    look_at_watched(entry);
    {
        mutex_guard guard(nfskq_lock);
        entry->is_due = false;
        release_watched(entry);
    }
    vrele(vp);
}

static void look_at_all() REQUIRES(nfskq_lock)
{
    for (nfs_kqentry &entry : kevlist) {
        if (std::exchange(entry.is_due, true))
            continue;
        entry.uses++;
        vref(entry.vp);
        mutex_guard guard(*entry.vp->v_interlock); /* the mount stays meanwhile */
        errand_queue(entry.vp->v_mount, &entry.look, run_look);
    }
}

static void nfs_kqpoll(void *)
{
    mutex_enter(&nfskq_lock);
    while (!nfskq_thread_exit) {
        look_at_all();
        if (kevlist.empty())
            break;
        cv_timedwait(&nfskq_cv, &nfskq_lock, hz * 5 / 2);
    }
    nfskq_thread = nullptr;
    cv_broadcast(&nfskq_cv);
    mutex_exit(&nfskq_lock);
    kthread_exit(0);
}

static nfs_kqentry *find_watched(const vnode *vp) REQUIRES(nfskq_lock)
{
    for (nfs_kqentry &entry : kevlist)
        if (entry.vp == vp)
            return &entry;
    return nullptr;
}

/* `fresh` becomes the file's record, if it has none yet. */
static int watch(nfs_kqentry *fresh, bool *taken)
{
    mutex_guard guard(nfskq_lock);

    if (!nfskq_thread)
        if (int error = kthread_create({.function = nfs_kqpoll, .flags = KTHREAD_MPSAFE},
                                       &nfskq_thread, "nfskqpoll"))
            return error;
    nfs_kqentry *entry = find_watched(fresh->vp);
    *taken = !entry;
    if (!entry) {
        entry = fresh;
        kevlist.push_front(entry);
    }
    entry->uses++;
    cv_broadcast(&nfskq_cv);
    return 0;
}

static void stop_watching(const vnode *vp)
{
    mutex_guard guard(nfskq_lock);
    release_watched(find_watched(vp));
}

static void filt_nfsdetach(knote *kn)
{
    auto vp = static_cast<vnode *>(kn->kn_hook);

    vn_knote_detach(vp, kn);
    stop_watching(vp);
}

static constexpr int FLAGS = FILTEROP_ISFD | FILTEROP_MPSAFE;
static constinit const filterops nfsread_filtops = {
    .f_flags = FLAGS, .f_detach = filt_nfsdetach, .f_event = filt_genfsread};
static constinit const filterops nfsvnode_filtops = {
    .f_flags = FLAGS, .f_detach = filt_nfsdetach, .f_event = filt_genfsvnode};

int nfs_kqfilter(vop_kqfilter_args *ap)
{
    vnode *vp = ap->a_vp;
    knote *kn = ap->a_kn;
    vattr va;

    switch (kn->kn_kevent.filter) {
    case EVFILT_READ:
        kn->kn_fop = &nfsread_filtops;
        break;
    case EVFILT_VNODE:
        kn->kn_fop = &nfsvnode_filtops;
        break;
    default:
        return EINVAL;
    }
    auto *fresh = kmem_new<nfs_kqentry>();
    fresh->vp = vp;
    vn_lock(vp, LK_SHARED | LK_RETRY);
    if (VOP_GETATTR(vp, &va, curlwp->l_cred) == 0)
        take_news(fresh, va);
    VOP_UNLOCK(vp);

    bool taken = false;
    int error = watch(fresh, &taken);
    if (!taken)
        kmem_delete(fresh);
    if (error)
        return error;
    kn->kn_hook = vp;
    error = vn_knote_attach(vp, kn);
    if (error)
        stop_watching(vp);
    return error;
}

void nfs_kqinit()
{
    mutex_init(&nfskq_lock, MUTEX_DEFAULT, IPL_NONE);
    cv_init(&nfskq_cv, "nfskqpw");
}

void nfs_kqfini()
{
    {
        mutex_guard guard(nfskq_lock);
        nfskq_thread_exit = true;
        cv_broadcast(&nfskq_cv);
        while (nfskq_thread)
            cv_wait(&nfskq_cv, &nfskq_lock);
        nfskq_thread_exit = false;
    }
    mutex_destroy(&nfskq_lock);
    cv_destroy(&nfskq_cv);
}
