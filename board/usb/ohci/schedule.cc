/*
 * Moves packets for the endpoints that software lists in memory and charges their wire time to the
 * frame. run_slice() shares time between the control and bulk lists, and run_periodic() walks the
 * chain of one frame; both load an endpoint, compare it with its entry in known_ and try its first
 * transfer. A transfer that ends goes through finish() to the head of the done queue. end_frame()
 * forgets endpoints at rest, counts down the delay and hands out that queue. begin_frame() has to
 * come before the work of a frame, because busy_ adds up until then.
 */
#include "usb/ohci/schedule.h"

#include "machine/kernel_bug.h"
#include "usb/controller/descriptor.h"

#include <algorithm>
#include <utility>

namespace board
{

// In nanoseconds, like busy_: a frame is 1 ms, and each of its 8 slices 125000.
static constexpr std::uint32_t frame_time = 1000000;
static constexpr std::uint32_t slice_time = frame_time / ohci_schedule::slices;
// Also the size of the buffers in move_out() and move_in(). check_endpoint() refuses larger
// packets, which keeps their first(size) within bounds.
static constexpr std::uint32_t packet_limit = 1023;
static constexpr unsigned list_limit = 100000;
static constexpr unsigned failures_allowed = 2;

static constexpr const char *endpoint_words[] = {"control word", "tail", "head", "next endpoint"};
static constexpr const char *transfer_words[] = {"control word", "buffer", "next transfer",
                                                 "buffer's end"};
static constexpr descriptor_kind endpoint_kind = {"OHCI: endpoint", endpoint_words, "frame"};
static constexpr descriptor_kind transfer_kind = {"OHCI: transfer descriptor", transfer_words,
                                                  "frame"};

// Directions 1 and 2 are fixed by the endpoint. Otherwise each transfer brings its own, as the
// stages of a control transfer need.
static bool is_in(const ohci_endpoint &e, const ohci_transfer &t)
{
    return e.direction() == 2 || (e.direction() != 1 && t.pid() == ohci_pid::in);
}

// Endpoint 0 is one pipe for both directions, so the direction bit is left out there.
static usb_pipe_id pipe_of(const ohci_endpoint &e, bool in)
{
    if (!e.number())
        return {e.device(), 0, usb_endpoint_type::control};
    return {e.device(), std::uint8_t(e.number() | (in ? 0x80 : 0)), e.type};
}

// busy_ is not touched here; begin_frame() clears it.
void ohci_schedule::reset()
{
    control = bulk = {};
    known_.clear();
    done_.clear();
    done_head_ = 0;
    done_delay_ = no_delay;
}

/* What real hardware leaves undefined is refused at the first sight of an endpoint. */
void ohci_schedule::check_endpoint(const ohci_endpoint &e) const
{
    // The order of the tests matters: reserved bits are refused even in a place holder, but its
    // packet size may be 0, so it has to leave before that test.
    const char *fault = nullptr;
    if (e.head() & 0xc)
        fault = "reserved bits in the head of its queue";
    else if (e.rests())
        return; /* place holders have no endpoint to speak of */
    else if (!e.packet() || e.packet() > packet_limit)
        fault = "impossible packet size";
    else if (e.isochronous() && e.type != usb_endpoint_type::interrupt)
        fault = "isochronous, but not in the periodic list";
    if (fault)
        kernel_bug("OHCI: endpoint 0x%08x: %s (0x%08x 0x%08x 0x%08x 0x%08x)", e.at, fault,
                   e.words[0], e.words[1], e.words[2], e.words[3]);
}

// The tail is not compared, since appending to the queue moves it. The skip bit is left out
// because software may change it at any time.
void ohci_schedule::check_unchanged(const ohci_endpoint &e, const memory_of_endpoint &known) const
{
    if ((e.control() ^ known.endpoint.control()) & ~ohci_endpoint::skip)
        expect_unchanged(endpoint_kind, e.at, 0, std::span(known.endpoint.words).first(1), e.words,
                         "reused before the frame was over");
    // The head counts only if there was work before and the skip bit is clear now. An endpoint
    // that rested may be given a new queue.
    if (!known.endpoint.rests() && !(e.control() & ohci_endpoint::skip))
        expect_unchanged(endpoint_kind, e.at, 2, std::span(known.endpoint.words).subspan(2, 1),
                         std::span(e.words).subspan(2),
                         "given another queue while it is worked on");
}

ohci_endpoint ohci_schedule::load_endpoint(std::uint32_t address, usb_endpoint_type type)
{
    ohci_endpoint e{.at = address, .type = type};
    load(address, e.words);
    // A fresh entry has nothing to compare with. Otherwise the old copy must stay until
    // check_unchanged() has seen it, and only the endpoint is replaced then: the transfer beside
    // it is still needed by load_transfer().
    auto [at, fresh] = known_.try_emplace(address);
    if (!fresh)
        check_unchanged(e, at->second);
    check_endpoint(e);
    at->second.endpoint = e;
    return e;
}

ohci_transfer ohci_schedule::load_transfer(const ohci_endpoint &e)
{
    ohci_transfer t{.at = e.first()};
    load(t.at, t.words);
    // The same address means that this transfer is already under way, and it must look as save()
    // left it. finish() clears the entry, so a descriptor that is queued again at once still
    // counts as new.
    ohci_transfer &known = known_[e.at].transfer;
    if (known.at == t.at)
        expect_unchanged(transfer_kind, t.at, 0, known.words, t.words,
                         "changed while it is active");
    else if (capture)
        capture->begin(pipe_of(e, is_in(e, t)));
    if (t.buffer() && t.left() > 2 * ohci_page)
        kernel_bug("OHCI: transfer descriptor 0x%08x: its buffer ends before it begins", t.at);
    known = t;
    return t;
}

bool ohci_schedule::has_time(usb_speed speed, std::uint32_t bytes)
{
    // Time is charged even if the packet does not fit. With busy_ at 990000 and a packet of 20000
    // the end is 1010000: busy_ becomes 1000000 and the answer is false, which leaves no room for
    // a smaller packet to slip in.
    const std::uint32_t end = busy_ + usb_wire_time(speed, bytes);
    busy_ = std::min(end, frame_time); /* what does not fit waits for the next frame */
    return end <= frame_time;
}

usb_device *ohci_schedule::device_of(const ohci_endpoint &e) const
{
    usb_device *device = find(e.device());
    // A device of another speed than the endpoint claims counts as absent.
    return device && device->speed() == e.speed() ? device : nullptr;
}

void ohci_schedule::run_slice(unsigned slice, unsigned control_turns, bool bulk_on)
{
    // Time never runs backwards: slice 3 covers 375000 to 500000, but if earlier work lasted until
    // 510000, the loop below does not run at all. A packet may also run past the end of its slice,
    // as has_time() minds only the end of the frame.
    busy_ = std::max(busy_, slice * slice_time);
    slice_end_ = (slice + 1) * slice_time;
    // Endpoints that had nothing to move in the last slice are asked again in this one.
    control.quiet = bulk.quiet = false;

    unsigned turns = 0;
    for (bool served = true; served && busy_ < slice_end_;) {
        served = false;
        for (unsigned n = 0; n < control_turns && busy_ < slice_end_; n++)
            served |= serve(control, usb_endpoint_type::control);
        if (bulk_on && busy_ < slice_end_)
            served |= serve(bulk, usb_endpoint_type::bulk);
        // A ring of endpoints at rest takes no time and never gets back to the head, so neither
        // busy_ nor the quiet flag would end this loop.
        if (++turns == list_limit)
            kernel_bug("OHCI: the control list at 0x%08x or the bulk list at 0x%08x has no end",
                       control.head, bulk.head);
    }
}

/* Whose turn it is gets it. False: the list has nothing to do until the next slice. */
bool ohci_schedule::serve(ohci_list &list, usb_endpoint_type type)
{
    // The end of the list was reached. Another pass starts only if the last one met an endpoint
    // with work and moved something, or if a new slice has cleared the quiet flag.
    if (!list.current) {
        if (!list.filled || list.quiet)
            return false;
        list.filled = false;
        list.quiet = true;
        list.current = list.head;
        if (!list.current)
            return false;
    }
    const ohci_endpoint e = load_endpoint(list.current, type);
    const progress made = run(e);
    // This judges the endpoint as it was loaded. If the packet just emptied its queue, one more
    // pass finds it at rest and leaves the list unfilled.
    list.filled |= !e.rests();
    list.quiet &= made != progress::some;
    // Without time the endpoint keeps its turn and is the first one in the next frame. has_time()
    // has set busy_ to the end of the frame, which stops run_slice() too.
    if (made != progress::no_time)
        list.current = e.next();
    return true;
}

bool ohci_schedule::run_periodic(std::uint32_t first, unsigned frame, bool isochronous_on)
{
    unsigned visited = 0;
    for (std::uint32_t address = first & ~15; address;) {
        const ohci_endpoint e = load_endpoint(address, usb_endpoint_type::interrupt);
        // The walk ends here, not just this turn: whatever is linked behind an isochronous
        // endpoint is not reached while they are off.
        if (e.isochronous() && !isochronous_on)
            return true;
        // A lack of time does not stop the walk here; it ends up in the status of the packet.
        if (e.isochronous())
            run_isochronous(e, frame);
        else if (run(e) == progress::no_time)
            return false;
        address = e.next();
        if (++visited == list_limit)
            kernel_bug("OHCI: the periodic list of frame %u has no end", frame);
    }
    return true;
}

/* One packet of the endpoint's first transfer. */
ohci_schedule::progress ohci_schedule::run(const ohci_endpoint &e)
{
    if (e.rests())
        return progress::none;
    ohci_transfer t = load_transfer(e);
    // An endpoint direction of 1 or 2 has the same value as the matching ohci_pid.
    const bool fixed = e.direction() == 1 || e.direction() == 2;
    const ohci_pid pid = fixed ? ohci_pid(e.direction()) : t.pid();
    if (pid == ohci_pid::reserved)
        kernel_bug("OHCI: transfer descriptor 0x%08x has no direction", t.at);

    // With 100 bytes left and packets of 64 this gives 64, then 36. An empty transfer still sends
    // a packet of 0 bytes.
    const std::uint32_t room = std::min(t.left(), e.packet());
    // This comes before the device or the descriptor is touched, so the same packet can be tried
    // afresh in the next frame.
    if (!has_time(e.speed(), room))
        return progress::no_time;
    // Only this copy gets the toggle. After a NAK it is dropped unsaved, and the next try takes
    // the toggle from the head again.
    if (!t.own_toggle())
        t.set_toggle(e.head() & ohci_endpoint::carry);

    // The size is preset for packets that go out: when acknowledged, they count in full.
    usb_in_packet packet{.size = room};
    usb_device *device = device_of(e);
    if (pid == ohci_pid::in)
        packet = move_in(e, t, device, room);
    else
        packet.reply = move_out(e, t, pid, device, room);
    switch (packet.reply) {
    case usb_reply::ack:
        if (packet.size > room)
            retire(e, t, ohci_overrun);
        else
            advance(e, t, packet.size);
        return progress::some;
    case usb_reply::nak:
        return progress::none;
    case usb_reply::stall:
        retire(e, t, ohci_stalled);
        return progress::some;
    case usb_reply::none:
        count_error(e, t);
        return progress::none;
    }
    return progress::none;
}

usb_reply ohci_schedule::move_out(const ohci_endpoint &e, const ohci_transfer &t, ohci_pid pid,
                                  usb_device *device, std::uint32_t size)
{
    std::array<std::uint8_t, packet_limit> buffer;
    const std::span data = std::span(buffer).first(size);
    read_buffer(t.buffer(), t.last(), data);
    if (pid != ohci_pid::setup)
        return send(device, pipe_of(e, false), t.toggle(), data);
    // The size must be settled before first<8>() below, which needs 8 bytes to be there.
    if (size != 8 || t.toggle())
        kernel_bug("OHCI: transfer descriptor 0x%08x: a SETUP packet has 8 bytes and DATA0", t.at);
    return setup(device, pipe_of(e, false), data.first<8>());
}

usb_in_packet ohci_schedule::move_in(const ohci_endpoint &e, const ohci_transfer &t,
                                     usb_device *device, std::uint32_t size)
{
    std::array<std::uint8_t, packet_limit> buffer;
    const std::span room = std::span(buffer).first(size);
    const usb_in_packet packet = receive(device, pipe_of(e, true), t.toggle(), room);
    // Memory stays as it was unless the packet was acknowledged and fits; run() turns a larger one
    // into an overrun.
    if (packet.reply == usb_reply::ack && packet.size <= size)
        write_buffer(t.buffer(), t.last(), room.first(packet.size));
    return packet;
}

void ohci_schedule::read_buffer(std::uint32_t from, std::uint32_t second_page,
                                std::span<std::uint8_t> to)
{
    // For 256 bytes at 0x10f80, 128 come from the end of that page and 128 from the start of the
    // second. Only the page number of second_page matters, so the address of the buffer's last
    // byte will do. If the first page holds it all, the second part is empty.
    const std::size_t here = std::min<std::size_t>(to.size(), ohci_page - from % ohci_page);
    read(from, to.first(here));
    read(second_page & ~(ohci_page - 1), to.subspan(here));
}

void ohci_schedule::write_buffer(std::uint32_t to, std::uint32_t second_page,
                                 std::span<const std::uint8_t> from)
{
    const std::size_t here = std::min<std::size_t>(from.size(), ohci_page - to % ohci_page);
    write(to, from.first(here));
    write(second_page & ~(ohci_page - 1), from.subspan(here));
}

/* One packet is through. A short one ends the transfer as well as the last one. */
void ohci_schedule::advance(const ohci_endpoint &e, ohci_transfer &t, std::uint32_t bytes)
{
    // This cannot go below zero, since run() passes no more than the room it took from t.left().
    const std::uint32_t left = t.left() - bytes;
    std::uint32_t next = t.buffer() + bytes;
    // The second page need not follow the first in memory. From 0x10fc0, 64 bytes lead to 0x11000;
    // with the last byte at 0x23456 the buffer goes on at 0x23000.
    if (next / ohci_page != t.buffer() / ohci_page)
        next = (t.last() & ~(ohci_page - 1)) + next % ohci_page;
    t.buffer() = left ? next : 0;
    t.set_toggle(!t.toggle());
    t.set_errors(0);
    t.set_condition(ohci_good);
    // Only a full packet with more to come keeps the transfer in its queue. If 10 bytes came
    // instead of 64 and some are still missing, it retires, with an underrun unless it may be
    // short.
    if (left && bytes == e.packet())
        return save(e, t);
    retire(e, t, left && !t.may_be_short() ? ohci_underrun : ohci_good);
}

/* The third failure in a row ends the transfer. */
void ohci_schedule::count_error(const ohci_endpoint &e, ohci_transfer &t)
{
    // errors() goes 0, 1, 2 over two saved failures, and the next one gets here. A packet that
    // goes through sets it back to 0.
    if (t.errors() == failures_allowed)
        return retire(e, t, ohci_no_answer);
    t.set_errors(t.errors() + 1);
    t.set_condition(ohci_no_answer);
    save(e, t);
}

// Memory and known_ must change together, or load_transfer() would take the controller's own
// progress for a change by software.
void ohci_schedule::save(const ohci_endpoint &e, const ohci_transfer &t)
{
    store(t.at, t.words);
    known_[e.at].transfer = t;
}

void ohci_schedule::retire(const ohci_endpoint &e, ohci_transfer &t, ohci_condition code)
{
    // A request may be spread over several descriptors. One that ended well, in full and without
    // asking for a report leaves the capture open for the next.
    const bool ends = code != ohci_good || t.left() || t.delay() != no_delay;
    if (capture && ends)
        capture->finish(pipe_of(e, is_in(e, t)), code == ohci_stalled || code == ohci_overrun
                                                     ? usb_reply::stall
                                                 : code == ohci_no_answer ? usb_reply::none
                                                                          : usb_reply::ack);
    // The toggle moves to the head of the queue, where the next transfer without its own picks it
    // up. A code other than good halts the endpoint as well.
    finish(e, t, code,
           (t.toggle() ? ohci_endpoint::carry : 0) | (code ? ohci_endpoint::halted : 0));
}

/* From the endpoint's queue to the done queue, which is linked backwards. */
void ohci_schedule::finish(ohci_endpoint e, ohci_transfer t, ohci_condition code,
                           std::uint32_t head_bits)
{
    const std::uint32_t next = t.words[2];
    // The low four bits of the head hold flags, so the next address must leave them free.
    if (!next || next & 15)
        kernel_bug("OHCI: transfer descriptor 0x%08x does not lead to the tail of its queue, but "
                   "to 0x%08x",
                   t.at, next);
    e.head() = next | head_bits;
    // Only the head is written, at byte 8. Storing the whole endpoint could undo a tail that
    // software has moved in the meantime.
    store(e.at + 8, std::span(e.words).subspan(2, 1));
    known_[e.at] = {.endpoint = e, .transfer = {}};

    t.set_condition(code);
    // If A is done before B, B points to A and the head is B.
    t.words[2] = done_head_;
    store(t.at, t.words);
    done_head_ = t.at;
    // The most urgent transfer sets the delay for the whole queue: 3 and then 1 gives 1, and an
    // error makes it 0.
    done_delay_ = std::min(done_delay_, code ? 0 : t.delay());
    done_.push_back(t);
}

std::optional<std::uint32_t> ohci_schedule::end_frame(bool may_report)
{
    /* What rests now may change from now on. */
    std::erase_if(known_, [this](const auto &entry) {
        const memory_of_endpoint &known = entry.second;
        ohci_endpoint e = known.endpoint;
        // Memory is read again here, because software may have changed the endpoint since its last
        // turn, or it may have had none in this frame.
        load(e.at, e.words);
        if (capture && (e.control() & ohci_endpoint::skip) && known.transfer.at)
            capture->abort(pipe_of(e, is_in(e, known.transfer)));
        if (e.rests() || known.endpoint.rests())
            return true;
        check_unchanged(e, known);
        return false;
    });

    // A delay of 2 becomes 1, then 0, and the third end of a frame reports the queue. If reporting
    // is not allowed then, the delay stays 0 and the next frame tries again.
    if (done_delay_ && done_delay_ != no_delay)
        done_delay_--;
    else if (!done_delay_ && may_report) {
        for (const ohci_transfer &t : done_) {
            ohci_transfer now = t;
            load(t.at, now.words);
            expect_unchanged(transfer_kind, t.at, 0, t.words, now.words,
                             "reused before it was reported");
        }
        done_.clear();
        done_delay_ = no_delay;
        // The head goes back to 0, so the next finished transfer starts a new chain.
        return std::exchange(done_head_, 0);
    }
    return std::nullopt;
}

} // namespace board
