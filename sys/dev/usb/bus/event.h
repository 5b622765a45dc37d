/*
 * Events for programs: buses, devices and drivers that come and go. They wait in a queue until
 * somebody reads the device "usb"; of very many the oldest are lost.
 */
#pragma once

#include "abi/usb.h"

struct device;
struct knote;
struct lwp;
struct usbd_device;

extern "C" {
void usb_event_init();

void usb_add_event(int type, const usb_event &);
void usbd_add_bus_event(int type, device *bus);
void usbd_add_dev_event(int type, usbd_device *);
void usbd_add_drv_event(int type, usbd_device *, device *driver);

/* For those who read. EWOULDBLOCK; or what ended the sleep. */
int usb_wait_event(usb_event *, bool nonblocking);
int usb_poll_events(int events, lwp *);
int usb_watch_events(knote *);
void usb_set_async(pid_t); /* gets SIGIO for each; 0: nobody */
}
