/* Programs of another system talk to this one over an Ethernet: arping, ping and ucarp. */
#include "virtual_host.h"

/* A datagram that this machine sends to one of its own addresses. */
static bool reaches_itself(const sockaddr_in &to)
{
    const int fd = socket(AF_INET, SOCK_DGRAM, 0);
    char byte = 'x';

    CHECK(bind(fd, generic(to), sizeof(to)) == 0);
    CHECK(sendto(fd, &byte, 1, 0, generic(to), sizeof(to)) == 1);
    const bool came = receive(fd, &byte, 1, 500) == 1;
    close(fd);
    return came;
}

/* Both machines have 10.0.0.10, and one of them answers. */
static void share_an_address(int network)
{
    const virtual_host vh(network, 0);

    CHECK(vh.becomes(CARP_MASTER));
    CHECK(command("run ping -q -c 2 -i 0.2 10.0.0.10") == 0);
    CHECK(reaches_itself(address(0, 10, 5000)));

    /* The other one speaks more often. When it is gone, this one takes over again. */
    command("start ucarp -i wire0 -s 10.0.0.2 -v 7 -p secret -a 10.0.0.10 -k 50 -b 1 -P "
            "-u /bin/true -d /bin/true");
    CHECK(vh.becomes(CARP_BACKUP));
    poll(nullptr, 0, 5000);
    CHECK(vh.state() == CARP_BACKUP);
    CHECK(!reaches_itself(address(0, 10, 5000)));
    command("stop");
    CHECK(vh.becomes(CARP_MASTER));
    CHECK(command("run ping -q -c 2 -i 0.2 10.0.0.10") == 0);

    /* One with another pass phrase does not count. */
    command("start ucarp -i wire0 -s 10.0.0.2 -v 7 -p other -a 10.0.0.10 -k 50 -b 1 -P "
            "-u /bin/true -d /bin/true");
    CHECK(!vh.becomes(CARP_BACKUP));
    command("stop");
}

int main()
{
    const both_wires wires;

    CHECK(command("run arping -q -c 2 -i wire0 10.0.0.1") == 0);
    CHECK(command("run arping -q -c 2 -i wire0 10.0.0.9") == 1);
    CHECK(command("run ping -q -c 3 -i 0.2 10.0.0.1") == 0);
    CHECK(reaches_itself(address(0, 1, 5000)));

    /* Somebody claims an address of this host: it defends it, but only once. */
    command("run arping -q -c 1 -S 10.0.1.1 -i wire1 10.0.1.1");
    CHECK(wires.address_flags(1) == 0);
    command("run arping -q -c 1 -S 10.0.1.1 -i wire1 10.0.1.1");
    CHECK(wires.address_flags(1) == IN_ADDRF_DUPLICATED);
    share_an_address(wires.network());
    return failed_checks;
}
