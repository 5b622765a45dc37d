/*
 * What is known of the attributes of a server's files.
 *
 * Nearly every reply of a server tells some. A node keeps the last ones for some seconds, longer
 * the older its file is. In version 3 a reply also tells how a file was just before the call
 * changed it: if that is how it was known here, the change is no reason to distrust what is cached.
 *
 * Threads that write back pages load attributes without the vnode's lock. So the vnode's interlock
 * guards the record, and when it came.
 */
#pragma once

#include "nfs/nfsmount.h"
#include "nfs/node/nfsnode.h"
#include "nfs/rpc/message.h"

struct componentname;

/*
 * Of transfers, which may have pages of the file busy: if it is shorter now, cut them off later.
 * What is older than the attributes that are known does not count.
 */
inline constexpr int NAC_NOTRUNC = 0x1;

/* What a reply said of a file that the call changed, or failed to change. */
struct nfs_change {
    bool attributes; /* it told the new ones */
    bool expected;   /* and nobody else had written to the file since `n_mtime` */
};

extern "C" {
/* ENOENT: they are not known, or too old. */
int nfs_getattrcache(vnode *, vattr *);
bool nfs_has_attributes(const vnode *);             /* would it know them? */
int nfs_attrtimeo(const nfsmnt *, const nfsnode *); /* for how many seconds they are good */
void nfs_delayedtruncate(vnode *);

/* Cached names are good as long as the directory and the file do not change. Null: no such name. */
void nfs_cache_enter(vnode *directory, vnode *, const componentname *);

/*
 * The times from before a change, compared with those from after it. Not 0: the server's are not to
 * be relied on.
 */
int nfs_check_wccdata(nfsnode *, const timespec &ctime, const timespec &mtime, bool check);
}

/* From a reply to the node, and to `vap` unless that is null. EFBIG: none of it. */
int nfs_loadattrcache(vnode *, const nfsv3_fattr *, vattr *vap, int flags);
int nfs_loadattrcache(vnode *, const nfsv2_fattr *, vattr *vap, int flags);

inline bool nfs_same_time(const timespec &a, const timespec &b)
{
    return a.tv_sec == b.tv_sec && a.tv_nsec == b.tv_nsec;
}
inline void nfs_invalidate_attributes(nfsnode *np)
{
    np->n_attrstamp = 0;
}

/* The same, as the next thing in a reply, whose error tells what is wrong with them. */
void nfsm_loadattrcache(nfs_reply &, vnode *, vattr *vap = nullptr, int flags = 0);
/* The same in version 3, where they may be missing. Were they there? */
bool nfsm_postop_attributes(nfs_reply &, vnode *, int flags = 0);
/* What version 3 tells of a change. `check`: whether the times may be relied on. */
nfs_change nfsm_wcc_data(nfs_reply &, vnode *, int flags, bool check);
