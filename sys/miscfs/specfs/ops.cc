/* What is done with a device's vnode goes to its driver. */
#include "abi/disk.h"
#include "abi/errno.h"
#include "abi/pathconf.h"
#include "abi/poll.h"
#include "abi/stat.h"
#include "dev/disk/disk_vnode.h"
#include "dev/switch/devsw.h"
#include "io/tty/tty.h"
#include "kern/auth/kauth.h"
#include "kern/base/assert.h"
#include "kern/base/debugger.h"
#include "kern/base/printf.h"
#include "kern/hook/module.h"
#include "kern/process/identity/pgrp.h"
#include "kern/process/proc.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/minmax.h"
#include "miscfs/genfs/genfs.h"
#include "miscfs/genfs/pages.h"
#include "miscfs/specfs/specfs.h"
#include "miscfs/specfs/specops.h"
#include "uvm/uio.h"
#include "vfs/file/advlock.h"
#include "vfs/file/pages.h"
#include "vfs/journal/io.h"
#include "vfs/journal/journal.h"
#include "vfs/mount/fstrans.h"
#include <utility>

constinit vnodeop_t *spec_vnodeop_p = nullptr;

/* The two kinds of drivers, which differ in nothing else here. */
struct driver_calls {
    int (*open)(dev_t, int flags, int mode, lwp *);
    int (*cancel)(dev_t, int flags, int mode, lwp *);
    int (*close)(dev_t, int flags, int mode, lwp *);
    int (*ioctl)(dev_t, unsigned long command, void *data, int flags, lwp *);
    int (*discard)(dev_t, off_t position, off_t length);
    int (*type)(dev_t);
    int mode;
};
static constinit const driver_calls cdev_calls = {cdev_open,    cdev_cancel, cdev_close, cdev_ioctl,
                                                  cdev_discard, cdev_type,   S_IFCHR};
static constinit const driver_calls bdev_calls = {bdev_open,    bdev_cancel, bdev_close, bdev_ioctl,
                                                  bdev_discard, bdev_type,   S_IFBLK};

static const driver_calls &calls_of(const vnode *vp)
{
    if (vp->v_type == VCHR)
        return cdev_calls;
    if (vp->v_type != VBLK)
        panic("invalid specfs vnode type: %d", vp->v_type);
    return bdev_calls;
}

/* Of what a disk's device node stands for. False: the driver does not say. */
static bool describe_part(vnode *vp, disk_partinfo *info)
{
    constexpr std::uint32_t usual_block = 2048;
    const int error = calls_of(vp).ioctl(spec_node_dev(vp), DIO_GETPARTINFO, info, FREAD, curlwp);
    if (error != ENOTTY)
        return error == 0;
    /* A wedge is no partition. */
    if (getdisksize(vp, &info->pi_size, &info->pi_secsize) != 0)
        return false;
    info->pi_bsize = max(info->pi_secsize, usual_block);
    return true;
}

static void check_open_block([[maybe_unused]] const vnode *vp)
{
    KASSERT(vp->v_type != VBLK || vp == vp->v_specnode->sn_dev->sd_bdevvp);
}

static bool driver_exists(const vnode *vp, dev_t dev)
{
    return vp->v_type == VCHR ? cdevsw_lookup(dev) != nullptr : bdevsw_lookup(dev) != nullptr;
}

int spec_lookup(vop_lookup_args *ap)
{
    *ap->a_vpp = nullptr;
    return ENOTDIR;
}

/* A terminal closes when its output is through, which may take long: the vnode is unlocked. */
static int wait_for_last_close(vnode *vp)
{
    const specdev *sd = vp->v_specnode->sn_dev;
    int error = 0;
    VOP_UNLOCK(vp);
    {
        mutex_guard guard(specfs_lock);
        while (error == 0 && sd->sd_closing)
            error = cv_wait_sig(&specfs_iocv, &specfs_lock);
    }
    vn_lock(vp, LK_EXCLUSIVE | LK_RETRY);
    return error;
}

/* Count the opener, before the driver is asked. EAGAIN: the device is closing. */
static int count_opener(vnode *vp)
{
    specnode *sn = vp->v_specnode;
    specdev *sd = sn->sn_dev;
    mutex_guard guard(specfs_lock);
    if (sn->sn_gone)
        return EBADF;
    if (vp->v_type == VBLK) {
        if (sd->sd_opencnt != 0 || sd->sd_mountpoint || sd->sd_closing)
            return EBUSY;
        sn->sn_opencnt = sd->sd_opencnt = 1;
        sd->sd_bdevvp = vp;
        return 0;
    }
    if (sd->sd_closing)
        return EAGAIN;
    sd->sd_opencnt++;
    sn->sn_opencnt++;
    KASSERTMSG(sn->sn_opencnt <= sd->sd_opencnt, "sn_opencnt=%u > sd_opencnt=%u", sn->sn_opencnt,
               sd->sd_opencnt);
    return 0;
}

