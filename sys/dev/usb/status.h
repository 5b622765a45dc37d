/* How USB operations end. */
#pragma once

enum usbd_status : int {
    USBD_NORMAL_COMPLETION = 0,
    USBD_IN_PROGRESS = 1,
    USBD_PENDING_REQUESTS = 2,
    USBD_NOT_STARTED = 3,
    USBD_INVAL = 4,
    USBD_NOMEM = 5,
    USBD_CANCELLED = 6,
    USBD_BAD_ADDRESS = 7,
    USBD_IN_USE = 8,
    USBD_NO_ADDR = 9,
    USBD_SET_ADDR_FAILED = 10,
    USBD_NO_POWER = 11,
    USBD_TOO_DEEP = 12,
    USBD_IOERROR = 13,
    USBD_NOT_CONFIGURED = 14,
    USBD_TIMEOUT = 15,
    USBD_SHORT_XFER = 16,
    USBD_STALLED = 17,
    USBD_INTERRUPTED = 18,
};

/* The text of an unknown number lasts until the next call. */
extern "C" const char *usbd_errstr(usbd_status);
