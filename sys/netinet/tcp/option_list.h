/* The options of a segment that is being made, as they will stand behind its header. */
#pragma once

#include "lib/libkern/string.h"
#include "netinet/tcp/tcp.h"
#include <initializer_list>

class option_list
{
public:
    unsigned length() const { return length_; }
    const std::uint8_t *bytes() const { return bytes_; }
    bool has_room(unsigned bytes) const { return length_ + bytes <= sizeof(bytes_); }

    void add(std::initializer_list<std::uint8_t> bytes)
    {
        for (const std::uint8_t byte : bytes)
            bytes_[length_++] = byte;
    }
    void add(std::uint32_t number)
    {
        const be32 stored = number;
        memcpy(bytes_ + length_, &stored, sizeof(stored));
        length_ += sizeof(stored);
    }
    void add_maxseg(int size)
    {
        add({TCPOPT_MAXSEG, TCPOLEN_MAXSEG, std::uint8_t(size >> 8), std::uint8_t(size)});
    }
    void add_wscale(std::uint8_t shift) { add({TCPOPT_NOP, TCPOPT_WINDOW, TCPOLEN_WINDOW, shift}); }
    void add_timestamp(std::uint32_t now, std::uint32_t echo)
    {
        align_head();
        add({TCPOPT_TIMESTAMP, TCPOLEN_TIMESTAMP});
        add(now);
        add(echo);
    }

    /* The numbers behind the two bytes of the next option's head will be aligned. */
    void align_head()
    {
        while (length_ % 4 != 2)
            add({TCPOPT_NOP});
    }
    void finish()
    {
        while (length_ % 4 != 0)
            add({TCPOPT_EOL});
    }

private:
    alignas(4) std::uint8_t bytes_[TCP_MAXOPTIONS];
    unsigned length_ = 0;
};