/* ENXIO of a driver that is not there: perhaps a module brings it. */
static int open_driver(vnode *vp, dev_t dev, int flags)
{
    const driver_calls &driver = calls_of(vp);
    for (;;) {
        const int error = driver.open(dev, flags, driver.mode, curlwp);
        if (error != ENXIO || driver_exists(vp, dev))
            return error;
        const char *name =
            vp->v_type == VCHR ? cdevsw_getname(major(dev)) : bdevsw_getname(major(dev));
        if (!name || module_autoload(name, MODULE_CLASS_DRIVER) != 0)
            return ENXIO;
    }
}

/* With the vnode locked again. */
static int finish_open(vnode *vp, int error)
{
    specnode *sn = vp->v_specnode;
    specdev *sd = sn->sn_dev;
    bool close = false;
    {
        mutex_guard guard(specfs_lock);
        if (sn->sn_gone)
            return error ? error : EBADF;
        if (error == 0) {
            sd->sd_opened = true;
            return 0;
        }
        if (sd->sd_opencnt == 1 && sd->sd_opened) {
            /* Others had it open and closed it meanwhile: that close is ours now. */
            close = true;
        } else {
            sd->sd_opencnt--;
            sn->sn_opencnt--;
            if (vp->v_type == VBLK)
                sd->sd_bdevvp = nullptr;
        }
    }
    if (close)
        VOP_CLOSE(vp, FNONBLOCK, NOCRED);
    return error;
}

int spec_open(vop_open_args *ap)
{
    vnode *vp = ap->a_vp;
    KASSERT(VOP_ISLOCKED(vp) == LK_EXCLUSIVE);
    if (vp->v_mount && vp->v_mount->mnt_flag & MNT_NODEV)
        return ENXIO;
    const int access = (ap->a_mode & (FREAD | FWRITE)) == (FREAD | FWRITE)
                           ? KAUTH_REQ_DEVICE_RAWIO_SPEC_RW
                       : ap->a_mode & FWRITE ? KAUTH_REQ_DEVICE_RAWIO_SPEC_WRITE
                                             : KAUTH_REQ_DEVICE_RAWIO_SPEC_READ;
    if (int error = kauth_authorize_device_spec(ap->a_cred, access, vp))
        return error;
    while (int error = count_opener(vp))
        if (error != EAGAIN || (error = wait_for_last_close(vp)))
            return error;
    const dev_t dev = spec_node_dev(vp);
    if (vp->v_type == VCHR && cdev_type(dev) == D_TTY)
        vp->v_vflag |= VV_ISTTY;

    /* The driver may wait for ever, for instance for a line. */
    VOP_UNLOCK(vp);
    int error;
    {
        spec_io_guard inside(vp);
        error = inside.error() ? inside.error() : open_driver(vp, dev, ap->a_mode);
    }
    vn_lock(vp, LK_EXCLUSIVE | LK_RETRY);
    if ((error = finish_open(vp, error)))
        return error;

    disk_partinfo info;
    if (calls_of(vp).type(dev) == D_DISK && describe_part(vp, &info))
        uvm_vnp_setsize(vp, info.pi_secsize * info.pi_size);
    return 0;
}

/* The last close of a session's terminal takes it from the session. */
static void release_terminal(vnode *vp)
{
    mutex_enter(&proc_lock);
    session *s = curlwp->l_proc->p_pgrp->pg_session;
    if (vp->v_specnode->sn_opencnt == 1 && s->s_ttyvp == vp)
        session_leave_terminal(s); /* releases the lock */
    else
        mutex_exit(&proc_lock);
}

/* One opener less. Was it the device's last? Then it is closing. */
static bool unclaim(vnode *vp)
{
    specnode *sn = vp->v_specnode;
    specdev *sd = sn->sn_dev;
    mutex_guard guard(specfs_lock);
    KASSERT(sn->sn_opencnt > 0);
    KASSERT(sd->sd_opencnt >= sn->sn_opencnt);
    sn->sn_opencnt--;
    sd->sd_opencnt--;
    if (vp->v_type == VBLK) {
        KASSERT(sd->sd_opencnt == 0);
        sd->sd_bdevvp = nullptr;
    }
    if (sd->sd_opencnt > 0)
        return false;
    KASSERT(!sd->sd_closing);
    sd->sd_opened = false;
    sd->sd_closing = true;
    return true;
}

