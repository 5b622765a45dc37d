/*
 * Has genfs_sane_rename() move a folder that sits straight in the root directory, through a table
 * whose possibility check refuses with EPERM. The rename is handed to expect_single_locks()
 * together with the folder and its parent.
 */
#include "miscfs/genfs/rename.h"

#include "abi/errno.h"
#include "kern/test/two_folders.h"
#include "kern/thread/lwp.h"
#include "vfs/mount/mount.h"
#include "vfs/name/namei.h"

static constinit vnode *moved = nullptr;

/* A volume whose root has one folder, which cannot be moved. */
static constexpr genfs_rename_ops one_folder = {
    .gro_rename_check_possible = [](mount *, vnode *, vnode *, vnode *, vnode *) -> int {
        return EPERM;
    },
    .gro_lookup = [](mount *, vnode *, componentname *name, void *, vnode **vpp) -> int {
        // The names are left empty, so cn_nameiop alone tells source from target: DELETE finds the
        // folder, RENAME finds nothing to replace.
        if (name->cn_nameiop != DELETE)
            return ENOENT;
        // gro_lookup must hand out a referenced vnode; the test's own reference stays until the
        // vrele() at the end.
        vref(moved);
        *vpp = moved;
        return 0;
    },
    .gro_lock_directory = [](mount *, vnode *vp) { return vn_lock(vp, LK_EXCLUSIVE); },
};

KTEST(whoever_moves_a_busy_folder_lets_go_of_its_parent)
{
    KREQUIRE(namei_simple_kernel("/dev", NSM_FOLLOW_NOEMULROOT, &moved) == 0);
    expect_single_locks(
        moved, rootvnode,
        [](void *) {
            componentname from = {.cn_nameiop = DELETE}, to = {.cn_nameiop = RENAME};
            KCHECK_EQ(genfs_sane_rename(&one_folder, rootvnode, &from, nullptr, rootvnode, &to,
                                        nullptr, curlwp->l_cred, false),
                      EPERM);
            kthread_exit(0);
        },
        nullptr);
    vrele(moved);
}
