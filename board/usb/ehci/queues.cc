/*
 * Works through the queue heads of the ring and of the periodic schedule, moving one packet at a
 * time. Both walks load a queue head, compare it with the copy kept from an earlier visit, and
 * stop with kernel_bug where software broke the rules. Then run fetches a transfer if none is
 * active, and transact moves a packet. Whatever changes the words ends in save, directly or
 * through retire, so that memory and copy agree. The ring position and the lap and frame counts
 * outlive a call; end_frame has to close each frame of run_periodic calls.
 */
#include "usb/ehci/queues.h"

#include "machine/kernel_bug.h"
#include "usb/controller/descriptor.h"

#include <algorithm>

namespace board
{

enum : unsigned { /* words of a queue head; a transfer descriptor is the part from `next` on */
                  word_link,
                  word_endpoint,
                  word_schedule,
                  word_current,
                  word_next,
                  word_alternate,
                  word_token,
                  word_buffers,
};
// Turns the token's word number in a queue head into that in a transfer descriptor: 6 - 4 = 2.
static constexpr unsigned transfer_token = word_token - word_next;

static constexpr std::uint32_t ends = 1; /* the T bit of every pointer */

enum : std::uint32_t { /* the token */
                       ping = 0x01,
                       transaction_error = 0x08,
                       babble = 0x10,
                       halted = 0x40,
                       active = 0x80,
                       error_counter = 0x0c00,
                       one_error = 0x0400,
                       interrupt_on_complete = 0x8000,
                       toggle_bit = 0x80000000,
};

enum : unsigned { pid_out, pid_in, pid_setup };

static constexpr unsigned ring_limit = 10000;
static constexpr std::uint32_t page_size = 4096;

static bool is_link(std::uint32_t word, ehci_link type)
{
    return !(word & ends) && !(word & 0x18) && (word >> 1 & 3) == unsigned(type);
}

using words = std::span<const std::uint32_t>;

/* Halted, or without a transfer now and next: nothing to do, until software changes that. */
static bool rests(words head)
{
    // The AND leaves the T bit only if both pointers have it; one usable pointer is enough to keep
    // the queue head from resting.
    return (head[word_token] & halted) ||
           (!(head[word_token] & active) && (head[word_next] & head[word_alternate] & ends));
}

static constexpr const char *head_words[] = {
    "link",  "endpoint", "schedule", "current transfer", "next transfer", "alternative",
    "token", "buffer 0", "buffer 1", "buffer 2",         "buffer 3",      "buffer 4"};
static constexpr descriptor_kind head_kind = {"EHCI: queue head", head_words, "microframe"};
/* It has the words that a queue head has from its next transfer on. */
static constexpr descriptor_kind transfer_kind = {
    "EHCI: transfer descriptor", std::span(head_words).subspan(word_next), "microframe"};

/* Software may halt a transfer at any time. */
static std::uint32_t except_halted(std::uint32_t now, std::uint32_t before)
{
    // The halted bit is taken from the earlier word, so it never shows as a difference when the
    // two are compared.
    return (now & ~halted) | (before & halted);
}

// A working copy of the twelve words; changes stay here until save writes them to the address. The
// pointer known leads to the lasting copy. It is null in the short-lived ones made only for a
// look, which must not reach fetch, retire or save.
struct ehci_queues::queue_head {
    std::uint32_t address;
    std::array<std::uint32_t, 12> words;
    copy *known = nullptr;

    std::uint32_t &token() { return words[word_token]; }
    std::uint32_t token() const { return words[word_token]; }

    unsigned device() const { return words[word_endpoint] & 0x7f; }
    unsigned endpoint() const { return words[word_endpoint] >> 8 & 15; }
    unsigned speed_code() const { return words[word_endpoint] >> 12 & 3; }
    usb_speed speed() const { return usb_speed(speed_code()); }
    bool toggle_from_transfer() const { return words[word_endpoint] & 0x4000; }
    bool head_of_ring() const { return words[word_endpoint] & 0x8000; }
    std::uint32_t packet_size() const { return words[word_endpoint] >> 16 & 0x7ff; }
    bool split_control() const { return words[word_endpoint] & 0x08000000; }
    unsigned reload() const { return words[word_endpoint] >> 28; }

