/* Datagrams of all sizes between sockets of this machine, and what senders hear of those lost. */
#include "loopback.h"
#include <errno.h>
#include <fcntl.h>
#include <initializer_list>
#include <poll.h>

static constexpr unsigned largest = 65507;
static char sent[largest + 1], received[largest + 1];

static int make_bound(sockaddr_in *where)
{
    const int fd = socket(AF_INET, SOCK_DGRAM, 0);
    const int room = 200000;
    socklen_t length = sizeof(*where);

    *where = at(0);
    CHECK(fd >= 0 && bind(fd, general(*where), sizeof(*where)) == 0);
    CHECK(getsockname(fd, reinterpret_cast<sockaddr *>(where), &length) == 0);
    CHECK(length == sizeof(*where) && where->sin_port != 0);
    CHECK(setsockopt(fd, SOL_SOCKET, SO_SNDBUF, &room, sizeof(room)) == 0);
    CHECK(setsockopt(fd, SOL_SOCKET, SO_RCVBUF, &room, sizeof(room)) == 0);
    return fd;
}

/* There and back, with the addresses that belong to them. */
static bool exchange(int a, const sockaddr_in &at_a, int b, const sockaddr_in &at_b, unsigned size)
{
    sockaddr_in from = {};
    socklen_t length = sizeof(from);

    if (sendto(a, sent, size, 0, general(at_b), sizeof(at_b)) != int(size))
        return false;
    memset(received, 0, size);
    if (recvfrom(b, received, sizeof(received), 0, reinterpret_cast<sockaddr *>(&from), &length) !=
        int(size))
        return false;
    return from.sin_port == at_a.sin_port && from.sin_addr.s_addr == at_a.sin_addr.s_addr &&
           memcmp(sent, received, size) == 0;
}

static void all_sizes()
{
    sockaddr_in at_a, at_b;
    const int a = make_bound(&at_a), b = make_bound(&at_b);
    unsigned wrong = 0, tried = 0;

    for (unsigned i = 0; i < sizeof(sent); i++)
        sent[i] = char(i * 7 + i / 251);
    for (unsigned size = 0; size <= largest; size += size < 300 ? 1 : size / 40) {
        wrong += !exchange(a, at_a, b, at_b, size);
        tried++;
    }
    /* Where clusters, pages and the loopback interface's packets end. */
    for (unsigned edge : {1472u, 2020u, 2048u, 4096u, 8192u, 33132u, 33160u, 65507u}) {
        for (unsigned size = edge - 9; size <= edge + 9 && size <= largest; size++)
            wrong += !exchange(b, at_b, a, at_a, size);
    }
    print("sizes: ", tried, ", wrong: ", wrong);
    CHECK(sendto(a, sent, largest + 1, 0, general(at_b), sizeof(at_b)) == -1 && errno == EMSGSIZE);
    CHECK(close(a) == 0 && close(b) == 0);
}

/* What does not fit into the buffer is cut, and the next datagram begins with its own start. */
static void messages_stay_apart()
{
    sockaddr_in at_a, at_b;
    const int a = make_bound(&at_a), b = make_bound(&at_b);
    char text[20] = {};

    CHECK(connect(a, general(at_b), sizeof(at_b)) == 0);
    for (const char *message : {"first", "", "third"})
        CHECK(send(a, message, strlen(message), 0) == int(strlen(message)));
    CHECK(recv(b, text, 2, MSG_PEEK) == 2 && text[0] == 'f');
    CHECK(recv(b, text, 2, 0) == 2 && text[1] == 'i');
    CHECK(recv(b, text, sizeof(text), 0) == 0);
    CHECK(recv(b, text, sizeof(text), 0) == 5 && strcmp(text, "third") == 0);
    CHECK(recv(b, text, sizeof(text), MSG_DONTWAIT) == -1 && errno == EAGAIN);

    /* A connected socket hears nobody else. */
    CHECK(connect(b, general(at_a), sizeof(at_a)) == 0);
    sockaddr_in at_c;
    const int c = make_bound(&at_c);
    CHECK(sendto(c, "x", 1, 0, general(at_b), sizeof(at_b)) == 1);
    CHECK(send(a, "y", 1, 0) == 1);
    CHECK(recv(b, text, sizeof(text), 0) == 1 && text[0] == 'y');
    CHECK(close(a) == 0 && close(b) == 0 && close(c) == 0);
}

/* Nobody is there: whoever is connected to that port hears of it. */
static void refused()
{
    sockaddr_in at_a, nowhere;
    const int a = make_bound(&at_a), gone = make_bound(&nowhere);
    pollfd wait = {a, POLLIN, 0};
    char text[4];

    CHECK(close(gone) == 0);
    CHECK(connect(a, general(nowhere), sizeof(nowhere)) == 0);
    CHECK(send(a, "x", 1, 0) == 1);
    CHECK(poll(&wait, 1, 2000) == 1);
    CHECK(recv(a, text, sizeof(text), 0) == -1 && errno == ECONNREFUSED);
    CHECK(recv(a, text, sizeof(text), MSG_DONTWAIT) == -1 && errno == EAGAIN);

    /* Who is asked next has nothing to do with it. */
    sockaddr_in at_b;
    const int b = make_bound(&at_b);
    CHECK(send(a, "x", 1, 0) == 1);
    CHECK(poll(&wait, 1, 2000) == 1);
    CHECK(connect(a, general(at_b), sizeof(at_b)) == 0);
    CHECK(close(a) == 0 && close(b) == 0);
}

static unsigned address_of(int fd)
{
    sockaddr_in own = {};
    socklen_t length = sizeof(own);

    CHECK(getsockname(fd, reinterpret_cast<sockaddr *>(&own), &length) == 0);
    return ntohl(own.sin_addr.s_addr);
}

/* A socket has the address that the program gave it, whoever it is connected to. */
static void other_peers()
{
    const sockaddr nobody = {};
    sockaddr_in peers[2];
    const int fds[] = {make_bound(&peers[0]), make_bound(&peers[1])};

    for (const unsigned own : {0x7f000001u, 0u}) {
        const int fd = socket(AF_INET, SOCK_DGRAM, 0);
        const sockaddr_in where = at(0, own);
        CHECK(bind(fd, general(where), sizeof(where)) == 0);
        for (const sockaddr_in &peer : peers) {
            CHECK(connect(fd, general(peer), sizeof(peer)) == 0);
            CHECK(address_of(fd) == 0x7f000001);
        }
        connect(fd, &nobody, sizeof(nobody)); /* the answer differs */
        CHECK(address_of(fd) == own);
        CHECK(close(fd) == 0);
    }
    CHECK(close(fds[0]) == 0 && close(fds[1]) == 0);
}

int main()
{
    have_loopback();
    all_sizes();
    messages_stay_apart();
    refused();
    other_peers();
    print("done");
    return failed_checks != 0;
}
