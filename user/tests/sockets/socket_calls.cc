/* What only this system's sockets do, and what their calls refuse. */
#include "children.h"
#include "rights.h"
#include "settings.h"
#include "threads.h"
#include <errno.h>
#include <fcntl.h>
#include <initializer_list>
#include <poll.h>
#include <signal.h>
#include <string.h>
#include <sys/event.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

// Puts AF_UNIX sockets through calls with exactly known results: the errno a bad call leaves,
// where a message ends, and what kqueue, ioctl and signals tell about waiting bytes. Most tests
// make a pair, whose destructor closes both ends on leaving the scope, and report through CHECK;
// main runs them in turn and returns nonzero if failed_checks was raised. As the destructor closes
// the numbers it holds, a test that needs a descriptor closed early closes a dup of it. Tests that
// bind a name unlink it again, since a second bind to it would fail.
struct pair {
    int one, other;

    explicit pair(int type)
    {
        int fds[2];
        CHECK(socketpair(AF_UNIX, type, 0, fds) == 0);
        one = fds[0];
        other = fds[1];
    }
    ~pair()
    {
        close(one);
        close(other);
    }
};

// The call to be judged is written as the argument, so it has just run when errno is read here. A
// call that succeeds is not taken for a refusal, even if errno still holds the expected number
// from an earlier one.
static bool fails(int result, int error)
{
    return result == -1 && errno == error;
}

static void refusals()
{
    // Larger than the 8193 bytes that are claimed below, so a refusal is about the length and not
    // about memory behind the array. Being static, both arrays start as zeros, and a piece that
    // nobody filled in is an empty one at a null address.
    static char bytes[9000];
    static iovec pieces[1025];
    const pair sockets(SOCK_DGRAM);
    const int file = open("/bin/socket_calls", O_RDONLY);
    sockaddr_un name = {};
    msghdr message = {};
    int value = 0;
    socklen_t size = 2049;
    auto *address = reinterpret_cast<sockaddr *>(&name);

    CHECK(fails(socket(99, SOCK_STREAM, 0), EAFNOSUPPORT));
    CHECK(fails(socket(AF_UNIX, SOCK_STREAM, 5), EPROTONOSUPPORT));
    CHECK(fails(socket(AF_UNIX, 0, 0), EPROTONOSUPPORT));
    CHECK(fails(socket(AF_UNIX, 7, 0), EPROTOTYPE));
    // One descriptor is open but no socket, the other is not open at all, and the two must be told
    // apart.
    CHECK(fails(listen(file, 1), ENOTSOCK) && fails(listen(77, 1), EBADF));
    // The name is all zeros. Lengths of 2 and 256 are refused as such, while the 20 given to
    // connect() below passes and the call fails on the family, which is 0 instead of AF_UNIX.
    CHECK(fails(bind(sockets.one, address, 2), EINVAL));
    CHECK(fails(bind(sockets.one, address, 256), EINVAL));
    const int plain = socket(AF_UNIX, SOCK_DGRAM, 0);
    CHECK(fails(connect(plain, address, 20), EAFNOSUPPORT));
    // The failed connect() has left this socket without a peer, so a send without an address has
    // nowhere to go.
    CHECK(fails(send(plain, bytes, 1, 0), EDESTADDRREQ));
    close(plain);
    CHECK(fails(accept(sockets.one, nullptr, nullptr), EOPNOTSUPP));
    CHECK(fails(shutdown(sockets.one, 3), EINVAL));
    // Descriptor 77 is not open, yet the answer is EINVAL and not EBADF: the length is judged
    // before the descriptor is looked up.
    CHECK(fails(setsockopt(77, SOL_SOCKET, SO_DEBUG, bytes, 2049), EINVAL));
    CHECK(fails(setsockopt(sockets.one, SOL_SOCKET, SO_DEBUG, nullptr, 4), EINVAL));
    // Here size still holds 2049, and that is what is refused. The next call sets it to 4 in its
    // own argument, so that only the level and the option are left to complain about.
    CHECK(fails(getsockopt(sockets.one, SOL_SOCKET, SO_TYPE, &value, &size), EINVAL));
    CHECK(fails(getsockopt(sockets.one, 6, 1, &value, &(size = 4)), ENOPROTOOPT));
    CHECK(fails(send(sockets.one, bytes, 8193, 0), EMSGSIZE));
    // Nine bytes are few enough for any message, so what fails is the copying from an address the
    // program cannot read.
    CHECK(fails(send(sockets.one, reinterpret_cast<void *>(0x80000000), 9, 0), EFAULT));

    message.msg_iov = pieces;
    message.msg_iovlen = 1025;
    CHECK(fails(sendmsg(sockets.one, &message, 0), EMSGSIZE));
    message.msg_iovlen = -1;
    CHECK(fails(recvmsg(sockets.one, &message, 0), EMSGSIZE));
    // The first eight pieces are empty and have null addresses, which must not matter. All 5 bytes
    // come from the ninth, and on the way back they go into it again.
    message.msg_iovlen = 9;
    pieces[8] = {bytes, 5};
    CHECK(sendmsg(sockets.one, &message, 0) == 5);
    CHECK(recvmsg(sockets.other, &message, 0) == 5);
    // Together with the 5 bytes of the ninth piece the lengths make 4294967299, which is 3 if one
    // adds in 32 bits. The sum must be refused rather than taken for a short message.
    pieces[0].iov_len = pieces[1].iov_len = 0x7fffffff;
    CHECK(fails(sendmsg(sockets.one, &message, 0), EINVAL));
    // Without data only the control part can be at fault. It is read from zeros, so a header found
    // there claims a length of 0.
    message.msg_iovlen = 0;
    message.msg_control = bytes;
    for (const int length : {12, 8193}) {
        message.msg_controllen = length;
        CHECK(fails(sendmsg(sockets.one, &message, 0), EINVAL));
    }
    // None of the refused calls may have queued anything. An empty message left behind would make
    // this return 0 instead of failing.
    CHECK(recv(sockets.other, bytes, 1, MSG_DONTWAIT) == -1 && errno == EAGAIN);
    close(file);
}

