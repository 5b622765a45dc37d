/*
 * A file of an NFS server while it is in memory: its handle, what is known of its attributes, and
 * what was written to it.
 *
 * A node is found by its handle and begins as VNON; the first attributes say what it is. They are
 * good for some seconds from `n_attrstamp` on. `n_size` is the size as this machine sees it, which
 * runs ahead of the server's while writes are on their way.
 *
 * The vnode's lock guards a node, but for: the flags of flushes and a directory's cookies, which
 * the vnode's interlock guards, and the two ranges of bytes, which `n_commitlock` does.
 */
#pragma once

#include "abi/nfs.h"
#include "kern/auth/cred.h"
#include "kern/base/annotations.h"
#include "kern/sync/atomic_flags.h"
#include "miscfs/genfs/node.h"
#include "nfs/node/dircache.h"
#include "vfs/mount/errand.h"
#include "vfs/vnode/vattr.h"

struct kauth_cred;
struct nfssillyrec;

/* `n_flag` */
enum : unsigned {
    NFLUSHWANT = 0x1,       /* somebody waits for a flush to end, */
    NFLUSHINPROG = 0x2,     /* which is this */
    NMODIFIED = 0x4,        /* there may be data that the server does not have */
    NACC = 0x100,           /* a device or FIFO was read, */
    NUPD = 0x200,           /* or written; */
    NCHG = 0x400,           /* the server must hear of it */
    NCUTTING = 0x800,       /* the server is told to cut all of it off: nothing goes there now */
    NTRUNCDELAYED = 0x1000, /* its pages still have to be cut to its size */
    NREMOVED = 0x2000,
    NCALLERCRED = 0x4000, /* transfers succeed with the caller's credential, not the owner's */
    NDIREOFKNOWN = 0x8000,
};

/* `n_commitflags` */
enum : int {
    NFS_COMMIT_PUSH_VALID = 0x1, /* there are bytes to be committed */
    NFS_COMMIT_DONE_VALID = 0x2, /* there are committed ones */
};

struct nfsnode {
    genfs_node n_genfs; /* first: the generic page I/O looks for it there */
    vnode *n_vnode;
    std::uint64_t n_size;
    atomic_flags n_flag;

    int n_fhsize;
    void *n_fhp; /* mostly `n_fh` */
    std::uint8_t n_fh[NFS_MAX_HANDLE];

    vattr *n_vattr;
    std::int64_t n_attrstamp; /* when they came; 0: ask again */
    timespec n_attrcame;      /* the same, by the time since start */
    timespec n_attrsince;     /* what was asked for before may be from before a change of ours */
    timespec n_mtime;         /* of the data that is cached here */
    std::int64_t n_ctime;     /* when the names of this file were cached */

    /* How often the server turned out to have another size of it, and a greater one. */
    unsigned n_resized;
    unsigned n_grown;

    /* The last answer to: may this caller do that? */
    std::int64_t n_accstamp; /* by the time since start; -1: none */
    kauth_cred *n_acccred;
    int n_accmode;
    int n_accerror;

    /* Who opened it last, for transfers that nobody asked for. Under the vnode's interlock. */
    kauth_cred *n_rcred;
    kauth_cred *n_wcred;

    /* Of files with data: what the server may still lose, and what it has on its disk. */
    kmutex n_commitlock;
    off_t n_commitlo GUARDED_BY(n_commitlock);
    off_t n_commithi GUARDED_BY(n_commitlock);
    off_t n_tocommitlo GUARDED_BY(n_commitlock);
    off_t n_tocommithi GUARDED_BY(n_commitlock);
    int n_commitflags GUARDED_BY(n_commitlock);
    unsigned n_restarts GUARDED_BY(n_commitlock); /* of the server, that all this is from */

    /* Of devices and FIFOs: when they were used here. */
    timespec n_mtim;
    timespec n_atim;

    /* Of files that were removed while they were open: the name that they have meanwhile. */
    nfssillyrec *n_sillyrename;

    /* Of directories. */
    timespec n_nctime; /* the directory's names were cached at this state of it */
    std::int64_t n_direofoffset;
    std::uint8_t n_dirverf[8];
    /* Null, or NFS_DIRCACHE_LISTS. */
    nfs_dclist *n_dirhashtbl WRITES_GUARDED_BY(n_vnode->v_interlock);
    nfs_dcqueue n_dirlru GUARDED_BY(n_vnode->v_interlock); /* the oldest first */
    /* Of the 32-bit cookies, for each list. */
    std::uint32_t *n_dirgens WRITES_GUARDED_BY(n_vnode->v_interlock);
    int n_dircount GUARDED_BY(n_vnode->v_interlock);
};

/* A file that was removed while it was in use: once it is not, its hidden name goes. */
struct nfssillyrec {
    errand sr_removal;
    kauth_cred *sr_cred; /* who removed it */
    vnode *sr_dvp;       /* with a reference */
    bool sr_instead;     /* it has no other name */
    int sr_namelen;
    char sr_name[24];
};

inline nfsnode *VTONFS(const vnode *vp)
{
    return static_cast<nfsnode *>(vp->v_data);
}
inline vnode *NFSTOV(const nfsnode *np)
{
    return np->n_vnode;
}

/* One of the two, for as long as a transfer takes: somebody else may open the file meanwhile. */
class nfs_transfer_cred
{
public:
    nfs_transfer_cred(const vnode *vp, kauth_cred *nfsnode::*which)
    {
        mutex_guard guard(*vp->v_interlock);
        cred_ = VTONFS(vp)->*which;
        kauth_cred_hold(cred_);
    }
    ~nfs_transfer_cred() { kauth_cred_free(cred_); }
    nfs_transfer_cred(const nfs_transfer_cred &) = delete;
    nfs_transfer_cred &operator=(const nfs_transfer_cred &) = delete;

    operator kauth_cred *() const { return cred_; }

private:
    kauth_cred *cred_;
};

extern "C" {
/* The node with that handle, its vnode locked and referenced. `lkflags`: more than LK_EXCLUSIVE. */
int nfs_nget1(mount *, const void *handle, int size, nfsnode **, int lkflags);
/*
 * The same for what the server says it has made in the locked directory. EEXIST: it is the
 * directory itself, or a folder that others use already.
 */
int nfs_get_new(vnode *directory, const void *handle, int size, nfsnode **);
int nfs_loadvnode(mount *, vnode *, const void *key, std::size_t length, const void **new_key);

void nfs_node_init();
void nfs_node_done();
}
