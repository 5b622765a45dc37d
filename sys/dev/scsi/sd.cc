/*
 * Drives SCSI and ATAPI disks as block and character devices, between the general disk layer
 * (dk_*) and the SCSI layer. A read or write enters at sdstrategy(), is queued by dk_strategy(),
 * becomes a command in sd_diskstart(), and comes back through sddone(), while sdstart() and a
 * callout set the queue going again. SDF_DIRTY records that the disk's cache may hold unwritten
 * data, so closing, suspending and shutting down know whether to flush; SDF_SILENT records a disk
 * that stopped answering. The first open takes a reference on the adapter, readies the disk and
 * reads its parameters, and the last close undoes this. Crash dumps have a path of their own that
 * allocates nothing and polls once the system has panicked.
 */
#include "dev/scsi/sd.h"
#include "abi/errno.h"
#include "abi/stat.h"
#include "dev/disk/wedge.h"
#include "dev/power/pmf.h"
#include "dev/scsi/bus.h"
#include "dev/scsi/scsipi_impl.h"
#include "io/descriptor/open_flags.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "kern/base/system.h"
#include "kern/hook/hooks.h"
#include "kern/time/clock/ticks.h"
#include "lib/libkern/humanize.h"
#include "lib/libkern/string.h"
#include "machine/machdep.h"
#include "vfs/buffer/bufq.h"
#include "vfs/journal/journal.h"
#include "vfs/mount/mount.h"
#include "vfs/vnode/vnode.h"
#include <new>
#include <span>

/* Types of drives, as labels name them. */
enum : int {
    DKTYPE_UNKNOWN = 1,
    DKTYPE_SCSI = 4,
    DKTYPE_ATAPI = 16,
};

// All of these are in milliseconds, as `timeout` of a transfer is: 60000 is one minute.
static constexpr int SD_IO_TIMEOUT = 60000;
static constexpr int SD_FLUSH_TIMEOUT = 100000;
static constexpr int SD_DUMP_TIMEOUT = 10000;
static constexpr int SD_START_TIMEOUT = 60000;

static constexpr std::uint8_t TEST_UNIT_READY = 0x00;
static constexpr std::uint8_t START_STOP_UNIT = 0x1b;
static constexpr std::uint8_t SYNCHRONIZE_CACHE = 0x35;
static constexpr std::uint8_t WRITE_10 = 0x2a;
static constexpr std::uint8_t CDB_FUA = 0x08; /* not before it is on the medium */
static constexpr std::uint8_t CDB_DPO = 0x10; /* it will not be wanted again */

// sdattach() needs the table of operations, but the table can only be defined after the functions
// that it names.
static const dkdriver *sd_driver();

static sd_softc *softc_of(device *dev)
{
    return static_cast<sd_softc *>(device_private(dev));
}

// Reads the flag without `chan_mtx`, which only its writers must hold. The answer may be out of
// date at once, so sd_diskstart() asks again under the lock.
static bool is_loaded(const sd_softc *sd)
{
    return sd->sc_periph->periph_flags & PERIPH_MEDIA_LOADED;
}

/* Transfers. */

static void sdstrategy(buf *bp)
{
    sd_softc *sd = sd_of(bp->b_dev);
    if (sd && is_loaded(sd) && device_is_active(sd->sc_dksc.sc_dev)) {
        dk_strategy(&sd->sc_dksc, bp);
        return;
    }
    // An open disk without a usable medium is an I/O error; otherwise there is no device to speak
    // of. Nothing was transferred, so the whole length is left over.
    bp->b_error = sd && (sd->sc_periph->periph_flags & PERIPH_OPEN) ? EIO : ENODEV;
    bp->b_resid = bp->b_bcount;
    biodone(bp);
}

/* The shortest command that can say it. Returns its length. */
static int build_transfer(const scsipi_periph *periph, const buf *bp, unsigned count,
                          std::uint8_t *command)
{
    // Added to the opcode of a read it gives that of the write of the same length: 0x08 and 0x0a,
    // 0x28 and 0x2a, 0x88 and 0x8a.
    const std::uint8_t write = bp->b_flags & B_READ ? 0 : 2;
    const auto block = std::uint64_t(bp->b_rawblkno);
    std::uint8_t flags = 0;
    if (!(periph->periph_quirks & PQUIRK_NOFUA))
        flags = std::uint8_t((bp->b_flags & B_MEDIA_FUA ? CDB_FUA : 0) |
                             (bp->b_flags & B_MEDIA_DPO ? CDB_DPO : 0));

    // The 6-byte form has 21 bits for the block, 8 for the count and no place for the flags. The
    // block is stored as four bytes from byte 0, whose top byte is zero and is then replaced by
    // the opcode: reading 8 blocks from block 0x12345 gives 08 01 23 45 08.
    if (block < 1u << 21 && count <= 0xff && flags == 0 &&
        !(periph->periph_quirks & PQUIRK_ONLYBIG)) {
        *reinterpret_cast<be32 *>(command) = std::uint32_t(block);
        command[0] = 0x08 + write;
        command[4] = std::uint8_t(count);
        return 6;
    }
    command[1] = flags;
    // The 10-byte form holds a block of 32 bits and a count of 16; from block 0x100000000 on, the
    // 16-byte form is needed.
    if (block <= 0xffffffff) {
        command[0] = 0x28 + write;
        *reinterpret_cast<be32 *>(command + 2) = std::uint32_t(block);
        *reinterpret_cast<be16 *>(command + 7) = std::uint16_t(count);
        return 10;
    }
    command[0] = 0x88 + write;
    *reinterpret_cast<be64 *>(command + 2) = block;
    *reinterpret_cast<be32 *>(command + 10) = count;
    return 16;
}

