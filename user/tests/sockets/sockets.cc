/*
 * Local sockets: random calls by processes that share them, and what one process sees of another
 * that waits for it.
 */
#include "children.h"
#include "random.h"
#include <errno.h>
#include <fcntl.h>
#include <initializer_list>
#include <poll.h>
#include <signal.h>
#include <string.h>
#include <sys/mman.h>
#include <sys/socket.h>
#include <sys/time.h>
#include <sys/un.h>
#include <time.h>
#include <unistd.h>

// Prints what calls on local sockets answer, in a form that does not depend on the system, so that
// outputs can be compared. Results go through answer(), which turns errno into a number of its
// own, and from there into a line; what depends on timing is summed up first or goes to CHECK. The
// random part works on pairs at fixed descriptors, which forked children inherit along with a
// shared count of unread bytes. The later tests each make their own sockets and go through names,
// connections, many processes, waits and endings. Many of them list calls inside braces, which C++
// evaluates from left to right, and need that order.
static void show(const char *what, std::initializer_list<long long> results)
{
    output_line line;

    line.add(what);
    for (long long result : results) {
        line.add(" ");
        line.add(result);
    }
    line.add("\n");
}

/* What a call has answered. Systems call some errors by different numbers. */
static int answer(int result)
{
    // Errors in one row count as the same answer. Short rows are filled up with 0, which no failed
    // call leaves in errno.
    static constexpr int errors[][3] = {
        {EBADF},      {EAGAIN},
        {EPIPE},      {ENOTCONN, EINVAL, EDESTADDRREQ},
        {EISCONN},    {ECONNREFUSED, ENOTSOCK},
        {EOPNOTSUPP}, {EADDRINUSE},
        {ENOENT},     {EPROTOTYPE},
    };

    if (result >= 0)
        return result;
    // The place of the row makes the answer: EBADF in the first gives -1, EAGAIN -2, and both
    // ENOTCONN and EINVAL -4. A new row anywhere but at the end changes the numbers printed for
    // those after it.
    for (auto &names : errors)
        for (int name : names)
            if (errno == name)
                return -1 - int(&names - errors);
    return -99;
}

/* The ends that random calls use. What was sent and is unread fits everywhere. */
constexpr int PAIRS = 4, FIRST = 10, ENDS = 2 * PAIRS, FEW = 5000, LONGEST = 400;
// Lives in shared memory, so that the parent knows what a child has sent or read. It may be too
// high, as drain() and cut-off messages do not lower it by all that is gone; then send_some()
// merely holds back sooner, until make_pairs() starts from 0.
static int *unread; /* which children count, too */

/* Calls in a round, and rounds until there are new pairs. */
constexpr int CALLS = 12, ROUNDS = 10;

// Gives 0 for a descriptor that is no socket, which random calls do ask about.
static int type_of(int fd)
{
    int type = 0;
    socklen_t size = sizeof(type);
    return getsockopt(fd, SOL_SOCKET, SO_TYPE, &type, &size) == 0 ? type : 0;
}

static void make_pairs()
{
    static constexpr int types[] = {SOCK_STREAM, SOCK_DGRAM, SOCK_SEQPACKET};

    for (int pair = 0; pair < PAIRS; pair++) {
        int fds[2];
        // The ends never wait, because one process uses both and nobody else would wake it.
        CHECK(socketpair(AF_UNIX, types[random_below(3)] | SOCK_NONBLOCK, 0, fds) == 0);
        for (int i = 0; i < 2; i++) {
            // Ends go to 10 up to 17, two for each pair, and dup2() closes what an earlier round
            // left there. The numbers from socketpair() must lie outside this range, or the
            // close() below would hit the end just placed.
            CHECK(dup2(fds[i], FIRST + 2 * pair + i) >= 0);
            close(fds[i]);
        }
    }
    *unread = 0;
}

/* An empty message looks like the end, but others may follow: at most one for each call. */
static void drain(int fd)
{
    // At most 12 * 10 = 120 calls happen before there are new pairs, so there are no more messages
    // than that. For a stream, 120 times 400 bytes is far more than the 5000 that may be unread.
    char bytes[LONGEST];
    for (int i = 0; i < CALLS * ROUNDS; i++)
        recv(fd, bytes, sizeof(bytes), MSG_DONTWAIT);
}

