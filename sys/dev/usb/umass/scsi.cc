/*
 * The SCSI bus on top of a mass-storage device: the device is its host adapter, and the only
 * target. When a command fails, its sense data are fetched before anybody hears of it.
 */
#include "abi/errno.h"
#include "dev/scsi/scsipi.h"
#include "dev/tree/autoconf.h"
#include "dev/usb/umass/umass.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "kern/base/system.h"
#include "kern/hook/hooks.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "machine/machdep.h"
#include "uvm/pager/buf.h"
#include <initializer_list>

static constexpr std::uint8_t REQUEST_SENSE = 0x03;
static constexpr int SENSE_SCSI2 = 18; /* what older devices have to say */
static constexpr int SENSE_LEAST = 8;  /* below that, it says nothing */
static constexpr std::uint8_t SENSE_KEY = 0x0f;
static constexpr unsigned SECTORS_720K = 1440, SECTORS_1440K = 2880;

// One for each device, made by umass_scsi_attach and freed by umass_scsi_detach. The adapter and
// the channel lie inside it, so it must outlive the child that uses them.
struct umass_scsipi_softc {
    device *sc_child;
    scsipi_adapter sc_adapter;
    scsipi_channel sc_channel;
    // One buffer is enough, as the channel has a single opening.
    std::uint8_t sc_sense_cmd[UMASS_CBI_COMMAND_SIZE];
    bool sc_undetermined;   /* the command that the sense data are about may have gone well */
    scsipi_xfer *sc_polled; /* somebody waits for it; under the device's lock */
    kcondvar sc_polled_cv;
};

// Gives the command back to the SCSI layer and, if it was a polled one, wakes run_polled or ends
// the loop of run_busily.
static void end_command(umass_softc *sc, scsipi_xfer *xs, scsipi_xfer_result result)
{
    umass_scsipi_softc *scbus = sc->bus;
    // Read before scsipi_done, after which the transfer may no longer belong to us.
    const bool polled = xs->xs_control & XS_CTL_POLL;
    xs->error = result;
    scsipi_done(xs);
    if (!polled)
        return; /* and the bus may be gone by now */

    mutex_guard guard(sc->sc_lock);
    scbus->sc_polled = nullptr;
    cv_broadcast(&scbus->sc_polled_cv);
}

// Ends the original command by what came of its sense data. The residue here is that of the sense
// data; xs->resid keeps the one that umass_scsipi_cb stored for the command itself.
static void umass_scsipi_sense_cb(umass_softc *sc, void *argument, int residue, umass_status status)
{
    auto *xs = static_cast<scsipi_xfer *>(argument);
    const int received = sc->transfer_datalen - residue;
    const bool good =
        (status == STATUS_CMD_OK || status == STATUS_CMD_UNKNOWN) && received >= SENSE_LEAST;
    sc->sc_sense = false;
    // The wire could not tell how the command went, and a sense key of 0 reports no error, so it
    // went well.
    if (good && sc->bus->sc_undetermined && (xs->sense.flags & SENSE_KEY) == 0)
        return end_command(sc, xs, XS_NOERROR);
    end_command(sc, xs,
                !good                    ? XS_DRIVER_STUFFUP
                : residue <= SENSE_SCSI2 ? XS_SENSE
                                         : XS_SHORTSENSE);
}

