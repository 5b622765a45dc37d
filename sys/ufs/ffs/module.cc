/* The Fast File System as a part of the kernel, with its settings. */
#include "kern/hook/module.h"
#include "abi/errno.h"
#include "kern/sysctl/functions.h"
#include "kern/sysctl/sysctl.h"
#include "ufs/ffs/ffs.h"
#include "ufs/ffs/mount.h"

enum : int { VFS_FFS = 1, FFS_LOG_CHANGEOPT = 5 };

void ffs_sysctl_setup(sysctllog **log)
{
    const sysctlnode *ffs = nullptr;
    sysctl_createv({.log = log,
                    .created = &ffs,
                    .path = {CTL_VFS, VFS_FFS},
                    .name = "ffs",
                    .type = CTLTYPE_NODE,
                    .flags = CTLFLAG_PERMANENT});
    static constexpr struct {
        int number;
        const char *name;
    } absent[] = {{1, "doclusterread"}, {2, "doclusterwrite"}, {3, "doreallocblks"}};
    for (const auto &[number, name] : absent)
        sysctl_createv({.log = log,
                        .parent = &ffs,
                        .path = {number},
                        .name = name,
                        .type = CTLTYPE_INT,
                        .flags = CTLFLAG_PERMANENT | CTLFLAG_READWRITE,
                        .handler = sysctl_notavail});
    sysctl_createv({.log = log,
                    .parent = &ffs,
                    .path = {FFS_LOG_CHANGEOPT},
                    .name = "log_changeopt",
                    .type = CTLTYPE_INT,
                    .flags = CTLFLAG_PERMANENT | CTLFLAG_READWRITE,
                    .data = &ffs_log_changeopt});
}

static int ffs_modcmd(modcmd_t command, void *)
{
    switch (command) {
    case MODULE_CMD_INIT:
        return vfs_attach(&ffs_vfsops);
    case MODULE_CMD_FINI:
        return vfs_detach(&ffs_vfsops);
    default:
        return ENOTTY;
    }
}

constinit const modinfo ffs_modinfo = {
    .mi_version = MODULE_VERSION,
    .mi_class = MODULE_CLASS_VFS,
    .mi_modcmd = ffs_modcmd,
    .mi_name = "ffs",
    .mi_required = "ufs,wapbl",
};
