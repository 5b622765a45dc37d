/* What ping and traceroute have in common: ICMP messages as a raw socket gives them. */
#pragma once

#include "netinet/icmp/icmp.h"
#include "numbers.h"
#include "options.h"
#include <arpa/inet.h>
#include <err.h>
#include <initializer_list>
#include <poll.h>
#include <stdlib.h>
#include <string.h>
#include <sys/socket.h>
#include <time.h>

/* `icmp` points into the buffer of receive_icmp(), so a message is good only until the next one is
   received. */
struct icmp_message {
    in_addr from;
    int ttl;
    int length; /* of the message with its header */
    const icmp_header *icmp;

    const void *data() const { return icmp + 1; }

    /* What came back of a datagram of this machine: all headers that are quoted, or null. */
    const ip_header *quoted(int protocol, int transport_length) const
    {
        const ip_header *ip = icmp->quoted();
        const bool error = icmp->icmp_type == ICMP_UNREACH || icmp->icmp_type == ICMP_TIMXCEED;
        /* The length is tested before any field of the quoted header is read, and again with that
           header's real length, since options can make it longer. `transport_length` is how much
           of the datagram behind it the caller wants to read. */
        if (!error || length < int(sizeof(*icmp) + sizeof(*ip)) || ip->ip_p != protocol ||
            length < int(sizeof(*icmp) + ip->header_length()) + transport_length)
            return nullptr;
        return ip;
    }
};

static std::int64_t now_us()
{
    timespec now;
    /* The monotonic clock does not jump when somebody sets the time. 2.5 seconds become 2000000 +
       500000 = 2500000. */
    clock_gettime(CLOCK_MONOTONIC, &now);
    return now.tv_sec * 1000000 + now.tv_nsec / 1000;
}

/* The next message until then. False: none came. */
static bool receive_icmp(int fd, std::int64_t until_us, icmp_message *message)
{
    /* Large enough for any IPv4 packet, and aligned for headers that are read in place. */
    alignas(4) static char buffer[65536];

    for (;;) {
        const std::int64_t left = until_us - now_us();
        pollfd wait = {fd, POLLIN, 0};
        /* Rounded up, or the wait would end too early: 1500 us become 2 ms. With exactly 0 left, a
           message that is already there is still taken. */
        if (left < 0 || poll(&wait, 1, int((left + 999) / 1000)) != 1)
            return false;
        const ssize_t size = recv(fd, buffer, sizeof(buffer), 0);
        auto *ip = reinterpret_cast<const ip_header *>(buffer);
        const int offset = size > 0 ? int(ip->header_length()) : 0;
        /* A failed recv() or a message that is too short is passed over; the time left is computed
           anew, so such messages do not prolong the wait. The cast keeps the comparison signed for
           a size of -1. */
        if (size < ssize_t(offset + sizeof(icmp_header)))
            continue;
        *message = {ip->ip_src, ip->ip_ttl, int(size) - offset,
                    reinterpret_cast<const icmp_header *>(buffer + offset)};
        return true;
    }
}

static const char *text_of(in_addr address)
{
    /* The next call overwrites the text, so one printf() cannot show two addresses this way. */
    static char text[INET_ADDRSTRLEN];
    return inet_ntop(AF_INET, &address, text, sizeof(text));
}

static unsigned parse_number(const char *word, unsigned most)
{
    long long number;
    /* The word is null if an option stands last without its number. */
    if (!word || !read_number(word, 0, most, &number))
        errx(1, "%s: not a number up to %u", word ? word : "nothing", most);
    return unsigned(number);
}

struct numbered_option {
    char letter;
    unsigned most;
    unsigned *value;
};

/* The program's words: options, each with a number, and the address of a host. */
static sockaddr_in parse_words(char **words, std::initializer_list<numbered_option> options,
                               const char *usage)
{
    for (; words[1] && words[1][0] == '-'; words += 2) {
        const numbered_option *found = options.begin();
        /* The letter must stand alone: "-c 5" can match, "-c5" cannot. */
        while (found != options.end() && (found->letter != words[1][1] || words[1][2] != '\0'))
            found++;
        if (found == options.end())
            errx(1, "usage: %s", usage);
        *found->value = parse_number(words[2], found->most);
    }
    /* Exactly one word has to be left, the address. */
    if (!words[1] || words[2])
        errx(1, "usage: %s", usage);
    sockaddr_in host = {.sin_len = sizeof(host), .sin_family = AF_INET};
    if (inet_pton(AF_INET, words[1], &host.sin_addr) != 1)
        errx(1, "%s: not an address", words[1]);
    return host;
}

/* Why a datagram was not delivered. */
static const char *reason(const icmp_header *icmp)
{
    static constexpr const char *unreachable[] = {"network unreachable", "host unreachable",
                                                  "no such protocol",    "port unreachable",
                                                  "too large to go on",  "source route failed"};
    if (icmp->icmp_type == ICMP_TIMXCEED)
        return "too many hops";
    /* Codes 0 to 5 have a text of their own; every higher one gets the last line's. */
    if (icmp->icmp_code < sizeof(unreachable) / sizeof(*unreachable))
        return unreachable[icmp->icmp_code];
    return "not allowed there";
}
