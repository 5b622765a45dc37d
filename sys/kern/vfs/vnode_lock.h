/* A vnode's lock, for a scope. */
#pragma once

#include "kern/vfs/vnode.h"

class vnode_lock_guard
{
public:
    explicit vnode_lock_guard(vnode *vp, int how = LK_EXCLUSIVE) : vp_(vp)
    {
        /* LK_RETRY obtains the lock even on a dying vnode, so the result is not looked at and the
           destructor may unlock. */
        vn_lock(vp, how | LK_RETRY);
    }
    ~vnode_lock_guard() { VOP_UNLOCK(vp_); }
    vnode_lock_guard(const vnode_lock_guard &) = delete;
    vnode_lock_guard &operator=(const vnode_lock_guard &) = delete;

private:
    vnode *vp_;
};
