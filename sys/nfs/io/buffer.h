/*
 * Buffers of NFS files: those of the cache, with directories and the texts of links, and those
 * through which the pages of regular files come and go.
 */
#pragma once

#include "vfs/vnode/vnode.h"

extern "C" {
/*
 * Carry out the buffer's transfer and end it with biodone(): unless it is the cache's, it may be
 * gone then.
 */
int nfs_doio(buf *);

/* Leave it to an "nfsio" thread. An error: it is still the caller's. */
int nfs_asyncio(buf *);
extern kmutex nfs_iodlist_lock;
extern int nfs_numasync WRITES_GUARDED_BY(nfs_iodlist_lock); /* how many threads there are */

/* A block of the cache. Null: a signal came. */
buf *nfs_getcacheblk(vnode *, daddr_t, int size, lwp *);
}

/*
 * Write the pages behind a buffer. 0: all of them are safe, or still dirty and marked; see
 * nfs/node/commit.h.
 */
int nfs_write_pages(buf *);
