/* The root directory of a machine without a disk. */
#include "dev/root/root.h"
#include "abi/errno.h"
#include "dev/tree/device.h"
#include "io/mbuf/mbuf.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/timecounter.h"
#include "lib/libkern/string.h"
#include "lib/libkern/text.h"
#include "nfs/boot/boot.h"
#include "nfs/mount.h"
#include "vfs/mount/root.h"
#include "vfs/mount/walk.h"
#include "vfs/vnode/vnode_lock.h"

/* What the network has told, as a mount wants it. */
static void describe_root(const nfs_bootmount &boot, nfs_remote *from)
{
    const std::size_t length = boot.bm_srvaddr.sin_len;

    strlcpy(from->path, "/", sizeof(from->path));
    strlcpy(from->host, boot.bm_host, sizeof(from->host));
    silence_controls(from->host); /* only shown, and anybody may have sent it */
    from->handle_size = boot.bm_args.fhsize;
    memcpy(from->handle, boot.bm_fh, sizeof(from->handle));
    from->address = m_get(M_MAYSLEEP, MT_SONAME);
    if (!from->address)
        panic("nfs_mountroot: mget soname for %s", from->path);
    memcpy(from->address->m_data, &boot.bm_srvaddr, length);
    from->address->m_len = int(length);
}

/* A machine without a clock of its own knows at least that it is later than that. */
static void take_time_from(vnode *root)
{
    const vnode_lock_guard guard(root, LK_SHARED);
    vattr va;

    if (VOP_GETATTR(root, &va, curlwp->l_cred))
        panic("nfs_mountroot: getattr for root");
    setrootfstime(va.va_mtime.tv_sec);
}

static int mount_root_from(const nfs_bootmount &boot) HAS_IT_ALONE
{
    mount *mp;

    if (int error = vfs_rootmountalloc(nfs_vfsops.vfs_name, "/", &mp))
        return error;
    auto *from = kmem_new<nfs_remote>();
    mp->mnt_flag &= ~MNT_RDONLY;
    describe_root(boot, from);
    const int error = mountnfs(mp, boot.bm_args, *from);
    kmem_delete(from);
    if (error) {
        vfs_unbusy(mp);
        vfs_rele(mp);
        printf("nfs_mountroot: mount %s failed: %d\n", "/", error);
        return error;
    }
    printf("root on %s\n", mp->mnt_stat.f_mntfromname);
    mountlist_append(mp);
    vfs_unbusy(mp);
    take_time_from(VFSTONFS(mp)->nm_rootvp);
    return 0;
}

static int find_and_mount_root()
{
    auto *boot = kmem_new<nfs_bootinfo>();
    int error = nfs_boot_init(boot, curlwp);

    if (!error) {
        error = mount_root_from(boot->bi_root);
        if (error)
            nfs_boot_cleanup(boot, curlwp);
        else
            nfs_boot_keepaddress(boot->bi_ifp, boot->bi_myaddr);
    }
    kmem_delete(boot);
    return error;
}

int nfs_mountroot()
{
    constexpr timespec earliest = {60};
    constexpr int attempts = 3;
    int error = 0;

    if (device_class(root_device) != DV_IFNET)
        return ENODEV;
    /* Times of 0 mean that there is none. */
    if (time_second < earliest.tv_sec)
        tc_setclock(&earliest);
    /* Somebody may have claimed the address, or a server may still be starting. */
    for (int i = 0; i < attempts; i++) {
        error = find_and_mount_root();
        if (!error || error == ENXIO)
            break;
    }
    return error;
}
