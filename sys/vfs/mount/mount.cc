/*
 * The record of a mounted file system, from its allocation to its last reference.
 *
 * Whoever needs the file system to stay where it is has it busy, which is a transaction and a
 * reference. A reference alone only keeps the record.
 */
#include "vfs/mount/mount.h"
#include "abi/errno.h"
#include "dev/switch/devsw.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "lib/libkern/string.h"
#include "machine/atomic.h"
#include "vfs/mount/fstrans.h"
#include "vfs/mount/specific.h"
#include "vfs/mount/walk.h"
#include "vfs/vnode/spec.h"
#include "vfs/vnode/syncer.h"
#include "vfs/vnode/vfs_impl.h"
#include "vfs/vnode/vnode_call.h"
#include "vfs/vnode/vnode_impl.h"

// Makes mount records, counts who holds them and takes them apart when the last reference goes.
// vfs_mountalloc() hands out a record with one reference; vfs_busy() and its kin begin a
// transaction and then add a reference, and vfs_unbusy() undoes both. When the count reaches zero,
// vfs_rele() dismantles what vfs_mountalloc() set up. The static locks and the domain for specific
// data are set up by vfs_mount_sysinit(), which has to run before the first allocation.
constinit std::uint64_t mountgen = 0;
static constinit kmutex mountgen_lock = {};
static constinit kmutex mntid_lock = {};
static constinit std::uint16_t xxxfs_mntid = 0;
static constinit specificdata_domain *mount_specificdata_domain = nullptr;

void vfs_mount_sysinit()
{
    mutex_init(&vfs_list_lock, MUTEX_DEFAULT, IPL_NONE);
    mutex_init(&mntid_lock, MUTEX_DEFAULT, IPL_NONE);
    mutex_init(&mountgen_lock, MUTEX_DEFAULT, IPL_NONE);
    mount_specificdata_domain = specificdata_domain_create();
    errands_init();
}

// Takes over the caller's reference to the type, which vfs_rele() gives back at the end. The count
// of 1 is the caller's own. The record is not on the list of mounts yet.
mount *vfs_mountalloc(vfsops *vfs, vnode *covered)
{
    auto *mp = kmem_new<mount>();
    mp->mnt_op = vfs;
    mp->mnt_refcnt = 1;
    mp->mnt_vnodecovered = covered;
    mp->mnt_renamelock = mutex_obj_alloc(MUTEX_DEFAULT, IPL_NONE);
    mp->mnt_vnodelock = mutex_obj_alloc(MUTEX_DEFAULT, IPL_NONE);
    mp->mnt_updating = mutex_obj_alloc(MUTEX_DEFAULT, IPL_NONE);
    mount_initspecific(mp);
    errands_begin(mp);
    [[maybe_unused]] const int error = fstrans_mount(mp);
    KASSERT(error == 0);

    // The number is read and raised under one lock, so that two mounts made at once get different
    // ones: the first gets 0 and leaves 1.
    mutex_guard guard(mountgen_lock);
    mp->mnt_gen = mountgen++;
    return mp;
}

// Each character goes into the result after a shift by two bits: "ffs" gives 102, then 408 ^ 102 =
// 510, then 2040 ^ 115 = 1931. Different names may give the same number.
std::uint32_t makefstype(const char *type)
{
    std::uint32_t result = 0;
    for (; *type; type++)
        result = result << 2 ^ static_cast<signed char>(*type);
    return result;
}

void vfs_getnewfsid(mount *mp)
{
    mutex_guard guard(mntid_lock);
    if (xxxfs_mntid == 0)
        xxxfs_mntid = 1;
    const std::uint32_t type = makefstype(mp->mnt_op->vfs_name);
    // For "ffs", 1931 or 0x78b, and a counter of 1 this is makedev(0x8b, 1). The counter moves on
    // at once, so the next mount of that type starts from another number even while this one is
    // not listed yet.
    fsid_t id = {{std::int32_t(makedev(type & 0xff, xxxfs_mntid++)), std::int32_t(type)}};
    while (mountlist_has_fsid(id)) {
        id.val[0]++;
        xxxfs_mntid++;
    }
    mp->mnt_stat.f_fsidx = id;
    mp->mnt_stat.f_fsid = id.val[0];
}

mount *vfs_getvfs(const fsid_t *id)
{
    mount_walk walk;
    while (mount *mp = walk.next())
        if (memcmp(&mp->mnt_stat.f_fsidx, id, sizeof(*id)) == 0) {
            vfs_ref(mp);
            return mp;
        }
    return nullptr;
}

void vfs_ref(mount *mp)
{
    // Whoever has no reference of his own must have the list locked, or the record could be freed
    // under him.
    KASSERT(mp->mnt_refcnt > 0 || mountlist_is_locked());
    atomic_inc_uint(reinterpret_cast<volatile unsigned *>(&mp->mnt_refcnt));
}

