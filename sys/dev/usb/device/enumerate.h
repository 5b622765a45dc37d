/*
 * Devices come and go: a new one gets an address, describes itself and is offered to drivers, and
 * is taken apart again when its port has lost it. All of it is done by the bus's event thread, or
 * by whoever holds the bus's explore lock.
 */
#pragma once

#include "dev/usb/device/device.h"

extern "C" {
usbd_status usbd_new_device(device *parent, usbd_bus *, int depth, usb_speed, int port,
                            usbd_port *);
usbd_status usbd_reset_port(usbd_device *hub, int port, usb_port_status *);
usbd_status usbd_reload_device_desc(usbd_device *); /* new firmware may make it another one */
/* For one that hears nothing any more: resets its port. Its drivers stay, its toggles do not. */
usbd_status usbd_restart_device(usbd_device *);

/* Its drivers detach first. 0, or the error of one that does not, and the device stays. */
int usb_disconnect_port(usbd_port *, device *hub, int flags);

/* Offers the device, then its interfaces, to drivers. */
usbd_status usbd_probe_and_attach(device *parent, usbd_device *, int port, int address);
usbd_status usbd_attach_roothub(device *parent, usbd_device *);
/* To those that have come since; the locators say what is meant, null: everything. */
usbd_status usbd_reattach_device(device *parent, usbd_device *, int port, const int *locators);

/* A driver is gone: its interfaces are free. */
void usbd_forget_driver(usbd_device *, device *driver);
}
