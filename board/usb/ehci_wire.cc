/*
 * Moves descriptors and transfer data between the controller and memory, and keeps account of bus
 * time in nanoseconds. A failed memory access or an offset beyond the page list ends in
 * ehci_host_error, so callers have no result to check. begin_microframe() opens a new budget for
 * high speed and works off the time that slower transactions took in advance.
 */
#include "usb/ehci_wire.h"

#include <algorithm>
#include <array>

namespace board
{

namespace
{

constexpr std::uint32_t microframe = 125000;
constexpr std::uint32_t page_size = 4096;

} // namespace

void ehci_wire::load(std::uint32_t address, std::span<std::uint32_t> words)
{
    // One call can move 16 words at most.
    std::array<std::uint8_t, 64> bytes;
    if (!memory_.dma_read(address, std::span(bytes).first(4 * words.size())))
        throw ehci_host_error();
    const std::uint8_t *b = bytes.data();
    for (std::uint32_t &w : words) {
        // Words are little-endian in memory, whatever the host's order: the bytes 78 56 34 12
        // become 0x12345678.
        w = b[0] | b[1] << 8 | b[2] << 16 | std::uint32_t(b[3]) << 24;
        b += 4;
    }
}

void ehci_wire::store(std::uint32_t address, std::span<const std::uint32_t> words)
{
    std::array<std::uint8_t, 64> bytes;
    std::uint8_t *b = bytes.data();
    for (std::uint32_t w : words)
        for (unsigned i = 0; i < 4; i++)
            *b++ = w >> 8 * i;
    if (!memory_.dma_write(address, std::span(bytes).first(4 * words.size())))
        throw ehci_host_error();
}

template <typename Move>
void ehci_wire::each_piece(pages list, std::uint32_t offset, std::uint32_t size, Move move)
{
    while (size) {
        std::uint32_t at = offset % page_size;
        std::uint32_t piece = std::min(size, page_size - at);
        if (offset / page_size >= list.size() ||
            !move((list[offset / page_size] & ~(page_size - 1)) + at, piece))
            throw ehci_host_error();
        offset += piece;
        size -= piece;
    }
}

void ehci_wire::read_buffer(pages list, std::uint32_t offset, std::span<std::uint8_t> to)
{
    each_piece(list, offset, to.size(), [&](std::uint32_t address, std::uint32_t size) {
        auto piece = to.first(size);
        to = to.subspan(size);
        return memory_.dma_read(address, piece);
    });
}

void ehci_wire::write_buffer(pages list, std::uint32_t offset, std::span<const std::uint8_t> from)
{
    each_piece(list, offset, from.size(), [&](std::uint32_t address, std::uint32_t size) {
        auto piece = from.first(size);
        from = from.subspan(size);
        return memory_.dma_write(address, piece);
    });
}

void ehci_wire::begin_microframe()
{
    left_ = microframe;
    slow_busy_ -= std::min(slow_busy_, microframe);
}

bool ehci_wire::has_time(usb_speed speed, std::uint32_t bytes)
{
    std::uint32_t cost = usb_wire_time(speed, bytes);
    if (speed == usb_speed::high) {
        if (cost > left_)
            return false;
        left_ -= cost;
        return true;
    }
    // A slow transaction only has to begin in this microframe. With 100000 ns busy, one of 300000
    // is accepted; the next two microframes begin with 275000 and 150000 and refuse, and the third
    // begins with 25000.
    if (slow_busy_ >= microframe)
        return false;
    slow_busy_ += cost;
    return true;
}

} // namespace board
