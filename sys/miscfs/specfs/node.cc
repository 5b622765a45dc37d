/* The table of device vnodes. */
#include "abi/disk.h"
#include "abi/errno.h"
#include "dev/disk/wedge.h"
#include "dev/switch/devsw.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/kauth.h"
#include "kern/base/assert.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/string.h"
#include "machine/atomic.h"
#include "miscfs/specfs/specfs.h"
#include "vfs/file/advlock.h"
#include "vfs/mount/mount.h"
#include "vfs/vnode/vnode_impl.h"
#include <utility>

// Keeps device vnodes in a hash table by device number, and lets vnodes of the same type and
// number share one specdev with its counts, open block vnode and mount. spec_node_init() enters a
// vnode and spec_node_destroy() takes it out, freeing the specdev with its last user. Lookups
// search under specfs_lock, but take the vnode's interlock before letting go of it. Calls into a
// driver are counted by spec_io_enter() and spec_io_exit(), and spec_io_drain() waits until none
// is left.
static constexpr unsigned SPECHSZ = 64;
constinit kmutex specfs_lock = {};
static constinit vnode *specfs_hash[SPECHSZ] GUARDED_BY(specfs_lock) = {};
// Shared by all devices, for the end of driver calls and the end of a close alike, so whoever
// waits must check its own condition again.
constinit kcondvar specfs_iocv = {};

static vnode *&device_bucket(dev_t dev) REQUIRES(specfs_lock)
{
    const std::uint32_t low = dev;
    // Device 70 gives 70 + 2 = 72, and 72 & 63 is bucket 8. The mask needs SPECHSZ to be a power
    // of two.
    return specfs_hash[(low + low / 32) & (SPECHSZ - 1)];
}

/* Whoever can open the node may use the device; what else it takes, drivers know. */
static int rawio_listener_cb(kauth_cred *, std::uint64_t action, void *, void *, void *, void *,
                             void *)
{
    return action == KAUTH_DEVICE_RAWIO_SPEC || action == KAUTH_DEVICE_RAWIO_PASSTHRU
               ? KAUTH_RESULT_ALLOW
               : KAUTH_RESULT_DEFER;
}

void spec_init()
{
    mutex_init(&specfs_lock, MUTEX_DEFAULT, IPL_NONE);
    cv_init(&specfs_iocv, "specio");
    kauth_listen_scope("org.quarix.kauth.device", rawio_listener_cb, nullptr);
}

// A bucket mixes types and numbers, so both are compared. Starting at `from` lets a caller go on
// behind an earlier find.
static vnode *find_device_vnode(vtype type, dev_t dev, vnode *from) REQUIRES(specfs_lock)
{
    for (vnode *vp = from; vp; vp = vp->v_specnode->sn_hashnext) {
        KASSERT(vp->v_specnode);
        if (vp->v_type == type && vp->v_specnode->sn_rdevno == dev)
            return vp;
    }
    return nullptr;
}

void spec_node_init(vnode *vp, dev_t dev)
{
    KASSERT(vp->v_type == VBLK || vp->v_type == VCHR);
    KASSERT(!vp->v_specnode);
    auto *sn = kmem_new<specnode>();
    // Allocated before the lock is taken, when it is not yet known whether the device has a
    // specdev already; if it has, the spare is freed again.
    auto *spare = kmem_new<specdev>();
    {
        mutex_guard guard(specfs_lock);
        if (vnode *other = find_device_vnode(vp->v_type, dev, device_bucket(dev))) {
            sn->sn_dev = other->v_specnode->sn_dev;
        } else {
            sn->sn_dev = std::exchange(spare, nullptr);
            sn->sn_dev->sd_rdevno = dev;
        }
        sn->sn_dev->sd_refs++;
        sn->sn_rdevno = dev;
        sn->sn_hashnext = device_bucket(dev);
        // Must be set before the vnode enters the bucket, since every walk follows v_specnode
        // without a check for null.
        vp->v_specnode = sn;
        device_bucket(dev) = vp;
    }
    if (spare)
        kmem_delete(spare);
}

/*
 * The first vnode of the device that lives or, unless with VDEAD_NOWAIT, is about to die. `dead` is
 * what vdead_check() says.
 */
static bool lock_first(vtype type, dev_t dev, int flags, vnode **vpp, int *dead)
    REQUIRES(specfs_lock) TRY_ACQUIRES(true, (*vpp)->v_interlock)
{
    for (vnode *vp = find_device_vnode(type, dev, device_bucket(dev)); vp;
         vp = find_device_vnode(type, dev, vp->v_specnode->sn_hashnext)) {
        mutex_enter(vp->v_interlock);
        *dead = vdead_check(vp, VDEAD_NOWAIT);
        if (*dead == 0 || (*dead == EBUSY && !(flags & VDEAD_NOWAIT))) {
            *vpp = vp;
            // The interlock stays held for the caller, who passes it on to vcache_vget().
            return true;
        }
        mutex_exit(vp->v_interlock);
    }
    return false;
}

