/* What local sockets do that other systems do in another way, or not at all. */
#include "abi/pcbinfo.h"
#include "children.h"
#include "rights.h"
#include <cstdint>
#include <errno.h>
#include <fcntl.h>
#include <initializer_list>
#include <poll.h>
#include <stddef.h>
#include <sys/event.h>
#include <sys/stat.h>
#include <sys/sysctl.h>
#include <sys/un.h>

static constexpr char name[] = "socket";

static int at_name(int (*call)(int, const sockaddr *, socklen_t), int fd, const char *path = name)
{
    sockaddr_un at = {};
    at.sun_family = AF_UNIX;
    strcpy(at.sun_path, path);
    return call(fd, reinterpret_cast<const sockaddr *>(&at), sizeof(at));
}

/* Messages that hold all there may be, and one more. The superuser has the last places. */
static void too_many()
{
    int ends[2], fds[30];
    CHECK(socketpair(AF_UNIX, SOCK_STREAM, 0, ends) == 0);
    const int size = 200000;
    CHECK(setsockopt(ends[0], SOL_SOCKET, SO_SNDBUF, &size, sizeof(size)) == 0);
    for (int &fd : fds)
        fd = ends[0];
    const pid_t user = in_child([&] {
        CHECK(setuid(7) == 0);
        while (pass(ends[0], fds, 30) == 1) {
        }
        CHECK(errno == EAGAIN);
    });
    expect_success(user);
    CHECK(pass(ends[0], fds, 30) == 1);
    while (pass(ends[0], fds, 30) == 1) {
    }
    CHECK(errno == EAGAIN);
    close(ends[0]);
    close(ends[1]);

    /* All of them are free again, as soon as the collector has been there. */
    poll(nullptr, 0, 3000);
    CHECK(socketpair(AF_UNIX, SOCK_STREAM, 0, ends) == 0);
    CHECK(pass(ends[0], ends, 2) == 1);
    const int queue = kqueue();
    CHECK(pass(ends[0], &queue, 1) == -1 && errno == EBADF);
    close(queue);
    close(ends[0]);
    close(ends[1]);
}

static constexpr char open_to_all[] = "/tmp/socket";

/* Clients come and leave until one finds no room; how many connections they have left there. */
static int fill_queue()
{
    int count = -1, error;
    do {
        const int client = socket(AF_UNIX, SOCK_STREAM, 0);
        error = at_name(connect, client, open_to_all);
        count++;
        close(client);
    } while (error == 0);
    CHECK(errno == ECONNREFUSED);
    return count;
}

/* One user has many listening sockets, and the next one is not bothered. */
static void waiting_connections()
{
    constexpr int FULL = 193, SOCKETS = 10;
    for (const uid_t user : {7, 8})
        expect_success(in_child([=] {
            CHECK(setuid(user) == 0);
            int counts[SOCKETS];
            for (int &count : counts) {
                const int listening = socket(AF_UNIX, SOCK_STREAM, 0);
                CHECK(at_name(bind, listening, open_to_all) == 0 && listen(listening, 128) == 0);
                count = fill_queue();
                unlink(open_to_all);
            }
            CHECK(counts[0] == FULL && counts[SOCKETS - 1] == 0);
        }));
}

/* The credentials that come with the next message; 0: none. */
static int sender_of(int fd, int *uid)
{
    alignas(8) char control[200];
    char byte;
    iovec piece = {&byte, 1};
    msghdr message = {.msg_iov = &piece,
                      .msg_iovlen = 1,
                      .msg_control = control,
                      .msg_controllen = sizeof(control)};
    CHECK(recvmsg(fd, &message, 0) == 1);
    cmsghdr *first = CMSG_FIRSTHDR(&message);
    if (!first || first->cmsg_type != SCM_CREDS)
        return 0;
    auto *sender = reinterpret_cast<sockcred *>(CMSG_DATA(first));
    *uid = int(sender->sc_uid);
    return sender->sc_pid;
}

