/*
 * USB devices with their interfaces and endpoints, and the ports that they are plugged into.
 *
 * A device exists from its first reset until its port loses it and its drivers have detached.
 * What hangs below `ud_config` changes with the configuration, which only the bus's event thread
 * sets.
 */
#pragma once

#include "dev/usb/bus/bus.h"

struct usbd_hub;
struct usbd_port;
struct usbd_quirks;
struct uhub_softc;

inline constexpr std::size_t USB_MAX_ENCODED_STRING_LEN = 384; /* 126 characters as UTF-8 */

struct usbd_endpoint {
    usb_endpoint_descriptor *ue_edesc;
    int ue_refcnt; /* pipes on it */
    int ue_toggle; /* while there is none */
};

struct usbd_interface {
    usbd_device *ui_dev;
    usb_interface_descriptor *ui_idesc; /* of the current setting */
    int ui_index;
    int ui_altindex;
    usbd_endpoint *ui_endpoints;
    std::int64_t ui_busy; /* open pipes; -1: locked, to be reconfigured */
};

struct usbd_device {
    usbd_bus *ud_bus;
    usbd_pipe *ud_pipe0;
    std::uint8_t ud_addr;
    std::uint8_t ud_config; /* 0: none */
    std::uint8_t ud_depth;  /* of hubs above it */
    usb_speed ud_speed;
    bool ud_selfpowered;
    std::uint16_t ud_power;  /* what it takes, in mA */
    std::uint16_t ud_langid; /* of its strings; USBD_NOLANG: not asked yet */
    std::uint32_t ud_cookie; /* names it in events */
    usbd_port *ud_powersrc;
    usbd_device *ud_myhub;  /* null: it is the root hub */
    usbd_port *ud_myhsport; /* of the nearest high-speed hub above a slower device, or null */
    usbd_endpoint ud_ep0;
    usb_endpoint_descriptor ud_ep0desc;
    usbd_interface *ud_ifaces;
    usb_device_descriptor ud_ddesc;
    usb_config_descriptor *ud_cdesc; /* with all that follows it */
    usb_bos_descriptor *ud_bdesc;
    const usbd_quirks *ud_quirks; /* never null */
    usbd_hub *ud_hub;             /* if it is one */
    unsigned ud_subdevlen;
    device **ud_subdevs; /* the drivers, by interface; or a single one */
    int ud_nifaces_claimed;
    char *ud_serial; /* these may be null */
    char *ud_vendor;
    char *ud_product;
};
inline constexpr std::uint16_t USBD_NOLANG = 0xffff;

struct usbd_tt { /* a transaction translator, for slow devices behind a fast hub */
    usbd_hub *utt_hub;
};

struct usbd_port {
    usb_port_status up_status;
    std::uint16_t up_power; /* what a device may take, in mA */
    std::uint8_t up_portno;
    std::uint8_t up_restartcnt;
    std::uint8_t up_silences; /* requests that the device has not answered since it came */
    bool up_reattach;
    usbd_device *up_dev;
    usbd_device *up_parent; /* the hub; null: the port that the root hub stands in */
    usbd_tt *up_tt;
};
inline constexpr std::uint16_t USB_MIN_POWER = 100;
inline constexpr std::uint16_t USB_MAX_POWER = 500;

struct usbd_hub {
    usbd_status (*uh_explore)(usbd_device *hub);
    uhub_softc *uh_hubsoftc;
    usb_hub_descriptor uh_hubdesc;
    usbd_port uh_ports[];
};

inline usbd_pipe *usbd_get_pipe0(usbd_device *dev)
{
    return dev->ud_pipe0;
}
inline usb_device_descriptor *usbd_get_device_descriptor(usbd_device *dev)
{
    return &dev->ud_ddesc;
}
inline usb_config_descriptor *usbd_get_config_descriptor(usbd_device *dev)
{
    return dev->ud_cdesc;
}
inline usb_interface_descriptor *usbd_get_interface_descriptor(usbd_interface *iface)
{
    return iface->ui_idesc;
}
inline int usbd_get_interface_altindex(usbd_interface *iface)
{
    return iface->ui_altindex;
}
inline void usbd_interface2device_handle(usbd_interface *iface, usbd_device **dev)
{
    *dev = iface->ui_dev;
}

extern "C" {
/* Null: there is no such endpoint. By index, and by address. */
usb_endpoint_descriptor *usbd_interface2endpoint_descriptor(usbd_interface *, unsigned index);
usb_endpoint_descriptor *usbd_get_endpoint_descriptor(usbd_interface *, std::uint8_t address);
usbd_status usbd_endpoint_count(usbd_interface *, std::uint8_t *);
usbd_status usbd_interface_count(usbd_device *, std::uint8_t *);
usbd_status usbd_device2interface_handle(usbd_device *, unsigned index, usbd_interface **);
}
