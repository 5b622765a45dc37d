/* What datagrams between sockets of this machine cost, in instructions. */
#include "loopback.h"
#include "measure.h"
#include <sys/wait.h>

// Measures UDP round trips between two sockets, first within one process, then with a child that
// echoes. Each send is followed by its receive, so datagrams don't pile up. The sockets start
// unconnected, and connecting them to each other later lets send() do without an address.
static char data[32000];

static int open_socket(sockaddr_in *where)
{
    const int fd = socket(AF_INET, SOCK_DGRAM, 0);
    socklen_t length = sizeof(*where);

    *where = at(0);
    CHECK(bind(fd, general(*where), sizeof(*where)) == 0);
    // Reads back the address that the socket really has, for the other one to send to.
    CHECK(getsockname(fd, reinterpret_cast<sockaddr *>(where), &length) == 0);
    return fd;
}

int main()
{
    sockaddr_in at_a, at_b;

    have_loopback();
    const int a = open_socket(&at_a), b = open_socket(&at_b);
    // A datagram has to fit into the send buffer whole, and the largest below has 32000 bytes.
    const int room = 100000;
    CHECK(setsockopt(a, SOL_SOCKET, SO_SNDBUF, &room, sizeof(room)) == 0);
    measure("send 64 bytes to an address and receive them", 500, [&](int) {
        sendto(a, data, 64, 0, general(at_b), sizeof(at_b));
        recv(b, data, sizeof(data), 0);
    });
    CHECK(connect(a, general(at_b), sizeof(at_b)) == 0);
    CHECK(connect(b, general(at_a), sizeof(at_a)) == 0);
    measure("the same between connected sockets", 500, [&](int) {
        send(a, data, 64, 0);
        recv(b, data, sizeof(data), 0);
    });
    measure("send and receive 1400 bytes", 500, [&](int) {
        send(a, data, 1400, 0);
        recv(b, data, sizeof(data), 0);
    });
    measure("send and receive 32000 bytes", 100, [&](int) {
        send(a, data, 32000, 0);
        recv(b, data, sizeof(data), 0);
    });
    if (fork() == 0) {
        for (int size; (size = recv(b, data, sizeof(data), 0)) > 0;)
            send(b, data, size, 0);
        _exit(0);
    }
    measure("64 bytes to another process and back", 500, [&](int) {
        send(a, data, 64, 0);
        recv(a, data, sizeof(data), 0);
    });
    // UDP has no end of file: an empty datagram makes the child's recv() return 0, which ends its
    // loop.
    send(a, data, 0, 0);
    wait(nullptr);
    return failed_checks != 0;
}