int spec_node_lookup_by_dev(vtype type, dev_t dev, int flags, vnode **vpp)
{
    for (;;) {
        mutex_enter(&specfs_lock);
        vnode *vp;
        int dead;
        if (!lock_first(type, dev, flags, &vp, &dead)) {
            mutex_exit(&specfs_lock);
            return ENOENT;
        }
        if (dead) {
            /* Look again when it has gone for good. */
            mutex_exit(&specfs_lock);
            // The vnode was found dying, so this only waits for its end and must fail; the next
            // round may find another vnode of the device.
            [[maybe_unused]] const int error = vcache_vget(vp);
            KASSERT(error != 0);
            continue;
        }
        // A block device is used through the one vnode that has it open, even if another was found
        // first.
        if (vnode *open = vp->v_specnode->sn_dev->sd_bdevvp; open && open != vp) {
            mutex_exit(vp->v_interlock);
            vp = open;
            mutex_enter(vp->v_interlock);
        }
        // Not before the interlock is held: spec_node_destroy() needs specfs_lock to unlink the
        // vnode.
        mutex_exit(&specfs_lock);
        const int error = vcache_vget(vp);
        if (error == 0)
            *vpp = vp;
        return error;
    }
}

int spec_node_lookup_by_mount(mount *mp, vnode **vpp)
{
    mutex_enter(&specfs_lock);
    for (vnode *first : specfs_hash)
        for (vnode *vp = first; vp; vp = vp->v_specnode->sn_hashnext) {
            const specdev *sd = vp->v_specnode->sn_dev;
            if (vp->v_type != VBLK || !sd->sd_bdevvp || sd->sd_mountpoint != mp)
                continue;
            // Any vnode of the device leads here through the shared specdev, but the caller gets
            // the open one.
            vp = sd->sd_bdevvp;
            mutex_enter(vp->v_interlock);
            mutex_exit(&specfs_lock);
            if (int error = vcache_vget(vp))
                return error;
            *vpp = vp;
            return 0;
        }
    mutex_exit(&specfs_lock);
    return ENOENT;
}

/* A wedge's name says more to people than its number. */
static void label_mount(mount *mp, dev_t dev)
{
    dkwedge_info info;
    if (bdev_ioctl(dev, DIO_GETWEDGEINFO, &info, FREAD, curlwp) == 0)
        strlcpy(mp->mnt_stat.f_mntfromlabel, info.wname, sizeof(mp->mnt_stat.f_mntfromlabel));
}

void spec_node_setmountedfs(vnode *vp, mount *mp)
{
    KASSERT(vp->v_type == VBLK);
    specnode *sn = vp->v_specnode;
    if (!mp) {
        /* Also of a disk that is gone: the next one in its place can be mounted. */
        mutex_guard guard(specfs_lock);
        // sd_disk may keep its old value, as it is looked at only while there is a mount.
        sn->sn_dev->sd_mountpoint = nullptr;
        return;
    }
    spec_io_guard driver(vp);
    if (driver.error())
        return;
    KASSERT_TEXT(!sn->sn_dev->sd_mountpoint, "sn->sn_dev->sd_mountpoint == NULL || mp == NULL");
    const dev_t disk = dkwedge_whole_disk(driver.dev());
    {
        mutex_guard guard(specfs_lock);
        sn->sn_dev->sd_mountpoint = mp;
        sn->sn_dev->sd_disk = disk;
    }
    label_mount(mp, driver.dev());
}

bool spec_node_mounted_from(dev_t dev, void (*tell)(mount *, void *), void *cookie)
{
    const dev_t disk = dkwedge_whole_disk(dev);
    bool any = false;
    mutex_guard guard(specfs_lock);
    for (const vnode *first : specfs_hash)
        for (const vnode *vp = first; vp; vp = vp->v_specnode->sn_hashnext) {
            const specdev *sd = vp->v_specnode->sn_dev;
            // Matches the device itself, the whole disk it lies on, or a mounted part of it. Two
            // wedges of one disk do not match each other.
            if (vp->v_type != VBLK || !sd->sd_mountpoint ||
                (sd->sd_rdevno != dev && sd->sd_rdevno != disk && sd->sd_disk != dev))
                continue;
            any = true;
            // Runs with specfs_lock held, so it must not take that lock. A device with several
            // vnodes is told of once for each.
            if (tell)
                tell(sd->sd_mountpoint, cookie);
        }
    return any;
}

int spec_io_enter(vnode *vp, specnode **snp, dev_t *dev)
{
    mutex_guard guard(*vp->v_interlock);
    specnode *sn = vp->v_specnode;
    if (vdead_check(vp, VDEAD_NOWAIT) || !sn || sn->sn_rdevno == NODEV)
        return ENXIO;
    specdev *sd = sn->sn_dev;
    for (unsigned count = sd->sd_iocnt;;) {
        // One more would wrap to zero, and spec_io_drain() would take the driver for empty.
        if (count == ~0u)
            return EBUSY;
        // Returns what it found: if 3 was expected and 4 is there, nothing is stored and the next
        // try starts from 4.
        const unsigned found = atomic_cas_uint(&sd->sd_iocnt, count, count + 1);
        if (found == count)
            break;
        count = found;
    }
    *snp = sn;
    *dev = sn->sn_rdevno;
    return 0;
}