/* Nobody waits for a silent disk when the system or, by force, the volume is to go. */
static bool is_given_up(const sd_softc *sd, vnode *vp)
{
    // The mark alone is not enough: a disk that fell silent once still gets commands while the
    // system runs normally, and sddone() takes the mark away when it answers again.
    if (!(sd->flags & SDF_SILENT))
        return false;
    // Without a vnode no forced unmount can be recognized, and only the shutdown of the system
    // counts.
    const mount *mp = vp ? mount_of_blocks(vp) : nullptr;
    return shutting_down || (mp && mp->mnt_forced != 0);
}

static int sd_diskstart(device *dev, buf *bp)
{
    sd_softc *sd = softc_of(dev);
    scsipi_periph *periph = sd->sc_periph;
    const bool reads = bp->b_flags & B_READ;

    // Held to the end, so that the opening found free here is still free when the transfer is
    // allocated. scsipi_get_xs() needs the lock too, as it must not sleep.
    mutex_guard guard(*chan_mtx(periph->periph_channel));
    // Threads that wait for an opening and queued transfers take turns, and PERIPH_QUEUE_NEXT says
    // that the queue is due. EAGAIN means that the transfer was not started and must be offered
    // again.
    const bool threads_next =
        periph->periph_waiting > 0 && !(periph->periph_flags & PERIPH_QUEUE_NEXT);
    if (periph->periph_active >= periph->periph_openings || threads_next)
        return EAGAIN;
    if (!is_loaded(sd) || is_given_up(sd, bp->b_vp))
        return EIO;

    // Asynchronous: scsipi_execute_xs() does not wait, and the result arrives in sddone().
    const unsigned control = XS_CTL_NOSLEEP | XS_CTL_ASYNC | XS_CTL_SIMPLE_TAG |
                             (reads ? XS_CTL_DATA_IN : XS_CTL_DATA_OUT);
    scsipi_xfer *xs = scsipi_get_xs(periph, control);
    if (!xs) {
        // There was an opening but no memory. Perhaps no command is outstanding whose end would
        // restart the queue, so sdrestart() does it in half a second.
        callout_schedule(&sd->sc_callout, hz / 2);
        return EAGAIN;
    }
    const unsigned blksize = unsigned(sd->params.blksize);
    // Rounded up to whole blocks: 1000 bytes on a disk with blocks of 512 are (1000 + 511) / 512 =
    // 2 blocks.
    const unsigned count = (unsigned(bp->b_bcount) + blksize - 1) / blksize;
    xs->cmd = xs->cmdstore;
    xs->cmdlen = build_transfer(periph, bp, count, xs->cmdstore);
    xs->data = static_cast<std::uint8_t *>(bp->b_data);
    xs->datalen = bp->b_bcount;
    xs->xs_retries = SDRETRIES;
    xs->timeout = SD_IO_TIMEOUT;
    // sddone() finds the transfer by this, and ignores commands that have none.
    xs->bp = bp;
    if (!reads)
        sd->flags |= SDF_DIRTY;
    [[maybe_unused]] int error = scsipi_execute_xs(xs);
    // The buffer belongs to the command from here on, and sddone() completes it. An error returned
    // here as well would report the same transfer twice.
    KASSERT(error == 0);
    return 0;
}

static void sdrestart(void *argument)
{
    dk_start(&static_cast<sd_softc *>(argument)->sc_dksc, nullptr);
}

/* An opening is free. The device may go while the lock is free, but not its channel. */
static void sdstart(scsipi_periph *periph) LETS_GO(scsi_lock)
{
    sd_softc *sd = softc_of(periph->periph_dev);
    // Kept in a local variable because the peripheral may be gone when the lock is taken again.
    // The lock has to be let go since dk_start() leads to sd_diskstart(), which takes it itself.
    scsipi_channel *chan = periph->periph_channel;
    mutex_exit(chan_mtx(chan));
    dk_start(&sd->sc_dksc, nullptr);
    mutex_enter(chan_mtx(chan));
}

static void sddone(scsipi_xfer *xs, int error)
{
    // Commands without a buffer, such as flushes and starts, have a thread waiting for them, which
    // gets the result itself.
    buf *bp = xs->bp;
    if (!bp)
        return;
    sd_softc *sd = softc_of(xs->xs_periph->periph_dev);
    {
        mutex_guard guard(*chan_mtx(xs->xs_periph->periph_channel));
        /* A flush that ran meanwhile need not have covered it. */
        if (!(bp->b_flags & B_READ))
            sd->flags |= SDF_DIRTY;
        // A time-out or a reset means that the disk did not answer. Any other result clears the
        // mark, except when the disk has been given up already: then it stays, so that the rest of
        // the queue fails quickly in sd_diskstart().
        if (xs->error == XS_TIMEOUT || xs->error == XS_RESET)
            sd->flags |= SDF_SILENT;
        else if (!is_given_up(sd, bp->b_vp))
            sd->flags &= ~SDF_SILENT;
    }
    /* A disk has as many bytes as it says: less, and it has failed without telling. */
    if (error == 0 && xs->resid > 0)
        error = EIO;
    // Part of a failed transfer may have reached the disk, but nobody can tell which, so all of it
    // counts as not done.
    bp->b_error = error;
    bp->b_resid = error != 0 ? bp->b_bcount : 0;
    dk_done(&sd->sc_dksc, bp);
}

