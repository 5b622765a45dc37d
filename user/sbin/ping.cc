/*
 * ping [-c COUNT] [-s SIZE] [-w MILLISECONDS] ADDRESS
 *
 * Ask a host for answers, COUNT times (4) with SIZE bytes (56) each, and wait for each answer up to
 * some MILLISECONDS (1000). The status is 0 when all came.
 */
#include "icmp_message.h"
#include <stdio.h>
#include <unistd.h>

// Adds up pairs of bytes, the first as the high one, so that an odd last byte counts as if a zero
// followed. The largest request has 65515 bytes, whose sum still fits into 32 bits.
static std::uint16_t checksum(const char *data, int length)
{
    std::uint32_t sum = 0;
    for (int i = 0; i < length; i++)
        sum += i % 2 ? std::uint8_t(data[i]) : std::uint8_t(data[i]) << 8;
    // Carries go back in at the low end, twice, as the first addition may carry again: 0x2fffe
    // becomes 0x10000, then 0x10001, of which the low 16 bits are inverted to 0xfffe.
    sum = (sum >> 16) + (sum & 0xffff);
    return std::uint16_t(~(sum + (sum >> 16)));
}

// Kept after sending, because await_answer() compares the answer with it.
static struct {
    icmp_header icmp;
    char data[65536];
} request;

/* Gives the time at which the request went. */
static std::int64_t ask(int fd, const sockaddr_in &host, unsigned sequence, unsigned size)
{
    // This also clears the checksum field, which has to be zero while the sum is taken.
    request.icmp = {.icmp_type = ICMP_ECHO};
    request.icmp.icmp_echo = {std::uint16_t(getpid()), std::uint16_t(sequence)};
    // The bytes shift with the sequence: three bytes of request 1 are 1, 2, 3.
    for (unsigned i = 0; i < size; i++)
        request.data[i] = char(i + sequence);
    const int length = int(sizeof(icmp_header) + size);
    request.icmp.icmp_cksum = checksum(reinterpret_cast<char *>(&request), length);
    // Taken after the filling and summing, which are no part of the way.
    const std::int64_t start = now_us();
    if (sendto(fd, &request, length, 0, reinterpret_cast<const sockaddr *>(&host), sizeof(host)) !=
        length)
        warn("%s", text_of(host.sin_addr));
    return start;
}

// A raw socket also gets the messages meant for other processes.
static bool is_ours(const icmp_header &icmp, unsigned sequence)
{
    return icmp.icmp_echo.id == std::uint16_t(getpid()) &&
           icmp.icmp_echo.seq == std::uint16_t(sequence);
}

/* True: the answer came, and is right. */
static bool await_answer(int fd, std::int64_t start, unsigned sequence, unsigned size,
                         unsigned patience)
{
    icmp_message message;

    // The deadline counts from the sending, so messages for others don't prolong the wait.
    while (receive_icmp(fd, start + patience * 1000, &message)) {
        const std::int64_t time = now_us() - start;
        if (const ip_header *ip = message.quoted(IPPROTO_ICMP, sizeof(icmp_header))) {
            // The quoted IP header may have options, so its own length tells where our request
            // begins.
            const auto *lost = reinterpret_cast<const icmp_header *>(
                reinterpret_cast<const char *>(ip) + ip->header_length());
            if (!is_ours(*lost, sequence))
                continue;
            printf("from %s: %s\n", text_of(message.from), reason(message.icmp));
            return false;
        }
        if (message.icmp->icmp_type != ICMP_ECHOREPLY || !is_ours(*message.icmp, sequence))
            continue;
        // The length comes first: a shorter answer is not compared beyond its end.
        const bool right = message.length == int(sizeof(icmp_header) + size) &&
                           memcmp(message.data(), request.data, size) == 0;
        printf("%d bytes from %s: seq=%u ttl=%d time=%d.%03d ms%s\n", message.length,
               text_of(message.from), sequence, message.ttl, int(time / 1000), int(time % 1000),
               right ? "" : ", but not what was sent");
        return right;
    }
    printf("no answer: seq=%u\n", sequence);
    return false;
}

int main(int, char **words)
{
    unsigned count = 4, size = 56, patience = 1000, good = 0;

    const sockaddr_in host =
        parse_words(words, {{'c', 65507, &count}, {'s', 65507, &size}, {'w', 65507, &patience}},
                    "ping [-c COUNT] [-s SIZE] [-w MILLISECONDS] ADDRESS");
    const int fd = socket(AF_INET, SOCK_RAW, IPPROTO_ICMP);
    const int room = 128 * 1024;
    if (fd < 0 || setsockopt(fd, SOL_SOCKET, SO_SNDBUF, &room, sizeof(room)) != 0 ||
        setsockopt(fd, SOL_SOCKET, SO_RCVBUF, &room, sizeof(room)) != 0)
        err(1, "socket");

    for (unsigned sequence = 0; sequence < count; sequence++) {
        // 200 ms between two requests, but none before the first.
        if (sequence > 0) {
            const timespec pause = {.tv_nsec = 200'000'000};
            nanosleep(&pause, nullptr);
        }
        const std::int64_t start = ask(fd, host, sequence, size);
        good += await_answer(fd, start, sequence, size, patience);
    }
    printf("%u sent, %u answered\n", count, good);
    // The comparison gives 0 if the two are equal, so also for a count of 0.
    return good != count;
}
