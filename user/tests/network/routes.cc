/* Programs change routes, list them, and watch what others change. */
#include "as_user.h"
#include "check.h"
#include "random.h"
#include <arpa/inet.h>
#include <fcntl.h>
#include <net/if.h>
#include <net/route.h>
#include <poll.h>
#include <stdlib.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <sys/sysctl.h>
#include <sys/time.h>

static int routing; /* speaks and hears */
static int via = 1; /* the interface of new routes: lo0 */

static sockaddr_in address(std::uint32_t number)
{
    return {.sin_len = sizeof(sockaddr_in), .sin_family = AF_INET, .sin_addr = {number}};
}

static std::uint32_t address_in(const rt_msghdr &rtm, int index)
{
    const sockaddr *sa = route_address(&rtm, index);
    sockaddr_in sin = {};

    if (sa)
        memcpy(&sin, sa, sa->sa_len < sizeof(sin) ? sa->sa_len : sizeof(sin));
    return sin.sin_addr.s_addr;
}

/* About a network, or with 33 bits a host. */
static route_message message_about(int type, std::uint32_t destination, int bits)
{
    const sockaddr_in to = address(destination), mask = address(bits ? ~0u << (32 - bits) : 0);
    const sockaddr_dl gateway = {
        .sdl_len = sizeof(gateway), .sdl_family = AF_LINK, .sdl_index = std::uint16_t(via)};
    route_message message(type);

    message.rtm.rtm_flags = bits > 32 ? RTF_UP | RTF_HOST : RTF_UP;
    message.rtm.rtm_seq = 77;
    message.add(RTAX_DST, &to, sizeof(to));
    if (type == RTM_ADD)
        message.add(RTAX_GATEWAY, &gateway, sizeof(gateway));
    if (bits <= 32)
        message.add(RTAX_NETMASK, &mask, sizeof(mask));
    return message;
}

/* 0, or the error. */
static int send(const route_message &message)
{
    return write(routing, &message, message.rtm.rtm_msglen) == message.rtm.rtm_msglen ? 0 : errno;
}

static int ask(int type, std::uint32_t destination, int bits)
{
    return send(message_about(type, destination, bits));
}

/* The next message, of whatever type; but not what older programs are told of an address. */
static bool receive(int fd, route_message *message)
{
    pollfd readable = {.fd = fd, .events = POLLIN};

    while (poll(&readable, 1, 1000) == 1 && read(fd, message, sizeof(*message)) > 0) {
        const int type = message->rtm.rtm_type;
        if (type != RTM_ONEWADDR && type != RTM_ODELADDR && type != RTM_OCHGADDR)
            return true;
    }
    return false;
}

/* The next one of this type; the others are for somebody else. */
static bool receive(int fd, int type, route_message *message)
{
    while (receive(fd, message)) {
        if (message->rtm.rtm_type == type)
            return true;
    }
    return false;
}

static bool is_silent(int fd)
{
    pollfd readable = {.fd = fd, .events = POLLIN};
    return poll(&readable, 1, 20) == 0;
}

static void forget_messages(int fd)
{
    route_message message;
    while (!is_silent(fd))
        (void)!read(fd, &message, sizeof(message));
}

static int open_routing()
{
    const int fd = socket(AF_ROUTE, SOCK_RAW, 0);
    CHECK(fd >= 0);
    return fd;
}

