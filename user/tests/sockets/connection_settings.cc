/* What programs can set and learn about TCP connections. */
#include "abi/pcbinfo.h"
#include "children.h"
#include "connection.h"
#include "measure.h"
#include "settings.h"
#include <errno.h>
#include <initializer_list>
#include <netinet/tcp.h>
#include <sys/sysctl.h>

// An error comes back as a negative number, so one result carries either the value or the reason.
// That works because the values expected here are not negative.
static int option(int fd, int name)
{
    int value = -1;
    socklen_t length = sizeof(value);
    return getsockopt(fd, IPPROTO_TCP, name, &value, &length) == 0 ? value : -errno;
}

// Unlike option, this gives the error number itself, positive, and 0 for success.
static int set_option(int fd, int name, int value)
{
    return setsockopt(fd, IPPROTO_TCP, name, &value, sizeof(value)) == 0 ? 0 : errno;
}

static void options()
{
    const connection c;
    tcp_info info;
    socklen_t length = sizeof(info);

    CHECK(option(c.near, TCP_NODELAY) == 0 && set_option(c.near, TCP_NODELAY, 1) == 0);
    // Set with 1, the option reads back as 4. A caller may test it for not being 0, but a
    // comparison with 1 would fail.
    CHECK(option(c.near, TCP_NODELAY) == 4);
    // The segment size of a connection can be lowered but not raised: one byte more than the
    // present size is refused. It has to be above 1000 at first, so that 1000 is a real reduction.
    const int most = option(c.near, TCP_MAXSEG);
    CHECK(most > 1000 && set_option(c.near, TCP_MAXSEG, most + 1) == EINVAL);
    CHECK(set_option(c.near, TCP_MAXSEG, 1000) == 0 && option(c.near, TCP_MAXSEG) == 1000);
    // These must be greater than 0, so 0 and a negative number are both tried before a value that
    // has to be kept.
    for (const int name : {TCP_KEEPIDLE, TCP_KEEPINTVL, TCP_KEEPCNT, TCP_KEEPINIT}) {
        CHECK(set_option(c.near, name, 0) == EINVAL && set_option(c.near, name, -1) == EINVAL);
        CHECK(set_option(c.near, name, 77) == 0 && option(c.near, name) == 77);
    }
    CHECK(option(c.near, 99) == -ENOPROTOOPT);

    CHECK(write(c.near, "hello", 5) == 5);
    CHECK(getsockopt(c.near, IPPROTO_TCP, TCP_INFO, &info, &length) == 0);
    CHECK(length == sizeof(info) && info.tcpi_state == TCPS_ESTABLISHED);
    CHECK(info.tcpi_options == (TCPI_OPT_TIMESTAMPS | TCPI_OPT_SACK | TCPI_OPT_WSCALE));
    // The timeout is in microseconds: at least one second and less than ten. The segment size has
    // to reflect the 1000 that was set above.
    CHECK(info.tcpi_rto >= 1000000 && info.tcpi_rto < 10000000 && info.tcpi_snd_mss < 1000);
}

/* What is set before there is a connection, on either side. */
static void options_of_listener()
{
    static constexpr struct {
        int level, name, value;
    } cases[] = {
        {IPPROTO_TCP, TCP_KEEPIDLE, 71}, {IPPROTO_TCP, TCP_KEEPINTVL, 72},
        {IPPROTO_TCP, TCP_KEEPCNT, 73},  {IPPROTO_TCP, TCP_KEEPINIT, 74},
        {IPPROTO_TCP, TCP_MAXSEG, 300},  {IPPROTO_IP, IP_TTL, 75},
        {IPPROTO_IP, IP_TOS, 16},        {IPPROTO_IP, IP_MINTTL, 5},
    };
    // The accepted socket gets no settings of its own. It can only have them from the listener, so
    // the listener is given them before the connection is made.
    sockaddr_in where;
    const int listener = make_listener(&where), near = socket(AF_INET, SOCK_STREAM, 0);

    for (const auto &one : cases) {
        CHECK(setsockopt(listener, one.level, one.name, &one.value, sizeof(int)) == 0);
        CHECK(setsockopt(near, one.level, one.name, &one.value, sizeof(int)) == 0);
    }
    // The kernel completes the connection for a listening socket by itself, so one process can
    // connect first and accept afterwards without blocking.
    CHECK(connect(near, general(where), sizeof(where)) == 0);
    const int far = accept(listener, nullptr, nullptr);
    for (const auto &one : cases) {
        // The near end shows that connecting keeps what was set, the far end that accept passes on
        // the listener's values. No case uses -1, so a value left untouched would be noticed.
        for (const int fd : {near, far}) {
            int value = -1;
            socklen_t length = sizeof(value);
            CHECK(getsockopt(fd, one.level, one.name, &value, &length) == 0 && value == one.value);
        }
    }
    close(near);
    close(far);
    close(listener);
}

