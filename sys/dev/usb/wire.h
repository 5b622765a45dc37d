/*
 * What goes over a USB wire: setup packets, descriptors, and the status of hubs and their ports.
 * Numbers are little-endian, and every record may stand at any address.
 */
#pragma once

#include "lib/libkern/byteorder.h"
#include <cstddef>

/* The setup packet of a control transfer. The members stand in wire order and must add up to 8
   bytes, so none can be added or moved. wLength is 0 for a request without data. */
struct usb_device_request {
    std::uint8_t bmRequestType;
    std::uint8_t bRequest;
    le16 wValue;
    le16 wIndex;
    le16 wLength;
};
static_assert(sizeof(usb_device_request) == 8);

/* Each value is a sum: 0x80 for data towards the host, 0x20 for a class or 0x40 for a vendor
   request, and the recipient in the low bits. UT_READ_CLASS_OTHER is 0x80 + 0x20 + 3 = 0xa3. */
enum : std::uint8_t { /* bmRequestType: direction, type, recipient */
                      UT_WRITE_DEVICE = 0x00,
                      UT_WRITE_INTERFACE = 0x01,
                      UT_WRITE_ENDPOINT = 0x02,
                      UT_WRITE_CLASS_DEVICE = 0x20,
                      UT_WRITE_CLASS_INTERFACE = 0x21,
                      UT_WRITE_CLASS_OTHER = 0x23,
                      UT_READ = 0x80,
                      UT_READ_DEVICE = 0x80,
                      UT_READ_INTERFACE = 0x81,
                      UT_READ_CLASS_DEVICE = 0xa0,
                      UT_READ_CLASS_INTERFACE = 0xa1,
                      UT_READ_CLASS_OTHER = 0xa3,
                      UT_READ_VENDOR_DEVICE = 0xc0,
};

/* A number has its meaning only together with bmRequestType: 1 is UR_CLEAR_FEATURE in a standard
   request but UR_GET_REPORT in a class request, and 3, 9, 10 and 11 are shared likewise. */
enum : std::uint8_t { /* bRequest */
                      UR_GET_STATUS = 0,
                      UR_CLEAR_FEATURE = 1,
                      UR_SET_FEATURE = 3,
                      UR_SET_ADDRESS = 5,
                      UR_GET_DESCRIPTOR = 6,
                      UR_GET_CONFIG = 8,
                      UR_SET_CONFIG = 9,
                      UR_GET_INTERFACE = 10,
                      UR_SET_INTERFACE = 11,
                      UR_SET_HUB_DEPTH = 12,
                      /* human interface devices */
                      UR_GET_REPORT = 1,
                      UR_GET_PROTOCOL = 3,
                      UR_SET_REPORT = 9,
                      UR_SET_IDLE = 10,
                      UR_SET_PROTOCOL = 11,
};

enum : std::uint8_t { /* bDescriptorType */
                      UDESC_DEVICE = 1,
                      UDESC_CONFIG = 2,
                      UDESC_STRING = 3,
                      UDESC_INTERFACE = 4,
                      UDESC_ENDPOINT = 5,
                      UDESC_BOS = 15,
                      UDESC_HID = 0x21,
                      UDESC_REPORT = 0x22,
                      UDESC_HUB = 0x29,
                      UDESC_SS_HUB = 0x2a,
};

/* The common start by which a block of descriptors is walked: bLength leads to the next one. It
   comes from the device, so a walker must check it against the bytes left and refuse 0, which
   would keep it in place. The third byte counts only if bLength is at least 3. */
struct usb_descriptor {
    std::uint8_t bLength;
    std::uint8_t bDescriptorType;
    std::uint8_t bDescriptorSubtype; /* not all have one */
};

struct usb_device_descriptor {
    std::uint8_t bLength;
    std::uint8_t bDescriptorType;
    le16 bcdUSB;
    std::uint8_t bDeviceClass;
    std::uint8_t bDeviceSubClass;
    std::uint8_t bDeviceProtocol;
    std::uint8_t bMaxPacketSize; /* of endpoint 0 */
    le16 idVendor;
    le16 idProduct;
    le16 bcdDevice;
    std::uint8_t iManufacturer;
    std::uint8_t iProduct;
    std::uint8_t iSerialNumber;
    std::uint8_t bNumConfigurations;
};
static_assert(sizeof(usb_device_descriptor) == 18);

