/* What the network does for programs on the board, packet by packet. */
#include "packets.h"
#include "test_network.h"

#include <algorithm>
#include <utility>

namespace board
{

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
                                  .protocol = 17,
                                  .id = ++sequence_},
                                 task_port, task_port, pattern(size, sequence_));
            send_datagram(from, expected_);
        },
        std::move(reply));
}

/* A datagram that a router cannot pass on: which error comes back, with the datagram in it? */
void test_network::bounce(std::istream &words, far_end::answer reply)
{
    unsigned from = 0, to = 0, size = 0, ttl = 0;
    words >> from >> to >> size >> ttl;
    const packet datagram = make_udp({.from = wire_address(from, 2),
                                      .to = wire_address(to, 2),
                                      .protocol = 17,
                                      .ttl = std::uint8_t(ttl),
                                      .id = ++sequence_,
                                      .fragment = 0x4000},
                                     task_port, task_port, pattern(size, 0));
    auto error = std::make_shared<unsigned>(0);
    wanted_on_ = from;
    wanted_ = [=](const packet &bytes) {
        constexpr std::size_t quoted = 28;
        if (bytes[9] != 1 || bytes.size() < quoted + 28 ||
            internet_checksum(std::span(bytes).subspan(20)) != 0 ||
            !std::equal(datagram.begin() + 12, datagram.begin() + 28, bytes.begin() + quoted + 12))
            return false;
        *error = get16(bytes, 20);
        return true;
    };
    start(
        1, [=, this] { send_datagram(from, datagram); },
        [=](const std::string &) { reply(std::to_string(*error)); });
}

/* The question that a multicast router asks, and how many groups are reported as they should be. */
void test_network::ask_for_groups(std::istream &words, far_end::answer reply)
{
    static constexpr std::uint8_t igmp = 2, query = 0x11, report = 0x16, seconds = 3;
    unsigned number = 0;
    words >> number;
    packet question = {query, seconds * 10, 0, 0, 0, 0, 0, 0};
    put16(question, 2, internet_checksum(question));

    auto reports = std::make_shared<unsigned>(0);
    wanted_on_ = number;
    wanted_ = [=](const packet &bytes) {
        const std::size_t at = (bytes[0] & 0xf) * 4;
        *reports += bytes[9] == igmp && bytes[8] == 1 && bytes.size() == at + 8 &&
                    bytes[at] == report && internet_checksum(std::span(bytes).subspan(at)) == 0 &&
                    std::equal(bytes.begin() + 16, bytes.begin() + 20, bytes.end() - 4);
        return false;
    };
    start(
        seconds + 1,
        [=, this] {
            if (task_.left == seconds)
                send_datagram(number, make_ipv4({.from = wire_address(number, 2),
                                                 .to = all_hosts,
                                                 .protocol = igmp,
                                                 .ttl = 1},
                                                question));
        },
        [=](const std::string &) { reply(std::to_string(*reports)); });
}

/* As fast as the board takes them. It gets time to think about the last ones. */
void test_network::nonsense(std::istream &words, far_end::answer reply)
{
    static constexpr std::size_t most_waiting = 16;
    unsigned number = 0, count = 0;
    words >> number >> count;
    packet_port &port = wires_[number]->port;
    spare_far_end_ = true;
    start(
        count,
        [=, this, &port] {
            if (port.backlog() < most_waiting) {
                packet bytes = kind_ == packet_port::framing::ethernet
                                   ? make_nonsense_frame(dice_, number)
                                   : make_nonsense(dice_, number);
                record(bytes);
                port.receive(std::move(bytes));
            } else {
                task_.left++;
            }
            time_.after(time_.from_microseconds(task_.left ? 100 : 200000), next_);
        },
        [=, this](const std::string &) {
            spare_far_end_ = false;
            reply("ok");
        });
}

} // namespace board