static int send_some(int fd)
{
    char bytes[3][LONGEST];
    iovec pieces[3];
    msghdr message = {};
    int length = 0;

    message.msg_iov = pieces;
    message.msg_iovlen = 1 + random_below(3);
    // All three pieces are filled and counted, even if msg_iovlen takes in fewer. So length is an
    // upper limit for what is sent, and the count below is raised by the real number instead.
    for (iovec &piece : pieces) {
        // One piece in six is empty on purpose, besides the zeros that chance brings.
        const unsigned size = random_below(6) ? random_below(LONGEST) : 0;
        char *place = bytes[&piece - pieces];
        for (unsigned i = 0; i < size; i++)
            place[i] = random_below(256);
        piece.iov_base = place;
        piece.iov_len = size;
        length += size;
    }
    // Below this limit no answer depends on how much a system's buffers hold.
    if (*unread + length > FEW)
        return 0;
    const int sent = sendmsg(fd, &message, random_below(2) ? MSG_NOSIGNAL : 0);
    if (sent > 0)
        *unread += sent;
    return answer(sent);
}

/* The sum of the bytes, and whether there would have been more. */
static int receive_some(int fd)
{
    static constexpr int ways[] = {0, 0, 0, MSG_PEEK, MSG_WAITALL, MSG_DONTWAIT};
    unsigned char first[LONGEST + 1], second[LONGEST];
    // The first piece has 1 to 400 bytes and is never empty, so a result of 0 is an empty message
    // or the end, not a request for nothing. The second has 0 to 399, which makes 799 the most
    // that can arrive.
    iovec pieces[] = {{first, 1 + random_below(LONGEST)}, {second, random_below(LONGEST)}};
    msghdr message = {};
    int sum = 0;

    message.msg_iov = pieces;
    message.msg_iovlen = 1 + random_below(2);
    const int way = ways[random_below(6)];
    const int received = recvmsg(fd, &message, way);
    for (int i = 0; i < received; i++) {
        const int split = pieces[0].iov_len;
        // Each byte is weighted by its position, so swapped bytes show. Even 799 bytes of 255 add
        // up to 81498000, which an int holds.
        sum += (i < split ? first[i] : second[i - split]) * (i + 1);
    }
    if (received < 0)
        return answer(received);
    // Bytes that were only looked at are still unread.
    if (way != MSG_PEEK)
        *unread -= received;
    // Three numbers in one: the length in the last three digits, four digits of the sum before it,
    // and ten million more if the message was cut. Bytes 5 and 7 give 5 * 1 + 7 * 2 = 19 and thus
    // 19002. The first two parts stay below 9999800 and cannot be mistaken for the third.
    return sum % 10000 * 1000 + received + (message.msg_flags & MSG_TRUNC ? 10000000 : 0);
}

static int poll_some()
{
    pollfd entries[3];
    int sum = 0;

    for (pollfd &entry : entries)
        entry = {int(FIRST + random_below(ENDS)), POLLIN | POLLOUT, 0};
    poll(entries, 3, 0);
    for (const pollfd &entry : entries) {
        // Each entry becomes one digit: 1 for readable, 2 for writable, 3 for both, so 312 tells
        // of three ends. A closed end counts as writable whether or not the system also sets
        // POLLOUT.
        const bool closed = entry.revents & (POLLHUP | POLLERR);
        sum = sum * 10 + (entry.revents & POLLIN ? 1 : 0) +
              (entry.revents & POLLOUT || closed ? 2 : 0);
    }
    return sum;
}

/* What is unread when an end stops reading is lost on one system, and on the other not. */
static int end_some(int fd)
{
    // The numbers 0, 1 and 2 are SHUT_RD, SHUT_WR and SHUT_RDWR.
    const int how = random_below(3);

    // Datagram sockets are left alone; 77 only marks the skipped call in the output, as 78 does in
    // one_call().
    if (type_of(fd) == SOCK_DGRAM)
        return 77;
    if (how != SHUT_WR)
        drain(fd);
    return answer(shutdown(fd, how));
}

