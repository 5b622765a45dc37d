/*
 * The OHCI controller's descriptors in memory. An endpoint has a queue of transfers from
 * its head up to, but not including, its tail; the tail is the place holder that software
 * fills next.
 */
#pragma once

#include "usb/device/function.h"

#include <array>

namespace board
{

inline constexpr std::uint32_t ohci_page = 4096;

/* Condition codes. */
enum ohci_condition : std::uint32_t {
    ohci_good = 0,
    ohci_stalled = 4,
    ohci_no_answer = 5,
    ohci_overrun = 8,
    ohci_underrun = 9,
};

enum class ohci_pid : std::uint8_t { setup, out, in, reserved };

struct ohci_endpoint {
    static constexpr std::uint32_t skip = 0x4000, halted = 1, carry = 2;

    std::uint32_t at = 0;
    usb_endpoint_type type = {}; /* from the list that it is in */
    std::array<std::uint32_t, 4> words = {};

    std::uint32_t control() const { return words[0]; }
    std::uint32_t &head() { return words[2]; }
    std::uint32_t head() const { return words[2]; }
    std::uint32_t next() const { return words[3] & ~15; }

    std::uint8_t device() const { return words[0] & 0x7f; }
    std::uint8_t number() const { return words[0] >> 7 & 15; }
    unsigned direction() const { return words[0] >> 11 & 3; }
    usb_speed speed() const { return words[0] & 0x2000 ? usb_speed::low : usb_speed::full; }
    bool isochronous() const { return words[0] & 0x8000; }
    std::uint32_t packet() const { return words[0] >> 16 & 0x7ff; }

    std::uint32_t first() const { return words[2] & ~15; }
    /* Nothing to do, and software may change the queue. */
    bool rests() const
    {
        return (words[0] & skip) || (words[2] & halted) || first() == (words[1] & ~15);
    }
};

/* One transfer, or one piece of it: up to two pages of data. */
struct ohci_transfer {
    std::uint32_t at = 0;
    std::array<std::uint32_t, 4> words = {};

    std::uint32_t &buffer() { return words[1]; }
    std::uint32_t buffer() const { return words[1]; }
    std::uint32_t last() const { return words[3]; }

    bool may_be_short() const { return words[0] & 0x40000; }
    ohci_pid pid() const { return ohci_pid(words[0] >> 19 & 3); }
    unsigned delay() const { return words[0] >> 21 & 7; }
    bool own_toggle() const { return words[0] & 0x2000000; }
    bool toggle() const { return words[0] & 0x1000000; }
    unsigned errors() const { return words[0] >> 26 & 3; }
    void set_toggle(bool data1) { words[0] = (words[0] & ~0x3000000) | 0x2000000 | data1 << 24; }
    void set_errors(unsigned n) { words[0] = (words[0] & ~0xc000000) | n << 26; }
    void set_condition(std::uint32_t code) { words[0] = (words[0] & 0xfffffff) | code << 28; }

    /* Bytes still to move; the buffer starts at `buffer` and may go on in the last byte's page. */
    std::uint32_t left() const
    {
        if (!buffer())
            return 0;
        std::uint32_t end = last() % ohci_page + 1;
        bool one_page = buffer() / ohci_page == last() / ohci_page;
        return end + (one_page ? 0 : ohci_page) - buffer() % ohci_page;
    }
};

} // namespace board
