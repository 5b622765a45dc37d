/*
 * Models a network port with one packet memory for each direction, a queue of arrivals and an
 * interrupt line. A write to the send register starts a timed transmission, and finish_sending()
 * passes the packet on when the time is over. Arrivals wait in a queue and move one by one into
 * the receive memory as the processor takes them. Changes of status go through change(), which
 * also updates the interrupt.
 */
#include "net/packet_port.h"

#include <algorithm>

namespace board
{

static constexpr std::uint64_t bits_per_second = 100'000'000;

packet_port::packet_port(clock &time, interrupt_line line)
    : time_(time), line_(line), on_the_wire_([this] { finish_sending(); })
{
}

void packet_port::change(std::uint32_t set, std::uint32_t clear)
{
    // A bit in both masks ends up set. The line follows the level: it is active while a status bit
    // is set that control_ enables.
    status_ = (status_ & ~clear) | set;
    line_.set((status_ & control_) != 0);
}

/* Numbers in the processor's order, as the bytes stand. */
template <class Memory>
static std::uint32_t load(const Memory &memory, std::uint32_t at, unsigned size)
{
    // The first byte is the highest: 0x12, 0x34 gives 0x1234.
    std::uint32_t value = 0;
    for (unsigned i = 0; i < size; i++)
        value = value << 8 | memory[at + i];
    return value;
}

template <class Memory>
static void store(Memory &memory, std::uint32_t at, unsigned size, std::uint32_t value)
{
    for (unsigned i = size; i-- > 0; value >>= 8)
        memory[at + i] = std::uint8_t(value);
}

bool packet_port::read(std::uint32_t offset, unsigned size, std::uint32_t &value)
{
    if (offset >= receive_memory) {
        value = load(receive_, offset - receive_memory, size);
        return true;
    }
    if (offset >= transmit_memory) {
        value = load(transmit_, offset - transmit_memory, size);
        return true;
    }
    if (size != 4)
        return false;
    switch (offset) {
    case control:
        value = control_;
        return true;
    case status:
        value = status_;
        // Reading the status acknowledges a link change, so the value is taken before the bit is
        // cleared.
        change(0, link_changed);
        return true;
    case kind:
        value = std::uint32_t(kind_);
        return true;
    case received:
        value = received_;
        return true;
    default:
        return false;
    }
}

bool packet_port::write(std::uint32_t offset, unsigned size, std::uint32_t value)
{
    if (offset >= transmit_memory && offset < receive_memory) {
        store(transmit_, offset - transmit_memory, size, value);
        return true;
    }
    if (size != 4)
        return false;
    switch (offset) {
    case control:
        control_ = value;
        // No status bit changes, but the line must follow the new mask.
        change(0, 0);
        return true;
    case send:
        start_sending(value);
        return true;
    case received:
        // The value does not matter; the write itself says that the packet was taken.
        next_received();
        return true;
    default:
        return false;
    }
}

void packet_port::start_sending(std::uint32_t length)
{
    if (!(status_ & can_send))
        throw run_stopped(stop_reason::kernel_bug,
                          "a packet was given to a port that is still sending another");
    if (length == 0 || length > largest_packet)
        throw run_stopped(stop_reason::kernel_bug,
                          "a packet of " + std::to_string(length) + " bytes was to be sent");
    sending_ = length;
    change(0, can_send);
    // The product needs 64 bits. With a clock of 200 MHz, 64 bytes take 512 * 2 + 1 = 1025 ticks;
    // the extra one makes up for the rounding down.
    time_.after(std::uint64_t(length) * 8 * time_.hz() / bits_per_second + 1, on_the_wire_);
}

void packet_port::finish_sending()
{
    // The port becomes free even if the link is down and the packet is lost. The bytes are copied
    // out now, not when sending began.
    change(can_send, 0);
    if ((status_ & link_up) && sent)
        sent(packet(transmit_.begin(), transmit_.begin() + sending_));
}

/* The one in the memory has been taken. */
void packet_port::next_received()
{
    if (waiting_.empty()) {
        received_ = 0;
        change(0, has_received);
        return;
    }
    std::copy(waiting_.front().begin(), waiting_.front().end(), receive_.begin());
    // Not zero, as receive() refuses empty packets; zero stands for a free receive memory.
    received_ = std::uint32_t(waiting_.front().size());
    waiting_.pop_front();
    change(has_received, 0);
}

bool packet_port::receive(packet bytes)
{
    if (!(status_ & link_up) || waiting_.size() == most_waiting || bytes.empty() ||
        bytes.size() > largest_packet)
        return false;
    waiting_.push_back(std::move(bytes));
    // With the memory free, nobody would come to fetch the packet from the queue, so it moves
    // there at once.
    if (received_ == 0)
        next_received();
    return true;
}

void packet_port::plug(framing kind)
{
    kind_ = kind;
    change(link_up | link_changed, 0);
}

void packet_port::unplug()
{
    change(link_changed, link_up);
}

/* The wire stays where it is. */
void packet_port::reset()
{
    // Otherwise the end of a transmission from before the reset would still arrive and pass on a
    // packet.
    time_.cancel(on_the_wire_);
    waiting_.clear();
    received_ = 0;
    control_ = 0;
    change(can_send, has_received | link_changed);
}

} // namespace board