static int one_call()
{
    // One more than there are ends: 18 belongs to no pair, so calls on a bad descriptor are among
    // the answers.
    const int fd = FIRST + random_below(ENDS + 1);

    switch (random_below(16)) {
    case 0:
        // One call in 64 ends a direction. More of them would soon leave no pair that still
        // carries data.
        return random_below(4) ? 78 : end_some(fd);
    case 1:
    case 2:
        return poll_some();
    case 3:
        return type_of(fd);
    case 4:
    case 5:
    case 6:
    case 7:
    case 8:
        return receive_some(fd);
    }
    return send_some(fd);
}

static void some_calls(const char *who)
{
    output_line line;

    line.add(who);
    for (int i = 0; i < CALLS; i++) {
        line.add(" ");
        line.add(one_call());
    }
    line.add("\n");
}

/* Now and then a child goes on with the same sockets, and the parent after it. */
static void random_calls(unsigned seed)
{
    random_state = seed;
    // MAP_SHARED is what lets the parent see a child's changes; ordinary memory would be copied by
    // the fork.
    unread = static_cast<int *>(
        mmap(nullptr, sizeof(int), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANON, -1, 0));
    for (int round = 0; round < 150; round++) {
        if (round % ROUNDS == 0)
            make_pairs();
        if (random_below(3) != 0) {
            some_calls("parent:");
            continue;
        }
        const pid_t pid = in_child([] { some_calls("child:"); });
        // Waiting here keeps parent and child from using the sockets at the same time, so the
        // answers have a fixed order.
        expect_success(pid);
        // The child drew from its own copy of the state. Without this change the parent would go
        // on with the very numbers the child has just used.
        random_state += round;
    }
    for (int fd = FIRST; fd < FIRST + ENDS; fd++)
        close(fd);
    munmap(unread, sizeof(int));
}

/* A name in the current directory. */
struct local_name : sockaddr_un {
    explicit local_name(const char *name) : sockaddr_un{}
    {
        // The base is zeroed first. The name must fit into sun_path with its final zero, as
        // strcpy() does not check.
        sun_family = AF_UNIX;
        strcpy(sun_path, name);
    }
    const sockaddr *address() const { return reinterpret_cast<const sockaddr *>(this); }
    socklen_t size() const
    {
        // Counts up to and including the final zero: where the path begins at byte 2, the name "a"
        // makes 2 + 1 + 1 = 4.
        return socklen_t(sun_path - reinterpret_cast<const char *>(this) + strlen(sun_path) + 1);
    }
};

static int bind_to(int fd, const char *name)
{
    const local_name local(name);
    return answer(bind(fd, local.address(), local.size()));
}

static int connect_to(int fd, const char *name)
{
    const local_name local(name);
    return answer(connect(fd, local.address(), local.size()));
}

/* Which name an address has; systems count its bytes differently. */
static int which_name(const sockaddr_un &name, socklen_t length)
{
    // A length of 2 or less has no room for a path, and the answer is 0. Otherwise the first
    // character stands for the name, which is why the tests use names that differ in it.
    return length > 2 ? name.sun_path[0] : 0;
}

