/*
 * nc [-l] ADDRESS PORT
 *
 * A TCP connection between the terminal, or whatever input and output are, and somebody else. With
 * -l, wait for one that comes to this address of the host; 0.0.0.0 stands for any.
 */
#include "numbers.h"
#include "options.h"
#include "streams.h"
#include <arpa/inet.h>
#include <poll.h>
#include <stdlib.h>
#include <sys/socket.h>
#include <unistd.h>

static int await_connection(int fd, const sockaddr *at, socklen_t length)
{
    const int on = 1;

    if (setsockopt(fd, SOL_SOCKET, SO_REUSEADDR, &on, sizeof(on)) != 0 ||
        bind(fd, at, length) != 0 || listen(fd, 1) != 0)
        err(1, "listen");
    const int connection = accept(fd, nullptr, nullptr);
    if (connection < 0)
        err(1, "accept");
    close(fd);
    return connection;
}

/* False: there is no more. */
static bool pass_on(int from, int to)
{
    static char data[16384];
    const ssize_t length = read(from, data, sizeof(data));

    if (length < 0)
        err(1, "read");
    if (!write_all(to, data, length))
        err(1, "write");
    return length > 0;
}

int main(int, char **words)
{
    const options given(words, "l", "nc [-l] ADDRESS PORT");
    sockaddr_in sin = {};
    long long port;

    given.need(count_words(words) == 3 && inet_pton(AF_INET, words[1], &sin.sin_addr) == 1 &&
               read_number(words[2], 1, 65535, &port));
    sin.sin_len = sizeof(sin);
    sin.sin_family = AF_INET;
    sin.sin_port = std::uint16_t(port);
    const auto *address = reinterpret_cast<const sockaddr *>(&sin);

    int fd = socket(AF_INET, SOCK_STREAM, 0);
    if (given['l'])
        fd = await_connection(fd, address, sizeof(sin));
    else if (connect(fd, address, sizeof(sin)) != 0)
        err(1, "%s port %s", words[1], words[2]);

    /* Until both sides have said all. */
    pollfd both[] = {{fd, POLLIN, 0}, {0, POLLIN, 0}};
    while (both[0].fd >= 0 || both[1].fd >= 0) {
        if (poll(both, 2, -1) < 0)
            err(1, "poll");
        if (both[0].revents && !pass_on(fd, 1))
            both[0].fd = -1;
        if (both[1].revents && !pass_on(0, fd)) {
            shutdown(fd, SHUT_WR);
            both[1].fd = -1;
        }
    }
    return 0;
}
