/* How directories of NFS servers are mounted and unmounted. */
#pragma once

#include "nfs/nfsmount.h"

struct modinfo;

/* A directory of a server, in the kernel's memory. */
struct nfs_remote {
    char path[90]; /* where it is mounted, for people */
    char host[90]; /* HOST:PATH, for people */
    std::uint8_t handle[NFS_MAX_HANDLE];
    int handle_size;
    mbuf *address; /* of the server. The mount takes it */
};

extern const modinfo nfs_modinfo;
extern vfsops nfs_vfsops;

int nfs_mount(mount *mp, user_ptr<const char> path, void *data, std::size_t *length)
    LETS_GO(mp->mnt_updating);
int nfs_unmount(mount *, int flags);
int nfs_mountroot();
int mountnfs(mount *, const nfs_args &, const nfs_remote &); /* what they have in common */

/* Unmounting begins by waiting for all who are at work here: by force, they do not wait either. */
int nfs_suspendctl(mount *, int command);
