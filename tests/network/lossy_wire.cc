#include "lossy_wire.h"

#include "packets.h"

#include <utility>

namespace board
{

static constexpr unsigned patience_us = 2000;

lossy_wire::lossy_wire(clock &time, packet_port::framing kind, std::uint64_t seed,
                       std::function<void(packet)> deliver)
    : time_(time), kind_(kind), dice_(seed), deliver_(std::move(deliver)),
      patience_([this] { deliver_(std::exchange(overtaken_, {})); })
{
}

bool lossy_wire::set(const std::string &name, unsigned one_in)
{
    for (fault &one : faults_) {
        if (name == one.name) {
            one.one_in = one_in;
            return true;
        }
    }
    return false;
}

bool lossy_wire::strikes(int which)
{
    const unsigned one_in = faults_[which].one_in;
    return one_in != 0 && dice_.below(one_in) == 0;
}

void lossy_wire::change(packet &bytes, void (*deed)(dice &, packet &datagram))
{
    const auto header = kind_ == packet_port::framing::ethernet ? std::ptrdiff_t(frame_header) : 0;
    packet datagram(bytes.begin() + header, bytes.end());
    deed(dice_, datagram);
    bytes.resize(std::size_t(header));
    bytes.insert(bytes.end(), datagram.begin(), datagram.end());
}

void lossy_wire::pass(packet bytes)
{
    if (strikes(mutate)) {
        packet almost = bytes;
        change(almost, mutate_segment);
        deliver_(std::move(almost));
    }
    if (strikes(congest))
        change(bytes, mark_congestion);
    if (strikes(loss))
        return;
    const bool damaged = strikes(damage);
    if (damaged && kind_ == packet_port::framing::ethernet)
        return;
    if (damaged)
        bytes[dice_.below(unsigned(bytes.size()))] ^= std::uint8_t(1 << dice_.below(8));
    if (strikes(duplicate))
        deliver_(bytes);
    if (strikes(reorder) && overtaken_.empty()) {
        overtaken_ = std::move(bytes);
        time_.after(time_.from_microseconds(patience_us), patience_);
        return;
    }
    deliver_(std::move(bytes));
    if (!overtaken_.empty()) {
        time_.cancel(patience_);
        deliver_(std::exchange(overtaken_, {}));
    }
}

} // namespace board
