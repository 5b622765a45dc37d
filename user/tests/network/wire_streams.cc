/* TCP with somebody else's network stack, where nothing gets lost. */
#include "wire_stream.h"

/* The interface takes segments that are longer than a packet. */
static void offload(int network, std::uint64_t capabilities)
{
    const if_capabilities_request request = {.ifcr_name = "wire0", .ifcr_capenable = capabilities};
    CHECK(ioctl(network, IFIOC_SETCAPS, &request) == 0);
}

int main()
{
    const both_wires wires;

    there_and_back(connect_to_far_end(ECHO_PORT), 2000000, 1);
    there_and_back(be_connected(), 1000000, 2);
    offload(wires.network(), IFCAP_TSO4);
    there_and_back(connect_to_far_end(ECHO_PORT), 1000000, 3);
    greeted();
    forget_connections();
    return failed_checks != 0;
}
