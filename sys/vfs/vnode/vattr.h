/* What is known of a file, as the kernel and file systems exchange it. */
#pragma once

#include "abi/types.h"

enum vtype : int {
    VNON = 0,
    VREG = 1,
    VDIR = 2,
    VBLK = 3,
    VCHR = 4,
    VLNK = 5,
    VSOCK = 6,
    VFIFO = 7,
    VBAD = 8,
};

/* A field that is not set: all ones, whatever its width. */
inline constexpr int VNOVAL = -1;

enum : std::uint32_t {
    VA_UTIMES_NULL = 0x1, /* the times are "now" */
    VA_EXCLUSIVE = 0x2,   /* the file must not exist yet */
};

struct vattr {
    vtype va_type;
    mode_t va_mode;
    nlink_t va_nlink;
    uid_t va_uid;
    gid_t va_gid;
    dev_t va_fsid;
    std::uint64_t va_fileid;
    std::uint64_t va_size;
    std::int32_t va_blocksize;
    timespec va_atime;
    timespec va_mtime;
    timespec va_ctime;
    timespec va_birthtime;
    std::uint32_t va_gen;
    std::uint32_t va_flags;
    dev_t va_rdev;
    std::uint64_t va_bytes;
    std::uint64_t va_filerev;
    std::uint32_t va_vaflags;
    std::int32_t va_spare;
};

/* Types as the bits of a mode have them, which S_IFMT selects. VNON and 0: none. */
extern const vtype iftovt_tab[16];
extern const mode_t vttoif_tab[9];
inline vtype IFTOVT(mode_t mode)
{
    return iftovt_tab[mode >> 12 & 0xf];
}
inline mode_t VTTOIF(vtype type)
{
    return vttoif_tab[type];
}

extern "C" {
void vattr_null(vattr *); /* nothing is set */
int vtype2dt(vtype);
void vfs_timestamp(timespec *); /* the time for files, as exact as is wanted */
/* The finer rights as the plain ones. EPERM: those that have no like. */
int vfs_unixify_accmode(int *accmode);
}