// Sends a second command on behalf of the same transfer, which stays open until
// umass_scsipi_sense_cb ends it.
static void ask_for_sense(umass_softc *sc, scsipi_xfer *xs)
{
    const scsipi_periph *periph = xs->xs_periph;
    std::uint8_t *cmd = sc->bus->sc_sense_cmd;
    const int length = periph->periph_version < 4 ? SENSE_SCSI2 : int{sizeof(xs->sense)};
    // These two command sets take 12 bytes for every command. The buffer is cleared first, so
    // whatever follows the length byte is zero.
    const bool long_command = sc->sc_cmd == UMASS_CPROTO_ATAPI || sc->sc_cmd == UMASS_CPROTO_UFI;

    memset(cmd, 0, sizeof(sc->bus->sc_sense_cmd));
    cmd[0] = REQUEST_SENSE;
    // The unit goes into the upper three bits: unit 2 gives 0x40.
    cmd[1] = std::uint8_t(periph->periph_lun << 5);
    cmd[4] = std::uint8_t(length);
    memset(static_cast<void *>(&xs->sense), 0, sizeof(xs->sense));
    // Set before the command starts, because handle_status reads it to accept the status of a UFI
    // device that reports the very sense asked for.
    sc->sc_sense = true;
    sc->sc_methods->wire_xfer(sc, {.lun = periph->periph_lun,
                                   .cmd = cmd,
                                   .cmdlen = long_command ? 12 : 6,
                                   .data = &xs->sense,
                                   .datalen = length,
                                   .dir = DIR_IN,
                                   .timeout = unsigned(xs->timeout),
                                   .callback = umass_scsipi_sense_cb,
                                   .argument = xs});
}

// An unknown outcome takes the same way as a failure; sc_undetermined keeps the two apart for
// umass_scsipi_sense_cb.
static void umass_scsipi_cb(umass_softc *sc, void *argument, int residue, umass_status status)
{
    auto *xs = static_cast<scsipi_xfer *>(argument);
    xs->resid = residue;
    switch (status) {
    case STATUS_CMD_OK:
        return end_command(sc, xs, XS_NOERROR);
    case STATUS_CMD_UNKNOWN:
    case STATUS_CMD_FAILED:
        sc->bus->sc_undetermined = status == STATUS_CMD_UNKNOWN;
        return ask_for_sense(sc, xs);
    case STATUS_WIRE_FAILED:
        return end_command(sc, xs, XS_RESET);
    case STATUS_ABORTED:
        return end_command(sc, xs, XS_TIMEOUT);
    }
}

// A transfer without data, or with neither direction flag, goes out as DIR_NONE with length 0, so
// that the wire skips its data stage.
static void start_command(umass_softc *sc, scsipi_xfer *xs)
{
    const umass_direction dir = xs->datalen == 0                   ? DIR_NONE
                                : xs->xs_control & XS_CTL_DATA_IN  ? DIR_IN
                                : xs->xs_control & XS_CTL_DATA_OUT ? DIR_OUT
                                                                   : DIR_NONE;
    sc->sc_methods->wire_xfer(sc, {.lun = xs->xs_periph->periph_lun,
                                   .cmd = xs->cmd,
                                   .cmdlen = xs->cmdlen,
                                   .data = xs->data,
                                   .datalen = dir == DIR_NONE ? 0 : xs->datalen,
                                   .dir = dir,
                                   .timeout = unsigned(xs->timeout),
                                   .callback = umass_scsipi_cb,
                                   .argument = xs});
}

static constexpr unsigned RECOVERY = 20000; /* ms: the most that ending a command takes */

/* Look at the controller all the time, until the condition holds or it took too long. */
template <class Condition>
static void poll_until(umass_softc *sc, unsigned ms, Condition condition)
{
    constexpr unsigned STEP = 100; /* microseconds */
    // 20000 ms make 200000 steps of 100 microseconds. Only the delays are counted, so the time
    // spent in polling comes on top. A condition that already holds returns without a poll.
    for (std::uint64_t left = std::uint64_t{ms} * (1000 / STEP); !condition() && left > 0; left--) {
        usbd_dopoll(sc->sc_iface);
        docritpollhooks(); /* a disk that spins up takes longer than the watchdog waits */
        delay(STEP);
    }
}

template <class Deed>
static void each_pipe(umass_softc *sc, Deed deed)
{
    for (usbd_pipe *pipe :
         {sc->sc_pipe[UMASS_BULKIN], sc->sc_pipe[UMASS_BULKOUT], sc->sc_udev->ud_pipe0})
        deed(pipe);
}

static bool has_transfer(umass_softc *sc)
{
    bool has = false;
    each_pipe(sc, [&has](const usbd_pipe *pipe)
                      SYSTEM_STANDS_STILL { has = has || !pipe->up_queue.empty(); });
    return has;
}