void spec_io_exit([[maybe_unused]] vnode *vp, specnode *sn)
{
    specdev *sd = sn->sn_dev;
    KASSERT(vp->v_specnode == sn);
    KASSERT(sd->sd_iocnt > 0);
    // While others remain, the count falls without the lock.
    for (unsigned count = sd->sd_iocnt; count > 1;) {
        const unsigned found = atomic_cas_uint(&sd->sd_iocnt, count, count - 1);
        if (found == count)
            return;
        count = found;
    }
    // The step to zero is made under the lock, or it could slip between the check and the sleep in
    // spec_io_drain(). Someone may have entered meanwhile, so the result decides whether to wake.
    mutex_guard guard(specfs_lock);
    if (atomic_dec_uint_nv(&sd->sd_iocnt) == 0)
        cv_broadcast(&specfs_iocv);
}

void spec_io_drain(specdev *sd)
{
    if (sd->sd_iocnt == 0)
        return;
    mutex_guard guard(specfs_lock);
    while (sd->sd_iocnt != 0)
        cv_wait(&specfs_iocv, &specfs_lock);
}

static void unlink(vnode *vp) REQUIRES(specfs_lock)
{
    vnode **link = &device_bucket(vp->v_specnode->sn_rdevno);
    // The vnode must be in its bucket, as nothing else ends this loop.
    while (*link != vp)
        link = &(*link)->v_specnode->sn_hashnext;
    *link = vp->v_specnode->sn_hashnext;
}

bool spec_node_in_use(const vnode *vp)
{
    const specdev *sd = vp->v_specnode->sn_dev;
    mutex_guard guard(specfs_lock);
    // These belong to the device, so use through another vnode counts too.
    return sd->sd_opencnt > 0 || sd->sd_closing || sd->sd_iocnt > 0 || sd->sd_mountpoint;
}

void spec_node_revoke(vnode *vp)
{
    specnode *sn = vp->v_specnode;
    specdev *sd = sn->sn_dev;
    KASSERT(vp->v_type == VBLK || vp->v_type == VCHR);
    KASSERT(sn);

    lf_purge(&sd->sd_locklist, vp);
    mutex_guard guard(specfs_lock);
    KASSERT(!sn->sn_gone);
    // Set before the lock is dropped below: from now on count_opener() refuses with EBADF, and
    // finish_open() leaves the counts alone.
    sn->sn_gone = true;
    // With 3 opens here of 5 on the device, 5 - 2 = 3 and 1 remain; the close takes one from each,
    // leaving the 2 of other vnodes.
    if (sn->sn_opencnt > 0) {
        /* One close for all. */
        sd->sd_opencnt -= sn->sn_opencnt - 1;
        sn->sn_opencnt = 1;
        // spec_close() takes this lock itself.
        mutex_exit(&specfs_lock);
        VOP_CLOSE(vp, FNONBLOCK, NOCRED);
        mutex_enter(&specfs_lock);
        KASSERT(sn->sn_opencnt == 0);
    }
}

void spec_node_wait_for_close(vtype type, dev_t dev)
{
    mutex_guard guard(specfs_lock);
    // Looked up anew after each wait, because the vnode may have been destroyed while the lock was
    // released.
    for (const vnode *vp; (vp = find_device_vnode(type, dev, device_bucket(dev))) &&
                          vp->v_specnode->sn_dev->sd_closing;)
        cv_wait(&specfs_iocv, &specfs_lock);
}

void spec_node_destroy(vnode *vp)
{
    KASSERT(vp->v_type == VBLK || vp->v_type == VCHR);
    specnode *sn = vp->v_specnode;
    KASSERT(sn);
    KASSERT(sn->sn_opencnt == 0);
    specdev *sd = sn->sn_dev;
    bool last;
    {
        mutex_guard guard(specfs_lock);
        unlink(vp);
        KASSERT(sd->sd_refs > 0);
        // Other vnodes of the device keep the specdev; after the last one is unlinked nobody can
        // find it, so it is freed without the lock.
        last = --sd->sd_refs == 0;
    }
    if (last) {
        KASSERT(sd->sd_iocnt == 0);
        KASSERT(sd->sd_opencnt == 0);
        KASSERT(!sd->sd_bdevvp);
        kmem_delete(sd);
    }
    vp->v_specnode = nullptr;
    kmem_delete(sn);
}

bool iskmemdev(dev_t dev)
{
    const unsigned what = minor(dev);
    return major(dev) == major(zerodev) && (what < 2 || what == 14);
}

bool iskmemvp(vnode *vp)
{
    // The type comes first, since block devices have major numbers of their own.
    return vp->v_type == VCHR && iskmemdev(spec_node_dev(vp));
}
