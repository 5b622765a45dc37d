/* From inode numbers, and from what stands for files outside of the kernel, to vnodes. */
#include "abi/errno.h"
#include "lib/libkern/string.h"
#include "ufs/ffs/group.h"
#include "ufs/ffs/mount.h"

int ufs_vget(mount *mp, ino_t number, int lktype, vnode **vpp)
{
    int error = vcache_get(mp, &number, sizeof(number), vpp);
    if (error == 0 && lktype != LK_NONE && (error = vn_lock(*vpp, lktype)))
        vrele(*vpp);
    if (error)
        *vpp = nullptr;
    return error;
}

int ufs_root(mount *mp, int lktype, vnode **vpp)
{
    return ufs_vget(mp, UFS_ROOTINO, lktype, vpp);
}

/* What stands for a file outside of the kernel, for longer than it is open. */
struct ufs_file_handle {
    std::uint16_t length;
    std::uint16_t padding;
    std::uint32_t generation;
    ino_t number;
};
static_assert(sizeof(ufs_file_handle) == 16);

int ffs_vptofh(vnode *vp, fid *out, std::size_t *size)
{
    if (*size < sizeof(ufs_file_handle)) {
        *size = sizeof(ufs_file_handle);
        return E2BIG;
    }
    const inode *ip = VTOI(vp);
    const ufs_file_handle handle = {sizeof(handle), 0, ip->i_din.gen, ip->i_number};
    memcpy(out, &handle, sizeof(handle));
    *size = sizeof(handle);
    return 0;
}

/* ESTALE: the inode's block has what was on the disk before, perhaps an older volume's files. */
static int look_for_inode(ufsmount *ump, std::uint32_t number)
{
    const fs *fs = ump->um_fs;
    if (ump->um_ufs1)
        return 0;
    const cylinder_group group(ump, ffs_ino_to_cg(fs, number));
    if (group.error())
        return group.error();
    return number % fs->fs_ipg < std::uint32_t(group->cg_initediblk) ? 0 : ESTALE;
}

int ffs_fhtovp(mount *mp, fid *in, int lktype, vnode **vpp)
{
    ufs_file_handle handle;
    memcpy(&handle, in, sizeof(handle));
    *vpp = nullptr;
    if (handle.length != sizeof(handle))
        return EINVAL;
    const fs *fs = VFSTOUFS(mp)->um_fs;
    if (!ffs_has_inode(fs, handle.number))
        return ESTALE;
    if (int error = look_for_inode(VFSTOUFS(mp), std::uint32_t(handle.number)))
        return error;
    vnode *vp;
    if (int error = ufs_vget(mp, handle.number, lktype, &vp))
        return error == ENOENT ? ESTALE : error;
    const inode *ip = VTOI(vp);
    if (ip->i_din.mode == 0 || ip->i_din.gen != handle.generation ||
        (vp->v_type == VDIR && ip->i_din.size == 0)) {
        if (lktype != LK_NONE)
            VOP_UNLOCK(vp);
        vrele(vp);
        return ESTALE;
    }
    *vpp = vp;
    return 0;
}
