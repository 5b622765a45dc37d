/* The Fast File System as a part of the kernel, with its settings. */
#include "kern/hook/module.h"
#include "abi/errno.h"
#include "kern/sysctl/functions.h"
#include "kern/sysctl/sysctl.h"
#include "ufs/ffs/ffs.h"
#include "ufs/ffs/mount.h"

enum : int { VFS_FFS = 1, FFS_LOG_CHANGEOPT = 5 };

void ffs_sysctl_setup(sysctllog **)
{
    // The first three have no variable behind them, just the handler sysctl_notavail, so their
    // numbers and names stay taken. log_changeopt alone stands for a variable of the kernel.
    static constexpr sysctl_item settings[] = {
        sysctl_setting(1, "doclusterread", nullptr, sysctl_notavail),
        sysctl_setting(2, "doclusterwrite", nullptr, sysctl_notavail),
        sysctl_setting(3, "doreallocblks", nullptr, sysctl_notavail),
        sysctl_switch(FFS_LOG_CHANGEOPT, "log_changeopt", &ffs_log_changeopt),
    };

    sysctl_create_group({.path = {CTL_VFS, VFS_FFS}, .name = "ffs"}, settings);
}

static int ffs_modcmd(modcmd_t command, void *)
{
    switch (command) {
    case MODULE_CMD_INIT:
        return vfs_attach(&ffs_vfsops);
    case MODULE_CMD_FINI:
        return vfs_detach(&ffs_vfsops);
    // Another command changes nothing and gets ENOTTY, which tells the caller that it is not
    // supported here.
    default:
        return ENOTTY;
    }
}

// The modules in mi_required have to be there before this one starts.
constinit const modinfo ffs_modinfo = {
    .mi_version = MODULE_VERSION,
    .mi_class = MODULE_CLASS_VFS,
    .mi_modcmd = ffs_modcmd,
    .mi_name = "ffs",
    .mi_required = "ufs,wapbl",
};
