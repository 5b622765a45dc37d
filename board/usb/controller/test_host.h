/*
 * The driver's part for tests: transfers over some controller, enumeration, and
 * mass-storage commands with the recovery that the class asks for.
 */
#pragma once

#include "machine/device.h"
#include "usb/bus.h"
#include "usb/bytes.h"

#include <algorithm>
#include <array>
#include <functional>
#include <map>
#include <vector>

namespace board::test
{

using bytes = std::vector<std::uint8_t>;
using request = std::array<std::uint8_t, 8>;

// In `packet_host`, `failed` covers no answer, a wrong toggle and too much data, while `timed_out`
// means that the device kept saying NAK.
enum class ending { done, stalled, failed, timed_out };

// `moved` counts the bytes that got through before the end, also when the transfer did not finish.
struct outcome {
    ending end;
    std::size_t moved;
    bool operator==(const outcome &) const = default;
};

/* RAM that only the test and the controller see. Words are little-endian. */
class small_memory : public dma_memory
{
public:
    bool dma_read(std::uint32_t address, std::span<std::uint8_t> to) override
    {
        // The length is compared with what is left behind the address, so no sum can overflow. 32
        // bytes at 0xffff0 fail, as only 16 are left.
        if (address > data.size() || to.size() > data.size() - address)
            return false;
        std::copy_n(data.begin() + address, to.size(), to.begin());
        return true;
    }
    bool dma_write(std::uint32_t address, std::span<const std::uint8_t> from) override
    {
        if (address > data.size() || from.size() > data.size() - address)
            return false;
        std::copy(from.begin(), from.end(), data.begin() + address);
        return true;
    }
    const std::uint8_t *dma_view(std::uint32_t address, std::uint32_t size) override
    {
        return address <= data.size() - size ? &data[address] : nullptr;
    }
    bool cache_is_ahead(std::uint32_t address, std::uint32_t size) const override
    {
        // One unsigned comparison checks both ends, as a byte below the range wraps to a huge
        // number. With `unwritten` at 0x1004, 8 bytes at 0x1000 give 4 < 8 and match; at 0x1008
        // the difference is 0xfffffffc.
        return unwritten - address < size;
    }
    std::uint32_t word(std::uint32_t at) const
    {
        return std::uint32_t(read_little(std::span(data).subspan(at, 4)));
    }
    void set_word(std::uint32_t at, std::uint32_t value)
    {
        for (unsigned i = 0; i < 4; i++)
            data[at + i] = value >> 8 * i;
    }

    bytes data = bytes(1 << 20);
    /* A byte whose new value is still in the processor's cache. */
    std::uint32_t unwritten = 0xffffffff;
};

/* Endpoints are given with 0x80 for IN. */
class usb_host
{
public:
    virtual ~usb_host() = default;
    virtual outcome control(std::uint8_t address, const request &,
                            std::span<std::uint8_t> data) = 0;
    virtual outcome transfer(std::uint8_t address, std::uint8_t endpoint,
                             std::span<std::uint8_t> data) = 0;
    /* The endpoint's halt was cleared: it goes on with DATA0. */
    virtual void clear_toggle(std::uint8_t address, std::uint8_t endpoint) = 0;
    /* The device answers at its new address from now on. */
    virtual void address_changed(std::uint8_t address, std::uint16_t packet) = 0;

    // Reads with a control request whose index is 0. Any failure gives an empty vector, so callers
    // need only look at the size; a short answer is cut to what came.
    bytes fetch(std::uint8_t address, std::uint8_t type, std::uint8_t code, std::uint16_t value,
                std::uint16_t length)
    {
        bytes data(length);
        request r = {type, code, std::uint8_t(value),  std::uint8_t(value >> 8),
                     0,    0,    std::uint8_t(length), std::uint8_t(length >> 8)};
        outcome o = control(address, r, data);
        data.resize(o.end == ending::done ? o.moved : 0);
        return data;
    }
    // A request without a data stage, where only the ending matters.
    ending order(std::uint8_t address, std::uint8_t type, std::uint8_t code, std::uint16_t value,
                 std::uint16_t index = 0)
    {
        request r = {type,
                     code,
                     std::uint8_t(value),
                     std::uint8_t(value >> 8),
                     std::uint8_t(index),
                     std::uint8_t(index >> 8),
                     0,
                     0};
        return control(address, r, {}).end;
    }

