/* The NFS client as a part of the kernel, with its settings. */
#include "kern/hook/module.h"
#include "abi/errno.h"
#include "kern/sysctl/functions.h"
#include "kern/sysctl/sysctl.h"
#include "nfs/io/io.h"
#include "nfs/mount.h"
#include "nfs/rpc/request.h"

// These numbers make up the sysctl names by which programs ask, so they have to stay as they are.
enum : int { VFS_NFS = 2, NFS_NFSSTATS = 1, NFS_IOTHREADS = 2 };

static int sysctl_vfs_nfs_iothreads(const sysctl_request *request, const sysctlnode *node)
{
    // It starts as the present number, which is what a mere reader gets. Only when a new value has
    // come in is nfs_set_niothreads() called, and its result is then the answer; otherwise `error`
    // is.
    int wanted = nfs_niothreads, error;

    return sysctl_new_int(request, node, &wanted, &error) ? nfs_set_niothreads(wanted) : error;
}

void nfs_sysctl_init(sysctllog **)
{
    // The node comes first, because the two items below hang under it.
    sysctl_create_item({CTL_VFS, VFS_NFS}, {VFS_NFS, "nfs", CTLTYPE_NODE});
    sysctl_create_item({CTL_VFS, VFS_NFS, NFS_NFSSTATS}, {.number = NFS_NFSSTATS,
                                                          .name = "nfsstats",
                                                          .type = CTLTYPE_STRUCT,
                                                          .flags = CTLFLAG_READWRITE,
                                                          .data = &nfsstats,
                                                          .size = sizeof(nfsstats)});
    sysctl_create_item({CTL_VFS, VFS_NFS, NFS_IOTHREADS}, {.number = NFS_IOTHREADS,
                                                           .name = "iothreads",
                                                           .type = CTLTYPE_INT,
                                                           .flags = CTLFLAG_READWRITE,
                                                           .handler = sysctl_vfs_nfs_iothreads});
}

static int nfs_modcmd(modcmd_t command, void *)
{
    // What vfs_attach() or vfs_detach() says is passed on, so a failure there is the module's
    // failure too. ENOTTY is the customary answer to a command that a module does not know.
    switch (command) {
    case MODULE_CMD_INIT:
        return vfs_attach(&nfs_vfsops);
    case MODULE_CMD_FINI:
        return vfs_detach(&nfs_vfsops);
    default:
        return ENOTTY;
    }
}

constinit const modinfo nfs_modinfo = {
    .mi_version = MODULE_VERSION,
    .mi_class = MODULE_CLASS_VFS,
    .mi_modcmd = nfs_modcmd,
    .mi_name = "nfs",
};