/* The descriptors of a second one would be lost. Whatever else is there is ignored. */
static void two_control_messages()
{
    // The second header starts after the padded size of the first, while cmsg_len in each header
    // is CMSG_LEN, without the padding at the end.
    constexpr unsigned SECOND = CMSG_SPACE(sizeof(int));
    const pair sockets(SOCK_DGRAM);
    alignas(cmsghdr) char control[2 * SECOND] = {};
    cmsghdr rights = {CMSG_LEN(sizeof(int)), SOL_SOCKET, SCM_RIGHTS};
    msghdr message = {};

    message.msg_control = control;
    message.msg_controllen = sizeof(control);
    memcpy(control, &rights, sizeof(rights));
    // The number behind the header stays 0, so descriptor 0 is what gets passed. The second half
    // of the buffer is still zeros and is accepted; the same length is refused once a second
    // SCM_RIGHTS header stands there.
    CHECK(sendmsg(sockets.one, &message, 0) == 0);
    memcpy(control + SECOND, &rights, sizeof(rights));
    CHECK(fails(sendmsg(sockets.one, &message, 0), EINVAL));
}

/* The mark is the end of the message, however many pieces that takes. */
static void marked_ends()
{
    static char bytes[6000];
    const int size = 10000;
    for (const int type : {SOCK_SEQPACKET, SOCK_DGRAM, SOCK_STREAM}) {
        const pair sockets(type);
        // Both are made anew for each type, because recvmsg() writes its flags into the message.
        iovec piece = {bytes, sizeof(bytes)};
        msghdr message = {.msg_iov = &piece, .msg_iovlen = 1};
        CHECK(setsockopt(sockets.one, SOL_SOCKET, SO_SNDBUF, &size, sizeof(size)) == 0);
        CHECK(send(sockets.one, bytes, 5000, MSG_EOR) == 5000);
        // There is room for 6000 bytes, so the call has to stop at the mark after 5000. The flags
        // are compared as a whole: MSG_TRUNC beside MSG_EOR would fail, too.
        CHECK(recvmsg(sockets.other, &message, 0) == 5000 && message.msg_flags == MSG_EOR);
    }
}