/* Nobody has the device open any more, but some may still be in the driver. */
static int close_driver(const vnode *vp, int flags)
{
    specdev *sd = vp->v_specnode->sn_dev;
    const dev_t dev = spec_node_dev(vp);
    const driver_calls &driver = calls_of(vp);

    const int cancelled = driver.cancel(dev, flags, driver.mode, curlwp);
    if (cancelled == 0)
        spec_io_drain(sd);
    else
        KASSERTMSG(cancelled == ENODEV || cancelled == ENXIO, "cancel dev=0x%lx failed with %d",
                   static_cast<unsigned long>(dev), cancelled);
    const int error = driver.close(dev, flags, driver.mode, curlwp);
    spec_io_drain(sd);

    mutex_guard guard(specfs_lock);
    KASSERT(!sd->sd_opened);
    sd->sd_closing = false;
    cv_broadcast(&specfs_iocv);
    return error;
}

/* With references. The list belongs to whoever has a file system suspended. */
static constinit vnode *still_to_close = nullptr;

vnode *spec_still_to_close()
{
    return std::exchange(still_to_close, nullptr);
}

void spec_close_revoked(vnode *first)
{
    while (vnode *vp = first) {
        first = vp->v_specnode->sn_next_to_close;
        close_driver(vp, FNONBLOCK);
        vrele(vp);
    }
}

int spec_close(vop_close_args *ap)
{
    vnode *vp = ap->a_vp;
    int flags = ap->a_fflag;
    bool revoked;
    KASSERT(VOP_ISLOCKED(vp) == LK_EXCLUSIVE);
    {
        mutex_guard guard(*vp->v_interlock);
        revoked = vdead_check(vp, VDEAD_NOWAIT) != 0;
    }
    if (revoked)
        flags |= FNONBLOCK;

    int flush_error = 0;
    if (vp->v_type == VCHR) {
        release_terminal(vp);
    } else {
        check_open_block(vp);
        flush_error = vflush_and_forget(vp); /* the device must not stay open for what is lost */
    }
    if (!unclaim(vp))
        return flush_error;

    /* Those in the driver may need a page of a file first. */
    if (revoked && vfs_suspends()) {
        vref(vp);
        vp->v_specnode->sn_next_to_close = std::exchange(still_to_close, vp);
        return flush_error;
    }
    /* The driver may wait, or revoke another device: those who want the lock have to get on. */
    if (!revoked)
        VOP_UNLOCK(vp);
    const int error = close_driver(vp, flags);
    if (!revoked)
        vn_lock(vp, LK_EXCLUSIVE | LK_RETRY);
    return flush_error ? flush_error : error;
}

namespace
{

/*
 * How a block device is read and written: in the blocks of its partition. A wedge may have grown
 * since it was opened.
 */
struct block_geometry {
    /*
     * Each block is a request of its own, which takes the disk as long as so many bytes do. The
     * first ones stay small: the disk's label refuses to be written, and not what is near it.
     */
    static constexpr int LEAST = 16384;

    explicit block_geometry(vnode *vp)
    {
        disk_partinfo info;
        if (!describe_part(vp, &info))
            return;
        size = info.pi_bsize < 512 ? 512 : info.pi_bsize > 65536 ? 65536 : info.pi_bsize;
        if (info.pi_size > 0)
            end = off_t(info.pi_secsize * info.pi_size);
    }
    int size_at(off_t offset) const { return offset < LEAST || LEAST % size != 0 ? size : LEAST; }
    daddr_t block_of(off_t offset) const { return (offset - within(offset)) / 512; }
    int within(off_t offset) const { return int(offset % size_at(offset)); }
    /* The last block ends where the disk does; the cache has to know when that is elsewhere. */
    int length_of(daddr_t block) const
    {
        return int(min(off_t{size_at(block * 512)}, end - block * 512));
    }

    int size = 2048;
    off_t end = INT64_MAX; /* nobody has told: transfers find it */
};

} // namespace

/* Blocks to read ahead at a time. */
static constexpr int AHEAD = 32;

