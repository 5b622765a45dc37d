/*
 * The "nfsio" threads, which carry out the buffers that nobody waits for.
 *
 * A thread is idle, or assigned to a mount but not there yet (`nid_mount`), or serves the mount's
 * queue until it is empty. Whoever queues a buffer brings an idle thread as well, if there is one,
 * and waits while the queue holds two buffers for each of its threads.
 *
 * A server that is silent keeps its threads. So there is one more for each mount but the first, and
 * of the last ones a mount gets only one: none is without a thread, whatever becomes of the others.
 *
 * Lock order: `nfs_iodlist_lock`, the mount's `nm_lock`.
 */
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/thread/kthread.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"
#include "lib/libkern/minmax.h"
#include "nfs/io/buffer.h"
#include "nfs/io/io.h"
#include "nfs/rpc/transport.h"
#include "uvm/uvm.h"
#include <utility>

/* One thread. It is on the list of all until it is told to end. */
struct nfs_iod {
    kcondvar nid_cv;
    list_link<nfs_iod> nid_idle;
    nfsmnt *nid_mount;
    bool nid_exiting;
    list_link<nfs_iod> nid_all;
};

static constexpr int most_threads = 128;

constinit kmutex nfs_iodlist_lock = {};
static constinit list<nfs_iod, &nfs_iod::nid_all> nfs_iodlist_all GUARDED_BY(nfs_iodlist_lock) = {};
static constinit list<nfs_iod, &nfs_iod::nid_idle>
    nfs_iodlist_idle GUARDED_BY(nfs_iodlist_lock) = {};
static constinit int mounts WRITES_GUARDED_BY(nfs_iodlist_lock) = 0;
static constinit int running GUARDED_BY(nfs_iodlist_lock) = 0; /* with those that are to end */
static constinit kcondvar has_ended = {};

constinit int nfs_numasync = 0;
constinit int nfs_niothreads = -1;

static bool has_room(const nfsmnt *nmp) REQUIRES(nmp->nm_lock)
{
    return nmp->nm_bufqlen < 2 * nmp->nm_bufqiods;
}

/* Is one left for each of the other mounts then? */
static bool can_spare_thread() REQUIRES(nfs_iodlist_lock)
{
    int needed = mounts;

    for ([[maybe_unused]] const nfs_iod &iod : nfs_iodlist_idle)
        if (--needed <= 0)
            return true;
    return false;
}

static void assign_idle_thread(nfsmnt *nmp)
{
    mutex_guard list_guard(nfs_iodlist_lock);
    nfs_iod *iod = nfs_iodlist_idle.first();

    if (!iod)
        return;
    mutex_guard guard(nmp->nm_lock);
    if (nmp->nm_bufqiods > 0 && !can_spare_thread())
        return;
    nfs_iodlist_idle.remove(iod);
    KASSERT(!iod->nid_mount);
    iod->nid_mount = nmp;
    cv_signal(&iod->nid_cv);
    nmp->nm_bufqiods++;
    if (has_room(nmp))
        cv_broadcast(&nmp->nm_queuewait);
}

/*
 * For the page daemon, which does not wait: others may need memory to get on. But each buffer of a
 * file for swap has addresses that disks need, too.
 */
static int room_for_pagedaemon(const nfsmnt *nmp) REQUIRES(nmp->nm_lock)
{
    constexpr int most_buffers = 16;
    return nmp->nm_bufqlen < most_buffers ? 0 : ENOMEM;
}

/* EAGAIN: the mount's threads have all left it. EIO: enough of waiting. EINTR. */
static int wait_for_room(nfsmnt *nmp) LETS_GO(nmp->nm_lock)
{
    const bool impatient = nmp->nm_flag & NFSMNT_SOFTMNT || nmp->nm_state & NMS_FORCEGONE;
    bool interruptible = nmp->nm_flag & NFSMNT_INTR;
    int ticks = nmp->nm_state & NMS_FORCEGONE ? hz
                : impatient                   ? nmp->nm_maxtries * nmp->nm_timeout
                                              : 0;

    while (!has_room(nmp)) {
        if (nmp->nm_bufqiods == 0)
            return EAGAIN;
        const int error = interruptible ? cv_timedwait_sig(&nmp->nm_queuewait, &nmp->nm_lock, ticks)
                                        : cv_timedwait(&nmp->nm_queuewait, &nmp->nm_lock, ticks);
        if (error == EWOULDBLOCK && impatient)
            return EIO;
        if (error && nfs_sigintr(nmp, nullptr, curlwp))
            return EINTR;
        if (error) {
            /* A signal that is none of our business. */
            interruptible = false;
            ticks = 2 * hz;
        }
    }
    return 0;
}

