/* Packets that nobody should send: some are random, most are almost right. */
#include "wire.h"

int main()
{
    const both_wires wires;

    for (int i = 0; i < 10; i++) {
        CHECK(command("nonsense 0 20000") == 0);
        CHECK(command("nonsense 1 5000") == 0);
        CHECK(command("ping 0 1000 3") == 3);
    }
    return failed_checks;
}
