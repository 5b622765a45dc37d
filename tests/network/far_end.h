/*
 * A network stack that others wrote, at the other end of the board's wires. It has an address on
 * each wire, 10.0.WIRE.2 where the board has 10.0.WIRE.1. Where the wires are Ethernets, the last
 * two numbers are also those of the stations: 02:00:00:00:WIRE:2 and :1.
 *
 * Programs on the board talk to its services: UDP port 7 sends back what it gets, and what comes to
 * port 9 are commands for `command`, whose answer goes back. TCP port 7 sends back what it gets,
 * too, until the board has sent all; port 13 says its greeting and ends.
 */
#pragma once

#include "machine/clock.h"
#include "net/packet_port.h"

#include <memory>
#include <span>
#include <string>

namespace board
{

class far_end
{
public:
    using answer = std::function<void(const std::string &)>;
    static constexpr std::uint16_t echo_port = 7, command_port = 9, greeting_port = 13;
    static constexpr const char *greeting = "good day";

    virtual ~far_end() = default;

    /* From the board. */
    virtual void receive(unsigned wire, const packet &) = 0;
    /* Send an echo request to the board. */
    virtual void ping(unsigned wire, std::uint16_t sequence,
                      std::span<const std::uint8_t> data) = 0;

    /* Open a TCP connection to the board, and send back what it says. */
    virtual void connect(unsigned wire, std::uint16_t port) = 0;

    /*
     * Start a program of this machine that sees the board's network, and tell with which status it
     * ends. While one runs, the board's time is as slow as the real one. False: there are none.
     */
    virtual bool run(const std::string &, answer) { return false; }
    virtual bool stop() { return false; } /* end all of them, if there are any */

    /* The longest datagram that it puts together again. */
    virtual unsigned longest_datagram() const = 0;

    std::function<void(unsigned wire, packet)> sent;
    std::function<void(std::uint16_t sequence, packet data)> answered;
    std::function<void(const std::string &, answer)> command;
};

/* lwIP, on the board's time: a run can be repeated. */
std::unique_ptr<far_end> make_lwip_end(clock &, unsigned wires, packet_port::framing,
                                       std::uint64_t seed);

/*
 * This machine's own kernel, in a network of its own, or in that of the program with `servers` that
 * the board shall use. Throws where that is not allowed.
 */
std::unique_ptr<far_end> make_host_end(clock &, unsigned wires, packet_port::framing, bool servers);

} // namespace board
