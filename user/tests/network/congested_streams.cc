/* Routers on the way mark packets when they are nearly full. Then both ends slow down, and nothing
 * is lost. */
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

int main()
{
    const both_wires wires;
    const std::uint64_t agreed = counted(TCP_STAT_ECN_AGREED);
    const std::uint64_t marked = counted(TCP_STAT_ECN_CONGESTION),
                        resent = counted(TCP_STAT_RESENT);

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
