/*
 * Plays a hub: it powers, resets, suspends and disables its ports on the host's orders and reports
 * what changed. A device becomes reachable in steps: switch_power() turns the port on,
 * port_feature() starts a timed reset, and finish_reset() resets the device and enables the port.
 * Events on a port leave bits in `change`, which data_in() sums up for the interrupt endpoint and
 * port_feature() clears one by one.
 */
#include "usb/device/hub.h"
#include "usb/bytes.h"

namespace board
{

enum : unsigned { /* features of ports, and the bits that they stand for */
                  port_connection = 0,
                  port_enable = 1,
                  port_suspend = 2,
                  port_reset = 4,
                  port_power = 8,
                  port_low_speed = 9,
                  port_high_speed = 10,
                  first_change = 16,
                  last_change = 20,
                  port_indicator = 22,
};

static constexpr unsigned reset_microseconds = 10000;

static usb_description description_of_hub()
{
    return {
        .vendor = 0x1209,
        .product = 0x0002,
        .device_class = 9,
        .protocol_high = 1,
        .interface_class = 9,
        .self_powered = true,
        .vendor_name = "Quarix",
        .product_name = "USB hub",
        .endpoints = {{0x81, usb_endpoint_type::interrupt, 1, 1, 255, 12}},
    };
}

// The event keeps a pointer to this port, so a port must stay where it was made; ports_ therefore
// holds pointers, not the ports themselves.
usb_hub::hub_port::hub_port(usb_hub &hub, unsigned number)
    : socket(hub, &hub, number), reset_done([this, &hub] { hub.finish_reset(*this); })
{
}

usb_hub::usb_hub(clock &clock, unsigned ports) : usb_function(description_of_hub()), clock_(clock)
{
    for (unsigned n = 1; n <= ports; n++)
        ports_.push_back(std::make_unique<hub_port>(*this, n));
}

usb_hub::~usb_hub() = default;

usb_device *usb_hub::find(std::uint8_t address)
{
    usb_device *found = address == this->address() ? this : nullptr;
    // A suspended port passes no traffic, so everything behind it, further hubs included, is out
    // of reach.
    for (auto &p : ports_)
        found = only_one(found, p->suspended ? nullptr : p->socket.find(address));
    return found;
}

void usb_hub::restart()
{
    for (auto &p : ports_)
        switch_power(*p, false);
}

void usb_hub::switch_power(hub_port &p, bool on)
{
    if (on == p.power)
        return;
    p.power = on;
    // A device plugged in while the power was off is reported now, or the host would not learn of
    // it. Older changes are forgotten.
    p.change = on && p.socket.device() ? 1 << port_connection : 0;
    p.suspended = false;
    p.socket.enable(false);
    clock_.cancel(p.reset_done);
}

void usb_hub::connection_changed(usb_port &socket)
{
    hub_port &p = *ports_[socket.number() - 1];
    p.suspended = false;
    // finish_reset() uses the device without looking whether there is one, so a reset must not
    // outlive a change of connection.
    clock_.cancel(p.reset_done);
    if (p.power)
        p.change |= 1 << port_connection;
}

void usb_hub::finish_reset(hub_port &p)
{
    // The device may run no faster than the hub itself. It settles its speed before the port is
    // enabled.
    p.socket.device()->reset(speed());
    p.socket.enable(true);
    p.change |= 1 << port_reset;
}

std::uint16_t usb_hub::status(const hub_port &p) const
{
    if (!p.power)
        return 0;
    // An enabled port with a high-speed device reads 0x503: connection, enable, power and high
    // speed. During a reset it reads 0x111.
    unsigned bits = 1 << port_power;
    const usb_device *device = p.socket.device();
    if (!device)
        return bits;
    bits |=
        1 << port_connection | p.suspended << port_suspend | p.reset_done.pending() << port_reset;
    if (device->connect_speed() == usb_speed::low)
        bits |= 1 << port_low_speed;
    if (p.socket.enabled())
        bits |= 1 << port_enable | (device->speed() == usb_speed::high) << port_high_speed;
    return bits;
}

bool usb_hub::port_feature(hub_port &p, unsigned feature, bool set)
{
    if (!set && feature >= first_change && feature <= last_change) {
        // Features 16 to 20 clear bits 0 to 4, so 20 takes back the reset change that
        // finish_reset() set.
        p.change &= ~(1 << (feature - first_change));
        return true;
    }
    switch (feature) {
    case port_power:
        switch_power(p, set);
        return true;
    case port_enable:
        if (!set)
            p.socket.enable(false);
        // The host can disable a port this way but not enable it; enabling is left to a reset.
        return !set;
    case port_suspend:
        // Only waking a port that really was suspended counts as a change.
        if (!set && p.suspended)
            p.change |= 1 << port_suspend;
        p.suspended = set && p.socket.enabled();
        return true;
    case port_reset:
        if (set && p.power && p.socket.device()) {
            p.socket.enable(false);
            p.suspended = false;
            clock_.after(clock_.from_microseconds(reset_microseconds), p.reset_done);
        }
        return set;
    case port_indicator:
        return true;
    default:
        return false;
    }
}

bool usb_hub::special_request(const usb_request &r, std::vector<std::uint8_t> &data)
{
    unsigned port = r.index & 0xff;
    bool to_port = (r.type & 0x1f) == 3;
    // The lookups in ports_ below rely on this test. Requests from 8 on are for the translator and
    // do not touch ports_.
    if (to_port && r.request < 8 && (port < 1 || port > ports_.size()))
        return false;

    switch (r.code()) {
    case 0xa006: /* hub descriptor: ports switched one by one, 100 ms until power is good */
        data = {9, 0x29, std::uint8_t(ports_.size()), 0x09, 0, 50, 100, 0, 0xff};
        return r.value >> 8 == 0x29;
    case 0xa000: /* hub status */
        data.assign(4, 0);
        return true;
    case 0x2001: /* hub features: local power and over-current never change */
    case 0x2003:
        return r.value <= 1;
    case 0xa300:
        append_little(data, status(*ports_[port - 1]), 2);
        append_little(data, ports_[port - 1]->change, 2);
        return true;
    case 0x2301:
    case 0x2303:
        return port_feature(*ports_[port - 1], r.value, r.request == 3);
    case 0x2308: /* clear, reset and stop a transaction translator, which keeps no state here */
    case 0x2309:
    case 0x230b:
        return speed() == usb_speed::high;
    default:
        return false;
    }
}

usb_reply usb_hub::data_out(unsigned, std::span<const std::uint8_t>)
{
    return usb_reply::stall;
}

usb_reply usb_hub::data_in(unsigned, std::uint32_t, std::vector<std::uint8_t> &to)
{
    unsigned changed = 0;
    // Bit n stands for port n, and bit 0, the hub itself, stays clear: changes on ports 1 and 3
    // give 0x0a. Seven ports just fit into the byte. The answer repeats until the host has cleared
    // the changes.
    for (auto &p : ports_)
        changed |= (p->change != 0) << p->socket.number();
    if (!changed)
        return usb_reply::nak;
    to.push_back(changed);
    return usb_reply::ack;
}

} // namespace board
