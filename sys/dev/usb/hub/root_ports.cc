/*
 * Answers the class requests of a root hub and reports changes of its ports, leaving the registers
 * to the functions in usb_root_ports. A control request arrives with the standard answer already
 * in the buffer and its length in done; this code replaces it, refuses it or passes it on. Changes
 * travel separately: an interrupt transfer is parked in ub_rhintrxfer until usb_roothub_changed or
 * an abort completes it, and its done method empties the place for the next. The bus's lock guards
 * that place.
 */
#include "dev/usb/hub/root_ports.h"
#include "dev/usb/bus/bus.h"
#include "dev/usb/device/device.h"
#include "dev/usb/hub/roothub.h"
#include "kern/base/assert.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"

/* The buffer holds a template, which is only as long as the answer may be. */
static int get_hub_descriptor(usbd_bus *bus, const usb_root_ports *controller, unsigned ports,
                              void *data, int length)
{
    usb_hub_descriptor desc = {};
    memcpy(static_cast<void *>(&desc), data, min<std::size_t>(length, sizeof(desc)));
    desc.bNbrPorts = std::uint8_t(ports);
    // Nine bytes and two bitmaps, each of one byte for every eight ports begun: 4 ports give 11, 9
    // ports give 13.
    desc.bDescLength = std::uint8_t(9 + 2 * ((ports + 7) / 8));
    // The controller comes after the general values and may change any of them, so the length is
    // read from the descriptor only afterwards.
    controller->describe(bus, desc);
    length = min(int{desc.bDescLength}, length);
    memcpy(data, &desc, length);
    return length;
}

int usb_roothub_request(usbd_bus *bus, const usb_root_ports *controller, unsigned ports,
                        const usb_device_request *request, void *data, int done)
{
    const unsigned value = request->wValue, port = request->wIndex, length = request->wLength;
    // Ports count from 1, and the controller's functions are not called with a number outside the
    // range.
    const bool is_port = port >= 1 && port <= ports;

    switch (usb_request_code(*request)) {
    case 0x8006: /* a descriptor */
        // The product string gets the controller's name in place of the general one.
        if (length > 0 && value == 0x0302)
            return usb_makestrdesc(data, int(length), controller->name);
        // Other descriptors keep the standard answer; a negative done stays negative and fails the
        // request.
        return done;
    case 0x2001: /* features of the hub itself */
    case 0x2003:
        return 0;
    case 0x2007:
        return ROOTHUB_FAILED;
    case 0x2301:
        return is_port ? controller->clear_feature(bus, port, value) : ROOTHUB_FAILED;
    case 0x2303:
        return is_port ? controller->set_feature(bus, port, value) : ROOTHUB_FAILED;
    case 0xa000: /* the hub's status */
        if (length != sizeof(usb_hub_status))
            return ROOTHUB_FAILED;
        memset(data, 0, length);
        return int(length);
    case 0xa006:
        // Without a length there is no buffer either, so nothing may be copied.
        if (length == 0)
            return 0;
        return value & 0xff ? ROOTHUB_FAILED
                            : get_hub_descriptor(bus, controller, ports, data, done);
    case 0xa300: {
        if (!is_port || length != sizeof(usb_port_status))
            return ROOTHUB_FAILED;
        const usb_port_status status = controller->status(bus, port);
        memcpy(data, &status, sizeof(status));
        return sizeof(status);
    }
    default:
        return done;
    }
}

/* The interrupt pipe: one transfer waits until a port changes. */

void usb_roothub_changed(usbd_bus *bus, unsigned ports, bool (*has_changed)(usbd_bus *, unsigned))
{
    usbd_xfer *xfer = bus->ub_rhintrxfer;
    // With no transfer waiting there is nobody to tell, and nothing is noted here.
    if (!xfer)
        return;
    KASSERT(xfer->ux_status == USBD_IN_PROGRESS);

    auto *changes = static_cast<std::uint8_t *>(xfer->ux_buf);
    memset(changes, 0, xfer->ux_length);
    // Bit 0 stands for the hub itself and bit n for port n, so one byte has room for ports 1 to 7.
    // Port 9 is bit 1 of the second byte.
    const unsigned last = min(ports, 8 * unsigned(xfer->ux_length) - 1);
    for (unsigned port = 1; port <= last; port++)
        if (has_changed(bus, port))
            changes[port / 8] |= 1 << port % 8;
    xfer->ux_actlen = xfer->ux_length;
    // The status must be final before completion, as roothub_intr_done asserts.
    xfer->ux_status = USBD_NORMAL_COMPLETION;
    usb_transfer_complete(xfer);
}

static usbd_status roothub_intr_start(usbd_xfer *xfer) REQUIRES(usb_lock)
{
    usbd_bus *bus = xfer->ux_bus;
    if (bus->ub_methods->ubm_dying(bus))
        return USBD_IOERROR;
    // The bus has one place for a waiting transfer, which roothub_intr_done must have cleared
    // first.
    KASSERT(!bus->ub_rhintrxfer);
    bus->ub_rhintrxfer = xfer;
    xfer->ux_status = USBD_IN_PROGRESS;
    return USBD_IN_PROGRESS;
}

static usbd_status roothub_intr_transfer(usbd_xfer *xfer) REQUIRES(usb_lock)
{
    return roothub_intr_start(xfer->ux_pipe->up_queue.first());
}

static void roothub_intr_abort(usbd_xfer *xfer) REQUIRES(usb_lock)
{
    [[maybe_unused]] const usbd_bus *bus = xfer->ux_bus;
    // Nothing is parked, so there is nothing to cancel.
    if (!bus->ub_rhintrxfer)
        return;
    KASSERT(bus->ub_rhintrxfer == xfer);
    KASSERT(xfer->ux_status == USBD_IN_PROGRESS);
    xfer->ux_status = USBD_CANCELLED;
    usb_transfer_complete(xfer);
}

static void roothub_intr_done(usbd_xfer *xfer) REQUIRES(usb_lock)
{
    KASSERT(xfer->ux_bus->ub_rhintrxfer == xfer);
    KASSERT(xfer->ux_status != USBD_IN_PROGRESS);
    xfer->ux_bus->ub_rhintrxfer = nullptr;
}

static constinit const usbd_pipe_methods roothub_intr_methods = {
    .upm_transfer = roothub_intr_transfer,
    .upm_start = roothub_intr_start,
    .upm_abort = roothub_intr_abort,
    .upm_close = []([[maybe_unused]] usbd_pipe *pipe)
                     REQUIRES(usb_lock) { KASSERT(!pipe->up_dev->ud_bus->ub_rhintrxfer); },
    .upm_cleartoggle = [](usbd_pipe *) {},
    .upm_done = roothub_intr_done,
};

usbd_status usb_roothub_open(usbd_pipe *pipe)
{
    switch (pipe->up_endpoint->ue_edesc->bEndpointAddress) {
    case 0:
        pipe->up_methods = &roothub_ctrl_methods;
        return USBD_NORMAL_COMPLETION;
    // The same endpoint that the root hub's configuration descriptors name, 0x81.
    case UE_DIR_IN | 1:
        pipe->up_methods = &roothub_intr_methods;
        return USBD_NORMAL_COMPLETION;
    default:
        return USBD_INVAL;
    }
}