static void names()
{
    const int stream = socket(AF_UNIX, SOCK_STREAM, 0), other = socket(AF_UNIX, SOCK_STREAM, 0),
              datagram = socket(AF_UNIX, SOCK_DGRAM, 0);
    const int file = open("file", O_CREAT | O_RDWR, 0644);
    sockaddr_un name = {};
    socklen_t length = sizeof(name);

    // The first name does not exist, and the second belongs to a plain file. Systems disagree
    // about the error for the latter, but both choices are in one row of answer().
    show("connect to nobody:", {connect_to(other, "a"), connect_to(other, "file")});
    show("bind:", {bind_to(stream, "a"), bind_to(other, "a"), bind_to(other, "none/a")});
    show("connect before listen:", {connect_to(other, "a")});
    show("listen:", {answer(listen(stream, 1)), answer(listen(datagram, 1))});
    show("connect:", {connect_to(datagram, "a"), connect_to(other, "a"), connect_to(other, "a")});
    CHECK(getsockname(stream, reinterpret_cast<sockaddr *>(&name), &length) == 0);
    const int own = which_name(name, length);
    // Each call replaces the length by that of the address it found, so the full size is set again
    // before the next.
    length = sizeof(name);
    CHECK(getpeername(other, reinterpret_cast<sockaddr *>(&name), &length) == 0);
    const int peer = which_name(name, length);
    length = sizeof(name);
    const int nobody = getpeername(stream, reinterpret_cast<sockaddr *>(&name), &length);
    show("names:", {own, peer, answer(nobody)});

    close(stream);
    close(other);
    // Closing the sockets leaves the name in the directory. Connecting to it is refused and
    // binding to it finds it in use, until unlink() below.
    const int late = socket(AF_UNIX, SOCK_STREAM, 0);
    show("nobody listens any more:", {connect_to(late, "a"), bind_to(late, "a")});
    close(late);
    close(datagram);
    close(file);
    unlink("a");
    unlink("file");
}

/* Some are accepted before others connect, and each gets its own answer. */
static void connections()
{
    constexpr int CLIENTS = 6;
    const int listening = socket(AF_UNIX, SOCK_STREAM, 0);
    pid_t clients[CLIENTS];
    int sum = 0, wrong = 0;

    bind_to(listening, "b");
    // Room for 8 is more than the 6 clients, so none is turned away if all connect before the
    // first accept().
    CHECK(listen(listening, 8) == 0);
    for (pid_t &client : clients) {
        // Captured by value and different for each child. A reply meant for another client would
        // not be 100 times its own number.
        const int number = 1 + int(&client - clients);
        client = in_child([number] {
            const int fd = socket(AF_UNIX, SOCK_STREAM, 0);
            int reply = 0;
            CHECK(connect_to(fd, "b") == 0);
            CHECK(send(fd, &number, sizeof(number), 0) == sizeof(number));
            CHECK(recv(fd, &reply, sizeof(reply), MSG_WAITALL) == sizeof(reply));
            CHECK(reply == number * 100);
        });
    }
    for (int i = 0; i < CLIENTS; i++) {
        const int fd = accept(listening, nullptr, nullptr);
        int number = 0;
        CHECK(fd >= 0 && recv(fd, &number, sizeof(number), MSG_WAITALL) == sizeof(number));
        // Clients come in any order, so only the sum is shown: 1 to 6 make 21.
        sum += number;
        number *= 100;
        wrong += send(fd, &number, sizeof(number), 0) != sizeof(number);
        close(fd);
    }
    for (pid_t client : clients)
        expect_success(client);
    pollfd entry = {listening, POLLIN, 0};
    show("clients:", {sum, wrong, poll(&entry, 1, 0)});
    fcntl(listening, F_SETFL, O_NONBLOCK);
    show("no client:", {answer(accept(listening, nullptr, nullptr))});
    close(listening);
    unlink("b");
}

/* All sizes, both ways, until one side has nothing more to say; the other still answers. */
static void half_closed()
{
    constexpr int LENGTH = 400000;
    static unsigned char bytes[40000];
    int fds[2], got = 0, wrong = 0;

    CHECK(socketpair(AF_UNIX, SOCK_STREAM, 0, fds) == 0);
    const pid_t pid = in_child([&] {
        unsigned sum = 0;
        ssize_t length;
        close(fds[0]);
        // Reads to the end before it answers, while the parent writes everything before it reads.
        // So the two never both wait for room to write.
        while ((length = recv(fds[1], bytes, 1 + random_below(sizeof(bytes)), 0)) > 0)
            for (int i = 0; i < length; i++)
                sum = sum * 31 + bytes[i];
        CHECK(length == 0);
        for (int done = 0; done < LENGTH;) {
            int size = 1 + random_below(random_below(3) ? 3000 : sizeof(bytes));
            size = size < LENGTH - done ? size : LENGTH - done;
            for (int i = 0; i < size; i++)
                bytes[i] = (done + i) * sum >> 7;
            CHECK(write(fds[1], bytes, size) == size);
            done += size;
        }
    });
    // The child's exit is the end that the last loop waits for. A copy kept open here would
    // prevent it.
    close(fds[1]);
    unsigned sum = 0;
    for (int i = 0; i < 100; i++) {
        const int size = 1 + random_below(random_below(3) ? 3000 : sizeof(bytes));
        for (int j = 0; j < size; j++) {
            bytes[j] = random_below(256);
            sum = sum * 31 + bytes[j];
        }
        CHECK(send(fds[0], bytes, size, 0) == size);
    }
    // Ends one direction only: the child sees the end of its input, writing here fails, and the
    // answer can still be read.
    CHECK(shutdown(fds[0], SHUT_WR) == 0);
    CHECK(write(fds[0], bytes, 1) == -1 && errno == EPIPE);
    ssize_t length;
    while ((length = recv(fds[0], bytes, 1 + random_below(sizeof(bytes)), MSG_WAITALL)) > 0) {
        for (int i = 0; i < length; i++)
            wrong += bytes[i] != (unsigned char)((got + i) * sum >> 7);
        got += length;
    }
    close(fds[0]);
    expect_success(pid);
    // A good run gives 400000 bytes, none wrong, and 0 for the end.
    show("half closed:", {got, wrong, length});
}

