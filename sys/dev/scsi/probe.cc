/* Looking for devices on a bus. */
#include "abi/errno.h"
#include "dev/scsi/bus.h"
#include "dev/scsi/quirks.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "kern/thread/head.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "lib/libkern/text.h"
#include <array>

static constexpr std::uint8_t REPORT_LUNS = 0xa0;
// The answer's header has the size of an entry, so LUN_ENTRY stands for both.
static constexpr std::size_t LUN_ENTRY = 8;
// 16383 entries of 8 bytes; with the header that makes 131072 bytes.
static constexpr std::size_t MOST_LUN_BYTES = 131064;
static constexpr unsigned RESCAN = 0x20005503; /* of the adapter's own list of devices */
static constexpr unsigned PROBE = XS_CTL_DISCOVERY | XS_CTL_SILENT;

constinit const scsipi_periphsw scsi_probe_dev = {};

const char *scsipi_dtype(int type)
{
    static constexpr const char *names[] = {
        "disk",
        "tape",
        "printer",
        "processor",
        "worm",
        "cdrom",
        "scanner",
        "optical",
        "changer",
        "communication",
        "graphic arts pre-press",
        "graphic arts pre-press",
        "storage array",
        "enclosure services",
        "simplified direct",
        "optical card r/w",
        nullptr,
        "object-based storage",
    };
    type &= SID_TYPE;
    if (type == T_NODEVICE)
        panic("scsipi_dtype: impossible device type");
    return type < int{std::size(names)} && names[type] ? names[type] : "unknown";
}

// Finds the row that fits best. Rows may be of any size as long as they begin with a
// scsipi_inquiry_pattern. With no match it returns null and leaves the priority at 0.
const void *scsipi_inqmatch(const scsipi_inquiry_pattern *device, const void *table, int rows,
                            std::size_t row_size, int *priority)
{
    const void *best = nullptr;
    *priority = 0;
    for (int i = 0; i < rows; i++) {
        const void *row = static_cast<const char *>(table) + unsigned(i) * row_size;
        auto *wanted = static_cast<const scsipi_inquiry_pattern *>(row);
        // The table's texts are prefixes: as many characters are compared as they have, because
        // the device's fields are padded and not terminated.
        const std::size_t vendor = strlen(wanted->vendor), product = strlen(wanted->product),
                          revision = strlen(wanted->revision);
        if (wanted->type != device->type || wanted->removable != device->removable ||
            memcmp(wanted->vendor, device->vendor, vendor) != 0 ||
            memcmp(wanted->product, device->product, product) != 0 ||
            memcmp(wanted->revision, device->revision, revision) != 0)
            continue;
        // Longer texts are more exact and score higher: a vendor of 8 and a product of 5
        // characters with no revision give 15, the vendor alone 10.
        const int says = int(2 + vendor + product + revision);
        // Of rows with the same score the first one stays.
        if (says > *priority) {
            *priority = says;
            best = row;
        }
    }
    return best;
}

// Makes a record for one unit that is not in the channel's list yet. The caller has to free it or
// hand it to a driver.
static scsipi_periph *new_periph(scsipi_channel *chan, int target, int lun)
{
    scsipi_periph *periph = scsipi_alloc_periph(KM_SLEEP);
    periph->periph_channel = chan;
    periph->periph_switch = &scsi_probe_dev;
    periph->periph_target = target;
    periph->periph_lun = lun;
    periph->periph_quirks = chan->chan_defquirks;
    return periph;
}

/* Devices that answer less than they should leave blanks. */
static int inquire(scsipi_periph *periph, scsipi_inquiry_data *data)
{
    *data = {};
    // One fill covers three fields and relies on their lying side by side in this order.
    memset(data->vendor, ' ',
           sizeof(data->vendor) + sizeof(data->product) + sizeof(data->revision));
    memset(data->version_descriptor, ' ', sizeof(data->version_descriptor));
    return scsipi_inquire(periph, data, PROBE);
}

/* The list of a target's units. */

namespace
{

// The answer is owned here and valid only after ask_for_luns has returned true. The size counts
// the header too; the count is filled in by get_luns.
struct lun_list {
    std::uint8_t *answer;
    std::size_t size;
    unsigned count;

