/* Open files travel in messages of local sockets, whatever becomes of the messages. */
#include "children.h"
#include "rights.h"
#include <errno.h>
#include <fcntl.h>
#include <initializer_list>
#include <poll.h>
#include <signal.h>
#include <string.h>
#include <sys/socket.h>
#include <unistd.h>

// Passes descriptors through socket pairs with pass() and take(), and checks that a file stays
// open while a message holds it and is closed when the last reference goes. The usual probe is a
// pipe whose writing end is sent: its reading end tells through is_open() and ends() whether a
// writer is left. Neither helper type closes anything by itself, so copies share the same numbers
// and each test closes them by hand. The first two tests run for three socket types; the later
// ones build rings and chains of sockets inside messages.
struct open_pipe {
    int in, out;

    open_pipe()
    {
        int ends[2];
        CHECK(pipe(ends) == 0);
        in = ends[0];
        out = ends[1];
    }
    /* Nobody has the other end any more, or will not in a moment. */
    bool ends() const
    {
        char byte;
        // Sleeps until the last writer is gone, so a reference that leaks shows as a hang, not as
        // a failed check. An unread byte gives false and is consumed.
        return read(in, &byte, 1) == 0;
    }
    bool is_open() const
    {
        pollfd entry = {in, POLLIN, 0};
        // With no timeout, poll() finds nothing to report only while the pipe is empty and still
        // has a writer.
        return poll(&entry, 1, 0) == 0;
    }
};

struct pair {
    int one, other;

    explicit pair(int type = SOCK_STREAM)
    {
        int ends[2];
        CHECK(socketpair(AF_UNIX, type, 0, ends) == 0);
        one = ends[0];
        other = ends[1];
    }
    void close_both() const
    {
        close(one);
        close(other);
    }
};

/* All arrive, in order, though the sender has closed them or is gone. */
static void several(int type)
{
    constexpr int COUNT = 20;
    const pair p(type);
    const pid_t sender = in_child([p] {
        int ends[COUNT];
        for (int i = 0; i < COUNT; i++) {
            const open_pipe pipe;
            // Each pipe carries its own index, which lets the receiver check the order.
            CHECK(write(pipe.out, &i, sizeof(i)) == sizeof(i));
            close(pipe.out);
            ends[i] = pipe.in;
        }
        CHECK(pass(p.one, ends, COUNT) == 1);
    });
    // The sender has exited before anything is taken, so by now only the message keeps the pipes
    // open.
    expect_success(sender);

    int got[COUNT], flags;
    CHECK(take(p.other, got, COUNT, &flags, MSG_CMSG_CLOEXEC) == COUNT && !(flags & MSG_CTRUNC));
    for (int i = 0; i < COUNT; i++) {
        int number = -1;
        CHECK(read(got[i], &number, sizeof(number)) == sizeof(number) && number == i);
        CHECK(read(got[i], &number, sizeof(number)) == 0);
        CHECK(fcntl(got[i], F_GETFD) == FD_CLOEXEC);
        close(got[i]);
    }
    p.close_both();
}

/* Whatever a receiver does not get is closed. */
static void lost(int type)
{
    for (int way = 0; way < 4; way++) {
        const pair p(type);
        const open_pipe pipe;
        // The same end three times: the pipe ends only when all three references have been
        // dropped.
        const int several[] = {pipe.out, pipe.out, pipe.out};
        CHECK(pass(p.one, several, 3) == 1);
        close(pipe.out);
        CHECK(pipe.is_open());
        int got[3], flags = 0;
        char byte;
        switch (way) {
        case 0: /* no room for any */
            CHECK(take(p.other, got, 0) == 0);
            break;
        case 1: /* the data alone */
            CHECK(read(p.other, &byte, 1) == 1);
            break;
        case 2:
            close(p.other);
            break;
        case 3: /* looked at, which gives nothing */
            CHECK(recv(p.other, &byte, 1, MSG_PEEK) == 1 && byte == 'm' && pipe.is_open());
            CHECK(take(p.other, got, 3, &flags) == 3 && !(flags & MSG_CTRUNC));
            for (int fd : got)
                close(fd);
            break;
        }
        CHECK(pipe.ends());
        close(pipe.in);
        close(p.one);
        if (way != 2)
            close(p.other);
    }
}

/* Sockets that only messages in each other refer to. */
static void rings()
{
    for (int length = 1; length <= 4; length++) {
        const open_pipe pipe;
        int first[4], second[4];
        for (int i = 0; i < length; i++) {
            const pair p(i % 2 ? SOCK_DGRAM : SOCK_STREAM);
            first[i] = p.one;
            second[i] = p.other;
        }
        for (int i = 0; i < length; i++) {
            // The message waiting in each socket holds the next socket, and the last holds the
            // first: for length 3 that is 0 to 1 to 2 to 0. With length 1 a socket lies in its own
            // queue.
            const int passed[] = {second[(i + 1) % length], pipe.out};
            CHECK(pass(first[i], passed, 2) == 1);
        }
        for (int i = 0; i < length; i++) {
            close(first[i]);
            close(second[i]);
        }
        // From here no process can reach the ring, yet its sockets still refer to each other. The
        // pipe ends only if the kernel finds such a ring and discards its messages.
        close(pipe.out);
        CHECK(pipe.ends());
        close(pipe.in);
    }
}

