/* What the parts of this room tell each other, and nobody else. */
#pragma once

#include "kern/alloc/pool.h"
#include "vfs/mount/mount.h"

struct sysctl_request;
struct sysctlnode;

/* A buffer for a path. */
struct path_buffer {
    char text[1024];
};

extern "C" {
extern pool_cache_of<path_buffer> *pnbuf_cache;
extern int vfs_magiclinks;
extern int vfs_timestamp_precision;

void vfs_opv_init(const vnodeopv_desc *const *);
void vfs_opv_free(const vnodeopv_desc *const *);

void syncer_init();
void vfs_mount_sysinit();
void nchinit();
void vfs_evfilt_fs_init();

int sysctl_kern_maxvnodes(const sysctl_request *, const sysctlnode *);
int sysctl_kern_vnode(const sysctl_request *, const sysctlnode *);
int sysctl_vfs_generic_fstypes(const sysctl_request *, const sysctlnode *);
}

/* Every type, with a reference and without the lock, until the function returns false. */
template <class Function>
void vfs_each_type(Function function)
{
    mutex_enter(&vfs_list_lock);
    for (vfsops *vfs = vfs_list.first(); vfs;) {
        vfs->vfs_refcount++;
        mutex_exit(&vfs_list_lock);
        const bool more = function(vfs);
        mutex_enter(&vfs_list_lock);
        vfs->vfs_refcount--;
        vfs = more ? vfs_list.next(vfs) : nullptr;
    }
    mutex_exit(&vfs_list_lock);
}
