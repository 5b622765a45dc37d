/*
 * What the EHCI controller's schedules share: descriptors in memory, the bus and the time
 * that is left on it, and the events that they raise.
 */
#pragma once

#include "usb/controller/memory.h"
#include "usb/controller/transactions.h"

#include <utility>

namespace board
{

enum : std::uint32_t { /* bits of the status register */
                       ehci_transfer_done = 0x01,
                       ehci_transfer_error = 0x02,
                       ehci_port_changed = 0x04,
                       ehci_frame_rollover = 0x08,
                       ehci_system_error = 0x10,
                       ehci_async_advance = 0x20,
};

/* Links between descriptors: bit 0 ends the list, bits 2:1 tell what follows. */
enum class ehci_link : std::uint8_t { itd, queue_head, sitd, span_node };

/* Largest data of one transaction. */
constexpr std::uint32_t ehci_packet_limit = 1024;

class ehci_wire : public controller_memory, public controller_bus
{
public:
    using controller_memory::controller_memory;

    /* Data of a transfer whose buffer is a list of pages; `offset` may lie beyond the first. */
    using pages = std::span<const std::uint32_t>;
    void read_buffer(pages, std::uint32_t offset, std::span<std::uint8_t> to);
    void write_buffer(pages, std::uint32_t offset, std::span<const std::uint8_t> from);

    /* Every microframe has 125 us; a slow transaction may reach into the next ones. */
    void begin_microframe();
    bool has_time(usb_speed, std::uint32_t bytes);
    /* The translator takes isochronous packets for as long as its frame has room. */
    bool has_time_in_frame(std::uint32_t bytes);

    void raise(std::uint32_t bits) { raised_ |= bits; }
    std::uint32_t take_raised() { return std::exchange(raised_, 0); }

private:
    template <typename Move>
    void each_piece(pages, std::uint32_t offset, std::uint32_t size, Move);

    std::uint32_t left_ = 0;      /* nanoseconds, high speed */
    std::uint32_t slow_busy_ = 0; /* nanoseconds, behind the translator */
    std::uint32_t raised_ = 0;
};

} // namespace board
