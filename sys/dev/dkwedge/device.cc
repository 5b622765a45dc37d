/* The wedge device: whatever it is asked goes on to the disk that the wedge is a part of. */
#include "abi/errno.h"
#include "abi/stat.h"
#include "dev/disk/driver.h"
#include "dev/dkwedge/dkwedge.h"
#include "io/descriptor/open_flags.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "kern/thread/head.h"
#include "kern/time/clock/ticks.h"
#include "lib/libkern/string.h"
#include "vfs/buffer/bufq.h"
#include "vfs/vnode/vnode.h"
#include <climits>

// Passes opens, transfers and requests for a wedge to its parent disk, moved by the wedge's
// offset. The open wedges of a disk share one vnode of the parent, counted in dk_rawopens: the
// first open creates it and the last close gives it up. A transfer enters at dkstrategy, which
// checks it against the wedge's size and queues it; dkstart takes it off the queue and sends a
// clone to the parent, and dkiodone copies the result back and starts the next. Detaching sets
// sc_iostop, after which dkstart fails what is still queued.
static bool is_alive(const dkwedge_softc *sc)
{
    return sc->sc_state != DKW_STATE_LARVAL && sc->sc_state != DKW_STATE_DEAD;
}

/* Of an open device, so that there is one. */
static dkwedge_softc *open_wedge(dev_t dev)
{
    dkwedge_softc *sc = dkwedge_lookup(dev);
    KASSERT(sc != NULL);
    KASSERT(is_alive(sc));
    return sc;
}

static int dkunit(dev_t dev)
{
    const dkwedge_softc *sc = dkwedge_lookup(dev);
    // A wedge is in the registry before it has a device, so finding one is not enough.
    return sc && sc->sc_dev ? device_unit(sc->sc_dev) : -1;
}

/* Opening and closing. */

static bool is_writable(const vnode *parent)
{
    mutex_guard guard(*parent->v_interlock);
    return parent->v_writecount != 0;
}

// On success the vnode comes back open and referenced, but unlocked. On failure nothing is left to
// undo.
int dk_open_parent(dev_t dev, int mode, vnode **vpp)
{
    vnode *vp;
    if (int error = bdevvp(dev, &vp))
        return error;
    if (int error = vn_lock(vp, LK_EXCLUSIVE | LK_RETRY)) {
        // The lock was not obtained, so only the reference goes; once it is held, vput gives back
        // both.
        vrele(vp);
        return error;
    }
    if (int error = VOP_OPEN(vp, mode, NOCRED)) {
        vput(vp);
        return error;
    }
    // is_writable reads this count later to learn how the parent was opened, both to refuse
    // writers and to close it with the same mode.
    if (mode & FWRITE) {
        mutex_guard guard(*vp->v_interlock);
        vp->v_writecount++;
    }
    VOP_UNLOCK(vp);
    *vpp = vp;
    return 0;
}

void dk_close_parent(vnode *vp)
{
    vn_close(vp, is_writable(vp) ? FREAD | FWRITE : FREAD, NOCRED);
}

/* The first of all wedges decides whether the parent can be written to. */
static int first_open(disk *parent, dev_t whole, int flags) REQUIRES(parent->dk_rawlock)
{
    if (parent->dk_rawopens == 0) {
        KASSERT(parent->dk_rawvp == NULL);
        // Asks for writing even if this caller only reads, because the vnode is shared and is not
        // opened again for a later writer. Only a reader is content with a read-only parent.
        int error = dk_open_parent(whole, FREAD | FWRITE, &parent->dk_rawvp);
        if (error == EROFS && !(flags & FWRITE))
            error = dk_open_parent(whole, FREAD, &parent->dk_rawvp);
        if (error != 0)
            return error;
    } else if ((flags & FWRITE) && !is_writable(parent->dk_rawvp)) {
        // The parent stays read-only until its last user has closed it, so a writer cannot get in
        // before that.
        return EROFS;
    }
    parent->dk_rawopens++;
    return 0;
}

