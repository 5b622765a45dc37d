/* TCP connections with the network stack at the far end of a wire. */
#pragma once

#include "children.h"
#include "stream_data.h"
#include "wire.h"
#include <stdio.h>

static constexpr int GREETING_PORT = 13;

/* Where one packet in five is lost, sometimes all those of an attempt are. */
static inline int connect_to_far_end(int port)
{
    constexpr int most_attempts = 4;
    const sockaddr_in far = address(0, 2, port);
    for (int attempt = 1;; attempt++) {
        const int fd = socket(AF_INET, SOCK_STREAM, 0);
        CHECK(fd >= 0);
        if (connect(fd, generic(far), sizeof(far)) == 0)
            return fd;
        const bool may_try_again = errno == ETIMEDOUT && attempt < most_attempts;
        CHECK(may_try_again);
        if (!may_try_again)
            return fd;
        close(fd);
    }
}

static inline int be_connected()
{
    const int listener = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in own = address(0, 1);
    socklen_t length = sizeof(own);
    char text[20];

    CHECK(bind(listener, generic(own), sizeof(own)) == 0 && listen(listener, 1) == 0);
    CHECK(getsockname(listener, reinterpret_cast<sockaddr *>(&own), &length) == 0);
    snprintf(text, sizeof(text), "connect %d", int(own.sin_port));
    /* Where all the answers to a handshake get lost, the far end alone believes in it. */
    pollfd caller = {listener, POLLIN, 0};
    do
        command(text);
    while (poll(&caller, 1, 200000) == 0);
    const int fd = accept(listener, nullptr, nullptr);
    CHECK(fd >= 0 && close(listener) == 0);
    return fd;
}

/* All comes back, and then the far end ends, too. */
static inline void there_and_back(int fd, long total, unsigned seed)
{
    const pid_t writer = in_child([=] {
        send_all(fd, total, seed);
        CHECK(shutdown(fd, SHUT_WR) == 0);
    });
    char more;
    receive_all(fd, total, seed + 1);
    CHECK(read(fd, &more, 1) == 0);
    expect_success(writer);
    close(fd);
}

/* The connection is in a group on the interface that has this address, and leaves it in a soft
 * interrupt, with the last acknowledgement. */
static inline void greeted(const sockaddr_in &group_on = address(0, 1))
{
    pollfd far_end = {connect_to_far_end(GREETING_PORT), POLLIN, 0};
    char text[20] = {};
    int length = 0;

    /* Where the last packet of the handshake got lost, lwIP forgets its client without a word. */
    while (poll(&far_end, 1, 60000) == 0) {
        close(far_end.fd);
        far_end.fd = connect_to_far_end(GREETING_PORT);
    }
    const int fd = far_end.fd;
    const ip_mreq group = {{0xef010203}, group_on.sin_addr};
    int error;
    /* While memory is short, this doesn't wait for it. */
    do {
        error = setsockopt(fd, IPPROTO_IP, IP_ADD_MEMBERSHIP, &group, sizeof(group)) ? errno : 0;
    } while (error == ENOBUFS && poll(nullptr, 0, 100) == 0);
    CHECK(error == 0);
    for (int more; (more = read(fd, text + length, sizeof(text) - length)) > 0; length += more) {
    }
    CHECK(strcmp(text, "good day") == 0);
    close(fd);
}

/* Who ended a connection first remembers it for a minute. */
static inline void forget_connections()
{
    poll(nullptr, 0, 61000);
}
