/*
 * Finding one's way in a configuration descriptor. It comes from the device: every length in it
 * is checked before it is followed, and what is malformed ends the walk.
 */
#pragma once

#include "dev/usb/wire.h"

struct usbd_device;

struct usbd_desc_iter {
    const std::uint8_t *cur;
    const std::uint8_t *end;
};

extern "C" {
void usb_desc_iter_init(usbd_device *, usbd_desc_iter *);
const usb_descriptor *usb_desc_iter_peek(usbd_desc_iter *);
const usb_descriptor *usb_desc_iter_next(usbd_desc_iter *);
const usb_interface_descriptor *usb_desc_iter_next_interface(usbd_desc_iter *);
const usb_descriptor *usb_desc_iter_next_non_interface(usbd_desc_iter *); /* null: it is one */

/* A subtype of USBDESC_ANY is any. The second looks only behind one interface descriptor. */
inline constexpr int USBDESC_ANY = -1;
const usb_descriptor *usb_find_desc(usbd_device *, int type, int subtype);
const usb_descriptor *usb_find_desc_if(usbd_device *, int type, int subtype,
                                       const usb_interface_descriptor *);

/* Interfaces and their settings are counted as they come, whatever numbers they have. */
usb_interface_descriptor *usbd_find_idesc(usb_config_descriptor *, int interface, int altindex);
usb_endpoint_descriptor *usbd_find_edesc(usb_config_descriptor *, int interface, int altindex,
                                         int endpoint);
int usbd_get_no_alts(usb_config_descriptor *, int interface_number);
}
