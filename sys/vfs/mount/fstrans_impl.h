/* What is known of each mount, and of each thread that has been in it. */
#pragma once

#include "kern/sync/mutex.h"
#include "lib/libkern/list.h"
#include "vfs/mount/fstrans_record.h"

struct buf;

struct cow_handler {
    list_link<cow_handler> ch_list;
    int (*ch_func)(void *, buf *, bool);
    void *ch_arg;
};

struct fstrans_mount_info {
    volatile fstrans_state fmi_state;
    unsigned fmi_ref_cnt;
    bool fmi_gone;     /* only its last reference is waited for */
    bool fmi_draining; /* a suspension waits for others to leave */
    volatile bool fmi_cow_change;
    list_link<fstrans_mount_info> fmi_hash;
    list<cow_handler, &cow_handler::ch_list> fmi_cow_handler;
    mount *fmi_mount;
    fstrans_mount_info *fmi_lower_info; /* of the mount at the bottom of a stack; or null */
    lwp *fmi_owner;                     /* who suspended it */
};

struct fstrans_lwp_info : fstrans_lwp_head {
    fstrans_lwp_info *fli_succ; /* of the same thread */
    lwp *fli_self;              /* null: free */
    fstrans_mount_info *fli_mountinfo;
    /* Of the mount at the bottom of a stack: counts the transactions, and is further ahead. */
    fstrans_lwp_info *fli_alias;
    int fli_alias_cnt;
    volatile int fli_cow_cnt;
    list_link<fstrans_lwp_info> fli_list;
};

using mount_info_list = list<fstrans_mount_info, &fstrans_mount_info::fmi_hash>;

extern kmutex fstrans_lock; /* all records, and all waits */

/* Null: unknown. */
extern "C" fstrans_mount_info *fstrans_find_info(const mount *) REQUIRES(fstrans_lock);
