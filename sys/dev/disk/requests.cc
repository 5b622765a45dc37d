/* What programs ask of the driver of a disk. */
#include "abi/errno.h"
#include "dev/disk/driver.h"
#include "dev/disk/label.h"
#include "dev/disk/wedge.h"
#include "io/descriptor/open_flags.h"
#include "kern/auth/kauth.h"
#include "kern/thread/head.h"
#include "lib/libkern/string.h"
#include "vfs/buffer/bufq.h"
#include "vfs/vnode/spec.h"

static int set_label(dk_softc *sc, dev_t dev, disklabel *wanted, bool write)
{
    disk *dk = &sc->sc_dkdev;
    mutex_guard guard(dk->dk_openlock);

    // For partitions other than RAW_PART, dk_translate passes this flag on to
    // bounds_check_with_label. It must be cleared whatever the outcome, so there is no return in
    // between.
    sc->sc_flags |= DKF_LABELUPDATE;
    /* The whole disk is where it is, whatever the label says. */
    const unsigned open = dk->dk_openmask & ~(1u << RAW_PART);
    int error = setdisklabel(dk->dk_label, wanted, open, dk->dk_cpulabel);
    // Reached when setdisklabel has accepted the label, so a refused one never gets to the disk.
    // The write goes through RAW_PART, whichever partition was asked, because block 0 there is the
    // first sector of the disk.
    if (error == 0 && write)
        error = writedisklabel(MAKEDISKDEV(major(dev), DISKUNIT(dev), RAW_PART),
                               dk->dk_driver->d_strategy, dk->dk_label, dk->dk_cpulabel);
    sc->sc_flags &= ~DKF_LABELUPDATE;
    return error;
}

static int set_flag(dk_softc *sc, std::uint32_t flag, const void *data)
{
    // The flags are read, changed and stored again, which the lock keeps apart from set_label
    // doing the same.
    mutex_guard guard(sc->sc_dkdev.dk_openlock);
    sc->sc_flags =
        *static_cast<const int *>(data) != 0 ? sc->sc_flags | flag : sc->sc_flags & ~flag;
    return 0;
}

static int get_strategy(dk_softc *sc, disk_strategy *answer)
{
    *answer = {};
    // The name is copied under the lock, since set_strategy may replace the queue and free the old
    // one.
    mutex_guard guard(sc->sc_iolock);
    if (!sc->sc_bufq)
        return EINVAL;
    strlcpy(answer->name, bufq_getstrategyname(sc->sc_bufq), sizeof(answer->name));
    return 0;
}

/* What waits moves over. */
static int set_strategy(dk_softc *sc, disk_strategy *wanted)
{
    if (wanted->args != 0)
        return EINVAL;
    // The name comes from a program and may lack its end.
    wanted->name[sizeof(wanted->name) - 1] = '\0';
    bufq *queue;
    if (int error = bufq_alloc(&queue, wanted->name, BUFQ_EXACT | BUFQ_SORT_RAWBLOCK))
        return error;
    bufq *old;
    {
        // The new queue is made before the lock is taken and the old one freed after it is
        // released. Moving and swapping happen under one hold, so no transfer can land in the old
        // queue once it has been emptied.
        mutex_guard guard(sc->sc_iolock);
        old = sc->sc_bufq;
        bufq_move(queue, old);
        sc->sc_bufq = queue;
    }
    bufq_free(old);
    return 0;
}

static bool changes_layout(unsigned long command)
{
    return command == DIO_SETLABEL || command == DIO_WRITELABEL || command == DIO_LABELWRITABLE;
}

/*
 * Who says where the parts of a disk are can have the next one lie over a mounted one. That is as
 * much as a command to the disk itself.
 */
static int authorize_layout(const disk *dk, dev_t dev, const lwp *l)
{
    dev_t whole;
    if (int error = dkwedge_compute_pdev(dk->dk_name, &whole, true))
        return error;
    // With nothing mounted from the disk, the write access that check_state asked for is enough.
    if (!spec_node_mounted_from(whole))
        return 0;
    return kauth_authorize_device_passthru(cred_of(l), dev, KAUTH_REQ_DEVICE_RAWIO_PASSTHRU_ALL,
                                           nullptr);
}

