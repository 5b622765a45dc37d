/*
 * The bus as a USB host controller drives it: single transactions with a device, each
 * recorded in the capture.
 *
 * On the wire a packet with the wrong toggle counts as a repetition, is acknowledged and
 * dropped, and neither side hears of it. Here it ends the run.
 */
#pragma once

#include "usb/capture.h"

#include <functional>

namespace board
{

class controller_bus
{
public:
    /* Without a device nobody answers. */
    usb_reply setup(usb_device *, usb_pipe_id, std::span<const std::uint8_t, 8> request);
    usb_reply send(usb_device *, usb_pipe_id, bool toggle, std::span<const std::uint8_t> data);
    /* A device that would send more than there is room for babbles: `size` says so. */
    usb_in_packet receive(usb_device *, usb_pipe_id, bool toggle, std::span<std::uint8_t> room);

    /* The device with this address behind the root ports, or null. */
    std::function<usb_device *(std::uint8_t address)> find;
    usb_capture *capture = nullptr;
};

} // namespace board