static void settings()
{
    // In each row the bad number must be refused and the good one accepted. The good one stays in
    // force for the tests that follow. Where a name stands twice, both a number too low and one
    // too high are tried.
    struct {
        const char *name;
        int bad, good;
    } constexpr cases[] = {
        {"net.inet.tcp.mssdflt", 31, 536},          {"net.inet.tcp.init_win", 11, 4},
        {"net.inet.tcp.init_win", -1, 4},           {"net.inet.tcp.keepidle", 0, 14400},
        {"net.inet.tcp.keepidle", 42949673, 14400}, {"net.inet.tcp.syn_bucket_limit", 0, 105},
        {"net.inet.tcp.delack_ticks", -1, 20},      {"net.inet.tcp.cwm_burstsize", -5, 4},
    };
    int path[CTL_MAXNAME];
    sysctlnode node;
    char name[20];
    size_t length = sizeof(name);

    for (const auto &one : cases)
        CHECK(change_setting(one.name, one.bad) == EINVAL &&
              change_setting(one.name, one.good) == 0);

    const int depth = find_setting("net.inet.tcp.congctl.selected", path, &node);
    // The lengths count the null at the end: 6 for five letters, 8 for "newreno". A name that the
    // kernel does not offer is refused, and the next write shows that the setting still works.
    CHECK(sysctl(path, depth, nullptr, nullptr, "vegas", 6) == -1 && errno == EINVAL);
    CHECK(sysctl(path, depth, nullptr, nullptr, "cubic", 6) == 0);
    CHECK(sysctl(path, depth, name, &length, nullptr, 0) == 0 && strcmp(name, "cubic") == 0);
    // The connections of the later tests use this choice, not the "cubic" from above.
    CHECK(sysctl(path, depth, nullptr, nullptr, "newreno", 8) == 0);
}

/* Sockets begin with what they may have where that is less than the usual size. */
static void more_than_buffers_may_have()
{
    // The least sizes are eight ninths of the value set, rounded down: 16384 * 8 / 9 = 14563 and
    // 262144 * 8 / 9 = 233016. The first row must put its usual value back before the second runs,
    // or the limit of 16384 would still hold when recvspace asks for 262144.
    static const struct {
        const char *name;
        int value, usual, least;
    } cases[] = {
        {"kern.sbmax", 16384, 262144, 14563},
        {"net.inet.tcp.recvspace", 262144, 32768, 233016},
    };
    sockaddr_in where;
    const int listener = make_listener(&where);

    for (const auto &one : cases) {
        int pair[2], size = 0;
        socklen_t length = sizeof(size);
        char text[5];

        set(one.name, one.value);
        // The near socket is made after the change, so its receive buffer shows the size that new
        // sockets begin with.
        const int near = connect_to(where), far = accept(listener, nullptr, nullptr);
        CHECK(write(near, "hello", 5) == 5 && read(far, text, 5) == 5);
        CHECK(getsockopt(near, SOL_SOCKET, SO_RCVBUF, &size, &length) == 0 && size >= one.least);
        // Other kinds of sockets have default sizes of their own, and making them must not fail
        // under the changed setting either. The raw ones need the rights of root.
        const int others[] = {socket(AF_INET, SOCK_DGRAM, 0), socket(AF_LOCAL, SOCK_DGRAM, 0),
                              socket(AF_INET, SOCK_RAW, 1), socket(AF_ROUTE, SOCK_RAW, 0)};
        for (const int fd : others)
            CHECK(fd >= 0 && close(fd) == 0);
        CHECK(socketpair(AF_LOCAL, SOCK_STREAM, 0, pair) == 0);
        close(pair[0]);
        close(pair[1]);
        close(near);
        close(far);
        set(one.name, one.usual);
    }
    close(listener);
}

/* What a host sends to itself bears its checksums, if somebody wants that. */
static void checksums_at_home()
{
    constexpr const char *switches[] = {"net.inet.ip.do_loopback_cksum",
                                        "net.inet.tcp.do_loopback_cksum"};
    char data[5];

    for (const char *name : switches)
        CHECK(change_setting(name, 1) == 0);
    {
        // The connection is made after both switches are on, so its opening segments are covered
        // too. The block ends it before they are turned off.
        const connection c;
        CHECK(write(c.near, "hello", 5) == 5);
        CHECK(read(c.far, data, 5) == 5 && memcmp(data, "hello", 5) == 0);
    }
    for (const char *name : switches)
        CHECK(change_setting(name, 0) == 0);
}

/* A large piece does not wait until somebody has acknowledged the little one before it. */
static void header_and_body()
{
    static char data[8000];
    const connection c;
    const int start = milliseconds();

    // Nobody reads until both writes are done, so the 8200 bytes must fit into the buffers;
    // otherwise this single process would block here.
    CHECK(write(c.near, data, 200) == 200 && write(c.near, data, sizeof(data)) == sizeof(data));
    CHECK(recv(c.far, data, 200, MSG_WAITALL) == 200);
    CHECK(recv(c.far, data, sizeof(data), MSG_WAITALL) == sizeof(data));
    // If the large piece waited for a delayed acknowledgement of the 200 bytes, that delay would
    // show up in this time.
    CHECK(milliseconds() - start < 100);
}

