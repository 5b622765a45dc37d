/* What the SCSI layer does differently on different kinds of buses. */
#include "abi/errno.h"
#include "dev/scsi/bus.h"
#include "dev/scsi/scsipi_impl.h"
#include "kern/base/printf.h"
#include "kern/hook/module.h"

/* Old devices find the unit's number in the command. */
static void scsi_scsipi_cmd(scsipi_xfer *xs)
{
    // The unit goes into the top three bits of byte 1, so unit 2 adds 0x40. The other five bits
    // keep what the command put there, and only units 0 to 7 fit.
    if (xs->xs_periph->periph_version < 3)
        xs->cmd[1] |= std::uint8_t(xs->xs_periph->periph_lun << 5);
}

// Prints, for example, "sd0(adapter:0:3:1): " for channel 0, target 3, unit 1. Before a driver is
// attached there is no device name, and "probe" stands in its place.
void scsi_print_addr(scsipi_periph *periph)
{
    const scsipi_channel *chan = periph->periph_channel;
    printf("%s(%s:%d:%d:%d): ", periph->periph_dev ? device_xname(periph->periph_dev) : "probe",
           device_xname(chan->chan_adapter->adapt_dev), chan->chan_channel, periph->periph_target,
           periph->periph_lun);
}

// Goes through the bus type, so common code can print an address without knowing the kind of bus.
void scsipi_printaddr(scsipi_periph *periph)
{
    periph->periph_channel->chan_bustype->bustype_printaddr(periph);
}

// Ends what is queued for the device with XS_DRIVER_STUFFUP. Each transfer's timer is stopped
// before the transfer is ended, and the command is printed while the transfer is still ours.
static void scsi_kill_pending(scsipi_periph *periph) REQUIRES(scsi_lock)
{
    for (scsipi_xfer &xs : periph->periph_xferq) {
        callout_stop(&xs.xs_callout);
        scsipi_printaddr(periph);
        printf("killed ");
        scsipi_print_cdb(xs.cmd);
        printf("\n");
        scsipi_end_xs(&xs, XS_DRIVER_STUFFUP);
    }
}

/* Synchronous transfers: codes for times that are no multiples of 4 ns. */
struct sync_speed {
    int factor;
    int period; /* in hundredths of a nanosecond */
    int freq;   /* in kHz */
};

// These codes do not follow the rule in speed_of: 0x0c stands for 50.00 ns, where the rule would
// give 48.00.
static constexpr sync_speed fast_speeds[] = {
    {0x08, 625, 160000}, {0x09, 1250, 80000}, {0x0a, 2500, 40000},
    {0x0b, 3030, 33003}, {0x0c, 5000, 20000},
};

static sync_speed speed_of(int factor)
{
    for (const sync_speed &speed : fast_speeds)
        if (speed.factor == factor)
            return speed;
    // Code 25 gives 10000, which is 100.00 ns, and 10000 kHz. Code 0 gets frequency 0 instead of a
    // division by zero.
    return {factor, factor * 400, factor != 0 ? 10000000 / (factor * 40) : 0};
}

static void announce_mode(const scsipi_channel *chan, const scsipi_periph *periph)
{
    const unsigned mode = periph->periph_mode;
    // DT counts as synchronous and at least 16 bits wide, even when the mode has neither of those
    // flags.
    const bool dt = mode & PERIPH_CAP_DT;
    const bool synchronous = dt || (mode & PERIPH_CAP_SYNC);
    const bool wide32 = mode & PERIPH_CAP_WIDE32;
    const bool wide16 = dt || (mode & PERIPH_CAP_WIDE16);
    const sync_speed speed = speed_of(periph->periph_period);

    if (periph->periph_dev)
        aprint_verbose_dev(periph->periph_dev, "%s", "");
    else
        aprint_verbose("probe(%s:%d:%d:%d): ", device_xname(chan->chan_adapter->adapt_dev),
                       chan->chan_channel, periph->periph_target, periph->periph_lun);
    if (synchronous)
        aprint_verbose("sync (%d.%02dns offset %d)", speed.period / 100, speed.period % 100,
                       periph->periph_offset);
    else
        aprint_verbose("async");
    aprint_verbose("%s", wide32 ? ", 32-bit" : wide16 ? ", 16-bit" : ", 8-bit");
    if (synchronous) {
        // One byte per cycle makes kHz equal to KB/s, and wider buses multiply it: 160000 kHz at
        // 16 bits is 320000, printed as 320.000MB/s.
        const int rate = speed.freq * (wide32 ? 4 : wide16 ? 2 : 1);
        if (rate >= 1000)
            aprint_verbose(" (%d.%03dMB/s)", rate / 1000, rate % 1000);
        else
            aprint_verbose(" (%dKB/s)", rate);
    }
    aprint_verbose(" transfers%s\n", mode & PERIPH_CAP_TQING ? ", tagged queueing" : "");
}

