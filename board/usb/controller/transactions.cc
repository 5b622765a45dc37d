/*
 * Carries single transactions from a host controller to a device and copies them into the capture
 * if one is set. A setup packet is recorded before the device gets it, whereas data is recorded
 * once the device has acknowledged it and its toggle has been compared. Other replies go back to
 * the caller unrecorded.
 */
#include "usb/controller/transactions.h"

#include "machine/kernel_bug.h"

namespace board
{

usb_reply controller_bus::setup(usb_device *device, usb_pipe_id pipe,
                                std::span<const std::uint8_t, 8> request)
{
    if (capture)
        capture->setup(pipe, request);
    return device ? device->setup(pipe.endpoint & 15, request) : usb_reply::none;
}

usb_reply controller_bus::send(usb_device *device, usb_pipe_id pipe, bool toggle,
                               std::span<const std::uint8_t> data)
{
    const unsigned endpoint = pipe.endpoint & 15;
    if (!device)
        return usb_reply::none;
    // Asked before out(), because a device flips its toggle when it accepts a packet. Asked
    // afterwards, it would name the toggle of the next packet.
    const bool expected = device->expected_toggle(endpoint, false);
    const usb_reply reply = device->out(endpoint, toggle, data);
    if (reply != usb_reply::ack)
        return reply;
    if (toggle != expected)
        kernel_bug("USB: device %u takes DATA%u on endpoint %u for a repetition and drops it",
                   pipe.device, toggle, endpoint);
    if (capture)
        capture->data(pipe, false, data);
    return reply;
}

usb_in_packet controller_bus::receive(usb_device *device, usb_pipe_id pipe, bool toggle,
                                      std::span<std::uint8_t> room)
{
    const unsigned endpoint = pipe.endpoint & 15;
    if (!device)
        return {};
    const usb_in_packet packet = device->in(endpoint, room);
    // With a size beyond the room, room.first() below would reach past the span, so such a packet
    // goes back before it is recorded.
    if (packet.reply != usb_reply::ack || packet.size > room.size())
        return packet;
    if (packet.toggle != toggle)
        kernel_bug("USB: DATA%u from endpoint %u of device %u is taken for a repetition and lost",
                   packet.toggle, endpoint, pipe.device);
    if (capture)
        capture->data(pipe, true, room.first(packet.size));
    return packet;
}

} // namespace board
