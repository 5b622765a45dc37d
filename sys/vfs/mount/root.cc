/* The root file system, which everything else is mounted below. */
#include "vfs/mount/root.h"
#include "abi/errno.h"
#include "dev/root/root.h"
#include "dev/switch/number.h"
#include "dev/tree/device.h"
#include "kern/auth/cred.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "kern/hook/module.h"
#include "kern/process/proc.h"
#include "lib/libkern/string.h"
#include "vfs/mount/walk.h"
#include "vfs/name/cwd.h"
#include "vfs/vnode/vfs_impl.h"

// Finds and mounts the root file system at startup and makes its top directory the place where
// processes begin. vfs_mountroot() checks the class of the root device, opens it if it is a disk,
// and then has either the configured type or one type after another try to mount it. On success
// vfs_enter_root() sets `rootvnode` and the directories of the first processes; on failure a disk
// is closed again. `rootvp` is the disk's vnode, shared by the steps that open and close it.
constinit vnode *rootvnode = nullptr;
constinit vnode *rootvp = nullptr;
constinit time_t rootfstime = 0;

void setrootfstime(time_t time)
{
    rootfstime = time;
}

// The record comes back busy: one reference from the allocation, a second one and a transaction
// from vfs_busy(). The caller has to end both. The reference to the type passes to the mount.
int vfs_rootmountalloc(const char *type, const char *device, mount **mpp) HAS_IT_ALONE
{
    vfsops *vfs = vfs_getopsbyname(type);
    if (!vfs)
        return ENODEV;
    mount *mp = vfs_mountalloc(vfs, nullptr);
    // Cannot fail, since nobody else knows the new record and could have marked it as gone.
    [[maybe_unused]] const int error = vfs_busy(mp);
    KASSERT(error == 0);
    mp->mnt_flag = MNT_RDONLY;
    strlcpy(mp->mnt_stat.f_fstypename, vfs->vfs_name, sizeof(mp->mnt_stat.f_fstypename));
    strlcpy(mp->mnt_stat.f_mntonname, "/", sizeof(mp->mnt_stat.f_mntonname));
    strlcpy(mp->mnt_stat.f_mntfromname, device, sizeof(mp->mnt_stat.f_mntfromname));
    *mpp = mp;
    return 0;
}

// A missing device number or vnode is a panic, but a disk that does not open is reported to the
// caller, with the vnode's reference dropped.
static int open_root_device()
{
    if (rootdev == NODEV)
        panic("vfs_mountroot: rootdev not set for DV_DISK");
    if (bdevvp(rootdev, &rootvp))
        panic("vfs_mountroot: can't get vnode for rootdev");
    vn_lock(rootvp, LK_EXCLUSIVE | LK_RETRY);
    const int error = VOP_OPEN(rootvp, FREAD, FSCRED);
    VOP_UNLOCK(rootvp);
    if (error) {
        printf("vfs_mountroot: can't open root device\n");
        vrele(rootvp);
    }
    return error;
}

static void close_root_device()
{
    // VOP_CLOSE() wants the vnode locked, and the flags match those of the opening. vput() then
    // drops the lock and the reference from bdevvp().
    vn_lock(rootvp, LK_EXCLUSIVE | LK_RETRY);
    VOP_CLOSE(rootvp, FREAD, FSCRED);
    vput(rootvp);
}

static int mount_as(const char *type)
{
    vfsops *vfs = vfs_getopsbyname(type);
    if (!vfs)
        return EFTYPE;
    const int error = vfs->vfs_mountroot ? vfs->vfs_mountroot() : EFTYPE;
    // This reference covered the call alone; a mount that came of it has its own.
    vfs_delref(vfs);
    return error;
}

static int try_all_types(devclass root_class)
{
    int error = EFTYPE;
    // Returning true goes on to the next type, false stops. If the second of three types succeeds,
    // the third is not asked. The types' own errors are dropped, so a complete failure is EFTYPE.
    vfs_each_type([&](vfsops *vfs) {
        if (!vfs->vfs_mountroot || vfs->vfs_mountroot() != 0)
            return true;
        error = 0;
        aprint_normal("root file system type: %s\n", vfs->vfs_name);
        return false;
    });
    if (error == 0)
        return 0;

    if (vfs_list.empty()) {
        printf("WARNING: No file system modules have been loaded.\n");
    } else {
        printf("Supported file systems:");
        vfs_each_type([](vfsops *vfs) {
            printf(" %s", vfs->vfs_name);
            return true;
        });
        printf("\n");
    }
    printf("no file system for %s", device_xname(root_device));
    if (root_class == DV_DISK)
        printf(" (dev 0x%llx)", rootdev);
    printf("\n");
    return error;
}

/* It is the first one on the list, and stays there for ever. */
void vfs_enter_root() HAS_IT_ALONE
{
    {
        // The block ends the walk before modules are loaded below.
        mount_walk walk;
        mount *mp = walk.next();
        KASSERT_TEXT(mp, "mp != NULL");
        mp->mnt_flag |= MNT_ROOTFS;
        mutex_enter(&vfs_list_lock);
        // One more reference to the type, besides the one the mount has, and it is not given back
        // here.
        mp->mnt_op->vfs_refcount++;
        mutex_exit(&vfs_list_lock);
        if (int error = VFS_ROOT(mp, LK_NONE, &rootvnode))
            panic("cannot find root vnode, error=%d", error);
    }
    // The reference from VFS_ROOT() belongs to `rootvnode`; this second one is for `cwdi0`, and
    // init gets a third below if it has a record of its own.
    vref(rootvnode);
    cwdi0.cwdi_cdir = rootvnode;
    cwdi0.cwdi_rdir = nullptr;
    // Init may exist already, with a copy made before there was a root. If it shares `cwdi0`, it
    // is served by the lines above.
    if (initproc && initproc->p_cwdi != &cwdi0) {
        vref(rootvnode);
        initproc->p_cwdi->cwdi_cdir = rootvnode;
        initproc->p_cwdi->cwdi_rdir = nullptr;
    }
    module_load_vfs_init();
}

int vfs_mountroot()
{
    if (!root_device)
        panic("vfs_mountroot: root device unknown");
    const devclass root_class = ::device_class(root_device);
    switch (root_class) {
    case DV_IFNET:
        // A network interface has no device number, so one that is set contradicts the chosen
        // device.
        if (rootdev != NODEV)
            panic("vfs_mountroot: rootdev set for DV_IFNET (0x%llx -> %llu,%llu)", rootdev,
                  std::uint64_t{major(rootdev)}, std::uint64_t{minor(rootdev)});
        break;
    case DV_DISK:
        if (int error = open_root_device())
            return error;
        break;
    case DV_VIRTUAL:
        break;
    default:
        printf("%s: inappropriate for root file system\n", device_xname(root_device));
        return ENODEV;
    }

    // A configured type is the only one tried; there is no falling back to the others if it fails.
    const int error =
        strcmp(rootfstype, ROOT_FSTYPE_ANY) == 0 ? try_all_types(root_class) : mount_as(rootfstype);
    if (error == 0)
        vfs_enter_root();
    else if (root_class == DV_DISK)
        close_root_device();
    return error;
}
