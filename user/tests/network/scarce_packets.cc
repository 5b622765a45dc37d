/*
 * Some users fill sockets of all kinds, close them in every order, linger and shut down halves,
 * until packets have all the memory that they may. Nobody has to end for that, and whoever reads
 * gets what was written: the superuser, others, the same users, and the customers of a server.
 */
#include "children.h"
#include "connection.h"
#include "measure.h"
#include "random.h"
#include "server.h"
#include "wire.h"
#include <stdio.h>

static char data[60000];

static void fill(int fd, int piece)
{
    fcntl(fd, F_SETFL, O_NONBLOCK);
    while (write(fd, data, piece) > 0)
        continue;
}

/* Never ends: sockets full of data that nobody takes. Large messages come first. */
[[noreturn]] static void be_greedy(uid_t uid, unsigned seed)
{
    static constexpr int MOST = 800;
    static int fds[MOST];
    const int size = 200000;
    sockaddr_in where;
    const rlimit files = {MOST + 20, MOST + 20};

    CHECK(setrlimit(RLIMIT_NOFILE, &files) == 0 && setuid(uid) == 0);
    random_state = seed;
    const int listener = make_listener(&where, 20);
    for (int i = 0; i < MOST && socketpair(AF_UNIX, SOCK_DGRAM, 0, &fds[i]) == 0; i += 2) {
        setsockopt(fds[i], SOL_SOCKET, SO_SNDBUF, &size, sizeof(size));
        setsockopt(fds[i + 1], SOL_SOCKET, SO_RCVBUF, &size, sizeof(size));
        fill(fds[i], sizeof(data));
    }
    for (;;) {
        int *place = &fds[random_below(MOST - 1)];
        for (int *one = place; one < place + 2; one++) {
            const linger at_once = {1, 0}, soon = {1, 1};
            if (*one > 0 && random_below(4) == 0)
                setsockopt(*one, SOL_SOCKET, SO_LINGER, random_below(2) ? &at_once : &soon,
                           sizeof(at_once));
            if (*one > 0 && random_below(4) == 0)
                shutdown(*one, int(random_below(3)));
            if (*one > 0)
                close(*one);
            *one = 0;
        }
        int ends[2] = {-1, -1};
        if (random_below(3) > 0) {
            ends[0] = socket(AF_INET, SOCK_STREAM, 0);
            if (ends[0] >= 0 && connect(ends[0], general(where), sizeof(where)) == 0)
                ends[1] = accept(listener, nullptr, nullptr);
        } else {
            socketpair(AF_UNIX, random_below(2) ? SOCK_DGRAM : SOCK_STREAM, 0, ends);
        }
        for (int i = 0; i < 2; i++) {
            if (ends[i] < 0)
                continue;
            setsockopt(ends[i], SOL_SOCKET, SO_SNDBUF, &size, sizeof(size));
            fill(ends[i], random_below(2) ? 2000 : int(sizeof(data)));
            place[i] = ends[i];
        }
    }
}

/* One half speaks, then says that it ends; the other one still answers. */
static void exchange(unsigned seed)
{
    constexpr int ALL = 300000;
    const connection c;
    const linger patient = {1, 100};

    CHECK(setsockopt(c.near, SOL_SOCKET, SO_LINGER, &patient, sizeof(patient)) == 0);
    const pid_t writer = in_child([&] {
        close(c.far);
        for (int sent = 0; sent < ALL;) {
            const int more =
                write(c.near, data, 1 + int((seed * 7919 + unsigned(sent)) % sizeof(data)));
            CHECK(more > 0);
            if (more <= 0)
                break;
            sent += more;
        }
        CHECK(shutdown(c.near, SHUT_WR) == 0);
        int got = 0;
        for (int more; (more = read(c.near, data, sizeof(data))) > 0;)
            got += more;
        CHECK(got == ALL / 2);
    });
    int got = 0;
    for (int more; (more = read(c.far, data, sizeof(data))) > 0;)
        got += more;
    CHECK(got >= ALL);
    for (int sent = 0; sent < ALL / 2;) {
        const int left = ALL / 2 - sent;
        const int more = write(c.far, data, left < 20000 ? left : 20000);
        CHECK(more > 0);
        if (more <= 0)
            break;
        sent += more;
    }
    CHECK(shutdown(c.far, SHUT_WR) == 0);
    expect_success(writer);
}