/* Several processes write messages and several read them: each arrives once, and whole. */
static void crowd()
{
    constexpr int PROCESSES = 3, MESSAGES = 150, LARGEST = 6000;
    static unsigned char message[LARGEST];
    int fds[2], sums[2];
    pid_t children[2 * PROCESSES];

    CHECK(socketpair(AF_UNIX, SOCK_SEQPACKET, 0, fds) == 0 && pipe(sums) == 0);
    for (int i = 0; i < PROCESSES; i++) {
        children[i] = in_child([&] {
            int got[2] = {};
            ssize_t length;
            // A reader that kept its own copy of the sending end would never see the end of the
            // messages. The parent closes both of its copies for the same reason.
            close(fds[0]);
            while ((length = recv(fds[1], message, LARGEST, 0)) > 0) {
                for (int at = 0; at < length; at++)
                    CHECK(message[at] == message[0]);
                // The first byte also tells the length, so a message cut short or joined to
                // another is found out.
                CHECK(length == 1 + message[0] * 23);
                got[0]++;
                got[1] += length;
            }
            write(sums[1], got, sizeof(got));
        });
        children[PROCESSES + i] = in_child([&] {
            close(fds[1]);
            for (int number = 0; number < MESSAGES; number++) {
                // Over all writers this counts from 0 to 449, so 450 messages start over at 0
                // once, after 255. The longest has 1 + 255 * 23 = 5866 bytes and fits into
                // LARGEST.
                const int kind = (number * PROCESSES + i) % 256;
                memset(message, kind, LARGEST);
                CHECK(send(fds[0], message, 1 + kind * 23, 0) == 1 + kind * 23);
            }
        });
    }
    close(fds[0]);
    close(fds[1]);
    long long messages = 0, bytes = 0;
    for (int i = 0; i < PROCESSES; i++) {
        int got[2];
        // A pipe does not mix such short writes of several processes, so each read gets the pair
        // of one reader.
        CHECK(read(sums[0], got, sizeof(got)) == sizeof(got));
        messages += got[0];
        bytes += got[1];
    }
    for (pid_t child : children)
        expect_success(child);
    close(sums[0]);
    close(sums[1]);
    // How many each reader got is chance, but the totals are not: 450 messages with 1181753 bytes.
    show("messages of a crowd:", {messages, bytes});
}

