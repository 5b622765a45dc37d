/*
 * The program `board` with a network at both of its ports. Three variables are for it alone:
 *
 *     FAR_END=host         the network stack is this machine's own kernel, not lwIP
 *     FAR_END=here         the same, in the network namespace that the program was started in: with
 *                          the servers that run there
 *     WIRES=ethernet       both wires are Ethernets, not point-to-point links
 *     WIRE_CAPTURE=FILE    record all packets for tshark
 */
#include "cli/session.h"
#include "test_network.h"

#include <cstdio>
#include <cstdlib>

static bool is_set(const char *name, std::string_view value)
{
    const char *set = std::getenv(name);
    return set && set == value;
}

int main(int count, char **words)
{
    using namespace board;

    open_missing_streams();
    try {
        const options wanted = parse_options({words + 1, words + count});
        const auto kind = is_set("WIRES", "ethernet") ? packet_port::framing::ethernet
                                                      : packet_port::framing::network;
        session run(wanted);
        router_board &machine = run.board();
        const unsigned wires = std::size(machine.wires);
        const bool servers = is_set("FAR_END", "here");
        test_network network(machine.time, machine.wires, kind,
                             servers || is_set("FAR_END", "host")
                                 ? make_host_end(machine.time, wires, kind, servers)
                                 : make_lwip_end(machine.time, wires, kind, wanted.seed),
                             wanted.seed);
        if (const char *capture = std::getenv("WIRE_CAPTURE"))
            network.capture(capture);
        return run.run();
    } catch (const std::exception &error) {
        std::fprintf(stderr, "network_board: %s\n", error.what());
        return 2;
    }
}
