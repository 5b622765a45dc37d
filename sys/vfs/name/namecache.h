/*
 * The name cache: what directories say of names, also that a name is not there.
 *
 * Each directory has a tree of its entries under `vi_nc_lock`; each vnode has a list of the entries
 * that name it, under `vi_nc_listlock`. An entry refers to neither vnode: it goes when one of
 * them does. Lookups of whole paths pass from directory to directory with one read lock at a time,
 * and reference only what they find in the end.
 *
 * Lock order: a directory's `vi_nc_lock`, a vnode's `vi_nc_listlock`, `cache_lru_lock`. Against it
 * locks are only tried.
 */
#pragma once

#include "vfs/name/namei.h"
#include "vfs/vnode/vnode_impl.h"

struct cpu_info;

enum : int {
    PURGE_PARENTS = 0x1,  /* entries that name the vnode */
    PURGE_CHILDREN = 0x2, /* entries of the directory */
};

/* A walk along a path, from a directory that the caller keeps. */
struct cache_walk {
    vnode *directory;
    const char *path; /* from there */
    kauth_cred *cred;
    bool may_go_up; /* no root of a process is in the way */
};

extern "C" {
void cache_cpu_init(cpu_info *);
void cache_vnode_fini(vnode *);

/*
 * The next directory of a path, without references: it stays as long as its parent's lock, which
 * `plock` passes on. False: ask the file system.
 */
bool cache_lookup_linked(vnode *directory, const char *name, std::size_t length, vnode **,
                         krwlock **plock, kauth_cred *);
bool cache_cross_mount(vnode **directory, krwlock **plock);

/*
 * A whole path. The vnode comes with a reference. ENOENT: it is known that there is none;
 * EOPNOTSUPP: the cache does not know all of the way.
 */
int cache_lookup_path(cache_walk, bool follow, vnode **);

/*
 * Over the directories that the cache knows, up to that of the path's last name at most. True: it
 * has moved, and the directory comes with a reference.
 */
bool cache_go_ahead(cache_walk *);

/* The root of the file system that is mounted on a directory; with a reference. */
void cache_enter_mount(vnode *covered, vnode *root);
bool cache_lookup_mount(vnode *covered, vnode **root);

/*
 * A directory that has the vnode, with a reference, and the name written in front of *bpp. -1: not
 * known. ERANGE: no room; EACCES.
 */
int cache_revlookup(vnode *, vnode **directory, char **bpp, char *start, bool check_access,
                    int accmode);
bool cache_have_id(vnode *);
inline void cache_vnode_init(vnode *vp)
{
    vnode_impl *vip = VNODE_TO_VIMPL(vp);
    vip->vi_nc_mode = VNOVAL;
    vip->vi_nc_uid = VNOVAL;
    vip->vi_nc_gid = VNOVAL;
}

void namecache_count_pass2();
void namecache_count_2passes();
void namecache_print(vnode *, void (*print)(const char *format, ...));
}
