/*
 * File handles: a file's name that outlasts its paths, and the time that it is in memory. It names
 * the mount, and the rest is what the file system calls the file.
 */
#pragma once

#include "abi/statvfs.h"
#include "kern/base/user_ptr.h"

struct vnode;

struct fid {
    std::uint16_t fid_len; /* with these two words */
    std::uint16_t fid_reserved;
    char fid_data[];
};

struct fhandle {
    fsid_t fh_fsid;
    fid fh_fid; /* and on */
};

inline constexpr std::size_t FHANDLE_SIZE_MIN = 28, FHANDLE_SIZE_MAX = 1024;

constexpr std::size_t FHANDLE_SIZE_FROM_FILEID_SIZE(std::size_t size)
{
    const std::size_t whole = sizeof(fsid_t) + size;
    return whole < FHANDLE_SIZE_MIN ? FHANDLE_SIZE_MIN : whole;
}
inline std::size_t FHANDLE_SIZE(const fhandle *fh)
{
    return FHANDLE_SIZE_FROM_FILEID_SIZE(fh->fh_fid.fid_len);
}

extern "C" {
/* Into the caller's buffer; null, or one that is too small: E2BIG and the size. */
int vfs_composefh(vnode *, fhandle *, std::size_t *size);
int vfs_composefh_alloc(vnode *, fhandle **);
int vfs_copyinfh_alloc(user_ptr<const void>, std::size_t size, fhandle **);
void vfs_freefh(fhandle *);
/* Locked and referenced. ESTALE: the mount or the file is gone. */
int vfs_fhtovp(const fhandle *, vnode **);
}