static void change()
{
    route_message answer, request = message_about(RTM_ADD, 0x4d010203, 8);
    timeval now;

    gettimeofday(&now, nullptr);
    request.rtm.rtm_inits = RTV_MTU | RTV_EXPIRE;
    request.rtm.rtm_rmx.rmx_mtu = 1234;
    request.rtm.rtm_rmx.rmx_expire = now.tv_sec + 100;
    CHECK(send(request) == 0);
    CHECK(receive(routing, RTM_ADD, &answer) && answer.rtm.rtm_errno == 0);
    CHECK(answer.rtm.rtm_pid == getpid() && answer.rtm.rtm_seq == 77);
    CHECK(answer.rtm.rtm_flags & RTF_DONE);
    CHECK(ask(RTM_ADD, 0x4d000000, 8) == EEXIST);
    CHECK(receive(routing, RTM_ADD, &answer) && answer.rtm.rtm_errno == EEXIST);

    /* The best route to a host, with its interface. */
    request = message_about(RTM_GET, 0x4d050607, 33);
    request.rtm.rtm_addrs |= RTA_IFP;
    CHECK(send(request) == 0 && receive(routing, RTM_GET, &answer));
    CHECK(address_in(answer.rtm, RTAX_DST) == 0x4d000000);
    CHECK(address_in(answer.rtm, RTAX_NETMASK) == 0xff000000);
    CHECK(answer.rtm.rtm_index == via && answer.rtm.rtm_rmx.rmx_mtu == 1234);
    CHECK(answer.rtm.rtm_rmx.rmx_expire - now.tv_sec - 99 <= 2);
    auto *dl = reinterpret_cast<const sockaddr_dl *>(route_address(&answer.rtm, RTAX_IFP));
    CHECK(dl && dl->sdl_nlen == 3 && memcmp(dl->sdl_data, "lo0", 3) == 0);

    /* Changes want the very route, and leave what they do not name. */
    CHECK(ask(RTM_CHANGE, 0x4d000000, 9) == ESRCH);
    CHECK(ask(RTM_CHANGE, 0x4d050607, 33) == ESRCH);
    CHECK(ask(RTM_CHANGE, 0x4d000000, 33) == ETOOMANYREFS);
    request = message_about(RTM_CHANGE, 0x4d000000, 8);
    request.rtm.rtm_inits = RTV_RTT;
    request.rtm.rtm_rmx.rmx_rtt = 5;
    request.rtm.rtm_rmx.rmx_locks = RTV_RTT | RTV_MTU;
    CHECK(send(request) == 0);
    CHECK(ask(RTM_GET, 0x4d000000, 8) == 0 && receive(routing, RTM_GET, &answer));
    CHECK(answer.rtm.rtm_rmx.rmx_rtt == 5 && answer.rtm.rtm_rmx.rmx_mtu == 1234);
    CHECK(answer.rtm.rtm_rmx.rmx_locks == RTV_RTT);

    CHECK(ask(RTM_DELETE, 0x4d000000, 9) == ESRCH);
    CHECK(ask(RTM_DELETE, 0x4d000000, 8) == 0);
    CHECK(ask(RTM_DELETE, 0x4d000000, 8) == ESRCH);
    CHECK(ask(RTM_GET, 0x4d000000, 8) == ESRCH);

    /* A host, however it was entered. */
    for (const int bits : {32, 33}) {
        CHECK(ask(RTM_ADD, 0x4d010203, bits) == 0);
        CHECK(ask(RTM_DELETE, 0x4d010203, 33) == 0);
        CHECK(ask(RTM_DELETE, 0x4d010203, 33) == ESRCH);
    }
    forget_messages(routing);
}

/* Programs may leave out the zeroes at the end. */
static void short_addresses()
{
    constexpr std::uint8_t network[] = {5, AF_INET, 0, 0, 78}, mask[] = {5, 0, 0, 0, 0xff};
    const sockaddr_dl gateway = {
        .sdl_len = 8, .sdl_family = AF_LINK, .sdl_index = std::uint16_t(via)};
    route_message message(RTM_ADD), answer;

    message.add(RTAX_DST, network, sizeof(network));
    message.add(RTAX_GATEWAY, &gateway, 8);
    message.add(RTAX_NETMASK, mask, sizeof(mask));
    message.rtm.rtm_msglen -= 3; /* even of the last one's padding */
    CHECK(send(message) == 0);
    CHECK(ask(RTM_GET, 0x4e010203, 33) == 0 && receive(routing, RTM_GET, &answer));
    CHECK(address_in(answer.rtm, RTAX_DST) == 0x4e000000);
    CHECK(ask(RTM_DELETE, 0x4e000000, 8) == 0);
}