static int check_state(const dk_softc *sc, unsigned long command, int flags)
{
    switch (command) {
    case DIO_SETLABEL:
    case DIO_WRITELABEL:
    case DIO_KEEPLABEL:
    case DIO_LABELWRITABLE:
    case DIO_ADDWEDGE:
    case DIO_DELWEDGE:
    case DIO_SETSTRATEGY:
        // Tested before readiness, so a program without write access gets EBADF even when the disk
        // is not ready.
        if (!(flags & FWRITE))
            return EBADF;
        break;
    default:
        break;
    }
    // These need a disk that is ready. Others, such as DIO_GETSTRATEGY, are let through without
    // one.
    switch (command) {
    case DIO_GETLABEL:
    case DIO_SETLABEL:
    case DIO_WRITELABEL:
    case DIO_GETPARTINFO:
    case DIO_KEEPLABEL:
    case DIO_LABELWRITABLE:
    case DIO_GETDEFLABEL:
    case DIO_ADDWEDGE:
    case DIO_DELWEDGE:
    case DIO_LISTWEDGES:
    case DIO_MAKEWEDGES:
    case DIO_DELIDLEWEDGES:
    case DIO_SYNCCACHE:
        return sc->sc_flags & DKF_READY ? 0 : ENXIO;
    default:
        return 0;
    }
}

// Permission and state come first, then the requests that disk_ioctl answers. What it passes
// through is tried here, and ENOTTY is the answer when nobody knows the command.
int dk_ioctl(dk_softc *sc, dev_t dev, unsigned long command, void *data, int flags, lwp *l)
{
    if (int error = check_state(sc, command, flags))
        return error;
    if (int error = disk_ioctl(&sc->sc_dkdev, dev, command, data, flags, l); error != EPASSTHROUGH)
        return error;

    if (changes_layout(command))
        if (int error = authorize_layout(&sc->sc_dkdev, dev, l))
            return error;

    switch (command) {
    case DIO_SETLABEL:
    case DIO_WRITELABEL:
        return set_label(sc, dev, static_cast<disklabel *>(data), command == DIO_WRITELABEL);
    case DIO_KEEPLABEL:
        return set_flag(sc, DKF_KEEPLABEL, data);
    case DIO_LABELWRITABLE:
        return set_flag(sc, DKF_LABELWRITABLE, data);
    case DIO_GETDEFLABEL:
        dk_getdefaultlabel(sc, static_cast<disklabel *>(data));
        return 0;
    case DIO_GETSTRATEGY:
        return get_strategy(sc, static_cast<disk_strategy *>(data));
    case DIO_SETSTRATEGY:
        return set_strategy(sc, static_cast<disk_strategy *>(data));
    default:
        return ENOTTY;
    }
}

/* A request of any length, in pieces that a buffer can name. */
int dk_discard(dk_softc *sc, dev_t dev, off_t position, off_t length)
{
    const std::uint32_t secsize = sc->sc_dkdev.dk_geom.dg_secsize;

    KASSERT(length >= 0);
    if (!(sc->sc_flags & DKF_READY))
        return ENXIO;
    // Zero is tested first, as the size divides right after.
    if (secsize == 0 || position % secsize != 0 || length % secsize != 0)
        return EINVAL;
    const auto *driver = sc->sc_dkdev.dk_driver;
    if (!driver->d_discard)
        return ENODEV;

    // The largest multiple of the sector size that fits in the int b_bcount: for 4096-byte
    // sectors, 2147479552.
    const off_t most = 0x7fffffff / secsize * secsize;
    while (length > 0) {
        buf piece = {};
        piece.b_dev = dev;
        piece.b_blkno = position / DEV_BSIZE;
        piece.b_bcount = int(length < most ? length : most);
        // Zero ends the loop as well: the bounds check found nothing to do there, and the request
        // counts as done.
        if (int error = dk_translate(sc, &piece); error >= 0)
            return error;
        // The driver gets a byte position from the start of the disk, while position counts from
        // the start of the partition.
        if (int error = driver->d_discard(sc->sc_dev, piece.b_rawblkno * secsize, piece.b_bcount))
            return error;
        // Advances by b_bcount as it is after dk_translate, since the bounds check may shorten a
        // piece that crosses the end.
        position += piece.b_bcount;
        length -= piece.b_bcount;
    }
    return 0;
}
