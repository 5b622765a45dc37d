/*
 * Turns a vnode into a handle that can be kept outside the kernel, and such a handle back into a
 * locked vnode. No size is stored beside a handle: it follows from fid_len, and vfs_freefh()
 * relies on that, so each allocation must have exactly FHANDLE_SIZE() bytes. The way back finds
 * the mount by its id and leaves the rest to the file system.
 */
#include "vfs/mount/handle.h"

#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "lib/libkern/string.h"
#include "machine/copy.h"
#include "vfs/mount/mount.h"

// The zeros matter to vfs_copyinfh_alloc() too, which reads fid_len even after a copy that failed.
static fhandle *new_handle(std::size_t size)
{
    return static_cast<fhandle *>(kmem_zalloc(size, KM_SLEEP));
}

int vfs_composefh(vnode *vp, fhandle *fh, std::size_t *size)
{
    // A buffer below the minimum counts as none: the file system is then only asked for the size.
    const bool has_room = fh && *size >= FHANDLE_SIZE_MIN;
    std::size_t fid_size = has_room ? *size - sizeof(fsid_t) : 0;
    if (has_room) {
        memset(fh, 0, *size);
        fh->fh_fsid = vp->v_mount->mnt_stat.f_fsidx;
    }
    int error = VFS_VPTOFH(vp, has_room ? &fh->fh_fid : nullptr, &fid_size);
    const std::size_t needed = FHANDLE_SIZE_FROM_FILEID_SIZE(fid_size);
    if (error == 0 && *size < needed)
        error = E2BIG;
    *size = needed;
    return error;
}

int vfs_composefh_alloc(vnode *vp, fhandle **fhp)
{
    std::size_t size = 0;
    *fhp = nullptr;
    // No handle needs fewer than FHANDLE_SIZE_MIN bytes, so size 0 cannot succeed; any result but
    // E2BIG is a real failure.
    if (int error = vfs_composefh(vp, nullptr, &size); error != E2BIG)
        return error;
    fhandle *fh = new_handle(size);
    // The second call writes to size even when it fails, but the memory must be freed with the
    // size it was allocated with.
    const std::size_t allocated = size;
    if (int error = vfs_composefh(vp, fh, &size)) {
        kmem_free(fh, allocated);
        return error;
    }
    KASSERT(FHANDLE_SIZE(fh) == allocated);
    *fhp = fh;
    return 0;
}

void vfs_freefh(fhandle *fh)
{
    kmem_free(fh, FHANDLE_SIZE(fh));
}

/* Older programs keep handles in 32 bytes, whatever they need. */
int vfs_copyinfh_alloc(user_ptr<const void> from, std::size_t size, fhandle **fhp)
{
    constexpr std::size_t padded = 32;
    *fhp = nullptr;
    if (size < FHANDLE_SIZE_MIN || size > FHANDLE_SIZE_MAX)
        return EINVAL;
    for (;;) {
        fhandle *fh = new_handle(size);
        int error = copyin(from, fh, size);
        const std::size_t real = FHANDLE_SIZE(fh);
        if (error == 0 && real == size) {
            *fhp = fh;
            return 0;
        }
        kmem_free(fh, size);
        // A handle of 28 bytes that comes in 32 is copied again into 28. That size is not the
        // padded one, so the second turn is the last, and a length that has changed meanwhile
        // gives EINVAL.
        if (error || size != padded || real > size)
            return error ? error : EINVAL;
        size = real;
    }
}

int vfs_fhtovp(const fhandle *fh, vnode **vpp)
{
    *vpp = nullptr;
    mount *mp = vfs_getvfs(&fh->fh_fsid);
    if (!mp)
        return ESTALE;
    /* The file system stays until the vnode's lock keeps it, or until there is no such file. */
    int error = vfs_busy(mp) ? ESTALE : 0;
    if (error == 0) {
        error = mp->mnt_op->vfs_fhtovp
                    ? VFS_FHTOVP(mp, const_cast<fid *>(&fh->fh_fid), LK_EXCLUSIVE, vpp)
                    : EOPNOTSUPP;
        vfs_unbusy(mp);
    }
    vfs_rele(mp);
    return error;
}