    unsigned start_mask() const { return words[word_schedule] & 0xff; }
    usb_translator translator() const
    {
        return {std::uint8_t(words[word_schedule] >> 16 & 0x7f),
                std::uint8_t(words[word_schedule] >> 23 & 0x7f)};
    }
    unsigned multiplier() const { return words[word_schedule] >> 30; }

    unsigned pid() const { return token() >> 8 & 3; }
    std::uint32_t bytes_left() const { return token() >> 16 & 0x7fff; }
    std::uint32_t offset() const
    {
        // The page number comes from the token, the place within it from the low bits of buffer 0,
        // whichever page is current. Page 2 with 0x10 gives 8208.
        return (token() >> 12 & 7) * page_size + (words[word_buffers] & (page_size - 1));
    }
    ehci_wire::pages pages() const { return std::span(words).subspan(word_buffers); }

    usb_pipe_id pipe() const
    {
        // Endpoint 0 is one pipe for both directions, so its address has no direction bit.
        if (!endpoint())
            return {std::uint8_t(device()), 0, usb_endpoint_type::control};
        return {std::uint8_t(device()), std::uint8_t(endpoint() | (pid() == pid_in ? 0x80 : 0)),
                start_mask() ? usb_endpoint_type::interrupt : usb_endpoint_type::bulk};
    }
};

/* What real hardware leaves undefined is refused at the first sight of a queue head. */
void ehci_queues::check_endpoint(const queue_head &q, bool in_ring) const
{
    const char *fault = nullptr;
    bool idle = q.token() & halted; /* place holders have no endpoint to speak of */
    // The first fault found is the one reported. Tests that do not ask for idle hold for place
    // holders too.
    if (q.speed_code() == 3)
        fault = "reserved speed";
    else if (in_ring && !is_link(q.words[word_link], ehci_link::queue_head))
        fault = "the ring's link is no queue head";
    else if (in_ring && q.start_mask())
        fault = "start mask in the ring";
    else if (!in_ring && !q.start_mask() && !idle)
        fault = "no start mask in the periodic schedule";
    else if (!in_ring && q.head_of_ring())
        fault = "head of ring in the periodic schedule";
    else if (!in_ring && q.reload())
        fault = "NAK counter in the periodic schedule";
    else if (q.packet_size() > ehci_packet_limit || (!q.packet_size() && !idle))
        fault = "impossible packet size";
    else if (!q.multiplier() && !idle)
        fault = "multiplier 0";
    else if (!idle && q.split_control() != (q.speed() != usb_speed::high && !q.endpoint()))
        fault = "wrong control endpoint flag";
    if (fault)
        kernel_bug("EHCI: queue head 0x%08x: %s (endpoint words 0x%08x 0x%08x)", q.address, fault,
                   q.words[word_endpoint], q.words[word_schedule]);
}

/*
 * A queue head at rest may be given new work. One with a transfer under way may only be
 * halted, and none may change its endpoint before the controller has released it.
 */
void ehci_queues::check_copy(const queue_head &q, const copy &known, const char *reused) const
{
    // These two words may not change in any state, not even halted; only a queue head that counts
    // as new escapes this check.
    expect_unchanged(head_kind, q.address, word_endpoint,
                     words(known.head).subspan(word_endpoint, 2),
                     words(q.words).subspan(word_endpoint), reused);
    // Past this line the copy was active and software has not halted it, so everything from the
    // current transfer on is the controller's to write.
    if ((known.head[word_token] & (active | halted)) != active || (q.token() & halted))
        return;
    expect_unchanged(head_kind, q.address, word_current, words(known.head).subspan(word_current),
                     words(q.words).subspan(word_current), "changed while its transfer is active");
}

/*
 * Most queue heads rest most of the time. Of those only the link is looked at, and what may
 * wake them.
 */
bool ehci_queues::still_rests(std::uint32_t address, copy &known)
{
    if (!rests(known.head))
        return false;
    std::array<std::uint32_t, word_token + 1> now;
    wire_.load(address, now);
    if (!rests(now))
        return false;
    // The endpoint words are not copied: a change made to them at rest must remain a difference
    // for check_copy to find once the queue head wakes.
    known.head[word_link] = now[word_link];
    std::copy(now.begin() + word_current, now.end(), known.head.begin() + word_current);
    return true;
}

/* A queue head can become active without a fetch: software let its transfer go on. */
void ehci_queues::take(const queue_head &q, copy &known, bool fresh)
{
    // Asked before the copy is overwritten below. A queue head that is new or was resting has no
    // valid transfer on record.
    const bool unknown = fresh || rests(known.head);
    if (!unknown && (q.token() & halted) && wire_.capture)
        wire_.capture->abort(q.pipe());
    known.head = q.words;
    // fetch, which records the transfer otherwise, is skipped for an active queue head. Without
    // this load, retire would compare the descriptor with a stale copy.
    if (unknown && (q.token() & (active | halted)) == active)
        wire_.load(q.words[word_current], known.transfer);
}

/*
 * Called after a whole lap: what it did not come across has been unlinked. Until then a
 * resting queue head could still be given work, and lose it again.
 */
void ehci_queues::check_unlinked()
{
    static constexpr const char *mistake = "unlinked and reused before the doorbell answered";
    if (lap_heads_ == ring_copies_.size())
        return;
    for (auto &[address, known] : ring_copies_) {
        if (known.seen == lap_)
            continue;
        std::array<std::uint32_t, 12> now;
        wire_.load(address, now);
        const std::uint32_t token = now[word_token];
        now[word_token] = except_halted(token, known.head[word_token]);
        // On the lap that first misses a resting queue head only its two endpoint words must
        // match. On later laps, or if it was not at rest, everything after the link must.
        const std::size_t fixed = !known.unlinked && rests(known.head) ? +word_current : now.size();
        expect_unchanged(head_kind, address, word_endpoint,
                         words(known.head).first(fixed).subspan(word_endpoint),
                         words(now).subspan(word_endpoint), mistake);
        // A link that still leads to a queue head may differ from the known one; anything else
        // must be what it was.
        if (!is_link(now[word_link], ehci_link::queue_head))
            expect_unchanged(head_kind, address, word_link, words(known.head).first(1), now,
                             mistake);
        now[word_token] = token;
        if (!rests(known.head) && !known.unlinked && wire_.capture)
            wire_.capture->abort(queue_head{address, known.head}.pipe());
        known.unlinked = true;
        known.head = now;
    }
}

void ehci_queues::forget_ring()
{
    quiet_ring_.begin();
    ring_copies_.clear();
    lap_heads_ = 0;
}

void ehci_queues::forget_periodic()
{
    // Both lists point into this map, so all three are emptied together.
    periodic_copies_.clear();
    frame_heads_.clear();
    last_frame_heads_.clear();
}

void ehci_queues::let_go()
{
    forget_ring();
    /* Go on from the head, which is never unlinked. */
    for (unsigned n = 0; n < ring_limit; n++) {
        queue_head q{ring_, {}};
        wire_.load(ring_, q.words);
        if (q.head_of_ring())
            return;
        ring_ = q.words[word_link] & ~0x1f;
    }
}

// Starts where the last call stopped, which need not be the head. The call ends after a full lap
// from the head in which nothing moved, or when a high-speed packet no longer fits. In the second
// case ring_ stays put, so the same queue head comes first in the next call.
void ehci_queues::run_ring()
{
    if (quiet_ring_.holds())
        return;
    bool from_head = false, moved = false;
    for (unsigned n = 0;; n++) {
        if (n == ring_limit)
            kernel_bug("EHCI: the ring at 0x%08x has no head", ring_);

        auto [at, fresh] = ring_copies_.try_emplace(ring_);
        copy &known = at->second;
        const bool idle = still_rests(ring_, known);
        queue_head q{ring_, known.head, &known};
        if (!idle) {
            wire_.load(ring_, q.words);
            if (fresh)
                check_endpoint(q, true);
            else
                check_copy(q, known, "reused before the doorbell answered");
            take(q, known, fresh);
        }
        if (q.head_of_ring()) {
            if (from_head) {
                // A full lap is over, so a queue head not seen in it is off the ring. The quiet
                // record is closed only if every copy was seen.
                check_unlinked();
                if (lap_heads_ == ring_copies_.size())
                    quiet_ring_.end();
                if (!moved)
                    return;
            }
            quiet_ring_.begin();
            from_head = true;
            moved = false;
            lap_++;
            lap_heads_ = 0;
        }
        // Counts each queue head once a lap, although a call that ran out of time leads to a
        // second visit. A new copy counts whatever its seen holds.
        lap_heads_ += fresh || known.seen != lap_;
        known.seen = lap_;
        known.unlinked = false;

        if (idle)
            quiet_ring_.add(ring_, quiet_way::longest_place);
        else
            quiet_ring_.spoil();
        const progress p = idle ? progress::none : run(q);
        if (p == progress::no_time)
            return;
        moved |= p == progress::some;
        ring_ = q.words[word_link] & ~0x1f;
    }
}

std::uint32_t ehci_queues::run_periodic(std::uint32_t address, unsigned microframe, quiet_way &way)
{
    auto [at, fresh] = periodic_copies_.try_emplace(address);
    copy &known = at->second;
    // Several microframes may reach the same queue head, but it is listed once a frame.
    if (fresh || known.seen != frame_)
        frame_heads_.push_back(&*at);
    // Worked out before seen is renewed. Last seen in frame 10, a queue head is still bound in
    // frame 11 and free in frame 12, where the difference is 2.
    const bool free = fresh || frame_ - known.seen > 1;
    known.seen = frame_;
    if (!free && still_rests(address, known)) {
        way.add(address, quiet_way::longest_place);
        return known.head[word_link];
    }

    way.spoil();
    queue_head q{address, {}, &known};
    wire_.load(address, q.words);
    if (!free)
        check_copy(q, known, "reused before two frames had passed");
    else if (fresh || q.words != known.head)
        check_endpoint(q, false);
    take(q, known, free);
    // The checks above run on each visit, but packets go only in the microframes of the start
    // mask: 0x04 means microframe 2. There may be as many as the multiplier says, until one does
    // not get through.
    if (q.start_mask() >> microframe & 1)
        for (unsigned n = 0; n < q.multiplier() && run(q) == progress::some; n++)
            ;
    return q.words[word_link];
}

/* What the last frame led to, and this one does not, is free from now on. */
void ehci_queues::end_frame()
{
    // A queue head last seen in frame 10 gets its final check here at the end of frame 11.
    for (const auto *head : last_frame_heads_) {
        const auto &[address, known] = *head;
        if (known.seen == frame_)
            continue;
        queue_head q{address, {}};
        wire_.load(address, q.words);
        check_copy(q, known, "reused before two frames had passed");
    }
    last_frame_heads_.swap(frame_heads_);
    frame_heads_.clear();
    frame_++;
}

ehci_queues::progress ehci_queues::run(queue_head &q)
{
    if (q.token() & halted)
        return progress::none;
    if (!(q.token() & active) && !fetch(q))
        return progress::none;
    return transact(q);
}

/* Take the next transfer descriptor into the queue head, if there is one with work in it. */
bool ehci_queues::fetch(queue_head &q)
{
    std::uint32_t from = q.words[word_next];
    // Bytes left over mean that the last transfer ended short; then the alternative is taken, if
    // it is valid, in place of the next.
    if (q.bytes_left() && !(q.words[word_alternate] & ends))
        from = q.words[word_alternate];
    if (from & ends)
        return false;
    if (from & 0x1e)
        kernel_bug("EHCI: queue head 0x%08x: reserved bits in the transfer pointer 0x%08x",
                   q.address, from);

    std::array<std::uint32_t, 8> t;
    wire_.load(from, t);
    std::uint32_t token = t[transfer_token];
    // An inactive descriptor is no fault: the queue head keeps its words, and a later visit tries
    // again.
    if (!(token & active) || (token & halted))
        return false;

    const char *fault = nullptr;
    // Page 1 at offset 0 with 16384 bytes reaches exactly 20480 and fits; one byte more does not.
    std::uint32_t start = (token >> 12 & 7) * page_size + (t[transfer_token + 1] & (page_size - 1));
    if ((!(t[0] & ends) && t[0] & 0x1e) || (!(t[1] & ends) && t[1] & 0x1e))
        fault = "reserved bits in a link";
    else if ((token >> 8 & 3) == 3)
        fault = "reserved PID";
    else if (start + (token >> 16 & 0x7fff) > 5 * page_size)
        fault = "more data than its pages hold";
    else if (std::any_of(t.begin() + 4, t.end(), [](auto b) { return b % page_size; }))
        fault = "reserved bits in a buffer pointer";
    if (fault)
        kernel_bug("EHCI: transfer descriptor 0x%08x: %s (token 0x%08x)", from, fault, token);

    // These bits outlive the transfer: the ping state, and the data toggle unless the transfer
    // descriptor brings its own. They are picked from the old token, which must be read before the
    // copy below overwrites it.
    std::uint32_t kept = q.toggle_from_transfer() ? ping : ping | toggle_bit;
    std::uint32_t before = q.token();
    q.words[word_current] = from;
    std::copy(t.begin(), t.end(), q.words.begin() + word_next);
    q.token() = (token & ~kept) | (before & kept);
    q.known->transfer = t;
    if (wire_.capture)
        wire_.capture->begin(q.pipe());
    return true;
}

// A device of another speed, or behind another translator, counts as absent. The null is handed on
// to the wire.
usb_device *ehci_queues::device_of(const queue_head &q) const
{
    usb_device *device = wire_.find(q.device());
    if (!device || device->speed() != q.speed())
        return nullptr;
    if (q.speed() != usb_speed::high && usb_translator_of(*device) != q.translator())
        return nullptr;
    return device;
}

ehci_queues::progress ehci_queues::transact(queue_head &q)
{
    std::uint32_t size = std::min(q.bytes_left(), q.packet_size());
    if (!wire_.has_time(q.speed(), size)) {
        /* A busy translator holds up its own devices only. */
        save(q);
        // Only no_time ends the walk along the ring; after none it goes on to the next queue head.
        // The save above also writes out a transfer that was just fetched.
        return q.speed() == usb_speed::high ? progress::no_time : progress::none;
    }

    usb_device *device = device_of(q);
    const usb_reply reply =
        q.pid() == pid_in ? move_in(q, device, size) : move_out(q, device, size);
    switch (reply) {
    case usb_reply::ack:
        return progress::some;
    case usb_reply::nak:
        if (q.pid() == pid_out && q.speed() == usb_speed::high)
            q.token() |= ping;
        save(q);
        return progress::none;
    case usb_reply::stall:
        q.token() |= halted;
        retire(q, reply);
        return progress::some;
    case usb_reply::none:
        count_error(q);
        return progress::none;
    }
    return progress::none;
}

/* Three failures in a row end the transfer, unless software asked for endless patience. */
void ehci_queues::count_error(queue_head &q)
{
    q.token() |= transaction_error;
    // A counter of 3 goes to 2, 1 and 0, and reaching 0 halts the queue head. One that starts at 0
    // is not counted down, so the transfer is tried without end.
    if (q.token() & error_counter) {
        q.token() -= one_error;
        if (!(q.token() & error_counter)) {
            q.token() |= halted;
            return retire(q, usb_reply::none);
        }
    }
    save(q);
}

usb_reply ehci_queues::move_out(queue_head &q, usb_device *device, std::uint32_t size)
{
    std::array<std::uint8_t, ehci_packet_limit> buffer;
    std::span data = std::span(buffer).first(size);
    // The data are read anew for each try; after a NAK the offset has not moved, so the same place
    // is sent again.
    wire_.read_buffer(q.pages(), q.offset(), data);

    usb_reply reply;
    if (q.pid() != pid_setup)
        reply = wire_.send(device, q.pipe(), q.token() & toggle_bit, data);
    else if (size == 8 && !(q.token() & toggle_bit))
        reply = wire_.setup(device, q.pipe(), data.first<8>());
    else
        kernel_bug("EHCI: queue head 0x%08x: a SETUP packet has 8 bytes and DATA0, not %u and "
                   "DATA%u",
                   q.address, size, q.token() >> 31);
    if (reply == usb_reply::ack)
        advance(q, size);
    return reply;
}

usb_reply ehci_queues::move_in(queue_head &q, usb_device *device, std::uint32_t size)
{
    std::array<std::uint8_t, ehci_packet_limit> buffer;
    usb_in_packet packet =
        wire_.receive(device, q.pipe(), q.token() & toggle_bit, std::span(buffer).first(size));
    if (packet.reply != usb_reply::ack)
        return packet.reply;
    // size is the smaller of packet size and bytes left, so with 10 bytes left a packet of 64 is
    // babble. None of it is written to the buffer, and the stall returned makes transact halt the
    // queue head.
    if (packet.size > size) {
        q.token() |= babble;
        return usb_reply::stall;
    }
    wire_.write_buffer(q.pages(), q.offset(), std::span(buffer).first(packet.size));
    advance(q, packet.size);
    return packet.reply;
}

/* One packet is through. A short one ends the transfer as well as the last one. */
void ehci_queues::advance(queue_head &q, std::uint32_t bytes)
{
    // Worked out first, because offset() reads both words changed below. From 0xf00 in page 0, 512
    // bytes lead to 0x1100: page 1, offset 0x100.
    std::uint32_t offset = q.offset() + bytes;
    q.words[word_buffers] = (q.words[word_buffers] & ~(page_size - 1)) | offset % page_size;
    q.token() = (q.token() & ~(7u << 12)) | (offset / page_size & 7) << 12;
    // No more bytes move than were left, so the subtraction cannot borrow from the toggle bit
    // above the count.
    q.token() -= bytes << 16;
    q.token() = (q.token() ^ toggle_bit) & ~ping;
    // A transfer of 0 bytes ends here too, after its one empty packet.
    if (!q.bytes_left() || bytes < q.packet_size())
        retire(q, usb_reply::ack);
    else
        save(q);
}

void ehci_queues::retire(queue_head &q, usb_reply reply)
{
    q.token() &= ~active;
    save(q);

    std::uint32_t at = q.words[word_current];
    std::array<std::uint32_t, 8> now;
    wire_.load(at, now);
    // The descriptor must still be what fetch or take recorded, the halted bit aside. This is
    // compared before the token is stored over it.
    now[transfer_token] = except_halted(now[transfer_token], q.known->transfer[transfer_token]);
    expect_unchanged(transfer_kind, at, 0, q.known->transfer, now, "changed while it was active");
    wire_.store(at + 4 * transfer_token, std::span(&q.token(), 1));

    // A stall or an error with bytes left does not count as short.
    bool is_short = q.bytes_left() && reply == usb_reply::ack;
    if (q.token() & interrupt_on_complete || is_short)
        wire_.raise(ehci_transfer_done);
    if (q.token() & halted)
        wire_.raise(ehci_transfer_error);
    // A transfer that ended whole and without the interrupt bit is not reported as finished, so a
    // chain of descriptors runs on in the capture up to the one that has it.
    if (wire_.capture && (q.token() & (interrupt_on_complete | halted) || is_short))
        wire_.capture->finish(q.pipe(), reply);
}

void ehci_queues::save(queue_head &q)
{
    // The link and endpoint words are software's and are not written. The copy is renewed as well,
    // or the next check_copy would take the controller's own changes for software's.
    wire_.store(q.address + 4 * word_current, std::span(q.words).subspan(word_current));
    q.known->head = q.words;
}

} // namespace board