struct usb_config_descriptor {
    std::uint8_t bLength;
    std::uint8_t bDescriptorType;
    le16 wTotalLength; /* with all that follow it */
    std::uint8_t bNumInterface;
    std::uint8_t bConfigurationValue;
    std::uint8_t iConfiguration;
    std::uint8_t bmAttributes;
    std::uint8_t bMaxPower; /* in 2 mA */
};
/* The odd size also shows that le16 asks for no alignment; with an alignment of two, padding would
   make this 10. */
static_assert(sizeof(usb_config_descriptor) == 9);
inline constexpr std::uint8_t UC_SELF_POWERED = 0x40;

struct usb_interface_descriptor {
    std::uint8_t bLength;
    std::uint8_t bDescriptorType;
    std::uint8_t bInterfaceNumber;
    std::uint8_t bAlternateSetting;
    std::uint8_t bNumEndpoints;
    std::uint8_t bInterfaceClass;
    std::uint8_t bInterfaceSubClass;
    std::uint8_t bInterfaceProtocol;
    std::uint8_t iInterface;
};
static_assert(sizeof(usb_interface_descriptor) == 9);

struct usb_endpoint_descriptor {
    std::uint8_t bLength;
    std::uint8_t bDescriptorType;
    std::uint8_t bEndpointAddress;
    std::uint8_t bmAttributes;
    le16 wMaxPacketSize;
    std::uint8_t bInterval;
};
static_assert(sizeof(usb_endpoint_descriptor) == 7);

/* Masks and values together. 0x81 in bEndpointAddress is endpoint 1 towards the host. Apply
   UE_XFERTYPE to bmAttributes before comparing it with the four types; UE_CONTROL is 0 and can't
   be tested as a bit. */
enum : std::uint8_t {
    UE_ADDR = 0x0f,
    UE_DIR_IN = 0x80, /* towards the host */

    UE_XFERTYPE = 0x03,
    UE_CONTROL = 0,
    UE_ISOCHRONOUS = 1,
    UE_BULK = 2,
    UE_INTERRUPT = 3,
};

/* The packet size proper; above it stand the packets a microframe. */
constexpr unsigned UE_GET_TRANS(unsigned wMaxPacketSize) /* packets of a microframe */
{
    /* Bits 11 and 12 count the additional packets, hence the 1 added: 0x1400 >> 11 is 2, which
       makes three packets. With both bits clear the result is 1. */
    return (wMaxPacketSize >> 11 & 0x3) + 1;
}
constexpr unsigned UE_GET_SIZE(unsigned wMaxPacketSize)
{
    /* Without the mask the packet count would inflate the size: 0x1400 is 5120 as a number, but
       1024 after it. */
    return wMaxPacketSize & 0x7ff;
}

struct usb_bos_descriptor {
    std::uint8_t bLength;
    std::uint8_t bDescriptorType;
    le16 wTotalLength;
    std::uint8_t bNumDeviceCaps;
};
static_assert(sizeof(usb_bos_descriptor) == 5);

/* Its length byte bounds it, and the requests that fetch it, so it always fits. */
struct usb_string_descriptor {
    std::uint8_t bLength;
    std::uint8_t bDescriptorType;
    /* Not terminated; the length follows from bLength, which includes the two bytes before the
       text: 10 means (10 - 2) / 2 = 4 units. A full array makes 254, the largest even number that
       fits bLength. */
    le16 bString[126];
};
static_assert(sizeof(usb_string_descriptor) == 254);

struct usb_hid_descriptor {
    std::uint8_t bLength;
    std::uint8_t bDescriptorType;
    le16 bcdHID;
    std::uint8_t bCountryCode;
    std::uint8_t bNumDescriptors;
    std::uint8_t bReportType;
    le16 wReportLength;
};
static_assert(sizeof(usb_hid_descriptor) == 9);

enum : std::uint8_t { /* classes */
                      UDCLASS_HUB = 9,
                      UICLASS_MASS = 8,
};

struct usb_hub_descriptor {
    std::uint8_t bDescLength;
    std::uint8_t bDescriptorType;
    std::uint8_t bNbrPorts;
    le16 wHubCharacteristics;
    std::uint8_t bPwrOn2PwrGood; /* in 2 ms */
    std::uint8_t bHubContrCurrent;
    std::uint8_t DeviceRemovable[33]; /* a bit a port; set: it is not */

    /* Ports count from 1, so bit 0 belongs to none. Port 10 is bit 2 of byte 1; port 255, the
       highest that bNbrPorts can give, is in byte 31 and so within the array. */
    bool is_fixed(unsigned port) const { return DeviceRemovable[port / 8] >> port % 8 & 1; }
};
static_assert(sizeof(usb_hub_descriptor) == 40);
/* Seven bytes come before the bitmap, one bitmap byte reaches port 7, and a byte of power mask
   follows. From 8 ports on, the bitmap needs another byte and the descriptor is longer than this. */
