/* How files of a volume come into memory, and how they leave it. */
#pragma once

#include "ufs/ufs/inode.h"

/* The device that a node stands for. */
inline dev_t ufs_rdev(const inode *ip)
{
    const std::int64_t number = ip->i_din.db[0];
    return ip->i_ump->um_ufs1 ? std::uint32_t(number) : dev_t(number);
}

void ufs_enter_id(vnode *); /* the name cache checks owner and mode itself */

int ffs_loadvnode(mount *, vnode *, const void *key, std::size_t length, const void **new_key);
int ffs_newvnode(mount *, vnode *directory, vnode *, vattr *, kauth_cred *, void *extra,
                 std::size_t *key_length, const void **new_key);
int ffs_reload_inode(inode *, bool *is_gone); /* its file, while somebody has it */
int ffs_reclaim(vop_reclaim_args *);

/* A long file is cut in pieces, each in a transaction of its own. */
int ufs_truncate_retry(vnode *, int ioflag, std::uint64_t length, kauth_cred *);

/* For each kind of volume that has such files; the first one begins, the last one ends. */
void ufs_init();
void ufs_done();
extern const struct modinfo ufs_modinfo;