static void sdminphys(buf *bp)
{
    sd_softc *sd = sd_of(bp->b_dev);
    // Keeps transfers to such disks within the 8-bit count of the 6-byte commands: with sectors of
    // 512 bytes, 255 * 512 = 130560 bytes. With a removable medium the sector size means something
    // only while one is loaded.
    if ((sd->flags & SDF_ANCIENT) && (!is_removable(sd) || is_loaded(sd))) {
        const int most = 0xff * int(sd->sc_dksc.sc_dkdev.dk_geom.dg_secsize);
        if (bp->b_bcount > most)
            bp->b_bcount = most;
    }
    // The adapter may have a lower limit of its own, so it is asked after the disk's has been
    // applied.
    scsipi_adapter_minphys(sd->sc_periph->periph_channel, bp);
}

static int sdread(dev_t dev, uio *uio, int)
{
    return physio(sdstrategy, nullptr, dev, B_READ, sdminphys, uio);
}

static int sdwrite(dev_t dev, uio *uio, int)
{
    return physio(sdstrategy, nullptr, dev, 0, sdminphys, uio);
}

/* The disk's own cache. */

static bool can_flush(const scsipi_periph *periph)
{
    return periph->periph_version >= 2 && !(periph->periph_quirks & PQUIRK_NOSYNCCACHE);
}

static int synchronize_cache(scsipi_periph *periph, unsigned control)
{
    // A disk that cannot be told to flush counts as flushed: success, without a command.
    if (!can_flush(periph))
        return 0;
    std::uint8_t command[10] = {SYNCHRONIZE_CACHE};
    return scsipi_command(periph, command, sizeof(command), nullptr, 0, SDRETRIES, SD_FLUSH_TIMEOUT,
                          nullptr, control | XS_CTL_IGNORE_ILLEGAL_REQUEST);
}

/*
 * The mark goes before the command and comes back if that fails: whatever is written meanwhile
 * sets it again.
 */
static int flush_once(sd_softc *sd, unsigned control)
{
    scsipi_periph *periph = sd->sc_periph;
    {
        mutex_guard guard(*chan_mtx(periph->periph_channel));
        sd->flags &= ~SDF_DIRTY;
    }
    // Runs without the lock, because the command may sleep. A write that starts or ends meanwhile
    // sets the mark again, and this flush leaves it set.
    int error = synchronize_cache(periph, control);
    if (error != 0) {
        mutex_guard guard(*chan_mtx(periph->periph_channel));
        sd->flags |= SDF_DIRTY;
    }
    return error;
}

int sd_flush(sd_softc *sd, which_round which)
{
    // A disk that no longer answers would hold up the shutdown for the length of every time-out,
    // so it is not even asked.
    if (is_given_up(sd, nullptr))
        return EIO;
    return take_part(&sd->sc_flushes, which, [sd] { return flush_once(sd, 0); });
}

/* Who has panicked waits for nobody. */
static void flush_if_dirty(sd_softc *sd)
{
    if (!(sd->flags & SDF_DIRTY))
        return;
    // After a panic the command is polled and the shared rounds of flushes are bypassed, since the
    // thread that runs one may never run again.
    if ((panicstr ? flush_once(sd, XS_CTL_NOSLEEP | XS_CTL_POLL) : sd_flush(sd)) != 0)
        aprint_error_dev(sd->sc_dksc.sc_dev, "cache synchronization failed\n");
}

static bool sd_suspend(device *dev, const pmf_qual *)
{
    // A failed flush is only reported: it does not keep the system from suspending, nor
    // sd_shutdown() from going on.
    flush_if_dirty(softc_of(dev));
    return true;
}

static bool sd_shutdown(device *dev, int)
{
    flush_if_dirty(softc_of(dev));
    return true;
}

/* Opening and closing. */

static int make_ready(sd_softc *sd, unsigned control)
{
    scsipi_periph *periph = sd->sc_periph;
    control |= XS_CTL_IGNORE_ILLEGAL_REQUEST | XS_CTL_IGNORE_MEDIA_CHANGE;

    // A disk that fails the test with EIO may just be stopped, so it is started. A start that
    // succeeds counts as ready, without another test. EINVAL from it says only that the disk
    // refuses the command, so the caller gets the EIO of the test.
    int error = scsipi_test_unit_ready(periph, control);
    if (error == EIO) {
        error = scsipi_start(periph, SSS_START, XS_CTL_SILENT);
        if (error == EINVAL)
            error = EIO;
    }
    if (error == 0 && is_removable(sd))
        scsipi_prevent(periph, SPAMR_PREVENT, control); /* one without a lock is good, too */
    // The parameters are read once for a medium: while it counts as loaded, those in `params` stay
    // in use.
    if (error != 0 || is_loaded(sd))
        return error;

    // Only an offline disk fails the open; an unformatted one can be opened. The door is unlocked
    // again here because a failed first open is not followed by a last close.
    if (sd_get_parms(sd, &sd->params, 0) == SDGP_RESULT_OFFLINE) {
        if (is_removable(sd))
            scsipi_prevent(periph, SPAMR_ALLOW, control);
        return ENXIO;
    }
    // The flag comes after the parameters are filled in: sd_diskstart() divides by the block size
    // as soon as it sees a loaded medium.
    mutex_guard guard(*chan_mtx(periph->periph_channel));
    periph->periph_flags |= PERIPH_MEDIA_LOADED;
    return 0;
}

