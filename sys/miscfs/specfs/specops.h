/*
 * What is done with device nodes, whatever file system they are in. The file system joins its own
 * list to this one: it knows the node's owner, mode and times, and its lock.
 */
#pragma once

#include "miscfs/genfs/genfs.h"
#include "miscfs/genfs/pages.h"

extern "C" {
/* Each function takes the argument struct of one operation, and that is all vop<> is given in the
   list below to tell which operation it serves. */
int spec_lookup(vop_lookup_args *);
int spec_open(vop_open_args *);
int spec_close(vop_close_args *);
int spec_read(vop_read_args *);
int spec_write(vop_write_args *);
int spec_fdiscard(vop_fdiscard_args *);
int spec_ioctl(vop_ioctl_args *);
int spec_poll(vop_poll_args *);
int spec_kqfilter(vop_kqfilter_args *);
int spec_mmap(vop_mmap_args *);
int spec_fsync(vop_fsync_args *);
int spec_strategy(vop_strategy_args *);
int spec_bmap(vop_bmap_args *);
/* This one and spec_reclaim are not in specop_entries. A file system doesn't get them by joining
   the list: its own entries have to name them or call them. */
int spec_inactive(vop_inactive_args *);
int spec_reclaim(vop_reclaim_args *);
int spec_print(vop_print_args *);
int spec_pathconf(vop_pathconf_args *);
int spec_advlock(vop_advlock_args *);
}

/* vop_with names the argument struct because one generic function stands for several operations,
   as genfs_badop does for create, mkdir and readdir, which make no sense on a device node. Seeking
   goes to genfs_nullop, fallocate to genfs_eopnotsupp. The empty entry marks the end, so new ones
   go before it. */
inline constexpr vnodeopv_entry_desc specop_entries[] = {
    vop_default<vn_default_error>,
    vop<genfs_parsepath>,
    vop<spec_lookup>,
    vop_with<vop_create_args, genfs_badop>,
    vop_with<vop_mknod_args, genfs_badop>,
    vop<spec_open>,
    vop<spec_close>,
    vop<spec_read>,
    vop<spec_write>,
    vop_with<vop_fallocate_args, genfs_eopnotsupp>,
    vop<spec_fdiscard>,
    vop<genfs_fcntl>,
    vop<spec_ioctl>,
    vop<spec_poll>,
    vop<spec_kqfilter>,
    vop<genfs_revoke>,
    vop<spec_mmap>,
    vop<spec_fsync>,
    vop_with<vop_seek_args, genfs_nullop>,
    vop_with<vop_remove_args, genfs_badop>,
    vop_with<vop_link_args, genfs_badop>,
    vop_with<vop_rename_args, genfs_badop>,
    vop_with<vop_mkdir_args, genfs_badop>,
    vop_with<vop_rmdir_args, genfs_badop>,
    vop_with<vop_symlink_args, genfs_badop>,
    vop_with<vop_readdir_args, genfs_badop>,
    vop_with<vop_readlink_args, genfs_badop>,
    vop_with<vop_abortop_args, genfs_badop>,
    vop<spec_bmap>,
    vop<spec_strategy>,
    vop<spec_print>,
    vop<spec_pathconf>,
    vop<spec_advlock>,
    vop_with<vop_bwrite_args, vn_bwrite>,
    vop<genfs_getpages>,
    vop<genfs_putpages>,
    {},
};
