/*
 * Brings a device from a freshly connected port to its drivers and takes it apart again.
 * usbd_new_device picks a free address, creates the structure and lets introduce_device talk to
 * the device, first at address 0 and then at its own; after that the strings are read and drivers
 * are sought. Port and address table both point to the device, and leave_bus clears both before
 * usb_free_device releases the memory, on failure as on disconnection. The default pipe is rebuilt
 * at each step that changes the address or the packet size. Addresses are not reserved when
 * chosen, so enumeration on one bus must not run twice at once.
 */
#include "dev/usb/device/enumerate.h"
#include "dev/tree/autoconf.h"
#include "dev/usb/bus/event.h"
#include "dev/usb/device/configuration.h"
#include "dev/usb/device/identity.h"
#include "dev/usb/device/quirk.h"
#include "dev/usb/device/request.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "lib/libkern/string.h"
#include <initializer_list>

// All three are in milliseconds. The first is waited before each look at a port in reset, so ten
// looks give a reset 500 ms at most.
static constexpr unsigned USB_PORT_RESET_DELAY = 50;
static constexpr unsigned USB_PORT_RESET_RECOVERY = 10;
static constexpr unsigned USB_SET_ADDRESS_SETTLE = 10;

static constinit std::uint32_t usb_cookie_no = 0;

usbd_status usbd_reset_port(usbd_device *hub, int port, usb_port_status *status)
{
    if (usbd_status err = usbd_set_port_feature(hub, port, UHF_PORT_RESET))
        return err;
    for (int polls = 0;; polls++) {
        if (polls == 10)
            return USBD_TIMEOUT;
        usbd_delay_ms(hub, USB_PORT_RESET_DELAY);
        if (usbd_status err = usbd_get_port_status(hub, port, status))
            return err;
        // A device that vanished during the reset is not reported as an error; the caller has to
        // look at the status to notice it.
        if (!(status->wPortStatus & UPS_CURRENT_CONNECT_STATUS))
            return USBD_NORMAL_COMPLETION;
        if (status->wPortChange & UPS_C_PORT_RESET)
            break;
    }
    // The change bit stays set until it is cleared, and the next reset would then take it for its
    // own completion. The recovery time is waited even if clearing fails.
    const usbd_status err = usbd_clear_port_feature(hub, port, UHF_C_PORT_RESET);
    usbd_delay_ms(hub, USB_PORT_RESET_RECOVERY);
    return err;
}

/* 0: all are taken. */
static int find_address(const usbd_bus *bus)
{
    // Address 0 is left out because a device answers to it until it has been given one of its own.
    for (unsigned address = 1; address < USB_MAX_DEVICES; address++)
        if (!bus->ub_devices[address])
            return int(address);
    return 0;
}

/* The port of the nearest high-speed hub: it speaks to slower devices in the bus's stead. */
static usbd_port *find_high_speed_port(usbd_device *dev)
{
    // Climbs until the hub is a high-speed one, with below as the device or hub that is plugged
    // into it. For a device behind a full-speed hub on a high-speed hub, the port found is the one
    // that holds the full-speed hub.
    usbd_device *below = dev, *hub = dev->ud_myhub;
    while (hub && hub->ud_speed != USB_SPEED_HIGH) {
        below = hub;
        hub = hub->ud_myhub;
    }
    if (!hub)
        return nullptr;
    for (int p = 0; p < hub->ud_hub->uh_hubdesc.bNbrPorts; p++)
        if (hub->ud_hub->uh_ports[p].up_dev == below)
            return &hub->ud_hub->uh_ports[p];
    panic("usbd_new_device: cannot find HS port");
}

static usbd_device *create_device(usbd_bus *bus, int depth, usb_speed speed, usbd_port *port)
{
    auto *dev = kmem_new<usbd_device>();
    dev->ud_bus = bus;
    dev->ud_ep0.ue_edesc = &dev->ud_ep0desc;
    dev->ud_ep0desc.bLength = sizeof(dev->ud_ep0desc);
    dev->ud_ep0desc.bDescriptorType = UDESC_ENDPOINT;
    // A provisional size, good enough for the first bytes of the device descriptor;
    // settle_packet_size replaces it with what the device reports.
    dev->ud_ep0desc.wMaxPacketSize = speed == USB_SPEED_FULL || speed == USB_SPEED_HIGH ? 64 : 8;
    dev->ud_quirks = &usbd_no_quirk;
    dev->ud_depth = std::uint8_t(depth);
    dev->ud_speed = speed;
    dev->ud_powersrc = port;
    dev->ud_myhub = port->up_parent;
    dev->ud_langid = USBD_NOLANG;
    dev->ud_cookie = ++usb_cookie_no;
    // The port must know the device before the next line: if the parent is the high-speed hub
    // itself, the search looks for this very pointer and panics when it is not there.
    port->up_dev = dev;
    dev->ud_myhsport = find_high_speed_port(dev);
    return dev;
}

