/*
 * Links devices to ports and answers questions about the resulting tree. The link is a pointer on
 * both sides, which plug, unplug and the two destructors keep in step.
 */
#include "usb/bus.h"

#include "machine/kernel_bug.h"

namespace board
{

usb_device::~usb_device()
{
    if (port_)
        port_->unplug();
}

usb_port::~usb_port()
{
    if (device_)
        device_->port_ = nullptr;
}

void usb_port::plug(usb_device &device)
{
    // Both old links go first, so that each owner sees a disconnection before the new connection.
    if (device.port_)
        device.port_->unplug();
    if (device_)
        unplug();
    device_ = &device;
    device.port_ = this;
    owner_.connection_changed(*this);
}

void usb_port::unplug()
{
    if (!device_)
        return;
    // Kept, because both pointers are cleared before the callbacks, which then see an empty,
    // disabled port.
    usb_device &gone = *device_;
    gone.port_ = nullptr;
    device_ = nullptr;
    enabled_ = false;
    owner_.connection_changed(*this);
    gone.unplugged();
}

usb_device *only_one(usb_device *a, usb_device *b)
{
    if (a && b)
        kernel_bug("USB: two devices answer at address %u: a port was reset before the last device "
                   "had an address of its own",
                   a->address());
    return a ? a : b;
}

usb_translator usb_translator_of(const usb_device &device)
{
    const usb_port *port = device.port();
    // Climbs past slower hubs to the nearest high-speed one, or to a port without a hub, for which
    // the hub address is 0.
    while (port && port->hub() && port->hub()->speed() != usb_speed::high)
        port = port->hub()->port();
    if (!port)
        return {0, 0};
    std::uint8_t hub = port->hub() ? port->hub()->address() : 0;
    return {hub, static_cast<std::uint8_t>(port->number())};
}

// The result is in nanoseconds, rounded down: 64 bytes at full speed take 77 * 2000 / 3 = 51333.
std::uint32_t usb_wire_time(usb_speed speed, std::uint32_t bytes)
{
    /* Token, handshake, gaps and turn-around, counted in byte times; then the bit rate. */
    switch (speed) {
    case usb_speed::high:
        return (55 + bytes) * 1000 / 60;
    case usb_speed::full:
        return (13 + bytes) * 2000 / 3;
    case usb_speed::low:
        return (13 + bytes) * 16000 / 3;
    }
    return 0;
}

} // namespace board
