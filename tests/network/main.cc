/* The program `board` with a network: at the other end of both wires is lwIP. */
#include "cli/session.h"
#include "lwip_peer.h"

#include <cstdio>

int main(int count, char **arguments)
{
    using namespace board;

    try {
        const options wanted = parse_options({arguments + 1, arguments + count});
        session run(wanted);
        lwip_peer peer(run.board().time, run.board().wires, wanted.seed);
        return run.run();
    } catch (const std::exception &error) {
        std::fprintf(stderr, "network_board: %s\n", error.what());
        return 2;
    }
}
