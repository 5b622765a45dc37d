/*
 * Packets that nobody should send: some are random, most are almost right. Some are for sockets
 * that want to know everything about them, and some are to be passed on.
 */
#include "wire.h"

static int listen_to_all(int type, int protocol, int port)
{
    static constexpr int wishes[] = {IP_RECVOPTS, IP_RECVRETOPTS, IP_RECVDSTADDR,
                                     IP_RECVIF,   IP_RECVTTL,     IP_RECVPKTINFO};
    const int fd = socket(AF_INET, type, protocol);
    const sockaddr_in own = {.sin_len = sizeof(own), .sin_family = AF_INET, .sin_port = port};
    constexpr int yes = 1;

    CHECK(bind(fd, generic(own), sizeof(own)) == 0);
    for (int wish : wishes)
        CHECK(setsockopt(fd, IPPROTO_IP, wish, &yes, sizeof(yes)) == 0);
    return fd;
}

/* Whatever came, with what the kernel says about it. */
static int receive_all(int fd)
{
    static char data[2000], control[500];
    int count = 0;

    for (;; count++) {
        iovec where = {data, sizeof(data)};
        msghdr message = {};
        message.msg_iov = &where;
        message.msg_iovlen = 1;
        message.msg_control = control;
        message.msg_controllen = sizeof(control);
        if (recvmsg(fd, &message, MSG_DONTWAIT) < 0)
            return count;
    }
}

int main()
{
    const both_wires wires;
    const int datagrams = listen_to_all(SOCK_DGRAM, 0, 2000);
    const int raw = listen_to_all(SOCK_RAW, IPPROTO_ICMP, 0);
    int received = 0;

    for (int i = 0; i < 40; i++) {
        set("net.inet.ip.forwarding", i % 2);
        set("net.inet.ip.allowsrcrt", i / 2 % 2);
        set("net.inet.ip.forwsrcrt", i / 4 % 2);
        CHECK(command(i % 3 ? "nonsense 0 5000" : "nonsense 1 5000") == 0);
        CHECK(command("ping 0 1000 3") == 3);
        received += receive_all(datagrams) + receive_all(raw);
    }
    CHECK(received > 1000);
    close(datagrams);
    close(raw);
    return failed_checks;
}