/* The blocks from the second one on are asked for when the first one is. */
static int read_block(vnode *vp, const block_geometry &geometry, daddr_t block, daddr_t last,
                      int *ahead, buf **bp)
{
    if (*ahead > 0 || block >= last) {
        if (*ahead > 0)
            --*ahead;
        return bread(vp, block, geometry.length_of(block), 0, bp);
    }
    daddr_t blocks[AHEAD];
    int sizes[AHEAD], count = 0;
    for (daddr_t next = block + geometry.length_of(block) / 512; next <= last && count < AHEAD;
         next += geometry.length_of(next) / 512) {
        blocks[count] = next;
        sizes[count++] = geometry.length_of(next);
    }
    *ahead = count;
    return breadn(vp, block, geometry.length_of(block), blocks, sizes, count, 0, bp);
}

static int read_blocks(vnode *vp, uio *uio)
{
    check_open_block(vp);
    if (uio->uio_offset < 0 || uio->uio_resid > std::uint64_t(INT64_MAX - uio->uio_offset))
        return EINVAL;
    const block_geometry geometry(vp);
    if (uio->uio_offset - uio->uio_offset % geometry.size > geometry.end)
        return EINVAL;
    const off_t end = min(off_t(uio->uio_offset + uio->uio_resid), geometry.end);
    const daddr_t last = geometry.block_of(end - 1);
    int ahead = 0;
    while (uio->uio_offset < end) {
        const int from = geometry.within(uio->uio_offset);
        buf_guard bp;
        if (int error = read_block(vp, geometry, geometry.block_of(uio->uio_offset), last, &ahead,
                                   bp.out()))
            return error;
        /* At the end of the medium there is less than a block. */
        const int valid = bp->b_bcount - bp->b_resid;
        if (valid <= from)
            return 0;
        if (int error = uiomove_under_lock(bp.bytes(from), std::size_t(valid - from), uio))
            return error;
    }
    return 0;
}

static int write_blocks(vnode *vp, uio *uio)
{
    check_open_block(vp);
    if (uio->uio_offset < 0)
        return EINVAL;
    const block_geometry geometry(vp);
    const std::size_t wanted = uio->uio_resid;
    const auto at_end = [=] { return uio->uio_resid == wanted ? ENOSPC : 0; };
    while (uio->uio_resid > 0) {
        if (uio->uio_offset >= geometry.end)
            return at_end();
        const daddr_t block = geometry.block_of(uio->uio_offset);
        const int from = geometry.within(uio->uio_offset), length = geometry.length_of(block);
        std::size_t n = min(std::size_t(length - from), uio->uio_resid);
        buf_guard bp;
        if (n == std::size_t(length))
            *bp.out() = getblk(vp, block, length, 0, 0);
        else if (int error = bread(vp, block, length, B_MODIFY, bp.out()))
            return error;
        if (!bp)
            return ENOMEM;
        const int valid = bp->b_bcount - bp->b_resid;
        if (valid <= from)
            return at_end();
        n = min(n, std::size_t(valid - from));
        const bool dirty = bp->b_oflags & BO_DELWRI;
        if (int error = uiomove_under_lock(bp.bytes(from), n, uio)) {
            /* Half of it has been copied; what is on the disk is still whole. */
            bp.release(dirty ? 0 : int{BC_INVAL});
            return error;
        }
        if (from + n == std::size_t(length))
            bawrite(bp.keep());
        else
            bdwrite(bp.keep());
    }
    return 0;
}

/* A character device's transfer may last, so the vnode is unlocked meanwhile. */
static int spec_transfer(vnode *vp, uio *uio, int flags, int (*call)(dev_t, ::uio *, int),
                         int lktype)
{
    VOP_UNLOCK(vp);
    int error;
    {
        spec_io_guard inside(vp);
        error = inside.error() ? inside.error() : call(inside.dev(), uio, flags);
    }
    vn_lock(vp, lktype | LK_RETRY);
    return error;
}

int spec_read(vop_read_args *ap)
{
    vnode *vp = ap->a_vp;
    KASSERT(ap->a_uio->uio_rw == UIO_READ);
    if (ap->a_uio->uio_resid == 0)
        return 0;
    if (vp->v_type == VCHR)
        return spec_transfer(vp, ap->a_uio, ap->a_ioflag, cdev_read, LK_SHARED);
    return read_blocks(vp, ap->a_uio);
}

