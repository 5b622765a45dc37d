#include "test_network.h"

#include "packets.h"

#include <algorithm>
#include <utility>

namespace board
{

static constexpr std::uint32_t network_packets = 101; /* the link type of captures */
static constexpr std::uint8_t udp_protocol = 17;

/* UDP from or to the command port, in one piece. */
static bool is_command(const packet &bytes)
{
    if (bytes.size() < 28 || bytes[9] != udp_protocol || (bytes[6] & 0x3f) || bytes[7])
        return false;
    const std::size_t udp = (bytes[0] & 0xf) * 4;
    return udp + 4 <= bytes.size() && (get16(bytes, udp) == far_end::command_port ||
                                       get16(bytes, udp + 2) == far_end::command_port);
}

test_network::wire::wire(clock &time, std::uint64_t seed, packet_port &port,
                         std::function<void(packet)> deliver_to_board,
                         std::function<void(packet)> deliver_to_far_end)
    : port(port), to_board(time, seed, std::move(deliver_to_board)),
      to_far_end(time, ~seed, std::move(deliver_to_far_end))
{
}

test_network::test_network(clock &time, std::span<packet_port> ports, std::unique_ptr<far_end> end,
                           std::uint64_t seed)
    : time_(time), dice_(scatter(seed)), end_(std::move(end)), next_([this] { go_on(); })
{
    for (unsigned i = 0; i < ports.size(); i++) {
        packet_port &port = ports[i];
        wires_.push_back(std::make_unique<wire>(
            time, scatter(seed + i), port,
            [this, &port](packet bytes) {
                record(bytes);
                port.receive(std::move(bytes));
            },
            [this, i](packet bytes) { end_->receive(i, bytes); }));
        port.sent = [this, i](packet bytes) { from_board(i, std::move(bytes)); };
        port.plug(packet_port::framing::network);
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
    capture_.emplace(path, network_packets);
}

void test_network::record(const packet &bytes)
{
    if (capture_)
        capture_->add(time_.to_microseconds(time_.now()), bytes, bytes.size());
}

void test_network::from_board(unsigned number, packet bytes)
{
    record(bytes);
    if (wanted_ && number == wanted_on_ && wanted_(bytes)) {
        task_.good++;
        time_.after(0, next_);
    } else if (is_command(bytes)) {
        end_->receive(number, bytes);
    } else {
        wires_[number]->to_far_end.pass(std::move(bytes));
    }
}

void test_network::to_board(unsigned number, packet bytes)
{
    wire &w = *wires_[number];
    if (!is_command(bytes))
        return w.to_board.pass(std::move(bytes));
    record(bytes);
    w.port.receive(std::move(bytes));
}

void test_network::obey(const std::string &text, far_end::answer reply)
{
    static constexpr struct {
        const char *name;
        void (test_network::*run)(std::istream &, far_end::answer);
    } tasks[] = {{"ping", &test_network::ping},
                 {"forward", &test_network::forward},
                 {"nonsense", &test_network::nonsense}};

    std::istringstream words(text);
    std::string name;
    words >> name;
    for (const auto &one : tasks) {
        if (name == one.name && !task_.done)
            return (this->*one.run)(words, std::move(reply));
    }
    if (name == "longest")
        return reply(std::to_string(end_->longest_datagram()));

    unsigned one_in = 0;
    words >> one_in;
    bool known = false;
    for (const auto &w : wires_)
        known = w->to_board.set(name, one_in) && w->to_far_end.set(name, one_in);
    reply(known ? "ok" : "what?");
}

void test_network::start(unsigned count, std::function<void()> next_packet, far_end::answer reply)
{
    task_ = {.next_packet = std::move(next_packet), .left = count, .done = std::move(reply)};
    go_on();
}

/* The last packet has had its effect, or a second has passed. */
void test_network::go_on()
{
    if (task_.left == 0) {
        wanted_ = nullptr;
        const task finished = std::exchange(task_, {});
        return finished.done(std::to_string(finished.good));
    }
    task_.left--;
    time_.after(time_.hz(), next_);
    task_.next_packet();
}

static packet pattern(std::size_t size, unsigned seed)
{
    packet bytes(size);
    for (std::size_t i = 0; i < size; i++)
        bytes[i] = std::uint8_t(i * 7 + i / 256 + seed);
    return bytes;
}

void test_network::ping(std::istream &words, far_end::answer reply)
{
    unsigned number = 0, size = 0, count = 0;
    words >> number >> size >> count;
    start(
        count,
        [=, this] {
            expected_ = pattern(size, ++sequence_);
            end_->ping(number, sequence_, expected_);
        },
        std::move(reply));
}

/* A router changes the time to live and the checksum, and nothing else. */
void test_network::forward(std::istream &words, far_end::answer reply)
{
    unsigned from = 0, to = 0, size = 0, count = 0;
    words >> from >> to >> size >> count;
    wanted_on_ = to;
    wanted_ = [this](packet bytes) {
        if (internet_checksum({bytes.data(), 20}) != 0)
            return false;
        bytes[8]++;
        fill_in_checksum(bytes);
        return bytes == expected_;
    };
    start(
        count,
        [=, this] {
            expected_ = make_udp({.from = wire_address(from, 2),
                                  .to = wire_address(to, 2),
                                  .protocol = udp_protocol,
                                  .id = ++sequence_},
                                 1234, 5678, pattern(size, sequence_));
            to_board(from, expected_);
        },
        std::move(reply));
}

/* As fast as the board takes them. It gets time to think about the last ones. */
void test_network::nonsense(std::istream &words, far_end::answer reply)
{
    static constexpr std::size_t most_waiting = 16;
    unsigned number = 0, count = 0;
    words >> number >> count;
    packet_port &port = wires_[number]->port;
    start(
        count,
        [=, this, &port] {
            if (port.backlog() < most_waiting) {
                packet bytes = make_nonsense(dice_, number);
                record(bytes);
                port.receive(std::move(bytes));
            } else {
                task_.left++;
            }
            time_.after(time_.from_microseconds(task_.left ? 100 : 200000), next_);
        },
        [reply](const std::string &) { reply("ok"); });
}

} // namespace board