    const std::uint8_t *entry(unsigned i) const { return answer + LUN_ENTRY * (i + 1); }
    void free() { kmem_free_array(answer, size); }
};

} // namespace

// Allocates list->size bytes and asks for as many. On failure the buffer is freed here, so callers
// free it only after true.
static bool ask_for_luns(scsipi_periph *periph, lun_list *list)
{
    std::uint8_t command[12] = {REPORT_LUNS};
    *reinterpret_cast<be32 *>(command + 6) = std::uint32_t(list->size);
    list->answer = kmem_zalloc_array<std::uint8_t>(list->size);
    const int retries = periph->periph_quirks & PQUIRK_SHY ? 0 : 4;
    if (scsipi_command(periph, command, sizeof(command), list->answer, int(list->size), retries,
                       10000, nullptr, PROBE | XS_CTL_DATA_IN) == 0)
        return true;
    list->free();
    return false;
}

/* Only newer devices have one. The first answer tells how long the list is. */
static bool get_luns(scsipi_channel *chan, int target, lun_list *list)
{
    scsipi_periph *periph = new_periph(chan, target, 0);
    scsipi_inquiry_data inquiry;
    bool found = false;

    /* A USB device has said already when there is only one. */
    const bool is_known = (periph->periph_quirks & PQUIRK_SHY) && chan->chan_nluns == 1;

    *list = {.size = 2 * LUN_ENTRY};
    if (inquire(periph, &inquiry) == 0 && (inquiry.version & 7) >= 3 && !is_known)
        found = ask_for_luns(periph, list);
    if (found) {
        std::size_t told = *reinterpret_cast<const be32 *>(list->answer);
        told = min(told, MOST_LUN_BYTES);
        // The first try has room for one entry. With three units the target tells 24 bytes; 24 + 8
        // is more than 16, so the list is fetched again into 32.
        if (told + LUN_ENTRY > list->size) {
            list->free();
            list->size = told + LUN_ENTRY;
            found = ask_for_luns(periph, list);
        }
    }
    if (found) {
        // The second answer may tell another length than the first, so the count is held to the
        // buffer: 40 told in a buffer of 32 still gives (32 - 8) / 8 = 3.
        const std::size_t told = *reinterpret_cast<const be32 *>(list->answer);
        list->count = unsigned(min(told, list->size - LUN_ENTRY) / LUN_ENTRY);
        /* A target that lists none has unit 0 nevertheless: the buffer is zero there. */
        if (list->count == 0)
            list->count = 1;
    }
    scsipi_free_periph(periph);
    return found;
}

// The top two bits of the first byte tell the form. Form 0 has the number in byte 1, form 1 has 14
// bits: 41 02 is 0x102, unit 258.
static std::uint16_t decode_lun(scsipi_channel *chan, int target, const std::uint8_t *entry)
{
    switch (entry[0] >> 6) {
    case 0:
        return entry[1];
    case 1:
        return std::uint16_t((entry[0] & 0x3f) << 8 | entry[1]);
    default:
        printf("probe(%s:%d:%d:0): LUN %016llx ignored\n",
               device_xname(chan->chan_adapter->adapt_dev), chan->chan_channel, target,
               static_cast<unsigned long long>(*reinterpret_cast<const be64 *>(entry)));
        // Unit 0 takes the place of a number in another form, and is probed only once even if it
        // is listed as well.
        return 0;
    }
}

/* One unit. */

