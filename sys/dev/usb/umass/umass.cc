/* Attaching mass-storage devices: how commands travel, which ones, and what carries them. */
#include "dev/usb/umass/umass.h"
#include "abi/errno.h"
#include "abi/usb.h"
#include "dev/power/pmf.h"
#include "dev/scsi/scsipi.h"
#include "dev/tree/autoconf.h"
#include "dev/usb/bus/event.h"
#include "dev/usb/device/attach_args.h"
#include "dev/usb/device/identity.h"
#include "dev/usb/device/request.h"
#include "dev/usb/umass/quirk.h"
#include "dev/usb/usb.h"
#include "kern/base/printf.h"
#include "kern/print/message.h"
#include <initializer_list>
#include <span>

// Attaches a mass-storage interface in a chain of steps: umass_attach settles transport and
// command set, finds the endpoints, asks for the highest unit, opens pipes, creates transfers and
// puts a bus on top. Each step relies on fields of the softc that earlier ones filled, so their
// order matters, and the first failure stops the chain. Pipes and transfers that do not exist are
// null there, which tells umass_disco what to give back. umass_detach lets the bus go first, then
// the transfers, then the pipes.
static constexpr std::uint8_t UR_BBB_GET_MAX_LUN = 0xfe;
static constexpr unsigned HIGHEST_LUN = 15; /* a command has four bits for it */

static constexpr const char *wire_names[] = {"unknown", "Bulk-Only", "CBI", "CBI with CCI"};
static constexpr const char *command_names[] = {"unknown", "SCSI", "ATAPI",
                                                "UFI",     "RBC",  "ISD-ATA"};

void umass_complain(umass_softc *sc, const char *format, ...)
{
    if (!sc->sc_complaints.allows())
        return;
    printf("%s: ", device_xname(sc->sc_dev));
    FORWARD(vprintf, format);
}

static umass_wire wire_of(std::uint8_t protocol)
{
    switch (protocol) {
    case 0x00:
        return UMASS_WPROTO_CBI_I;
    case 0x01:
        return UMASS_WPROTO_CBI;
    case 0x02:
    // 0x50 and 0x02 are both taken for Bulk-Only, while any number not listed leaves the choice to
    // a quirk.
    case 0x50:
        return UMASS_WPROTO_BBB;
    default:
        return UMASS_WPROTO_UNSPEC;
    }
}

static umass_command_set command_set_of(std::uint8_t subclass)
{
    switch (subclass) {
    case 1:
        return UMASS_CPROTO_RBC;
    case 2:
    case 3:
    case 5:
        return UMASS_CPROTO_ATAPI;
    case 4:
        return UMASS_CPROTO_UFI;
    case 6:
        return UMASS_CPROTO_SCSI;
    default:
        return UMASS_CPROTO_UNSPEC;
    }
}

static int umass_match(device *, cfdata *, void *aux)
{
    const auto *uiaa = static_cast<const usb_ifattach_args *>(aux);
    const umass_quirk *quirk =
        umass_lookup(std::uint16_t(uiaa->uiaa_vendor), std::uint16_t(uiaa->uiaa_product));
    // A quirk with its own verdict is heard before the class is looked at, so it can claim a
    // device that does not call itself mass storage, or turn one down.
    if (quirk && quirk->uq_match != UMASS_QUIRK_USE_DEFAULTMATCH)
        return quirk->uq_match;
    if (uiaa->uiaa_class != UICLASS_MASS)
        return 0;
    // The better the interface is understood, the higher the number, and the highest bidder among
    // the drivers gets the device. Subclass 6 with protocol 0x50 gives 5, with an unknown protocol
    // 4, and an unknown subclass gives 3. For the last two, choose_protocols fails later unless a
    // quirk fills the gap.
    if (command_set_of(std::uint8_t(uiaa->uiaa_subclass)) == UMASS_CPROTO_UNSPEC)
        return 3;
    return wire_of(std::uint8_t(uiaa->uiaa_proto)) == UMASS_WPROTO_UNSPEC ? 4 : 5;
}

