/* Addresses of interfaces, as the administrator sets them and everybody reads them; local ports. */
#include "as_user.h"
#include "check.h"
#include <arpa/inet.h>
#include <errno.h>
#include <initializer_list>
#include <net/if.h>
#include <string.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

static int network;

static sockaddr_in address(const char *text, in_port_t port = 0)
{
    sockaddr_in sin = {.sin_len = sizeof(sin), .sin_family = AF_INET, .sin_port = port};

    CHECK(inet_pton(AF_INET, text, &sin.sin_addr) == 1);
    return sin;
}

static ifreq about(const char *interface, const char *addr = nullptr)
{
    ifreq request = {};

    strlcpy(request.ifr_name, interface, sizeof(request.ifr_name));
    if (addr) {
        const sockaddr_in sin = address(addr);
        memcpy(&request.ifr_addr, &sin, sizeof(sin));
    }
    return request;
}

static int add(const char *interface, const char *addr, const char *mask)
{
    in_alias_request alias = {};

    strlcpy(alias.ifra_name, interface, sizeof(alias.ifra_name));
    alias.ifra_addr = address(addr);
    alias.ifra_mask = address(mask);
    return ioctl(network, IFIOC_ADDALIAS, &alias);
}

static int remove(const char *interface, const char *addr)
{
    ifreq request = about(interface, addr);
    return ioctl(network, IFIOC_DELADDR, &request);
}

/* What an interface answers as its first address, or its mask. */
static void expect(unsigned long question, const char *interface, const char *wanted)
{
    ifreq request = about(interface);
    char text[INET_ADDRSTRLEN] = "nothing";
    sockaddr_in sin;

    if (ioctl(network, question, &request) == 0) {
        memcpy(&sin, &request.ifr_addr, sizeof(sin));
        CHECK(sin.sin_len == sizeof(sin) && sin.sin_family == AF_INET && sin.sin_port == 0);
        inet_ntop(AF_INET, &sin.sin_addr, text, sizeof(text));
    }
    if (strcmp(text, wanted) != 0) {
        print(interface, " has ", text, ", not ", wanted);
        failed_checks++;
    }
}

static void check_addresses()
{
    expect(IFIOC_GETADDR, "lo0", "nothing");
    CHECK(remove("lo0", "127.0.0.1") == -1 && errno == EADDRNOTAVAIL);
    CHECK(add("lo0", "127.0.0.1", "255.0.0.0") == 0);
    CHECK(add("lo0", "10.1.2.3", "255.255.255.0") == 0);
    expect(IFIOC_GETADDR, "lo0", "127.0.0.1");
    expect(IFIOC_GETNETMASK, "lo0", "255.0.0.0");
    expect(IFIOC_GETBRDADDR, "lo0", "nothing");

    ifreq request = about("lo0", "127.0.0.2");
    CHECK(ioctl(network, IFIOC_SETADDR, &request) == 0); /* the first one only */
    expect(IFIOC_GETADDR, "lo0", "127.0.0.2");
    CHECK(remove("lo0", "127.0.0.1") == -1 && errno == EADDRNOTAVAIL);
    CHECK(remove("lo0", "127.0.0.2") == 0);
    expect(IFIOC_GETADDR, "lo0", "10.1.2.3");
    CHECK(remove("lo0", "10.1.2.3") == 0);
    expect(IFIOC_GETADDR, "lo0", "nothing");
    CHECK(add("none0", "10.1.2.3", "255.0.0.0") == -1 && errno == ENXIO);
}

static void check_permissions()
{
    constexpr uid_t root = 0, somebody = 100;

    CHECK(add("lo0", "127.0.0.1", "255.0.0.0") == 0);
    const auto change = [] { return add("lo0", "10.1.2.3", "255.0.0.0"); };
    const auto ask = [] {
        ifreq request = about("lo0");
        return ioctl(network, IFIOC_GETADDR, &request);
    };
    const auto take_away = [] { return remove("lo0", "127.0.0.1"); };
    expect_error(somebody, "an address is added", change, EPERM);
    expect_error(somebody, "an address is deleted", take_away, EPERM);
    expect_error(somebody, "the address is read", ask, 0);
    expect_error(root, "an address is added", change, 0);
    CHECK(remove("lo0", "10.1.2.3") == 0);
}

static int bind_to(int fd, const char *addr, in_port_t port)
{
    const sockaddr_in sin = address(addr, port);
    return bind(fd, reinterpret_cast<const sockaddr *>(&sin), sizeof(sin));
}

/* A datagram socket with an address, or -1. */
static int bound_socket(const char *addr, in_port_t port, int option = 0)
{
    const int fd = socket(AF_INET, SOCK_DGRAM, 0);
    const int on = 1;

    if (option)
        CHECK(setsockopt(fd, SOL_SOCKET, option, &on, sizeof(on)) == 0);
    if (bind_to(fd, addr, port) == 0)
        return fd;
    const int error = errno;
    close(fd);
    errno = error;
    return -1;
}