/* Once on a connection, and with every datagram. */
static void credentials()
{
    for (int type : {SOCK_STREAM, SOCK_DGRAM}) {
        int ends[2], on = 1;
        CHECK(socketpair(AF_UNIX, type, 0, ends) == 0);
        CHECK(setsockopt(ends[1], SOL_LOCAL, LOCAL_SENDCREDS, &on, sizeof(on)) == 0);
        const pid_t sender = in_child([=] {
            CHECK(setuid(7) == 0);
            CHECK(send(ends[0], "a", 1, 0) == 1 && send(ends[0], "b", 1, 0) == 1);
        });
        expect_success(sender);
        int uid = -1;
        CHECK(sender_of(ends[1], &uid) == sender && uid == 7);
        CHECK(sender_of(ends[1], &uid) == (type == SOCK_STREAM ? 0 : sender));
        close(ends[0]);
        close(ends[1]);
    }
}

static pid_t peer_of(int fd)
{
    local_peer peer = {};
    socklen_t length = sizeof(peer);
    return getsockopt(fd, SOL_LOCAL, LOCAL_PEERIDS, &peer, &length) == 0 ? peer.unp_pid : -errno;
}

/* Each end knows who is at the other one; and connect() may wait for accept(). */
static void peers()
{
    const int listening = socket(AF_UNIX, SOCK_STREAM, 0), on = 1;
    CHECK(at_name(bind, listening) == 0 && listen(listening, 1) == 0);
    CHECK(setsockopt(listening, SOL_LOCAL, LOCAL_WAITACCEPT, &on, sizeof(on)) == 0);
    const pid_t server = getpid();
    const pid_t client = in_child([=] {
        const int fd = socket(AF_UNIX, SOCK_STREAM, 0);
        CHECK(peer_of(fd) == -EINVAL);
        fcntl(fd, F_SETFL, O_NONBLOCK);
        CHECK(at_name(connect, fd) == -1 && errno == EINPROGRESS);
        CHECK(at_name(connect, fd) == -1 && errno == EALREADY);
        pollfd entry = {fd, POLLOUT, 0};
        CHECK(poll(&entry, 1, 5000) == 1 && peer_of(fd) == server);
        CHECK(write(fd, "x", 1) == 1);
    });
    poll(nullptr, 0, 50);
    const int fd = accept(listening, nullptr, nullptr);
    CHECK(fd >= 0 && peer_of(fd) == client);
    expect_success(client);
    struct stat first, second;
    CHECK(fstat(fd, &first) == 0 && fstat(fd, &second) == 0 && S_ISSOCK(first.st_mode));
    CHECK(first.st_ino != 0 && first.st_ino == second.st_ino);
    close(fd);
    close(listening);
    unlink(name);
}

/* Who waits for accept() hears that there will be none. */
static void nobody_accepts()
{
    const int listening = socket(AF_UNIX, SOCK_STREAM, 0), on = 1;
    const int fd = socket(AF_UNIX, SOCK_STREAM, 0);
    CHECK(at_name(bind, listening) == 0 && listen(listening, 1) == 0);
    CHECK(setsockopt(fd, SOL_LOCAL, LOCAL_WAITACCEPT, &on, sizeof(on)) == 0);
    const pid_t client = in_child([=] {
        close(listening);
        CHECK(at_name(connect, fd) == -1 && errno == ECONNREFUSED);
    });
    poll(nullptr, 0, 50);
    close(listening);
    expect_success(client);
    close(fd);
    unlink(name);
}

/* An accepted socket whose client has gone can take a name and become a client itself. */
static void changed_ends()
{
    static constexpr char other[] = "another";
    const int listening = socket(AF_UNIX, SOCK_STREAM, 0);
    const int gone = socket(AF_UNIX, SOCK_STREAM, 0);
    CHECK(at_name(bind, listening) == 0 && listen(listening, 1) == 0);
    CHECK(at_name(connect, gone) == 0 && close(gone) == 0);
    const int client = accept(listening, nullptr, nullptr);
    CHECK(at_name(bind, client, other) == 0 && at_name(connect, client) == 0);
    sockaddr_un from = {};
    socklen_t length = sizeof(from);
    const int server = accept(listening, reinterpret_cast<sockaddr *>(&from), &length);
    CHECK(server >= 0 && strcmp(from.sun_path, other) == 0);
    for (int fd : {listening, client, server})
        close(fd);
    unlink(name);
    unlink(other);
}