static std::uint32_t &mask_of(dkwedge_softc *sc, int mode)
{
    // A wedge has no partitions, so bit 0 is the one bit used in either mask.
    return mode == S_IFCHR ? sc->sc_dk.dk_copenmask : sc->sc_dk.dk_bopenmask;
}

static int dkopen(dev_t dev, int flags, int mode, lwp *)
{
    dkwedge_softc *sc = dkwedge_lookup(dev);
    if (!sc || sc->sc_state != DKW_STATE_RUNNING)
        return ENXIO;

    mutex_guard guard(sc->sc_dk.dk_openlock);
    mutex_guard raw_guard(sc->sc_parent->dk_rawlock);
    // However often a wedge is opened, as block or character device, it counts once in the
    // parent's dk_rawopens. Later opens need only the check for writing.
    if (sc->sc_dk.dk_openmask == 0) {
        if (int error = first_open(sc->sc_parent, sc->sc_pdev, flags))
            return error;
    } else if ((flags & FWRITE) && !is_writable(sc->sc_parent->dk_rawvp)) {
        return EROFS;
    }
    // Set after everything that can fail, so that a failed open leaves no bit behind for dkclose
    // to find.
    mask_of(sc, mode) |= 1;
    sc->sc_dk.dk_openmask = sc->sc_dk.dk_copenmask | sc->sc_dk.dk_bopenmask;
    return 0;
}

static int dkcancel(dev_t dev, int, int, lwp *)
{
    const dkwedge_softc *sc = open_wedge(dev);
    KASSERT(sc->sc_dev != NULL);
    return 0;
}

static int dkclose(dev_t dev, int, int mode, lwp *)
{
    dkwedge_softc *sc = dkwedge_lookup(dev);
    // A dying wedge must still close: dkwedge_detach sets that state first and then lets vdevgone
    // close whoever has it open.
    if (!sc || (sc->sc_state != DKW_STATE_RUNNING && sc->sc_state != DKW_STATE_DYING))
        return ENXIO;

    disk *parent = sc->sc_parent;
    mutex_guard guard(sc->sc_dk.dk_openlock);
    mutex_guard raw_guard(parent->dk_rawlock);
    /* Whoever was opening it when its disk went closes it, too, without having got in. */
    if (!(mask_of(sc, mode) & 1))
        return 0;
    mask_of(sc, mode) &= ~1u;
    sc->sc_dk.dk_openmask = sc->sc_dk.dk_copenmask | sc->sc_dk.dk_bopenmask;
    // The other kind of device still has the wedge open, and with it the one count at the parent.
    if (sc->sc_dk.dk_openmask != 0)
        return 0;
    if (--parent->dk_rawopens == 0) {
        dk_close_parent(parent->dk_rawvp);
        // first_open asserts that the pointer is null when the count is 0; both change under
        // dk_rawlock.
        parent->dk_rawvp = nullptr;
    }
    return 0;
}

/* Transfers. */

static void dkstart(dkwedge_softc *);

static void dkiodone(buf *clone)
{
    buf *bp = static_cast<buf *>(clone->b_fsprivate);
    // Looked up now, because after biodone the transfer belongs to its owner again and may be
    // gone. The direction is saved below for the same reason.
    dkwedge_softc *sc = open_wedge(bp->b_dev);

    if (clone->b_error != 0)
        bp->b_error = clone->b_error;
    /* The disk has cut the clone to what there is of it: a wedge may go beyond its end. */
    const int done = clone->b_bcount - clone->b_resid;
    // If 8192 bytes were asked for and the parent cut its clone to 4096 with nothing left over,
    // done is 4096 and so is the rest reported here.
    bp->b_resid = bp->b_bcount - done;
    putiobuf(clone);
    const bool read = bp->b_flags & B_READ;
    biodone(bp);
    // Has to come before disk_unbusy: dkwedge_detach waits for the busy count to fall and then
    // frees the wedge that this call still works on.
    dkstart(sc);

    /* While it is busy, the wedge stays. */
    mutex_guard guard(sc->sc_iolock);
    disk_unbusy(&sc->sc_dk, done, read);
}