/*
 * When the system has panicked in the middle of a command, that does not go on. Its device may
 * still wait for data, and must not take the next command for them.
 */
static void make_idle(umass_softc *sc)
{
    const auto is_idle = [sc] { return sc->transfer_state == TSTATE_IDLE; };

    // With no transfer queued, no completion would come to move the state on, so waiting longer is
    // of no use.
    poll_until(sc, RECOVERY, [=] { return is_idle() || !has_transfer(sc); });
    if (is_idle())
        return;
    // The callback stays in place here, so that whoever waits for the old command can still hear
    // of its end.
    if (!panicstr)
        return each_pipe(sc, usbd_abort_pipe);
    // Replaced before the abort, which may end the old command: nobody shall continue work that
    // the panic cut off. The reset then brings the device back to where it takes a new command.
    sc->transfer_cb = [](umass_softc *, void *, int, umass_status) {};
    each_pipe(sc, usbd_abort_pipe);
    umass_reset(sc);
    poll_until(sc, RECOVERY, is_idle);
}

/* Nothing can sleep, and when the system has panicked another command may be under way. */
static void run_busily(umass_softc *sc, scsipi_xfer *xs)
{
    // Comes first, because make_idle looks at the queues of these pipes and aborts what is in
    // them.
    if (panicstr)
        each_pipe(sc, usbd_take_over_pipe);
    usbd_set_polling(sc->sc_udev, true);
    make_idle(sc);
    start_command(sc, xs);
    // The command gets its own timeout and then the time for recovery: a timeout of 10000 ms
    // allows 30000 ms in all. end_command clears sc_polled.
    poll_until(sc, unsigned(xs->timeout) + RECOVERY, [sc] { return !sc->bus->sc_polled; });
    if (sc->bus->sc_polled)
        each_pipe(sc, usbd_abort_pipe);
    usbd_set_polling(sc->sc_udev, false);
}

/* The caller expects that the command has ended when this returns. */
static void run_polled(umass_softc *sc, scsipi_xfer *xs)
{
    umass_scsipi_softc *scbus = sc->bus;
    mutex_enter(&sc->sc_lock);
    // Stored before the command starts. A quick completion would otherwise clear it too early, and
    // the wait below would never end.
    scbus->sc_polled = xs;
    mutex_exit(&sc->sc_lock);

    // Early in the boot, after a panic and in a soft interrupt nobody may sleep on the condition
    // variable.
    if (cold || panicstr || cpu_softintr_p())
        return run_busily(sc, xs);
    start_command(sc, xs);
    mutex_guard guard(sc->sc_lock);
    // Tested again after each wakeup, under the lock that end_command takes to clear it.
    while (scbus->sc_polled)
        cv_wait(&scbus->sc_polled_cv, &sc->sc_lock);
}

// Entry from the SCSI layer, which gets no return value: the result is in xs->error once
// scsipi_done is called. Requests other than to run a transfer are ignored.
static void umass_scsipi_request(scsipi_channel *chan, scsipi_adapter_req_t request, void *argument)
{
    auto *sc = static_cast<umass_softc *>(device_private(chan->chan_adapter->adapt_dev));
    if (request != ADAPTER_REQ_RUN_XFER)
        return;
    auto *xs = static_cast<scsipi_xfer *>(argument);
    if (xs->datalen > UMASS_MAX_TRANSFER_SIZE)
        printf("umass_cmd: large datalen, %d\n", xs->datalen);
    // Refused without touching the device, but still completed, or the SCSI layer would wait for
    // it forever.
    if (sc->sc_dying || xs->datalen > UMASS_MAX_TRANSFER_SIZE) {
        xs->error = XS_DRIVER_STUFFUP;
        scsipi_done(xs);
        return;
    }
    if (xs->xs_control & XS_CTL_POLL)
        run_polled(sc, xs);
    else
        start_command(sc, xs);
}

