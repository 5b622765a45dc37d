/*
 * Directories. They are read in blocks, each found in the buffer cache by the cookie at which it
 * starts. `b_dcookie` is that cookie until the block has been read, and the next block's then.
 *
 * A block holds entries as programs see them, but at the end of each record stands how to go on
 * reading behind it. No record crosses a boundary of NFS_DIRFRAGSIZ bytes.
 */
#pragma once

#include "abi/dirent.h"
#include "lib/libkern/byteorder.h"
#include "vfs/vnode/vnode.h"

struct uio;

inline constexpr int NFS_DIRBLKSIZ = 8192;
inline constexpr int NFS_DIRFRAGSIZ = 512;

/* The last bytes of a record: the position behind it. */
struct nfs_dirent_end {
    be32 unused;
    be32 translated; /* for programs that only keep 32 bits */
    be64 cookie;     /* the server's */
};
static_assert(sizeof(nfs_dirent_end) == 16);

inline nfs_dirent_end *nfs_end_of(dirent *entry)
{
    char *end = reinterpret_cast<char *>(entry) + entry->d_reclen;
    return reinterpret_cast<nfs_dirent_end *>(end) - 1;
}

extern "C" {
/* From as many blocks as the request has room for. */
int nfs_read_directory(vnode *, uio *, int flags);

/* Fill one block from `uio_offset` on, which becomes the next one's. */
int nfs_readdirrpc(vnode *, uio *, kauth_cred *);
int nfs_readdirplusrpc(vnode *, uio *, kauth_cred *); /* ENOTSUP: the server has no such call */
}