/* The default pipe is made for an address and a packet size: when one changes, so does the pipe. */
static usbd_status renew_default_pipe(usbd_device *dev)
{
    if (dev->ud_pipe0)
        usbd_kill_pipe(dev->ud_pipe0);
    // Cleared before the new pipe is set up, so that a failure there does not leave a pointer to
    // the dead pipe for usb_free_device to kill again.
    dev->ud_pipe0 = nullptr;
    return usbd_setup_pipe_flags(dev, nullptr, &dev->ud_ep0, USBD_DEFAULT_INTERVAL, &dev->ud_pipe0,
                                 USBD_CB_MPSAFE);
}

/*
 * A device that has just got power may need time, or another reset. USBD_IN_PROGRESS: it has let
 * all the time pass that a request has, and is to be asked again once others had the bus.
 */
static usbd_status read_first_bytes(usbd_device *dev, int port, usbd_port *up)
{
    constexpr int ATTEMPTS = 10;
    usbd_status err = USBD_IOERROR;
    for (int attempt = 0; attempt < ATTEMPTS; attempt++) {
        err = usbd_get_initial_ddesc(dev, &dev->ud_ddesc);
        if (!err)
            return err;
        // The count is kept in the port because the device structure is freed after each failure.
        // The first nine silences give USBD_IN_PROGRESS, the tenth gives USBD_TIMEOUT.
        if (err == USBD_TIMEOUT)
            return ++up->up_silences < ATTEMPTS ? USBD_IN_PROGRESS : err;
        KASSERT(up->up_parent);
        usbd_delay_ms(dev, 200);
        // Other errors are retried every 200 ms, and the port is reset again after the fourth and
        // the eighth failure.
        if (attempt == 3 || attempt == 7) {
            usb_port_status ignored;
            usbd_reset_port(up->up_parent, port, &ignored);
        }
    }
    return err;
}

static bool is_device_descriptor(const usb_device_descriptor &d)
{
    return d.bDescriptorType == UDESC_DEVICE && d.bLength >= sizeof(d);
}

/* The controller relies on the size that the device says it has. */
static usbd_status settle_packet_size(usbd_device *dev, int address)
{
    unsigned size = dev->ud_ddesc.bMaxPacketSize;
    switch (dev->ud_speed) {
    case USB_SPEED_LOW:
        if (size != 8)
            return USBD_INVAL;
        break;
    case USB_SPEED_FULL:
        if (size != 8 && size != 16 && size != 32 && size != 64)
            return USBD_INVAL;
        break;
    case USB_SPEED_HIGH:
        if (size != 64)
            printf("usbd_new_device: addr=%d bad max packet size=%d. adjusting to %d.\n", address,
                   int(size), 64);
        // A high-speed device gets 64 whatever it claims; a wrong value is only reported. At low
        // and full speed a size that is not allowed ends the enumeration.
        size = 64;
        break;
    default:
        // At the remaining speeds the field is an exponent: 9 gives 1 << 9 = 512, the largest
        // accepted.
        if (size > 9)
            return USBD_INVAL;
        size = 1u << size;
        break;
    }
    dev->ud_ep0desc.wMaxPacketSize = std::uint16_t(size);
    return USBD_NORMAL_COMPLETION;
}

/* From the default address to a device that has described itself. */
static usbd_status introduce_device(usbd_device *dev, int address, int port, usbd_port *up)
{
    if (usbd_status err = renew_default_pipe(dev))
        return err;
    if (usbd_status err = read_first_bytes(dev, port, up))
        return err;
    if (up->up_parent) {
        usb_port_status ignored;
        usbd_reset_port(up->up_parent, port, &ignored);
    }
    if (!is_device_descriptor(dev->ud_ddesc))
        return USBD_INVAL;
    if (usbd_status err = settle_packet_size(dev, address))
        return err;
    // The pipe is made anew twice from here on: now for the packet size just settled, and after
    // the address has been set for that address.
    if (usbd_status err = renew_default_pipe(dev))
        return err;
    if (usbd_set_address(dev, address))
        return USBD_SET_ADDR_FAILED;
    usbd_delay_ms(dev, USB_SET_ADDRESS_SETTLE);
    // Set only once the device has accepted the address. leave_bus clears a table entry only for a
    // nonzero ud_addr, so an earlier failure touches no entry.
    dev->ud_addr = std::uint8_t(address);
    {
        const mutex_guard guard(*lock_of(dev->ud_bus));
        dev->ud_bus->ub_devices[address] = dev;
    }
    if (usbd_status err = renew_default_pipe(dev))
        return err;
    return usbd_reload_device_desc(dev);
}

usbd_status usbd_reload_device_desc(usbd_device *dev)
{
    usb_device_descriptor desc;
    // Read into a local copy, so that a failed or malformed answer leaves the old descriptor and
    // its quirks in place.
    if (usbd_status err = usbd_get_device_desc(dev, &desc))
        return err;
    if (!is_device_descriptor(desc))
        return USBD_INVAL;
    dev->ud_ddesc = desc;
    dev->ud_quirks = usbd_find_quirk(&dev->ud_ddesc);
    return USBD_NORMAL_COMPLETION;
}