static void umass_scsipi_minphys(buf *bp)
{
    if (bp->b_bcount <= 0) {
        printf("umass_scsipi_minphys count(%d) <= 0\n", bp->b_bcount);
        bp->b_bcount = UMASS_MAX_TRANSFER_SIZE;
    }
    // Keeps requests within the size that umass_scsipi_request accepts; minphys may then apply the
    // machine's own limit.
    bp->b_bcount = min(bp->b_bcount, UMASS_MAX_TRANSFER_SIZE);
    minphys(bp);
}

static int umass_scsipi_ioctl(scsipi_channel *, unsigned long, void *, int, proc *)
{
    return ENOTTY;
}

// Knows the geometry of two floppy formats on UFI devices only. For all else it returns 0 and
// leaves the parameters alone.
static int umass_scsipi_getgeom(scsipi_periph *periph, disk_parms *dp, unsigned long sectors)
{
    const auto *sc = static_cast<const umass_softc *>(
        device_private(periph->periph_channel->chan_adapter->adapt_dev));
    if (sc->sc_cmd != UMASS_CPROTO_UFI || (sectors != SECTORS_720K && sectors != SECTORS_1440K))
        return 0;
    // 80 cylinders with 2 heads give 1440 sectors at 9 per track and 2880 at 18.
    dp->cyls = 80;
    dp->heads = 2;
    dp->sectors = sectors == SECTORS_720K ? 9 : 18;
    return 1;
}

int umass_scsi_attach(umass_softc *sc) HAS_IT_ALONE
{
    auto *scbus = kmem_new<umass_scsipi_softc>();
    cv_init(&scbus->sc_polled_cv, "umasspoll");
    // Added before the channel copies the quirks below.
    sc->sc_busquirks |= PQUIRK_ONLYBIG | PQUIRK_NOREPSUPPOPC | PQUIRK_SHY;

    scsipi_adapter &adapter = scbus->sc_adapter;
    adapter.adapt_dev = sc->sc_dev;
    adapter.adapt_nchannels = 1;
    adapter.adapt_flags = SCSIPI_ADAPT_MPSAFE;
    adapter.adapt_request = umass_scsipi_request;
    adapter.adapt_minphys = umass_scsipi_minphys;
    adapter.adapt_ioctl = umass_scsipi_ioctl;
    adapter.adapt_getgeom = umass_scsipi_getgeom;

    scsipi_channel &channel = scbus->sc_channel;
    channel.chan_bustype = &scsi_bustype;
    channel.chan_adapter = &adapter;
    channel.chan_flags = SCSIPI_CHAN_OPENINGS | SCSIPI_CHAN_NOSETTLE;
    // One command at a time, since the softc holds the state of just one.
    channel.chan_openings = 1;
    channel.chan_max_periph = 1;
    // Target 0 is the device and 1 the adapter itself. sc_maxlun is the highest unit, so a value
    // of 3 makes 4 units.
    channel.chan_ntargets = 2;
    channel.chan_nluns = sc->sc_maxlun + 1;
    channel.chan_id = 1; /* so that the device is target 0 */
    channel.chan_defquirks = sc->sc_busquirks;

    // Must be set before the child is looked for, because its first commands already use sc->bus
    // when they end.
    sc->bus = scbus;
    const cfargs args = {.iattr = "scsi"};
    scbus->sc_child = config_found(sc->sc_dev, &channel, scsiprint, &args);
    return 0;
}

// The child goes first. If it refuses, nothing has been freed and the bus remains usable.
int umass_scsi_detach(umass_softc *sc, int flags)
{
    umass_scsipi_softc *scbus = sc->bus;
    if (scbus->sc_child)
        if (int error = config_detach(scbus->sc_child, flags))
            return error;
    cv_destroy(&scbus->sc_polled_cv);
    kmem_delete(scbus);
    sc->bus = nullptr;
    return 0;
}

// Forgets a child that has gone, so that umass_scsi_detach does not detach it a second time.
void umass_scsi_childdet(umass_softc *sc, [[maybe_unused]] device *child)
{
    if (!sc->bus)
        return;
    KASSERT(sc->bus->sc_child == child);
    sc->bus->sc_child = nullptr;
}
