/*
 * Plays a SCSI host adapter and the disks behind it, with their contents in kernel memory.
 * create_scsi_target() attaches a device, whose channel makes the kernel probe for units; from
 * then on each command arrives in tscsi_request(). That function holds the command, fails it or
 * lets carry_out() do it, then hands it back with scsipi_done(). Tests steer it through the fields
 * of scsi_target, which are consulted anew for each command.
 */
#include "kern/test/scsi_target.h"
#include "dev/switch/conf.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/sched/switch.h"
#include "kern/sync/once.h"
#include "kern/test/ktest.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"

static constexpr cflocdesc channel_locator[] = {{"channel", "-1", -1}};
static constexpr cfiattrdata scsi_interface = {"scsi", 1, channel_locator};
static constexpr const cfiattrdata *const interfaces[] = {&scsi_interface, nullptr};
static constinit cfdriver tscsi_cd = {
    .cd_name = "tscsi", .cd_class = DV_DULL, .cd_attrs = interfaces};

/* The next target to attach has these. */
static constinit scsi_target wanted = {};

static scsi_target *target_of(device *dev)
{
    return static_cast<scsi_target *>(device_private(dev));
}

// Replaces any fault set before. With code 0x28, after 2 and times 1, two such commands pass, the
// third suffers and later ones pass again.
void scsi_target::fail(scsi_outcome outcome, std::uint8_t code, int after, int times)
{
    fault = outcome;
    fault_in = code;
    fault_after = after;
    fault_times = times;
}

// Commands carry their numbers with the highest byte first: 0x01 0x02 gives 0x102.
static std::uint64_t number(const std::uint8_t *at, int bytes)
{
    std::uint64_t value = 0;
    while (bytes-- > 0)
        value = value << 8 | *at++;
    return value;
}

static void answer(scsipi_xfer *xs, const void *data, std::size_t size)
{
    // The initiator may ask for less or more than there is. For 36 bytes of data and a datalen of
    // 255, 36 are copied and resid becomes 219.
    const std::size_t length = min(size, std::size_t(xs->datalen));
    memcpy(xs->data, data, length);
    xs->resid = xs->datalen - int(length);
}

static void set_sense(scsi_sense_data *sense, const scsi_outcome &outcome)
{
    *sense = {};
    sense->response_code = 0x70;
    sense->flags = outcome.key;
    sense->asc = outcome.asc;
    sense->ascq = outcome.ascq;
}

static scsi_outcome illegal(std::uint8_t asc)
{
    return {.error = XS_SENSE, .key = SKEY_ILLEGAL_REQUEST, .asc = asc};
}

static scsi_outcome transfer(scsi_target *t, scsipi_xfer *xs, std::uint64_t sector,
                             std::uint64_t count)
{
    // The end may equal the size: with 100 sectors, 4 from sector 96 on are fine and 5 are
    // refused.
    if (sector + count > t->sectors)
        return illegal(0x21);
    if (t->nonsense && xs->datalen != int(count * t->secsize))
        return illegal(0x24); /* it has told another size */
    KASSERT(xs->datalen == int(count * t->secsize));
    std::uint8_t *bytes = t->bytes + sector * t->secsize;
    if (xs->xs_control & XS_CTL_DATA_IN)
        memcpy(xs->data, bytes, std::size_t(xs->datalen));
    else
        memcpy(bytes, xs->data, std::size_t(xs->datalen));
    xs->resid = 0;
    return {};
}

static scsi_outcome inquire(const scsi_target *t, scsipi_xfer *xs)
{
    scsipi_inquiry_data data = {};
    // INQUIRY succeeds for a missing unit too; only the device type says that nothing is there.
    data.device = xs->xs_periph->periph_lun < t->luns ? T_DIRECT : 0x80 | T_NODEVICE;
    data.dev_qual2 = t->removable ? SID_REMOVABLE : 0;
    data.version = 5;
    // Counts the bytes after this field, which is the fifth: 36 - 5.
    data.additional_length = 31;
    memcpy(data.vendor, "Quarix  ", 8);
    memcpy(data.product, "Test disk       ", 16);
    memcpy(data.revision, "1   ", 4);
    answer(xs, &data, 36);
    return {};
}

/* With one that is not there. */
static scsi_outcome report_luns(const scsi_target *t, scsipi_xfer *xs)
{
    std::uint8_t list[8 * 17] = {};
    // The unit too many is one that inquire() then denies. The length in the header leaves out the
    // header's own 8 bytes: for one unit, count is 2, the length 16 and the answer 24 bytes. The
    // list has room for 16 entries, so luns can be 15 at most.
    const int count = t->luns + 1;
    list[3] = std::uint8_t(8 * count);
    for (int i = 0; i < count; i++)
        list[8 * (i + 1) + 1] = std::uint8_t(i);
    answer(xs, list, 8 * std::size_t(count + 1));
    return {};
}

