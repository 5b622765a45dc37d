/* What the debugger shows of transfers. It may have stopped the system anywhere: no locks. */
#include "dev/usb/transfer/pipe.h"
#include "kern/base/debugger.h"
#include "kern/base/printf.h"

// Prints one transfer, or the queue of one pipe, for the debugger. The number given is taken as it
// is for a pointer, so it has to be the address of a live usbd_xfer or usbd_pipe. Both functions
// only read, and show the fields as they stood when the system stopped.
void db_show_usbxfer(std::uint32_t address, bool have_address, std::uint32_t,
                     const char *) SYSTEM_STANDS_STILL
{
    if (!have_address) {
        db_printf("%s: need usbd_xfer address\n", "db_usb_xfer");
        return;
    }
    const auto *xfer = reinterpret_cast<const usbd_xfer *>(address);
    // The buffer shown is ux_buffer, the driver's; the transfer's own, ux_buf, may be another.
    db_printf("usb xfer: %p pipe %p priv %p buffer %p\n", static_cast<const void *>(xfer),
              static_cast<void *>(xfer->ux_pipe), xfer->ux_priv, xfer->ux_buffer);
    db_printf(" len %x actlen %x flags %x timeout %x status %x\n", unsigned(xfer->ux_length),
              unsigned(xfer->ux_actlen), xfer->ux_flags, unsigned(xfer->ux_timeout),
              unsigned(xfer->ux_status));
    db_printf(" callback %p done %x state %x tm_set %x tm_reset %x\n",
              reinterpret_cast<void *>(xfer->ux_callback), xfer->ux_done, xfer->ux_state,
              xfer->ux_timeout_set, xfer->ux_timeout_reset);
}

void db_show_usbxferlist(std::uint32_t address, bool have_address, std::uint32_t,
                         const char *) SYSTEM_STANDS_STILL
{
    if (!have_address) {
        db_printf("%s: need usbd_pipe address\n", "db_usb_xferlist");
        return;
    }
    const auto *pipe = reinterpret_cast<const usbd_pipe *>(address);
    db_printf("usb pipe: %p\n", static_cast<const void *>(pipe));
    // Two transfers share a line: the first of a pair ends without a newline, the second with one.
    bool second = false;
    for (const usbd_xfer &xfer : pipe->up_queue) {
        db_printf("  xfer = %p%s", static_cast<const void *>(&xfer), second ? "\n" : "");
        second = !second;
    }
}