/* The same transfer, on the parent. */
static void pass_on(dkwedge_softc *sc, buf *bp, buf *clone)
{
    // Stays valid without dk_rawlock, as the open wedge holds a count on it.
    vnode *vp = sc->sc_parent->dk_rawvp;
    clone->b_data = bp->b_data;
    clone->b_flags = bp->b_flags;
    buf_set_flags(clone, bp->b_cflags); /* what it writes is the other's to keep */
    clone->b_uproc = bp->b_uproc;
    clone->b_bcount = clone->b_bufsize = bp->b_bcount;
    clone->b_iopri = bp->b_iopri;
    // Already a block number on the parent: dkstrategy added the wedge's offset.
    clone->b_blkno = bp->b_rawblkno;
    clone->b_dev = sc->sc_pdev;
    clone->b_iodone = dkiodone;
    clone->b_fsprivate = bp;
    // Writes under way are counted on the vnode that they go to, and their completion counts them
    // off again, so this must precede the strategy call.
    if (!(clone->b_flags & B_READ)) {
        mutex_guard guard(*vp->v_interlock);
        vp->v_numoutput++;
    }
    VOP_STRATEGY(vp, clone);
}

static void fail_wedge_request(buf *bp, int error)
{
    bp->b_error = error;
    bp->b_resid = bp->b_bcount;
    biodone(bp);
}

/* Takes the next transfer, and what it needs. Null: there is none, or not now. */
static buf *take_next(dkwedge_softc *sc, buf **clone)
{
    mutex_guard guard(sc->sc_iolock);
    *clone = nullptr;
    if (!bufq_peek(sc->sc_bufq))
        return nullptr;
    // The wedge is going away. A transfer without a clone tells dkstart to fail it, and it is not
    // counted as busy.
    if (sc->sc_iostop)
        return bufq_get(sc->sc_bufq);

    // The lock is not held while a buffer is sought. The guard expects to find it held on return,
    // so it is taken again on every path.
    mutex_exit(&sc->sc_iolock);
    buf *other = getiobuf(sc->sc_parent->dk_rawvp, false);
    mutex_enter(&sc->sc_iolock);
    if (!other) {
        // The transfer is still queued, and the callout tries again in half a second. When the
        // wedge is stopping, the callout must stay quiet: dkwedge_detach halts it and then empties
        // the queue itself.
        if (!sc->sc_iostop)
            callout_schedule(&sc->sc_restart, hz / 2);
        return nullptr;
    }
    // Another thread may have emptied the queue while the lock was free; then the clone is not
    // needed.
    buf *bp = bufq_get(sc->sc_bufq);
    if (!bp) {
        putiobuf(other);
        return nullptr;
    }
    // Counted before the lock is let go, so that dkwedge_detach sees the transfer and waits for
    // it.
    disk_busy(&sc->sc_dk);
    *clone = other;
    return bp;
}

static void dkstart(dkwedge_softc *sc)
{
    buf *clone;
    while (buf *bp = take_next(sc, &clone)) {
        if (clone)
            pass_on(sc, bp, clone);
        else
            fail_wedge_request(bp, ENXIO);
    }
}

// Called by the callout after a shortage of buffers, and by dkwedge_detach to fail what still
// waits.
void dkrestart(void *wedge)
{
    dkstart(static_cast<dkwedge_softc *>(wedge));
}

