/* Who a device is: its strings, the line that describes it, and the record for programs. */
#pragma once

#include "abi/usb.h"
#include <cstddef>

struct usb_device_descriptor;
struct usbd_device;

extern "C" {
void usbd_get_device_strings(usbd_device *); /* asks the device */
void usbd_free_device_strings(usbd_device *);

/* Names, or numbers where there are none. `ask`: read the strings again. */
void usbd_devinfo_vp(usbd_device *, char *vendor, std::size_t vendor_size, char *product,
                     std::size_t product_size, bool ask, bool unicode);
void usb_findvendor(char *, std::size_t, unsigned vendor);
void usb_findproduct(char *, std::size_t, unsigned vendor, unsigned product);

char *usbd_devinfo_alloc(usbd_device *, bool show_class);
void usbd_devinfo_free(char *);
int usbd_printBCD(char *, std::size_t, unsigned bcd);

void usbd_fill_deviceinfo(usbd_device *, usb_device_info *, bool ask);

/* What autoconfiguration prints of a device, and of an interface. */
int usbd_print(void *aux, const char *parent);
int usbd_ifprint(void *aux, const char *parent);
}