static scsi_outcome carry_out(scsi_target *t, scsipi_xfer *xs)
{
    const std::uint8_t *c = xs->cmd;
    switch (c[0]) {
    case 0x00: /* TEST UNIT READY */
    case 0x1b: /* START STOP UNIT */
    case 0x1e: /* PREVENT ALLOW MEDIUM REMOVAL */
    case 0x35: /* SYNCHRONIZE CACHE */
        return {};
    case 0x03: /* REQUEST SENSE */
        set_sense(reinterpret_cast<scsi_sense_data *>(xs->data), t->last);
        xs->resid = 0;
        return {};
    case 0x12:
        return inquire(t, xs);
    case 0x25: { /* READ CAPACITY */
        // READ CAPACITY wants the address of the last sector, not their number.
        const be32 data[] = {t->sectors - 1, t->secsize};
        answer(xs, data, sizeof(data));
        return {};
    }
    case 0x08:
    case 0x0a:
        // The short commands have a 21-bit address, and a count of 0 means 256 sectors.
        return transfer(t, xs, number(c + 1, 3) & 0x1fffff, c[4] ? c[4] : 256);
    case 0x28:
    case 0x2a:
        return transfer(t, xs, number(c + 2, 4), number(c + 7, 2));
    case 0x88:
    case 0x8a:
        return transfer(t, xs, number(c + 2, 8), number(c + 10, 4));
    case 0xa0:
        return report_luns(t, xs);
    default:
        return illegal(0x20);
    }
}

/* What it says of itself, not what it keeps. */
static void confuse(const scsi_target *t, scsipi_xfer *xs)
{
    const std::uint8_t code = xs->cmd[0];
    // Reads of sectors are left alone, so a test can still compare contents while the other
    // answers are garbled.
    if (!(xs->xs_control & XS_CTL_DATA_IN) || code == 0x08 || code == 0x28 || code == 0x88)
        return;
    for (int i = 0; i < xs->datalen; i++)
        if (ktest_random() % 1000 < t->nonsense)
            xs->data[i] = std::uint8_t(ktest_random());
}

static bool suffers(scsi_target *t, std::uint8_t code)
{
    // REQUEST SENSE is exempt, as it has to report the failure before it. Commands of another code
    // do not use up fault_after or fault_times.
    if (t->fault_times == 0 || (t->fault_in != 0xff && t->fault_in != code) || code == 0x03)
        return false;
    if (t->fault_after > 0) {
        t->fault_after--;
        return false;
    }
    t->fault_times--;
    return true;
}

static void tscsi_request(scsipi_channel *chan, scsipi_adapter_req_t request, void *argument)
{
    if (request != ADAPTER_REQ_RUN_XFER)
        return;
    scsi_target *t = target_of(chan->chan_adapter->adapt_dev);
    auto *xs = static_cast<scsipi_xfer *>(argument);
    const std::uint8_t code = xs->cmd[0];

    t->count[code]++;
    // The hook runs before the fate of the command is decided, so a fault or hold that it sets
    // already applies to this one.
    if (t->hook)
        t->hook(t, code);
    // No scsipi_done() here: the command stays open until the target is detached. One pointer is
    // enough because the channel has a single opening.
    if (t->holds) {
        t->held = xs;
        return;
    }
    scsi_outcome outcome;
    if (t->gone) {
        outcome = {.error = XS_DRIVER_STUFFUP};
    } else if (t->news > 0 && code != 0x12 && code != 0x03 && code != 0xa0) {
        // A unit attention is not reported for INQUIRY, REQUEST SENSE and REPORT LUNS, so these do
        // not use it up. A command that meets one does not count towards a fault either.
        t->news--;
        outcome = {.error = XS_SENSE, .key = SKEY_UNIT_ATTENTION, .asc = 0x29};
    } else if (suffers(t, code)) {
        outcome = t->fault;
        // Only a fault with missing bytes moves data: the command is carried out in full, then
        // resid claims that the end did not come.
        if (outcome.missing > 0 && carry_out(t, xs).error == XS_NOERROR)
            xs->resid = outcome.missing;
    } else {
        outcome = carry_out(t, xs);
        confuse(t, xs);
        // The command has been carried out by now, so a write that reports this error has still
        // changed the disk. Half of the values are below 5, the others any byte.
        if (ktest_random() % 2000 < t->nonsense) {
            outcome = {.error = XS_SENSE};
            for (std::uint8_t *byte : {&outcome.key, &outcome.asc, &outcome.ascq})
                *byte = std::uint8_t(ktest_random() % 2 ? ktest_random() % 5 : ktest_random());
        }
    }
    xs->error = outcome.error;
    xs->status = outcome.status;
    t->last = outcome;
    if (outcome.error == XS_SENSE)
        set_sense(&xs->sense, outcome);
    // This gives xs back to the SCSI layer, so its result and sense must be complete before.
    scsipi_done(xs);
}