static int sd_firstopen(device *dev, dev_t number, int flags, int mode)
{
    sd_softc *sd = softc_of(dev);
    scsipi_periph *periph = sd->sc_periph;
    scsipi_adapter *adapt = periph->periph_channel->chan_adapter;
    // Opening the raw partition as a character device prints no errors. FSILENT adds
    // XS_CTL_DISCOVERY, with which sd_interpret_sense() does not wait for a disk to spin up.
    unsigned control = DISKPART(number) == RAW_PART && mode == S_IFCHR ? XS_CTL_SILENT : 0u;
    if (flags & FSILENT)
        control = XS_CTL_SILENT | XS_CTL_DISCOVERY;

    // Taken before the first command, and kept until sd_lastclose(). Each failure after this must
    // give it back.
    if (int error = scsipi_adapter_addref(adapt))
        return error;
    if (int error = make_ready(sd, control)) {
        scsipi_adapter_delref(adapt);
        return error;
    }
    mutex_guard guard(*chan_mtx(periph->periph_channel));
    periph->periph_flags |= PERIPH_OPEN;
    return 0;
}

static int sd_lastclose(device *dev)
{
    sd_softc *sd = softc_of(dev);
    scsipi_periph *periph = sd->sc_periph;

    /* A disk that is pulled out is closed, and then its open files are. */
    if (!(periph->periph_flags & PERIPH_OPEN))
        return 0;
    // The order matters: first the cache is flushed and the outstanding commands end, and only
    // then is the door unlocked, so that no medium can be taken out with data still on their way
    // to it.
    flush_if_dirty(sd);
    scsipi_wait_drain(periph);
    if (is_removable(sd))
        scsipi_prevent(periph, SPAMR_ALLOW,
                       XS_CTL_IGNORE_ILLEGAL_REQUEST | XS_CTL_IGNORE_NOT_READY | XS_CTL_SILENT);
    {
        mutex_guard guard(*chan_mtx(periph->periph_channel));
        // With this cleared, a second call returns at the top, so the reference on the adapter is
        // dropped once for each first open.
        periph->periph_flags &= ~PERIPH_OPEN;
    }
    // Commands sent since the first wait must have ended, too, before the adapter loses the
    // reference.
    scsipi_wait_drain(periph);
    scsipi_adapter_delref(periph->periph_channel->chan_adapter);
    return 0;
}

static int sdopen(dev_t dev, int flags, int mode, lwp *l)
{
    sd_softc *sd = sd_of(dev);
    if (!sd)
        return ENXIO;
    if (!device_is_active(sd->sc_dksc.sc_dev))
        return ENODEV;
    /* Of another medium than the one that is open only the whole can be had. */
    if ((sd->sc_periph->periph_flags & PERIPH_OPEN) && !is_loaded(sd) &&
        (DISKPART(dev) != RAW_PART || mode != S_IFCHR))
        return EIO;
    return dk_open(&sd->sc_dksc, dev, flags, mode, l);
}

static int sdclose(dev_t dev, int flags, int mode, lwp *l)
{
    return dk_close(&sd_of(dev)->sc_dksc, dev, flags, mode, l);
}

static int sdsize(dev_t dev)
{
    sd_softc *sd = sd_of(dev);
    // -1 says that there is no size to be had.
    return sd && device_is_active(sd->sc_dksc.sc_dev) ? dk_size(&sd->sc_dksc, dev) : -1;
}

static void sd_label(device *dev, disklabel *label)
{
    const sd_softc *sd = softc_of(dev);
    constexpr std::uint32_t D_REMOVABLE = 0x1;
    memcpy(label->d_typename, sd->name, sizeof(label->d_typename));
    label->d_rpm = std::uint16_t(sd->params.rot_rate);
    if (is_removable(sd))
        label->d_flags |= D_REMOVABLE;
}

/* Crash dumps. */

static void sd_iosize(device *dev, int *bytes)
{
    buf bp = {};
    // sdminphys() works on a transfer, so one is made up with a device and a length, and the
    // length that it leaves is the answer.
    bp.b_dev = MAKEDISKDEV(0, device_unit(dev), RAW_PART);
    bp.b_bcount = *bytes;
    sdminphys(&bp);
    *bytes = bp.b_bcount;
}

/*
 * Nothing can be allocated any more, and nobody else sends commands: one that the system has
 * panicked in keeps its place for ever, and this one takes none.
 */
