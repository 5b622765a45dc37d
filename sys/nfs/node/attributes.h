/*
 * What is known of the attributes of a server's files.
 *
 * Nearly every reply of a server tells some. A node keeps the last ones for some seconds, longer
 * the older its file is. In version 3 a reply also tells how a file was just before the call
 * changed it: if that is how it was known here, the change is no reason to distrust what is cached.
 *
 * Replies are read in any order, some long after they came: whoever has looked up a file's name
 * waits for its lock before he takes the attributes. What they tell counts only if it is newer than
 * what is known. What was asked for after that had come is; of two replies that were on their way
 * at once the server's times decide. Where these are the same, the longer file is the newer one,
 * for only writes are under way together: after any other change, what was asked for before has no
 * say.
 *
 * Threads that write back pages load attributes without the vnode's lock. So the vnode's interlock
 * guards the record, and when it came.
 */
#pragma once

#include "nfs/nfsmount.h"
#include "nfs/node/nfsnode.h"
#include "nfs/rpc/message.h"

struct componentname;

/* Of transfers, which may have pages of the file busy: if it is shorter now, cut them off later. */
inline constexpr int NAC_NOTRUNC = 0x1;
/* Of calls that change the file while it is locked: nothing that was asked for before is newer. */
inline constexpr int NAC_CHANGED = 0x2;

extern "C" {
/* ENOENT: they are not known, or too old. */
int nfs_getattrcache(vnode *, vattr *);
int nfs_attrtimeo(const nfsmnt *, const nfsnode *); /* for how many seconds they are good */
void nfs_delayedtruncate(vnode *);

/* Cached names are good as long as the directory and the file do not change. Null: no such name. */
void nfs_cache_enter(vnode *directory, vnode *, const componentname *);

/*
 * The times from before a change, compared with those from after it. Not 0: the server's are not to
 * be relied on.
 */
int nfs_check_wccdata(nfsnode *, const timespec &ctime, const timespec &mtime, bool check);

void nfs_invalidate_attributes(nfsnode *); /* they have to be asked for from now on */
}

/*
 * From a reply to the node; then what is known to `vap`, unless that is null. `asked`: when the
 * request was sent. EFBIG: none of it.
 */
int nfs_loadattrcache(vnode *, const nfsv3_fattr *, const timespec &asked, vattr *vap, int flags);
int nfs_loadattrcache(vnode *, const nfsv2_fattr *, const timespec &asked, vattr *vap, int flags);

inline bool nfs_same_time(const timespec &a, const timespec &b)
{
    return a.tv_sec == b.tv_sec && a.tv_nsec == b.tv_nsec;
}

/* The same, as the next thing in a reply, whose error tells what is wrong with them. */
void nfsm_loadattrcache(nfs_reply &, vnode *, vattr *vap = nullptr, int flags = 0);
/* The same in version 3, where they may be missing. Were they there? */
bool nfsm_postop_attributes(nfs_reply &, vnode *, int flags = 0);
/*
 * What version 3 tells of a change. `check`: whether the times may be relied on. Is it known that
 * nobody else had written to the file since `n_mtime`?
 */
bool nfsm_wcc_data(nfs_reply &, vnode *, int flags, bool check);
