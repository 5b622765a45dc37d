/*
 * The files of NFS mounts: what their vnodes do, but for reading and writing, and the calls that
 * this takes.
 */
#pragma once

#include "nfs/nfsmount.h"
#include "nfs/node/nfsnode.h"
#include "vfs/vnode/vnode.h"

struct uio;

extern vnodeop_t *nfsv2_vnodeop_p, *spec_nfsv2nodeop_p, *fifo_nfsv2nodeop_p;
extern const vnodeopv_desc *const nfs_vnodeopv_descs[];

extern "C" {
/* Names and what they stand for. */
int nfs_lookup(vop_lookup_args *);
int nfs_create(vop_create_args *);
int nfs_mknod(vop_mknod_args *);
int nfs_mkdir(vop_mkdir_args *);
int nfs_symlink(vop_symlink_args *);
int nfs_link(vop_link_args *);
int nfs_remove(vop_remove_args *);
int nfs_rmdir(vop_rmdir_args *);
int nfs_rename(vop_rename_args *);

/* Files. */
int nfs_open(vop_open_args *);
int nfs_close(vop_close_args *);
int nfs_access(vop_access_args *);
int nfs_getattr(vop_getattr_args *);
int nfs_setattr(vop_setattr_args *);
int nfs_fsync(vop_fsync_args *);
int nfs_read(vop_read_args *);
int nfs_readlink(vop_readlink_args *);
int nfs_kqfilter(vop_kqfilter_args *);
int nfs_pathconf(vop_pathconf_args *);

/* Devices and FIFOs. */
int nfsspec_access(vop_access_args *); /* by owner and mode; also of files in version 2 */
int nfsspec_close(vop_close_args *);
int nfsspec_read(vop_read_args *);
int nfsspec_write(vop_write_args *);
int nfsfifo_close(vop_close_args *);
int nfsfifo_read(vop_read_args *);
int nfsfifo_write(vop_write_args *);

int nfs_inactive(vop_inactive_args *);
int nfs_reclaim(vop_reclaim_args *);

/*
 * One LOOKUP. `found` may be null: is there such a name? If it points to null, it gets the node:
 * locked and referenced, of a new file. If it points to a node, that one has the name now, and gets
 * the handle and the attributes that the server has for it.
 */
int nfs_lookitup(vnode *directory, const char *name, std::size_t length, kauth_cred *, lwp *,
                 nfsnode **found);
int nfs_readlinkrpc(vnode *, uio *, kauth_cred *); /* the text of a symbolic link */
int nfs_setattrrpc(vnode *, const vattr *, kauth_cred *, lwp *);
int nfs_fsinfo(nfsmnt *, vnode *, kauth_cred *, lwp *); /* what the server can take */

int nfs_removerpc(vnode *directory, const char *name, std::size_t length, kauth_cred *, lwp *);
int nfs_removeit(const nfssillyrec *);
void nfs_remove_hidden_names(mount *); /* of files in use, when the mount goes by force */

void nfs_kqinit();
void nfs_kqfini();
}
