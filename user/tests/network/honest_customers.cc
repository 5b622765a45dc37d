/*
 * A server with little memory whose customers are near and far, quick and slow, or pause for
 * minutes. Beside them are some who read nothing, and a user who fills his own sockets. Whoever
 * reads gets every byte.
 */
#include "measure.h"
#include "server.h"
#include "wire.h"
#include <stdio.h>
#include <sys/socket.h>

// Each group of customers is a child that has the far machine run its readers and checks that all
// were served. The first groups share the server with a user who fills his own sockets and with
// one whose stream to himself must stay quick. When they are done and the greedy one is ended, a
// second set comes, with thousands who read nothing. The server is started before the first group
// and ended after the last.
static constexpr int QUICKLY = 10000000, PAUSE = 480;

struct group {
    const char *name;
    int count, per_second, distance, bytes, speed, pause; /* see `tests/network/readers.h` */
};

// Returns while the group is still being served. The child waits for the command, whose result is
// the number of customers served, so the caller has to collect the child later.
static pid_t come(const group &who)
{
    const pid_t pid = in_child([=] {
        char text[100];
        snprintf(text, sizeof(text), "readers %d %d %d %d %d %d %d", PORT, who.count,
                 who.per_second, who.distance, who.bytes, who.speed, who.pause);
        const int start = milliseconds(), served = command(text);
        print(who.name, ": ", served, " of ", who.count, " in ", (milliseconds() - start) / 1000,
              " s");
        CHECK(served == who.count);
    });
    sleep_a_moment(100); /* until the next ones can be heard */
    return pid;
}

/* All that fits into connections with himself that nobody reads, and into pairs of sockets. */
static void fill_own_sockets(int count)
{
    static constexpr char data[20000] = {};
    const int size = 200000;
    sockaddr_in where;
    const int listener = make_listener(&where);

    // A round takes four descriptors: 240 rounds need 960, which the limit of 1000 set by
    // be_greedy() allows. They are not closed, so what they hold stays until the process ends.
    for (int i = 0; i < count; i++) {
        int ends[2];
        const int near = connect_to(where), far = accept(listener, nullptr, nullptr);
        if (near < 0 || far < 0 || socketpair(AF_UNIX, SOCK_DGRAM, 0, ends) != 0)
            break;
        for (const int fd : {near, far, ends[0]}) {
            setsockopt(fd, SOL_SOCKET, SO_SNDBUF, &size, sizeof(size));
            // Nobody reads here, so a blocking write would wait forever once the buffers are full.
            // This way it fails and ends the loop.
            fcntl(fd, F_SETFL, O_NONBLOCK);
            while (write(fd, data, fd == ends[0] ? 2000 : sizeof(data)) > 0)
                continue;
        }
    }
}

static void be_greedy(uid_t uid)
{
    const rlimit files = {1000, 1000};
    // The limit comes first, since raising it may need the rights that setuid() gives up.
    CHECK(setrlimit(RLIMIT_NOFILE, &files) == 0 && setuid(uid) == 0);
    fill_own_sockets(240);
    for (;;)
        pause();
}

/* Another user with some connections: what he writes to himself, with a pause of the reader. */
static pid_t talk_to_oneself(uid_t uid, int pause_of_reader)
{
    return in_child([=] {
        static char text[20000];
        constexpr int ALL = 400000;
        CHECK(setuid(uid) == 0);
        const connection own, others[10];
        // The writer is a process of its own because the buffers may fill while the reader pauses.
        // It then waits in write() and goes on when reading resumes.
        const pid_t writer = in_child([&] {
            for (int sent = 0; sent < ALL; sent += int(sizeof(text)))
                CHECK(write(own.near, text, sizeof(text)) == sizeof(text));
        });
        int got = 0;
        // The first 200000 bytes are read before the pause and the rest after it. The clock starts
        // anew for each half, so the pause does not count, and both have to come within 500 ms.
        for (const int half : {ALL / 2, ALL}) {
            const int start = milliseconds();
            for (int more; got < half && (more = read(own.far, text, sizeof(text))) > 0;)
                got += more;
            const int took = milliseconds() - start;
            print("half of a stream to oneself: ", took, " ms");
            CHECK(got >= half && took < 500);
            if (half != ALL)
                sleep_a_moment(pause_of_reader * 1000);
        }
        expect_success(writer);
    });
}

int main()
{
    static constexpr group everybody[] = {
        {"silent", 200, 100, 20, ORDINARY_ANSWER, 0, 0},
        {"far", 1000, 100, 600, ORDINARY_ANSWER, QUICKLY, 0},
        {"slow", 16, 16, 100, 600000, 30000, 0},
        {"pausing", 30, 10, 100, 200000, QUICKLY, PAUSE},
        {"pausing before the end", 30, 10, 100, 3 * ORDINARY_ANSWER, QUICKLY, PAUSE},
        {"with little to ask", 10000, 500, 20, 100, QUICKLY, 0},
        {"near", 300, 3000, 0, ORDINARY_ANSWER, QUICKLY, 0},
    };
    static constexpr group strangers[] = {
        {"silent ones who go on", 6000, 200, 20, ORDINARY_ANSWER, 0, 0},
        {"far beside them", 300, 10, 300, ORDINARY_ANSWER, QUICKLY, 0},
        {"slow beside them", 16, 16, 100, 600000, 30000, 0},
    };
    const both_wires wires;

    have_loopback();
    const pid_t server = start_server(1002);
    // One place more than there are groups: after the loop `next` points to it, and the stream to
    // oneself goes there.
    pid_t all[sizeof(everybody) / sizeof(everybody[0]) + 1], *next = all;
    for (const group &one : everybody)
        *next++ = come(one);
    sleep_a_moment(20000);
    const pid_t greedy = in_child([] { be_greedy(1000); });
    sleep_a_moment(2000);
    *next = talk_to_oneself(1001, PAUSE);
    for (const pid_t one : all)
        expect_success(one);
    // This one pauses forever and has to be ended. Until here it keeps its sockets full, so the
    // first groups are served beside it.
    end_child(greedy);

    next = all;
    for (const group &one : strangers)
        *next++ = come(one);
    // Collects from the back to the front and stops at the start of the array, since just three of
    // its places were used again.
    while (next > all)
        expect_success(*--next);
    command("leave");
    end_child(server);
    wait_minutes(2);
    return failed_checks != 0;
}
