/*
 * Checks which locks a lookup leaves to a caller about to change a name, and what ".." yields at a
 * root that another vnode has replaced. The first test pairs each deed of a table with a busy
 * folder and hands both folders to expect_single_locks(). A deed looks up its name, checks the
 * locks, gives them up and ends its thread, so it does not return to its caller.
 */
#include "vfs/name/namei.h"

#include "kern/test/two_folders.h"
#include "kern/thread/lwp.h"
#include "vfs/mount/mount.h"
#include "vfs/vnode/vnode.h"
#include "vfs/vnode/vnode_ops.h"

static void remove_by(const char *name)
{
    const path_guard path(pathbuf_create(name));
    nameidata nd(DELETE, LOCKPARENT | LOCKLEAF, path);
    KCHECK_EQ(namei(&nd), 0);
    KCHECK(nd.ni_vp && nd.ni_vp->v_type == VDIR);
    KCHECK_EQ(VOP_ISLOCKED(nd.ni_vp), LK_EXCLUSIVE);
    KCHECK_EQ(VOP_ISLOCKED(nd.ni_dvp), LK_EXCLUSIVE);
    // vput() drops lock and reference together. After "/dev/.." this one is the root and ni_dvp is
    // /dev; after "/dev" it is the other way round.
    vput(nd.ni_vp);
    vput(nd.ni_dvp);
    kthread_exit(0);
}

static void replace_dev()
{
    componentname name = {.cn_nameiop = RENAME,
                          .cn_flags = ISLASTCN,
                          .cn_cred = curlwp->l_cred,
                          .cn_nameptr = "dev",
                          .cn_namelen = 3};
    vnode *replaced;
    vn_lock(rootvnode, LK_EXCLUSIVE | LK_RETRY);
    KCHECK_EQ(relookup(rootvnode, &replaced, &name, 0), 0);
    KCHECK_EQ(VOP_ISLOCKED(replaced), LK_EXCLUSIVE);
    vput(replaced);
    // No reference was taken on the root here, so only the lock goes.
    VOP_UNLOCK(rootvnode);
    kthread_exit(0);
}

/* Those who are about to change a folder's names, and which of the two is busy. */
static constexpr struct {
    void (*deed)(void *);
    bool parent_is_busy;
} changes[] = {
    {[](void *) { remove_by("/dev/.."); }, true},
    {[](void *) { remove_by("/dev"); }, false},
    {[](void *) { replace_dev(); }, false},
};

KTEST(nobody_waits_for_a_folder_with_another_one_locked)
{
    vnode *child;
    KREQUIRE(namei_simple_kernel("/dev", NSM_FOLLOW_NOEMULROOT, &child) == 0);
    for (const auto &change : changes) {
        vnode *busy = change.parent_is_busy ? rootvnode : child;
        vnode *other = change.parent_is_busy ? child : rootvnode;
        expect_single_locks(busy, other, change.deed, nullptr);
    }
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
    // Put back before anything is checked, so that a failed lookup cannot leave the wrong root
    // behind.
    rootvnode = root;
    KREQUIRE(error == 0);
    KCHECK_EQ(found, root);
    vrele(found);
    vrele(other);
}
