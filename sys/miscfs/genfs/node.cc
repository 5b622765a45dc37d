/*
 * Sets up, locks and takes down the part of a file's record that VTOG() finds through `v_data`,
 * which must therefore be set before genfs_node_init(), and has plain versions of two operations.
 */
#include "miscfs/genfs/node.h"

#include "lib/libkern/rounding.h"
#include "vfs/mount/mount.h"

void genfs_node_init(vnode *vp, const genfs_ops *ops)
{
    rw_init(&VTOG(vp)->g_lock);
    VTOG(vp)->g_op = ops;
}

void genfs_node_destroy(vnode *vp)
{
    rw_destroy(&VTOG(vp)->g_lock);
}

void genfs_node_wrlock(vnode *vp)
{
    rw_enter(&VTOG(vp)->g_lock, RW_WRITER);
}

void genfs_node_rdlock(vnode *vp)
{
    rw_enter(&VTOG(vp)->g_lock, RW_READER);
}

int genfs_node_rdtrylock(vnode *vp)
{
    return rw_tryenter(&VTOG(vp)->g_lock, RW_READER);
}

void genfs_node_unlock(vnode *vp)
{
    rw_exit(&VTOG(vp)->g_lock);
}

int genfs_node_wrlocked(vnode *vp)
{
    return rw_write_held(&VTOG(vp)->g_lock);
}

void genfs_size(vnode *vp, off_t size, off_t *end, int)
{
    // With a shift of 13 a block has 8192 bytes, and a size of 10000 ends at 16384.
    const off_t block = off_t{1} << vp->v_mount->mnt_fs_bshift;
    *end = round_up(size, block);
}

void genfs_gop_putrange(vnode *, off_t, off_t *low, off_t *high)
{
    *low = *high = 0;
}
