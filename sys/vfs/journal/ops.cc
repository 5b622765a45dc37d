/* The journal as the rest of the kernel sees it: its operations, and its settings. */
#include "abi/errno.h"
#include "kern/hook/module.h"
#include "kern/sysctl/functions.h"
#include "kern/sysctl/sysctl.h"
#include "vfs/journal/journal.h"
#include "vfs/journal/replay.h"
#include "vfs/journal/wapbl.h"

constinit const wapbl_ops wapbl_journal_ops = {
    .wo_wapbl_discard = wapbl_discard,
    .wo_wapbl_replay_isopen = wapbl_replay_isopen1,
    .wo_wapbl_replay_can_read = wapbl_replay_can_read,
    .wo_wapbl_replay_has_all = wapbl_replay_has_all,
    .wo_wapbl_replay_read = wapbl_replay_read,
    .wo_wapbl_add_buf = wapbl_add_buf,
    .wo_wapbl_remove_buf = wapbl_remove_buf,
    .wo_wapbl_resize_buf = wapbl_resize_buf,
    .wo_wapbl_begin = wapbl_begin,
    .wo_wapbl_end = wapbl_end,
    .wo_wapbl_junlock_assert = [](wapbl *wl) { KASSERT(!rw_write_held(&wl->wl_rwlock)); },
    .wo_wapbl_biodone = wapbl_biodone,
    .wo_wapbl_flush = wapbl_flush,
    .wo_wapbl_settle = wapbl_settle,
    .wo_wapbl_release = wapbl_register_deallocation,
    .wo_wapbl_register_inode = wapbl_register_inode,
    .wo_wapbl_unregister_inode = wapbl_unregister_inode,
    .wo_wapbl_has_room_for_inode = wapbl_has_room_for_inode,
    .wo_wapbl_has_failed = [](wapbl *wl) { return wl->wl_error != 0; },
};

void wapbl_sysctl_init(sysctllog **)
{
    static constexpr sysctl_item settings[] = {
        /* Around each header. */
        sysctl_switch(CTL_CREATE, "flush_disk_cache", &wapbl_flush_disk_cache),
        /* 1: tell how long each is; 2: and the flushes. */
        sysctl_switch(CTL_CREATE, "verbose_commit", &wapbl_verbose_commit),
        /* Headers go past the cache of disks that can do so. */
        sysctl_switch(CTL_CREATE, "allow_dpofua", &wapbl_allow_dpofua),
        /* Of 64 KiB, for each journal from now on. */
        sysctl_number<1>(CTL_CREATE, "journal_iobufs", &wapbl_journal_iobufs),
    };

    sysctl_create_group({.path = {CTL_VFS, CTL_CREATE}, .name = "wapbl"}, settings);
}

static int wapbl_modcmd(modcmd_t command, void *)
{
    switch (command) {
    case MODULE_CMD_INIT:
    case MODULE_CMD_FINI:
        return 0;
    default:
        return ENOTTY;
    }
}

constinit const modinfo wapbl_modinfo = {
    .mi_version = MODULE_VERSION,
    .mi_class = MODULE_CLASS_VFS,
    .mi_modcmd = wapbl_modcmd,
    .mi_name = "wapbl",
};
