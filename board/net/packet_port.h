/*
 * A plain packet device: one packet at a time goes out of a memory of its own, and one comes into
 * another. Software copies packets to and from these memories; there are no descriptors and no DMA.
 *
 * What is at the other end of the wire is a program's business: it hears of each packet through
 * `sent`, and hands over its own with receive(). Without such an end the link is down, and what is
 * sent is lost. Packets begin with their network header, or, if the other end says so, with that of
 * an Ethernet frame.
 */
#pragma once

#include "machine/clock.h"
#include "machine/device.h"

#include <array>
#include <deque>
#include <vector>

namespace board
{

using packet = std::vector<std::uint8_t>;

class packet_port : public device
{
public:
    /* Words of the register block. */
    enum : std::uint32_t {
        control = 0x00,  /* the states that interrupt */
        status = 0x04,   /* read only */
        kind = 0x08,     /* what packets begin with; read only */
        send = 0x0c,     /* written: send so many bytes of the transmit memory */
        received = 0x10, /* bytes in the receive memory; written: they have been taken */
        transmit_memory = 0x1000,
        receive_memory = 0x2000,
        window_size = 0x3000,
    };
    enum : std::uint32_t {
        has_received = 0x1,
        can_send = 0x2,
        link_changed = 0x4, /* until `status` is read */
        link_up = 0x8,      /* does not interrupt */
    };
    enum class framing : std::uint32_t { network, ethernet };

    static constexpr std::size_t largest_packet = 4096;

    packet_port(clock &, interrupt_line);

    bool read(std::uint32_t offset, unsigned size, std::uint32_t &value) override;
    bool write(std::uint32_t offset, unsigned size, std::uint32_t value) override;
    void reset() override;

    /* For the other end. */
    std::function<void(packet)> sent;
    void plug(framing);
    void unplug();
    bool receive(packet); /* false: it is lost, because nobody takes them */
    std::size_t backlog() const { return waiting_.size(); }

private:
    static constexpr std::size_t most_waiting = 64;
    using memory = std::array<std::uint8_t, largest_packet>;

    void start_sending(std::uint32_t length);
    void finish_sending();
    void next_received();
    void change(std::uint32_t set, std::uint32_t clear);

    clock &time_;
    interrupt_line line_;
    std::uint32_t control_ = 0;
    std::uint32_t status_ = can_send;
    framing kind_ = framing::network;
    memory transmit_{};
    memory receive_{};
    std::uint32_t sending_ = 0;
    std::uint32_t received_ = 0;
    std::deque<packet> waiting_;
    event on_the_wire_;
};

} // namespace board