/* What poll() does not call readable yet, a socket that never waits does not give out either. */
static void low_water_marks()
{
    constexpr int MARK = 10;
    const pair sockets(SOCK_STREAM);
    pollfd reader = {sockets.other, POLLIN, 0};
    char bytes[20] = {};

    CHECK(setsockopt(sockets.other, SOL_SOCKET, SO_RCVLOWAT, &MARK, sizeof(MARK)) == 0);
    // Without this the first recv() below would sleep for a tenth byte that nobody sends.
    CHECK(fcntl(sockets.other, F_SETFL, O_NONBLOCK) == 0);
    // Nine bytes are one less than the mark, so poll() finds nothing and recv() says EAGAIN,
    // though there is data.
    CHECK(write(sockets.one, bytes, MARK - 1) == MARK - 1 && poll(&reader, 1, 0) == 0);
    CHECK(fails(recv(sockets.other, bytes, sizeof(bytes), 0), EAGAIN));
    // Who asks for less than the mark need not wait for it: one byte is given out of nine. The 8
    // that remain and 2 more make exactly 10, and the socket becomes readable.
    CHECK(recv(sockets.other, bytes, 1, 0) == 1);
    CHECK(write(sockets.one, bytes, 2) == 2 && poll(&reader, 1, 0) == 1);
    CHECK(recv(sockets.other, bytes, sizeof(bytes), 0) == MARK);
}

/* A program may never have set the length, and gets its customer all the same. */
static void accepted_with_any_length()
{
    const sockaddr_un where = {.sun_family = AF_UNIX, .sun_path = "any_length"};
    const auto *name = reinterpret_cast<const sockaddr *>(&where);
    const int listener = socket(AF_UNIX, SOCK_STREAM, 0),
              customer = socket(AF_UNIX, SOCK_STREAM, 0);
    sockaddr_un peer;
    // More than any address has, and negative if taken as a signed number. accept() must neither
    // refuse it nor hand it back.
    socklen_t length = 0xdeadbeef;

    CHECK(bind(listener, name, sizeof(where)) == 0 && listen(listener, 1) == 0);
    // The connection is complete once it is queued, before anyone calls accept(). One process can
    // therefore play both sides.
    CHECK(connect(customer, name, sizeof(where)) == 0);
    const int fd = accept(listener, reinterpret_cast<sockaddr *>(&peer), &length);
    CHECK(fd >= 0 && length <= sizeof(peer));
    CHECK(unlink(where.sun_path) == 0);
    for (const int one : {fd, customer, listener})
        close(one);
}

/* Several messages in one call, of which some are good. */
static void many_messages()
{
    constexpr int COUNT = 4;
    const pair sockets(SOCK_DGRAM);
    char bytes[COUNT][100] = {};
    iovec pieces[COUNT];
    mmsghdr messages[COUNT] = {};

    for (int i = 0; i < COUNT; i++) {
        // The lengths are 10, 11, 9000 and 13. The third claims more than its 100 bytes of memory
        // and has to be refused for its size.
        pieces[i] = {bytes[i], unsigned(i == 2 ? 9000 : 10 + i)};
        messages[i].msg_hdr.msg_iov = &pieces[i];
        messages[i].msg_hdr.msg_iovlen = 1;
    }
    // Sending stops at the bad message and the good ones before it are counted. Only when the very
    // first is bad, as in the call from messages + 2, does the caller see the error.
    CHECK(sendmmsg(sockets.one, messages, COUNT, 0) == 2);
    CHECK(messages[0].msg_len == 10 && messages[1].msg_len == 11);
    CHECK(fails(sendmmsg(sockets.one, messages + 2, 2, 0), EMSGSIZE));
    CHECK(sendmmsg(sockets.one, messages + 3, 1, 0) == 1);
    CHECK(sendmmsg(sockets.one, messages, 0, 0) == 0);

    // The 9000 must go before anything is received, or a message could be written beyond its row.
    for (iovec &piece : pieces)
        piece.iov_len = 100;
    // MSG_WAITFIRST sleeps for the first message only, so the call returns with the three that are
    // there instead of waiting for a fourth.
    CHECK(recvmmsg(sockets.other, messages, COUNT, MSG_WAITFIRST, nullptr) == 3);
    CHECK(messages[0].msg_len == 10 && messages[1].msg_len == 11 && messages[2].msg_len == 13);
    // One nanosecond more than the field may hold; 999999999 is the largest valid value.
    timespec limit = {0, 1000000000};
    CHECK(fails(recvmmsg(sockets.other, messages, 1, 0, &limit), EINVAL));
    CHECK(fails(recvmmsg(sockets.other, messages, COUNT, MSG_DONTWAIT, nullptr), EAGAIN));
}