static void refuse()
{
    static constexpr struct {
        const char *what;
        int error;
        void (*spoil)(route_message *);
    } cases[] = {
        {"a length that is not true", EINVAL, [](route_message *m) { m->rtm.rtm_msglen += 8; }},
        {"another version", EPROTONOSUPPORT, [](route_message *m) { m->rtm.rtm_version = 3; }},
        {"an unknown type", EOPNOTSUPP, [](route_message *m) { m->rtm.rtm_type = 9; }},
        {"no addresses", EINVAL, [](route_message *m) { *m = route_message(m->rtm.rtm_type); }},
        {"an address that is not there", EINVAL,
         [](route_message *m) { m->rtm.rtm_addrs |= RTA_AUTHOR; }},
        {"a kind of address that there is not", EINVAL,
         [](route_message *m) { m->rtm.rtm_addrs |= 0x200; }},
        {"the longest address", EINVAL, [](route_message *m) { m->addresses[0] = char(255); }},
        {"an address beyond the end", EINVAL, [](route_message *m) { m->addresses[48] = 17; }},
        {"an address longer than its family's", EINVAL,
         [](route_message *m) {
             const char gateway[32] = {32, AF_INET};
             *m = route_message(RTM_ADD);
             m->add(RTAX_DST, gateway, sizeof(gateway));
             m->add(RTAX_GATEWAY, gateway, 16);
         }},
        {"a netmask longer than the address", EINVAL,
         [](route_message *m) {
             const char mask[28] = {28};
             m->rtm.rtm_msglen -= 16;
             m->add(RTAX_NETMASK, mask, sizeof(mask));
         }},
        {"a link-level address with too many parts", EINVAL,
         [](route_message *m) { m->addresses[16 + 6] = 25; }},
        {"an unknown family", EINVAL, [](route_message *m) { m->addresses[1] = 37; }},
        {"a family without routes", ESRCH, [](route_message *m) { m->addresses[1] = AF_INET6; }},
        {"no gateway", EINVAL,
         [](route_message *m) {
             *m = message_about(RTM_DELETE, 0x4f000000, 8);
             m->rtm.rtm_type = RTM_ADD;
         }},
    };
    route_message answer;

    for (const auto &c : cases) {
        route_message message = message_about(RTM_ADD, 0x4f000000, 8);
        const int length = message.rtm.rtm_msglen;
        c.spoil(&message);
        const bool lies = message.rtm.rtm_msglen == length + 8;
        const int error =
            lies ? (write(routing, &message, length) == -1 ? errno : 0) : send(message);
        if (error != c.error) {
            print(c.what, ": error ", error, ", not ", c.error);
            failed_checks++;
        }
        /* Everybody hears of it. */
        CHECK(receive(routing, message.rtm.rtm_type, &answer));
        CHECK(lies || answer.rtm.rtm_errno == c.error);
    }
    CHECK(write(routing, &cases, sizeof(rt_msghdr) - 1) == -1 && errno == EINVAL);
    CHECK(write(routing, &cases, 3) == -1 && errno == ENOBUFS);
    forget_messages(routing);
    expect_error(
        1000, "adding a route", [] { return ask(RTM_ADD, 0x4f000000, 8) ? -1 : 0; }, EACCES);
    expect_error(
        1000, "asking for one", [] { return ask(RTM_GET, 0x4f000000, 33) ? -1 : 0; }, ESRCH);
    forget_messages(routing);
}

/* The kernel's list of routes through lo0 below 80.0.0.0/7, which must be in order. */
static int count_listed(const char *list, std::size_t size)
{
    std::uint32_t last = 0;
    int count = 0;

    for (const char *at = list; at < list + size;) {
        auto *rtm = reinterpret_cast<const rt_msghdr *>(at);
        CHECK(rtm->rtm_type == RTM_GET && rtm->rtm_msglen >= sizeof(*rtm));
        at += rtm->rtm_msglen;
        const std::uint32_t destination = address_in(*rtm, RTAX_DST);
        if (destination >> 25 != 0x50000000 >> 25)
            continue;
        CHECK(destination > last && rtm->rtm_index == via);
        last = destination;
        count++;
    }
    return count;
}

static void list()
{
    constexpr int routes = 60;
    const int path[] = {CTL_NET, AF_ROUTE, 0, 0, NET_RT_DUMP, 0};
    const int of_flag[] = {CTL_NET, AF_ROUTE, 0, AF_INET, NET_RT_FLAGS, RTF_BROADCAST};
    static char all[16384];
    std::size_t size = 0, needed = 0, little = 1000;

    for (int i = 0; i < routes; i++)
        CHECK(ask(RTM_ADD, 0x50000000 + (i * 37 % routes << 17), 15) == 0);
    CHECK(sysctl(path, 6, nullptr, &size, nullptr, 0) == 0);
    needed = sizeof(all);
    CHECK(sysctl(path, 6, all, &needed, nullptr, 0) == 0);
    CHECK(size > needed && size < needed * 12 / 10);
    CHECK(count_listed(all, needed) == routes);
    /* Whole messages only. */
    CHECK(sysctl(path, 6, all, &little, nullptr, 0) == -1 && errno == ENOMEM);
    CHECK(little > 0 && little <= 1000);
    CHECK(count_listed(all, little) < 1000 / int(sizeof(rt_msghdr)));
    size = sizeof(all);
    CHECK(sysctl(of_flag, 6, all, &size, nullptr, 0) == 0 && size == 0);
    CHECK(sysctl(path, 5, all, &size, nullptr, 0) == -1 && errno == EINVAL);
    for (int i = 0; i < routes; i++)
        CHECK(ask(RTM_DELETE, 0x50000000 + (i << 17), 15) == 0);
    forget_messages(routing);
}

