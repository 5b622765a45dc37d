#include "vfs/name/namei.h"

#include "kern/test/ktest.h"
#include "kern/test/threads.h"
#include "vfs/mount/mount.h"
#include "vfs/vnode/vnode.h"
#include "vfs/vnode/vnode_ops.h"

static void look_above(void *)
{
    const path_guard path(pathbuf_create("/dev/.."));
    nameidata nd(DELETE, LOCKPARENT | LOCKLEAF, path);
    KCHECK_EQ(namei(&nd), 0);
    KCHECK_EQ(nd.ni_vp, rootvnode);
    vput(nd.ni_vp);
    vput(nd.ni_dvp);
    kthread_exit(0);
}

/* Everybody else locks downwards. */
KTEST(nobody_waits_for_a_parent_with_its_child_locked)
{
    vnode *child;
    KREQUIRE(namei_simple_kernel("/dev", NSM_FOLLOW_NOEMULROOT, &child) == 0);
    KCHECK_EQ(vn_lock(rootvnode, LK_EXCLUSIVE), 0);
    test_threads threads;
    threads.start(look_above, nullptr);
    kpause("test", false, 2, nullptr);
    const int error = vn_lock(child, LK_EXCLUSIVE | LK_NOWAIT);
    KCHECK_EQ(error, 0);
    if (error == 0)
        VOP_UNLOCK(child);
    VOP_UNLOCK(rootvnode);
    threads.join();
    vrele(child);
}

/* As for those who are still there when a volume is mounted over the root. */
KTEST(a_covered_root_is_its_own_parent)
{
    vnode *const root = rootvnode;
    vnode *other, *found;
    KREQUIRE(namei_simple_kernel("/dev", NSM_FOLLOW_NOEMULROOT, &other) == 0);
    rootvnode = other;
    const int error = nameiat_simple_kernel(root, "../..", NSM_FOLLOW_NOEMULROOT, &found);
    rootvnode = root;
    KREQUIRE(error == 0);
    KCHECK_EQ(found, root);
    vrele(found);
    vrele(other);
}