/* Calls the function for each device of the target whose mode has changed. */
template <class Announce>
static void set_transfer_mode(scsipi_channel *chan, const scsipi_xfer_mode &wanted,
                              Announce announce) REQUIRES(scsi_lock)
{
    // The mode is reported for a target, so every unit behind it is brought up to date; numbers
    // without a device are skipped.
    for (int lun = 0; lun < chan->chan_nluns; lun++) {
        scsipi_periph *periph = scsipi_lookup_periph_locked(chan, wanted.xm_target, lun);
        if (!periph)
            continue;
        // Each device takes only the part of the mode that it is capable of, so units of one
        // target can end up different.
        const unsigned mode = wanted.xm_mode & periph->periph_cap;
        const bool synchronous = mode & (PERIPH_CAP_SYNC | PERIPH_CAP_DT);
        // An asynchronous mode has no period or offset. Zeroing them keeps leftover values in the
        // report from looking like a change.
        const int period = synchronous ? wanted.xm_period : 0;
        const int offset = synchronous ? wanted.xm_offset : 0;
        // Until PERIPH_MODE_VALID is set, the stored values mean nothing, so the first report is
        // announced even if it happens to match them.
        const bool same = (periph->periph_flags & PERIPH_MODE_VALID) &&
                          periph->periph_mode == mode && periph->periph_period == period &&
                          periph->periph_offset == offset;
        periph->periph_flags |= PERIPH_MODE_VALID;
        if (same)
            continue;
        // Stored before the call, because announce reads the new mode from the device.
        periph->periph_mode = mode;
        periph->periph_period = period;
        periph->periph_offset = offset;
        announce(periph);
    }
}

static void scsi_async_event_xfer_mode(scsipi_channel *chan, void *argument) REQUIRES(scsi_lock)
{
    set_transfer_mode(chan, *static_cast<const scsipi_xfer_mode *>(argument),
                      [chan](const scsipi_periph *periph) { announce_mode(chan, periph); });
}

static void scsi_fc_sas_async_event_xfer_mode(scsipi_channel *chan, void *argument)
    REQUIRES(scsi_lock)
{
    // Works on a copy, since the report is const. With period and offset at zero, only a change of
    // the mode flags counts here, and only tagged queueing is printed.
    scsipi_xfer_mode wanted = *static_cast<const scsipi_xfer_mode *>(argument);
    wanted.xm_period = wanted.xm_offset = 0;
    set_transfer_mode(chan, wanted, [](const scsipi_periph *periph) {
        if (periph->periph_mode & PERIPH_CAP_TQING)
            aprint_verbose_dev(periph->periph_dev, "tagged queueing\n");
    });
}

// The bus types share all functions but the one for events; the type number tells them apart.
static constexpr scsipi_bustype bustype(unsigned type, void (*event)(scsipi_channel *, void *))
{
    return {type, scsi_scsipi_cmd, scsipi_interpret_sense, scsi_print_addr, scsi_kill_pending,
            event};
}

constinit const scsipi_bustype scsi_bustype = bustype(0x000, scsi_async_event_xfer_mode);
constinit const scsipi_bustype scsi_fc_bustype = bustype(0x100, scsi_fc_sas_async_event_xfer_mode);
constinit const scsipi_bustype scsi_sas_bustype = bustype(0x200, scsi_fc_sas_async_event_xfer_mode);
// USB has no function for mode events.
constinit const scsipi_bustype scsi_usb_bustype = bustype(0x300, nullptr);

// Loading and unloading need no work, as the tables above are constant; any other command is
// refused with ENOTTY.
static int scsi_subr_modcmd(modcmd_t command, void *)
{
    return command == MODULE_CMD_INIT || command == MODULE_CMD_FINI ? 0 : ENOTTY;
}

constinit const modinfo scsi_subr_modinfo = {.mi_version = MODULE_VERSION,
                                             .mi_class = MODULE_CLASS_EXEC,
                                             .mi_modcmd = scsi_subr_modcmd,
                                             .mi_name = "scsi_subr",
                                             .mi_required = nullptr};