/* A file that asks for it is never the reason for a signal, and an accepted one takes after it. */
static void flags_of_files()
{
    const int listening = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    const int client = socket(AF_UNIX, SOCK_STREAM, 0);
    sockaddr_un name = {0, AF_UNIX, "calls"};
    auto *address = reinterpret_cast<sockaddr *>(&name);
    sigset_t none = {};

    CHECK(bind(listening, address, sizeof(name)) == 0 && listen(listening, 2) == 0);
    CHECK(fcntl(listening, F_GETFD) == FD_CLOEXEC && (fcntl(listening, F_GETFL) & O_NONBLOCK));
    CHECK(fails(accept(listening, nullptr, nullptr), EAGAIN));
    for (const bool plain : {true, false}) {
        const int caller = plain ? client : socket(AF_UNIX, SOCK_STREAM, 0);
        CHECK(connect(caller, address, sizeof(name)) == 0);
        // accept() passes on O_NONBLOCK from the listening socket but not its close-on-exec flag.
        // paccept() goes by its own argument: that does not name SOCK_NONBLOCK, so the new
        // descriptor waits.
        const int fd =
            plain ? accept(listening, nullptr, nullptr)
                  : paccept(listening, nullptr, nullptr, &none, SOCK_CLOEXEC | SOCK_NOPIPESIGNAL);
        CHECK(((fcntl(fd, F_GETFL) & O_NONBLOCK) != 0) == plain);
        CHECK(fcntl(fd, F_GETFD) == (plain ? 0 : FD_CLOEXEC));
        // Closed before the write below, which needs a peer that is gone to fail with EPIPE.
        close(caller);
        if (!plain) {
            const int size = 9000, off = 0;
            CHECK(setsockopt(fd, SOL_SOCKET, SO_SNDBUF, &size, sizeof(size)) == 0);
            // This program does not ignore SIGPIPE, so a signal would show as its death. Setting
            // SO_SNDBUF just before must not have cleared the flag.
            CHECK(fails(write(fd, "x", 1), EPIPE)); /* and no signal */
            CHECK(setsockopt(fd, SOL_SOCKET, SO_NOPIPESIGNAL, &off, sizeof(off)) == 0);
            CHECK(fcntl(fd, F_GETNOSIGPIPE) == 0);
        }
        close(fd);
    }
    unlink("calls");
    close(listening);

    set("kern.sooptions", SO_NOPIPESIGNAL);
    // Made while the setting is on and checked after it is off again: the flag is taken when a
    // socket is created and stays with it. Tests that follow get the usual sockets back.
    const pair sockets(SOCK_STREAM);
    set("kern.sooptions", 0);
    CHECK(fcntl(sockets.one, F_GETNOSIGPIPE) == 1);
}

// The zero time limit makes kevent() return at once with what is pending. It writes over the array
// it is given, as many entries as it returns.
static int events_of(int queue, struct kevent *events, int count)
{
    const timespec now = {};
    return kevent(queue, nullptr, 0, events, count, &now);
}

/* Event queues know how much there is. */
static void events()
{
    const pair sockets(SOCK_STREAM);
    const int queue = kqueue();
    struct kevent events[3] = {
        {.ident = unsigned(sockets.other), .filter = EVFILT_READ, .flags = EV_ADD},
        {.ident = unsigned(sockets.one), .filter = EVFILT_WRITE, .flags = EV_ADD | EV_CLEAR},
        {.ident = unsigned(sockets.other),
         .filter = EVFILT_READ,
         .flags = EV_ADD,
         .fflags = NOTE_LOWAT,
         .data = 4},
    };

    // Only two are registered now; the third entry waits for its turn below. It survives the calls
    // in between because each returns a single event, which lands in the first entry.
    CHECK(kevent(queue, events, 2, nullptr, 0, nullptr) == 0);
    // EV_CLEAR reports the free space once, so the writing side stays out of the next results.
    CHECK(events_of(queue, events, 3) == 1 && events[0].filter == EVFILT_WRITE);
    CHECK(events[0].data == 8192);
    write(sockets.one, "abc", 3);
    CHECK(events_of(queue, events, 3) == 1 && events[0].filter == EVFILT_READ);
    CHECK(events[0].data == 3);
    // The same descriptor and filter replace the earlier registration. Three bytes are now too
    // few, and the fourth brings the event back.
    CHECK(kevent(queue, events + 2, 1, nullptr, 0, nullptr) == 0);
    CHECK(events_of(queue, events, 3) == 0);
    write(sockets.one, "d", 1);
    CHECK(events_of(queue, events, 3) == 1 && events[0].data == 4);
    shutdown(sockets.one, SHUT_WR);
    // Ending one direction is seen by the end that wrote and by the one that reads. Their order is
    // left open, so both are checked for the same flag.
    CHECK(events_of(queue, events, 3) == 2);
    for (int i = 0; i < 2; i++)
        CHECK((events[i].flags & EV_EOF) != 0);
    close(queue);
}

