/*
 * Connections that a stranger disturbs: he sees their segments, and sends others that are almost
 * right. Nobody can promise that such a connection lives, but each one ends, nothing is left of it,
 * and others do not suffer.
 */
#include "random.h"
#include "wire_stream.h"
#include <fcntl.h>

/* By hand many more, and then also such as their program leaves to themselves. */
static constexpr int CONNECTIONS = 5;
static constexpr bool LEAVE_SOME = false;

/* Send and receive what there is room for, until nothing has moved for a while. */
static void talk(int fd, unsigned *state)
{
    static char data[20000];
    const int rounds = next_below(*state, 60);

    for (int i = 0; i < rounds; i++) {
        pollfd peer = {fd, POLLIN | POLLOUT, 0};
        if (poll(&peer, 1, 5000) != 1 || peer.revents & (POLLERR | POLLHUP))
            return;
        const int urgent = next_below(*state, 20) == 0 ? MSG_OOB : 0;
        if (peer.revents & POLLOUT)
            send(fd, data, 1 + next_below(*state, sizeof(data)), MSG_NOSIGNAL | urgent);
        if (next_below(*state, 4))
            recv(fd, data, sizeof(data), urgent);
    }
}

static void end(int fd, unsigned *state)
{
    const linger at_once = {1, 0};

    if (next_below(*state, 2)) {
        shutdown(fd, SHUT_WR);
        talk(fd, state);
    }
    if (!LEAVE_SOME || next_below(*state, 2))
        setsockopt(fd, SOL_SOCKET, SO_LINGER, &at_once, sizeof(at_once));
    close(fd);
}

int main()
{
    const both_wires wires;
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    unsigned state = now.tv_nsec | 1; /* differs by the seed of the run */

    command("mutate 4");
    for (int i = 0; i < CONNECTIONS; i++) {
        const int fd = socket(AF_INET, SOCK_STREAM, 0);
        const sockaddr_in far = address(0, 2, ECHO_PORT);
        fcntl(fd, F_SETFL, O_NONBLOCK);
        connect(fd, generic(far), sizeof(far));
        talk(fd, &state);
        end(fd, &state);
    }
    command("mutate 0");
    there_and_back(connect_to_far_end(ECHO_PORT), 100000, 4);
    if (LEAVE_SOME)
        wait_minutes(30); /* they try for ten, and may wait for a last word then */
    forget_connections();
    return failed_checks != 0;
}
