/* What the stages of a command have in common, whichever way it travels. */
#include "dev/tree/device.h"
#include "dev/usb/device/enumerate.h"
#include "dev/usb/umass/umass.h"
#include "lib/libkern/string.h"

// Runs the stages that both transports share. umass_begin records a command in the softc, the
// helpers start transfers from the ready-made slots of sc_xfer, and umass_end hands the result to
// the caller. The softc has room for a single command, so a second umass_begin before umass_end
// would overwrite the first. Each transfer started here reports to wire_state of the chosen
// transport. Once sc_dying is set, none is started any more, and the command still has to end.
static constexpr unsigned EXTRA_TIME = 5000; /* a device may take longer than a command should */

void umass_begin(umass_softc *sc, const umass_command &command, umass_state first)
{
    // A length without a direction would be skipped by umass_prepare_data and then sent as output,
    // since umass_transfer_data takes whatever is not DIR_IN for a write.
    KASSERT((command.datalen == 0) == (command.dir == DIR_NONE));
    KASSERT(command.datalen == 0 || command.data != nullptr);
    sc->timeout = command.timeout + EXTRA_TIME;
    sc->transfer_dir = command.dir;
    sc->transfer_data = command.data;
    sc->transfer_datalen = command.datalen;
    sc->transfer_cb = command.callback;
    sc->transfer_priv = command.argument;
    sc->transfer_actlen = 0;
    sc->transfer_status = STATUS_CMD_OK;
    sc->transfer_state = first;
}

void umass_end(umass_softc *sc, int residue, umass_status status)
{
    // Idle comes before the call, because the callback may begin the next command at once. For the
    // same reason nothing of the old command may be used after it.
    sc->transfer_state = TSTATE_IDLE;
    sc->transfer_cb(sc, sc->transfer_priv, residue, status);
}

void umass_reset(umass_softc *sc)
{
    sc->sc_methods->wire_reset(sc, STATUS_WIRE_FAILED);
}

bool umass_ends_early(umass_softc *sc, usbd_status err)
{
    if (err != USBD_CANCELLED && !sc->sc_dying)
        return false;
    umass_end(sc, sc->transfer_datalen,
              err == USBD_CANCELLED ? STATUS_ABORTED : STATUS_WIRE_FAILED);
    return true;
}

static bool has_begun(usbd_status err)
{
    return err == USBD_NORMAL_COMPLETION || err == USBD_IN_PROGRESS;
}

bool umass_setup_transfer(umass_softc *sc, unsigned which, void *buffer, int length, unsigned flags)
{
    usbd_xfer *xfer = sc->sc_xfer[which];
    usbd_setup_xfer(xfer, sc, buffer, length, flags, sc->timeout, sc->sc_methods->wire_state);
    // False means that a reset has already been asked for, so the caller must neither start
    // another stage nor end the command itself.
    if (!sc->sc_dying && has_begun(usbd_transfer(xfer)))
        return true;
    umass_reset(sc);
    return false;
}

bool umass_request(umass_softc *sc, unsigned which, const usb_device_request &request)
{
    // Unlike umass_setup_transfer this resets nothing on failure; the caller has to see that the
    // command ends.
    if (sc->sc_dying)
        return false;
    usbd_xfer *xfer = sc->sc_xfer[which];
    usbd_setup_default_xfer(xfer, sc->sc_udev,
                            {.request = request,
                             .length = request.wLength,
                             .callback = sc->sc_methods->wire_state,
                             .argument = sc});
    return has_begun(usbd_transfer(xfer));
}

void umass_clear_endpoint_stall(umass_softc *sc, unsigned endpoint, unsigned which)
{
    if (!sc->sc_dying) {
        usb_device_request request = {UT_WRITE_ENDPOINT, UR_CLEAR_FEATURE, UF_ENDPOINT_HALT, 0, 0};
        request.wIndex = sc->sc_epaddr[endpoint];
        // Clearing a halt sets the device's data toggle back to DATA0. The host's has to follow,
        // or the next packet would look like a repeated one.
        usbd_clear_endpoint_toggle(sc->sc_pipe[endpoint]);
        if (umass_request(sc, which, request))
            return;
    }
    umass_end(sc, sc->transfer_datalen, STATUS_WIRE_FAILED);
}

bool umass_restarts(umass_softc *sc, usbd_status err)
{
    /* Who polls the bus cannot wait for a thread. */
    if (!err || err == USBD_STALLED || sc->sc_udev->ud_bus->ub_usepolling)
        return false;
    // A stall is an answer, so it does not lead here. The task sleeps between its tries and ends
    // the command itself, so the caller must leave it open.
    usb_add_task(&sc->sc_restart, USB_TASKQ_DRIVER);
    return true;
}

void umass_restart_task(void *softc)
{
    constexpr int TRIES = 100;
    auto *sc = static_cast<umass_softc *>(softc);
    kmutex *lock = &sc->sc_udev->ud_bus->ub_explore_lock;

    /* Whoever has the lock may be taking the device away, and wait for the command. */
    for (int i = 0; i < TRIES && !sc->sc_dying; i++) {
        if (mutex_tryenter(lock)) {
            usbd_restart_device(sc->sc_udev);
            for (usbd_pipe *pipe : sc->sc_pipe)
                if (pipe)
                    usbd_clear_endpoint_toggle(pipe);
            mutex_exit(lock);
            break;
        }
        usbd_delay_ms(sc->sc_udev, 100);
    }
    // Reached after a restart, after 100 tries of 100 ms each, and for a dying device, so the
    // caller hears of the command in every case.
    umass_end(sc, sc->transfer_datalen, sc->transfer_status);
}

void umass_prepare_data(umass_softc *sc)
{
    if (sc->transfer_dir == DIR_OUT)
        memcpy(usbd_get_buffer(sc->sc_xfer[XFER_DATA_OUT]), sc->transfer_data,
               sc->transfer_datalen);
}

void umass_transfer_data(umass_softc *sc, umass_state state)
{
    // Set before the transfer starts, as its end may be reported before the call returns.
    sc->transfer_state = state;
    if (sc->transfer_dir == DIR_IN)
        umass_setup_transfer(sc, XFER_DATA_IN, nullptr, sc->transfer_datalen, USBD_SHORT_OK);
    else
        umass_setup_transfer(sc, XFER_DATA_OUT, nullptr, sc->transfer_datalen, 0);
}

void umass_take_data(umass_softc *sc, usbd_xfer *xfer)
{
    std::uint32_t length;
    usbd_get_xfer_status(xfer, nullptr, nullptr, &length, nullptr);
    sc->transfer_actlen = int(length);
    KASSERTMSG(sc->transfer_actlen <= sc->transfer_datalen,
               "%s: transferred %s %d bytes instead of %d bytes", device_xname(sc->sc_dev),
               sc->transfer_dir == DIR_IN ? "in" : "out", sc->transfer_actlen,
               sc->transfer_datalen);
    if (sc->transfer_dir == DIR_IN)
        memcpy(sc->transfer_data, usbd_get_buffer(xfer), length);
}