/* A server that is busy finds all who came and all that was said when it has time for them. */
static void busy_server()
{
    static char text[8000];
    const int listening = socket(AF_UNIX, SOCK_STREAM, 0);
    CHECK(at_name(bind, listening) == 0 && listen(listening, 5) == 0);
    int customers[30];
    for (int &customer : customers) {
        customer = socket(AF_UNIX, SOCK_STREAM, 0);
        CHECK(at_name(connect, customer) == 0);
    }
    for (int customer : customers)
        close(customer);
    close(listening);
    unlink(name);

    const int log = socket(AF_UNIX, SOCK_DGRAM, 0), program = socket(AF_UNIX, SOCK_DGRAM, 0);
    CHECK(at_name(bind, log) == 0 && at_name(connect, program) == 0);
    CHECK(send(program, text, sizeof(text), 0) == sizeof(text));
    for (int i = 0; i < 100; i++)
        CHECK(send(program, text, 300, 0) == 300);
    close(log);
    close(program);
    unlink(name);
}

static int path[CTL_MAXNAME];

static int find(const char *setting)
{
    sysctlnode found;
    const int length = find_setting(setting, path, &found);
    CHECK(length > 0);
    return length;
}

static int in_messages()
{
    int count = -1;
    std::size_t size = sizeof(count);
    CHECK(sysctl(path, find("net.local.inflight"), &count, &size, nullptr, 0) == 0);
    return count;
}

/* What is listed of sockets: names, peers, and what waits. */
static void listing()
{
    static pcbinfo infos[10];
    const int listening = socket(AF_UNIX, SOCK_SEQPACKET, 0);
    const int client = socket(AF_UNIX, SOCK_SEQPACKET, 0);
    CHECK(at_name(bind, listening) == 0 && listen(listening, 1) == 0);
    CHECK(at_name(connect, client) == 0);
    const int server = accept(listening, nullptr, nullptr);
    const int before = in_messages();
    CHECK(pass(client, &client, 1) == 1 && in_messages() == before + 1);

    const int length = find("net.local.seqpacket.pcblist");
    path[length + 2] = sizeof(pcbinfo);
    path[length + 3] = 10;
    std::size_t size = 0;
    CHECK(sysctl(path, length + 4, nullptr, &size, nullptr, 0) == 0);
    CHECK(size == (3 + 20) * sizeof(pcbinfo));
    size = sizeof(infos);
    CHECK(sysctl(path, length + 4, infos, &size, nullptr, 0) == 0 && size == 3 * sizeof(pcbinfo));
    for (const pcbinfo &info : infos) {
        const bool named = strcmp(info.pi_src.sa_data, name) == 0;
        if (info.pi_conn == 0 || info.pi_pcb == 0)
            continue;
        CHECK(named || strcmp(info.pi_dst.sa_data, name) == 0);
        CHECK((info.pi_rcvq > 0) == named);
    }
    path[length + 2] = sizeof(pcbinfo) - 1;
    CHECK(sysctl(path, length + 4, infos, &size, nullptr, 0) == -1 && errno == EINVAL);
    for (int fd : {listening, client, server})
        close(fd);
    unlink(name);
}

/*
 * The end of a long message is at an address that no program can have. A reader who comes while the
 * writer waits for room gets only what is in front of it.
 */
static void bad_address()
{
    static char data[100000], received[150000];
    const auto beyond = reinterpret_cast<std::uintptr_t>(data) | 0x80000000;

    for (std::size_t good : {20000, 40000, 70000}) {
        iovec pieces[] = {{data, good}, {reinterpret_cast<char *>(beyond), 30000}};
        const msghdr message = {.msg_iov = pieces, .msg_iovlen = 2};
        int ends[2];

        CHECK(socketpair(AF_UNIX, SOCK_STREAM, 0, ends) == 0);
        const pid_t writer = in_child([=] {
            close(ends[1]);
            memset(data, 'x', sizeof(data)); /* only what is in memory is taken from there */
            CHECK(sendmsg(ends[0], &message, 0) == -1 && errno == EFAULT);
        });
        close(ends[0]);
        poll(nullptr, 0, 20);
        std::size_t total = 0;
        for (ssize_t length; (length = read(ends[1], received, sizeof(received))) > 0;)
            total += length;
        CHECK(total <= good);
        expect_success(writer);
        close(ends[1]);
    }
}

int main()
{
    unlink(name);
    too_many();
    credentials();
    peers();
    nobody_accepts();
    waiting_connections();
    changed_ends();
    busy_server();
    listing();
    bad_address();
    return failed_checks != 0;
}