/* MSG_WAITALL: until all is there, or nothing more will come, or a signal does. */
static void patience()
{
    int fds[2];
    char bytes[20];
    struct sigaction action = {};

    CHECK(socketpair(AF_UNIX, SOCK_STREAM, 0, fds) == 0);
    const pid_t pid = in_child([&] {
        close(fds[0]);
        for (int i = 0; i < 13; i++) {
            sleep_a_moment(2);
            send(fds[1], "x", 1, 0);
        }
    });
    // Only the child holds the sending end now, so its exit ends the stream.
    close(fds[1]);
    const int all = recv(fds[0], bytes, 10, MSG_WAITALL),
              rest = recv(fds[0], bytes, 10, MSG_WAITALL);
    // Thirteen bytes arrive one at a time: 10 for the first call, 3 for the second, which the end
    // cuts short, and 0 for the third.
    show("patience:", {all, rest, recv(fds[0], bytes, 10, MSG_WAITALL)});
    expect_success(pid);
    close(fds[0]);

    CHECK(socketpair(AF_UNIX, SOCK_STREAM, 0, fds) == 0);
    // Does nothing, but with a handler the signal interrupts a call instead of ending the process.
    // It is set before the fork, as the child starts sending signals on its own.
    action.sa_handler = [](int) {};
    sigaction(SIGUSR1, &action, nullptr);
    const pid_t me = getpid();
    const pid_t sender = in_child([me] {
        // One signal for each of the three calls that wait below.
        for (int i = 0; i < 3; i++) {
            sleep_a_moment(50);
            kill(me, SIGUSR1);
        }
    });
    CHECK(send(fds[1], "abc", 3, 0) == 3);
    // The first signal finds 3 bytes already taken, which are returned as a success. The second
    // finds none, and only then is it an error.
    const int some = recv(fds[0], bytes, 10, MSG_WAITALL), none = recv(fds[0], bytes, 10, 0);
    show("interrupted:", {some, none == -1 && errno == EINTR});
    /* A wait with a limit would begin it anew, so it ends all the same. */
    const timeval limit = {2, 0};
    action.sa_flags = SA_RESTART;
    sigaction(SIGUSR1, &action, nullptr);
    CHECK(setsockopt(fds[0], SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof(limit)) == 0);
    CHECK(recv(fds[0], bytes, 10, 0) == -1 && errno == EINTR);
    expect_success(sender);
    close(fds[0]);
    close(fds[1]);
}

/* A call that waits as long as it may. */
template <class Call>
static int timed(int fd, int option, Call call)
{
    // The limit is 80 milliseconds; a time of zero, set at the end, means none, so later calls on
    // the socket wait as usual.
    const timeval limit = {0, 80000}, none = {};
    timespec before, after;

    CHECK(setsockopt(fd, SOL_SOCKET, option, &limit, sizeof(limit)) == 0);
    clock_gettime(CLOCK_MONOTONIC, &before);
    // Translated at once, before another call can change errno.
    const int result = answer(call());
    clock_gettime(CLOCK_MONOTONIC, &after);
    CHECK(setsockopt(fd, SOL_SOCKET, option, &none, sizeof(none)) == 0);
    const int waited =
        (after.tv_sec - before.tv_sec) * 1000 + (after.tv_nsec - before.tv_nsec) / 1000000;
    // An answer that came too early is replaced by 1000, so a call that did not wait its time
    // shows in the output. How much longer it took is not judged.
    return waited >= 80 ? result : 1000;
}

static void time_outs()
{
    static char bytes[1000000];
    int fds[2];

    CHECK(socketpair(AF_UNIX, SOCK_STREAM, 0, fds) == 0);
    const int receiving = timed(fds[0], SO_RCVTIMEO, [&] { return recv(fds[0], bytes, 1, 0); });
    const int patient = [&] {
        send(fds[1], "abc", 3, 0);
        // The three bytes are not enough for the nine wanted, so the call waits out its limit and
        // then returns the 3.
        return timed(fds[0], SO_RCVTIMEO, [&] { return recv(fds[0], bytes, 9, MSG_WAITALL); });
    }();
    fcntl(fds[0], F_SETFL, O_NONBLOCK);
    // Fills the buffer until nothing more fits, which needs a socket that does not wait. It is set
    // back to waiting afterwards, or the timed send would return at once.
    while (send(fds[0], bytes, sizeof(bytes), 0) > 0)
        continue;
    fcntl(fds[0], F_SETFL, 0);
    const int sending = timed(fds[0], SO_SNDTIMEO, [&] { return send(fds[0], bytes, 5000, 0); });
    show("time-outs:", {receiving, patient, sending});
    close(fds[0]);
    close(fds[1]);
}