static void dkstrategy(buf *bp)
{
    dkwedge_softc *sc = open_wedge(bp->b_dev);
    const disk *parent = sc->sc_parent;
    KASSERT(parent->dk_rawvp != NULL);

    // A transfer that is empty, begins at the end or is out of range is finished here with nothing
    // moved; for the last, the check has set b_error.
    if (bp->b_bcount == 0 ||
        !bounds_check_with_mediasize(
            bp, DEV_BSIZE, std::uint64_t(disk_blocks(parent, std::int64_t(dkwedge_size(sc)))))) {
        bp->b_resid = bp->b_bcount;
        biodone(bp);
        return;
    }
    // b_blkno stays relative to the wedge. On a parent with sectors of 4096 bytes, block 10 of a
    // wedge at sector 64 is block 64 * 8 + 10 = 522.
    bp->b_rawblkno = bp->b_blkno + disk_blocks(parent, sc->sc_offset);
    {
        mutex_guard guard(sc->sc_iolock);
        disk_wait(&sc->sc_dk);
        bufq_put(sc->sc_bufq, bp);
    }
    dkstart(sc);
}

static void dkminphys(buf *bp)
{
    const dkwedge_softc *sc = open_wedge(bp->b_dev);
    const dkdriver *driver = sc->sc_parent->dk_driver;
    const dev_t dev = bp->b_dev;
    // The parent's driver finds its unit by b_dev, so it must see its own device for the call. The
    // wedge's is put back afterwards, since dkstrategy looks the wedge up by it.
    bp->b_dev = sc->sc_pdev;
    if (driver && driver->d_minphys)
        driver->d_minphys(bp);
    else
        minphys(bp);
    bp->b_dev = dev;
}

static int dkread(dev_t dev, uio *uio, int)
{
    return physio(dkstrategy, nullptr, dev, B_READ, dkminphys, uio);
}

static int dkwrite(dev_t dev, uio *uio, int)
{
    return physio(dkstrategy, nullptr, dev, 0, dkminphys, uio);
}

/* Requests. */

/* Sectors of the wedge that begin where the disk's own larger units do. */
static void shift_alignment(disk_sectoralign *align, daddr_t offset)
{
    if (align->alignment == 0)
        return;
    const auto rest = std::uint32_t(std::uint64_t(offset) % align->alignment);
    // Adds before it subtracts, so that the unsigned value cannot fall below zero. With an
    // alignment of 8, firstaligned 0 and a wedge at 63, the rest is 7 and the result 1: sector 1
    // of the wedge is sector 64 of the disk.
    align->firstaligned += rest < align->firstaligned ? 0 : align->alignment;
    align->firstaligned -= rest;
}

static int dkioctl(dev_t dev, unsigned long command, void *data, int flags, lwp *l)
{
    dkwedge_softc *sc = open_wedge(dev);
    const auto ask_parent = [&] {
        return VOP_IOCTL(sc->sc_parent->dk_rawvp, command, data, flags, l ? cred_of(l) : NOCRED);
    };

    /* The label and the wedges of a disk are not to be had from a part of it. */
    if (int error = disk_ioctl(&sc->sc_dk, NODEV, command, data, flags, l); error != EPASSTHROUGH)
        return error;
    switch (command) {
    case DIO_GETCACHE:
    case DIO_SYNCCACHE:
    case DIO_GETSTRATEGY:
        return ask_parent();
    case DIO_GETWEDGEINFO:
        dkwedge_describe(sc, static_cast<dkwedge_info *>(data));
        return 0;
    case DIO_GETSECTORALIGN: {
        const int error = ask_parent();
        // The parent answers in its own sector numbers; they are made relative to the wedge.
        if (error == 0)
            shift_alignment(static_cast<disk_sectoralign *>(data), sc->sc_offset);
        return error;
    }
    default:
        return ENOTTY;
    }
}

static std::int64_t size_in_blocks(dkwedge_softc *sc)
{
    return disk_blocks(sc->sc_parent, std::int64_t(dkwedge_size(sc)));
}