static unsigned capabilities(const scsipi_inquiry_data &inquiry, int version, unsigned quirks)
{
    static constexpr struct {
        std::uint8_t flag;
        unsigned capability;
        unsigned unless;
    } by_flag[] = {
        {0x02, PERIPH_CAP_TQING, PQUIRK_NOTAG},
        {0x08, PERIPH_CAP_LINKCMDS, 0},
        {0x10, PERIPH_CAP_SYNC, PQUIRK_NOSYNC},
        {0x20, PERIPH_CAP_WIDE16, PQUIRK_NOWIDE},
        {0x40, PERIPH_CAP_WIDE32, PQUIRK_NOWIDE},
        {0x01, PERIPH_CAP_SFTRESET, 0},
        {0x80, PERIPH_CAP_RELADR, 0},
    };
    unsigned cap = 0;
    if (version >= 2)
        for (const auto &row : by_flag)
            if ((inquiry.flags3 & row.flag) && !(quirks & row.unless))
                cap |= row.capability;
    if (version >= 3) {
        const unsigned clocking = inquiry.flags4 & 0xc;
        // Clocking 4 means DT alone, 0xc both kinds. With 4, a device that also claims SYNC and
        // WIDE16 loses these and keeps PERIPH_CAP_DT.
        if (!(quirks & PQUIRK_CAP_NODT) && (clocking == 0x4 || clocking == 0xc)) {
            if (clocking == 0x4) /* and no other way */
                cap &= ~(PERIPH_CAP_SYNC | PERIPH_CAP_WIDE16 | PERIPH_CAP_WIDE32);
            cap |= PERIPH_CAP_DT;
        }
        if (inquiry.flags4 & 0x1)
            cap |= PERIPH_CAP_IUS;
        if (inquiry.flags4 & 0x2)
            cap |= PERIPH_CAP_QAS;
    }
    // Forced capabilities come last, or the DT branch could take them away again.
    if (quirks & PQUIRK_CAP_SYNC)
        cap |= PERIPH_CAP_SYNC;
    if (quirks & PQUIRK_CAP_WIDE16)
        cap |= PERIPH_CAP_WIDE16;
    return cap;
}

static bool is_present(scsipi_periph *periph, scsipi_inquiry_pattern *pattern)
{
    const unsigned qualifier = pattern->type >> 5;
    const scsipi_adapter *adapt = periph->periph_channel->chan_adapter;
    // The qualifier is the top three bits of the type byte: 0x7f gives 3, so the unit is not
    // there. The last test reads periph_type, which must be set before this is called.
    if (qualifier >= 1 && qualifier <= 3)
        return false;
    if (adapt->adapt_accesschk && adapt->adapt_accesschk(periph, pattern) != 0)
        return false;
    return periph->periph_type != T_NODEVICE;
}

int scsibusprint(void *arguments, const char *parent)
{
    const auto *sa = static_cast<const scsipibus_attach_args *>(arguments);
    const scsipi_periph *periph = sa->sa_periph;
    const scsipi_inquiry_pattern &inq = sa->sa_inqbuf;
    // Each character may become an octal escape of four: 8 * 4 + 1 = 33, and likewise 65 and 17.
    char vendor[33], product[65], revision[17];

    if (parent)
        aprint_normal("%s", parent);
    strnvisx(vendor, sizeof(vendor), inq.vendor, 8, VISX_TRIM | VISX_OCTAL);
    strnvisx(product, sizeof(product), inq.product, 16, VISX_TRIM | VISX_OCTAL);
    strnvisx(revision, sizeof(revision), inq.revision, 4, VISX_TRIM | VISX_OCTAL);
    aprint_normal(" target %d lun %d: <%s, %s, %s> %s %s%s", periph->periph_target,
                  periph->periph_lun, vendor, product, revision, scsipi_dtype(inq.type),
                  inq.removable ? "removable" : "fixed",
                  periph->periph_opcs ? " timeout-info" : "");
    return UNCONF;
}

/* Gives the device to a driver, which keeps the record. False: none wants it. */
static bool attach_unit(scsibus_softc *sc, scsipi_periph *periph, scsipibus_attach_args *sa)
{
    const int locators[] = {periph->periph_target, periph->periph_lun};
    const cfargs args = {.submatch = config_stdsubmatch, .iattr = "scsibus", .locators = locators};

    // The driver is looked for before the unit enters the channel's list, so an unwanted unit is
    // not in there when the caller frees it.
    cfdata *cf = config_search(sc->sc_dev, sa, &args);
    if (!cf) {
        scsibusprint(sa, device_xname(sc->sc_dev));
        aprint_normal(" not configured\n");
        return false;
    }
    scsipi_insert_periph(sc->sc_channel, periph);
    // Must come before config_attach, whose scsibusprint tells whether periph_opcs is there.
    if (periph->periph_version >= 3)
        scsipi_get_opcodeinfo(periph);
    const cfargs attach_args = {.locators = locators};
    config_attach(sc->sc_dev, cf, sa, scsibusprint, &attach_args);
    return true;
}

