/*
 * Gives back on each IN endpoint the packets heard on the OUT endpoint of the same number, through
 * one queue per number in heard_. A vendor request can make it leave some questions unanswered, to
 * imitate lost packets.
 */
#include "usb/device/echo.h"

namespace board
{

static constexpr auto isochronous = usb_endpoint_type::isochronous;

/* At high speed a packet every microframe, every fourth one, and every other frame. */
usb_echo::usb_echo(usb_speed fastest)
    : usb_function({.fastest = fastest,
                    .vendor = 0x1209,
                    .product = 0x0002,
                    .interface_class = 0xff,
                    .vendor_name = "Quarix",
                    .product_name = "Echo",
                    .endpoints = {{0x81, isochronous, 400, 600, 1, 1},
                                  {0x01, isochronous, 400, 600, 1, 1},
                                  {0x82, isochronous, 100, 1024, 2, 3},
                                  {0x02, isochronous, 100, 1024, 2, 3},
                                  {0x83, isochronous, 100, 1024, 4, 5},
                                  {0x03, isochronous, 100, 1024, 4, 5}}})
{
}

bool usb_echo::special_request(const usb_request &r, std::vector<std::uint8_t> &)
{
    missed_ = r.value;
    // Counting starts afresh, so the first question missed is exactly the N-th after this request.
    questions_ = 0;
    return r.code() == 0x4001;
}

usb_reply usb_echo::data_out(unsigned endpoint, std::span<const std::uint8_t> data)
{
    heard_[endpoint].emplace_back(data.begin(), data.end());
    return usb_reply::ack;
}

usb_reply usb_echo::data_in(unsigned endpoint, std::uint32_t, std::vector<std::uint8_t> &to)
{
    // One count serves all endpoints: with missed_ at 3, questions 3, 6 and 9 get no answer. Zero
    // ends the test before the division. A missed question leaves the queue as it was, so the
    // packet goes out with a later one.
    if (missed_ && ++questions_ % missed_ == 0)
        return usb_reply::none;
    auto &heard = heard_[endpoint];
    if (!heard.empty()) {
        to = std::move(heard.front());
        heard.pop_front();
    }
    return usb_reply::ack;
}

void usb_echo::restart()
{
    for (auto &heard : heard_)
        heard.clear();
    missed_ = 0;
}

} // namespace board
