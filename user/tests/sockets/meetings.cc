/*
 * Connections, and what else happens to a process, its descriptors and its interfaces meanwhile.
 * The program also runs itself: with a first argument, it serves the listening socket that it was
 * left.
 */
#include "children.h"
#include "connection.h"
#include "measure.h"
#include "rights.h"
#include "threads.h"
#include <errno.h>
#include <fcntl.h>
#include <initializer_list>
#include <stdio.h>
#include <stdlib.h>
#include <sys/mman.h>

// Puts sockets through awkward moments: exec and close while threads sleep in calls on them, a
// connection that travels in a message, lingering closes, SIGKILL, and an interface that is
// destroyed. The tests share the descriptors in listener, quiet, full and unanswered; these must
// be set before fall_asleep() starts the threads that read them, and results brings back what the
// calls returned. Run with one argument, the program instead takes it as the number of an
// inherited listening socket, answers one client with a byte and exits. The interface test comes
// last, followed by a long wait for what remains of its connection.
static constexpr char self[] = "/bin/meetings";

static constexpr int SLEEPERS = 4;
static thread sleepers[SLEEPERS];
static int results[SLEEPERS];
static int listener, quiet, full, unanswered;
static char data[65536];

/* Each in another call, and none of them will be answered. */
static void sleep_in_call(int which)
{
    int result = 0;

    switch (which) {
    case 0:
        result = thread_call(SYS_accept, listener, nullptr, nullptr);
        break;
    case 1:
        result = thread_call(SYS_recvfrom, quiet, data, 1, 0, nullptr, nullptr);
        break;
    case 2:
        // Writes until the buffers are full and the call sleeps. The first result that is not
        // positive ends the loop and is the one recorded.
        while ((result = thread_call(SYS_write, full, data, sizeof(data))) > 0) {
        }
        break;
    default:
        result = thread_call(SYS_recvfrom, unanswered, data, 1, 0, nullptr, nullptr);
    }
    store(results[which], result);
}

static void fall_asleep()
{
    for (int i = 0; i < SLEEPERS; i++)
        CHECK(start_thread(&sleepers[i], sleep_in_call, i) == 0);
    // Nothing reports that a thread is really inside its call, so they are all given time to get
    // there.
    sleep_milliseconds(200);
}

/* The threads end, wherever they sleep, and the listening socket is the new program's. */
static void exec_from_among_sleepers()
{
    sockaddr_in where;
    const connection idle, crammed;
    char text[10], byte = 0;

    listener = make_listener(&where);
    quiet = idle.near;
    full = crammed.near;
    unanswered = socket(AF_INET, SOCK_DGRAM, 0);
    // Only the child starts sleepers and calls execve(). The parent keeps its copies of the
    // descriptors and plays the client.
    const pid_t child = started(fork());
    if (child == 0) {
        fall_asleep();
        // The new program learns of the socket only by its number, so the descriptor has to stay
        // open across execve().
        snprintf(text, sizeof(text), "%d", listener);
        const char *const arguments[] = {self, text, nullptr}, *const none[] = {nullptr};
        execve(self, arguments, none);
        _exit(1);
    }
    // The second also outlasts the 200 ms of fall_asleep(), so the connection below should meet
    // the new program. A sleeper that survived in accept() could take it, and the byte would not
    // come.
    sleep_milliseconds(1000); /* the sleepers are to get nothing */
    const int fd = connect_to(where);
    CHECK(read(fd, &byte, 1) == 1 && byte == 'x');
    close(fd);
    expect_success(child);
    close(unanswered);
    close(listener);
}

static int serve(int fd)
{
    const int client = accept(fd, nullptr, nullptr);
    return client >= 0 && write(client, "x", 1) == 1 ? 0 : 1;
}

