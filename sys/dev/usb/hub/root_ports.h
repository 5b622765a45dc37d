/*
 * The ports of a root hub: what every host controller does with them stands here, and its driver
 * brings what its registers are like.
 */
#pragma once

#include "dev/usb/transfer/pipe.h"

inline constexpr int ROOTHUB_FAILED = -1; /* instead of the length of an answer */

struct usb_root_ports {
    const char *name; /* of the hub, as a device */
    /* 0, or ROOTHUB_FAILED. They may sleep. */
    int (*clear_feature)(usbd_bus *, unsigned port, unsigned feature);
    int (*set_feature)(usbd_bus *, unsigned port, unsigned feature);
    usb_port_status (*status)(usbd_bus *, unsigned port);
    void (*describe)(usbd_bus *, usb_hub_descriptor &);
};

extern "C" {
/* The pipes of a root hub: the bus's lock is free. */
usbd_status usb_roothub_open(usbd_pipe *);

/* What a controller's `ubm_rhctrl` does with a request, but for those that are its own. */
int usb_roothub_request(usbd_bus *, const usb_root_ports *, unsigned ports,
                        const usb_device_request *, void *data, int length);

/* Tell the hub's driver, if it waits, which of the ports have changed. */
void usb_roothub_changed(usbd_bus *, unsigned ports, bool (*has_changed)(usbd_bus *, unsigned port))
    REQUIRES(usb_lock);
}
