/*
 * The program `board` with a network at both of its ports. Besides the options of `board`:
 *
 *     --far-end=host         the network stack is this machine's own kernel, not lwIP
 *     --wire-capture=FILE    record all packets for tshark
 */
#include "cli/session.h"
#include "test_network.h"

#include <cstdio>

/* Take an option out of the list; empty: it was not there. */
static std::string take(std::vector<std::string> &arguments, const std::string &name)
{
    std::string value;
    std::erase_if(arguments, [&](const std::string &word) {
        if (!word.starts_with(name + "="))
            return false;
        value = word.substr(name.size() + 1);
        return true;
    });
    return value;
}

int main(int count, char **words)
{
    using namespace board;

    try {
        std::vector<std::string> arguments(words + 1, words + count);
        const std::string end = take(arguments, "--far-end");
        const std::string capture = take(arguments, "--wire-capture");
        const options wanted = parse_options(arguments);
        session run(wanted);
        router_board &machine = run.board();
        const unsigned wires = std::size(machine.wires);
        test_network network(machine.time, machine.wires,
                             end == "host" ? make_host_end(machine.time, wires)
                                           : make_lwip_end(machine.time, wires, wanted.seed),
                             wanted.seed);
        if (!capture.empty())
            network.capture(capture);
        return run.run();
    } catch (const std::exception &error) {
        std::fprintf(stderr, "network_board: %s\n", error.what());
        return 2;
    }
}
