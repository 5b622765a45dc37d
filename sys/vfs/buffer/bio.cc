/*
 * The end of transfers. A driver ends one from its interrupt; waking threads and running callbacks
 * wait for the soft interrupt, which takes them in the order in which they ended.
 */
#include "abi/errno.h"
#include "kern/alloc/pool.h"
#include "kern/base/assert.h"
#include "kern/cpu/info.h"
#include "kern/sched/softint.h"
#include "kern/sync/percpu.h"
#include "vfs/buffer/buf_impl.h"
#include "vfs/vnode/vnode.h"
#include <new>

using ended_buffers = tailq<buf, &buf::b_actq>;

// Filled by biodone() and emptied by biointr(), each using the copy of its own CPU. No lock covers
// it: raising the level with splvm() is what keeps a driver's interrupt out.
static constinit percpu *biodone_queues = nullptr;
static constinit void *biodone_sih = nullptr;
static constinit pool_cache_of<buf> *bufio_cache = nullptr;
constinit decltype(biodone_vfs) biodone_vfs = biodone;

void bio_init()
{
    bufio_cache = pool_cache_init<buf>({.name = "biopl", .ipl = IPL_VM});
}

/* The next one that has ended on this CPU, at the drivers' level. */
static buf *next_ended()
{
    const int s = splvm();
    auto *queue = static_cast<ended_buffers *>(percpu_getref(biodone_queues));
    buf *bp = queue->pop_front();
    percpu_putref(biodone_queues);
    splx(s);
    return bp;
}

static void biodone2(buf *bp)
{
    if (bp->b_error && bp->b_oflags & BO_OWED) {
        // keep_changes() needs both locks, bufcache_lock first. The guard ends with this branch,
        // so after it both branches hold b_objlock alone.
        mutex_guard cache_guard(bufcache_lock);
        mutex_enter(bp->b_objlock);
        keep_changes(bp);
    } else {
        mutex_enter(bp->b_objlock);
    }
    if (bp->b_oflags & BO_DONE)
        panic("biodone2 already");
    bp->b_oflags |= BO_DONE;
    bp->b_flags &= ~B_COWDONE;
    bp->b_iopri = BPRIO_TIMELIMITED;
    if (!(bp->b_flags & B_READ))
        vwakeup(bp);

    if (auto *callout = bp->b_iodone) {
        /* The buffer is its from here on. */
        KASSERT(!cv_has_waiters(&bp->b_done));
        // Cleared first, so that the callback can start the buffer again without being called a
        // second time. The lock goes too, and bp is not touched after the call: nestiobuf_iodone()
        // has freed it by then.
        bp->b_iodone = nullptr;
        mutex_exit(bp->b_objlock);
        callout(bp);
    } else if (bp->b_flags & B_ASYNC) {
        KASSERT(!cv_has_waiters(&bp->b_done));
        mutex_exit(bp->b_objlock);
        brelse(bp, 0);
    } else {
        // biowait() tests BO_DONE under this same lock, so a waiter either sees the flag or is
        // already asleep when the broadcast comes.
        cv_broadcast(&bp->b_done);
        mutex_exit(bp->b_objlock);
    }
}

static void biointr(void *)
{
    while (buf *bp = next_ended())
        biodone2(bp);
}

void bufinit2()
{
    biodone_queues = percpu_create(
        sizeof(ended_buffers),
        [](void *copy, void *, cpu_info *) { static_cast<ended_buffers *>(copy)->init(); }, nullptr,
        nullptr);
    biodone_sih = softint_establish(SOFTINT_BIO | SOFTINT_MPSAFE, biointr, nullptr);
    if (!biodone_sih)
        panic("bufinit2: can't establish soft interrupt");
}

// Outside an interrupt the end is handled at once by biodone2(). In one, the buffer is only
// queued, and biointr() does the same work later on this CPU, since it looks at no other CPU's
// queue.
void biodone(buf *bp)
{
    KASSERT(!(bp->b_oflags & BO_DONE));
    if (!cpu_intr_p()) {
        biodone2(bp);
        return;
    }
    const int s = splvm();
    static_cast<ended_buffers *>(percpu_getref(biodone_queues))->push_back(bp);
    percpu_putref(biodone_queues);
    softint_schedule(biodone_sih);
    splx(s);
}

int biowait(buf *bp)
{
    KASSERT((bp->b_cflags & BC_BUSY) != 0);
    mutex_guard guard(*bp->b_objlock);
    // BO_DELWRI ends the wait too: a write that is put off has no transfer under way that could
    // set BO_DONE.
    while (!(bp->b_oflags & (BO_DONE | BO_DELWRI)))
        cv_wait(&bp->b_done, bp->b_objlock);
    return bp->b_error;
}

