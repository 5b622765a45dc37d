/*
 * The other end of the board's wires: lwIP, a network stack that others wrote. It has an address on
 * each wire, 10.0.WIRE.2 where the board has 10.0.WIRE.1, and lives on the board's time.
 *
 * Programs on the board talk to its services: UDP port 7 sends back what it gets, and port 9 takes
 * commands, whose answers it sends back. Commands never meet the faults of the wire.
 */
#pragma once

#include "lossy_wire.h"

#include <memory>
#include <span>

namespace board
{

class lwip_peer
{
public:
    lwip_peer(clock &, std::span<packet_port> wires, std::uint64_t seed);
    ~lwip_peer();

private:
    struct wire;
    struct state;
    std::unique_ptr<state> state_;
};

} // namespace board
