/*
 * Operations that many file systems have alike: they put these into their lists instead of writing
 * their own.
 */
#pragma once

#include "vfs/mount/mount.h"
#include "vfs/vnode/vnode_lock.h"

extern "C" {
/* For any operation. */
int genfs_badop(void *);  /* panics: it must never come here */
int genfs_nullop(void *); /* 0 */
int genfs_einval(void *);
int genfs_ebadf(void *);
int genfs_enoioctl(void *);   /* EPASSTHROUGH */
int genfs_eopnotsupp(void *); /* also lets go of the vnodes, as the operation would have */

/* A file system has one of these two itself, and the other one from here. */
int genfs_access(vop_access_args *);
int genfs_accessx(vop_accessx_args *);

int genfs_abortop(vop_abortop_args *);
int genfs_erofs_link(vop_link_args *);
int genfs_fcntl(vop_fcntl_args *);
int genfs_kqfilter(vop_kqfilter_args *);
int genfs_mmap(vop_mmap_args *);
/* Of vnodes that never have pages. */
int genfs_null_putpages(vop_putpages_args *ap) RELEASES(ap->a_vp->v_uobj.vmobjlock);
int genfs_parsepath(vop_parsepath_args *);
int genfs_pathconf(vop_pathconf_args *);
int genfs_poll(vop_poll_args *); /* always ready */
int genfs_revoke(vop_revoke_args *);
int genfs_seek(vop_seek_args *);

/* The filters of genfs_kqfilter(), for others that are attached in another way. */
int filt_genfsread(knote *, long hint);
int filt_genfsvnode(knote *, long hint);

int genfs_statvfs(mount *, statvfs *);
int genfs_renamelock_enter(mount *mp) ACQUIRES(mp->mnt_renamelock); /* always 0 */
void genfs_renamelock_exit(mount *mp) RELEASES(mp->mnt_renamelock);
int genfs_suspendctl(mount *, int command);
}