void vfs_rele(mount *mp)
{
    // What this thread wrote to the record has to be visible to whichever thread drops the last
    // reference; the acquire barrier below is the other half.
    membar_release();
    if (int(atomic_dec_uint_nv(reinterpret_cast<volatile unsigned *>(&mp->mnt_refcnt))) > 0)
        return;
    membar_acquire();
    KASSERT(mp->mnt_refcnt == 0);
    vfs_syncer_end(mp);
    mount_finispecific(mp);
    threadpool_job_destroy(&mp->mnt_errands.job);
    mutex_obj_free(mp->mnt_updating);
    mutex_obj_free(mp->mnt_renamelock);
    mutex_obj_free(mp->mnt_vnodelock);
    if (mp->mnt_op)
        vfs_delref(mp->mnt_op);
    /* Frees it once no thread has a transaction's record of it any more. */
    fstrans_unmount(mp);
}

/* In a transaction; it may have been unmounted before that began. */
static int refer_if_mounted(mount *mp)
{
    if (mp->mnt_iflag & IMNT_GONE) {
        fstrans_done(mp);
        return ENOENT;
    }
    vfs_ref(mp);
    return 0;
}

// Waits while the file system is suspended. After ENOENT the caller holds neither transaction nor
// reference, so vfs_unbusy() must follow success alone.
int vfs_busy(mount *mp)
{
    KASSERT(mp->mnt_refcnt > 0);
    fstrans_start(mp);
    return refer_if_mounted(mp);
}

int vfs_trybusy(mount *mp)
{
    KASSERT(mp->mnt_refcnt > 0);
    if (fstrans_start_nowait(mp))
        return EBUSY;
    return refer_if_mounted(mp);
}

mount *vfs_busy_mount_of(vnode *vp)
{
    mount *mp;
    start_transaction(vp, &mp, [](mount *it) {
        fstrans_start(it);
        return 0;
    });
    vfs_ref(mp);
    return mp;
}

void vfs_unbusy(mount *mp)
{
    KASSERT(mp->mnt_refcnt > 0);
    // The transaction ends first: dropping the reference may free the record that fstrans_done()
    // still needs.
    fstrans_done(mp);
    vfs_rele(mp);
}

int vfs_set_lowermount(mount *mp, mount *lower)
{
    if (lower) {
        if (lower == dead_rootmount)
            return ENOENT;
        if (int error = vfs_busy(lower))
            return error;
        // Being busy proves that the lower mount is not gone, but just a reference is kept. A
        // count of 1 goes to 2 with vfs_busy(), to 3 here and back to 2 with vfs_unbusy().
        vfs_ref(lower);
        vfs_unbusy(lower);
    }
    mount *old = mp->mnt_lower;
    mp->mnt_lower = lower;
    // The old one goes last, so that setting the same mount again cannot free it in between.
    if (old)
        vfs_rele(old);
    return 0;
}

int mount_specific_key_create(specificdata_key_t *key, specificdata_dtor_t dtor)
{
    return specificdata_key_create(mount_specificdata_domain, key, dtor);
}

void mount_specific_key_delete(specificdata_key_t key)
{
    specificdata_key_delete(mount_specificdata_domain, key);
}

void mount_initspecific(mount *mp)
{
    [[maybe_unused]] const int error =
        specificdata_init(mount_specificdata_domain, &mp->mnt_specdataref);
    KASSERT(error == 0);
}

void mount_finispecific(mount *mp)
{
    specificdata_fini(mount_specificdata_domain, &mp->mnt_specdataref);
}

void *mount_getspecific(mount *mp, specificdata_key_t key)
{
    return specificdata_getspecific(mount_specificdata_domain, &mp->mnt_specdataref, key);
}

void mount_setspecific(mount *mp, specificdata_key_t key, void *data)
{
    specificdata_setspecific(mount_specificdata_domain, &mp->mnt_specdataref, key, data);
}

/* The number of a disk's block device; NODEV: no disk. */
static dev_t disk_of(const vnode *vp)
{
    if (vp->v_type != VBLK && vp->v_type != VCHR)
        return NODEV;
    const dev_t dev = spec_node_dev(vp);
    if (vp->v_type == VBLK)
        return bdevsw_lookup(dev) && bdev_type(dev) == D_DISK ? dev : NODEV;
    return cdevsw_lookup(dev) && cdev_type(dev) == D_DISK ? devsw_chr2blk(dev) : NODEV;
}

// A raw device is looked up by the number of its block device, so either name of a disk finds the
// file systems mounted from it.
int rawdev_mounted(vnode *vp, void (*tell)(mount *, void *), void *cookie)
{
    const dev_t dev = disk_of(vp);
    if (dev == NODEV)
        return EINVAL;
    return spec_node_mounted_from(dev, tell, cookie) ? EBUSY : 0;
}
