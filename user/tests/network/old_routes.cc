/*
 * A program of release 5.0 lists and changes interfaces and routes while one of today watches. Both
 * have routing sockets of their own kind, and hear of the same changes.
 */
#include "abi/old_records.h"
#include "as_user.h"
#include "check.h"
#include <errno.h>
#include <net/if.h>
#include <net/route.h>
#include <netinet/in.h>
#include <poll.h>
#include <string.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <sys/sysctl.h>
#include <sys/time.h>
#include <unistd.h>

/* In the old form: addresses take multiples of 4 bytes. */
struct old_message {
    union {
        rt_msghdr50 rtm;
        if_msghdr50 ifm;
    };
    char addresses[200];

    explicit old_message(int type = 0)
        : rtm{.rtm_msglen = sizeof(rtm),
              .rtm_version = RTM_VERSION50,
              .rtm_type = std::uint8_t(type),
              .rtm_seq = 78}
    {
    }
    void add(int index, const void *address, std::uint8_t size)
    {
        memcpy(reinterpret_cast<char *>(this) + rtm.rtm_msglen, address, size);
        rtm.rtm_addrs |= 1 << index;
        rtm.rtm_msglen += (size + 3) / 4 * 4;
    }
};

static int old_socket, new_socket;

static sockaddr_in address(std::uint32_t number)
{
    return {.sin_len = sizeof(sockaddr_in), .sin_family = AF_INET, .sin_addr = {number}};
}

static old_message message_about(int type, std::uint32_t network)
{
    const sockaddr_in to = address(network);
    const sockaddr_dl gateway = {.sdl_len = sizeof(gateway), .sdl_family = AF_LINK, .sdl_index = 1};
    constexpr std::uint8_t mask[] = {5, 0, 0, 0, 0xff};
    old_message message(type);

    message.add(RTAX_DST, &to, sizeof(to));
    if (type == RTM_ADD)
        message.add(RTAX_GATEWAY, &gateway, sizeof(gateway));
    if (type != RTM_GET)
        message.add(RTAX_NETMASK, mask, sizeof(mask));
    message.rtm.rtm_flags = RTF_UP;
    return message;
}

/* The error that the call and the answer tell. */
static int ask(const old_message &message, old_message *answer)
{
    const int length = message.rtm.rtm_msglen;
    const int error = write(old_socket, &message, length) == length ? 0 : errno;

    CHECK(read(old_socket, answer, sizeof(*answer)) >= int(sizeof(rt_msghdr50)));
    CHECK(answer->rtm.rtm_version == RTM_VERSION50 && answer->rtm.rtm_seq == 78);
    CHECK(answer->rtm.rtm_errno == error);
    return error;
}

template <class Message>
static bool hears(int fd, int type, Message *message)
{
    pollfd readable = {.fd = fd, .events = POLLIN};

    while (poll(&readable, 1, 100) == 1 && read(fd, message, sizeof(*message)) > 0)
        if (reinterpret_cast<const char *>(message)[3] == type)
            return true;
    return false;
}

static void change_routes()
{
    old_message answer, request = message_about(RTM_ADD, 0x54000000);
    timeval now;

    gettimeofday(&now, nullptr);
    request.rtm.rtm_inits = RTV_EXPIRE | RTV_MTU;
    request.rtm.rtm_rmx.rmx_expire = now.tv_sec + 60;
    request.rtm.rtm_rmx.rmx_mtu = 1300;
    CHECK(ask(request, &answer) == 0 && answer.rtm.rtm_flags & RTF_DONE);
    CHECK(ask(request, &answer) == EEXIST);

    request = message_about(RTM_GET, 0x54010203);
    request.rtm.rtm_addrs |= RTA_IFP | RTA_IFA;
    CHECK(ask(request, &answer) == 0 && answer.rtm.rtm_index == 1);
    CHECK(answer.rtm.rtm_rmx.rmx_mtu == 1300);
    CHECK(std::uint32_t(answer.rtm.rtm_rmx.rmx_expire - now.tv_sec - 59) <= 2);
    CHECK((answer.rtm.rtm_addrs & 0x37) == 0x37);
    sockaddr_in to;
    memcpy(&to, &answer.rtm + 1, sizeof(to));
    CHECK(to.sin_addr.s_addr == 0x54000000);

    request = message_about(RTM_CHANGE, 0x54000000);
    request.rtm.rtm_addrs &= ~RTA_NETMASK;
    request.rtm.rtm_msglen -= 8;
    CHECK(ask(request, &answer) == ETOOMANYREFS);
    request = message_about(RTM_DELETE, 0x54000000);
    CHECK(ask(request, &answer) == 0);
    CHECK(ask(message_about(RTM_GET, 0x54000000), &answer) == ESRCH);

    request.rtm.rtm_version = RTM_VERSION;
    CHECK(write(old_socket, &request, request.rtm.rtm_msglen) == -1 && errno == EPROTONOSUPPORT);
    CHECK(hears(old_socket, RTM_DELETE, &answer) && answer.rtm.rtm_errno == EPROTONOSUPPORT);
    CHECK(write(old_socket, &request, sizeof(rt_msghdr50) - 1) == -1 && errno == EINVAL);
    CHECK(hears(old_socket, RTM_DELETE, &answer));
}

