#include "abi/errno.h"
#include "kern/sched/switch.h"
#include "kern/test/ktest.h"
#include "kern/test/memfs.h"
#include "kern/test/threads.h"
#include "kern/thread/kthread.h"
#include "kern/time/clock/ticks.h"
#include "vfs/mount/fstrans.h"
#include "vfs/mount/mounting.h"
#include "vfs/mount/walk.h"

static void unmount_covered(void *mp)
{
    KCHECK_EQ(dounmount_unless_covered(static_cast<mount *>(mp), MNT_FORCE, curlwp), EBUSY);
    kthread_exit(0);
}

/* Another file system is mounted on it while its turn to be suspended has not come. */
KTEST(no_file_system_goes_from_below_another)
{
    vnode *root;
    mount *lower = vfs_mountalloc(vfs_getopsbyname("memfs"), nullptr);
    VFS_MOUNT(lower, {}, nullptr, nullptr); /* there is no program that could tell the path */
    mountlist_append(lower);
    vfs_ref(lower);
    KREQUIRE(VFS_ROOT(lower, LK_NONE, &root) == 0);

    test_threads threads;
    KREQUIRE(vfs_suspend(rootvnode->v_mount, 0) == 0);
    threads.start(unmount_covered, lower);
    kpause("test", false, hz, nullptr);
    mount *upper = vfs_mountalloc(vfs_getopsbyname("memfs"), root);
    mountlist_append(upper);
    vfs_resume(rootvnode->v_mount);
    threads.join();

    mountlist_remove(upper);
    vfs_rele(upper);
    KCHECK_EQ(dounmount_unless_covered(lower, MNT_FORCE, curlwp), 0);
    vrele(root);
    vfs_rele(lower);
}
