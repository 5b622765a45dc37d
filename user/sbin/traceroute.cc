/*
 * traceroute [-m HOPS] [-w MILLISECONDS] ADDRESS
 *
 * Show the routers on the way to a host. Datagrams that may only go so far make the routers say
 * that they are there; the host itself says that nobody listens at the port.
 */
#include "icmp_message.h"
#include "netinet/udp/udp.h"
#include <errno.h>
#include <stdio.h>
#include <unistd.h>

static constexpr int first_port = 33434; /* one for each datagram, by which its answer is known */
static constexpr int attempts = 3;

static void send_probe(int fd, sockaddr_in host, int hops, int port)
{
    host.sin_port = std::uint16_t(port);
    if (setsockopt(fd, IPPROTO_IP, IP_TTL, &hops, sizeof(hops)) != 0)
        err(1, "time to live");
    /* An error may be one that an earlier datagram met: then the next call sends. */
    for (int i = 0; i < 2; i++) {
        if (sendto(fd, "where?", 6, 0, reinterpret_cast<const sockaddr *>(&host), sizeof(host)) > 0)
            return;
    }
    err(1, "%s", text_of(host.sin_addr));
}

/* False: nobody answers. */
static bool await_answer(int fd, int port, std::int64_t until, icmp_message *message)
{
    while (receive_icmp(fd, until, message)) {
        const ip_header *ip = message->quoted(IPPROTO_UDP, sizeof(udp_header));
        if (!ip)
            continue;
        const auto *udp = reinterpret_cast<const udp_header *>(reinterpret_cast<const char *>(ip) +
                                                               ip->header_length());
        if (udp->uh_dport == port)
            return true;
    }
    return false;
}

/* True: that was the last one. */
static bool show_hop(int udp, int icmp, const sockaddr_in &host, int hops, unsigned patience)
{
    in_addr known = {};
    bool last = false;

    printf("%2d ", hops);
    for (int i = 0; i < attempts; i++) {
        const int port = first_port + hops * attempts + i;
        const std::int64_t start = now_us();
        icmp_message message;
        send_probe(udp, host, hops, port);
        if (!await_answer(icmp, port, start + patience * 1000, &message)) {
            printf(" *");
            continue;
        }
        const std::int64_t time = now_us() - start;
        if (message.from != known)
            printf(" %s", text_of(known = message.from));
        printf("  %d.%03d ms", int(time / 1000), int(time % 1000));
        if (message.icmp->icmp_type == ICMP_UNREACH) {
            last = true;
            if (message.icmp->icmp_code != ICMP_UNREACH_PORT)
                printf(" (%s)", reason(message.icmp));
        }
    }
    printf("\n");
    return last;
}

int main(int, char **words)
{
    unsigned most = 30, patience = 1000;

    const sockaddr_in host = parse_words(words, {{'m', 255, &most}, {'w', 60000, &patience}},
                                         "traceroute [-m HOPS] [-w MILLISECONDS] ADDRESS");
    const int icmp = socket(AF_INET, SOCK_RAW, IPPROTO_ICMP);
    const int udp = socket(AF_INET, SOCK_DGRAM, 0);
    if (icmp < 0 || udp < 0)
        err(1, "socket");

    for (unsigned hops = 1; hops <= most; hops++) {
        if (show_hop(udp, icmp, host, int(hops), patience))
            return 0;
    }
    return 1;
}
