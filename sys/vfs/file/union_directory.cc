#include "vfs/file/union_directory.h"

#include "io/descriptor/file.h"
#include "kern/alloc/kmem.h"
#include "vfs/vnode/vnode.h"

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

void vn_go_below(file *fp, vnode *from, vnode *below)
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
