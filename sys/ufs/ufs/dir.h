/*
 * Entries of a directory. They fill each chunk of 512 bytes completely and never cross into the
 * next one: `reclen` leads to the next entry, and what it covers beyond the entry itself is free.
 */
#pragma once

#include <cstddef>

#include "lib/libkern/disk_number.h"

inline constexpr int UFS_DIRBLKSIZ = 512;
inline constexpr int UFS_MAXNAMLEN = 255;

struct direct {
    disk_u32 ino; /* 0: the whole entry is free */
    disk_u16 reclen;
    std::uint8_t type; /* DT_… of abi/dirent.h; 0 on volumes without types */
    std::uint8_t namlen;
    char name[UFS_MAXNAMLEN + 1]; /* ends with a 0; zeros fill it up to a multiple of 4 */
};

inline constexpr std::size_t UFS_DIRHEADER = offsetof(direct, name);

/* What an entry with a name of this length needs. */
constexpr unsigned ufs_dirsiz(unsigned namlen)
{
    return unsigned{UFS_DIRHEADER} + ((namlen + 4) & ~3u);
}

static_assert(UFS_DIRHEADER == 8 && offsetof(direct, reclen) == 4 && offsetof(direct, type) == 6);
static_assert(ufs_dirsiz(1) == 12 && ufs_dirsiz(3) == 12 && ufs_dirsiz(4) == 16);
static_assert(ufs_dirsiz(UFS_MAXNAMLEN) == sizeof(direct) && sizeof(direct) == 264);