static void watch()
{
    constexpr std::uint8_t wanted[] = {RTM_ADD, RTM_MISS}, unknown[] = {RTM_ADD, 32};
    const sockaddr_in missed = address(0x52000001);
    static char many[31 * 16];
    const int watcher = open_routing();
    const int off = 0, on = 1;
    route_message message;

    for (int i = 0; i < 31; i++)
        memcpy(many + i * 16, &missed, sizeof(missed));
    auto set = [=](int option, const void *value, socklen_t size) {
        return setsockopt(watcher, AF_ROUTE, option, value, size) == 0 ? 0 : errno;
    };
    CHECK(set(RO_MSGFILTER, unknown, sizeof(unknown)) == EOVERFLOW);
    CHECK(set(RO_MSGFILTER, wanted, sizeof(wanted)) == 0);
    CHECK(set(RO_MISSFILTER, many, sizeof(many)) == ENOBUFS);
    CHECK(set(RO_MISSFILTER, many, 20) == EINVAL);
    CHECK(set(RO_MISSFILTER, many, 16) == 0);
    CHECK(set(3, many, 16) == ENOPROTOOPT);

    /* Who sent a request does not have to hear of it; others do. */
    CHECK(setsockopt(routing, SOL_SOCKET, SO_LOOPBACKCOPY, &off, sizeof(off)) == 0);
    CHECK(ask(RTM_ADD, 0x53000000, 8) == 0);
    CHECK(ask(RTM_DELETE, 0x53000000, 8) == 0);
    CHECK(is_silent(routing));
    CHECK(receive(watcher, RTM_ADD, &message));
    CHECK(address_in(message.rtm, RTAX_DST) == 0x53000000 && message.rtm.rtm_pid == getpid());
    CHECK(is_silent(watcher));
    close(watcher);
    CHECK(ask(RTM_GET, 0x53000000, 8) == ESRCH); /* which nobody hears */
    CHECK(setsockopt(routing, SOL_SOCKET, SO_LOOPBACKCOPY, &on, sizeof(on)) == 0);
}

static void watch_interfaces()
{
    const int watcher = open_routing();
    ifreq request = {.ifr_name = "lo7"};
    route_message message;
    auto *announced = reinterpret_cast<const if_announcemsghdr *>(&message);
    auto *state = reinterpret_cast<const if_msghdr *>(&message);

    CHECK(ioctl(watcher, IFIOC_CLONE_CREATE, &request) == 0);
    CHECK(receive(watcher, RTM_IFANNOUNCE, &message));
    CHECK(strcmp(announced->ifan_name, "lo7") == 0 && announced->ifan_what == IFAN_ARRIVAL);
    const int index = announced->ifan_index;
    CHECK(ioctl(watcher, IFIOC_GETFLAGS, &request) == 0);
    request.ifr_flags |= IFF_UP;
    CHECK(ioctl(watcher, IFIOC_SETFLAGS, &request) == 0);
    CHECK(receive(watcher, RTM_IFINFO, &message));
    CHECK(state->ifm_index == index && state->ifm_flags & IFF_UP);
    CHECK(state->ifm_data.ifi_type == IFT_LOOP);
    forget_messages(watcher);
    request.ifr_mtu = 1234;
    CHECK(ioctl(watcher, IFIOC_SETMTU, &request) == 0);
    CHECK(receive(watcher, RTM_IFINFO, &message) && state->ifm_data.ifi_mtu == 1234);

    /* No route without its address. */
    in_alias_request alias = {.ifra_name = "lo7", .ifra_addr = address(0x54010203)};
    const int network = socket(AF_INET, SOCK_DGRAM, 0);
    forget_messages(watcher);
    CHECK(ioctl(network, IFIOC_ADDALIAS, &alias) == 0);
    CHECK(receive(watcher, &message) && message.rtm.rtm_type == RTM_NEWADDR);
    CHECK(address_in(message.rtm, RTAX_IFA) == 0x54010203);
    CHECK(receive(watcher, &message) && message.rtm.rtm_type == RTM_ADD);
    CHECK(address_in(message.rtm, RTAX_DST) == 0x54010203);
    CHECK(ioctl(network, IFIOC_DELADDR, &alias) == 0);
    CHECK(receive(watcher, &message) && message.rtm.rtm_type == RTM_DELETE);
    CHECK(receive(watcher, &message) && message.rtm.rtm_type == RTM_DELADDR);
    close(network);

    CHECK(ioctl(watcher, IFIOC_CLONE_DESTROY, &request) == 0);
    CHECK(receive(watcher, RTM_IFANNOUNCE, &message));
    CHECK(announced->ifan_index == index && announced->ifan_what == IFAN_DEPARTURE);
    close(watcher);
}