inline constexpr std::size_t USB_HUB_DESCRIPTOR_SIZE = 9; /* with up to 7 ports */

/* A SuperSpeed hub says the same in another order. */
struct usb_hub_ss_descriptor {
    std::uint8_t bLength;
    std::uint8_t bDescriptorType;
    std::uint8_t bNbrPorts;
    le16 wHubCharacteristics;
    std::uint8_t bPwrOn2PwrGood;
    std::uint8_t bHubContrCurrent;
    std::uint8_t bHubHdrDecLat;
    le16 wHubDelay;
    std::uint8_t DeviceRemovable[2];
};
static_assert(sizeof(usb_hub_ss_descriptor) == 12);

struct usb_status {
    le16 wStatus;
};

struct usb_hub_status {
    le16 wHubStatus;
    le16 wHubChange;
};
/* These bits serve for both wHubStatus and wHubChange. The position of a change bit is the feature
   that clears it: 0x2 is bit 1, UHF_C_HUB_OVER_CURRENT. */
enum : std::uint16_t {
    UHS_LOCAL_POWER = 0x1,
    UHS_OVER_CURRENT = 0x2,
};

struct usb_port_status {
    le16 wPortStatus;
    le16 wPortChange;
};
struct usb_port_status_ext {
    le16 wPortStatus;
    le16 wPortChange;
    le32 dwExtPortStatus;
};

enum : std::uint16_t {
    UPS_CURRENT_CONNECT_STATUS = 0x0001,
    UPS_PORT_ENABLED = 0x0002,
    UPS_SUSPEND = 0x0004,
    UPS_OVERCURRENT_INDICATOR = 0x0008,
    UPS_RESET = 0x0010,
    UPS_PORT_POWER = 0x0100,
    UPS_LOW_SPEED = 0x0200,
    /* Has the value of UPS_LOW_SPEED, so the kind of hub must be known first: 0x0203 is a powered
       port with an enabled device on a SuperSpeed hub, but an enabled low-speed device on another. */
    UPS_PORT_POWER_SS = 0x0200, /* of SuperSpeed hubs */
    UPS_HIGH_SPEED = 0x0400,

    UPS_C_CONNECT_STATUS = 0x0001,
    UPS_C_PORT_ENABLED = 0x0002,
    UPS_C_OVERCURRENT_INDICATOR = 0x0008,
    UPS_C_PORT_RESET = 0x0010,
    UPS_C_BH_PORT_RESET = 0x0020,
    UPS_C_PORT_LINK_STATE = 0x0040,
    UPS_C_PORT_CONFIG_ERROR = 0x0080,
};

/* Numbers for wValue, not masks. Change bit n is cleared by feature 16 + n as far as
   UPS_C_PORT_RESET, bit 4 and feature 20. Later ones break the pattern: bit 5 goes with 29, bit 6
   with 25, bit 7 with 26. */
enum : std::uint16_t { /* features */
                       UF_ENDPOINT_HALT = 0,

                       UHF_C_HUB_LOCAL_POWER = 0,
                       UHF_C_HUB_OVER_CURRENT = 1,

                       UHF_PORT_ENABLE = 1,
                       UHF_PORT_SUSPEND = 2,
                       UHF_PORT_RESET = 4,
                       UHF_PORT_POWER = 8,
                       UHF_C_PORT_CONNECTION = 16,
                       UHF_C_PORT_ENABLE = 17,
                       UHF_C_PORT_SUSPEND = 18,
                       UHF_C_PORT_OVER_CURRENT = 19,
                       UHF_C_PORT_RESET = 20,
                       UHF_PORT_TEST = 21,
                       UHF_PORT_INDICATOR = 22,
                       UHF_PORT_U1_TIMEOUT = 23,
                       UHF_PORT_U2_TIMEOUT = 24,
                       UHF_C_PORT_LINK_STATE = 25,
                       UHF_C_PORT_CONFIG_ERROR = 26,
                       UHF_C_BH_PORT_RESET = 29,
};

enum usb_speed : std::uint8_t {
    USB_SPEED_LOW = 1,
    USB_SPEED_FULL = 2,
    USB_SPEED_HIGH = 3,
    USB_SPEED_SUPER = 4,
    USB_SPEED_SUPER_PLUS = 5,
};

constexpr bool is_super_speed(usb_speed speed)
{
    /* Relies on the values of usb_speed rising with the speed; a new one must keep that order. */
    return speed >= USB_SPEED_SUPER;
}
