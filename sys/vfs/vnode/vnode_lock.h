/* A vnode's lock: for a scope, and the operations of file systems that leave it to the vnode. */
#pragma once

#include "vfs/vnode/vnode.h"

extern "C" {
int genfs_lock(vop_lock_args *);
int genfs_unlock(vop_unlock_args *);
int genfs_islocked(vop_islocked_args *);
int genfs_deadlock(vop_lock_args *); /* of vnodes without a file system: ENOENT unless LK_RETRY */
int genfs_deadunlock(vop_unlock_args *);
/*
 * Between the steps of long work: who waits for the vnode, which is locked exclusively, or for its
 * file system to be suspended, comes first. ENOENT: now it has no file any more.
 */
int vn_let_others_in(vnode *);
int vn_lock_after_signal(vnode *, int how); /* the rare half of vn_lock_unless_killed() */
/*
 * Lock what has a name in a directory that the caller has locked. EBUSY: it is a folder in use, and
 * nobody waits for that with another one locked, but for a rename between directories, of which a
 * mount has one at a time. Servers move folders, and on a damaged volume each of two may be in the
 * other: then somebody else comes the other way.
 */
int vn_lock_below(vnode *, int flags);
/*
 * After that, with the directory unlocked; takes the caller's reference. EDEADLK: the name is to be
 * looked up again. EBUSY: that was done often enough for a folder that others always have. EINTR.
 */
int vn_wait_and_release(vnode *, int *tries);
}

/*
 * For who is on the way along a path, with no other vnode locked. Whoever has the vnode of a
 * server's file may wait for an answer for ever. EINTR: the thread has been killed.
 */
inline int vn_lock_unless_killed(vnode *vp, int how)
{
    return vn_lock(vp, how | LK_RETRY | LK_CATCH) == 0 ? 0 : vn_lock_after_signal(vp, how);
}

class vnode_lock_guard
{
public:
    explicit vnode_lock_guard(vnode *vp, int how = LK_EXCLUSIVE) : vp_(vp)
    {
        vn_lock(vp, how | LK_RETRY);
    }
    ~vnode_lock_guard() { VOP_UNLOCK(vp_); }
    vnode_lock_guard(const vnode_lock_guard &) = delete;
    vnode_lock_guard &operator=(const vnode_lock_guard &) = delete;

private:
    vnode *vp_;
};
