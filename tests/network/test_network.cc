#include "test_network.h"

#include "packets.h"

#include <algorithm>
#include <utility>

namespace board
{

static constexpr std::uint32_t ethernet_frames = 1, network_packets = 101; /* in captures */
static constexpr std::uint8_t udp_protocol = 17;
static constexpr std::uint8_t dont_fragment = 0x40;

/* UDP from or to this port, in one piece. */
static bool uses_port(const packet &bytes, unsigned port)
{
    if (bytes.size() < 28 || bytes[9] != udp_protocol || (bytes[6] & 0x3f) || bytes[7])
        return false;
    const std::size_t udp = (bytes[0] & 0xf) * 4;
    return udp + 4 <= bytes.size() && (get16(bytes, udp) == port || get16(bytes, udp + 2) == port);
}

static bool is_command(const packet &bytes)
{
    return uses_port(bytes, far_end::command_port);
}

test_network::wire::wire(clock &time, packet_port::framing kind, std::uint64_t seed,
                         packet_port &port, std::function<void(packet)> deliver_to_board,
                         std::function<void(packet)> deliver_to_far_end)
    : port(port), to_board(time, kind, seed, std::move(deliver_to_board)),
      to_far_end(time, kind, ~seed, std::move(deliver_to_far_end))
{
}

test_network::test_network(clock &time, std::span<packet_port> ports, packet_port::framing kind,
                           std::unique_ptr<far_end> end, std::uint64_t seed)
    : time_(time), kind_(kind), dice_(scatter(seed)), end_(std::move(end)),
      next_([this] { go_on(); }),
      readers_(
          time, [this](const packet &datagram) { send_datagram(0, datagram); },
          [this] { return wires_[0]->port.backlog() == 0; })
{
    for (unsigned i = 0; i < ports.size(); i++) {
        packet_port &port = ports[i];
        wires_.push_back(std::make_unique<wire>(
            time, kind, scatter(seed + i), port,
            [this, &port](packet bytes) {
                record(bytes);
                port.receive(std::move(bytes));
            },
            [this, i](packet bytes) { end_->receive(i, bytes); }));
        port.sent = [this, i](packet bytes) { from_board(i, std::move(bytes)); };
        port.plug(kind);
    }
    end_->sent = [this](unsigned wire, packet bytes) { to_board(wire, std::move(bytes)); };
    end_->command = [this](const std::string &text, far_end::answer reply) {
        obey(text, std::move(reply));
    };
    end_->answered = [this](std::uint16_t sequence, packet data) {
        if (sequence != sequence_ || !next_.pending())
            return;
        task_.good += data == expected_;
        time_.after(0, next_);
    };
}

void test_network::capture(const std::string &path)
{
    capture_.emplace(path,
                     kind_ == packet_port::framing::ethernet ? ethernet_frames : network_packets);
}

void test_network::record(const packet &bytes)
{
    if (capture_)
        capture_->add(time_.to_microseconds(time_.now()), bytes, bytes.size());
}

packet test_network::datagram_in(const packet &bytes) const
{
    if (kind_ == packet_port::framing::network)
        return bytes;
    if (bytes.size() < frame_header || get16(bytes, frame_header - 2) != ipv4_frame)
        return {};
    return {bytes.begin() + frame_header, bytes.end()};
}

void test_network::from_board(unsigned number, packet bytes)
{
    const packet datagram = datagram_in(bytes);
    record(bytes);
    if (wanted_ && number == wanted_on_ && !datagram.empty() && wanted_(datagram)) {
        task_.good++;
        time_.after(0, next_);
    } else if (datagram.empty() || is_command(datagram)) {
        end_->receive(number, bytes);
    } else if (readers_.take(datagram) || is_for_customer(number, datagram)) {
        /* The far end knows nothing of them. */
    } else if (spare_far_end_ || uses_port(datagram, task_port)) {
        /* Its way ends here: the far end did not send what caused it. */
    } else if (narrow_ && datagram.size() > narrow_ && (datagram[6] & dont_fragment)) {
        send_datagram(number, make_icmp_error(3, 4, narrow_, datagram));
    } else {
        wires_[number]->to_far_end.pass(std::move(bytes));
    }
}

void test_network::to_board(unsigned number, packet bytes)
{
    wire &w = *wires_[number];
    const packet datagram = datagram_in(bytes);
    if (!datagram.empty() && !is_command(datagram))
        return w.to_board.pass(std::move(bytes));
    record(bytes);
    w.port.receive(std::move(bytes));
}

void test_network::send_datagram(unsigned number, const packet &datagram)
{
    const bool plain = kind_ == packet_port::framing::network;
    to_board(number, plain ? datagram : make_frame(number, datagram));
}

bool test_network::run_program(const std::string &what, std::istream &words,
                               const far_end::answer &reply)
{
    std::string command;
    if (what == "run")
        return std::getline(words, command) && end_->run(command, reply);
    const bool known = what == "stop" ? end_->stop()
                                      : what == "start" && std::getline(words, command) &&
                                            end_->run(command, [](const std::string &) {});
    if (known)
        reply("ok");
    return known;
}

void test_network::obey(const std::string &text, far_end::answer reply)
{
    static constexpr struct {
        const char *name;
        void (test_network::*run)(std::istream &, far_end::answer);
    } tasks[] = {
        {"ping", &test_network::ping},         {"forward", &test_network::forward},
        {"bounce", &test_network::bounce},     {"groups", &test_network::ask_for_groups},
        {"nonsense", &test_network::nonsense}, {"customers", &test_network::customers},
    };

    std::istringstream words(text);
    std::string name;
    words >> name;
    for (const auto &one : tasks) {
        if (name == one.name && !task_.done)
            return (this->*one.run)(words, std::move(reply));
    }
    if (run_program(name, words, reply))
        return;
    if (name == "longest")
        return reply(std::to_string(end_->longest_datagram()));

    if (name == "readers") {
        reading_habits habits = {};
        words >> habits.port >> habits.count >> habits.per_second >> habits.distance >>
            habits.bytes >> habits.speed >> habits.pause;
        return readers_.come(habits, std::move(reply));
    }
    if (name == "leave") {
        customers_leave_ = true;
        return reply("ok");
    }

    unsigned value = 0;
    words >> value;
    if (name == "connect") {
        end_->connect(0, std::uint16_t(value));
        return reply("ok");
    }
    bool known = name == "narrow";
    if (known)
        narrow_ = value;
    for (const auto &w : wires_)
        known |=
            w->to_board.set(name, value) && (name == "mutate" || w->to_far_end.set(name, value));
    reply(known ? "ok" : "what?");
}

} // namespace board
