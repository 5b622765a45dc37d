/* Bulk-Only: a wrapped command, its data, and a wrapped status, all over two bulk endpoints. */
#include "dev/tree/device.h"
#include "dev/usb/umass/umass.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "machine/atomic.h"
#include "machine/ipl.h"

// Drives Bulk-Only storage as a state machine. umass_bbb_transfer sends the wrapped command, and
// umass_bbb_state, called as each transfer ends, picks the next step from transfer_state: data if
// there are some, then the status, with a stall cleared in between where needed. An answer that
// does not fit leads to a reset, which is a class request followed by clearing bulk-in and then
// bulk-out. umass_end closes the command with its residue and status.
static constexpr std::uint8_t UR_BBB_RESET = 0xff;

// Shared by all devices, hence the atomic increment. The first command gets 42. Tags are only
// compared for equality, so wrapping around does no harm.
static constinit std::uint32_t cbw_tag = 41; /* the last one */

static unsigned data_endpoint(const umass_softc *sc)
{
    return sc->transfer_dir == DIR_IN ? UMASS_BULKIN : UMASS_BULKOUT;
}

static void umass_bbb_reset(umass_softc *sc, umass_status status)
{
    // Kept through the three steps of the reset; the last one hands it to umass_end.
    sc->transfer_status = status;
    sc->transfer_state = TSTATE_BBB_RESET1;
    usb_device_request request = {UT_WRITE_CLASS_INTERFACE, UR_BBB_RESET, 0, 0, 0};
    request.wIndex = std::uint16_t(sc->sc_ifaceno);
    // If the request cannot be sent, no callback will carry the reset on, so the command ends here
    // with all of its data counted as not moved.
    if (!umass_request(sc, XFER_BBB_RESET1, request))
        umass_end(sc, sc->transfer_datalen, status);
}

static void umass_bbb_transfer(umass_softc *sc, const umass_command &command)
{
    // A longer command would run over the end of CBWCB in the copy below.
    KASSERT(command.cmdlen <= int{sizeof(sc->cbw.CBWCB)});
    umass_begin(sc, command, TSTATE_BBB_COMMAND);

    umass_bbb_cbw &cbw = sc->cbw;
    cbw.dCBWSignature = CBWSIGNATURE;
    cbw.dCBWTag = atomic_inc_32_nv(&cbw_tag);
    cbw.dCBWDataTransferLength = command.datalen;
    // The top bit means that data go to the host.
    cbw.bCBWFlags = command.dir == DIR_IN ? 0x80 : 0;
    cbw.bCBWLUN = std::uint8_t(command.lun);
    cbw.bCBWCBLength = std::uint8_t(command.cmdlen);
    memcpy(cbw.CBWCB, command.cmd, command.cmdlen);

    /*
     * The device takes the command while its data are copied. The soft interrupt that tells of that
     * sends the data on, and so it is kept out until they are ready.
     */
    const spl_guard guard(IPL_SOFTNET);
    if (umass_setup_transfer(sc, XFER_COMMAND, &cbw, sizeof(cbw), 0))
        umass_prepare_data(sc);
}

// The state tells the first try from the second. After a stall or an empty packet the first is
// followed by another; an error in the second leads to a reset, so the tries cannot go on for
// ever.
static void read_status(umass_softc *sc, umass_state state)
{
    sc->transfer_state = state;
    umass_setup_transfer(sc, state == TSTATE_BBB_STATUS1 ? XFER_BBB_CSW1 : XFER_BBB_CSW2, &sc->csw,
                         sizeof(sc->csw), 0);
}