void buf_reuse(buf *bp, unsigned direction)
{
    bp->b_flags = (bp->b_flags & ~B_READ) | direction;
    mutex_guard guard(*bp->b_objlock);
    // Left set, the old BO_DONE would let biowait() return before the new transfer has ended, and
    // biodone() would fail its assertion.
    bp->b_oflags &= ~BO_DONE;
}

void buf_init(buf *bp) HAS_IT_ALONE
{
    cv_init(&bp->b_busycv, "biolock");
    cv_init(&bp->b_done, "biowait");
    bp->b_error = 0;
    bp->b_dev = NODEV;
    bp->b_flags = bp->b_cflags = bp->b_oflags = 0;
    bp->b_iodone = nullptr;
    bp->b_objlock = &buffer_lock;
    bp->b_iopri = BPRIO_TIMELIMITED;
    bp->b_vnlink.next = NOLIST;
}

void buf_destroy(buf *bp)
{
    cv_destroy(&bp->b_done);
    cv_destroy(&bp->b_busycv);
}

buf *getiobuf(vnode *vp, bool wait)
{
    void *memory = pool_cache_get(bufio_cache, wait ? PR_WAITOK : PR_NOWAIT);
    if (!memory)
        return nullptr;
    buf *bp = new (memory) buf{};
    buf_init(bp);
    bp->b_vp = vp;
    if (vp)
        bp->b_objlock = vp->v_interlock;
    return bp;
}

void putiobuf(buf *bp)
{
    buf_destroy(bp);
    pool_cache_put(bufio_cache, bp);
}

void nestiobuf_setup(buf *master, buf *piece, int offset, std::size_t size) HAS_IT_ALONE
{
    constexpr unsigned inherited = B_PHYS | B_RAW | B_READ | B_MEDIA_FUA | B_MEDIA_DPO;
    KASSERT_TEXT(std::size_t(master->b_bcount) >= offset + size, "mbp->b_bcount >= offset + size");
    piece->b_vp = master->b_vp;
    piece->b_dev = master->b_dev;
    piece->b_objlock = master->b_objlock;
    piece->b_flags = B_ASYNC | (master->b_flags & inherited);
    piece->b_cflags = BC_BUSY;
    piece->b_iodone = nestiobuf_iodone;
    piece->b_data = static_cast<char *>(master->b_data) + offset;
    // b_bufsize keeps the size asked for, so that nestiobuf_iodone() can tell a short transfer by
    // a smaller b_bcount or by what is left in b_resid.
    piece->b_bcount = piece->b_bufsize = piece->b_resid = int(size);
    piece->b_fsprivate = master;
    piece->b_iopri = master->b_iopri;
    vnode *vp = piece->b_vp;
    if (!(piece->b_flags & B_READ) && vp) {
        mutex_guard guard(*vp->v_interlock);
        vp->v_numoutput++;
    }
}

void nestiobuf_iodone(buf *piece)
{
    auto *master = static_cast<buf *>(piece->b_fsprivate);
    KASSERT_TEXT(piece->b_bcount <= piece->b_bufsize, "bp->b_bcount <= bp->b_bufsize");
    KASSERT_TEXT(master != piece, "mbp != bp");
    int error = piece->b_error;
    if (error == 0 && (piece->b_bcount < piece->b_bufsize || piece->b_resid > 0))
        error = EIO;
    // The whole piece counts as done, even if it failed, or b_resid of the master would never
    // reach 0. It is read before putiobuf() frees the piece.
    const int done = piece->b_bufsize;
    putiobuf(piece);
    nestiobuf_done(master, done, error);
}

void nestiobuf_done(buf *master, int done, int error)
{
    if (done == 0)
        return;
    mutex_enter(master->b_objlock);
    KASSERT_TEXT(master->b_resid >= done, "mbp->b_resid >= donebytes");
    master->b_resid -= done;
    if (error)
        master->b_error = error;
    // Decided under the lock, so that just one piece sees 0. A master of 12288 bytes in three
    // pieces of 4096 goes to 8192, 4096 and 0, and only the last calls biodone(), after unlocking,
    // as biodone2() takes this lock itself.
    const bool last = master->b_resid == 0;
    /* A part that failed makes all of it worthless. */
    if (last && master->b_error)
        master->b_resid = master->b_bcount;
    mutex_exit(master->b_objlock);
    if (last)
        biodone(master);
}
