/* What is done with files, directories, links and nodes of a volume. */
#pragma once

#include "vfs/vnode/vnode_ops.h"

/* Declares the operations on nodes, nearly all of which take one argument record and return an
   int; names.cc and rename.cc define those that make, link, rename and remove names. */
int ufs_create(vop_create_args *);
int ufs_mknod(vop_mknod_args *);
int ufs_mkdir(vop_mkdir_args *);
int ufs_symlink(vop_symlink_args *);
int ufs_link(vop_link_args *);
int ufs_remove(vop_remove_args *);
int ufs_rmdir(vop_rmdir_args *);
/* Defined in rename.cc and handed on to the generic genfs rename code, which calls back for the
   single steps. */
int ufs_rename(vop_rename_args *);
int ufs_whiteout(vop_whiteout_args *);

int ufs_open(vop_open_args *);
int ufs_close(vop_close_args *);
int ufs_accessx(vop_accessx_args *);
int ufs_access(vnode *, int accmode, kauth_cred *); /* the same, for the volume's own use */
int ufs_getattr(vop_getattr_args *);
int ufs_setattr(vop_setattr_args *);
int ufs_mmap(vop_mmap_args *);
int ufs_readlink(vop_readlink_args *);
int ufs_strategy(vop_strategy_args *);
int ufs_print(vop_print_args *);
int ufs_pathconf(vop_pathconf_args *);
int ufs_inactive(vop_inactive_args *);

int ufsfifo_close(vop_close_args *);
int ufsfifo_read(vop_read_args *);
int ufsfifo_write(vop_write_args *);
int ufsspec_close(vop_close_args *);
int ufsspec_read(vop_read_args *);
int ufsspec_write(vop_write_args *);