/* An interface's neighbour is a route to a link-level address. */
static void neighbours()
{
    const int of_neighbours[] = {CTL_NET, AF_ROUTE, 0, AF_INET, NET_RT_FLAGS, RTF_LLINFO};
    const sockaddr_in neighbour = address(0x55000005);
    ifreq request = {.ifr_name = "wire0"};
    static char list[1024];
    std::size_t size = sizeof(list);
    route_message answer;

    CHECK(ioctl(routing, IFIOC_CLONE_CREATE, &request) == 0);
    CHECK(ioctl(routing, IFIOC_GETINDEX, &request) == 0);
    via = request.ifr_index;
    auto ask_about = [=](int type, int flags) {
        const sockaddr_dl gateway = {.sdl_len = sizeof(gateway),
                                     .sdl_family = AF_LINK,
                                     .sdl_index = std::uint16_t(via),
                                     .sdl_nlen = 5,
                                     .sdl_data = {'w', 'i', 'r', 'e', '0'}};
        route_message message(type);
        message.rtm.rtm_flags = flags;
        message.add(RTAX_DST, &neighbour, sizeof(neighbour));
        if (type != RTM_GET)
            message.add(RTAX_GATEWAY, &gateway, sizeof(gateway));
        return send(message);
    };
    CHECK(ask_about(RTM_ADD, RTF_HOST) == ENOMEM); /* no route leads there */
    CHECK(ask(RTM_ADD, 0x55000000, 8) == 0);
    CHECK(ask_about(RTM_GET, RTF_LLINFO) == ESRCH);
    CHECK(ask_about(RTM_ADD, RTF_HOST) == 0);
    CHECK(ask_about(RTM_ADD, RTF_HOST) == EEXIST);
    forget_messages(routing);
    CHECK(ask_about(RTM_GET, RTF_LLINFO) == 0 && receive(routing, RTM_GET, &answer));
    CHECK((answer.rtm.rtm_flags & (RTF_LLINFO | RTF_STATIC)) == (RTF_LLINFO | RTF_STATIC));
    CHECK(answer.rtm.rtm_addrs == (RTA_DST | RTA_GATEWAY));
    CHECK(address_in(answer.rtm, RTAX_DST) == 0x55000005);

    auto *listed = reinterpret_cast<const rt_msghdr *>(list);
    CHECK(sysctl(of_neighbours, 6, list, &size, nullptr, 0) == 0 && size == listed->rtm_msglen);
    CHECK(address_in(*listed, RTAX_DST) == 0x55000005 && listed->rtm_index == via);
    CHECK(listed->rtm_flags == (RTF_UP | RTF_HOST | RTF_LLINFO | RTF_CLONED | RTF_STATIC));

    CHECK(ask_about(RTM_DELETE, RTF_LLINFO) == 0);
    CHECK(ask_about(RTM_DELETE, RTF_LLINFO) == ENOENT);
    /* The rest goes with the interface. */
    CHECK(ask_about(RTM_ADD, RTF_HOST) == 0);
    CHECK(ioctl(routing, IFIOC_CLONE_DESTROY, &request) == 0);
    CHECK(ask(RTM_GET, 0x55000000, 8) == ESRCH);
    via = 1;
    forget_messages(routing);
}