    /* From the default address to a configured device. Returns its configuration descriptor. */
    bytes enumerate(std::uint8_t address)
    {
        // Eight bytes fit into a single packet whatever the endpoint's packet size is, and the
        // last of them tells that size.
        bytes head = fetch(0, 0x80, 6, 0x0100, 8);
        // The whole request, its status stage included, still runs at address 0; the device moves
        // only afterwards.
        if (head.size() != 8 || order(0, 0x00, 5, address) != ending::done)
            return {};
        address_changed(address, head[7]);
        // The results of this read and of the strings are ignored: a device without strings can
        // still be configured.
        fetch(address, 0x80, 6, 0x0100, 18);
        for (unsigned text : {0, 1, 2})
            fetch(address, 0x80, 6, 0x0300 | text, 255);
        // Bytes 2 and 3 of the header hold the length of the whole configuration, low byte first:
        // 20 00 asks for 32 bytes next.
        bytes first = fetch(address, 0x80, 6, 0x0200, 9);
        if (first.size() != 9)
            return {};
        bytes all = fetch(address, 0x80, 6, 0x0200, first[2] | first[3] << 8);
        return order(address, 0x00, 9, 1) == ending::done ? all : bytes();
    }
};

/* Speaks to a device packet by packet, with no controller between. */
class packet_host : public usb_host
{
public:
    // Resets at once, so a device must already be plugged into the port.
    explicit packet_host(usb_port &port) : port_(port) { reset_port(); }

    void reset_port()
    {
        port_.device()->reset(usb_speed::high);
        port_.enable(true);
        // The reset took the device back to DATA0, and an entry that is missing from the map reads
        // as false, which is DATA0 too.
        toggles_.clear();
    }

    outcome control(std::uint8_t address, const request &r, std::span<std::uint8_t> data) override
    {
        usb_device *d = port_.find(address);
        // A port that is not enabled finds no device, and a refused or unanswered request ends the
        // transfer here.
        if (!d || d->setup(0, std::span<const std::uint8_t, 8>(r)) != usb_reply::ack)
            return {ending::failed, 0};
        bool in = r[0] & 0x80;
        // The request itself counts as DATA0, so the data stage begins with DATA1. Both directions
        // are set because endpoint 0 has one entry for each.
        toggles_[{address, 0}] = toggles_[{address, 0x80}] = true;
        std::size_t moved = 0;
        if (!data.empty()) {
            outcome o = move(*d, address, in ? 0x80 : 0, data, 64);
            if (o.end != ending::done)
                return o;
            moved = o.moved;
        }
        // The status stage is DATA1 however many packets the data stage took.
        toggles_[{address, 0}] = toggles_[{address, 0x80}] = true;
        // The status goes against the data: OUT after IN data, otherwise IN. With an empty span,
        // `move` exchanges exactly one empty packet if that is acknowledged.
        ending status = move(*d, address, in && !data.empty() ? 0 : 0x80, {}, 64).end;
        return {status, moved};
    }
    outcome transfer(std::uint8_t address, std::uint8_t endpoint,
                     std::span<std::uint8_t> data) override
    {
        usb_device *d = port_.find(address);
        if (!d)
            return {ending::failed, 0};
        return move(*d, address, endpoint, data, d->speed() == usb_speed::high ? 512 : 64);
    }
    void clear_toggle(std::uint8_t address, std::uint8_t endpoint) override
    {
        // Only the host's side; the device's toggle changes with the request that clears the halt.
        toggles_[{address, endpoint}] = false;
    }
    // Nothing to remember: `find` asks the devices for their addresses, and control packets have a
    // fixed size here.
    void address_changed(std::uint8_t, std::uint16_t) override {}

