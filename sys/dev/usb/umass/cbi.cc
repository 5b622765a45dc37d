/*
 * Control/Bulk/Interrupt: the command is a request on the default pipe, its data go over bulk
 * endpoints, and its status, if the device has one, comes over an interrupt endpoint.
 */
#include "dev/tree/device.h"
#include "dev/usb/umass/umass.h"
#include "lib/libkern/string.h"

static constexpr std::uint8_t UR_CBI_ADSC = 0x00;
static constexpr std::uint8_t SEND_DIAGNOSTIC = 0x1d;

enum : std::uint8_t { IDB_TYPE_CCI = 0, IDB_VALUE_STATUS_MASK = 0x03 };

// Copies the command into the buffer of the chosen transfer and sends it from there as a class
// request to the interface. When it returns false, umass_cbi_transfer turns to a reset, but
// umass_cbi_reset ends the command itself, since another reset would only come back here.
static bool umass_cbi_adsc(umass_softc *sc, const std::uint8_t *command, int length, unsigned which)
{
    /* The transfer's own buffer is longer than any command. */
    auto *buffer = static_cast<std::uint8_t *>(usbd_get_buffer(sc->sc_xfer[which]));
    memcpy(buffer, command, length);
    // The zeros go into the transfer's buffer and leave the caller's command as it was. A 6-byte
    // command gets UMASS_CBI_COMMAND_SIZE - 6 of them, and wLength below has to carry the new
    // length.
    if (sc->sc_cmd == UMASS_CPROTO_RBC && (sc->sc_quirks & UMASS_QUIRK_RBC_PAD_TO_12) &&
        length < UMASS_CBI_COMMAND_SIZE) {
        memset(buffer + length, 0, UMASS_CBI_COMMAND_SIZE - length);
        length = UMASS_CBI_COMMAND_SIZE;
    }
    usb_device_request request = {UT_WRITE_CLASS_INTERFACE, UR_CBI_ADSC, 0, 0, 0};
    request.wIndex = std::uint16_t(sc->sc_ifaceno);
    request.wLength = std::uint16_t(length);
    return umass_request(sc, which, request);
}

// Begins a recovery of three steps, driven by umass_cbi_state: the reset command, a stall clear on
// bulk-in, and one on bulk-out. The status waits in transfer_status until the last step hands it
// to umass_end.
static void umass_cbi_reset(umass_softc *sc, umass_status status)
{
    sc->transfer_status = status;
    // Set before the request goes out, because umass_cbi_state judges a completion by this state.
    sc->transfer_state = TSTATE_CBI_RESET1;
    memset(sc->cbi_reset_cmd, 0xff, sizeof(sc->cbi_reset_cmd));
    sc->cbi_reset_cmd[0] = SEND_DIAGNOSTIC;
    sc->cbi_reset_cmd[1] = 4; /* the self-test */
    if (!umass_cbi_adsc(sc, sc->cbi_reset_cmd, sizeof(sc->cbi_reset_cmd), XFER_CBI_RESET1))
        umass_end(sc, sc->transfer_datalen, status);
}

static void umass_cbi_transfer(umass_softc *sc, const umass_command &command)
{
    KASSERT(command.cmdlen <= 16);
    umass_begin(sc, command, TSTATE_CBI_COMMAND);
    umass_prepare_data(sc);
    if (!umass_cbi_adsc(sc, command.cmd, command.cmdlen, XFER_COMMAND))
        umass_reset(sc);
}

// The last stage of a command whose data went well or that had none. Without the interrupt
// endpoint there is nothing to read, so the outcome stays unknown, and umass_scsipi_cb asks for
// sense data to find it out.
static void read_status(umass_softc *sc)
{
    if (sc->sc_wire != UMASS_WPROTO_CBI_I)
        return umass_end(sc, sc->transfer_datalen - sc->transfer_actlen, STATUS_CMD_UNKNOWN);
    // Cleared so that the status of an earlier command cannot be taken for this one.
    memset(sc->sbl, 0, sizeof(sc->sbl));
    sc->transfer_state = TSTATE_CBI_STATUS;
    umass_setup_transfer(sc, XFER_CBI_STATUS, sc->sbl, sizeof(sc->sbl), 0);
}