usbd_status usbd_restart_device(usbd_device *dev)
{
    const usbd_port *up = dev->ud_powersrc;
    // The connection is checked before and after the reset, since both calls fill in the port
    // status. A change in either means that the old state must not be put on whatever is there
    // now.
    for (const auto ask : {usbd_get_port_status, usbd_reset_port}) {
        usb_port_status status;
        if (usbd_status err = ask(up->up_parent, up->up_portno, &status))
            return err;
        if (status.wPortChange & UPS_C_CONNECT_STATUS)
            return USBD_IOERROR; /* another device may be there now, or none */
    }

    // A copy with address 0 and a pipe of its own carries the one request that gives the address
    // back. Its pipe pointer is cleared first, or renew_default_pipe would kill the pipe of the
    // real device, which is used again afterwards. The copy lives on the stack, so its pipe has to
    // be killed before the function returns.
    usbd_device nameless = *dev; /* the reset took its address away */
    nameless.ud_addr = 0;
    nameless.ud_pipe0 = nullptr;
    if (usbd_status err = renew_default_pipe(&nameless))
        return err;
    const usbd_status err = usbd_set_address(&nameless, dev->ud_addr);
    usbd_kill_pipe(nameless.ud_pipe0);
    if (err)
        return err;
    usbd_delay_ms(dev, USB_SET_ADDRESS_SETTLE);
    return usbd_set_config(dev, dev->ud_config);
}

/* From now on nobody finds the device by its address or port. */
static void leave_bus(usbd_device *dev, usbd_port *up)
{
    // Both pointers are cleared under the bus lock and before the device is freed.
    mutex_guard guard(*lock_of(dev->ud_bus));
    if (dev->ud_addr)
        dev->ud_bus->ub_devices[dev->ud_addr] = nullptr;
    up->up_dev = nullptr;
}

static void usb_free_device(usbd_device *dev)
{
    if (dev->ud_pipe0)
        usbd_kill_pipe(dev->ud_pipe0);
    usbd_free_config(dev);
    if (dev->ud_subdevs)
        kmem_free_array(dev->ud_subdevs, dev->ud_subdevlen);
    usbd_free_device_strings(dev);
    kmem_delete(dev);
}

usbd_status usbd_new_device(device *parent, usbd_bus *bus, int depth, usb_speed speed, int port,
                            usbd_port *up)
{
    KASSERT(usb_in_event_thread(parent));
    // A controller driver may bring its own enumeration, which then replaces all that follows.
    if (bus->ub_methods->ubm_newdev)
        return bus->ub_methods->ubm_newdev(parent, bus, depth, speed, port, up);

    const int address = find_address(bus);
    if (address == 0) {
        printf("%s: No free USB addresses, new device ignored.\n", device_xname(bus->ub_usbctl));
        return USBD_NO_ADDR;
    }
    usbd_device *dev = create_device(bus, depth, speed, up);
    usbd_status err = introduce_device(dev, address, port, up);
    if (err) {
        leave_bus(dev, up);
        usb_free_device(dev);
        return err;
    }

    dev->ud_power = USB_MIN_POWER;
    dev->ud_selfpowered = false;
    usbd_get_device_strings(dev);
    usbd_add_dev_event(USBEV_DEVICE_ATTACH, dev);

    if (port == 0) {
        // The root hub has to be the first device on its bus: find_address starts at 1, so it gets
        // that address only while the table is empty.
        KASSERT_TEXT(address == USB_ROOTHUB_ADDRESS, "addr == 1");
        return usbd_attach_roothub(parent, dev);
    }
    err = usbd_probe_and_attach(parent, dev, port, address);
    if (err) {
        leave_bus(dev, up);
        usb_free_device(dev);
    }
    return err;
}

int usb_disconnect_port(usbd_port *up, device *hub, int flags)
{
    usbd_device *dev = up->up_dev;
    if (!dev)
        return 0;

    usbd_suspend_pipe(dev->ud_pipe0);
    /* A driver that detaches clears its entries, and with the last one the whole list. */
    for (unsigned i = 0; i < dev->ud_subdevlen; i++) {
        if (!dev->ud_subdevs[i])
            continue;
        char name[USB_MAX_DEVNAMELEN];
        // The name is copied because it is printed after the driver, and with it the device it
        // belonged to, has detached.
        strlcpy(name, device_xname(dev->ud_subdevs[i]), sizeof(name));
        // If one driver refuses, the default pipe runs again and the device stays on its port, but
        // drivers that detached before it are not brought back.
        if (int error = config_detach(dev->ud_subdevs[i], flags)) {
            usbd_resume_pipe(dev->ud_pipe0);
            return error;
        }
        printf("%s: at %s", name, device_xname(hub));
        if (up->up_portno != 0)
            printf(" port %d", up->up_portno);
        printf(" (addr %d) disconnected\n", dev->ud_addr);
    }
    KASSERT(dev->ud_nifaces_claimed == 0);

    leave_bus(dev, up);
    usbd_add_dev_event(USBEV_DEVICE_DETACH, dev);
    usb_free_device(dev);
    return 0;
}