/* Another thread closes what they sleep in. */
static void close_under_sleepers()
{
    sockaddr_in where;
    connection idle, crammed;

    listener = make_listener(&where);
    quiet = idle.near;
    full = crammed.near;
    unanswered = socket(AF_INET, SOCK_DGRAM, 0);
    fall_asleep();
    for (const int fd : {listener, quiet, full, unanswered})
        CHECK(close(fd) == 0);
    for (int i = 0; i < SLEEPERS; i++) {
        CHECK(join_thread(&sleepers[i]) == 0);
        // Errors come back as negative numbers here, not through errno. Joining first makes sure
        // that the result has been stored.
        CHECK(results[i] == -EBADF);
    }
    // The loop above has closed both already; -1 leaves no stale number behind that could by now
    // mean another file.
    idle.near = crammed.near = -1;
}

/* A connection is in a message while both its ends say their last. */
static void ended_in_flight()
{
    int pair[2], arrived = -1;
    char text[10] = {};
    connection c;

    CHECK(socketpair(AF_LOCAL, SOCK_STREAM, 0, pair) == 0);
    // Data and end are sent before the other end goes into the message, so they have to be kept
    // for whoever takes it out.
    CHECK(write(c.far, "last", 4) == 4 && shutdown(c.far, SHUT_WR) == 0);
    // After this close() the message alone holds that end of the connection.
    CHECK(pass(pair[0], &c.near, 1) == 1 && close(c.near) == 0);
    c.near = -1;
    sleep_milliseconds(100);
    CHECK(take(pair[1], &arrived, 1) == 1);
    CHECK(read(arrived, text, sizeof(text)) == 4 && strcmp(text, "last") == 0);
    CHECK(read(arrived, text, sizeof(text)) == 0);
    // The connection still works in the other direction after its journey: the far end gets three
    // bytes and then the end.
    CHECK(write(arrived, "too", 3) == 3 && shutdown(arrived, SHUT_RDWR) == 0);
    CHECK(read(c.far, text, sizeof(text)) == 3 && read(c.far, text, sizeof(text)) == 0);
    for (const int fd : {arrived, pair[0], pair[1]})
        close(fd);
}

/* The interface goes with the address that both ends have, and with data on its way. */
static void interface_goes()
{
    const int network = socket(AF_INET, SOCK_DGRAM, 0);
    ifreq request = {.ifr_name = "lo5"};
    in_alias_request alias = {
        .ifra_name = "lo5", .ifra_addr = at(0, 0x0a050001), .ifra_mask = at(0, 0xffffff00)};
    const linger patience = {1, 2};

    alias.ifra_addr.sin_len = alias.ifra_mask.sin_len = sizeof(sockaddr_in);
    CHECK(ioctl(network, IFIOC_CLONE_CREATE, &request) == 0);
    CHECK(ioctl(network, IFIOC_ADDALIAS, &alias) == 0);
    sockaddr_in where = alias.ifra_addr;
    socklen_t length = sizeof(where);
    listener = socket(AF_INET, SOCK_STREAM, 0);
    CHECK(bind(listener, general(where), length) == 0 && listen(listener, 1) == 0);
    // Replaces the address with the one the listener really has, including the port that
    // connect_to() needs.
    CHECK(getsockname(listener, reinterpret_cast<sockaddr *>(&where), &length) == 0);
    const int near = connect_to(where), far = accept(listener, nullptr, nullptr);
    const pid_t writer = in_child([=] {
        while (send(near, data, sizeof(data), MSG_NOSIGNAL) > 0) {
        }
    });
    // One byte read proves that data is flowing before the interface is destroyed.
    const pid_t reader = in_child([=] { read(far, data, 1); });
    expect_success(reader);
    CHECK(ioctl(network, IFIOC_CLONE_DESTROY, &request) == 0);
    setsockopt(near, SOL_SOCKET, SO_LINGER, &patience, sizeof(patience));
    // The writer may be asleep in send() with full buffers, so it is killed, and its status is not
    // looked at.
    kill(writer, SIGKILL);
    waitpid(writer, nullptr, 0);
    for (const int fd : {near, far, listener, network})
        close(fd);
}

