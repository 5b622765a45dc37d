/*
 * What is beyond the board's ports: wires with faults, and a network stack at their far end.
 * Programs on the board give it commands. They are answered with a number, or with "ok".
 *
 * loss N, duplicate N, reorder N, damage N: one packet in so many meets this fault; 0: none does
 *
 * congest N: a router in between marks one packet in so many instead of losing it
 *
 * mutate N: before one packet in so many to the board comes a segment that is almost like it
 *
 * longest: how many bytes a datagram to the far end may have
 *
 * ping WIRE SIZE COUNT: echo requests to the board; how many were answered right
 *
 * forward FROM TO SIZE COUNT: datagrams from one wire through the board to the other; how many came
 * as they should
 *
 * bounce FROM TO SIZE TTL: a datagram that the board will not pass on; type and code of the ICMP
 * error that it answers with, as one number
 *
 * groups WIRE: ask which multicast groups the board receives; how many it reports
 *
 * narrow N: from now on, datagrams over N bytes that must not be fragmented are refused, as by a
 * router in between
 *
 * nonsense WIRE COUNT: random and mutated packets; answered when the board has taken them all
 *
 * customers PORT COUNT WORD: so many connect to the board, one after the other, say the word, and
 * take nothing of the answer but its beginning; how many got that. Who says "talk" goes on to do
 * so.
 *
 * readers PORT COUNT PER_SECOND DISTANCE BYTES SPEED PAUSE: a group of honest customers, see
 * `readers.h`. Others may come at the same time
 *
 * leave: from now on, whatever the board says to one of them resets his connection
 *
 * run COMMAND: a shell command of this machine, in the board's network; its exit status
 *
 * start COMMAND, stop: one that goes on meanwhile, and must until it is stopped
 *
 * Commands and their answers never meet faults, and neither do ARP's messages.
 */
#pragma once

#include "far_end.h"
#include "lossy_wire.h"
#include "machine/capture_file.h"
#include "packets.h"
#include "readers.h"

#include <optional>
#include <sstream>

namespace board
{

class test_network
{
public:
    test_network(clock &, std::span<packet_port>, packet_port::framing, std::unique_ptr<far_end>,
                 std::uint64_t seed);

    /* All packets that come from the board or go there, as they are on the wire. */
    void capture(const std::string &path);

private:
    static constexpr std::uint16_t task_port = 5678; /* where datagrams go that a task sends */

    /* A row of packets, each of which waits for something to happen, and for a second at most. */
    struct task {
        std::function<void()> next_packet;
        unsigned left = 0;
        unsigned good = 0;
        far_end::answer done;
    };
    struct wire {
        wire(clock &, packet_port::framing, std::uint64_t seed, packet_port &,
             std::function<void(packet)> to_board, std::function<void(packet)> to_far_end);

        packet_port &port;
        lossy_wire to_board;
        lossy_wire to_far_end;
    };

    void obey(const std::string &, far_end::answer);
    void start(unsigned count, std::function<void()> next_packet, far_end::answer);
    void go_on();
    void ping(std::istream &, far_end::answer);
    void forward(std::istream &, far_end::answer);
    void bounce(std::istream &, far_end::answer);
    void ask_for_groups(std::istream &, far_end::answer);
    void nonsense(std::istream &, far_end::answer);
    void customers(std::istream &, far_end::answer);
    void served(unsigned port); /* if that is the last one who came */
    void talk(unsigned wire, tcp_segment);
    bool is_for_customer(unsigned wire, const packet &); /* who has answered then */
    bool run_program(const std::string &what, std::istream &, const far_end::answer &);

    void from_board(unsigned wire, packet);
    void to_board(unsigned wire, packet);
    void send_datagram(unsigned wire, const packet &); /* as if the far end had sent it */
    packet datagram_in(const packet &) const;          /* empty: there is none */
    void record(const packet &);

    clock &time_;
    const packet_port::framing kind_;
    dice dice_;
    std::unique_ptr<far_end> end_;
    std::vector<std::unique_ptr<wire>> wires_;
    std::optional<capture_file> capture_;
    event next_;
    task task_;
    std::uint16_t sequence_ = 0;
    packet expected_;                            /* what an echo brings back, or */
    std::function<bool(const packet &)> wanted_; /* which packet from the board is the task's */
    unsigned wanted_on_ = 0;
    unsigned narrow_ = 0;
    bool spare_far_end_ = false; /* it gets commands only */
    unsigned customer_ = 0;      /* the port of the last one that came */
    std::string order_;          /* what they say */
    bool customers_leave_ = false;
    readers readers_;
};

} // namespace board