static int tscsi_match(device *, cfdata *, void *)
{
    return 1;
}

static void tscsi_attach(device *, device *self, void *)
{
    scsi_target *t = target_of(self);
    t->self = self;
    t->luns = wanted.luns;
    t->removable = wanted.removable;
    t->sectors = wanted.sectors;
    t->secsize = wanted.secsize;
    t->nonsense = wanted.nonsense;
    t->bytes = kmem_zalloc_array<std::uint8_t>(t->sectors * t->secsize);
    t->news = 2;

    t->adapter.adapt_dev = self;
    t->adapter.adapt_nchannels = 1;
    t->adapter.adapt_flags = SCSIPI_ADAPT_MPSAFE;
    t->adapter.adapt_request = tscsi_request;
    t->adapter.adapt_minphys = minphys;
    t->channel.chan_adapter = &t->adapter;
    t->channel.chan_bustype = &scsi_bustype;
    t->channel.chan_flags = SCSIPI_CHAN_OPENINGS | SCSIPI_CHAN_NOSETTLE;
    t->channel.chan_openings = 1;
    t->channel.chan_max_periph = 1;
    // Of the two ids, 1 is the adapter's own, which leaves target 0 for the disks; sd_of() looks
    // there.
    t->channel.chan_ntargets = 2;
    t->channel.chan_nluns = 16;
    t->channel.chan_id = 1;
    const cfargs args = {.iattr = "scsi"};
    // Comes last, because probing sends commands to tscsi_request(), which needs the fields above.
    config_found(self, &t->channel, scsiprint, &args);
}

static int tscsi_detach(device *self, int flags)
{
    /* No adapter keeps commands when its plug is pulled. */
    scsi_target *t = target_of(self);
    // Set before the children detach: commands they still send then fail at once, where a hold
    // would leave them waiting.
    t->gone = true;
    t->holds = false;
    if (t->held) {
        t->held->error = XS_DRIVER_STUFFUP;
        scsipi_done(t->held);
    }
    if (int error = config_detach_children(self, flags))
        return error;
    kmem_free_array(t->bytes, t->sectors * t->secsize);
    return 0;
}

static constinit cfattach tscsi_ca = {
    .ca_name = "tscsi",
    .ca_devsize = sizeof(scsi_target),
    .ca_flags = DVF_PRIV_ALLOC,
    .ca_match = tscsi_match,
    .ca_attach = tscsi_attach,
    .ca_detach = tscsi_detach,
};

static int register_driver()
{
    static constexpr int anywhere[] = {-1};
    static constexpr cfparent at_tscsi = {"scsi", "tscsi", DVUNIT_ANY};
    static constinit cfdata table[] = {
        {"scsibus", "scsibus", 0, FSTATE_STAR, anywhere, 0, &at_tscsi}, {}};
    config_cfdriver_attach(&tscsi_cd);
    config_cfattach_attach("tscsi", &tscsi_ca);
    return config_cfdata_attach(table, false);
}

scsi_target *create_scsi_target(std::uint32_t sectors, std::uint32_t secsize, int luns,
                                bool removable, unsigned nonsense)
{
    static constinit once_t once = {};
    static constinit cfdata entry = {"tscsi", "tscsi", 0, FSTATE_STAR, nullptr, 0, nullptr};
    RUN_ONCE(&once, register_driver);

    // The attach function gets no argument from config_attach_pseudo(), so the properties travel
    // in this variable. Two targets must therefore not be created at the same time.
    wanted.luns = luns;
    wanted.removable = removable;
    wanted.sectors = sectors;
    wanted.secsize = secsize;
    wanted.nonsense = nonsense;
    device *dev = config_attach_pseudo(&entry);
    KASSERT(dev);
    scsi_target *t = target_of(dev);
    // The channel's discovery thread clears this pointer when it is done. It changes behind the
    // compiler's back, so the volatile access makes each round read it again.
    while (*const_cast<lwp *volatile *>(&t->channel.chan_dthread))
        kpause("tscsi", false, 1, nullptr);
    return t;
}

void remove_scsi_target(scsi_target *t)
{
    // The target lives in the device's private memory, so t is invalid afterwards.
    const int error = config_detach(t->self, DETACH_FORCE | DETACH_QUIET);
    KASSERT(error == 0);
}

sd_softc *sd_of(const scsi_target *t, int lun)
{
    const scsipi_periph *periph =
        scsipi_lookup_periph(const_cast<scsipi_channel *>(&t->channel), 0, lun);
    return periph ? static_cast<sd_softc *>(device_private(periph->periph_dev)) : nullptr;
}
