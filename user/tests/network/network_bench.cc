/* What datagrams and connections between sockets of this machine cost, in instructions. */
#include "connection.h"
#include "measure.h"
#include <netinet/tcp.h>
#include <sys/wait.h>

static char data[32000];

static int open_socket(sockaddr_in *where)
{
    const int fd = socket(AF_INET, SOCK_DGRAM, 0);
    socklen_t length = sizeof(*where);

    *where = at(0);
    CHECK(bind(fd, general(*where), sizeof(*where)) == 0);
    CHECK(getsockname(fd, reinterpret_cast<sockaddr *>(where), &length) == 0);
    return fd;
}

static void datagrams()
{
    sockaddr_in at_a, at_b;

    const int a = open_socket(&at_a), b = open_socket(&at_b);
    const int room = 100000;
    CHECK(setsockopt(a, SOL_SOCKET, SO_SNDBUF, &room, sizeof(room)) == 0);
    measure("send 64 bytes to an address and receive them", 500, [&](int) {
        sendto(a, data, 64, 0, general(at_b), sizeof(at_b));
        recv(b, data, sizeof(data), 0);
    });
    CHECK(connect(a, general(at_b), sizeof(at_b)) == 0);
    CHECK(connect(b, general(at_a), sizeof(at_a)) == 0);
    measure("the same between connected sockets", 500, [&](int) {
        send(a, data, 64, 0);
        recv(b, data, sizeof(data), 0);
    });
    measure("send and receive 1400 bytes", 500, [&](int) {
        send(a, data, 1400, 0);
        recv(b, data, sizeof(data), 0);
    });
    measure("send and receive 32000 bytes", 100, [&](int) {
        send(a, data, 32000, 0);
        recv(b, data, sizeof(data), 0);
    });
    if (started(fork()) == 0) {
        for (int size; (size = recv(b, data, sizeof(data), 0)) > 0;)
            send(b, data, size, 0);
        _exit(0);
    }
    measure("64 bytes to another process and back", 500, [&](int) {
        send(a, data, 64, 0);
        recv(a, data, sizeof(data), 0);
    });
    send(a, data, 0, 0);
    wait(nullptr);
}

static void connections()
{
    const connection c;
    const int at_once = 1;

    setsockopt(c.near, IPPROTO_TCP, TCP_NODELAY, &at_once, sizeof(at_once));
    measure("connect, accept and close", 100, [](int) { const connection another; });
    measure("send one byte and receive it", 500, [&](int) {
        write(c.near, data, 1);
        read(c.far, data, 1);
    });
    measure("send one byte and get one back", 500, [&](int) {
        write(c.near, data, 1);
        read(c.far, data, 1);
        write(c.far, data, 1);
        read(c.near, data, 1);
    });
    measure("send and receive 1 KiB", 500, [&](int) {
        write(c.near, data, 1024);
        read(c.far, data, 1024);
    });
    const pid_t mirror = started(fork());
    if (mirror == 0) {
        close(c.near);
        while (read(c.far, data, 1) == 1)
            write(c.far, data, 1);
        _exit(0);
    }
    measure("one byte to another process and back", 500, [&](int) {
        write(c.near, data, 1);
        read(c.near, data, 1);
    });
    shutdown(c.near, SHUT_WR);
    wait(nullptr);
}

/* Each KiB of a long stream to another process. */
static void stream(unsigned piece)
{
    constexpr int KIB = 4096;
    static char large[65536];
    const connection c;

    if (started(fork()) == 0) {
        close(c.near);
        while (read(c.far, large, piece) > 0) {
        }
        write(c.far, data, 1);
        _exit(0);
    }
    const unsigned start = instructions();
    for (unsigned sent = 0; sent < KIB * 1024; sent += piece)
        write(c.near, large, piece);
    shutdown(c.near, SHUT_WR);
    read(c.near, data, 1);
    print("1 KiB of a stream in pieces of ", piece, ": ", (instructions() - start) / KIB);
    wait(nullptr);
}

int main()
{
    have_loopback();
    datagrams();
    connections();
    stream(1024);
    stream(16384);
    stream(65536);
    forget_connections();
    return failed_checks != 0;
}