/* Delete the routes at the front of the list, and tell how many they were. */
static int flush()
{
    const int path[] = {CTL_NET, AF_ROUTE, 0, AF_INET, NET_RT_DUMP, 0};
    static char all[16384];
    std::size_t size = sizeof(all);
    int count = 0;

    CHECK(sysctl(path, 6, all, &size, nullptr, 0) == 0 || errno == ENOMEM);
    for (char *at = all; at < all + size; count++) {
        auto *rtm = reinterpret_cast<rt_msghdr *>(at);
        at += rtm->rtm_msglen;
        rtm->rtm_type = RTM_DELETE;
        rtm->rtm_flags &= ~RTF_LLINFO; /* which would be about a neighbour */
        CHECK(write(routing, rtm, rtm->rtm_msglen) == rtm->rtm_msglen);
    }
    return count;
}

/* The route to an address is the one with the longest mask, whatever the table went through. */
static void find_the_best()
{
    struct network {
        std::uint32_t number;
        int bits; /* -1: it has no route now */
    };
    static network networks[200];
    unsigned state = 5;
    route_message answer;
    /* Few different bytes, so that networks lie within each other. */
    auto random_address = [&] {
        std::uint32_t number = 0x57 + next_below(state, 2);
        for (int i = 0; i < 3; i++)
            number = number << 8 | (next_below(state, 2) ? 0 : 0x81 >> next_below(state, 2));
        return number;
    };

    for (network &n : networks)
        n.bits = -1;
    for (int i = 0; i < 3000; i++) {
        network &n = networks[next_below(state, 200)];
        if (n.bits >= 0) {
            CHECK(ask(RTM_DELETE, n.number, n.bits) == 0);
            n.bits = -1;
        } else {
            const int bits = int(7 + next_below(state, 26));
            const std::uint32_t number = random_address() & ~0u << (32 - bits);
            if (ask(RTM_ADD, number, bits) == 0)
                n = {number, bits};
            else
                CHECK(errno == EEXIST);
        }

        const std::uint32_t wanted = random_address();
        const network *best = nullptr;
        for (const network &other : networks) {
            if (other.bits >= 0 && ((other.number ^ wanted) & ~0u << (32 - other.bits)) == 0 &&
                (!best || other.bits > best->bits))
                best = &other;
        }
        CHECK(ask(RTM_GET, wanted, 33) == (best ? 0 : ESRCH));
        CHECK(receive(routing, RTM_GET, &answer));
        CHECK(!best || (address_in(answer.rtm, RTAX_DST) == best->number &&
                        address_in(answer.rtm, RTAX_NETMASK) == ~0u << (32 - best->bits)));
    }
    while (flush())
        ;
    forget_messages(routing);
}

/* Messages with a few wrong bytes: whatever becomes of them, the table stays sound. */
static void nonsense()
{
    constexpr std::uint8_t telling[] = {0, 1, 2, 5, 8, 16, 18, 24, 32, 127, 128, 255};
    unsigned state = 1;
    auto random_number = [&](unsigned limit) { return next_below(state, limit); };
    int carried_out = 0;

    for (int i = 0; i < 6000; i++) {
        const int types[] = {RTM_ADD, RTM_ADD, RTM_DELETE, RTM_CHANGE, RTM_GET, RTM_LOCK};
        route_message message =
            message_about(types[random_number(6)], random_number(8) << 29, int(random_number(34)));
        const int length = message.rtm.rtm_msglen;
        auto *bytes = reinterpret_cast<std::uint8_t *>(&message);
        for (unsigned wrong = random_number(4); wrong > 0; wrong--) {
            const unsigned at =
                random_number(3) ? 120 + random_number(length - 120) : random_number(40);
            bytes[at] = telling[random_number(sizeof(telling))];
        }
        carried_out += write(routing, &message, length) == length;
        if (i % 100 == 0)
            forget_messages(routing);
    }
    CHECK(carried_out > 500);
    int left = 0;
    while (const int count = flush())
        left += count;
    CHECK(left > 100);
    forget_messages(routing);
}

/* With the word `blackhole`, it only makes one, for 77.0.0.0/8; with `carp`, an interface. */
int main(int count, char **words)
{
    routing = open_routing();
    if (count == 2 && strcmp(words[1], "blackhole") == 0) {
        route_message message = message_about(RTM_ADD, 0x4d000000, 8);
        message.rtm.rtm_flags |= RTF_BLACKHOLE;
        return send(message);
    }
    if (count == 2 && strcmp(words[1], "carp") == 0) {
        ifreq request = {.ifr_name = "carp0"};
        return ioctl(routing, IFIOC_CLONE_CREATE, &request);
    }
    change();
    short_addresses();
    refuse();
    list();
    neighbours();
    watch();
    watch_interfaces();
    find_the_best();
    nonsense();
    return failed_checks != 0;
}
