/*
 * Reading and writing the files of NFS mounts.
 *
 * Files are read and written through their pages, links and directories through buffers. Both end
 * in nfs_doio(), which calls the server. Whoever does not have to wait for that leaves it to the
 * "nfsio" threads: each serves the queue of one mount until it is empty.
 */
#pragma once

#include "nfs/nfsmount.h"
#include "vfs/vnode/vnode.h"

struct uio;

/* Flags of nfs_bioread() and nfs_flushstalebuf() */
inline constexpr int NFSBIO_CACHECOOKIES = 0x1;       /* remember where each entry lies */
inline constexpr int NFS_FLUSHSTALEBUF_MYWRITE = 0x1; /* what was written here is no reason */

extern "C" {
extern unsigned long nfs_commitsize; /* bytes of a file that wait for a COMMIT at most */

int nfs_write(vop_write_args *);
int nfs_readdir(vop_readdir_args *);
int nfs_getpages(vop_getpages_args *);
int nfs_strategy(vop_strategy_args *);

int nfs_bioread(vnode *, uio *, int ioflag, kauth_cred *, int flags);

/* Until nothing of a file is on its way. EINTR. */
int nfs_await_output(vnode *);
/* All of a file, to the server's disk. EINTR: the rest is still to be written. */
int nfs_write_back(vnode *);
/* The server has all of it? Then it counts as not modified. */
bool nfs_note_if_clean(vnode *);

/*
 * Forget buffers and pages, and the positions in a directory; with V_SAVE write them first.
 * `interruptible`: EINTR.
 */
int nfs_vinvalbuf(vnode *, int flags, kauth_cred *, lwp *, bool interruptible);
/* The same, if the file has changed on the server. */
int nfs_flushstalebuf(vnode *, kauth_cred *, lwp *, int flags);

/* Does the server exchange the halves of its cookies? Then set NMS_SWAPCOOKIE. */
void nfs_cookieheuristic(vnode *, int *flags, lwp *, kauth_cred *);

/* The threads. */
extern int nfs_niothreads; /* that are wanted for one mount; -1: nobody has said */
int nfs_set_niothreads(int);
int nfs_count_mounts(int change); /* they come or go, and threads with them */
int nfs_iodbusy(nfsmnt *);        /* how many serve this mount */
void nfs_iodinit();
void nfs_iodfini();
}
