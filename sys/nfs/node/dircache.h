/*
 * Where in a directory is a cookie? The server names positions in a directory by 64-bit cookies
 * that mean nothing to others. Directories are read in blocks, and for each position that a program
 * may come back to, the cache knows the block and the entry in it.
 *
 * Where programs can only keep 32 bits (NFSMNT_XLATECOOKIE), an entry also has a cookie of that
 * width. Its top byte is the entry's hash list. Such entries outlast the blocks: they are stale
 * then, and name the position still.
 *
 * An entry is in the cache, which is a reference, or only held by those who found it. What stands
 * in it is guarded by the interlock of the directory's vnode, like the cache.
 */
#pragma once

#include "lib/libkern/list.h"

struct nfsnode;
struct vnode;

inline constexpr int NFS_DIRCACHE_LISTS = 64;
inline constexpr int NFS_DIRCACHE_MAX = 585; /* entries of a directory */

enum : int {
    DCE_STALE = 1, /* `dc_state`: its block has to be read again */
};

struct nfs_dcentry {
    std::uint64_t dc_owncookie; /* of this position */
    std::uint64_t dc_blkcookie; /* of the start of its block */
    list_link<nfs_dcentry> dc_hash;
    tailq_link<nfs_dcentry> dc_age;
    std::uint32_t dc_xlatecookie;
    int dc_entryno; /* in the block */
    int dc_refcnt;
    int dc_state;
    bool dc_cached;
};

using nfs_dclist = list<nfs_dcentry, &nfs_dcentry::dc_hash>;
using nfs_dcqueue = tailq<nfs_dcentry, &nfs_dcentry::dc_age>;

/* Flags of nfs_invaldircache() */
enum : int {
    NFS_INVALDIRCACHE_FORCE = 0x1,   /* also what programs have 32-bit cookies of */
    NFS_INVALDIRCACHE_KEEPEOF = 0x2, /* the directory still ends where it did */
};

extern "C" {
extern nfs_dcentry dzero; /* cookie 0: the start of any directory. Not counted */

/* Programs get cookies of 32 bits, which stand for those of the server. */
bool nfs_translates_cookies(const vnode *);

void nfs_initdircache(vnode *);
void nfs_donedircache(vnode *); /* when the node goes */
void nfs_initdirxlatecookie(vnode *);

/*
 * With a reference, which goes back with nfs_putdircache(). Null: not known. `translated`: the
 * cookie is one of 32 bits.
 */
nfs_dcentry *nfs_searchdircache(vnode *, std::uint64_t cookie, bool translated);
nfs_dcentry *nfs_enterdircache(vnode *, std::uint64_t cookie, std::uint64_t block_cookie,
                               int entry);
void nfs_putdircache(nfsnode *, nfs_dcentry *);
void nfs_invaldircache(vnode *, int flags);
}