int spec_write(vop_write_args *ap)
{
    vnode *vp = ap->a_vp;
    KASSERT(ap->a_uio->uio_rw == UIO_WRITE);
    if (vp->v_type == VCHR)
        return spec_transfer(vp, ap->a_uio, ap->a_ioflag, cdev_write, LK_EXCLUSIVE);
    return write_blocks(vp, ap->a_uio);
}

int spec_fdiscard(vop_fdiscard_args *ap)
{
    vnode *vp = ap->a_vp;
    KASSERT(VOP_ISLOCKED(vp) == LK_EXCLUSIVE);
    check_open_block(vp);
    return calls_of(vp).discard(spec_node_dev(vp), ap->a_pos, ap->a_len);
}

int spec_ioctl(vop_ioctl_args *ap)
{
    vnode *vp = ap->a_vp;
    spec_io_guard inside(vp);
    if (inside.error())
        return inside.error();
    return calls_of(vp).ioctl(inside.dev(), ap->a_command, ap->a_data, ap->a_fflag, curlwp);
}

int spec_poll(vop_poll_args *ap)
{
    vnode *vp = ap->a_vp;
    spec_io_guard inside(vp);
    if (inside.error())
        return POLLERR;
    return vp->v_type == VCHR ? cdev_poll(inside.dev(), ap->a_events, curlwp) : genfs_poll(ap);
}

int spec_kqfilter(vop_kqfilter_args *ap)
{
    vnode *vp = ap->a_vp;
    spec_io_guard inside(vp);
    if (inside.error())
        return inside.error();
    return vp->v_type == VCHR ? cdev_kqfilter(inside.dev(), ap->a_kn) : EOPNOTSUPP;
}

int spec_mmap(vop_mmap_args *ap)
{
    KASSERT(ap->a_vp->v_type == VBLK);
    return spec_io_guard(ap->a_vp).error();
}

int spec_fsync(vop_fsync_args *ap)
{
    vnode *vp = ap->a_vp;
    if (vp->v_type == VBLK) {
        if (mount *mp = spec_node_getmountedfs(vp))
            if (int error = mp->mnt_op->vfs_fsync(vp, ap->a_flags); error != EOPNOTSUPP)
                return error;
        if (int error = vflushbuf(vp, ap->a_flags))
            return error;
    }
    const bool is_disk = calls_of(vp).type(spec_node_dev(vp)) == D_DISK;
    return is_disk && ap->a_flags & FSYNC_CACHE ? wapbl_cache_sync(vp) : 0;
}

static int fail_transfer(buf *bp, int error)
{
    bp->b_error = error;
    bp->b_resid = bp->b_bcount;
    biodone(bp);
    return error;
}

static void check_writable(const buf *bp)
{
    const vnode *vp = bp->b_vp;
    if (!vp || vp->v_type != VBLK)
        return;
    const mount *mp = vp->v_specnode->sn_dev->sd_mountpoint;
    if (mp && mp->mnt_flag & MNT_RDONLY) {
        printf("%s blk %lld written while ro!\n", mp->mnt_stat.f_mntonname, bp->b_blkno);
        print_callers();
    }
}

/* What the journal could not write is missing on the disk: nothing may change that builds on it. */
static bool is_given_up(vnode *vp)
{
    const mount *mp = vp->v_type == VBLK ? journalled_mount(vp) : nullptr;
    return mp && mp->mnt_wapbl_op->wo_wapbl_has_failed(mp->mnt_wapbl);
}

/* Null: the disk has the newest contents of the block. */
static mount *newer_in_journal(vnode *vp, const buf *bp)
{
    if (!(bp->b_flags & B_READ) || vp->v_type != VBLK)
        return nullptr;
    mount *mp = spec_node_getmountedfs(vp);
    if (!mp || !mp->mnt_wapbl_replay)
        return nullptr;
    const wapbl_ops *ops = mp->mnt_wapbl_op;
    wapbl_replay *wr = mp->mnt_wapbl_replay;
    return ops->wo_wapbl_replay_isopen(wr) &&
                   ops->wo_wapbl_replay_can_read(wr, bp->b_blkno, bp->b_bcount)
               ? mp
               : nullptr;
}

static int read_below(const buf *bp, int *done)
{
    buf *below = getiobuf(nullptr, true);
    below->b_flags = B_READ;
    buf_set_flags(below, BC_BUSY);
    below->b_dev = bp->b_dev;
    below->b_data = bp->b_data;
    below->b_bufsize = below->b_bcount = below->b_resid = bp->b_bcount;
    below->b_blkno = bp->b_blkno;
    below->b_iopri = bp->b_iopri;
    bdev_strategy(below);
    const int error = biowait(below);
    *done = below->b_bcount - below->b_resid; /* less at the end of the medium */
    putiobuf(below);
    return error;
}