static bool is_of_type(const dkwedge_softc *sc, const char *type)
{
    return strcmp(sc->sc_ptype, type) == 0;
}

static int dksize(dev_t dev)
{
    dkwedge_softc *sc = dkwedge_lookup(dev);
    if (!sc || sc->sc_state != DKW_STATE_RUNNING || !is_of_type(sc, "swap"))
        return -1;
    const std::int64_t blocks = size_in_blocks(sc);
    // The interface returns an int, so a larger wedge is reported as INT_MAX blocks rather than as
    // a negative number.
    return blocks > INT_MAX ? INT_MAX : int(blocks);
}

static int dkdump(dev_t dev, daddr_t block, void *address, std::size_t size)
{
    dkwedge_softc *sc = dkwedge_lookup(dev);
    if (!sc || sc->sc_state != DKW_STATE_RUNNING ||
        !(is_of_type(sc, "swap") || is_of_type(sc, "raidframe") || is_of_type(sc, "cgd")))
        return ENXIO;
    if (size % DEV_BSIZE != 0)
        return EINVAL;
    const std::int64_t blocks = size_in_blocks(sc);
    // Blocks here are of DEV_BSIZE and relative to the wedge. A dump may end exactly at the last
    // one: block 90 with 10 blocks fits into 100.
    if (block < 0 || block + std::int64_t(size / DEV_BSIZE) > blocks) {
        printf("%s: blkno (%llu) + size / DEV_BSIZE (%zu) > p_size (%llu)\n", "dkdump",
               static_cast<unsigned long long>(block), size / DEV_BSIZE,
               static_cast<unsigned long long>(blocks));
        return EINVAL;
    }
    // Goes straight to the parent's driver, past the queue and the shared vnode, so the wedge need
    // not be open.
    return bdev_dump(sc->sc_pdev, block + disk_blocks(sc->sc_parent, sc->sc_offset), address, size);
}

static int dkdiscard(dev_t dev, off_t position, off_t length)
{
    dkwedge_softc *sc = open_wedge(dev);
    // From sectors to bytes: a dk_blkshift of 3 gives a shift of 12, which is 4096 bytes.
    const int shift = sc->sc_parent->dk_blkshift + 9;
    const auto size = off_t(dkwedge_size(sc)) << shift;

    // Compares with size - length instead of adding position and length, which could overflow. The
    // length is tested first, so the difference is not negative.
    if (length < 0 || length > size || position < 0 || position > size - length)
        return EINVAL;
    vnode *vp = sc->sc_parent->dk_rawvp;
    vn_lock(vp, LK_EXCLUSIVE | LK_RETRY);
    const int error = VOP_FDISCARD(vp, position + (sc->sc_offset << shift), length);
    VOP_UNLOCK(vp);
    return error;
}

// D_MPSAFE means that these functions are called without the kernel lock, so the wedge's and the
// parent's own locks must do.
constinit const bdevsw dk_bdevsw = {
    .d_open = dkopen,
    .d_cancel = dkcancel,
    .d_close = dkclose,
    .d_strategy = dkstrategy,
    .d_ioctl = dkioctl,
    .d_dump = dkdump,
    .d_psize = dksize,
    .d_discard = dkdiscard,
    .d_devtounit = dkunit,
    .d_cfdriver = &dk_cd,
    .d_flag = D_DISK | D_MPSAFE,
};

constinit const cdevsw dk_cdevsw = {
    .d_open = dkopen,
    .d_cancel = dkcancel,
    .d_close = dkclose,
    .d_read = dkread,
    .d_write = dkwrite,
    .d_ioctl = dkioctl,
    .d_stop = nostop,
    .d_poll = seltrue,
    .d_mmap = nommap,
    .d_kqfilter = seltrue_kqfilter,
    .d_discard = dkdiscard,
    .d_devtounit = dkunit,
    .d_cfdriver = &dk_cd,
    .d_flag = D_DISK | D_MPSAFE,
};
