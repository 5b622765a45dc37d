#include "vfs/file/union_directory.h"

#include "io/descriptor/file.h"
#include "kern/alloc/kmem.h"
#include "vfs/file/vnops.h"
#include "vfs/mount/mount.h"
#include "vfs/name/crossing.h"
#include <utility>

constinit decltype(vn_union_readdir_hook) vn_union_readdir_hook = nullptr;

/* A list that has got below the file's own directory. */
struct list_below {
    list_link<list_below> lb_link;
    const file *lb_file;
    vnode *lb_vnode;
    bool lb_begun; /* so that an offset of 0 is the start of the whole list */
};
static constinit list<list_below, &list_below::lb_link> lists_below GUARDED_BY(filelist_lock);

static list_below *find_list(const file *fp) REQUIRES(filelist_lock)
{
    for (list_below &below : lists_below)
        if (below.lb_file == fp)
            return &below;
    return nullptr;
}

static vnode *directory_of(const file *fp, const list_below *below)
{
    return below ? below->lb_vnode : static_cast<vnode *>(fp->f_data);
}

static void end_list(list_below *below)
{
    if (!below)
        return;
    vrele(below->lb_vnode);
    kmem_delete(below);
}

vnode *vn_listed_directory(file *fp)
{
    list_below *ended = nullptr;
    vnode *vp;
    {
        mutex_guard guard(filelist_lock);
        list_below *below = find_list(fp);
        if (below && below->lb_begun) {
            mutex_guard file_guard(fp->f_lock);
            if (fp->f_offset == 0) {
                lists_below.remove(below);
                ended = std::exchange(below, nullptr);
            }
        }
        vp = directory_of(fp, below);
        vref(vp);
    }
    end_list(ended);
    return vp;
}

bool vn_get_list_place(file *fp, const vnode *vp, off_t *offset)
{
    mutex_guard guard(filelist_lock);
    if (directory_of(fp, find_list(fp)) != vp)
        return false;
    mutex_guard file_guard(fp->f_lock);
    *offset = fp->f_offset;
    return true;
}

void vn_set_list_place(file *fp, const vnode *vp, off_t offset)
{
    mutex_guard guard(filelist_lock);
    list_below *below = find_list(fp);
    if (directory_of(fp, below) != vp)
        return;
    if (below)
        below->lb_begun = offset != 0;
    mutex_guard file_guard(fp->f_lock);
    fp->f_offset = offset;
}

/*
 * With a reference to the directory below, which goes along. Nothing changes if another thread has
 * been faster, and the list is not in the one above any more.
 */
static void move_list(file *fp, const vnode *from, vnode *to)
{
    auto *left = kmem_new<list_below>();
    *left = {.lb_file = fp, .lb_vnode = to};
    {
        mutex_guard guard(filelist_lock);
        list_below *old = find_list(fp);
        if (directory_of(fp, old) == from) {
            lists_below.push_front(std::exchange(left, old));
            if (old)
                lists_below.remove(old);
            mutex_guard file_guard(fp->f_lock);
            fp->f_offset = 0;
        }
    }
    end_list(left);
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

void vn_forget_list(const file *fp)
{
    if (read_unlocked(lists_below).empty()) /* that of this file is there by now */
        return;
    list_below *below;
    {
        mutex_guard guard(filelist_lock);
        below = find_list(fp);
        if (below)
            lists_below.remove(below);
    }
    end_list(below);
}