/* Whether it is the status of our command. */
static bool check_status(umass_softc *sc)
{
    umass_bbb_csw &csw = sc->csw;

    // Known oddities are put right in the status itself, so that the tests below, which hold for
    // all devices, let it pass.
    if ((sc->sc_quirks & UMASS_QUIRK_WRONG_CSWSIG) && csw.dCSWSignature == CSWSIGNATURE_ODD)
        csw.dCSWSignature = CSWSIGNATURE;
    if (sc->sc_quirks & UMASS_QUIRK_WRONG_CSWTAG)
        csw.dCSWTag = sc->cbw.dCBWTag;

    if (csw.dCSWSignature != CSWSIGNATURE) {
        umass_complain(sc, "Invalid CSW: sig 0x%08x should be 0x%08x\n",
                       unsigned{csw.dCSWSignature}, unsigned{CSWSIGNATURE});
    } else if (csw.dCSWTag != sc->cbw.dCBWTag) {
        umass_complain(sc, "Invalid CSW: tag %d should be %d\n", int(std::uint32_t{csw.dCSWTag}),
                       int(std::uint32_t{sc->cbw.dCBWTag}));
    } else if (csw.bCSWStatus > CSWSTATUS_PHASE) {
        umass_complain(sc, "Invalid CSW: status %d > %d\n", csw.bCSWStatus, CSWSTATUS_PHASE);
    } else {
        return true;
    }
    return false;
}

/*
 * Some devices claim a residue whatever they have moved. Answers that all have whole, and that came
 * whole, give them away.
 */
static void look_for_false_residue(umass_softc *sc)
{
    constexpr std::uint8_t INQUIRY = 0x12, READ_CAPACITY = 0x25;
    const std::uint8_t command = sc->cbw.CBWCB[0];
    // An INQUIRY for 36 bytes that moved all 36 with good status and still claims a residue sets
    // the quirk. One for 96 proves nothing, as a device may have less to say. For other commands
    // the limit is 0, so only those without data count.
    const int least = command == INQUIRY ? 36 : command == READ_CAPACITY ? 8 : 0;
    if (sc->csw.bCSWStatus == CSWSTATUS_GOOD && sc->csw.dCSWDataResidue != 0u &&
        sc->transfer_actlen == sc->transfer_datalen && sc->transfer_datalen <= least)
        sc->sc_quirks |= UMASS_QUIRK_FALSE_RESIDUE;
}

/* A command that went well has moved all of its sectors, whatever the device claims. */
static bool has_moved_sectors(const umass_softc *sc)
{
    constexpr std::uint8_t READ_10 = 0x28, WRITE_10 = 0x2a, READ_16 = 0x88, WRITE_16 = 0x8a;
    const std::uint8_t command = sc->cbw.CBWCB[0];
    return sc->csw.bCSWStatus == CSWSTATUS_GOOD &&
           (command == READ_10 || command == WRITE_10 || command == READ_16 || command == WRITE_16);
}

static void handle_status(umass_softc *sc)
{
    if (!check_status(sc))
        return umass_reset(sc);

    /* A device may move more bytes than it has use for, or data: then it says so. */
    const std::uint32_t said = sc->csw.dCSWDataResidue;
    // With 4096 bytes asked for and moved, this is 0. If the device says 512, the result is 512,
    // but it stays 0 after a good READ_10 or with the quirk.
    int residue = sc->transfer_datalen - sc->transfer_actlen;
    // Comes before the quirk is tested, so that it already holds for this command.
    look_for_false_residue(sc);
    // A claim above the length asked for is ignored, which also keeps the conversion to int in
    // range.
    if (!(sc->sc_quirks & UMASS_QUIRK_FALSE_RESIDUE) && !has_moved_sectors(sc) &&
        said <= std::uint32_t(sc->transfer_datalen))
        residue = max(residue, int(said));

    if (sc->csw.bCSWStatus == CSWSTATUS_PHASE) {
        umass_complain(sc, "Phase Error, residue = %d\n", residue);
        return umass_reset(sc);
    }
    // A failed command is a proper answer: the wire is in order and needs no reset.
    umass_end(sc, residue,
              sc->csw.bCSWStatus == CSWSTATUS_FAILED ? STATUS_CMD_FAILED : STATUS_CMD_OK);
}

static void complain_of_bbb(umass_softc *sc, const char *what, usbd_status err)
{
    if (err)
        umass_complain(sc, "BBB %s failed, %s\n", what, usbd_errstr(err));
}