/* Whether it is worth while to look for the next unit of the target. */
static bool scsi_probe_device(scsibus_softc *sc, int target, int lun) HAS_IT_ALONE
{
    scsipi_channel *chan = sc->sc_channel;
    // A unit that is known already also ends the walk over a target without a list.
    if (scsipi_lookup_periph(chan, target, lun))
        return false;

    scsipi_periph *periph = new_periph(chan, target, lun);
    scsipi_inquiry_data inquiry;
    if (inquire(periph, &inquiry) != 0) {
        scsipi_free_periph(periph);
        return false;
    }
    periph->periph_type = inquiry.device & SID_TYPE;
    periph->periph_version = inquiry.version & 7;
    const bool removable = inquiry.dev_qual2 & SID_REMOVABLE;
    if (removable)
        periph->periph_flags |= PERIPH_REMOVABLE;
    // The arguments and the inquiry live on this stack, so a driver may use them only while it
    // attaches.
    scsipibus_attach_args sa = {
        .sa_periph = periph,
        .sa_inqbuf = {inquiry.device, removable, inquiry.vendor, inquiry.product, inquiry.revision},
        .sa_inqptr = &inquiry,
        .scsi_version = inquiry.version};
    if (!is_present(periph, &sa.sa_inqbuf)) {
        scsipi_free_periph(periph);
        return false;
    }

    // The quirks have to be complete before the capabilities and the opcode query, which both look
    // at them.
    periph->periph_quirks |= scsi_quirks_of(&sa.sa_inqbuf);
    periph->periph_cap = capabilities(inquiry, periph->periph_version, periph->periph_quirks);
    if (periph->periph_version == 0 && !(periph->periph_quirks & PQUIRK_FORCELUNS))
        periph->periph_quirks |= PQUIRK_NOLUNS;
    // Taken now, as the record belongs to a driver or is freed after the next step.
    const bool more = !(periph->periph_quirks & PQUIRK_NOLUNS);
    if (!attach_unit(sc, periph, &sa))
        scsipi_free_periph(periph);
    return more;
}

static void probe_target(scsibus_softc *sc, int target, int first_lun, int last_lun)
{
    lun_list list;
    if (!get_luns(sc->sc_channel, target, &list)) {
        // Without a list the units are tried upwards until one says that no more need be looked
        // for.
        for (int lun = first_lun; lun <= last_lun; lun++)
            if (!scsi_probe_device(sc, target, lun))
                break;
        return;
    }
    auto *luns = kmem_alloc_array<std::uint16_t>(list.count);
    for (unsigned i = 0; i < list.count; i++)
        luns[i] = decode_lun(sc->sc_channel, target, list.entry(i));
    const unsigned count = list.count;
    list.free();

    /* In ascending order. */
    for (int lun = first_lun; lun <= last_lun; lun++)
        for (unsigned i = 0; i < count; i++)
            if (luns[i] == lun) {
                // The result does not matter here: the list has told which units there are, and a
                // gap ends nothing. The break leaves out numbers listed twice.
                scsi_probe_device(sc, target, lun);
                break;
            }
    kmem_free_array(luns, count);
}

int scsi_probe_bus(scsibus_softc *sc, int target, int lun)
{
    scsipi_channel *chan = sc->sc_channel;
    // -1 stands for all; anything below it or past the channel's range is refused.
    if (target < -1 || target >= chan->chan_ntargets || lun < -1 || lun >= chan->chan_nluns)
        return EINVAL;
    const int last_target = target == -1 ? chan->chan_ntargets - 1 : target;
    const int last_lun = lun == -1 ? chan->chan_nluns - 1 : lun;

    scsipi_adapter_ioctl(chan, RESCAN, nullptr, 0, curproc());
    // Held over the whole search, which scsi_probe_device needs: two searches could else both miss
    // a unit in the lookup and attach it twice.
    mutex_guard guard(sc->sc_search_lock);
    if (int error = scsipi_adapter_addref(chan->chan_adapter))
        return error;
    for (int t = target == -1 ? 0 : target; t <= last_target; t++) {
        if (t == chan->chan_id)
            continue;
        probe_target(sc, t, lun == -1 ? 0 : lun, last_lun);
        scsipi_set_xfer_mode(chan, t, 1);
    }
    scsipi_adapter_delref(chan->chan_adapter);
    return 0;
}
