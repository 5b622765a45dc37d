/*
 * Inodes as they stand on a volume: 128 bytes in the first version of the format, 256 in the
 * second. Times are seconds and nanoseconds, block pointers count fragments from the start of the
 * volume, and 0 is no block. What has no name is kept as it was read.
 */
#pragma once

#include <cstddef>

#include "lib/libkern/disk_number.h"

inline constexpr int UFS_NDADDR = 12; /* direct block pointers */
inline constexpr int UFS_NIADDR = 3;  /* single, double and triple indirect ones */
inline constexpr int UFS_NXADDR = 2;  /* blocks of extended attributes */

inline constexpr std::uint32_t UFS_WINO = 1; /* stands in directories for a name that is hidden */
inline constexpr std::uint32_t UFS_ROOTINO = 2;

struct ufs1_dinode {
    disk_u16 mode;
    disk_i16 nlink;
    disk_u16 old_uid; /* the owner, where fs_old_inodefmt is below 2 */
    disk_u16 old_gid;
    disk_u64 size;
    disk_i32 atime;
    disk_i32 atimensec;
    disk_i32 mtime;
    disk_i32 mtimensec;
    disk_i32 ctime;
    disk_i32 ctimensec;
    disk_i32 db[UFS_NDADDR];
    disk_i32 ib[UFS_NIADDR];
    disk_u32 flags;
    disk_u32 blocks; /* held, in units of 512 bytes */
    disk_u32 gen;
    disk_u32 uid;
    disk_u32 gid;
    std::uint8_t kept[8];
};

struct ufs2_dinode {
    disk_u16 mode;
    disk_i16 nlink;
    disk_u32 uid;
    disk_u32 gid;
    std::uint8_t kept1[4];
    disk_u64 size;
    disk_u64 blocks; /* held, in units of 512 bytes, with those of extended attributes */
    disk_i64 atime;
    disk_i64 mtime;
    disk_i64 ctime;
    disk_i64 birthtime;
    disk_i32 mtimensec;
    disk_i32 atimensec;
    disk_i32 ctimensec;
    disk_i32 birthnsec;
    disk_u32 gen;
    std::uint8_t kept2[4];
    disk_u32 flags;
    disk_i32 extsize; /* bytes of extended attributes */
    disk_i64 extblk[UFS_NXADDR];
    disk_i64 db[UFS_NDADDR];
    disk_i64 ib[UFS_NIADDR];
    std::uint8_t kept3[24];
};

/*
 * A short symbolic link stands in the inode, where others have their block pointers; a device's
 * number in the first pointer.
 */
inline constexpr std::size_t UFS1_MAXSYMLINKLEN = sizeof(ufs1_dinode::db) + sizeof(ufs1_dinode::ib);
inline constexpr std::size_t UFS2_MAXSYMLINKLEN = sizeof(ufs2_dinode::db) + sizeof(ufs2_dinode::ib);

static_assert(sizeof(ufs1_dinode) == 128 && sizeof(ufs2_dinode) == 256);
static_assert(offsetof(ufs1_dinode, size) == 8 && offsetof(ufs1_dinode, atime) == 16);
static_assert(offsetof(ufs1_dinode, db) == 40 && offsetof(ufs1_dinode, ib) == 88);
static_assert(offsetof(ufs1_dinode, flags) == 100 && offsetof(ufs1_dinode, gid) == 116);
static_assert(offsetof(ufs2_dinode, size) == 16 && offsetof(ufs2_dinode, atime) == 32);
static_assert(offsetof(ufs2_dinode, mtimensec) == 64 && offsetof(ufs2_dinode, gen) == 80);
static_assert(offsetof(ufs2_dinode, flags) == 88 && offsetof(ufs2_dinode, extblk) == 96);
static_assert(offsetof(ufs2_dinode, db) == 112 && offsetof(ufs2_dinode, ib) == 208);
static_assert(UFS1_MAXSYMLINKLEN == 60 && UFS2_MAXSYMLINKLEN == 120);