/* Transport and command set. False: this driver knows no way. */
static bool choose_protocols(umass_softc *sc, const umass_quirk *quirk)
{
    const usb_interface_descriptor &id = *sc->sc_iface->ui_idesc;
    if (quirk) {
        sc->sc_wire = quirk->uq_wire;
        sc->sc_cmd = quirk->uq_cmd;
        sc->sc_quirks = quirk->uq_flags;
        sc->sc_busquirks = quirk->uq_busquirks;
        // Called before the gaps are filled from the descriptor, so what it puts into sc_wire or
        // sc_cmd takes precedence.
        if (quirk->uq_fixup)
            quirk->uq_fixup(sc, id);
    }
    if (sc->sc_wire == UMASS_WPROTO_UNSPEC)
        sc->sc_wire = wire_of(id.bInterfaceProtocol);
    if (sc->sc_cmd == UMASS_CPROTO_UNSPEC)
        sc->sc_cmd = command_set_of(id.bInterfaceSubClass);
    if (sc->sc_wire == UMASS_WPROTO_UNSPEC || sc->sc_cmd == UMASS_CPROTO_UNSPEC)
        return false;
    aprint_verbose_dev(sc->sc_dev, "using %s over %s\n", command_names[sc->sc_cmd],
                       wire_names[sc->sc_wire]);
    // Comes last because transport and command set are settled by now. Anything but zero means
    // failure and stops the attachment.
    if (quirk && quirk->uq_init && quirk->uq_init(sc, id)) {
        aprint_error_dev(sc->sc_dev, "quirk init failed\n");
        return false;
    }
    return true;
}

static bool find_endpoints(umass_softc *sc)
{
    const bool interrupt = sc->sc_wire == UMASS_WPROTO_CBI_I;
    // Zero marks an endpoint not found yet. No bulk or interrupt endpoint can have that address,
    // since endpoint 0 is the control endpoint. If there are several of a kind, the last one is
    // kept.
    std::uint8_t *address = sc->sc_epaddr;

    for (unsigned i = 0; i < sc->sc_iface->ui_idesc->bNumEndpoints; i++) {
        const usb_endpoint_descriptor *ed = usbd_interface2endpoint_descriptor(sc->sc_iface, i);
        if (!ed) {
            aprint_error_dev(sc->sc_dev, "could not read endpoint descriptor\n");
            return false;
        }
        const bool in = ed->bEndpointAddress & UE_DIR_IN;
        const unsigned type = ed->bmAttributes & UE_XFERTYPE;
        if (type == UE_BULK)
            address[in ? UMASS_BULKIN : UMASS_BULKOUT] = ed->bEndpointAddress;
        else if (type == UE_INTERRUPT && in && interrupt)
            address[UMASS_INTRIN] = ed->bEndpointAddress;
    }
    // The interrupt endpoint is required only by CBI with a status. For the other transports it is
    // not even recorded, so open_pipes and create_xfers pass it over.
    if (address[UMASS_BULKIN] && address[UMASS_BULKOUT] && (address[UMASS_INTRIN] || !interrupt))
        return true;
    aprint_error_dev(sc->sc_dev, "endpoint not found %u/%u/%u\n", address[UMASS_BULKIN],
                     address[UMASS_BULKOUT], address[UMASS_INTRIN]);
    return false;
}