static int send_alone(sd_softc *sd, std::span<const std::uint8_t> command, void *data, int length,
                      int timeout) SYSTEM_STANDS_STILL
{
    // Static, since nothing can be allocated now. There is only one, so each command must have
    // ended before the next; it is built anew every time to leave no trace of the last.
    static constinit scsipi_xfer dump = {};
    scsipi_periph *periph = sd->sc_periph;
    scsipi_channel *chan = periph->periph_channel;

    new (&dump) scsipi_xfer{};
    callout_init(&dump.xs_callout, CALLOUT_MPSAFE);
    dump.xs_control = XS_CTL_NOSLEEP | XS_CTL_POLL | (length > 0 ? XS_CTL_DATA_OUT : 0u);
    dump.xs_periph = periph;
    dump.xs_retries = SDRETRIES;
    dump.timeout = timeout;
    dump.cmd = dump.cmdstore;
    dump.cmdlen = int(command.size());
    memcpy(dump.cmd, command.data(), command.size());
    dump.data = static_cast<std::uint8_t *>(data);
    dump.datalen = dump.resid = length;
    // The counts that the usual path keeps are adjusted by hand, as this transfer goes through
    // neither scsipi_get_xs() nor the channel's queue.
    periph->periph_active++; /* a disk that is pulled out meanwhile waits for it */
    periph->periph_sent++;
    openings_of(chan)--;
    scsipi_adapter_request(chan, ADAPTER_REQ_RUN_XFER, &dump);
    // A new transfer already says XS_NOERROR, so the error alone cannot tell success from a
    // command that never ended; XS_STS_DONE must be there as well.
    const bool done = dump.xs_status & XS_STS_DONE, good = done && dump.error == XS_NOERROR;
    if (done && !good)
        scsipi_periph_thaw(periph, 1); /* the last flush is still to come */
    // This transfer is not returned with scsipi_put_xs(), so its place is given back here, and
    // whoever waits for the last command is woken.
    periph->periph_active--;
    cv_broadcast(&periph->periph_cv);
    if (good)
        return 0;
    if (dump.error != XS_SENSE)
        return EIO;
    const std::uint8_t key = sense_key(dump.sense);
    const bool sleeps = key == SKEY_NOT_READY && dump.sense.asc == 0x04;
    // The callers tell these apart: flush_alone() takes EINVAL as a command that the disk does not
    // know, and send_awake() takes EBUSY as a disk that needs time.
    return key == SKEY_ILLEGAL_REQUEST ? EINVAL : sleeps ? EBUSY : EIO;
}

/* A disk that nobody has used for a while may sleep, and needs time to spin up. */
static int send_awake(sd_softc *sd, std::span<const std::uint8_t> command, void *data, int length,
                      int timeout) SYSTEM_STANDS_STILL
{
    const std::uint8_t start[6] = {START_STOP_UNIT, 0, 0, 0, SSS_START};
    int error = send_alone(sd, command, data, length, timeout);
    // The result is of no interest: whether the start helped is seen when the command itself is
    // tried again.
    if (error == EBUSY)
        send_alone(sd, start, nullptr, 0, SD_START_TIMEOUT);
    // Up to 60 more tries, a second apart; any result but EBUSY ends them at once. delay() spins,
    // as nothing can sleep here.
    for (int seconds = 0; error == EBUSY && seconds < 60; seconds++) {
        delay(1'000'000);
        docritpollhooks(); /* for the watchdog */
        error = send_alone(sd, command, data, length, timeout);
    }
    return error == EBUSY ? EIO : error;
}

/* Many disks do not know the command. */
static int flush_alone(sd_softc *sd) SYSTEM_STANDS_STILL
{
    const std::uint8_t flush[10] = {SYNCHRONIZE_CACHE};
    if (!can_flush(sd->sc_periph))
        return 0;
    const int error = send_awake(sd, flush, nullptr, 0, SD_FLUSH_TIMEOUT);
    return error == EINVAL ? 0 : error;
}

/*
 * No blocks: what was written leaves the disk's cache. In an orderly restart, the page daemon may
 * still use the disk, and each command waits for its turn.
 */
static int sd_dumpblocks(device *dev, void *address, daddr_t block, int count) SYSTEM_STANDS_STILL
{
    sd_softc *sd = softc_of(dev);
    // A count of 0 asks for a flush. After a panic it must go the way that waits for nobody.
    if (count == 0)
        return panicstr ? flush_alone(sd) : sd_flush(sd);
    // The 10-byte write has 32 bits for the block. Its last one can still be written: block
    // 0xffffffff and a count of 1 make exactly 0x100000000, which passes.
    if (block + count > std::int64_t{0x100000000})
        return EINVAL;

    std::uint8_t write[10] = {WRITE_10};
    *reinterpret_cast<be32 *>(write + 2) = std::uint32_t(block);
    *reinterpret_cast<be16 *>(write + 7) = std::uint16_t(count);
    // Set before the write, so that a flush at shutdown is not skipped if the write fails halfway.
    sd->flags |= SDF_DIRTY;
    const int length = count * int(sd->params.blksize);
    if (panicstr)
        return send_awake(sd, write, address, length, SD_DUMP_TIMEOUT);
    return scsipi_command(sd->sc_periph, write, sizeof(write), static_cast<std::uint8_t *>(address),
                          length, SDRETRIES, SD_DUMP_TIMEOUT, nullptr, XS_CTL_DATA_OUT);
}

