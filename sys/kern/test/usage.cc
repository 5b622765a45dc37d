#include "kern/test/usage.h"
#include "kern/alloc/pool_impl.h"
#include "kern/alloc/vmem_impl.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "kern/process/proc.h"
#include "kern/sched/switch.h"
#include "kern/thread/kthread.h"
#include "kern/time/clock/ticks.h"
#include "uvm/page/page.h"
#include "uvm/pmap/impl.h"
#include "vfs/buffer/buf_impl.h"
#include "vfs/mount/fstrans_record.h"
#include "vfs/mount/walk.h"
#include "vfs/name/namei.h"
#include "vfs/vnode/vnode_impl.h"
#include <climits>
#include <utility>

/* Blocks that are only kept in case somebody wants them again. */
static void forget_blocks()
{
    mutex_guard guard(bufcache_lock);
    const unsigned lowater = std::exchange(bufmem_lowater, 0);
    buf_drain(INT_MAX);
    bufmem_lowater = lowater;
}

/* Files and names that nobody uses: those that are left are held by somebody. */
static void forget_files()
{
    {
        mount_walk mounts;
        while (mount *mp = mounts.next())
            cache_purgevfs(mp);
    }
    const int desired = std::exchange(desiredvnodes, 0);
    vfs_drainvnodes();
    desiredvnodes = desired;
}

/* Threads that were in a file system that is gone: the syncer notices when it comes round. */
static void forget_mounts()
{
    for (int seconds = 0; fstrans_gone_count > 0 && seconds < 3; seconds++)
        kpause("usage", false, hz, nullptr);
}

/* The record of a kernel thread that has ended waits for the next one. */
static void forget_threads()
{
    lwp *next;
    [[maybe_unused]] const int error = kthread_create(
        {.function = [](void *) { kthread_exit(0); }, .flags = KTHREAD_MPSAFE | KTHREAD_MUSTJOIN},
        &next, "usage");
    KASSERT(error == 0);
    kthread_join(next);
}

/*
 * Such a pool has records of others' pages, or of ranges of addresses: how many depends on how the
 * items lie in them.
 */
static bool describes_places(const pool &p)
{
    if (&p == &vmem_btag_pool)
        return true;
    for (const pool &other : pool_head)
        if (other.pr_phpool == &p)
            return true;
    return false;
}

void usage_count::take()
{
    forget_threads();
    forget_files();
    forget_mounts();
    forget_blocks();
    const unsigned inactive_time = std::exchange(pool_inactive_time, 0);
    for (unsigned round = 0; round < 2 * MAXPOOLS; round++)
        pool_drain(nullptr);
    pool_inactive_time = inactive_time;

    pools_ = 0;
    for (const pool &p : pool_head) {
        KASSERT(pools_ < MAXPOOLS);
        if (!describes_places(p))
            out_[pools_++] = {&p, p.pr_nout};
    }
    processes_ = nprocs;
    pages_ = uvm_availmem(false) + pool_totalpages() + pmap_segtab_kept();
}

static bool fits(const char *what, unsigned now, unsigned before, bool may_be_less)
{
    const bool good = now == before || (may_be_less && now < before);

    if (!good)
        printf("%s: %u in use, %u before\n", what, now, before);
    return good;
}

bool usage_count::compare(const usage_count &earlier, bool may_be_less) const
{
    bool good = fits("processes", processes_, earlier.processes_, may_be_less);

    if (!may_be_less || pages_ < earlier.pages_)
        good &= fits("free pages", pages_, earlier.pages_, false);
    for (unsigned i = 0; i < pools_; i++)
        for (unsigned j = 0; j < earlier.pools_; j++)
            if (out_[i].which == earlier.out_[j].which)
                good &= fits(out_[i].which->pr_wchan, out_[i].items, earlier.out_[j].items,
                             may_be_less);
    return good;
}
