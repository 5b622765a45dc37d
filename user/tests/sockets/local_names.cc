/* Local sockets find each other by names in the file system, and hear what becomes of the other. */
#include "children.h"
#include <errno.h>
#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <stddef.h>
#include <string.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

// Binds, connects and queries AF_UNIX sockets under two relative paths, and checks error codes,
// stream and seqpacket connections, a client that leaves before accept(), and datagrams. Each test
// makes its own sockets and unlinks the names it bound, because a name outlives its socket and
// would make the next bind() fail with EADDRINUSE. main() first removes what an earlier run may
// have left, then runs the tests one after the other. The printed lines show which name each side
// sees of the other.
static constexpr char name[] = "socket", other[] = "socket2";

static socklen_t address(sockaddr_un *to, const char *path)
{
    *to = {};
    to->sun_family = AF_UNIX;
    strcpy(to->sun_path, path);
    // The length includes the final zero: for "socket" it is the offset of sun_path plus 7. The
    // path has to fit in sun_path together with that zero.
    return offsetof(sockaddr_un, sun_path) + strlen(path) + 1;
}

template <class Call>
static int with(Call call, int fd, const char *path)
{
    sockaddr_un at;
    const socklen_t length = address(&at, path);
    // Folds the result and errno into one number, so that a CHECK can compare it with 0 or with
    // the expected error.
    return call(fd, reinterpret_cast<const sockaddr *>(&at), length) == 0 ? 0 : errno;
}

static int make(int type)
{
    return socket(AF_UNIX, type, 0);
}

/* The answer of getsockname() and its like: a path, and nothing for nobody. */
template <class Call>
static const char *name_from(Call call, int fd)
{
    // Static, since the caller gets a pointer into it. The next call overwrites the text, so use
    // it before asking again.
    static sockaddr_un at;
    socklen_t length = sizeof(at);
    at = {};
    if (call(fd, reinterpret_cast<sockaddr *>(&at), &length) != 0)
        return "error";
    CHECK(at.sun_family == AF_UNIX);
    return length > offsetof(sockaddr_un, sun_path) ? at.sun_path : "nobody";
}

static void errors()
{
    const int stream = make(SOCK_STREAM), datagram = make(SOCK_DGRAM), closed = make(SOCK_STREAM);
    CHECK(with(connect, stream, name) == ENOENT);
    CHECK(with(bind, stream, name) == 0 && with(bind, datagram, name) == EADDRINUSE);
    // A bound socket takes no second name. The second path is not created here, which is why this
    // test unlinks only the first.
    CHECK(with(bind, stream, other) == EINVAL);
    CHECK(with(connect, closed, name) == ECONNREFUSED); /* nobody listens */
    CHECK(listen(stream, 1) == 0);
    CHECK(with(connect, datagram, name) == EPROTOTYPE);
    CHECK(accept(datagram, nullptr, nullptr) == -1);
    CHECK(send(datagram, "x", 1, 0) == -1);
    // With nobody in the queue, a blocking accept() would sleep for ever.
    fcntl(stream, F_SETFL, O_NONBLOCK);
    CHECK(accept(stream, nullptr, nullptr) == -1 && errno == EAGAIN);
    struct stat st;
    CHECK(stat(name, &st) == 0 && S_ISSOCK(st.st_mode));
    close(stream);
    CHECK(with(connect, closed, name) == ECONNREFUSED); /* the name is still there */
    close(datagram);
    close(closed);
    unlink(name);
}

static void connections(int type)
{
    const int listening = make(type);
    CHECK(with(bind, listening, name) == 0 && listen(listening, 3) == 0);
    const pid_t client = in_child([type] {
        const int fd = make(type);
        // The client binds a name of its own before it connects, or the server would see "nobody"
        // as its peer.
        CHECK(with(bind, fd, other) == 0 && with(connect, fd, name) == 0);
        CHECK(with(connect, fd, name) == EISCONN);
        CHECK(strcmp(name_from(getpeername, fd), name) == 0);
        CHECK(write(fd, "hello", 5) == 5 && shutdown(fd, SHUT_WR) == 0);
        char answer[10];
        // The three bytes of "bye", then the end, once the server has closed its descriptor.
        CHECK(read(fd, answer, 10) == 3 && read(fd, answer, 10) == 0);
    });
    const int fd = accept(listening, nullptr, nullptr);
    CHECK(fd >= 0);
    print("server ", name_from(getsockname, fd));
    print("client ", name_from(getpeername, fd));
    char text[10];
    CHECK(read(fd, text, 10) == 5 && memcmp(text, "hello", 5) == 0 && read(fd, text, 10) == 0);
    CHECK(write(fd, "bye", 3) == 3);
    close(fd);
    expect_success(client);
    close(listening);
    unlink(name);
    unlink(other);
}

/* What was sent before accept() waits for it, also when the client is gone by then. */
static void early_client()
{
    const int listening = make(SOCK_STREAM), client = make(SOCK_STREAM);
    CHECK(with(bind, listening, name) == 0 && listen(listening, 3) == 0);
    CHECK(with(connect, client, name) == 0 && write(client, "early", 5) == 5);
    close(client);
    const int fd = accept(listening, nullptr, nullptr);
    char text[10];
    CHECK(fd >= 0 && read(fd, text, 10) == 5 && read(fd, text, 10) == 0);
    // Otherwise the write to the vanished client would end the process by a signal instead of
    // returning EPIPE.
    signal(SIGPIPE, SIG_IGN);
    CHECK(write(fd, "x", 1) == -1 && errno == EPIPE);
    close(fd);
    close(listening);
    unlink(name);
}

static void datagrams()
{
    const int one = make(SOCK_DGRAM), two = make(SOCK_DGRAM), mute = make(SOCK_DGRAM);
    CHECK(with(bind, one, name) == 0 && with(bind, two, other) == 0);
    sockaddr_un at;
    const socklen_t length = address(&at, name);
    auto *to = reinterpret_cast<sockaddr *>(&at);
    // The second sender was never bound, so its datagram arrives without a source name.
    CHECK(sendto(two, "first", 5, 0, to, length) == 5 &&
          sendto(mute, "second", 6, 0, to, length) == 6);
    CHECK(with(connect, two, name) == 0 && send(two, "third", 5, 0) == 5);
    for (int i = 0; i < 3; i++) {
        // Zeroed, and one byte larger than recvfrom() may fill, so the text is terminated when it
        // is printed.
        char text[10] = {};
        sockaddr_un from = {};
        socklen_t from_length = sizeof(from);
        const ssize_t got =
            recvfrom(one, text, 9, 0, reinterpret_cast<sockaddr *>(&from), &from_length);
        print(int(got), " ", text, " from ",
              from_length > offsetof(sockaddr_un, sun_path) ? from.sun_path : "nobody");
    }
    close(one);
    CHECK(send(two, "x", 1, 0) == -1);
    close(two);
    close(mute);
    unlink(name);
    unlink(other);
}

int main()
{
    unlink(name);
    unlink(other);
    errors();
    connections(SOCK_STREAM);
    connections(SOCK_SEQPACKET);
    early_client();
    datagrams();
    return failed_checks != 0;
}