static int sddump(dev_t dev, daddr_t block, void *address, std::size_t size)
{
    sd_softc *sd = sd_of(dev);
    if (!sd)
        return ENXIO;
    if (!device_is_active(sd->sc_dksc.sc_dev))
        return ENODEV;
    return is_loaded(sd) ? dk_dump(&sd->sc_dksc, dev, block, address, size, 0) : ENXIO;
}

/* Sense data that say something particular about disks. */

/* A disk that never gets ready is no disk. */
static constexpr int MOST_WAITS = 12, MOST_RESTARTS = 4;

static int wait_for_spin_up(const sd_softc *sd, const scsipi_xfer *xs)
{
    scsipi_periph *periph = sd->sc_periph;
    // The count is the transfer's own: 12 waits of 5 seconds give a disk about a minute to get
    // ready.
    if (xs->xs_requeuecnt >= MOST_WAITS)
        return EIO;
    printf("%s: waiting for pack to spin up...\n", sd->sc_dksc.sc_xname);
    // One timed thaw answers one freeze. If the callout is pending already, resetting it only puts
    // off that thaw, and a second freeze would never be undone.
    if (!callout_pending(&periph->periph_callout))
        scsipi_periph_freeze(periph, 1);
    callout_reset(&periph->periph_callout, 5 * hz, scsipi_periph_timed_thaw, periph);
    // The command is to be run again; the freeze holds it back until the callout thaws the
    // peripheral.
    return ERESTART;
}

static int restart_pack(const sd_softc *sd, const scsipi_xfer *xs)
{
    scsipi_periph *periph = sd->sc_periph;
    if (xs->xs_requeuecnt >= MOST_RESTARTS)
        return EIO;

    printf("%s: pack is stopped, restarting...\n", sd->sc_dksc.sc_xname);
    {
        mutex_guard guard(*chan_mtx(periph->periph_channel));
        // While this is set, sd_interpret_sense() leaves all errors to the usual treatment.
        // Otherwise a START UNIT that fails with the same sense data would try to restart the pack
        // again from within.
        periph->periph_flags |= PERIPH_RECOVERING;
    }
    // The start goes ahead of all waiting commands. It thaws the peripheral when it is queued, or
    // it could not be sent, and freezes it again when it is done, so that the count is the same
    // afterwards as before.
    const int error =
        scsipi_start(periph, SSS_START,
                     XS_CTL_URGENT | XS_CTL_HEAD_TAG | XS_CTL_THAW_PERIPH | XS_CTL_FREEZE_PERIPH);
    if (error != 0)
        aprint_error_dev(sd->sc_dksc.sc_dev, "unable to restart pack\n");
    mutex_guard guard(*chan_mtx(periph->periph_channel));
    periph->periph_flags &= ~PERIPH_RECOVERING;
    // Once the pack turns, the command that found it stopped is run again.
    return error != 0 ? error : ERESTART;
}

static int sd_interpret_sense(scsipi_xfer *xs)
{
    constexpr std::uint8_t PREVENT_ALLOW_REMOVAL = 0x1e;
    const scsi_sense_data &sense = xs->sense;
    sd_softc *sd = softc_of(xs->xs_periph->periph_dev);
    const std::uint8_t key = sense_key(sense);

    // EJUSTRETURN, here and below, hands the sense data back to the SCSI layer to be interpreted
    // as usual.
    if (xs->xs_periph->periph_flags & PERIPH_RECOVERING)
        return EJUSTRETURN;
    if (xs->cmd[0] == PREVENT_ALLOW_REMOVAL && key == SKEY_ILLEGAL_REQUEST &&
        sense_is(sense, 0x24, 0x00)) {
        if (!(xs->xs_control & XS_CTL_SILENT)) {
            scsipi_printaddr(xs->xs_periph);
            printf("no door lock\n");
        }
        // A disk without a lock is no reason to fail: the refusal is marked as one to be ignored
        // before the usual treatment sees it.
        xs->xs_control |= XS_CTL_IGNORE_ILLEGAL_REQUEST;
        return EJUSTRETURN;
    }
    if (!sense_has_key(sense))
        return EJUSTRETURN;
    /* It failed, and the disk does not say why. Nothing tells that the data are safe. */
    if (xs->cmd[0] == SYNCHRONIZE_CACHE && key == SKEY_NO_SENSE)
        return EIO;
    /* Whoever opens a disk waits for it, but not whoever only looks whether there is one. */
    const bool opens = xs->cmd[0] == TEST_UNIT_READY && !(xs->xs_control & XS_CTL_DISCOVERY);
    // Not ready, but getting there (04/01): the disk needs nothing but time.
    if ((is_loaded(sd) || opens) && key == SKEY_NOT_READY && sense_is(sense, 0x04, 0x01))
        return wait_for_spin_up(sd, xs);
    // What follows concerns a disk in use. One that is only being opened is started by
    // make_ready() itself.
    if (!is_loaded(sd))
        return EJUSTRETURN;
    // Not ready until it is told to start (04/02): waiting alone would not help.
    if (key == SKEY_NOT_READY && sense_is(sense, 0x04, 0x02))
        return restart_pack(sd, xs);
    // The format of the medium is damaged (31/00), which gets an error of its own to set it apart
    // from a bad block.
    if (key == SKEY_MEDIUM_ERROR && sense_is(sense, 0x31, 0x00))
        return EFTYPE;
    return EJUSTRETURN;
}