/* Who waits until all has arrived hears when it has not. */
static void cut_short()
{
    const linger patience = {1, 20};

    // In the first round the peer reads everything and close() reports no error. In the second it
    // closes with data unread, which resets the connection, and the waiting close() reports
    // ECONNRESET.
    for (const bool reads : {true, false}) {
        sockaddr_in where;
        listener = make_listener(&where);
        const int near = connect_to(where), far = accept(listener, nullptr, nullptr);
        const pid_t writer = in_child([=] {
            // The child drops its copy of the far end, and the parent below its copy of the near
            // one. Otherwise neither close() would be the last, and neither would act on the
            // connection.
            close(far);
            CHECK(setsockopt(near, SOL_SOCKET, SO_LINGER, &patience, sizeof(patience)) == 0);
            // Non-blocking, the loop stops when the buffers are full instead of sleeping. Blocking
            // mode is back before the close() that is to wait.
            fcntl(near, F_SETFL, O_NONBLOCK);
            while (write(near, data, sizeof(data)) > 0) {
            }
            fcntl(near, F_SETFL, 0);
            sleep_a_moment(50);
            // Cleared so that the check after close() does not see the EAGAIN that ended the loop.
            errno = 0;
            close(near);
            CHECK(errno == (reads ? 0 : ECONNRESET));
        });
        close(near);
        // Longer than the writer's pause of 50, so that it is likely to be waiting in close()
        // already.
        sleep_a_moment(100);
        while (reads && read(far, data, sizeof(data)) > 0) {
        }
        close(far);
        expect_success(writer);
        close(listener);
    }
}

/* However patient a process is with a peer that reads nothing, SIGKILL ends it, even in exit. */
static void killed_with_patience()
{
    const linger patience = {1, 30000};

    // STAYS is killed in pause() with the socket still open, LEAVES returns and is killed while
    // its exit waits for the peer, and DUMPS is killed around the writing of its core.
    enum { STAYS, LEAVES, DUMPS };
    for (const int what : {STAYS, LEAVES, DUMPS}) {
        int ready[2];
        char byte;
        sockaddr_in where;
        listener = make_listener(&where);
        const int near = connect_to(where), far = accept(listener, nullptr, nullptr);
        CHECK(pipe(ready) == 0);
        const pid_t patient = in_child([=] {
            CHECK(setsockopt(near, SOL_SOCKET, SO_LINGER, &patience, sizeof(patience)) == 0);
            fcntl(near, F_SETFL, O_NONBLOCK);
            while (write(near, data, sizeof(data)) > 0) {
            }
            fcntl(near, F_SETFL, 0);
            if (what == DUMPS) {
                constexpr int size = 30 << 20;
                // Touching all 30 MiB (31457280 bytes) gives the core dump enough to write that
                // the kill can come in the middle.
                memset(mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANON, -1, 0),
                       1, size);
            }
            CHECK(write(ready[1], "", 1) == 1);
            if (what == DUMPS)
                kill(getpid(), SIGABRT);
            if (what == STAYS)
                pause();
        });
        close(near);
        CHECK(read(ready[0], &byte, 1) == 1);
        // A short pause catches the dump under way; the long one lets the others settle into their
        // wait.
        sleep_a_moment(what == DUMPS ? 20 : 500);
        const int start = milliseconds();
        end_child(patient);
        CHECK(milliseconds() - start < 3000);
        CHECK(what != DUMPS || unlink("meetings.core") == 0);
        for (const int fd : {far, listener, ready[0], ready[1]})
            close(fd);
    }
}

int main(int count, char **words)
{
    if (count == 2)
        return serve(strtoul(words[1], nullptr, 10));
    have_loopback();
    exec_from_among_sleepers();
    close_under_sleepers();
    ended_in_flight();
    cut_short();
    killed_with_patience();
    interface_goes();
    wait_minutes(10); /* the ends of that connection try for so long */
    return failed_checks != 0;
}