static void handle_status(umass_softc *sc)
{
    const int residue = sc->transfer_datalen - sc->transfer_actlen;

    if (sc->sc_cmd == UMASS_CPROTO_UFI) {
        /* The code and qualifier of the sense data. To a question for those it is no failure. */
        const bool good = (sc->sbl[0] == 0 && sc->sbl[1] == 0) || sc->sc_sense;
        return umass_end(sc, residue, good ? STATUS_CMD_OK : STATUS_CMD_FAILED);
    }
    // Under another type the second byte is not looked at, and the whole length counts as not
    // moved.
    if (sc->sbl[0] != IDB_TYPE_CCI)
        return umass_end(sc, sc->transfer_datalen, STATUS_WIRE_FAILED);
    // The mask keeps the index within the four entries: a value of 0x06 gives 2, which is
    // STATUS_WIRE_FAILED.
    static constexpr umass_status outcomes[] = {STATUS_CMD_OK, STATUS_CMD_FAILED,
                                                STATUS_WIRE_FAILED, STATUS_CMD_FAILED};
    umass_end(sc, residue, outcomes[sc->sbl[1] & IDB_VALUE_STATUS_MASK]);
}

static void complain_of_cbi(umass_softc *sc, const char *what, usbd_status err)
{
    if (err)
        umass_complain(sc, "CBI %s failed, %s\n", what, usbd_errstr(err));
}

// Runs when a transfer has ended, and transfer_state tells which one it was. A case starts the
// next transfer, under the state that its completion shall find, or it ends or resets the command.
static void umass_cbi_state(usbd_xfer *xfer, void *argument, usbd_status err)
{
    auto *sc = static_cast<umass_softc *>(argument);
    const bool in = sc->transfer_dir == DIR_IN;
    if (umass_ends_early(sc, err))
        return;

    switch (sc->transfer_state) {
    case TSTATE_CBI_COMMAND:
        // The device refused the command, so no data moved. A stall of the default pipe goes away
        // with the next request, and nothing has to be cleared.
        if (err == USBD_STALLED)
            return umass_end(sc, sc->transfer_datalen, STATUS_CMD_FAILED);
        if (err)
            return umass_reset(sc);
        return sc->transfer_dir != DIR_NONE ? umass_transfer_data(sc, TSTATE_CBI_DATA)
                                            : read_status(sc);

    case TSTATE_CBI_DATA:
        // A stall means that the device stopped early, not that the wire failed: what has moved is
        // still taken in before the endpoint is cleared.
        if (err && err != USBD_STALLED)
            return umass_reset(sc);
        umass_take_data(sc, xfer);
        if (!err)
            return read_status(sc);
        sc->transfer_state = TSTATE_CBI_DCLEAR;
        return umass_clear_endpoint_stall(sc, in ? UMASS_BULKIN : UMASS_BULKOUT, XFER_CBI_DCLEAR);

    case TSTATE_CBI_STATUS:
        if (!err)
            return handle_status(sc);
        if (err != USBD_STALLED)
            return umass_reset(sc); /* also when it was too short */
        sc->transfer_state = TSTATE_CBI_SCLEAR;
        return umass_clear_endpoint_stall(sc, UMASS_INTRIN, XFER_CBI_SCLEAR);

    // Once the stall is gone the command counts as failed, which makes umass_scsipi_cb fetch the
    // sense data. If it cannot be cleared, a reset follows.
    case TSTATE_CBI_DCLEAR:
    case TSTATE_CBI_SCLEAR:
        if (!err)
            return umass_end(sc, sc->transfer_datalen, STATUS_CMD_FAILED);
        complain_of_cbi(sc,
                        sc->transfer_state == TSTATE_CBI_SCLEAR ? "intr-in stall clear"
                        : in                                    ? "bulk-in stall clear"
                                                                : "bulk-out stall clear",
                        err);
        return umass_reset(sc);

    // Unless umass_restarts takes over, errors from here on are printed but do not stop the
    // sequence, so that both bulk endpoints get their clear even when an earlier step failed.
    case TSTATE_CBI_RESET1:
        complain_of_cbi(sc, "reset", err);
        if (umass_restarts(sc, err))
            return;
        sc->transfer_state = TSTATE_CBI_RESET2;
        return umass_clear_endpoint_stall(sc, UMASS_BULKIN, XFER_CBI_RESET2);

    case TSTATE_CBI_RESET2:
        complain_of_cbi(sc, "bulk-in stall clear", err);
        sc->transfer_state = TSTATE_CBI_RESET3;
        return umass_clear_endpoint_stall(sc, UMASS_BULKOUT, XFER_CBI_RESET3);

    case TSTATE_CBI_RESET3:
        complain_of_cbi(sc, "bulk-out stall clear", err);
        return umass_end(sc, sc->transfer_datalen, sc->transfer_status);

    default:
        panic("%s: Unknown state %d", device_xname(sc->sc_dev), sc->transfer_state);
    }
}

constinit const umass_wire_methods umass_cbi_methods = {
    .wire_xfer = umass_cbi_transfer,
    .wire_reset = umass_cbi_reset,
    .wire_state = umass_cbi_state,
};
