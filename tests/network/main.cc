/*
 * The program `board` with a network at both of its ports. Two variables are for it alone:
 *
 *     FAR_END=host         the network stack is this machine's own kernel, not lwIP
 *     FAR_END=here         the same, in the network namespace that the program was started in: with
 *                          the servers that run there
 *     WIRE_CAPTURE=FILE    record all packets for tshark
 */
#include "cli/session.h"
#include "test_network.h"

#include <cstdio>
#include <cstdlib>

int main(int count, char **words)
{
    using namespace board;

    try {
        const options wanted = parse_options({words + 1, words + count});
        const char *far_end = std::getenv("FAR_END"), *capture = std::getenv("WIRE_CAPTURE");
        const std::string_view end = far_end ? far_end : "";
        session run(wanted);
        router_board &machine = run.board();
        const unsigned wires = std::size(machine.wires);
        test_network network(machine.time, machine.wires,
                             end.empty() || end == "lwip"
                                 ? make_lwip_end(machine.time, wires, wanted.seed)
                                 : make_host_end(machine.time, wires, end == "here"),
                             wanted.seed);
        if (capture)
            network.capture(capture);
        return run.run();
    } catch (const std::exception &error) {
        std::fprintf(stderr, "network_board: %s\n", error.what());
        return 2;
    }
}
