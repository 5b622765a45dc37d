/*
 * What a real network does to packets, on command: it loses some, delivers some twice or in another
 * order, and damages some; and a stranger may add segments that are almost like those that he sees.
 * All of it is left to dice with a seed, so a run can be repeated.
 */
#pragma once

#include "machine/random.h"
#include "net/packet_port.h"

#include <functional>
#include <string>

namespace board
{

class lossy_wire
{
public:
    /* Where frames have a check sequence, damaged ones are lost, too. */
    lossy_wire(clock &, packet_port::framing, std::uint64_t seed,
               std::function<void(packet)> deliver);

    /* One packet in so many meets the fault; 0: none does. False: no fault has this name. */
    bool set(const std::string &fault, unsigned one_in);
    void pass(packet);

private:
    struct fault {
        const char *name;
        unsigned one_in;
    };
    enum { loss, duplicate, reorder, damage, mutate, congest };

    bool strikes(int which);
    void change(packet &, void (*deed)(dice &, packet &datagram));

    clock &time_;
    const packet_port::framing kind_;
    dice dice_;
    std::function<void(packet)> deliver_;
    fault faults_[6] = {{"loss", 0},   {"duplicate", 0}, {"reorder", 0},
                        {"damage", 0}, {"mutate", 0},    {"congest", 0}};
    packet overtaken_; /* comes behind the next one, or after a while */
    event patience_;
};

} // namespace board