static void send_datagrams()
{
    int ends[2];
    CHECK(socketpair(AF_UNIX, SOCK_DGRAM, 0, ends) == 0);
    const int udp = socket(AF_INET, SOCK_DGRAM, 0);
    sockaddr_in where = at(0);
    socklen_t length = sizeof(where);
    CHECK(bind(udp, general(where), sizeof(where)) == 0);
    CHECK(getsockname(udp, reinterpret_cast<sockaddr *>(&where), &length) == 0);
    for (int i = 0; i < 20; i++) {
        CHECK(write(ends[0], data, 1500) == 1500);
        CHECK(sendto(udp, data, 8000, 0, general(where), sizeof(where)) == 8000);
        CHECK(recv(udp, data, sizeof(data), MSG_DONTWAIT) == 8000);
        CHECK(read(ends[1], data, sizeof(data)) == 1500);
    }
    close(ends[0]);
    close(ends[1]);
    close(udp);
}

/* The writer waits for the reader, whatever size the next message has. */
static void send_messages()
{
    static constexpr int sizes[] = {1, 100, 100, 3000, 6000};
    constexpr int ALL = 200;
    int ends[2];

    CHECK(socketpair(AF_UNIX, SOCK_SEQPACKET, 0, ends) == 0);
    const pid_t writer = in_child([&] {
        close(ends[0]);
        for (int i = 0; i < ALL; i++)
            CHECK(write(ends[1], data, sizes[i % 5]) == sizes[i % 5]);
    });
    close(ends[1]);
    for (int i = 0; i < ALL; i++)
        CHECK(read(ends[0], data, sizeof(data)) == sizes[i % 5]);
    close(ends[0]);
    expect_success(writer);
}

/* Most of what they get has been written, and the connection closed, long before. */
static void be_served()
{
    static constexpr struct {
        const char *who;
        int count, per_second, distance, bytes, pause; /* see `tests/network/readers.h` */
    } groups[] = {{"pausing", 90, 90, 100, 60000, 5}, {"far", 1000, 90, 600, ORDINARY_ANSWER, 0}};

    for (const auto &one : groups) {
        char text[100];
        snprintf(text, sizeof(text), "readers %d %d %d %d %d 10000000 %d", PORT, one.count,
                 one.per_second, one.distance, one.bytes, one.pause);
        const int served = command(text);
        print(one.who, ": served ", served, " of ", one.count);
        CHECK(served == one.count);
    }
}

int main()
{
    const unsigned seed = instructions() | 1;
    const both_wires wires;

    have_loopback();
    const pid_t server = start_server(1101);
    pid_t greedy[2];
    for (unsigned i = 0; i < 2; i++)
        greedy[i] = in_child([=] { be_greedy(1000 + i, seed + 2 * i); });
    sleep_a_moment(3000);
    expect_success(in_child(be_served));
    static constexpr uid_t honest[] = {0, 1100, 1000};
    for (const uid_t uid : honest) {
        expect_success(in_child([=] {
            CHECK(setuid(uid) == 0);
            int longest = 0;
            for (int i = 0; i < 12; i++) {
                const int start = milliseconds();
                exchange(seed + i);
                send_datagrams();
                send_messages();
                const int took = milliseconds() - start;
                longest = took > longest ? took : longest;
            }
            print("user ", int(uid), ": longest ", longest, " ms");
            CHECK(longest < 1000);
        }));
    }
    for (const pid_t one : greedy)
        end_child(one);
    end_child(server);
    forget_connections();
    wait_minutes(2);
    return failed_checks != 0;
}