/* A socket in a socket in a socket, all closed but for the first, while rings are collected. */
static void nested()
{
    constexpr int DEPTH = 12;
    pair p;
    const int entrance = p.other;
    open_pipe pipe;
    for (int level = 1; level < DEPTH; level++) {
        const pair next;
        CHECK(pass(p.one, &next.other, 1) == 1);
        close(p.one);
        // In the first round this is the entrance, the one descriptor through which the whole
        // chain can still be reached.
        if (level > 1)
            close(p.other);
        p = next;
    }
    CHECK(pass(p.one, &pipe.out, 1) == 1);
    p.close_both();
    close(pipe.out);
    // The rings give the kernel garbage to collect, while the chain, reachable through the
    // entrance, must survive.
    for (int round = 0; round < 3; round++)
        rings();

    int at = entrance;
    // Eleven steps bring out the next socket each, and the twelfth the pipe's writing end, which
    // is then in "at".
    for (int level = 0; level < DEPTH; level++) {
        int next;
        CHECK(pipe.is_open());
        CHECK(take(at, &next, 1) == 1);
        close(at);
        at = next;
    }
    CHECK(write(at, "!", 1) == 1);
    close(at);
    char byte;
    CHECK(read(pipe.in, &byte, 1) == 1 && byte == '!' && pipe.ends());
    close(pipe.in);
}

/* A socket that is in a message half of the time, with another message in it. */
static void on_the_move()
{
    constexpr int ROUNDS = 300;
    const pair way, cargo;
    const open_pipe pipe;
    CHECK(pass(cargo.one, &pipe.out, 1) == 1);
    const pid_t partner = in_child([&] {
        // The children inherit copies of these. Kept open, they would hold the cargo in place
        // while it should exist only in a message, and would keep the pipe from ending.
        cargo.close_both();
        close(pipe.out);
        for (int round = 0, fd; round < ROUNDS; round++) {
            CHECK(take(way.other, &fd, 1) == 1);
            CHECK(pass(way.other, &fd, 1) == 1);
            close(fd);
        }
    });
    const pid_t nuisance = in_child([&] {
        cargo.close_both();
        close(pipe.out);
        for (;;) {
            // A socket holding itself, abandoned about every millisecond, so that collection can
            // coincide with a moment when the cargo is in flight.
            const pair ring;
            pass(ring.one, &ring.other, 1);
            ring.close_both();
            poll(nullptr, 0, 1);
        }
    });
    close(pipe.out);
    close(cargo.one);
    // The cargo may come back under another number each round, so fd is replaced by whatever
    // take() delivers.
    for (int round = 0, fd = cargo.other; round < ROUNDS; round++) {
        CHECK(pass(way.one, &fd, 1) == 1);
        close(fd);
        CHECK(take(way.one, &fd, 1) == 1);
        if (round == ROUNDS - 1) {
            int out;
            // After 300 round trips the message inside the cargo must still be there, with a pipe
            // end that works.
            CHECK(take(fd, &out, 1) == 1 && write(out, "!", 1) == 1);
            close(out);
            close(fd);
        }
    }
    expect_success(partner);
    end_child(nuisance);
    char byte;
    CHECK(read(pipe.in, &byte, 1) == 1 && byte == '!' && pipe.ends());
    close(pipe.in);
    way.close_both();
}

static void refused()
{
    const pair p, gone;
    const open_pipe pipe;
    // One good descriptor and one that is not open: the message is refused as a whole. That the
    // pipe ends below shows that no reference to the good one was kept.
    const int wrong[] = {pipe.out, 99};
    CHECK(pass(p.one, wrong, 2) == -1 && errno == EBADF);
    close(gone.other);
    // pass() sends without flags, so the missing peer would otherwise raise a fatal signal.
    signal(SIGPIPE, SIG_IGN);
    CHECK(pass(gone.one, &pipe.out, 1) == -1 && errno == EPIPE);
    close(pipe.out);
    CHECK(pipe.ends());
    close(pipe.in);
    close(gone.one);
    p.close_both();
}

int main()
{
    for (int type : {SOCK_STREAM, SOCK_DGRAM, SOCK_SEQPACKET}) {
        several(type);
        lost(type);
    }
    rings();
    nested();
    on_the_move();
    refused();
    print("done");
    return failed_checks != 0;
}
