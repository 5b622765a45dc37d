/*
 * The configuration of a device: one of those that it describes, with a record for each interface
 * in its current setting, and for each endpoint of that. Set by the bus's event thread, while no
 * driver uses the device.
 */
#pragma once

#include "dev/usb/status.h"

struct usbd_device;

inline constexpr int USB_UNCONFIG_INDEX = -1;

extern "C" {
/* By index or value; `messages`: say why it is refused. */
usbd_status usbd_set_config_index(usbd_device *, int index, bool messages);
usbd_status usbd_set_config_no(usbd_device *, int value, bool messages);
void usbd_free_config(usbd_device *); /* only the records: the device is gone */

/* Of a locked interface. */
usbd_status usbd_fill_iface_data(usbd_device *, int index, int altindex);
void usbd_free_iface_data(usbd_device *, int index);
void usbd_iface_fini(usbd_device *, int index);
}
