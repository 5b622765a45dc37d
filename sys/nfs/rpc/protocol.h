/*
 * The numbers of the NFS protocol, versions 2 and 3 (RFC 1094, RFC 1813), and of the remote
 * procedure calls that carry it (RFC 1057).
 */
#pragma once

#include "abi/nfs.h"
#include "lib/libkern/byteorder.h"

/* Words of RPC messages. */
inline constexpr std::uint32_t rpc_call = 0;
inline constexpr std::uint32_t rpc_reply = 1;
inline constexpr std::uint32_t rpc_vers = 2;
inline constexpr std::uint32_t rpc_msgaccepted = 0;
inline constexpr std::uint32_t rpc_msgdenied = 1;
inline constexpr std::uint32_t rpc_mismatch = 0;
inline constexpr std::uint32_t rpc_autherr = 1;
inline constexpr std::uint32_t rpc_auth_null = 0;
inline constexpr std::uint32_t rpc_auth_unix = 1;
inline constexpr std::uint32_t nfs_prog = 100003;
inline constexpr std::uint32_t nfs_true = 1;
inline constexpr std::uint32_t nfs_false = 0;
inline constexpr std::uint32_t nfs_xdrneg1 = 0xffffffff; /* an attribute that is not set */

/* What so many bytes take in a message: zeroes follow them up to a whole word. */
constexpr std::uint32_t xdr_rounded(std::uint32_t length)
{
    return (length + 3) & ~std::uint32_t{3};
}

/* Procedures, by their numbers in version 3. */
enum nfs_procedure : int {
    NFSPROC_NULL = 0,
    NFSPROC_GETATTR = 1,
    NFSPROC_SETATTR = 2,
    NFSPROC_LOOKUP = 3,
    NFSPROC_ACCESS = 4,
    NFSPROC_READLINK = 5,
    NFSPROC_READ = 6,
    NFSPROC_WRITE = 7,
    NFSPROC_CREATE = 8,
    NFSPROC_MKDIR = 9,
    NFSPROC_SYMLINK = 10,
    NFSPROC_MKNOD = 11,
    NFSPROC_REMOVE = 12,
    NFSPROC_RMDIR = 13,
    NFSPROC_RENAME = 14,
    NFSPROC_LINK = 15,
    NFSPROC_READDIR = 16,
    NFSPROC_READDIRPLUS = 17,
    NFSPROC_FSSTAT = 18,
    NFSPROC_FSINFO = 19,
    NFSPROC_PATHCONF = 20,
    NFSPROC_COMMIT = 21,
    NFSPROC_NOOP = 22,
    NFS_NPROCS = 23,
};

inline constexpr int NFS_V2_HANDLE = 32; /* bytes: always. In version 3 up to NFS_MAX_HANDLE */
inline constexpr int NFS_MAX_NAME = 255;
inline constexpr int NFS_MAX_LINK_TEXT = 1024; /* of a symbolic link's text */

/* ACCESS */
enum : std::uint32_t {
    NFS_ACCESS_READ = 0x1,
    NFS_ACCESS_LOOKUP = 0x2,
    NFS_ACCESS_MODIFY = 0x4,
    NFS_ACCESS_EXTEND = 0x8,
    NFS_ACCESS_DELETE = 0x10,
    NFS_ACCESS_EXECUTE = 0x20,
};

/* WRITE: what the server does before it answers. */
enum : int {
    NFS_WRITE_UNSTABLE = 0, /* nothing: a COMMIT must follow */
    NFS_WRITE_DATASYNC = 1,
    NFS_WRITE_FILESYNC = 2,
};

/* CREATE: what if there is such a name? */
enum : std::uint32_t {
    NFS_CREATE_UNCHECKED = 0,
    NFS_CREATE_GUARDED = 1,
    NFS_CREATE_EXCLUSIVE = 2,
};

/* Times to be set. */
enum : std::uint32_t {
    NFS_TIME_DONT_CHANGE = 0,
    NFS_TIME_SET_TO_SERVER = 1,
    NFS_TIME_SET_TO_CLIENT = 2,
};

/* Times as version 3 has them: nanoseconds; and version 2: microseconds, all ones for none. */
struct nfs_wire_time {
    be32 seconds;
    be32 fraction;
};

/* The attributes of a file, in version 3 */
struct nfsv3_fattr {
    be32 type;
    be32 mode;
    be32 nlink;
    be32 uid;
    be32 gid;
    be64 size;
    be64 used;
    be32 rdev_major;
    be32 rdev_minor;
    be64 fsid;
    be64 fileid;
    nfs_wire_time atime;
    nfs_wire_time mtime;
    nfs_wire_time ctime;
};
static_assert(sizeof(nfsv3_fattr) == 84);

/* and in version 2. */
struct nfsv2_fattr {
    be32 type;
    be32 mode;
    be32 nlink;
    be32 uid;
    be32 gid;
    be32 size;
    be32 blocksize;
    be32 rdev;
    be32 blocks;
    be32 fsid;
    be32 fileid;
    nfs_wire_time atime;
    nfs_wire_time mtime;
    nfs_wire_time ctime;
};
static_assert(sizeof(nfsv2_fattr) == 68);

/* What version 3 tells of a file before a change: is our copy of the file from just then? */
struct nfsv3_wcc_attr {
    be64 size;
    nfs_wire_time mtime;
    nfs_wire_time ctime;
};
static_assert(sizeof(nfsv3_wcc_attr) == 24);
