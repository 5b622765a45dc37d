/*
 * A device for tests of isochronous transfers: what an endpoint hears in one packet, the endpoint
 * with the same number says again in one packet, in the same order. It has empty packets when there
 * is nothing to say.
 */
#pragma once

#include "usb/device/function.h"

#include <deque>

namespace board
{

class usb_echo final : public usb_function
{
public:
    explicit usb_echo(usb_speed fastest);

private:
    static constexpr unsigned pairs = 3;

    /* 0x40 1: from now on it misses every N-th question; 0: none. */
    bool special_request(const usb_request &, std::vector<std::uint8_t> &data) override;
    usb_reply data_out(unsigned endpoint, std::span<const std::uint8_t> data) override;
    usb_reply data_in(unsigned endpoint, std::uint32_t packet,
                      std::vector<std::uint8_t> &to) override;
    void restart() override;

    std::array<std::deque<std::vector<std::uint8_t>>, pairs + 1> heard_;
    unsigned missed_ = 0;
    unsigned questions_ = 0;
};

} // namespace board
