/*
 * Cuts buffers that are lists of 4 KiB pages into pieces of memory, and keeps account of bus time
 * in nanoseconds. High-speed transactions draw on a budget that begin_microframe() renews, while
 * slower ones add to a debt that it works off. It has to be called once for each microframe,
 * before anyone asks for time.
 */
#include "usb/ehci/wire.h"

#include <algorithm>

namespace board
{

namespace
{

constexpr std::uint32_t microframe = 125000;
constexpr std::uint32_t frame = 8 * microframe;
constexpr std::uint32_t page_size = 4096;

} // namespace

template <typename Move>
void ehci_wire::each_piece(pages list, std::uint32_t offset, std::uint32_t size, Move move)
{
    // Offset 0x1f00 with 0x300 bytes gives 0x100 bytes at the end of the second page and 0x200 at
    // the start of the third.
    while (size) {
        std::uint32_t at = offset % page_size;
        std::uint32_t piece = std::min(size, page_size - at);
        if (offset / page_size >= list.size())
            throw controller_memory_error();
        move((list[offset / page_size] & ~(page_size - 1)) + at, piece);
        offset += piece;
        size -= piece;
    }
}

void ehci_wire::read_buffer(pages list, std::uint32_t offset, std::span<std::uint8_t> to)
{
    each_piece(list, offset, to.size(), [&](std::uint32_t address, std::uint32_t size) {
        auto piece = to.first(size);
        to = to.subspan(size);
        read(address, piece);
    });
}

void ehci_wire::write_buffer(pages list, std::uint32_t offset, std::span<const std::uint8_t> from)
{
    each_piece(list, offset, from.size(), [&](std::uint32_t address, std::uint32_t size) {
        auto piece = from.first(size);
        from = from.subspan(size);
        write(address, piece);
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
    if (slow_busy_ >= microframe)
        return false;
    slow_busy_ += cost;
    return true;
}

bool ehci_wire::has_time_in_frame(std::uint32_t bytes)
{
    const std::uint32_t cost = usb_wire_time(usb_speed::full, bytes);
    // Unlike in has_time(), the whole packet has to fit: with 900000 ns busy, one of 100000 still
    // goes, a longer one does not.
    if (slow_busy_ + cost > frame)
        return false;
    slow_busy_ += cost;
    return true;
}

} // namespace board
