#include "vfs/file/union_directory.h"

#include "io/descriptor/file.h"
#include "kern/alloc/kmem.h"
#include "vfs/file/vnops.h"
#include "vfs/mount/mount.h"
#include "vfs/name/crossing.h"
#include <utility>

constinit decltype(vn_union_readdir_hook) vn_union_readdir_hook = nullptr;

/*
 * A directory below its own that an open file's list has been through, or is in. Other threads may
 * be about to use it, by way of the file: it stays until that is closed.
 */
struct passed_directory {
    list_link<passed_directory> pd_link;
    const file *pd_file;
    vnode *pd_vnode;
    bool pd_is_listed; /* the list is there now */
};
static constinit kmutex passed_lock = {}; /* after a file's */
static constinit list<passed_directory, &passed_directory::pd_link>
    passed_directories GUARDED_BY(passed_lock);

vnode *vn_listed_directory(file *fp)
{
    auto *vp = static_cast<vnode *>(fp->f_data);
    mutex_guard guard(passed_lock);
    for (passed_directory &passed : passed_directories)
        if (passed.pd_file == fp) {
            passed.pd_is_listed &= fp->f_offset != 0;
            if (passed.pd_is_listed)
                vp = passed.pd_vnode;
        }
    return vp;
}

/*
 * With a reference to `below`, which goes along. Nothing changes if another thread has been faster,
 * and the list is not at `from` any more.
 */
static void move_list(file *fp, const vnode *from, vnode *below)
{
    auto *passed = kmem_new<passed_directory>();
    *passed = {.pd_file = fp, .pd_vnode = below, .pd_is_listed = true};
    {
        mutex_guard guard(fp->f_lock);
        if (vn_listed_directory(fp) == from) {
            mutex_guard passed_guard(passed_lock);
            bool is_known = false; /* from an earlier list */
            for (passed_directory &other : passed_directories)
                if (other.pd_file == fp)
                    is_known |= other.pd_is_listed = other.pd_vnode == below;
            if (!is_known)
                passed_directories.push_front(std::exchange(passed, nullptr));
            fp->f_offset = VN_START_BELOW;
        }
    }
    if (passed) {
        vrele(below);
        kmem_delete(passed);
    }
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
        move_list(fp, vp, below);
    return 0;
}

static passed_directory *take_passed_directory(const file *fp)
{
    mutex_guard guard(passed_lock);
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
