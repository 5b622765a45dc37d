/* What devices do differently from what they say, by vendor, product and release. */
#pragma once

#include "dev/usb/status.h"
#include "dev/usb/wire.h"

struct usbd_device;

enum : std::uint32_t {                       /* the other bits are for drivers */
                       USBQ_STRING_BE = 0x2, /* strings are big-endian */
                       USBQ_NO_STRINGS = 0x8,
                       USBQ_FAKE_DESC = 0x40000,      /* it cannot describe itself: `desc` does */
                       USBQ_OUT_TIMEOUT_OK = 0x80000, /* it takes data without saying so */
};

struct usbd_quirks {
    std::uint32_t uq_flags;
    const std::uint8_t *const *uq_desc; /* descriptors; null ends them. Or null */
};

extern const usbd_quirks usbd_no_quirk;

extern "C" {
const usbd_quirks *usbd_find_quirk(const usb_device_descriptor *);
const usbd_quirks *usbd_get_quirks(usbd_device *);
/* Answers a request for a descriptor, with those that belong to it, from the quirk's list. */
usbd_status usbd_get_desc_fake(usbd_device *, int type, int index, int length, void *buffer);
}

/*
 * In a table whose rows begin with the numbers of vendor and product, the first row that fits a
 * device. A product of 0xffff stands for all.
 */
inline constexpr std::uint16_t USB_PRODUCT_ANY = 0xffff;
extern "C" const void *usb_match_device(const void *table, std::size_t rows, std::size_t row_size,
                                        std::uint16_t vendor, std::uint16_t product);
