/*
 * The device "usb". Its minor number 255 tells of devices and drivers that come and go, one event
 * a read; the others are buses, to which requests can be sent.
 */
#pragma once

#include "abi/types.h"

inline constexpr int USB_MAX_STRING = 384; /* UTF-8 */
inline constexpr int USB_MAX_DEVNAMES = 4;
inline constexpr int USB_MAX_DEVNAMELEN = 16;
inline constexpr int USB_INFO_PORTS = 16;

enum : std::uint8_t { /* a port without a device, in `udi_ports` */
                      USB_PORT_ENABLED = 0xff,
                      USB_PORT_SUSPENDED = 0xfe,
                      USB_PORT_POWERED = 0xfd,
                      USB_PORT_DISABLED = 0xfc,
};

struct usb_device_info {
    std::uint8_t udi_bus;
    std::uint8_t udi_addr; /* the device that is asked about */
    std::uint8_t udi_padding1[2];
    std::uint32_t udi_cookie;
    char udi_product[USB_MAX_STRING];
    char udi_vendor[USB_MAX_STRING];
    char udi_release[8];
    char udi_serial[USB_MAX_STRING];
    std::uint16_t udi_productNo;
    std::uint16_t udi_vendorNo;
    std::uint16_t udi_releaseNo;
    std::uint8_t udi_class;
    std::uint8_t udi_subclass;
    std::uint8_t udi_protocol;
    std::uint8_t udi_config;
    std::uint8_t udi_speed; /* 1 low, 2 full, 3 high, 4 and 5 SuperSpeed */
    std::uint8_t udi_padding2;
    std::int32_t udi_power;  /* mA; 0: it has its own */
    std::int32_t udi_nports; /* of a hub */
    char udi_devnames[USB_MAX_DEVNAMES][USB_MAX_DEVNAMELEN];
    std::uint8_t udi_ports[USB_INFO_PORTS]; /* addresses of the devices */
};
static_assert(sizeof(usb_device_info) == 1268);

enum : std::int32_t {
    USBEV_BUS_ATTACH = 1,
    USBEV_BUS_DETACH = 2,
    USBEV_DEVICE_ATTACH = 3,
    USBEV_DEVICE_DETACH = 4,
    USBEV_DRIVER_ATTACH = 5,
    USBEV_DRIVER_DETACH = 6,
};

struct usb_event {
    std::int32_t ue_type;
    std::int32_t ue_padding;
    timespec ue_time;
    union {
        usb_device_info ue_device;
        std::int32_t ue_bus;
        struct {
            std::uint32_t ue_cookie;
            char ue_devname[USB_MAX_DEVNAMELEN];
        } ue_driver;
    };
};
static_assert(sizeof(usb_event) == 1296);

struct usb_ctl_request {
    std::int32_t ucr_addr;
    std::uint8_t ucr_request[8]; /* a setup packet */
    std::uint32_t ucr_data;      /* the data's address */
    std::int32_t ucr_flags;
    std::int32_t ucr_actlen;
};
static_assert(sizeof(usb_ctl_request) == 24);

struct usb_device_stats {
    std::uint32_t uds_requests[4]; /* control, isochronous, bulk, interrupt */
};

enum : std::uint32_t {
    USBIOC_REQUEST = 0xc0185501,
    USBIOC_DEVICEINFO = 0xc4f45504,
    USBIOC_DEVICEINFO_OLD = 0xc1745504,
    USBIOC_DEVICESTATS = 0x40105505,
};
