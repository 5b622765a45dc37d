/* TCP between sockets of this machine: megabytes both ways, and how connections begin and end. */
#include "children.h"
#include "connection.h"
#include "stream_data.h"
#include <errno.h>
#include <fcntl.h>
#include <initializer_list>
#include <netinet/tcp.h>
#include <poll.h>
#include <signal.h>

static void both_ways_at_once()
{
    // Each round moves this many bytes in both directions, so the three rounds carry 18000000 in
    // all.
    static constexpr long TOTAL = 3000000;

    for (unsigned seed = 1; seed <= 3; seed++) {
        const connection c;
        pid_t children[4];
        int i = 0;
        // Each end gets a sender and a receiver, which fills the four places. With separate
        // processes, a full buffer in one direction cannot stop the other.
        for (const int fd : {c.near, c.far}) {
            children[i++] = in_child([=] {
                send_all(fd, TOTAL, seed);
                // A close would not end the stream while other processes hold the same socket;
                // shutdown ends this direction for all of them.
                CHECK(shutdown(fd, SHUT_WR) == 0);
            });
            children[i++] = in_child([=] {
                char more;
                receive_all(fd, TOTAL, seed + 10);
                // Reading 0 bytes shows that nothing follows the expected total.
                CHECK(read(fd, &more, 1) == 0);
            });
        }
        for (const pid_t child : children)
            expect_success(child);
    }
    print("megabytes arrived");
}

/* One side ends first; the other goes on until it has said everything. */
static void half_closed()
{
    const connection c;
    char text[10] = {};

    CHECK(write(c.near, "first", 5) == 5 && shutdown(c.near, SHUT_WR) == 0);
    CHECK(read(c.far, text, sizeof(text)) == 5 && read(c.far, text, sizeof(text)) == 0);
    // The far side has already read the end of the stream, yet its own direction still carries
    // data.
    CHECK(write(c.far, "last", 4) == 4 && shutdown(c.far, SHUT_WR) == 0);
    CHECK(read(c.near, text, sizeof(text)) == 4 && read(c.near, text, sizeof(text)) == 0);
    // This gives an error only because main ignores SIGPIPE; otherwise the signal would end the
    // program.
    CHECK(write(c.near, "x", 1) == -1 && errno == EPIPE);
}

static void refused()
{
    sockaddr_in where;
    // Opening and closing a listener leaves an address in where on which nobody listens any more.
    CHECK(close(make_listener(&where)) == 0);
    const int fd = socket(AF_INET, SOCK_STREAM, 0);
    CHECK(connect(fd, general(where), sizeof(where)) == -1 && errno == ECONNREFUSED);
    close(fd);
}

/* Who closes with unread data, or without wanting to wait, breaks the connection. */
static void broken()
{
    const connection c;
    // Lingering is on with a time of zero, which makes close reset the connection instead of
    // ending it in order.
    const linger at_once = {1, 0};
    char byte;

    CHECK(setsockopt(c.near, SOL_SOCKET, SO_LINGER, &at_once, sizeof(at_once)) == 0);
    CHECK(close(c.near) == 0);
    CHECK(read(c.far, &byte, 1) == -1 && errno == ECONNRESET);
    // The error is reported once. After that the socket reads as ended, and it has no peer either.
    CHECK(read(c.far, &byte, 1) == 0);
    sockaddr_in where;
    socklen_t length = sizeof(where);
    CHECK(getpeername(c.far, reinterpret_cast<sockaddr *>(&where), &length) == -1);
}

/* Connecting goes on in the background. */
static void without_waiting()
{
    sockaddr_in where, peer;
    socklen_t length = sizeof(peer);
    const int listener = make_listener(&where);
    const int fd = socket(AF_INET, SOCK_STREAM, 0);
    int error = -1;

    CHECK(fcntl(fd, F_SETFL, O_NONBLOCK) == 0);
    const int result = connect(fd, general(where), sizeof(where));
    // Within one machine the connection may be complete at once, so both results are right.
    CHECK(result == 0 || errno == EINPROGRESS);
    pollfd writable = {fd, POLLOUT, 0};
    // Being writable means that the attempt is over, and SO_ERROR then tells how it went.
    // Comparing revents exactly also rules out an error or hangup flag.
    CHECK(poll(&writable, 1, 5000) == 1 && writable.revents == POLLOUT);
    socklen_t size = sizeof(error);
    CHECK(getsockopt(fd, SOL_SOCKET, SO_ERROR, &error, &size) == 0 && error == 0);
    const int other = accept(listener, reinterpret_cast<sockaddr *>(&peer), &length);
    CHECK(other >= 0 && length == sizeof(peer));
    // The listener's address is no longer needed, so where now takes the connecting socket's own,
    // which accept must have reported as the peer.
    CHECK(getsockname(fd, reinterpret_cast<sockaddr *>(&where), &length) == 0);
    CHECK(where.sin_port == peer.sin_port);
    close(other);
    close(fd);
    close(listener);
}

/* One byte may overtake the others. */
static void urgent()
{
    const connection c;
    char text[10] = {};

    CHECK(write(c.near, "abc", 3) == 3);
    // Only the last byte, 'e', is urgent; 'd' stays in the ordinary stream. The reads therefore
    // give "abcd" and then "fg", though there is room for all six bytes at once.
    CHECK(send(c.near, "de", 2, MSG_OOB) == 2);
    pollfd announced = {c.far, POLLPRI, 0};
    CHECK(poll(&announced, 1, 5000) == 1);
    CHECK(recv(c.far, text, sizeof(text), MSG_OOB) == 1 && text[0] == 'e');
    CHECK(write(c.near, "fg", 2) == 2);
    /* Reading stops where the byte was. */
    CHECK(read(c.far, text, sizeof(text)) == 4 && memcmp(text, "abcd", 4) == 0);
    CHECK(read(c.far, text, sizeof(text)) == 2 && memcmp(text, "fg", 2) == 0);
}

int main()
{
    // This has to come before half_closed, which writes to a direction that it has already shut.
    signal(SIGPIPE, SIG_IGN);
    have_loopback();
    half_closed();
    refused();
    broken();
    without_waiting();
    urgent();
    both_ways_at_once();
    forget_connections();
    print("done");
    return failed_checks != 0;
}
