/* The device "usb": events, and requests to the devices of a bus. */
#pragma once

struct cdevsw;

extern const cdevsw usb_cdevsw;

extern "C" void usb_bus_attached(); /* without a bus, nobody can open it */
