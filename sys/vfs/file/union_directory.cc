#include "vfs/file/union_directory.h"

#include "io/descriptor/file.h"
#include "kern/alloc/kmem.h"
#include "vfs/file/vnops.h"
#include "vfs/mount/mount.h"
#include "vfs/name/crossing.h"

constinit decltype(vn_union_readdir_hook) vn_union_readdir_hook = nullptr;

/*
 * A directory that an open file has been through. Other threads may be about to use it, by way of
 * the file: it stays until that is closed.
 */
struct passed_directory {
    list_link<passed_directory> pd_link;
    const file *pd_file;
    vnode *pd_vnode;
};
static constinit list<passed_directory, &passed_directory::pd_link>
    passed_directories GUARDED_BY(filelist_lock);

/*
 * With a reference to `below`, which goes along. Nothing changes if another thread has been faster,
 * and the file is not at `from` any more.
 */
static void move_file(file *fp, vnode *from, vnode *below)
{
    auto *passed = kmem_new<passed_directory>();
    passed->pd_file = fp;
    passed->pd_vnode = from;
    {
        mutex_guard guard(fp->f_lock);
        if (fp->f_data == from) {
            fp->f_data = below;
            fp->f_offset = 0;
            below = nullptr;
        }
    }
    if (below) {
        vrele(below);
        kmem_delete(passed);
        return;
    }
    mutex_guard guard(filelist_lock);
    passed_directories.push_front(passed);
}

int vn_go_below(file *fp, vnode *vp, lwp *l, bool *goes_on)
{
    vnode *now = vp;
    const int error = vn_union_readdir_hook ? vn_union_readdir_hook(&now, fp, l) : 0;
    *goes_on = now != vp;
    if (error || *goes_on)
        return error;
    vnode *below = vp->v_mount->mnt_flag & MNT_UNION ? covered_directory(vp) : nullptr;
    *goes_on = below;
    if (below)
        move_file(fp, vp, below);
    return 0;
}

static passed_directory *take_passed_directory(const file *fp)
{
    mutex_guard guard(filelist_lock);
    for (passed_directory &passed : passed_directories)
        if (passed.pd_file == fp) {
            passed_directories.remove(&passed);
            return &passed;
        }
    return nullptr;
}

void vn_forget_passed(const file *fp)
{
    if (read_unlocked(passed_directories).empty()) /* those of this file are there by now */
        return;
    while (passed_directory *passed = take_passed_directory(fp)) {
        vrele(passed->pd_vnode);
        kmem_delete(passed);
    }
}