// sdattach() installs this on the peripheral, and from then on the SCSI layer calls these without
// `chan_mtx` held, except that sdstart() is entered and left with it.
static constexpr scsipi_periphsw sd_switch = {
    .psw_error = sd_interpret_sense,
    .psw_start = sdstart,
    .psw_async = nullptr,
    .psw_done = sddone,
};

/* The device. */

static int sdmatch(device *, cfdata *, void *aux)
{
    static constexpr scsipi_inquiry_pattern sd_patterns[] = {
        {T_DIRECT, false, "", "", ""},        {T_DIRECT, true, "", "", ""},
        {T_OPTICAL, false, "", "", ""},       {T_OPTICAL, true, "", "", ""},
        {T_SIMPLE_DIRECT, false, "", "", ""}, {T_SIMPLE_DIRECT, true, "", "", ""},
    };
    const auto *sa = static_cast<const scsipibus_attach_args *>(aux);
    int priority;
    scsipi_inqmatch(&sa->sa_inqbuf, sd_patterns, std::size(sd_patterns), sizeof(sd_patterns[0]),
                    &priority);
    return priority;
}

static void report_size(sd_softc *sd, int result)
{
    dk_softc *dksc = &sd->sc_dksc;
    const disk_parms &dp = sd->params;
    char size[9];

    switch (result) {
    case SDGP_RESULT_OK:
        format_bytes(size, sizeof(size), dp.disksize * dp.blksize);
        aprint_normal_dev(dksc->sc_dev,
                          "%s, %ld cyl, %ld head, %ld sec, %ld bytes/sect x %llu sectors\n", size,
                          long(dp.cyls), long(dp.heads), long(dp.sectors), long(dp.blksize),
                          static_cast<unsigned long long>(dp.disksize));
        break;
    case SDGP_RESULT_OFFLINE:
        aprint_normal_dev(dksc->sc_dev, "drive offline\n");
        break;
    case SDGP_RESULT_UNFORMATTED:
        aprint_normal_dev(dksc->sc_dev, "unformatted media\n");
        break;
    default:
        // A result added to sd_get_parms() needs a case here, or attaching a disk that yields it
        // stops the system.
        panic("sdattach: unknown result from get_parms");
    }
}

static int drive_type(sd_softc *sd)
{
    switch (SCSIPI_BUSTYPE_TYPE(sd->sc_periph->periph_channel->chan_bustype->bustype_type)) {
    case SCSIPI_BUSTYPE_SCSI:
        // Besides naming the type, this marks disks that report version 0, whose transfers
        // sdminphys() then keeps short.
        if (sd->sc_periph->periph_version == 0)
            sd->flags |= SDF_ANCIENT;
        return DKTYPE_SCSI;
    case SCSIPI_BUSTYPE_ATAPI:
        return DKTYPE_ATAPI;
    default:
        return DKTYPE_UNKNOWN;
    }
}

static void sdattach(device *, device *self, void *aux)
{
    auto *sa = static_cast<const scsipibus_attach_args *>(aux);
    sd_softc *sd = softc_of(self);
    dk_softc *dksc = &sd->sc_dksc;
    scsipi_periph *periph = sa->sa_periph;
    const scsipi_channel *chan = periph->periph_channel;

    sd->type = sa->sa_inqbuf.type & SID_TYPE;
    memcpy(sd->name, sa->sa_inqbuf.product, sizeof(sd->name));
    memcpy(sd->typename_, sa->sa_inqbuf.product, sizeof(sd->name));
    // Makes build_transfer() avoid the 6-byte commands for these devices, whatever the block and
    // count.
    if (sd->type == T_SIMPLE_DIRECT)
        periph->periph_quirks |= PQUIRK_ONLYBIG | PQUIRK_NOBIGMODESENSE;

    // Must come before dk_init(), whose argument drive_type() looks at the channel through it.
    sd->sc_periph = periph;
    dk_init(dksc, self, drive_type(sd));
    disk_init(&dksc->sc_dkdev, dksc->sc_xname, sd_driver());
    dk_attach(dksc);
    disk_attach(&dksc->sc_dkdev);
    bufq_alloc(&dksc->sc_bufq, BUFQ_DISK_DEFAULT, BUFQ_SORT_RAWBLOCK);
    callout_init(&sd->sc_callout, CALLOUT_MPSAFE);
    callout_setfunc(&sd->sc_callout, sdrestart, sd);
    rounds_init(&sd->sc_flushes, "sdflush");

    // The functions in `sd_switch` find the disk through `periph_dev`, so it is set before they
    // are installed.
    periph->periph_dev = self;
    periph->periph_switch = &sd_switch;
    {
        const mutex_guard guard(*chan_mtx(chan));
        // The limit comes from whoever counts the openings, the channel or its adapter, as in
        // openings_of().
        periph->periph_openings = chan->chan_flags & SCSIPI_CHAN_OPENINGS
                                      ? chan->chan_max_periph
                                      : chan->chan_adapter->adapt_max_periph;
        periph->periph_flags |= PERIPH_GROW_OPENINGS;
    }

    aprint_naive("\n");
    aprint_normal("\n");
    if (periph->periph_quirks & PQUIRK_START)
        scsipi_start(periph, SSS_START, XS_CTL_SILENT);
    // Stays so if the test fails: a drive without a medium attaches all the same. A medium found
    // here is not marked as loaded; make_ready() does that at an open.
    int result = SDGP_RESULT_OFFLINE;
    if (scsipi_test_unit_ready(periph, XS_CTL_DISCOVERY | XS_CTL_IGNORE_ILLEGAL_REQUEST |
                                           XS_CTL_IGNORE_MEDIA_CHANGE | XS_CTL_SILENT_NODEV) == 0)
        result = sd_get_parms(sd, &sd->params, XS_CTL_DISCOVERY);
    report_size(sd, result);

    // Looks for wedges by reading the disk, so the queue, the callout and the switch must all be
    // in place by now.
    dkwedge_discover(&dksc->sc_dkdev);
    if (!pmf_device_register1(self, sd_suspend, nullptr, sd_shutdown))
        aprint_error_dev(self, "couldn't establish power handler\n");
}

