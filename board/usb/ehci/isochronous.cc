/*
 * Carries out the part of an isochronous descriptor that is due in one microframe. Both entry
 * points load the descriptor and just return its link if that part is inactive or not due.
 * Otherwise they decode device, endpoint and buffer for move, which passes the packets between
 * wire and memory. The outcome becomes status bits and a length in a single word, which is stored
 * before the interrupt is raised, so that software finds the result when it is told.
 */
#include "usb/ehci/isochronous.h"

#include "machine/kernel_bug.h"

#include <algorithm>
#include <array>
#include <bit>

namespace board
{

static constexpr std::uint32_t page_size = 4096;

/* High speed: one word for each microframe. */
static constexpr std::uint32_t itd_active = 0x80000000;
static constexpr std::uint32_t itd_babble = 0x20000000;
static constexpr std::uint32_t itd_error = 0x10000000;
static constexpr std::uint32_t itd_interrupt = 0x8000;
static constexpr std::uint32_t itd_length = 0x0fff0000;

/* Full speed: the state word. */
static constexpr std::uint32_t sitd_active = 0x80;
static constexpr std::uint32_t sitd_babble = 0x10;
static constexpr std::uint32_t sitd_error = 0x08;
static constexpr std::uint32_t sitd_interrupt = 0x80000000;
static constexpr std::uint32_t sitd_length = 0x03ff0000;

// Packets that went through before a failure stay counted in moved and keep answered true, so a
// later miss is no error. A babble is flagged even after good packets.
struct outcome {
    std::uint32_t moved = 0;
    bool answered = false;
    bool babbled = false;
};

/* Packets of one microframe; nothing is acknowledged or repeated. */
static outcome move(ehci_wire &wire, usb_device *device, unsigned endpoint, bool in,
                    ehci_wire::pages pages, std::uint32_t offset, std::uint32_t size,
                    std::uint32_t packet)
{
    std::array<std::uint8_t, ehci_packet_limit> buffer;
    outcome result;
    if (!device)
        return result;
    const usb_pipe_id pipe = {device->address(), std::uint8_t(endpoint | (in ? 0x80 : 0)),
                              usb_endpoint_type::isochronous};
    // The body runs at least once, so a size of 0 still makes one empty packet. With size 2500 and
    // packet 1024 the rounds ask for 1024, 1024 and 452 bytes.
    do {
        std::span room = std::span(buffer).first(std::min(size - result.moved, packet));
        if (device->speed() == usb_speed::high ? !wire.has_time(usb_speed::high, room.size())
                                               : !wire.has_time_in_frame(room.size()))
            return result;
        std::uint32_t moved = room.size();
        if (in) {
            usb_in_packet p = wire.receive(device, pipe, false, room);
            if (p.reply != usb_reply::ack)
                return result;
            result.babbled = p.size > room.size();
            if (result.babbled)
                return result;
            moved = p.size;
            wire.write_buffer(pages, offset + result.moved, room.first(moved));
        } else {
            wire.read_buffer(pages, offset + result.moved, room);
            if (wire.send(device, pipe, false, room) != usb_reply::ack)
                return result;
        }
        result.moved += moved;
        result.answered = true;
        if (moved < packet)
            break;
    } while (result.moved < size);
    // The capture hears of a finish only when the loop ran to its end, not after one of the
    // returns above.
    if (wire.capture)
        wire.capture->finish(pipe, usb_reply::ack);
    return result;
}

std::uint32_t ehci_run_itd(ehci_wire &wire, std::uint32_t address, unsigned microframe)
{
    std::array<std::uint32_t, 16> words;
    wire.load(address, words);
    // Words 1 to 8 belong to microframes 0 to 7; a larger number would reach the page words, which
    // start at 9.
    std::uint32_t &transaction = words[1 + microframe];
    if (!(transaction & itd_active))
        return words[0];

    // The low bits of the first three page words carry device and endpoint, packet size and
    // direction, and the multiplier.
    std::span pages = std::span(words).subspan(9);
    std::uint32_t packet = pages[1] & 0x7ff;
    unsigned multiplier = pages[2] & 3;
    std::uint32_t size = transaction >> 16 & 0xfff;
    if (!multiplier || packet > ehci_packet_limit || size > multiplier * packet)
        kernel_bug("EHCI: iTD 0x%08x: %u bytes do not fit %u packets of %u", address, size,
                   multiplier, packet);

    bool in = pages[1] & 0x800;
    usb_device *device = wire.find(pages[0] & 0x7f);
    if (device && device->speed() != usb_speed::high)
        device = nullptr;
    // Page 1 with offset 144 gives 4240, counted as if the pages lay in a row.
    std::uint32_t offset = (transaction >> 12 & 7) * page_size + (transaction & (page_size - 1));
    outcome result = move(wire, device, pages[0] >> 8 & 15, in, pages, offset, size, packet);

    transaction &= ~itd_active;
    if (result.babbled)
        transaction |= itd_babble;
    else if (!result.answered && in)
        transaction |= itd_error;
    // IN reports the bytes received, OUT keeps the length it was given.
    if (in)
        transaction = (transaction & ~itd_length) | result.moved << 16;
    // The other seven microframes and the page words stay as they are in memory.
    wire.store(address + 4 + 4 * microframe, std::span(&transaction, 1));
    if (transaction & itd_interrupt)
        wire.raise(ehci_transfer_done);
    return words[0];
}

std::uint32_t ehci_run_sitd(ehci_wire &wire, std::uint32_t address, unsigned microframe)
{
    std::array<std::uint32_t, 7> words;
    wire.load(address, words);
    // The lowest set bit of the schedule's low byte names the microframe: 0x03 runs in 0, 0x04 in
    // 2. An empty byte gives a count of 32 and so never runs.
    std::uint32_t endpoint = words[1], schedule = words[2];
    std::uint32_t &state = words[3];
    /* The translator's packet is moved as a whole with the first split. */
    if (!(state & sitd_active) || unsigned(std::countr_zero(schedule & 0xff)) != microframe)
        return words[0];

    bool in = endpoint >> 31;
    std::uint32_t size = state >> 16 & 0x3ff;
    usb_device *device = wire.find(endpoint & 0x7f);
    if (device) {
        /* A root port has its own translator, whichever hub address is given. */
        usb_translator at = usb_translator_of(*device);
        if (device->speed() != usb_speed::full || at.port != (endpoint >> 24 & 0x7f) ||
            (at.hub && at.hub != (endpoint >> 16 & 0x7f)))
            device = nullptr;
    }
    std::array<std::uint32_t, 2> pages = {words[4], words[5]};
    outcome result = move(wire, device, endpoint >> 8 & 15, in, pages, words[4] % page_size, size,
                          ehci_packet_limit);

    state &= ~sitd_active;
    if (result.babbled)
        state |= sitd_babble;
    else if (!result.answered && in)
        state |= sitd_error;
    // Unlike in an iTD, the field holds what is left: 376 bytes asked and 101 moved leave 275.
    state = (state & ~sitd_length) | (size - result.moved) << 16;
    wire.store(address + 12, std::span(&state, 1));
    if (state & sitd_interrupt)
        wire.raise(ehci_transfer_done);
    return words[0];
}

} // namespace board