/* The ifreq of then. */
struct old_ifreq {
    char name[16];
    union {
        sockaddr43 address;
        std::int16_t flags;
    };
};

enum : std::uint32_t {
    OIFIOC_GETADDR = 0xc020690d,
    OIFIOC_SETADDR = 0x8020690c,
    OIFIOC_GETFLAGS = 0xc0206911,
    OIFIOC_SETFLAGS = 0x80206910,
    OIFIOC_GETDATA = 0xc0906980,
    OIFIOC_ZERODATA = 0xc0906981,
};

static void change_interfaces()
{
    const int ip = socket(AF_INET, SOCK_DGRAM, 0);
    old_ifreq request = {.name = "lo6"};
    ifreq today = {.ifr_name = "lo6"};
    if_data_request50 data = {.ifdr_name = "lo6"};
    old_message heard;
    route_message news;

    CHECK(ioctl(ip, IFIOC_CLONE_CREATE, &today) == 0);
    CHECK(ioctl(ip, OIFIOC_GETFLAGS, &request) == 0 && !(request.flags & IFF_UP));
    request.flags |= IFF_UP;
    CHECK(ioctl(ip, OIFIOC_SETFLAGS, &request) == 0);
    CHECK(hears(new_socket, RTM_IFINFO, &news));
    CHECK(hears(old_socket, RTM_OIFINFO, &heard) && heard.ifm.ifm_msglen == 144);
    CHECK(heard.ifm.ifm_flags & IFF_UP);
    const int index = heard.ifm.ifm_index;

    request.address = {0, {}};
    const sockaddr_in own = address(0x55000001);
    memcpy(&request.address, &own, sizeof(own));
    reinterpret_cast<char *>(&request.address)[0] = 0; /* a family of two bytes */
    CHECK(ioctl(ip, OIFIOC_SETADDR, &request) == 0);
    CHECK(hears(new_socket, RTM_ONEWADDR, &news) && news.rtm.rtm_msglen > 24);
    CHECK(hears(new_socket, RTM_NEWADDR, &news));
    memset(&request.address, 0, sizeof(request.address));
    CHECK(ioctl(ip, OIFIOC_GETADDR, &request) == 0 && request.address.sa_family == AF_INET);
    CHECK(memcmp(request.address.sa_data, &own.sin_port, 6) == 0);

    if_data_request now = {.ifdr_name = "lo6"};
    CHECK(ioctl(ip, OIFIOC_GETDATA, &data) == 0 && ioctl(ip, IFIOC_GETDATA, &now) == 0);
    CHECK(memcmp(&data.ifdr_data, &now.ifdr_data, 120) == 0);
    CHECK(data.ifdr_data.ifi_lastchange.tv_sec == now.ifdr_data.ifi_lastchange.tv_sec);
    CHECK(data.ifdr_data.ifi_lastchange.tv_usec == now.ifdr_data.ifi_lastchange.tv_nsec / 1000);

    expect_error(
        1000, "clearing an interface's counters",
        [] {
            if_data_request50 counters = {.ifdr_name = "lo6"};
            return ioctl(socket(AF_INET, SOCK_DGRAM, 0), OIFIOC_ZERODATA, &counters);
        },
        EPERM);

    /* The list has the interface, and behind it its address. */
    static char list[8192];
    std::size_t size = sizeof(list);
    const int path[] = {CTL_NET, AF_OROUTE, 0, AF_INET, NET_RT_OOIFLIST, index};
    CHECK(sysctl(path, 6, list, &size, nullptr, 0) == 0);
    const auto *interface = reinterpret_cast<const if_msghdr50 *>(list);
    const auto *own_address = reinterpret_cast<const ifa_msghdr50 *>(list + interface->ifm_msglen);
    CHECK(interface->ifm_type == RTM_OIFINFO && interface->ifm_version == RTM_VERSION50);
    CHECK(interface->ifm_index == index && interface->ifm_data.ifi_numbers[0] == char(IFT_LOOP));
    CHECK(own_address->ifam_type == RTM_ONEWADDR && own_address->ifam_index == index);
    CHECK(int(size) == interface->ifm_msglen + own_address->ifam_msglen);

    CHECK(ioctl(ip, IFIOC_CLONE_DESTROY, &today) == 0);
    CHECK(ioctl(ip, OIFIOC_GETFLAGS, &request) == -1 && errno == ENXIO);
    CHECK(ioctl(ip, OIFIOC_GETDATA, &data) == -1 && errno == ENXIO);
    close(ip);
}

int main()
{
    old_socket = socket(AF_OROUTE, SOCK_RAW, 0);
    new_socket = socket(AF_ROUTE, SOCK_RAW, 0);
    CHECK(old_socket >= 0 && new_socket >= 0);
    change_routes();
    change_interfaces();
    close(old_socket);
    close(new_socket);
    return failed_checks != 0;
}
