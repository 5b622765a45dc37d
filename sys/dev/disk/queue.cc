/* The way of a transfer through the support of disk drivers. */
#include "abi/errno.h"
#include "dev/disk/driver.h"
#include "dev/tree/autoconf.h"
#include "kern/base/printf.h"
#include "vfs/buffer/bufq.h"

static void fail_disk_request(buf *bp, int error)
{
    bp->b_error = error;
    // Nothing counts as transferred. Ending the request with biodone is left to the caller.
    bp->b_resid = bp->b_bcount;
}

// Returns -1 when b_rawblkno is set and the transfer can go on. Zero or an error means that it is
// over, but biodone has not been called: can_be_queued does that, and dk_discard has no need to.
int dk_translate(dk_softc *sc, buf *bp)
{
    disk *dk = &sc->sc_dkdev;
    const disk_geom &dg = dk->dk_geom;
    const int part = DISKPART(bp->b_dev);

    // The sector size is tested for zero before it divides. With 4096-byte sectors and 512-byte
    // blocks, block 8 passes and block 9 does not.
    if (dg.dg_secsize == 0 || unsigned(bp->b_bcount) % dg.dg_secsize != 0 || bp->b_blkno < 0 ||
        unsigned(bp->b_blkno) * unsigned{DEV_BSIZE} % dg.dg_secsize != 0) {
        fail_disk_request(bp, EINVAL);
        return EINVAL;
    }
    if (bp->b_bcount == 0) {
        bp->b_resid = 0;
        return bp->b_error;
    }
    const int answer =
        part == RAW_PART
            ? bounds_check_with_mediasize(bp, DEV_BSIZE,
                                          std::uint64_t(disk_blocks(dk, dg.dg_secperunit)))
            : bounds_check_with_label(dk, bp, sc->sc_flags & (DKF_LABELWRITABLE | DKF_LABELUPDATE));
    if (answer <= 0) {
        bp->b_resid = bp->b_bcount;
        return bp->b_error;
    }

    // Block 8 of 512 bytes is sector 1 of 4096 bytes; the test above made sure that the division
    // leaves nothing over. A partition's offset counts sectors, so it is added afterwards: at
    // offset 100 this becomes 101.
    daddr_t sector = dg.dg_secsize < DEV_BSIZE ? bp->b_blkno * (DEV_BSIZE / dg.dg_secsize)
                                               : bp->b_blkno / (dg.dg_secsize / DEV_BSIZE);
    if (part != RAW_PART)
        sector += dk->dk_label->d_partitions[part].p_offset;
    bp->b_rawblkno = sector;
    return -1;
}

/* False: it has ended already. */
static bool can_be_queued(dk_softc *sc, buf *bp)
{
    if (!(sc->sc_flags & DKF_READY))
        fail_disk_request(bp, ENXIO);
    else if (dk_translate(sc, bp) < 0)
        return true;
    // From here on the buffer belongs to its owner again, so callers must not touch it after
    // false.
    biodone(bp);
    return false;
}

void dk_strategy(dk_softc *sc, buf *bp)
{
    if (can_be_queued(sc, bp))
        dk_start(sc, bp);
}

// Returns 1 if the transfer has ended already, and 0 if it waits in the queue. Nothing is started
// here; that takes a later dk_start.
int dk_strategy_defer(dk_softc *sc, buf *bp)
{
    if (!can_be_queued(sc, bp))
        return 1;
    mutex_guard guard(sc->sc_iolock);
    disk_wait(&sc->sc_dkdev);
    bufq_put(sc->sc_bufq, bp);
    return 0;
}

bool dk_strategy_pending(dk_softc *sc)
{
    if (!(sc->sc_flags & DKF_READY))
        return false;
    mutex_guard guard(sc->sc_iolock);
    return bufq_peek(sc->sc_bufq) != nullptr;
}

static buf *take_next(dk_softc *sc) REQUIRES(sc->sc_iolock)
{
    // The transfer that the driver put off goes first, ahead of the queue.
    buf *bp = sc->sc_deferred;
    sc->sc_deferred = nullptr;
    return bp ? bp : bufq_get(sc->sc_bufq);
}

/* Until the driver is busy. */
static void start_transfers(dk_softc *sc) LETS_GO(sc->sc_iolock)
{
    disk *dk = &sc->sc_dkdev;
    while (buf *bp = take_next(sc)) {
        disk_busy(dk);
        // The driver runs without the lock, and so does dk_done below, which takes it itself.
        mutex_exit(&sc->sc_iolock);
        int error = dk->dk_driver->d_diskstart(sc->sc_dev, bp);
        // EAGAIN and ENOMEM mean that the driver cannot take it now. The transfer is kept in
        // sc_deferred until dk_start runs again; any other error ends it.
        if (error != 0 && error != EAGAIN && error != ENOMEM) {
            fail_disk_request(bp, error);
            dk_done(sc, bp);
            error = 0;
        }
        mutex_enter(&sc->sc_iolock);
        if (error == 0)
            continue;
        KASSERT(sc->sc_deferred == NULL);
        sc->sc_deferred = bp;
        // Takes back the disk_busy from above, with no bytes moved.
        disk_unbusy(dk, 0, (bp->b_flags & B_READ) != 0);
        disk_wait(dk);
        return;
    }
}

void dk_start(dk_softc *sc, buf *bp)
{
    if (!(sc->sc_flags & DKF_READY))
        return;
    mutex_guard guard(sc->sc_iolock);
    if (bp) {
        disk_wait(&sc->sc_dkdev);
        bufq_put(sc->sc_bufq, bp);
    }
    /* Whoever is at it may have looked already, and has to look again. */
    if (sc->sc_busy == 2 || ++sc->sc_busy == 2)
        return;
    // The first caller makes sc_busy 1 and works. One that comes meanwhile makes it 2 and leaves,
    // so after this pass it drops to 1 and another pass finds the new transfer.
    while (sc->sc_busy > 0) {
        start_transfers(sc);
        sc->sc_busy--;
    }
}

void dk_done(dk_softc *sc, buf *bp)
{
    disk *dk = &sc->sc_dkdev;
    const bool reads = bp->b_flags & B_READ;
    // The error is tested first, so that good transfers do not use up the allowance for messages,
    // which is separate for reads and writes.
    if (bp->b_error != 0 && sc->sc_complaints[reads].allows()) {
        diskerr(bp, device_cfdriver(sc->sc_dev)->cd_name, "error", -1, 0, dk->dk_label);
        printf("\n");
    }
    {
        mutex_guard guard(sc->sc_iolock);
        disk_unbusy(dk, bp->b_bcount - bp->b_resid, reads);
        if (!(sc->sc_flags & DKF_NOENTROPY))
            rnd_add_uint32(&sc->sc_rnd_source, std::uint32_t(bp->b_rawblkno));
    }
    // Comes last, as the owner may reuse the buffer at once.
    biodone(bp);
}

/* Each ends without the lock: its owner may have the next one ready. */
void dk_drain(dk_softc *sc)
{
    for (;;) {
        buf *bp;
        {
            mutex_guard guard(sc->sc_iolock);
            bp = take_next(sc);
        }
        if (!bp)
            return;
        fail_disk_request(bp, EIO);
        // Not through dk_done, as that would call disk_unbusy for a transfer that never made the
        // disk busy.
        biodone(bp);
    }
}