    /* Called after every NAK: time passes, and the device gets ready. */
    std::function<void()> meanwhile;

private:
    // Moves data packet by packet until everything is through, a short packet comes, or something
    // goes wrong. It serves data and status stages as well as plain transfers.
    outcome move(usb_device &d, std::uint8_t address, std::uint8_t endpoint,
                 std::span<std::uint8_t> data, std::size_t packet)
    {
        // A reference into the map, so the next transfer on this endpoint goes on where this one
        // stopped.
        bool &toggle = toggles_[{address, endpoint}];
        std::size_t moved = 0;
        for (unsigned naks = 0;;) {
            // With no data left the piece is empty, and so an empty transfer still sends or asks
            // for one packet.
            std::span piece = data.subspan(moved, std::min(packet, data.size() - moved));
            // Filled in as a perfect answer, because `out` returns only the reply; the checks of
            // toggle and size below then hold for OUT as well.
            usb_in_packet p = {usb_reply::ack, toggle, std::uint32_t(piece.size())};
            if (endpoint & 0x80)
                p = d.in(endpoint & 15, piece);
            else
                p.reply = d.out(endpoint, toggle, piece);
            if (p.reply == usb_reply::nak && meanwhile)
                meanwhile();
            // With a hook the device may take as long as it likes. Without one, NAKs are counted
            // over the whole transfer and the hundredth ends it.
            if (p.reply == usb_reply::nak && (meanwhile || ++naks < 100))
                continue;
            if (p.reply != usb_reply::ack)
                return {p.reply == usb_reply::stall ? ending::stalled
                        : p.reply == usb_reply::nak ? ending::timed_out
                                                    : ending::failed,
                        moved};
            // For IN: a packet with the old toggle is a repetition, and one larger than the room
            // is babble. Both count as failures.
            if (p.toggle != toggle || p.size > piece.size())
                return {ending::failed, moved};
            // Only an acknowledged packet advances the toggle, so after a NAK the same packet is
            // tried again.
            toggle = !toggle;
            moved += p.size;
            // With room for 1024 bytes in packets of 512, answers of 512 and 100 bytes end the
            // transfer at 612. Data that fills its last packet is not followed by an empty one.
            if (moved == data.size() || p.size < packet)
                return {ending::done, moved};
        }
    }

    usb_port &port_;
    std::map<std::pair<std::uint8_t, std::uint8_t>, bool> toggles_;
};

/* How a mass-storage command ended: the transport may recover, and then nothing is known. */
struct disk_result {
    // The first two are the disk's own verdict. `reset` means that the transport was recovered,
    // `lost` that recovery failed too.
    enum { passed, failed, reset, lost } end;
    std::size_t moved = 0;
    bool operator==(const disk_result &) const = default;
};

// Runs each command in three steps: a wrapper to endpoint 2, the data if there is any, and a
// status from endpoint 0x81. A step that goes wrong in a way the protocol does not provide for
// leads to `recover`, after which the next command can start afresh.
class bulk_only_client
{
public:
    /* The first command hears that the disk was reset. */
    bulk_only_client(usb_host &host, std::uint8_t address) : host_(host), address_(address)
    {
        // The result is dropped, since this command may well fail; it takes the news of the reset
        // so that the test's first own command does not.
        run({0, 0, 0, 0, 0, 0});
    }

