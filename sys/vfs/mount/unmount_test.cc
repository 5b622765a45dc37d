/*
 * Tests what happens when a file system is unmounted while something else is using it or mounting
 * on it. The tests mount a memfs that no path leads to, and let a kernel thread or an open walk
 * overlap with the unmount. Pauses counted in hz put the steps of the two sides in order.
 */
#include "abi/errno.h"
#include "kern/sched/switch.h"
#include "kern/test/ktest.h"
#include "kern/test/memfs.h"
#include "kern/test/threads.h"
#include "kern/test/wait_watch.h"
#include "kern/thread/kthread.h"
#include "kern/time/clock/ticks.h"
#include "vfs/mount/fstrans.h"
#include "vfs/mount/handle.h"
#include "vfs/mount/mounting.h"
#include "vfs/mount/walk.h"
#include <utility>

/* With a reference. There is no program that could tell the path. */
static mount *mount_anywhere()
{
    mount *mp = vfs_mountalloc(vfs_getopsbyname("memfs"), nullptr);
    VFS_MOUNT(mp, {}, nullptr, nullptr);
    mountlist_append(mp);
    // Unmounting gives up the list's reference. This second one lets a test look at the mount
    // afterwards, and ends with its vfs_rele.
    vfs_ref(mp);
    return mp;
}

static void unmount_covered(void *mp)
{
    KCHECK_EQ(dounmount_unless_covered(static_cast<mount *>(mp), MNT_FORCE, curlwp), EBUSY);
    kthread_exit(0);
}

/* Another file system is mounted on it while its turn to be suspended has not come. */
KTEST(no_file_system_goes_from_below_another)
{
    vnode *root;
    mount *lower = mount_anywhere();
    KREQUIRE(VFS_ROOT(lower, LK_NONE, &root) == 0);

    test_threads threads;
    // MNT_FORCE skips the sync ahead, so the thread goes straight to its own vfs_suspend, and
    // waits there until this suspension ends.
    KREQUIRE(vfs_suspend(rootvnode->v_mount, 0) == 0);
    threads.start(unmount_covered, lower);
    kpause("test", false, hz, nullptr);
    mount *upper = vfs_mountalloc(vfs_getopsbyname("memfs"), root);
    mountlist_append(upper);
    vfs_resume(rootvnode->v_mount);
    threads.join();

    // VFS_MOUNT was not called for the upper one, so it is taken off by hand instead of being
    // unmounted. With it gone, the same call on the lower one succeeds.
    mountlist_remove(upper);
    vfs_rele(upper);
    KCHECK_EQ(dounmount_unless_covered(lower, MNT_FORCE, curlwp), 0);
    vrele(root);
    vfs_rele(lower);
}

/* As when a listing of its vnodes waits for a program. */
KTEST(who_has_let_a_file_system_go_may_find_it_gone)
{
    mount *mp = mount_anywhere();
    vnode *root;
    KREQUIRE(VFS_ROOT(mp, LK_NONE, &root) == 0);
    vrele(root);
    {
        vnode_walk vnodes(mp);
        vnode *vp = vnodes.next();
        KCHECK(vp == root);
        vrele(vp);
        KCHECK_EQ(dounmount(mp, MNT_FORCE, curlwp), 0);
        // The walk is still open here although the unmount has ended it: it must yield null and
        // not go on to vnodes that are gone.
        KCHECK(vfs_busy(mp) == ENOENT && !vnodes.next());
    }
    // The walk was destroyed at the end of the scope. The 1 is the test's own reference, so
    // neither the list nor the walk has kept one.
    KCHECK_EQ(mp->mnt_refcnt, 1);
    vfs_rele(mp);
}

static void find_by_handle(void *mp)
{
    const fhandle fh = {.fh_fsid = static_cast<mount *>(mp)->mnt_stat.f_fsidx, .fh_fid = {}};
    vnode *vp;
    KCHECK_EQ(vfs_fhtovp(&fh, &vp), ESTALE);
    kthread_exit(0);
}

KTEST(a_file_system_stays_while_it_looks_for_a_file)
{
    mount *mp = mount_anywhere();
    vfs_getnewfsid(mp);
    const auto before = memfs_vfsops.vfs_fhtovp;
    // With hz at 100 the search sleeps from about tick 0 to 100, and the unmount starts at 50. The
    // check after the sleep holds only if the unmount waits for the search.
    memfs_vfsops.vfs_fhtovp = [](mount *searched, fid *, int, vnode **) -> int {
        kpause("test", false, hz, nullptr);
        KCHECK(!(searched->mnt_iflag & IMNT_GONE));
        return ESTALE;
    };
    test_threads threads;
    threads.start(find_by_handle, mp);
    kpause("test", false, hz / 2, nullptr);
    KCHECK_EQ(dounmount(mp, 0, curlwp), 0);
    threads.join();
    memfs_vfsops.vfs_fhtovp = before;
    vfs_rele(mp);
}

static void stay_inside(void *mounted)
{
    const auto mp = static_cast<mount *>(mounted);

    fstrans_start(mp);
    kpause("disk", false, 30 * hz, nullptr);
    fstrans_done(mp);
    kthread_exit(0);
}

static int sync_slowly(mount *, int, kauth_cred *)
{
    kpause("disk", false, 5 * hz, nullptr);
    return 0;
}

static void unmount_in_peace(void *mp)
{
    KCHECK_EQ(dounmount(static_cast<mount *>(mp), 0, curlwp), 0);
    kthread_exit(0);
}

KTEST(a_disk_that_takes_long_keeps_no_other_file_system)
{
    mount *mp = mount_anywhere();
    test_threads threads;

    set_longest_wait(0);
    threads.start(stay_inside, mp);
    kpause("test", false, hz, nullptr);
    // The thread is still inside its transaction, so the suspension has to give up.
    KCHECK_EQ(vfs_suspend(mp, 0), EBUSY);
    threads.join();

    const auto usual = std::exchange(mp->mnt_op->vfs_sync, sync_slowly);
    threads.start(unmount_in_peace, mp);
    kpause("test", false, hz, nullptr);
    // The thread is about one second into a sync of five, which it does before it suspends
    // anything. So this suspension must succeed meanwhile.
    const int error = vfs_suspend(rootvnode->v_mount, 1);
    KCHECK_EQ(error, 0);
    if (error == 0)
        vfs_resume(rootvnode->v_mount);
    threads.join();
    // The operations belong to the type and not to this mount, so they are put back, but only when
    // the thread can no longer be in them.
    mp->mnt_op->vfs_sync = usual;
    vfs_rele(mp);
}
