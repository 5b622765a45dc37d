/*
 * Turns a status into text for messages: a name from the table or, for a value outside it, its
 * number.
 */
#include "dev/usb/status.h"
#include "kern/base/printf.h"
#include <array>

static constexpr const char *texts[] = {
    "NORMAL_COMPLETION", "IN_PROGRESS",     "PENDING_REQUESTS",
    "NOT_STARTED",       "INVAL",           "NOMEM",
    "CANCELLED",         "BAD_ADDRESS",     "IN_USE",
    "NO_ADDR",           "SET_ADDR_FAILED", "NO_POWER",
    "TOO_DEEP",          "IOERROR",         "NOT_CONFIGURED",
    "TIMEOUT",           "SHORT_XFER",      "STALLED",
    "INTERRUPTED",
};

const char *usbd_errstr(usbd_status status)
{
    static constinit char number[5] = {};

    // As unsigned, negative values are out of range too. The buffer holds four characters and the
    // terminator: -1 gives "-1".
    if (unsigned(status) < std::size(texts))
        return texts[status];
    snprintf(number, sizeof(number), "%d", int(status));
    return number;
}
