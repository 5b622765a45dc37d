/* The drivers of the USB bus, hubs and mass storage, for the configuration tables. */
#pragma once

#include "dev/usb/device/device.h"

struct cfattach;
struct cfdriver;

/* The bus driver's state, which the device "usb" looks at as well. */
struct usb_softc {
    usbd_bus *sc_bus;
    usbd_port sc_port;     /* in which the root hub stands */
    lwp *sc_event_thread;  /* explores */
    lwp *sc_attach_thread; /* while it attaches the root hub */
    bool sc_dying;
    bool sc_pmf_registered;
};

extern cfdriver usb_cd;
extern cfattach usb_ca, uhub_ca, uroothub_ca, umass_ca;
