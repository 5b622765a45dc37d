/* File systems in memory are mounted; all else is done as for a volume on a disk. */
#include "abi/errno.h"
#include "abi/ufs.h"
#include "dev/switch/number.h"
#include "kern/hook/module.h"
#include "kern/sysctl/functions.h"
#include "kern/sysctl/sysctl.h"
#include "kern/thread/lwp.h"
#include "miscfs/genfs/genfs.h"
#include "ufs/ffs/mount.h"
#include "ufs/mfs/mfs.h"
#include "ufs/ufs/lifecycle.h"
#include "uvm/uio.h"

// Lets a region of process memory be mounted as if it were a disk. A mount checks its arguments,
// makes a block device vnode under a fresh minor number, hangs the memory image from it and hands
// it to the FFS mount code. The operations table sends most later work straight to FFS, UFS and
// genfs functions. Module commands attach and detach that table, and its init has to run before a
// mount, which takes mfs_lock.
constinit kmutex mfs_lock = {};
static constinit int mfs_minor GUARDED_BY(mfs_lock) = 1; /* of the next device */

static constexpr int MFS_MAJOR = 255; /* no driver has it */

static int tell_arguments(const mount *mp, mfs_mount_args *args, std::size_t *length)
{
    // Without a ufsmount, or with no node on the device's vnode, there is nothing to tell and the
    // answer is EIO.
    const ufsmount *ump = VFSTOUFS(mp);
    const auto *node = ump ? static_cast<const mfs_node *>(ump->um_devvp->v_data) : nullptr;
    if (!node)
        return EIO;
    *args = {.base = node->mfs_base, .size = node->mfs_size};
    *length = sizeof(*args);
    return 0;
}

static int update_mount(mount *mp) REQUIRES(mp->mnt_updating)
{
    // Acts only where the present state differs from the wanted one: asking a read-only volume to
    // become read-only yields 0.
    const bool read_only = VFSTOUFS(mp)->um_fs->fs_ronly;
    if (!read_only && mp->mnt_iflag & IMNT_WANTRDONLY)
        return ffs_become_read_only(mp);
    return read_only && mp->mnt_iflag & IMNT_WANTRDWR ? ffs_become_writable(mp) : 0;
}

static int make_device(const mfs_mount_args *args, vnode **devvp)
{
    int minor;
    {
        // Only the counter needs the lock, so bdevvp runs without it. Numbers are not given back:
        // if bdevvp fails for minor 1, the next mount tries 2.
        mutex_guard guard(mfs_lock);
        minor = mfs_minor++;
    }
    if (int error = bdevvp(makedev(MFS_MAJOR, minor), devvp))
        return error;
    mfs_attach(*devvp, args->base, args->size);
    return 0;
}

static int mfs_mount(mount *mp, user_ptr<const char> path, void *data, std::size_t *length)
    REQUIRES(mp->mnt_updating)
{
    auto *args = static_cast<mfs_mount_args *>(data);
    if (!args || *length < sizeof(*args))
        return EINVAL;
    // Comes before the test of fspec, since a query needs no device name.
    if (mp->mnt_flag & MNT_GETARGS)
        return tell_arguments(mp, args, length);
    if (!args->fspec)
        return EINVAL;
    /* No journal either: a crash leaves nothing that it could mend. */
    mp->mnt_flag = (mp->mnt_flag & ~(MNT_ASYNC | MNT_LOG)) | MNT_SYNCHRONOUS;
    // An update ends here, because its volume already has a device; the flags set above hold for
    // it as well.
    if (mp->mnt_flag & MNT_UPDATE)
        return update_mount(mp);
    if (int error = set_statvfs_info(path.pointer(), UIO_USERSPACE, args->fspec.pointer(),
                                     UIO_USERSPACE, mp->mnt_op->vfs_name, mp, curlwp))
        return error;
    vnode *devvp;
    if (int error = make_device(args, &devvp))
        return error;
    return ffs_mount_device(mp, devvp);
}

static void mfs_init()
{
    mutex_init(&mfs_lock, MUTEX_DEFAULT, IPL_NONE);
    ufs_init();
}

static void mfs_done()
{
    // The reverse of mfs_init: the lock outlives what was set up after it.
    ufs_done();
    mutex_destroy(&mfs_lock);
}

static constinit vfsops mfs_vfsops = {
    .vfs_name = "mfs",
    .vfs_min_mount_data = sizeof(mfs_mount_args),
    .vfs_mount = mfs_mount,
    .vfs_start = mfs_start,
    .vfs_unmount = ffs_unmount,
    .vfs_root = ufs_root,
    .vfs_quotactl = [](mount *, quotactl_args *) -> int { return EOPNOTSUPP; },
    .vfs_statvfs = ffs_statvfs,
    .vfs_sync = ffs_sync,
    .vfs_vget = ufs_vget,
    .vfs_loadvnode = ffs_loadvnode,
    .vfs_newvnode = ffs_newvnode,
    .vfs_fhtovp = ffs_fhtovp,
    .vfs_vptofh = ffs_vptofh,
    .vfs_init = mfs_init,
    .vfs_done = mfs_done,
    .vfs_snapshot = [](mount *, vnode *, timespec *) -> int { return EOPNOTSUPP; },
    .vfs_extattrctl = vfs_stdextattrctl,
    .vfs_suspendctl = genfs_suspendctl,
    .vfs_renamelock_enter = genfs_renamelock_enter,
    .vfs_renamelock_exit = genfs_renamelock_exit,
    .vfs_fsync = [](vnode *, int) -> int { return EOPNOTSUPP; },
    .vfs_opv_descs = mfs_vnodeopv_descs,
    .vfs_settle = ffs_settle,
};

void mfs_sysctl_setup(sysctllog **log)
{
    enum : int { VFS_FFS = 1, VFS_MFS = 3 };
    // An alias for the FFS node, so both names lead to the same settings.
    sysctl_createv({.log = log,
                    .path = {CTL_VFS, VFS_MFS},
                    .name = "mfs",
                    .type = CTLTYPE_NODE,
                    .flags = CTLFLAG_PERMANENT | CTLFLAG_ALIAS,
                    .value = VFS_FFS});
}

static int mfs_modcmd(modcmd_t command, void *)
{
    switch (command) {
    case MODULE_CMD_INIT:
        return vfs_attach(&mfs_vfsops);
    case MODULE_CMD_FINI:
        // The result is passed on, so a refusal to detach reaches whoever wants to unload the
        // module.
        return vfs_detach(&mfs_vfsops);
    default:
        return ENOTTY;
    }
}

constinit const modinfo mfs_modinfo = {
    .mi_version = MODULE_VERSION,
    .mi_class = MODULE_CLASS_VFS,
    .mi_modcmd = mfs_modcmd,
    .mi_name = "mfs",
    .mi_required = "ffs",
};