static bool ask_for_units(umass_softc *sc)
{
    // The request belongs to Bulk-Only. Otherwise sc_maxlun keeps its value, and nothing is sent
    // to a device whose quirk says that it cannot bear the question.
    if (sc->sc_wire != UMASS_WPROTO_BBB || (sc->sc_quirks & UMASS_QUIRK_NOGETMAXLUN))
        return true;

    usb_device_request request = {UT_READ_CLASS_INTERFACE, UR_BBB_GET_MAX_LUN, 0, 0, 1};
    request.wIndex = std::uint16_t(sc->sc_ifaceno);
    std::uint8_t highest = 0;
    const usbd_status err = usbd_do_request_flags(sc->sc_udev, &request, &highest, USBD_SHORT_OK,
                                                  nullptr, USBD_DEFAULT_TIMEOUT);
    switch (err) {
    case USBD_NORMAL_COMPLETION:
        // The answer is the highest unit number, not a count: 3 means units 0 to 3. A number above
        // 15 does not fit into a command, so 20 is taken as 0, a single unit.
        sc->sc_maxlun = highest <= HIGHEST_LUN ? highest : 0;
        if (sc->sc_maxlun > 0)
            sc->sc_busquirks |= PQUIRK_FORCELUNS;
        return true;
    case USBD_STALLED: /* there is only one */
    // A device that answers with nothing or not at all is treated like one that stalls: the
    // attachment goes on with sc_maxlun as it was.
    case USBD_SHORT_XFER:
    case USBD_TIMEOUT:
        return true;
    default:
        aprint_error("%s: Get Max Lun failed: %s\n", device_xname(sc->sc_dev), usbd_errstr(err));
        aprint_error_dev(sc->sc_dev, "unable to get Max Lun: %s\n", usbd_errstr(err));
        return false;
    }
}

static bool open_pipes(umass_softc *sc)
{
    // Indexed by endpoint, so the texts stand in the order in, out, interrupt, although the pipe
    // for output is opened first.
    static constexpr const char *messages[] = {"could not open %u-in pipe (bulk)\n",
                                               "cannot open %u-out pipe (bulk)\n",
                                               "couldn't open %u-in (intr)\n"};
    for (const unsigned which : {UMASS_BULKOUT, UMASS_BULKIN, UMASS_INTRIN}) {
        if (which == UMASS_INTRIN && sc->sc_wire != UMASS_WPROTO_CBI_I)
            continue;
        // Exclusive use makes this fail while another driver holds the endpoint. A pipe opened
        // before stays in sc_pipe, where umass_disco finds it.
        if (usbd_open_pipe(sc->sc_iface, sc->sc_epaddr[which], USBD_EXCLUSIVE | USBD_CB_MPSAFE,
                           &sc->sc_pipe[which])) {
            aprint_error_dev(sc->sc_dev, messages[which], sc->sc_epaddr[which]);
            return false;
        }
    }
    return true;
}

namespace
{

// One past the last index of sc_pipe, so it has to be tested for before it is used as an index.
constexpr unsigned DEFAULT_PIPE = UMASS_NEP;

struct xfer_plan {
    unsigned pipe;
    std::uint32_t length;
};

// The designators tie each entry to its slot in sc_xfer. The length is the most that a transfer of
// this slot can carry, and it is 0 for requests without data.
constexpr xfer_plan bbb_xfers[] = {
    [XFER_COMMAND] = {UMASS_BULKOUT, sizeof(umass_bbb_cbw)},
    [XFER_DATA_IN] = {UMASS_BULKIN, UMASS_MAX_TRANSFER_SIZE},
    [XFER_DATA_OUT] = {UMASS_BULKOUT, UMASS_MAX_TRANSFER_SIZE},
    [XFER_BBB_DCLEAR] = {DEFAULT_PIPE, 0},
    [XFER_BBB_CSW1] = {UMASS_BULKIN, sizeof(umass_bbb_csw)},
    [XFER_BBB_CSW2] = {UMASS_BULKIN, sizeof(umass_bbb_csw)},
    [XFER_BBB_SCLEAR] = {DEFAULT_PIPE, 0},
    [XFER_BBB_RESET1] = {DEFAULT_PIPE, 0},
    [XFER_BBB_RESET2] = {DEFAULT_PIPE, 0},
    [XFER_BBB_RESET3] = {DEFAULT_PIPE, 0},
};

// One entry fewer than Bulk-Only has, so the last slot of sc_xfer stays null.
constexpr xfer_plan cbi_xfers[] = {
    [XFER_COMMAND] = {DEFAULT_PIPE, 16},
    [XFER_DATA_IN] = {UMASS_BULKIN, UMASS_MAX_TRANSFER_SIZE},
    [XFER_DATA_OUT] = {UMASS_BULKOUT, UMASS_MAX_TRANSFER_SIZE},
    [XFER_CBI_STATUS] = {UMASS_INTRIN, 2},
    [XFER_CBI_DCLEAR] = {DEFAULT_PIPE, 0},
    [XFER_CBI_SCLEAR] = {DEFAULT_PIPE, 0},
    [XFER_CBI_RESET1] = {DEFAULT_PIPE, 16},
    [XFER_CBI_RESET2] = {DEFAULT_PIPE, 0},
    [XFER_CBI_RESET3] = {DEFAULT_PIPE, 0},
};

} // namespace