int nfs_asyncio(buf *bp)
{
    nfsmnt *nmp = VFSTONFS(bp->b_vp->v_mount);
    int error;

    do {
        if (nfs_numasync == 0)
            return EIO;
        assign_idle_thread(nmp);
        mutex_guard guard(nmp->nm_lock);
        if (nmp->nm_bufqiods == 0)
            return EIO;
        error = curlwp == uvm.pagedaemon_lwp ? room_for_pagedaemon(nmp) : wait_for_room(nmp);
        if (!error) {
            nmp->nm_bufq.push_back(bp);
            nmp->nm_bufqlen++;
        }
    } while (error == EAGAIN);
    return error;
}

/* Null: the thread is to end. */
static nfsmnt *await_mount(nfs_iod *iod)
{
    mutex_guard guard(nfs_iodlist_lock);

    nfs_iodlist_idle.push_front(iod);
    while (!iod->nid_mount && !iod->nid_exiting)
        cv_wait(&iod->nid_cv, &nfs_iodlist_lock);
    if (!iod->nid_mount)
        nfs_iodlist_idle.remove(iod);
    return std::exchange(iod->nid_mount, nullptr);
}

static void serve_nfs_mount(nfsmnt *nmp)
{
    mutex_enter(&nmp->nm_lock);
    while (buf *bp = nmp->nm_bufq.pop_front()) {
        nmp->nm_bufqlen--;
        if (has_room(nmp))
            cv_broadcast(&nmp->nm_queuewait);
        mutex_exit(&nmp->nm_lock);
        nfs_doio(bp);
        mutex_enter(&nmp->nm_lock);
    }
    KASSERT(nmp->nm_bufqiods > 0);
    nmp->nm_bufqiods--;
    mutex_exit(&nmp->nm_lock);
}

static void nfssvc_iod(void *self)
{
    auto iod = static_cast<nfs_iod *>(self);

    while (nfsmnt *nmp = await_mount(iod))
        serve_nfs_mount(nmp);
    cv_destroy(&iod->nid_cv);
    kmem_delete(iod);
    {
        mutex_guard guard(nfs_iodlist_lock);
        running--;
        cv_signal(&has_ended);
    }
    kthread_exit(0);
}

static int start_thread()
{
    auto iod = kmem_new<nfs_iod>();

    cv_init(&iod->nid_cv, "nfsiod");
    const int error = kthread_create(
        {.function = nfssvc_iod, .argument = iod, .flags = KTHREAD_MPSAFE}, nullptr, "nfsio");
    if (error) {
        cv_destroy(&iod->nid_cv);
        kmem_delete(iod);
        return error;
    }
    mutex_guard guard(nfs_iodlist_lock);
    nfs_iodlist_all.push_front(iod);
    nfs_numasync++;
    running++;
    return 0;
}

static void end_thread() REQUIRES(nfs_iodlist_lock)
{
    nfs_iod *iod = nfs_iodlist_all.first();

    nfs_iodlist_all.remove(iod);
    iod->nid_exiting = true;
    cv_signal(&iod->nid_cv);
    nfs_numasync--;
}

static int threads_wanted()
{
    return nfs_niothreads > 0 ? nfs_niothreads + max(mounts - 1, 0) : 0;
}

static int adapt_threads()
{
    while (nfs_numasync < threads_wanted()) {
        if (int error = start_thread()) {
            nfs_niothreads = nfs_numasync;
            return error;
        }
    }
    mutex_guard guard(nfs_iodlist_lock);
    while (nfs_numasync > threads_wanted())
        end_thread();
    return 0;
}

int nfs_set_niothreads(int count)
{
    nfs_niothreads = unsigned(count) > unsigned{most_threads} ? most_threads : count;
    return adapt_threads();
}

int nfs_count_mounts(int change)
{
    {
        mutex_guard guard(nfs_iodlist_lock);
        mounts += change;
    }
    return adapt_threads();
}

int nfs_iodbusy(nfsmnt *nmp)
{
    mutex_guard guard(nmp->nm_lock);
    return nmp->nm_bufqiods;
}

void nfs_iodinit()
{
    mutex_init(&nfs_iodlist_lock, MUTEX_DEFAULT, IPL_NONE);
    cv_init(&has_ended, "nfsiorm");
}

void nfs_iodfini()
{
    nfs_set_niothreads(0);
    {
        mutex_guard guard(nfs_iodlist_lock);
        while (running > 0)
            cv_wait(&has_ended, &nfs_iodlist_lock);
    }
    cv_destroy(&has_ended);
    mutex_destroy(&nfs_iodlist_lock);
}
