/*
 * Walks over all mounts, and over all vnodes of one, while both come and go. A marker keeps the
 * place, so whoever is there all the time is seen once.
 */
#pragma once

#include "vfs/mount/mount.h"

struct mountlist_entry;
using mount_iterator_t = mountlist_entry *;
using vnode_iterator_t = vnode *;

/* Whether the vnode is wanted; asked with its interlock held. */
using vnode_filter_t = bool(void *context, vnode *);

extern "C" {
void mountlist_append(mount *);
void mountlist_remove(mount *);
bool mountlist_empty();
bool mountlist_is_locked();
bool mountlist_has_fsid(fsid_t);
bool mountlist_has_one_below(const mount *); /* on one of its directories */

/* The mount comes busy, until the next one is asked for. The second leaves out suspended ones. */
void mountlist_iterator_init(mount_iterator_t *);
void mountlist_iterator_destroy(mount_iterator_t);
mount *mountlist_iterator_next(mount_iterator_t);
mount *mountlist_iterator_trynext(mount_iterator_t);
/* This one comes with a reference, which the caller gives up: he waits for programs or disks. */
mount *mountlist_iterator_step(mount_iterator_t);

/* For the debugger: no lock, no reference. Null: the first one. */
mount *_mountlist_next(mount *);

/* The newest mount that is older than that, with a reference. */
mount *vfs_unmount_next(std::uint64_t generation);

/* The vnode comes with a reference, which the caller gives up. */
void vfs_vnode_iterator_init(mount *, vnode_iterator_t *);
void vfs_vnode_iterator_destroy(vnode_iterator_t);
void vfs_end_vnode_iterators(mount *); /* of who has let the mount go, which is unmounted now */
vnode *vfs_vnode_iterator_next(vnode_iterator_t, vnode_filter_t *, void *context);
}

class mount_walk
{
public:
    mount_walk() { mountlist_iterator_init(&at_); }
    ~mount_walk() { mountlist_iterator_destroy(at_); }
    mount_walk(const mount_walk &) = delete;
    mount_walk &operator=(const mount_walk &) = delete;

    mount *next() { return mountlist_iterator_next(at_); }
    mount *trynext() { return mountlist_iterator_trynext(at_); }
    mount *step() { return mountlist_iterator_step(at_); }

private:
    mount_iterator_t at_;
};

class vnode_walk
{
public:
    explicit vnode_walk(mount *mp) { vfs_vnode_iterator_init(mp, &at_); }
    ~vnode_walk() { vfs_vnode_iterator_destroy(at_); }
    vnode_walk(const vnode_walk &) = delete;
    vnode_walk &operator=(const vnode_walk &) = delete;

    vnode *next(vnode_filter_t *filter = nullptr, void *context = nullptr)
    {
        return vfs_vnode_iterator_next(at_, filter, context);
    }
    vnode_iterator_t marker() { return at_; }

private:
    vnode_iterator_t at_;
};
