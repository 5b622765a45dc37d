/*
 * Writes the traffic of a USB bus to a capture file, transfer by transfer, in the form
 * that Linux records for its own buses (link type 220).
 *
 * Controllers report the packets that went through. A control transfer ends with its
 * status stage; the end of any other transfer only its controller knows.
 */
#pragma once

#include "machine/capture_file.h"
#include "machine/clock.h"
#include "usb/device/function.h"

#include <map>

namespace board
{

/* One direction of an endpoint; endpoint 0 counts as OUT. */
struct usb_pipe_id {
    std::uint8_t device;
    std::uint8_t endpoint; /* with 0x80 for IN */
    usb_endpoint_type type;
    auto operator<=>(const usb_pipe_id &) const = default;
};

class usb_capture
{
public:
    usb_capture(const std::string &path, const clock &);

    ~usb_capture();

    /* Work on a transfer begins, though nothing may ever come of it. */
    void begin(usb_pipe_id);
    /* Also when nobody hears the request, and again when it is repeated. */
    void setup(usb_pipe_id, std::span<const std::uint8_t, 8> request);
    void data(usb_pipe_id, bool in, std::span<const std::uint8_t> bytes);
    /* The transfer is over; `reply` is how its last packet was answered. */
    void finish(usb_pipe_id, usb_reply reply);
    /* Software took it back. */
    void abort(usb_pipe_id);

private:
    struct transfer {
        cycles started = 0;
        bool in = false;
        bool has_setup = false;
        std::array<std::uint8_t, 8> setup = {};
        std::vector<std::uint8_t> bytes = {};
    };

    transfer &under_way(usb_pipe_id);
    void close(usb_pipe_id, std::int32_t status);
    void record(usb_pipe_id, const transfer &, char event, cycles when, std::int32_t status);

    const clock &clock_;
    capture_file file_;
    std::map<usb_pipe_id, transfer> transfers_;
    std::uint64_t count_ = 0;
};

} // namespace board
