/*
 * Starts the writing of what the mounts still hold in memory, and waits for it to end. do_sys_sync
 * goes over the mounts twice, the local ones before the others, and asks each for a sync that does
 * not wait. vfs_syncwait then polls how many vnodes have output under way.
 */
#include "vfs/vnode/sync.h"

#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "kern/sched/switch.h"
#include "kern/thread/head.h"
#include "kern/time/clock/ticks.h"
#include "lib/libkern/minmax.h"
#include "vfs/calls/syscalls.h"
#include "vfs/mount/walk.h"
#include "vfs/vnode/syncer.h"

static void sync_busy(mount *mp, lwp *l)
{
    mutex_guard guard(*mp->mnt_updating);
    if (mp->mnt_flag & MNT_RDONLY)
        return;
    const std::uint32_t async = mp->mnt_flag & MNT_ASYNC;
    mp->mnt_flag &= ~MNT_ASYNC;
    VFS_SYNC(mp, MNT_NOWAIT, cred_of(l));
    // Only a bit that was set before comes back, so no mount becomes asynchronous here.
    mp->mnt_flag |= async;
}

static void sync_those(lwp *l, bool local)
{
    mount_walk walk;
    while (mount *mp = walk.step()) {
        const bool wanted = bool(mp->mnt_flag & MNT_LOCAL) == local;
        if (wanted && local)
            vfs_write_files(mp);
        if (wanted && vfs_busy(mp) == 0) {
            sync_busy(mp, l);
            vfs_unbusy(mp);
        }
        // The reference from step() is given up for mounts that were passed over or not made busy,
        // too.
        vfs_rele(mp);
    }
}

/* The root comes first. A silent server keeps nothing from the disks, nor from other servers. */
void do_sys_sync(lwp *l)
{
    vfs_syncer_hurry();
    sync_those(l, true);
    sync_those(l, false);
}

int sys_sync(lwp *l, const void *, register_t *)
{
    do_sys_sync(l);
    return 0;
}

/* Counts, and chooses none. */
static bool sync_vnode_filter(void *busy, vnode *vp)
{
    *static_cast<int *>(busy) += vp->v_numoutput > 0;
    return false;
}

static int count_busy()
{
    int busy = 0;
    mount_walk mounts;
    while (mount *mp = mounts.next()) {
        vnode_walk vnodes(mp);
        [[maybe_unused]] vnode *vp = vnodes.next(sync_vnode_filter, &busy);
        KASSERT_TEXT(!vp, "vp == NULL");
    }
    return busy;
}

int vfs_syncwait()
{
    int before = 0;
    // Twenty rounds without progress in all end the wait; progress does not set the count back.
    // The first round counts as one, since `before` has just been set to `busy`.
    for (int stuck = 0; stuck < 20;) {
        const int busy = count_busy();
        if (busy == 0)
            return 0;
        if (before == 0)
            before = busy;
        printf("%d ", busy);
        // The pause grows with the failures: with hz at 100 it is 1, 4, 8 ticks and so on, where
        // max() turns the first 0 into 1.
        kpause("syncwait", false, max(1, hz / 25 * stuck), nullptr);
        if (busy >= before)
            stuck++;
        else
            before = busy;
    }
    return before;
}
