/*
 * The root hub that a host controller does not have: this answers what every hub answers, and
 * hands each request on to the controller's `ubm_rhctrl`, which knows about ports.
 */
#pragma once

#include "dev/usb/transfer/pipe.h"

extern const usbd_pipe_methods roothub_ctrl_methods; /* of its default pipe */

extern "C" {
/* String descriptors, cut to the buffer. Return the bytes written. */
int usb_makestrdesc(void *, int size, const char *text);
int usb_makelangtbl(void *, int size);
}

/* How hosts and hubs name a request: its type and its code in one number. */
constexpr unsigned usb_request_code(const usb_device_request &request)
{
    return unsigned{request.bmRequestType} << 8 | request.bRequest;
}
