/* The transfers of a host controller, each with a part of its own behind the common one. */
#pragma once

#include "dev/usb/transfer/pipe.h"
#include "kern/alloc/pool.h"
#include "kern/base/assert.h"
#include "lib/libkern/string.h"

inline constexpr std::uint8_t XFER_FREE = 0x46;

template <class Xfer>
Xfer *usb_take_xfer(pool_cache_of<Xfer> *pool) HAS_IT_ALONE
{
    Xfer *xfer = pool_cache_get(pool, PR_WAITOK);
    if (!xfer)
        return nullptr;
    memset(static_cast<void *>(xfer), 0, sizeof(*xfer));
    xfer->ux_state = XFER_BUSY;
    return xfer;
}

template <class Xfer>
void usb_give_back_xfer(pool_cache_of<Xfer> *pool, Xfer *xfer) HAS_IT_ALONE
{
    KASSERTMSG(xfer->ux_state == XFER_BUSY || xfer->ux_status == USBD_NOT_STARTED,
               "xfer %p state %d\n", static_cast<void *>(xfer), xfer->ux_state);
    xfer->ux_state = XFER_FREE;
    pool_cache_put(pool, xfer);
}
