/* A mounted file system: its flags and what it tells of itself. */
#pragma once

#include "abi/types.h"

enum : std::uint32_t {
    MNT_RDONLY = 0x1,
    MNT_SYNCHRONOUS = 0x2,
    MNT_NOEXEC = 0x4,
    MNT_NOSUID = 0x8,
    MNT_NODEV = 0x10,
    MNT_UNION = 0x20,
    MNT_ASYNC = 0x40,
    MNT_EXRDONLY = 0x80,
    MNT_EXPORTED = 0x100,
    MNT_DEFEXPORTED = 0x200,
    MNT_EXPORTANON = 0x400,
    MNT_EXKERB = 0x800,
    MNT_POSIX1EACLS = 0x800,
    MNT_LOCAL = 0x1000,
    MNT_QUOTA = 0x2000,
    MNT_ROOTFS = 0x4000,
    MNT_NOCOREDUMP = 0x8000,
    MNT_UPDATE = 0x10000, /* these three are requests: change, and */
    MNT_RELATIME = 0x20000,
    MNT_RELOAD = 0x40000, /* read again what a check has changed */
    MNT_FORCE = 0x80000,
    MNT_IGNORE = 0x100000,
    MNT_NFS4ACLS = 0x200000,
    MNT_GETARGS = 0x400000, /* a request as well */
    MNT_DISCARD = 0x800000,
    MNT_EXTATTR = 0x1000000,
    MNT_LOG = 0x2000000,
    MNT_NOATIME = 0x4000000,
    MNT_EXNORESPORT = 0x8000000,
    MNT_EXPUBLIC = 0x10000000,
    MNT_SYMPERM = 0x20000000,
    MNT_NODEVMTIME = 0x40000000,
    MNT_SOFTDEP = 0x80000000,
};

struct fsid_t {
    std::int32_t val[2];
};

struct statvfs {
    std::uint32_t f_flag;
    std::uint32_t f_bsize;
    std::uint32_t f_frsize; /* the unit of the block counts */
    std::uint32_t f_iosize;
    std::uint64_t f_blocks;
    std::uint64_t f_bfree;
    std::int64_t f_bavail; /* to ordinary users */
    std::uint64_t f_bresvd;
    std::uint64_t f_files;
    std::uint64_t f_ffree;
    std::uint64_t f_favail;
    std::uint64_t f_fresvd;
    std::uint64_t f_syncreads;
    std::uint64_t f_syncwrites;
    std::uint64_t f_asyncreads;
    std::uint64_t f_asyncwrites;
    fsid_t f_fsidx;
    std::uint32_t f_fsid;
    std::uint32_t f_namemax;
    uid_t f_owner;
    std::uint32_t f_spare[9];
    char f_fstypename[32];
    char f_mntonname[1024];
    char f_mntfromname[1024];
    char f_mntfromlabel[1024];
};
static_assert(sizeof(statvfs) == 3272 && offsetof(statvfs, f_fstypename) == 168);
