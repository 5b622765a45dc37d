/* How the functions of vnode_ops.h reach a file system. */
#pragma once

#include "vfs/mount/fstrans.h"
#include "vfs/vnode/vnode.h"

/* For who looks into a vector instead of calling through it. */
inline constexpr int VOP_LOCK_SLOT = 35;

/* The vnode that comes first in the record has the vector. */
template <class Arguments, class... Rest>
static inline int call(vnode *vp, Rest... rest)
{
    Arguments record = {&Arguments::desc, vp, rest...};
    return vp->v_op[Arguments::desc.vdesc_offset](&record);
}

/* Begins a transaction of the vnode's file system, which may change until it has begun. */
template <class Start>
static inline int start_transaction(vnode *vp, mount **mp, Start start)
{
    for (;;) {
        *mp = vp->v_mount;
        if (int error = start(*mp))
            return error;
        if (*mp == vp->v_mount)
            return 0;
        fstrans_done(*mp);
    }
}