/* What was sent arrives, though the sender is gone; then comes the end. */
static void endings()
{
    for (const int type : {SOCK_STREAM, SOCK_SEQPACKET}) {
        int fds[2];
        char bytes[100];
        // Lingering is on, with 5 seconds. The data is read only after close() has returned, by
        // this same process.
        const linger patient = {1, 5};

        CHECK(socketpair(AF_UNIX, type, 0, fds) == 0);
        CHECK(setsockopt(fds[0], SOL_SOCKET, SO_LINGER, &patient, sizeof(patient)) == 0);
        send(fds[0], "abcd", 4, 0);
        send(fds[0], "efg", 3, 0);
        close(fds[0]);
        // Asking for exactly 4 first makes a stream and separate messages look alike: 4, then 3.
        const int first = recv(fds[1], bytes, 4, 0), second = recv(fds[1], bytes, 100, 0);
        // The end is read twice, with a send to the vanished peer in between, and must still be
        // the end afterwards.
        show("the end:", {first, second, recv(fds[1], bytes, 100, 0),
                          answer(send(fds[1], "x", 1, 0)), recv(fds[1], bytes, 100, 0)});
        close(fds[1]);
    }
}

static void broken_connection()
{
    int fds[2], status = 0;

    CHECK(socketpair(AF_UNIX, SOCK_STREAM, 0, fds) == 0);
    close(fds[0]);
    const pid_t pid = started(fork());
    if (pid == 0) {
        // The child inherits from main that SIGPIPE is ignored, and needs the default back to die
        // of it.
        signal(SIGPIPE, SIG_DFL);
        send(fds[1], "x", 1, MSG_NOSIGNAL);
        send(fds[1], "x", 1, 0);
        // Reached only if no signal came; the parent then shows 0.
        _exit(0);
    }
    waitpid(pid, &status, 0);
    show("killed:", {WIFSIGNALED(status) && WTERMSIG(status) == SIGPIPE});
    close(fds[1]);
}

/* Datagrams bring their senders' names, and those without one bring none. */
static void datagrams()
{
    const int to = socket(AF_UNIX, SOCK_DGRAM, 0), named = socket(AF_UNIX, SOCK_DGRAM, 0),
              plain = socket(AF_UNIX, SOCK_DGRAM, 0);
    const local_name c("c");
    char bytes[10];

    show("bind:", {bind_to(to, "c"), bind_to(named, "d"), connect_to(plain, "c")});
    // The third send fails, as its socket has a name but was never connected. The empty message
    // counts as sent and takes a place in the queue.
    const int sent[] = {answer(sendto(named, "one", 3, 0, c.address(), c.size())),
                        answer(send(plain, "four", 4, 0)), answer(send(named, "x", 1, 0)),
                        answer(sendto(plain, "", 0, 0, nullptr, 0)),
                        answer(sendto(named, "fifteen letters", 15, 0, c.address(), c.size()))};
    show("sent:", {sent[0], sent[1], sent[2], sent[3], sent[4]});
    for (int i = 0; i < 6; i++) {
        sockaddr_un from = {};
        socklen_t length = sizeof(from);
        // The first call only looks, so "one" appears twice. Then come "four", the empty message
        // and the long one, cut to 10 bytes. The sixth call finds the queue empty and must not
        // wait.
        const int way = i == 0 ? MSG_PEEK : i == 5 ? MSG_DONTWAIT : 0;
        const int received = answer(
            recvfrom(to, bytes, sizeof(bytes), way, reinterpret_cast<sockaddr *>(&from), &length));
        show("from:", {received, received >= 0 ? which_name(from, length) : 0, bytes[0]});
    }
    for (int fd : {to, named, plain})
        close(fd);
    unlink("c");
    unlink("d");
}

int main()
{
    // Sends to a closed end come without MSG_NOSIGNAL half of the time; ignoring the signal turns
    // them into an EPIPE that can be printed.
    signal(SIGPIPE, SIG_IGN);
    for (const unsigned seed : {1, 2, 3})
        random_calls(seed);
    names();
    connections();
    half_closed();
    crowd();
    patience();
    time_outs();
    endings();
    broken_connection();
    datagrams();
    return failed_checks != 0;
}