static bool create_xfers(umass_softc *sc)
{
    const bool bbb = sc->sc_wire == UMASS_WPROTO_BBB;
    const std::span<const xfer_plan> plan =
        bbb ? std::span<const xfer_plan>(bbb_xfers) : std::span<const xfer_plan>(cbi_xfers);
    for (unsigned i = 0; i < plan.size(); i++) {
        usbd_pipe *pipe =
            plan[i].pipe == DEFAULT_PIPE ? sc->sc_udev->ud_pipe0 : sc->sc_pipe[plan[i].pipe];
        if (!pipe) /* of the interrupt endpoint, without one */
            continue;
        if (usbd_create_xfer(pipe, plan[i].length, 0, 0, &sc->sc_xfer[i])) {
            aprint_error_dev(sc->sc_dev, "failed to create xfers\n");
            return false;
        }
    }
    // Table and methods have to belong together: slot 3 is a request on the default pipe for
    // Bulk-Only, but the interrupt transfer for CBI.
    sc->sc_methods = bbb ? &umass_bbb_methods : &umass_cbi_methods;
    return true;
}

/* Ends what is under way, and gives back what was opened and created, as far as that got. */
static void abort_pipes(umass_softc *sc)
{
    for (usbd_pipe *pipe : sc->sc_pipe)
        if (pipe)
            usbd_abort_pipe(pipe);
    // The default pipe belongs to the device and is not in sc_pipe. Requests of this driver on it
    // have to be ended too, but umass_disco must not close it.
    usbd_abort_default_pipe(sc->sc_udev);
}

static void umass_disco(umass_softc *sc)
{
    abort_pipes(sc);
    // Transfers go before the pipes they were created on. The pointers are cleared, so a second
    // call finds nothing left to free.
    for (usbd_xfer *&xfer : sc->sc_xfer) {
        if (xfer)
            usbd_destroy_xfer(xfer);
        xfer = nullptr;
    }
    for (usbd_pipe *&pipe : sc->sc_pipe) {
        if (pipe)
            usbd_close_pipe(pipe);
        pipe = nullptr;
    }
}

static bool attach_bus(umass_softc *sc)
{
    switch (sc->sc_cmd) {
    case UMASS_CPROTO_SCSI:
    case UMASS_CPROTO_RBC:
        if (umass_scsi_attach(sc) == 0)
            return true;
        aprint_error_dev(sc->sc_dev, "bus attach failed\n");
        return false;
    case UMASS_CPROTO_ATAPI:
    case UMASS_CPROTO_UFI:
        // Counts as success although nothing is attached on top: the device stays, and its bus
        // pointer remains null, which umass_detach checks.
        aprint_error_dev(sc->sc_dev, "atapibus not configured\n");
        return true;
    default:
        aprint_error_dev(sc->sc_dev, "command protocol=%#x not supported\n", sc->sc_cmd);
        return false;
    }
}

