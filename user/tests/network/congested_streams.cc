/*
 * Routers on the way mark packets when they are nearly full. Then both ends slow down, and nothing
 * is lost. Few network stacks know about that; this one also remembers connections that have ended.
 */
#include "measure.h"
#include "netinet/tcp/tcp_stat.h"
#include "wire_stream.h"

static std::uint64_t counted(tcp_stat what)
{
    std::uint64_t all[TCP_NSTATS] = {};
    std::size_t size = sizeof(all);
    int path[CTL_MAXNAME];
    sysctlnode node;
    const int length = find_setting("net.inet.tcp.stats", path, &node);
    CHECK(sysctl(path, length, all, &size, nullptr, 0) == 0);
    return all[what];
}

/*
 * The far end has ended a connection, and remembers it. Another one from the same port stands at
 * once all the same.
 */
static void connect_again()
{
    const sockaddr_in own = address(0, 1, 4000), far = address(0, 2, GREETING_PORT);
    constexpr int on = 1;

    for (int i = 0; i < 5; i++) {
        const int fd = socket(AF_INET, SOCK_STREAM, 0);
        char text[20];
        CHECK(setsockopt(fd, SOL_SOCKET, SO_REUSEADDR, &on, sizeof(on)) == 0);
        CHECK(bind(fd, generic(own), sizeof(own)) == 0);
        const int before = milliseconds();
        CHECK(connect(fd, generic(far), sizeof(far)) == 0);
        CHECK(milliseconds() - before < 500);
        while (read(fd, text, sizeof(text)) > 0) {
        }
        close(fd);
        poll(nullptr, 0, 100);
    }
}

int main()
{
    const both_wires wires;
    const std::uint64_t agreed = counted(TCP_STAT_ECN_AGREED);
    const std::uint64_t marked = counted(TCP_STAT_ECN_CONGESTION),
                        resent = counted(TCP_STAT_RESENT);

    connect_again();
    set("net.inet.tcp.ecn.enable", 1);
    CHECK(command("run echo 1 >/proc/sys/net/ipv4/tcp_ecn") == 0);
    command("congest 20");
    there_and_back(connect_to_far_end(ECHO_PORT), 500000, 1);
    there_and_back(be_connected(), 500000, 2);
    CHECK(counted(TCP_STAT_ECN_AGREED) == agreed + 2);
    CHECK(counted(TCP_STAT_ECN_CONGESTION) > marked);
    CHECK(counted(TCP_STAT_RESENT) == resent);

    command("congest 0");
    set("net.inet.tcp.ecn.enable", 0);
    forget_connections();
    return failed_checks != 0;
}
