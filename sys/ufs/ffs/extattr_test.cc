/*
 * Takes one vnode, with an inode and mount made by hand, through opens, sets and closes, and
 * checks each answer. Opens are counted, and each needs its own close, with or without a commit.
 * So the steps cannot be reordered: each relies on the count and the error that the ones before
 * have left.
 */
#include "abi/errno.h"
#include "abi/extattr.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/cred.h"
#include "kern/test/ktest.h"
#include "ufs/ffs/ffs.h"
#include "uvm/uio.h"

/* Of several changes between an open and a close, the first that fails ends them all. */
KTEST(attribute_changes_fail_together)
{
    auto *sb = kmem_new<fs>();
    auto *mp = kmem_new<mount>();
    auto *vp = kmem_new<vnode>();
    auto *ip = kmem_new<inode>();
    sb->fs_bsize = 4096;
    sb->fs_bshift = 12;
    ufsmount ump = {.um_fs = sb, .um_ea = true};
    ip->i_ump = &ump;
    ip->i_vnode = vp;
    vp->v_mount = mp;
    vp->v_data = ip;
    genfs_node_init(vp, nullptr);

    vop_openextattr_args open = {.a_vp = vp};
    vop_closeextattr_args close = {.a_vp = vp}, commit = {.a_vp = vp, .a_commit = true};
    auto set = [vp](int space, std::size_t length) {
        char value[] = "value";
        buffer_uio uio(UIO_WRITE, value, length, 0);
        vop_setextattr_args set = {.a_vp = vp,
                                   .a_attrnamespace = space,
                                   .a_name = "name",
                                   .a_uio = &uio,
                                   .a_cred = NOCRED};
        return ffs_setextattr(&set);
    };

    KCHECK_EQ(ffs_closeextattr(&close), EINVAL);
    KCHECK_EQ(ffs_openextattr(&open), 0);
    KCHECK_EQ(ffs_openextattr(&open), 0);
    // One byte more than two blocks of 4096. The buffer has only six bytes, so the length has to
    // be refused before the uio is read. This failure does not last: the commit after it succeeds.
    KCHECK_EQ(set(EXTATTR_NAMESPACE_USER, 8193), EINVAL);
    KCHECK_EQ(ffs_closeextattr(&commit), 0);
    KCHECK_EQ(ffs_openextattr(&open), 0);
    KCHECK_EQ(set(0, 5), EPERM);
    KCHECK_EQ(set(EXTATTR_NAMESPACE_USER, 5), EPERM);
    KCHECK_EQ(ffs_closeextattr(&commit), EPERM);
    // One of two opens is still left after the failed commit. The error lasts until this close,
    // the last one, and the next open starts without it.
    KCHECK_EQ(ffs_closeextattr(&close), EPERM);
    KCHECK_EQ(ffs_openextattr(&open), 0);
    KCHECK_EQ(ffs_closeextattr(&commit), 0);
    KCHECK_EQ(ffs_closeextattr(&commit), EINVAL);

    genfs_node_destroy(vp);
    kmem_delete(ip);
    kmem_delete(vp);
    kmem_delete(mp);
    kmem_delete(sb);
}
