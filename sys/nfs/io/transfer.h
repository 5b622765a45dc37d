/*
 * The calls that move the data of files: READ, WRITE and COMMIT.
 *
 * Version 3 may keep what it is sent in memory for a while. Such an unstable write is safe only
 * once a COMMIT has covered it, and if the server gave the same verifier each time: with another
 * one it has restarted, and may have forgotten all that was not committed. Whoever hears of a new
 * verifier calls nfs_clearcommit(), but only after letting go of `nm_verflock`: whoever writes or
 * commits reads that.
 */
#pragma once

#include "vfs/vnode/vnode.h"

struct uio;

/* Not an error of the server's: it has another verifier. */
inline constexpr int NFSERR_STALEWRITEVERF = 30001;

extern "C" {
/* Less than was asked for: the file ends there. */
int nfs_readrpc(vnode *, uio *);

/*
 * Write one buffer. `*stability` is how safe it has to be, NFS_WRITE_UNSTABLE and its like, and
 * then how safe all of it is. Where nobody can change the buffer, `is_protected`, packets refer to
 * it until the call returns. After an error `uio_resid` is what the server has not taken.
 */
int nfs_writerpc(vnode *, uio *, int *stability, bool is_protected, bool *restarted);

/* 0, an error, or NFSERR_STALEWRITEVERF. */
int nfs_commit(vnode *, off_t, off_t length, lwp *);
}
