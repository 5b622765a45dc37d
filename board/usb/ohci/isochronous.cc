/* Isochronous endpoints: one packet a frame, at its appointed frame, and never repeated. */
#include "usb/ohci/schedule.h"

#include "machine/kernel_bug.h"

namespace board
{

namespace
{

constexpr unsigned most_packets = 8;

/* Up to eight frames in a row, and where in its two pages the data of each begins. */
struct isochronous_transfer {
    // Word 0 holds the first frame in its low half and the number of packets less one in bits 24
    // to 26. Words 4 to 7 hold one half word per packet: where it begins, until its status takes
    // that place.
    std::array<std::uint32_t, 8> words;

    std::uint16_t first_frame() const { return words[0]; }
    unsigned packets() const { return (words[0] >> 24 & 7) + 1; }
    std::uint32_t first_page() const { return words[1] & ~(ohci_page - 1); }
    std::uint32_t last() const { return words[3]; }

    std::uint16_t status(unsigned n) const { return words[4 + n / 2] >> 16 * (n % 2); }
    // The value must fit in 16 bits: for an even packet, higher bits would land in the half of its
    // neighbour.
    void set_status(unsigned n, std::uint32_t value)
    {
        std::uint32_t &word = words[4 + n / 2];
        word = n % 2 ? (word & 0xffff) | value << 16 : (word & 0xffff0000) | value;
    }
    /* From the start of the first page; bit 12 stands for the second one. */
    std::uint32_t start(unsigned n) const
    {
        if (n < packets())
            return status(n) & 0x1fff;
        // Past the last packet this is one more than the last byte, so that start(n + 1) -
        // start(n) is a size for the last packet too. With the first page at 0x4000 and the last
        // byte at 0x51ff it gives 0x1ff + 0x1000 + 1 = 0x1200.
        const bool two_pages = first_page() != (last() & ~(ohci_page - 1));
        return last() % ohci_page + (two_pages ? ohci_page : 0) + 1;
    }
};

} // namespace

void ohci_schedule::run_isochronous(const ohci_endpoint &e, unsigned frame)
{
    for (ohci_endpoint now = e; !now.rests(); load(now.at, now.words)) {
        isochronous_transfer t;
        if (now.first() % sizeof(t.words))
            kernel_bug("OHCI: isochronous descriptor 0x%08x is not aligned to 32 bytes",
                       now.first());
        load(now.first(), t.words);
        // The difference wraps with the 16-bit frame number: frame 2 less first frame 0xfffe is
        // packet 4. Frame 5 less 7 is 0xfffe, whose top bit means too early.
        const std::uint16_t n = std::uint16_t(frame) - t.first_frame();
        if (n & 0x8000)
            return; /* its time has not come */

        // A late transfer is retired unmoved and the loop looks at the next one, so one frame can
        // clear several.
        const bool late = n >= t.packets();
        if (!late) {
            const std::uint32_t from = t.start(n), end = t.start(n + 1);
            if (end < from || end - from > now.packet())
                kernel_bug("OHCI: isochronous descriptor 0x%08x: packet %u from 0x%x to 0x%x",
                           now.first(), n, from, end);
            const std::uint32_t at = from < ohci_page
                                         ? t.first_page() + from
                                         : (t.last() & ~(ohci_page - 1)) + from % ohci_page;
            // This overwrites where packet n begins, which has been read by now. The entry of
            // packet n + 1 stays as it is for the next frame.
            t.set_status(n, move_isochronous(now, at, t.last(), end - from));
            store(now.first() + 16, std::span(t.words).subspan(4));
            if (n + 1u < t.packets())
                return;
        }
        const ohci_transfer whole{.at = now.first(),
                                  .words = {t.words[0], t.words[1], t.words[2], t.words[3]}};
        // No halted bit is passed, so a late transfer does not stop the queue as an error does in
        // retire().
        finish(now, whole, late ? ohci_overrun : ohci_good, now.head() & ohci_endpoint::carry);
        if (!late)
            return;
    }
}

/* The packet's status: a condition code and how much came. */
std::uint32_t ohci_schedule::move_isochronous(const ohci_endpoint &e, std::uint32_t from,
                                              std::uint32_t second_page, std::uint32_t size)
{
    usb_device *device = device_of(e);
    if (!device || !has_time(e.speed(), size))
        return ohci_no_answer << 12;

    const bool in = e.direction() == 2;
    const usb_pipe_id pipe = {e.device(), std::uint8_t(e.number() | (in ? 0x80 : 0)),
                              usb_endpoint_type::isochronous};
    std::array<std::uint8_t, 1023> buffer;
    std::span<std::uint8_t> data = std::span(buffer).first(size);
    if (!in) {
        read_buffer(from, second_page, data);
        if (send(device, pipe, false, data) != usb_reply::ack)
            return ohci_no_answer << 12;
    } else {
        const usb_in_packet packet = receive(device, pipe, false, data);
        if (packet.reply != usb_reply::ack)
            return ohci_no_answer << 12;
        // Nothing is written to memory when more came than fits.
        if (packet.size > size)
            return ohci_overrun << 12 | size;
        data = data.first(packet.size);
        write_buffer(from, second_page, data);
    }
    if (capture)
        capture->finish(pipe, usb_reply::ack);
    if (!in)
        return ohci_good;
    // If 100 bytes of 192 came, this is ohci_underrun in the top four bits and 100 below.
    return (data.size() < size ? ohci_underrun : ohci_good) << 12 | data.size();
}

} // namespace board