static int sddetach(device *self, int flags)
{
    sd_softc *sd = softc_of(self);
    dk_softc *dksc = &sd->sc_dksc;

    // Closes the disk if it is still open. If it may not go, this fails before anything has been
    // taken apart, and the disk stays usable.
    if (int error = disk_begindetach(&dksc->sc_dkdev, sd_lastclose, self, flags))
        return error;
    // Each unit has MAXPARTITIONS minor numbers in a row: were that 16, unit 2 would have 32 to
    // 47. Open vnodes of both kinds of device are revoked.
    const int first = device_unit(self) * MAXPARTITIONS;
    vdevgone(bdevsw_lookup_major(&sd_bdevsw), first, first + MAXPARTITIONS - 1, VBLK);
    vdevgone(cdevsw_lookup_major(&sd_cdevsw), first, first + MAXPARTITIONS - 1, VCHR);

    // First the callout, waiting for one that runs, so that it does not restart the queue; then
    // the queued transfers, and then the commands that have already been made of them. Only after
    // that are the structures they use freed.
    callout_halt(&sd->sc_callout, nullptr);
    dk_drain(dksc);
    {
        mutex_guard guard(*chan_mtx(sd->sc_periph->periph_channel));
        scsipi_kill_pending(sd->sc_periph);
    }
    dkwedge_delall(&dksc->sc_dkdev);
    bufq_free(read_unlocked(dksc->sc_bufq)); /* nobody can open the disk any more */
    disk_detach(&dksc->sc_dkdev);
    disk_destroy(&dksc->sc_dkdev);
    dk_detach(dksc);
    callout_destroy(&sd->sc_callout);
    rounds_destroy(&sd->sc_flushes);
    pmf_device_deregister(self);
    return 0;
}

// The softc is allocated by autoconfiguration with the size given here, and softc_of() gets it
// back from the device.
constinit cfattach sd_ca = {
    .ca_name = "sd",
    .ca_devsize = sizeof(sd_softc),
    .ca_flags = DVF_PRIV_ALLOC | DVF_DETACH_SHUTDOWN,
    .ca_match = sdmatch,
    .ca_attach = sdattach,
    .ca_detach = sddetach,
};

// The calls that the general disk layer makes back into this driver: dk_open() and dk_start(), for
// example, reach sd_firstopen() and sd_diskstart() through it.
static constexpr dkdriver sddkdriver = {
    .d_strategy = sdstrategy,
    .d_minphys = sdminphys,
    .d_open = sdopen,
    .d_close = sdclose,
    .d_diskstart = sd_diskstart,
    .d_iosize = sd_iosize,
    .d_dumpblocks = sd_dumpblocks,
    .d_lastclose = sd_lastclose,
    .d_discard = nullptr,
    .d_firstopen = sd_firstopen,
    .d_label = sd_label,
};

static const dkdriver *sd_driver()
{
    return &sddkdriver;
}

// D_MPSAFE lets these functions be called without the big kernel lock, so they must rely on
// `chan_mtx` for the state that they share.
constinit const bdevsw sd_bdevsw = {
    .d_open = sdopen,
    .d_close = sdclose,
    .d_strategy = sdstrategy,
    .d_ioctl = sdioctl,
    .d_dump = sddump,
    .d_psize = sdsize,
    .d_discard = no_entry,
    .d_devtounit = disklabel_dev_unit,
    .d_cfdriver = &sd_cd,
    .d_flag = D_DISK | D_MPSAFE,
};

// The raw device: reads and writes go through physio() straight between the caller's memory and
// the disk, in pieces that sdminphys() allows.
constinit const cdevsw sd_cdevsw = {
    .d_open = sdopen,
    .d_close = sdclose,
    .d_read = sdread,
    .d_write = sdwrite,
    .d_ioctl = sdioctl,
    .d_stop = nostop,
    .d_poll = seltrue,
    .d_mmap = nommap,
    .d_kqfilter = seltrue_kqfilter,
    .d_discard = no_entry,
    .d_devtounit = disklabel_dev_unit,
    .d_cfdriver = &sd_cd,
    .d_flag = D_DISK | D_MPSAFE,
};