static in_port_t port_of(int fd)
{
    sockaddr_in sin = {};
    socklen_t length = sizeof(sin);

    CHECK(getsockname(fd, reinterpret_cast<sockaddr *>(&sin), &length) == 0);
    CHECK(length == sizeof(sin));
    return sin.sin_port;
}

static int bind_reserved()
{
    return bound_socket("127.0.0.1", 80);
}

static int bind_taken()
{
    return bound_socket("127.0.0.1", 8000, SO_SHAREPORT);
}

static void check_ports()
{
    CHECK(bound_socket("10.9.9.9", 0) == -1 && errno == EADDRNOTAVAIL);
    const int first = bound_socket("127.0.0.1", 0), second = bound_socket("127.0.0.1", 0);
    CHECK(port_of(first) >= 49152);
    CHECK(port_of(second) != port_of(first));
    CHECK(bound_socket("127.0.0.1", port_of(first)) == -1 && errno == EADDRINUSE);
    CHECK(bound_socket("0.0.0.0", port_of(first)) == -1 && errno == EADDRINUSE);
    const int third = socket(AF_INET, SOCK_DGRAM, 0); /* one refusal is not the end */
    CHECK(bind_to(third, "127.0.0.1", port_of(first)) == -1 && errno == EADDRINUSE);
    CHECK(bind_to(third, "127.0.0.1", 0) == 0);
    CHECK(bind_to(third, "127.0.0.1", 0) == -1 && errno == EINVAL);
    for (int fd : {first, second, third})
        close(fd);

    const int shared = bound_socket("0.0.0.0", 8000, SO_SHAREPORT);
    const int sharer = bound_socket("0.0.0.0", 8000, SO_SHAREPORT);
    CHECK(shared != -1 && sharer != -1);
    CHECK(bound_socket("0.0.0.0", 8000) == -1 && errno == EADDRINUSE);
    expect_error(100, "another user's port", bind_taken, EADDRINUSE);
    expect_error(100, "a reserved port", bind_reserved, EACCES);
    close(shared);
    close(sharer);
}

static int connect_to(int fd, const char *addr, in_port_t port)
{
    const sockaddr_in sin = address(addr, port);
    return connect(fd, reinterpret_cast<const sockaddr *>(&sin), sizeof(sin));
}

static bool is_at(const sockaddr_in &sin, const char *addr, in_port_t port)
{
    return sin.sin_addr == address(addr).sin_addr && sin.sin_port == port;
}

static void check_connections()
{
    sockaddr_in own = {}, peer = {};
    socklen_t length = sizeof(own);
    const int server = bound_socket("127.0.0.1", 8000), client = socket(AF_INET, SOCK_DGRAM, 0);

    /* The host's own first address, from a port that nobody named. */
    CHECK(connect_to(client, "127.0.0.1", 0) == -1 && errno == EADDRNOTAVAIL);
    CHECK(connect_to(client, "0.0.0.0", 8000) == 0);
    CHECK(getsockname(client, reinterpret_cast<sockaddr *>(&own), &length) == 0);
    CHECK(getpeername(client, reinterpret_cast<sockaddr *>(&peer), &length) == 0);
    CHECK(is_at(own, "127.0.0.1", own.sin_port) && own.sin_port >= 49152);
    CHECK(is_at(peer, "127.0.0.1", 8000));

    /* Some ways to choose a port need to know the other end. */
    const int algorithm = 3, late = socket(AF_INET, SOCK_DGRAM, 0);
    CHECK(setsockopt(late, IPPROTO_IP, IP_PORTALGO, &algorithm, sizeof(algorithm)) == 0);
    CHECK(bind_to(late, "127.0.0.1", 0) == 0);
    CHECK(port_of(late) == 0);
    CHECK(connect_to(late, "127.0.0.1", 8000) == 0);
    CHECK(port_of(late) >= 49152);

    /* Groups may be shared by all who agree. */
    const int member = bound_socket("224.1.2.3", 8000, SO_REUSEADDR);
    const int other = bound_socket("224.1.2.3", 8000, SO_REUSEADDR);
    CHECK(member != -1 && other != -1);
    CHECK(bound_socket("224.1.2.3", 8000) == -1 && errno == EADDRINUSE);
    for (int fd : {server, client, late, member, other})
        close(fd);
}

int main()
{
    network = socket(AF_INET, SOCK_DGRAM, 0);
    CHECK(network != -1);
    check_addresses();
    check_permissions();
    check_ports();
    check_connections();
    CHECK(remove("lo0", "127.0.0.1") == 0);
    close(network);
    return failed_checks != 0;
}
