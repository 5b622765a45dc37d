/*
 * A USB host controller as the board and the options see it, whatever its registers are.
 */
#pragma once

#include "machine/device.h"
#include "usb/bus.h"

namespace board
{

class usb_capture;

/* How a controller itself can fail. */
enum class controller_fault : unsigned {
    reset,    /* the reset bit never clears */
    start,    /* it stays halted */
    firmware, /* firmware owns the controller and does not hand it over */
    error,    /* once, it halts with a system error when it should report a transfer */
    stray,    /* once, it reports a finished transfer, but none has finished */
};

class usb_controller : public device
{
public:
    virtual unsigned port_count() const = 0;
    virtual usb_port &port_at(unsigned number) = 0;
    virtual void set_capture(usb_capture *) = 0;

    virtual bool knows(controller_fault) const = 0;
    void fail(controller_fault f) { faults_ |= 1u << unsigned(f); }
    void heal(controller_fault f) { faults_ &= ~(1u << unsigned(f)); }
    bool fails(controller_fault f) const { return faults_ >> unsigned(f) & 1; }
    /* For what happens once. */
    bool take(controller_fault f)
    {
        const bool struck = fails(f);
        heal(f);
        return struck;
    }

private:
    std::uint32_t faults_ = 0;
};

} // namespace board