static void umass_attach(device *, device *self, void *aux)
{
    auto *sc = static_cast<umass_softc *>(device_private(self));
    const auto *uiaa = static_cast<const usb_ifattach_args *>(aux);

    aprint_naive("\n");
    aprint_normal("\n");
    // Lock and task are set up before anything can fail, because umass_detach waits for the task
    // and destroys the lock however far the attachment got.
    mutex_init(&sc->sc_lock, MUTEX_DEFAULT, IPL_SOFTNET);
    usb_init_task(&sc->sc_restart, umass_restart_task, sc);
    char *info = usbd_devinfo_alloc(uiaa->uiaa_device, false);
    aprint_normal_dev(self, "%s\n", info);
    usbd_devinfo_free(info);

    sc->sc_dev = self;
    sc->sc_udev = uiaa->uiaa_device;
    sc->sc_iface = uiaa->uiaa_iface;
    sc->sc_ifaceno = uiaa->uiaa_ifaceno;

    const umass_quirk *quirk =
        umass_lookup(std::uint16_t(uiaa->uiaa_vendor), std::uint16_t(uiaa->uiaa_product));
    if (!choose_protocols(sc, quirk) || !find_endpoints(sc) || !ask_for_units(sc) ||
        !open_pipes(sc) || !create_xfers(sc) || !attach_bus(sc))
        return config_attach_failed(self);
    usbd_add_drv_event(USBEV_DRIVER_ATTACH, sc->sc_udev, self);
    // Remembered so that umass_detach reports a departure only for a device whose arrival was
    // reported.
    sc->sc_announced = true;
    if (!pmf_device_register(self, nullptr, nullptr))
        aprint_error_dev(self, "couldn't establish power handler\n");
}

static int umass_detach(device *self, int flags)
{
    auto *sc = static_cast<umass_softc *>(device_private(self));

    /* A disk in use may refuse, and then has to go on working. */
    if (sc->bus && !(flags & DETACH_FORCE))
        if (int error = umass_scsi_detach(sc, flags))
            return error;
    {
        mutex_guard guard(sc->sc_lock);
        // Has to be set before the pipes are aborted; otherwise the end of one transfer could
        // start the next stage on a pipe about to be closed.
        sc->sc_dying = true;
    }
    pmf_device_deregister(self);
    abort_pipes(sc);
    // With DETACH_FORCE the bus has not been asked before. It goes only now, when the abort has
    // ended the commands it may be waiting for.
    if (sc->bus)
        if (int error = umass_scsi_detach(sc, flags))
            return error;
    // The restart task uses the pipes and ends a command, so it must have finished before
    // umass_disco frees them.
    usb_rem_task_wait(&sc->sc_restart, USB_TASKQ_DRIVER);
    umass_disco(sc);
    if (sc->sc_announced)
        usbd_add_drv_event(USBEV_DRIVER_DETACH, sc->sc_udev, self);
    mutex_destroy(&sc->sc_lock);
    return 0;
}

static int umass_activate(device *self, devact action)
{
    if (action != DVACT_DEACTIVATE)
        return EOPNOTSUPP;
    // Only stops new transfers. Those under way are left to umass_detach, which aborts them.
    static_cast<umass_softc *>(device_private(self))->sc_dying = true;
    return 0;
}

static void umass_childdet(device *self, device *child)
{
    umass_scsi_childdet(static_cast<umass_softc *>(device_private(self)), child);
}

constinit cfattach umass_ca = {
    .ca_name = "umass",
    .ca_devsize = sizeof(umass_softc),
    .ca_flags = DVF_PRIV_ALLOC,
    .ca_match = umass_match,
    .ca_attach = umass_attach,
    .ca_detach = umass_detach,
    .ca_activate = umass_activate,
    .ca_childdetached = umass_childdet,
};
