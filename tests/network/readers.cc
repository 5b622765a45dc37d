#include "readers.h"

#include <algorithm>
#include <utility>

namespace board
{

/* Which neither the far end uses nor the silent customers. */
static constexpr unsigned first_port = 33000, ports = 16000;
static constexpr std::uint16_t window = 32000, interest = 1000, largest_segment = 1460;
static constexpr unsigned pace = 5000;           /* microseconds from one look to the next */
static constexpr unsigned retry = 3, hope = 200; /* seconds without a word */

readers::readers(clock &time, std::function<void(const packet &)> send, std::function<bool()> calm)
    : time_(time), send_(std::move(send)), calm_(std::move(calm)), look_([this] { look(); })
{
}

void readers::come(const reading_habits &habits, far_end::answer done)
{
    groups_.push_back(std::make_unique<group>(
        group{.habits = habits, .done = std::move(done), .start = time_.now()}));
    time_.after(0, look_);
}

unsigned readers::room_of(const reader &one) const
{
    const unsigned all = one.of->habits.speed ? window : interest;
    return all - std::min(all, one.got - one.read);
}

void readers::say(std::uint16_t port, reader &one, std::uint8_t flags, std::string_view text)
{
    const bool first = flags & tcp_syn;
    one.room = room_of(one);
    const packet datagram = make_tcp(wire_address(0, 2), wire_address(0, 1),
                                     {.from_port = port,
                                      .to_port = std::uint16_t(one.of->habits.port),
                                      .seq = one.seq,
                                      .ack = first ? 0 : one.next,
                                      .flags = flags,
                                      .window = std::uint16_t(one.room),
                                      .mss = first ? largest_segment : std::uint16_t(0)},
                                     text);
    if (one.of->habits.distance == 0)
        return send_(datagram);
    on_their_way_.emplace(time_.now() + time_.from_microseconds(one.of->habits.distance * 1000),
                          datagram);
    if (!look_.pending())
        time_.after(time_.from_microseconds(pace), look_);
}

void readers::arrive(group &of)
{
    const std::uint16_t port = std::uint16_t(first_port + came_++ % ports);
    reader &one = readers_[port];
    here_.push_back(port);
    one = {.of = &of,
           .seq = came_ * 100000,
           .looked = time_.now(),
           .heard = time_.now(),
           .asked = time_.now()};
    of.came++;
    of.left++;
    say(port, one, tcp_syn);
}

void readers::leave(reader &one, bool content)
{
    if (std::exchange(one.over, true))
        return;
    one.of->good += content;
    one.of->left--;
}

/* What his speed allows since the last time. */
void readers::read(reader &one)
{
    const reading_habits &habits = one.of->habits;
    const cycles now = time_.now();
    if (now < one.looked)
        return;
    const cycles passed = time_.to_microseconds(now - one.looked);
    const unsigned before = one.read;
    one.read += unsigned(std::min<cycles>(one.got - one.read, habits.speed * passed / 1000000));
    if (one.read > before || one.read == one.got)
        one.looked = now;
    if (before < habits.bytes / 2 && one.read >= habits.bytes / 2)
        one.looked = now + cycles(habits.pause) * time_.hz();
}

void readers::look_after(std::uint16_t port, reader &one)
{
    const cycles silence = (time_.now() - one.heard) / time_.hz();
    if (silence > hope)
        return leave(one, false);
    read(one);
    if (one.got == 0 && time_.now() - one.asked >= retry * cycles(time_.hz())) {
        one.asked = time_.now();
        if (one.next == 0)
            say(port, one, tcp_syn);
        else
            say(port, one, tcp_ack, std::to_string(one.of->habits.bytes) + "\n");
    } else if (room_of(one) >= one.room + window / 2) {
        say(port, one, tcp_ack);
    }
}

void readers::look()
{
    const bool calm = calm_();
    while (!on_their_way_.empty() && on_their_way_.begin()->first <= time_.now()) {
        const packet datagram = std::move(on_their_way_.begin()->second);
        on_their_way_.erase(on_their_way_.begin());
        send_(datagram);
    }
    for (const auto &one : groups_) {
        const reading_habits &habits = one->habits;
        const cycles passed = time_.to_microseconds(time_.now() - one->start);
        while (one->came < habits.count && one->came <= passed * habits.per_second / 1000000)
            arrive(*one);
    }
    std::erase_if(here_, [this](std::uint16_t port) { return readers_[port].over; });
    for (const std::uint16_t port : here_)
        look_after(port, readers_[port]);
    bool any = !on_their_way_.empty();
    for (const auto &one : groups_) {
        if (one->done && one->left == 0 && one->came == one->habits.count && calm)
            std::exchange(one->done, nullptr)(std::to_string(one->good));
        any |= one->done != nullptr;
    }
    if (any)
        time_.after(time_.from_microseconds(pace), look_);
}

/* As the server writes it. */
static bool as_expected(std::span<const std::uint8_t> data, unsigned from)
{
    return std::ranges::all_of(data, [&](std::uint8_t byte) { return byte == from++ % 251; });
}

bool readers::take(const packet &datagram)
{
    const std::optional<tcp_segment> got = segment_in(datagram);
    const auto found = got ? readers_.find(got->to_port) : readers_.end();
    if (found == readers_.end())
        return false;
    reader &one = found->second;
    const unsigned wanted = one.of->habits.bytes;

    one.heard = time_.now();
    if (got->flags & tcp_rst) {
        leave(one, false);
        return true;
    }
    if (got->flags & tcp_syn) {
        if (one.next == 0) {
            one.seq++;
            one.next = got->seq + 1;
        }
        say(found->first, one, tcp_ack, std::to_string(wanted) + "\n");
        return true;
    }
    if (one.next == 0) { /* the server remembers somebody else who came from this port */
        reader stranger = {.of = one.of, .seq = got->ack};
        say(found->first, stranger, tcp_rst);
        return true;
    }
    const auto data = std::span(datagram).last(got->length);
    const bool next = got->seq == one.next;
    if (next && got->length > 0 && got->length <= room_of(one)) {
        if (!as_expected(data, one.got))
            leave(one, false);
        if (one.got == 0)
            one.seq += std::uint32_t(std::to_string(wanted).size()) + 1;
        one.got += got->length;
        one.next += got->length;
        read(one);
        if (one.of->habits.speed == 0)
            leave(one, true);
    }
    const bool end = got->flags & tcp_fin && got->seq + got->length == one.next;
    if (end) {
        one.next++;
        say(found->first, one, tcp_ack | tcp_fin);
        one.seq++;
        leave(one, one.got == wanted);
    } else if (got->length > 0 || got->flags & tcp_fin) {
        say(found->first, one, tcp_ack);
    }
    return true;
}

} // namespace board