static void umass_bbb_state(usbd_xfer *xfer, void *argument, usbd_status err)
{
    auto *sc = static_cast<umass_softc *>(argument);
    if (umass_ends_early(sc, err))
        return;

    switch (sc->transfer_state) {
    case TSTATE_BBB_COMMAND:
        if (err)
            return umass_reset(sc);
        // Without data the status follows the command directly.
        if (sc->transfer_dir != DIR_NONE)
            return umass_transfer_data(sc, TSTATE_BBB_DATA);
        return read_status(sc, TSTATE_BBB_STATUS1);

    case TSTATE_BBB_DATA:
        // A stall is how a device ends its data early. What came before it is taken, and the
        // endpoint has to be cleared before the status can be read.
        if (err && err != USBD_STALLED)
            return umass_reset(sc);
        umass_take_data(sc, xfer);
        if (!err)
            return read_status(sc, TSTATE_BBB_STATUS1);
        sc->transfer_state = TSTATE_BBB_DCLEAR;
        return umass_clear_endpoint_stall(sc, data_endpoint(sc), XFER_BBB_DCLEAR);

    case TSTATE_BBB_DCLEAR:
    case TSTATE_BBB_SCLEAR:
        if (err) {
            umass_complain(sc, "BBB bulk-%s stall clear failed, %s\n",
                           sc->transfer_dir == DIR_IN ? "in" : "out", usbd_errstr(err));
            return umass_reset(sc);
        }
        // A stall in the data leaves both tries for the status; a stall of the status itself has
        // used up the first.
        return read_status(sc, sc->transfer_state == TSTATE_BBB_DCLEAR ? TSTATE_BBB_STATUS1
                                                                       : TSTATE_BBB_STATUS2);

    case TSTATE_BBB_STATUS1:
        if (!err)
            return handle_status(sc);
        // Bytes in a short answer are a broken status. None at all means that the device closed
        // its data with an empty packet, and the status is still to come.
        if (err == USBD_SHORT_XFER) {
            std::uint32_t length;
            usbd_get_xfer_status(xfer, nullptr, nullptr, &length, nullptr);
            if (length > 0)
                return umass_reset(sc); /* it was a status, and there will be no other */
            return read_status(sc, TSTATE_BBB_STATUS2); /* the empty packet ended the data */
        }
        sc->transfer_state = TSTATE_BBB_SCLEAR;
        return umass_clear_endpoint_stall(sc, UMASS_BULKIN, XFER_BBB_SCLEAR);

    case TSTATE_BBB_STATUS2:
        return err ? umass_reset(sc) : handle_status(sc);

    case TSTATE_BBB_RESET1:
        // Errors during a reset are reported but do not stop it: the remaining endpoints are still
        // cleared, and the command is ended in any case.
        complain_of_bbb(sc, "reset", err);
        if (umass_restarts(sc, err))
            return;
        sc->transfer_state = TSTATE_BBB_RESET2;
        return umass_clear_endpoint_stall(sc, UMASS_BULKIN, XFER_BBB_RESET2);

    case TSTATE_BBB_RESET2:
        complain_of_bbb(sc, "bulk-in clear stall", err);
        sc->transfer_state = TSTATE_BBB_RESET3;
        return umass_clear_endpoint_stall(sc, UMASS_BULKOUT, XFER_BBB_RESET3);

    case TSTATE_BBB_RESET3:
        complain_of_bbb(sc, "bulk-out clear stall", err);
        // After a reset nobody knows what has moved, so all of the data count as residue.
        return umass_end(sc, sc->transfer_datalen, sc->transfer_status);

    default:
        panic("%s: Unknown state %d", device_xname(sc->sc_dev), sc->transfer_state);
    }
}

constinit const umass_wire_methods umass_bbb_methods = {
    .wire_xfer = umass_bbb_transfer,
    .wire_reset = umass_bbb_reset,
    .wire_state = umass_bbb_state,
};