/* The window gets small beside the segments of this way. It is used all the same. */
static void smaller_buffer()
{
    static char data[200000];
    const connection c;
    // At least 200000 / 8000 = 25 full buffers have to pass. The limit of 500 ms leaves about 20
    // ms for each, too little if the sender waited for a timer every time.
    const int size = 8000, start = milliseconds();

    CHECK(setsockopt(c.far, SOL_SOCKET, SO_RCVBUF, &size, sizeof(size)) == 0);
    // The data is far larger than the receive buffer, so the writer needs its own process. It is
    // waited for only after the reading, since it could otherwise block for good.
    const pid_t writer =
        in_child([&] { CHECK(write(c.near, data, sizeof(data)) == sizeof(data)); });
    CHECK(recv(c.far, data, sizeof(data), MSG_WAITALL) == sizeof(data));
    CHECK(milliseconds() - start < 500);
    expect_success(writer);
}

/* The record of a socket, by its port. */
static pcbinfo find_listed(unsigned port)
{
    // There is room for 50 records; a connection that the kernel lists after those is not found.
    static pcbinfo all[50];
    int path[CTL_MAXNAME];
    sysctlnode node;
    size_t size = sizeof(all);
    const int depth = find_setting("net.inet.tcp.pcblist", path, &node);

    // The list takes four more numbers after its own path: two zeros, the size of one record and
    // the most records wanted.
    path[depth] = path[depth + 1] = 0;
    path[depth + 2] = sizeof(pcbinfo);
    path[depth + 3] = 50;
    CHECK(sysctl(path, depth + 4, all, &size, nullptr, 0) == 0 && size % sizeof(pcbinfo) == 0);
    // The call has replaced size by the number of bytes filled in, so the division gives the
    // records present. Ports are compared in network byte order, as getsockname delivers them.
    for (unsigned i = 0; i < size / sizeof(pcbinfo); i++) {
        if (reinterpret_cast<const sockaddr_in &>(all[i].pi_src).sin_port == port)
            return all[i];
    }
    // An empty record has protocol 0, so the caller's checks fail when nothing was found.
    return {};
}

static void listed_and_dropped()
{
    const connection c;
    sockaddr_in ends[2];
    socklen_t length = sizeof(sockaddr_in);
    tcp_ends both = {};
    int path[CTL_MAXNAME];
    sysctlnode node;
    unsigned uid = 77;
    size_t size = sizeof(uid);
    char byte;

    CHECK(getsockname(c.near, reinterpret_cast<sockaddr *>(&ends[0]), &length) == 0);
    CHECK(getpeername(c.near, reinterpret_cast<sockaddr *>(&ends[1]), &length) == 0);
    const pcbinfo info = find_listed(ends[0].sin_port);
    CHECK(info.pi_tstate == TCPS_ESTABLISHED && info.pi_protocol == IPPROTO_TCP);
    CHECK(reinterpret_cast<const sockaddr_in &>(info.pi_dst).sin_port == ends[1].sin_port);

    // The pair describes the connection as the near socket sees it: its peer is foreign, its own
    // address local. Swapped, it would name the far socket, and the two errors expected below
    // would change places.
    memcpy(both.te_foreign, &ends[1], sizeof(ends[1]));
    memcpy(both.te_local, &ends[0], sizeof(ends[0]));
    int depth = find_setting("net.inet.tcp.ident", path, &node);
    // The pair goes in as the new value while the owner comes out as the old one. Starting uid at
    // 77 shows whether the kernel has written it.
    CHECK(sysctl(path, depth, &uid, &size, &both, sizeof(both)) == 0 && uid == getuid());
    depth = find_setting("net.inet.tcp.drop", path, &node);
    CHECK(sysctl(path, depth, nullptr, nullptr, &both, sizeof(both)) == 0);
    // The dropped side learns that its own system ended the connection; the other side receives a
    // reset.
    CHECK(read(c.near, &byte, 1) == -1 && errno == ECONNABORTED);
    CHECK(read(c.far, &byte, 1) == -1 && errno == ECONNRESET);
    // The same pair no longer names a connection, so a second drop finds nothing.
    CHECK(sysctl(path, depth, nullptr, nullptr, &both, sizeof(both)) == -1 && errno == ESRCH);
}

int main()
{
    have_loopback();
    options();
    options_of_listener();
    settings();
    more_than_buffers_may_have();
    checksums_at_home();
    header_and_body();
    smaller_buffer();
    listed_and_dropped();
    forget_connections();
    return failed_checks != 0;
}
