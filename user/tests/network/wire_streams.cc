/* TCP with somebody else's network stack, where nothing gets lost. */
#include "wire_stream.h"

int main()
{
    const both_wires wires;

    there_and_back(connect_to_far_end(ECHO_PORT), 2000000, 1);
    there_and_back(be_connected(), 1000000, 2);
    greeted();
    forget_connections();
    return failed_checks != 0;
}