/* What counts is what one can read: of messages the next one, without its sender's address. */
static void counts()
{
    static char bytes[100];
    const pair messages(SOCK_DGRAM), stream(SOCK_STREAM);
    const int queue = kqueue();
    struct kevent event = {.ident = unsigned(messages.other), .filter = EVFILT_READ};
    int number = 0;

    event.flags = EV_ADD;
    CHECK(kevent(queue, &event, 1, nullptr, 0, nullptr) == 0);
    CHECK(write(messages.one, bytes, 10) == 10 && write(messages.one, bytes, 20) == 20);
    CHECK(ioctl(messages.other, FIONREAD, &number) == 0 && number == 10);
    CHECK(events_of(queue, &event, 1) == 1 && event.data == 10);

    /* Who waits for more is told when there is as much in all of them. */
    event.flags = EV_ADD;
    // The event was overwritten by the result above, so all but its descriptor and filter is set
    // again. The messages of 10 and 20 bytes make 30, short of 40 until another 10 arrive.
    event.fflags = NOTE_LOWAT;
    event.data = 40;
    CHECK(kevent(queue, &event, 1, nullptr, 0, nullptr) == 0 && events_of(queue, &event, 1) == 0);
    CHECK(write(messages.one, bytes, 10) == 10 && events_of(queue, &event, 1) == 1);

    CHECK(pass(stream.one, &messages.one, 1) == 1 && write(stream.one, bytes, 5) == 5);
    // The 5 bytes written here and one that came with pass(); the descriptor that travels along
    // adds nothing.
    CHECK(ioctl(stream.other, FIONREAD, &number) == 0 && number == 6);
    close(queue);
}

// Changed by the handler of SIGIO while commands() runs, hence volatile.
static volatile int signals;

/* Commands, and the signal that tells the owner of something to read. */
static void commands()
{
    const pair sockets(SOCK_STREAM);
    int number = 1;
    struct stat status;

    signal(SIGIO, [](int) { signals = signals + 1; });
    // The handler is in place before signals are switched on, and the owner is set before anything
    // is written.
    CHECK(ioctl(sockets.other, FIOASYNC, &number) == 0);
    CHECK(ioctl(sockets.other, FIOSETOWN, &(number = getpid())) == 0);
    CHECK(ioctl(sockets.other, SIOCGPGRP, &number) == 0 && number == getpid());
    write(sockets.one, "abc", 3);
    // The process signals itself, so the handler has run by the time write() is back.
    CHECK(signals == 1);
    CHECK(ioctl(sockets.other, FIONREAD, &number) == 0 && number == 3);
    CHECK(ioctl(sockets.one, FIONSPACE, &number) == 0 && number == 8192 - 3);
    CHECK(ioctl(sockets.one, SIOCATMARK, &number) == 0 && number == 0);
    CHECK(fails(ioctl(sockets.one, SIOCPEELOFF, &number), EOPNOTSUPP));
    CHECK(fstat(sockets.one, &status) == 0 && (status.st_mode & S_IFMT) == S_IFSOCK);
    CHECK(status.st_ino != 0);
    CHECK(fails(lseek(sockets.one, 0, SEEK_SET), ESPIPE));
}