    disk_result run(bytes command, bool in = false, std::span<std::uint8_t> data = {})
    {
        // A fresh tag for each command, so that a status left over from an earlier one is
        // recognised.
        std::uint32_t tag = next_tag_++;
        bytes wrapper = {'U', 'S', 'B', 'C'};
        // Tag and data length fill bytes 4 to 11, low byte first: tag 42 becomes 2a 00 00 00.
        for (std::size_t word : {std::size_t(tag), data.size()})
            append_little(wrapper, word, 4);
        wrapper.insert(wrapper.end(),
                       {std::uint8_t(in ? 0x80 : 0), 0, std::uint8_t(command.size())});
        wrapper.insert(wrapper.end(), command.begin(), command.end());
        // The wrapper is always 31 bytes: 15 of header and 16 for the command, padded with zeros.
        wrapper.resize(31);
        if (host_.transfer(address_, 2, wrapper).end != ending::done)
            return recover();

        outcome moved = {ending::done, 0};
        if (!data.empty())
            moved = host_.transfer(address_, in ? 0x81 : 2, data);
        // A stall ends only the data stage. The disk still has a status to give, which can be
        // fetched once the halt is cleared.
        if (moved.end == ending::stalled)
            clear_halt(in ? 0x81 : 2);
        else if (moved.end != ending::done)
            return recover();

        bytes status(13);
        outcome got = host_.transfer(address_, 0x81, status);
        // The status may be stalled once and is then asked for again; a second stall leads to
        // recovery.
        if (got.end == ending::stalled) {
            clear_halt(0x81);
            got = host_.transfer(address_, 0x81, status);
        }
        bytes expected = {'U', 'S', 'B', 'S'};
        // The status must repeat the tag from the wrapper.
        expected.insert(expected.end(), wrapper.begin() + 4, wrapper.begin() + 8);
        // Only a complete status with the right signature and tag, saying 0 or 1, can be believed.
        // A 2, the disk's sign for a phase error, also asks for recovery.
        if (got != outcome{ending::done, 13} || status[12] > 1 ||
            !std::equal(expected.begin(), expected.end(), status.begin()))
            return recover();
        return {status[12] ? disk_result::failed : disk_result::passed, moved.moved};
    }

    /* Sense key, and the code with its qualifier. */
    std::pair<unsigned, unsigned> sense()
    {
        // Starts as zeros, so a command that brings no data yields zeros. The bytes 28 and 00 at
        // 12 and 13 give 0x2800.
        bytes data(18);
        run({3, 0, 0, 0, 18, 0}, true, data);
        return {data[2], data[12] << 8 | data[13]};
    }

    // The length of `data` is not derived from `count`, so a test can make the two disagree.
    disk_result read(std::uint32_t sector, std::uint16_t count, std::span<std::uint8_t> data)
    {
        return run(command_10(0x28, 0, sector, count), true, data);
    }
    disk_result write(std::uint32_t sector, std::uint16_t count, std::span<std::uint8_t> data,
                      bool through = false)
    {
        // Flag 8 asks the disk to have the data on the medium before it reports success.
        return run(command_10(0x2a, through ? 8 : 0, sector, count), false, data);
    }
    // A count of 0 from sector 0 means the whole disk.
    disk_result flush() { return run(command_10(0x35, 0, 0, 0)); }

private:
    static bytes command_10(std::uint8_t code, std::uint8_t flags, std::uint32_t sector,
                            std::uint16_t count)
    {
        // SCSI wants the highest byte first: sector 0x12345678 becomes 12 34 56 78 in bytes 2 to
        // 5.
        return {code,
                flags,
                std::uint8_t(sector >> 24),
                std::uint8_t(sector >> 16),
                std::uint8_t(sector >> 8),
                std::uint8_t(sector),
                0,
                std::uint8_t(count >> 8),
                std::uint8_t(count),
                0};
    }
    bool clear_halt(std::uint8_t endpoint)
    {
        // Clearing a halt takes the device back to DATA0, so the host's toggle must follow or the
        // next packet would be taken for a repetition.
        host_.clear_toggle(address_, endpoint);
        return host_.order(address_, 0x02, 1, 0, endpoint) == ending::done;
    }
    disk_result recover()
    {
        bool answers = host_.order(address_, 0x21, 0xff, 0) == ending::done;
        // The class reset comes first, then the halts of both endpoints. The chain stops at the
        // first request that fails, and the disk then counts as lost.
        return {answers && clear_halt(0x81) && clear_halt(2) ? disk_result::reset
                                                             : disk_result::lost};
    }

    usb_host &host_;
    std::uint8_t address_;
    std::uint32_t next_tag_ = 42;
};

} // namespace board::test
