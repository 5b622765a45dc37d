/* What stat() tells of a file. */
#pragma once

#include "abi/file_flags.h"
#include "abi/types.h"

struct stat {
    dev_t st_dev;
    mode_t st_mode;
    std::int32_t st_zero; /* named so that it is always written, as is st_nil */
    ino_t st_ino;
    nlink_t st_nlink;
    uid_t st_uid;
    gid_t st_gid;
    std::int32_t st_nil;
    dev_t st_rdev;
    timespec st_atim;
    timespec st_mtim;
    timespec st_ctim;
    timespec st_birthtim;
    off_t st_size;
    std::int64_t st_blocks; /* of 512 bytes */
    std::int32_t st_blksize;
    std::uint32_t st_flags;
    std::uint32_t st_gen;
    std::uint32_t st_spare[3];
};
static_assert(sizeof(stat) == 152);

enum : mode_t {
    S_IFMT = 0170000,
    S_IFIFO = 0010000,
    S_IFCHR = 0020000,
    S_IFDIR = 0040000,
    S_IFBLK = 0060000,
    S_IFREG = 0100000,
    S_IFLNK = 0120000,
    S_IFSOCK = 0140000,

    S_ISUID = 04000,
    S_ISGID = 02000,
    S_ISVTX = 01000, /* only owners remove from the directory */
    ALLPERMS = 07777,
};

/* In place of nanoseconds: the current time, and the time as it is. */
enum : std::int32_t {
    UTIME_NOW = 0x3fffffff,
    UTIME_OMIT = 0x3ffffffe,
};