/*
 * Nobody may see the block before it is complete, and reading the journal takes waiting, which
 * the end of a transfer cannot do. So both reads are over before this one ends.
 *
 * The power may have failed while the block was written: some disks can't read it then, before it
 * is written again. So they are not asked for what the journal has all of.
 */
static int read_with_journal(mount *mp, buf *bp)
{
    const wapbl_ops *ops = mp->mnt_wapbl_op;
    wapbl_replay *wr = mp->mnt_wapbl_replay;
    int done = bp->b_bcount, error = 0;
    if (!ops->wo_wapbl_replay_has_all(wr, bp->b_blkno, bp->b_bcount))
        error = read_below(bp, &done);
    if (error == 0)
        error = ops->wo_wapbl_replay_read(wr, bp->b_data, bp->b_blkno, bp->b_bcount);
    if (error)
        return fail_transfer(bp, error);
    bp->b_resid = bp->b_bcount - done;
    biodone(bp);
    return 0;
}

int spec_strategy(vop_strategy_args *ap)
{
    buf *bp = ap->a_bp;
    spec_io_guard inside(ap->a_vp);
    if (inside.error())
        return fail_transfer(bp, inside.error());
    bp->b_dev = inside.dev();
    if (mount *mp = newer_in_journal(ap->a_vp, bp))
        return read_with_journal(mp, bp);
    if (!(bp->b_flags & B_READ)) {
        if (is_given_up(ap->a_vp))
            return fail_transfer(bp, EIO);
        check_writable(bp);
        if (int error = fscow_run(bp, false))
            return fail_transfer(bp, error);
    }
    bdev_strategy(bp);
    return 0;
}

int spec_bmap(vop_bmap_args *ap)
{
    if (ap->a_vpp)
        *ap->a_vpp = ap->a_vp;
    if (ap->a_bnp)
        *ap->a_bnp = ap->a_bn;
    if (ap->a_runp)
        *ap->a_runp = 65536 / 512 - 1;
    return 0;
}

int spec_inactive(vop_inactive_args *ap)
{
    KASSERT(ap->a_vp->v_mount == dead_rootmount);
    *ap->a_recycle = true;
    return 0;
}

int spec_reclaim(vop_reclaim_args *ap)
{
    vnode *vp = ap->a_vp;
    KASSERT(vp->v_specnode->sn_opencnt == 0);
    VOP_UNLOCK(vp);
    KASSERT(vp->v_mount == dead_rootmount);
    return 0;
}

int spec_print(vop_print_args *ap)
{
    const dev_t dev = spec_node_dev(ap->a_vp);
    printf("dev %llu, %llu\n", std::uint64_t{major(dev)}, std::uint64_t{minor(dev)});
    return 0;
}

int spec_pathconf(vop_pathconf_args *ap)
{
    static constexpr struct {
        int name;
        int value;
    } values[] = {{PC_LINK_MAX, 32767}, {PC_MAX_CANON, 255}, {PC_MAX_INPUT, 255},
                  {PC_VDISABLE, 255},   {PC_PIPE_BUF, 512},  {PC_CHOWN_RESTRICTED, 1},
                  {PC_SYNC_IO, 1}};
    for (const auto &[name, value] : values)
        if (name == ap->a_name) {
            *ap->a_retval = value;
            return 0;
        }
    return genfs_pathconf(ap);
}

int spec_advlock(vop_advlock_args *ap)
{
    return lf_advlock(ap, &ap->a_vp->v_specnode->sn_dev->sd_locklist, 0);
}

/* Those of devices that belong to no file system. */
static constexpr vnodeopv_entry_desc anonymous_entries[] = {
    vop_with<vop_access_args, genfs_ebadf>,
    vop_with<vop_accessx_args, genfs_ebadf>,
    vop_with<vop_getattr_args, genfs_ebadf>,
    vop_with<vop_setattr_args, genfs_ebadf>,
    vop<spec_inactive>,
    vop<spec_reclaim>,
    vop<genfs_lock>,
    vop<genfs_unlock>,
    vop<genfs_islocked>,
    {},
};
static constinit const auto spec_vnodeop_entries = vop_join(specop_entries, anonymous_entries);
constinit const vnodeopv_desc spec_vnodeop_opv_desc = {&spec_vnodeop_p, spec_vnodeop_entries.list};
