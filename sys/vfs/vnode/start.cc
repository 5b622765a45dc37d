/* Brings the file layer up, before any device is there to mount a file system from. */
#include "abi/errno.h"
#include "kern/auth/kauth.h"
#include "kern/base/assert.h"
#include "kern/hook/module.h"
#include "kern/sysctl/sysctl.h"
#include "vfs/mount/hooks.h"
#include "vfs/mount/root.h"
#include "vfs/name/dirhash.h"
#include "vfs/vnode/dead.h"
#include "vfs/vnode/fifo.h"
#include "vfs/vnode/spec.h"
#include "vfs/vnode/vfs_impl.h"
#include "vfs/vnode/vnode.h"
#include "vfs/vnode/vnode_impl.h"

constinit int vfs_magiclinks = 0;
constinit int vfs_timestamp_precision = 3;
// Null until vfsinit() has run, so no path buffer can be taken before.
constinit pool_cache_of<path_buffer> *pnbuf_cache = nullptr;

static constinit sysctllog *vfs_sysctllog = nullptr;

/* Vectors that belong to no type of file system. */
static constinit const vnodeopv_desc *const vfs_special_vnodeopv_descs[] = {
    &dead_vnodeop_opv_desc, &spec_vnodeop_opv_desc, &fifo_vnodeop_opv_desc, nullptr};

// Programs may ask for a setting by number instead of by name, so these have to stay as they are.
enum : int {
    KERN_MAXVNODES = 5,
    KERN_VNODE = 13,
    VFS_GENERIC = 0,
    VFS_MAGICLINKS = 4,
    VFS_TIMESTAMP_PRECISION = 5,
};

static void create_vnode_settings()
{
    const sysctl_item kern[] = {
        {.number = KERN_MAXVNODES,
         .name = "maxvnodes",
         .type = CTLTYPE_INT,
         .flags = CTLFLAG_READWRITE,
         .data = &desiredvnodes,
         .handler = sysctl_kern_maxvnodes},
        {.number = KERN_VNODE,
         .name = "vnode",
         .type = CTLTYPE_STRUCT,
         .handler = sysctl_kern_vnode},
    };
    sysctl_create_items(CTL_KERN, kern);
    static constexpr sysctl_item generic[] = {
        {.number = CTL_CREATE,
         .name = "fstypes",
         .type = CTLTYPE_STRING,
         .handler = sysctl_vfs_generic_fstypes},
        sysctl_switch(VFS_MAGICLINKS, "magiclinks", &vfs_magiclinks),
        sysctl_number<0>(VFS_TIMESTAMP_PRECISION, "timestamp_precision", &vfs_timestamp_precision),
    };
    sysctl_create_group({.log = &vfs_sysctllog, .path = {CTL_VFS, VFS_GENERIC}, .name = "generic"},
                        generic);
}

/* Anybody may see how a file system was mounted, and mount a device that they may use. */
static int mount_listener_cb(kauth_cred *cred, std::uint64_t action, void *, void *request, void *,
                             void *device, void *mode)
{
    // To defer is not to refuse: the decision is left to the other listeners.
    if (action != KAUTH_SYSTEM_MOUNT)
        return KAUTH_RESULT_DEFER;
    // Listeners get their arguments as untyped pointers. The request and the mode are plain
    // numbers carried in them, while the device is a real pointer.
    switch (reinterpret_cast<std::uintptr_t>(request)) {
    case KAUTH_REQ_SYSTEM_MOUNT_GET:
        return KAUTH_RESULT_ALLOW;
    case KAUTH_REQ_SYSTEM_MOUNT_DEVICE:
        if (VOP_ACCESS(static_cast<vnode *>(device), int(reinterpret_cast<std::intptr_t>(mode)),
                       cred) == 0)
            return KAUTH_RESULT_ALLOW;
        // Who may not access the device is not refused here either; another listener can still
        // allow the mount.
        [[fallthrough]];
    default:
        return KAUTH_RESULT_DEFER;
    }
}

// Both MNT_NODEV and MNT_NOSUID have to be asked for: with only one of them the result is EPERM.
// If the mount already has MNT_NOEXEC, the flags must repeat it, so that it cannot be dropped. An
// exported mount is turned down whatever else is set.
int usermount_common_policy(mount *mp, unsigned long flags)
{
    constexpr unsigned long harmless = MNT_NODEV | MNT_NOSUID;
    if (flags & MNT_EXPORTED || (flags & harmless) != harmless ||
        (mp->mnt_flag & MNT_NOEXEC && !(flags & MNT_NOEXEC)))
        return EPERM;
    return 0;
}

// syncer_init() sets up the lock of the worklist, which has to exist before a vnode can be put
// there.
static void vntblinit()
{
    syncer_init();
    vfs_mount_sysinit();
    vfs_vnode_sysinit();
}

// The order matters: caches, the special operation vectors and the hooks are there before the
// modules of the VFS class start, so that a file system among them finds these in place.
void vfsinit()
{
    create_vnode_settings();
    pnbuf_cache = pool_cache_init<path_buffer>({.name = "pnbufpl"});
    KASSERT_TEXT(pnbuf_cache, "pnbuf_cache != NULL");
    vntblinit();
    nchinit();
    vfs_opv_init(vfs_special_vnodeopv_descs);
    dirhash_init();
    vfs_hooks_init();
    kauth_listen_scope("org.quarix.kauth.system", mount_listener_cb, nullptr);
    module_init_class(MODULE_CLASS_VFS);
    vfs_evfilt_fs_init();
}