/* Who waits for all of it is not disturbed by others who read; they have their turn after it. */
static void turns()
{
    const pair sockets(SOCK_STREAM);
    char bytes[10];

    write(sockets.one, "abc", 3);
    // Takes "abc" and sleeps for seven more. If the second reader got any of "defghij", this one
    // would not reach ten bytes ending in 'j'.
    const pid_t patient = in_child(
        [&] { CHECK(recv(sockets.other, bytes, 10, MSG_WAITALL) == 10 && bytes[9] == 'j'); });
    // The pause lets the first child get into recv() before the second one exists; the order of
    // the two rests on it.
    sleep_milliseconds(20);
    const pid_t second =
        in_child([&] { CHECK(recv(sockets.other, bytes, 10, 0) == 1 && bytes[0] == 'k'); });
    sleep_milliseconds(20);
    write(sockets.one, "defghij", 7);
    expect_success(patient);
    write(sockets.one, "k", 1);
    expect_success(second);
}

/* A message that could not be copied out whole is gone, and what follows it is not harmed. */
static void bad_buffers()
{
    for (const int type : {SOCK_DGRAM, SOCK_SEQPACKET}) {
        const pair sockets(type);
        static char bytes[2500];
        // The first 2400 bytes can be stored and the last 100 cannot, so the copying fails when
        // most of it is done.
        iovec pieces[] = {{bytes, 2400}, {reinterpret_cast<void *>(0x80000000), 100}};
        msghdr message = {};

        message.msg_iov = pieces;
        message.msg_iovlen = 2;
        CHECK(send(sockets.one, bytes, 2500, 0) == 2500 && send(sockets.one, "next", 4, 0) == 4);
        CHECK(fails(recvmsg(sockets.other, &message, 0), EFAULT));
        // The length tells the messages apart: a rest of the broken one would be 100 bytes, not
        // the 4 of "next".
        CHECK(recv(sockets.other, bytes, 100, 0) == 4 && bytes[0] == 'n');
    }
}

/* A thread that sleeps in a socket leaves when another one closes the descriptor. */
static int sleeping_in[2], results[4];

// Case 0 uses the listening socket in sleeping_in[1], the others the connected one in
// sleeping_in[0]. Errors come back from thread_call() as negative numbers, to be compared with
// expected. The buffer is large so that sending does not finish and the thread has to sleep.
static void sleep_in_socket(int how)
{
    static char bytes[100000];
    const int fd = sleeping_in[how == 0];
    results[how] = how == 0   ? thread_call(SYS_accept, fd, nullptr, nullptr)
                   : how == 1 ? thread_call(SYS_recvfrom, fd, bytes, 10, 0, nullptr, nullptr)
                   : how == 2
                       ? thread_call(SYS_recvfrom, fd, bytes, 10, MSG_WAITALL, nullptr, nullptr)
                       : thread_call(SYS_sendto, fd, bytes, sizeof(bytes), 0, nullptr, 0);
}

static void closed_meanwhile()
{
    static thread sleepers[4];
    sockaddr_un name = {0, AF_UNIX, "closed"};
    static constexpr int expected[] = {-EBADF, -EBADF, 3, 0};

    for (int how = 0; how < 4; how++) {
        const pair sockets(SOCK_STREAM);
        // The thread sleeps in a copy of the descriptor. Closing that leaves the connection itself
        // open through sockets.one, so what wakes the thread is the closing and not the end of the
        // stream.
        sleeping_in[0] = dup(sockets.one);
        sleeping_in[1] = socket(AF_UNIX, SOCK_STREAM, 0);
        bind(sleeping_in[1], reinterpret_cast<sockaddr *>(&name), sizeof(name));
        CHECK(listen(sleeping_in[1], 1) == 0);
        if (how == 2)
            write(sockets.other, "abc", 3);
        start_thread(&sleepers[how], sleep_in_socket, how);
        // Time for the thread to fall asleep; closed earlier, the descriptor would be bad before
        // its call began.
        sleep_milliseconds(20);
        CHECK(close(sleeping_in[0]) == 0 && close(sleeping_in[1]) == 0);
        join_thread(&sleepers[how]);
        // With nothing transferred the answer is -EBADF, but bytes already taken are reported: the
        // 3 of "abc" for the patient reader. The writer gets what fitted, at least 8192 and less
        // than all.
        if (how < 3)
            CHECK(results[how] == expected[how]);
        else
            CHECK(results[how] >= 8192 && results[how] < 100000);
        unlink("closed");
    }
}

int main()
{
    closed_meanwhile();
    turns();
    bad_buffers();
    refusals();
    two_control_messages();
    marked_ends();
    low_water_marks();
    accepted_with_any_length();
    many_messages();
    flags_of_files();
    events();
    counts();
    commands();
    return failed_checks != 0;
}
