/*
 * Both wires of the board that `network_board` has, with a network stack at their far end. That one
 * also takes commands: see `tests/network/test_network.h`.
 */
#pragma once

#include "settings.h"
#include <arpa/inet.h>
#include <errno.h>
#include <net/if.h>
#include <poll.h>
#include <stdlib.h>
#include <string.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <sys/sysctl.h>
#include <unistd.h>

/* Seconds after which what waits for missing pieces is thrown away, on either side. */
inline constexpr int FRAGMENT_LIFE = 35;

inline constexpr int ECHO_PORT = 7, COMMAND_PORT = 9;

inline sockaddr_in address(unsigned wire, unsigned host, int port = 0)
{
    sockaddr_in sin = {};
    sin.sin_len = sizeof(sin);
    sin.sin_family = AF_INET;
    sin.sin_port = port;
    sin.sin_addr.s_addr = 10u << 24 | wire << 8 | host;
    return sin;
}

inline const sockaddr *generic(const sockaddr_in &sin)
{
    return reinterpret_cast<const sockaddr *>(&sin);
}

/* "wire0" and "wire1" for the life of this object, and until what went over them is forgotten. */
class both_wires
{
public:
    both_wires() : network_(socket(AF_INET, SOCK_DGRAM, 0))
    {
        CHECK(network_ >= 0);
        make(0);
        make(1);
        wait_for_addresses();
        /*
         * The last run's end made the kernel free all memory that it can do without. It does so
         * soon, and datagrams that come in pieces are lost until then.
         */
        poll(nullptr, 0, 300);
    }
    ~both_wires()
    {
        destroy(1);
        destroy(0);
        close(network_);
        poll(nullptr, 0, FRAGMENT_LIFE * 1000);
    }
    both_wires(const both_wires &) = delete;
    both_wires &operator=(const both_wires &) = delete;

    void make(unsigned wire) const
    {
        create_or_destroy(IFIOC_CLONE_CREATE, wire);
        in_alias_request both = {};
        strcpy(both.ifra_name, names[wire]);
        both.ifra_addr = address(wire, 1);
        both.ifra_mask = address(0, 0);
        if (is_ethernet(wire)) {
            both.ifra_mask.sin_addr.s_addr = 0xffffff00;
        } else {
            both.ifra_dstaddr = address(wire, 2);
            both.ifra_mask.sin_addr.s_addr = INADDR_BROADCAST;
        }
        CHECK(ioctl(network_, IFIOC_ADDALIAS, &both) == 0);
    }
    /* On an Ethernet the system asks first whether somebody else has an address. */
    void wait_for_addresses() const
    {
        for (unsigned wire = 0; wire < 2; wire++) {
            while (address_flags(wire) != 0)
                poll(nullptr, 0, 100);
        }
    }
    unsigned address_flags(unsigned wire) const
    {
        const sockaddr_in own = address(wire, 1);
        ifreq request = {};
        strcpy(request.ifr_name, names[wire]);
        memcpy(&request.ifr_addr, &own, sizeof(own));
        CHECK(ioctl(network_, IFIOC_GETADDRFLAGS_IN, &request) == 0);
        return request.ifr_addrflags;
    }
    bool is_ethernet(unsigned wire) const
    {
        ifreq request = {};
        strcpy(request.ifr_name, names[wire]);
        CHECK(ioctl(network_, IFIOC_GETFLAGS, &request) == 0);
        return request.ifr_flags & IFF_BROADCAST;
    }
    void destroy(unsigned wire) const { create_or_destroy(IFIOC_CLONE_DESTROY, wire); }
    int network() const { return network_; } /* a socket for ioctls */

private:
    static constexpr const char *names[] = {"wire0", "wire1"};

    void create_or_destroy(unsigned long command, unsigned wire) const
    {
        ifreq request = {};
        strcpy(request.ifr_name, names[wire]);
        CHECK(ioctl(network_, command, &request) == 0);
    }

    int network_;
};

/* A socket that only talks to one port of the far end. */
inline int talk_to(int port)
{
    const int fd = socket(AF_INET, SOCK_DGRAM, 0);
    const sockaddr_in far = address(0, 2, port);
    constexpr int room = 200000;
    CHECK(fd >= 0 && connect(fd, generic(far), sizeof(far)) == 0);
    CHECK(setsockopt(fd, SOL_SOCKET, SO_SNDBUF, &room, sizeof(room)) == 0);
    CHECK(setsockopt(fd, SOL_SOCKET, SO_RCVBUF, &room, sizeof(room)) == 0);
    return fd;
}

/* What comes within some time, or -1. */
inline int receive(int fd, void *buffer, int size, int milliseconds)
{
    pollfd one = {fd, POLLIN, 0};
    return poll(&one, 1, milliseconds) == 1 ? recv(fd, buffer, size, 0) : -1;
}

/* The number that a command is answered with; 0: "ok". */
inline int command(const char *text)
{
    static int fd = -1;
    char answer[20] = {};

    if (fd < 0)
        fd = talk_to(COMMAND_PORT);
    CHECK(send(fd, text, strlen(text), 0) == int(strlen(text)));
    CHECK(receive(fd, answer, sizeof(answer) - 1, 600000) > 0);
    CHECK(strcmp(answer, "what?") != 0);
    return int(strtoul(answer, nullptr, 10));
}
