/* Options of datagram and raw sockets, and what control messages say of single datagrams. */
#include "abi/pcbinfo.h"
#include "as_user.h"
#include "loopback.h"
#include "netinet/ip/ip.h"
#include "settings.h"
#include <errno.h>
#include <initializer_list>
#include <sys/sysctl.h>

// Sets and reads socket options and checks both the answers and the effect on datagrams sent
// within the host. The set() helpers turn a result into 0 or an errno, and get() into a value or a
// negated errno, so one expression can compare several results. Where traffic matters, a test
// opens a sender and a receiver, changes an option and looks at what arrives; with_control holds
// the control messages for either direction. Each test makes its own sockets, and main() runs them
// in turn once have_loopback() has been called.
static int set(int fd, int option, int value, int level = IPPROTO_IP)
{
    return setsockopt(fd, level, option, &value, sizeof(value)) == 0 ? 0 : errno;
}

// Failure comes back as a negated errno in place of the value, so a check against -EINVAL means
// that reading itself was refused.
static int get(int fd, int option, int level = IPPROTO_IP)
{
    int value = -1;
    socklen_t length = sizeof(value);
    return getsockopt(fd, level, option, &value, &length) == 0 ? value : -errno;
}

// A pointer as third argument picks this overload, for structures, single bytes and sizes that are
// wrong on purpose. The fourth argument is a size here but a level in the other set(); the level
// is fixed to IPPROTO_IP.
static int set(int fd, int option, const void *value, socklen_t size)
{
    return setsockopt(fd, IPPROTO_IP, option, value, size) == 0 ? 0 : errno;
}

// Port 0 lets the system choose a free port. getsockname() then writes the real one into *where,
// so the caller can send to it or recognise it as a source.
static int open_datagrams(sockaddr_in *where)
{
    const int fd = socket(AF_INET, SOCK_DGRAM, 0);
    socklen_t length = sizeof(*where);

    *where = at(0);
    CHECK(bind(fd, general(*where), sizeof(*where)) == 0);
    CHECK(getsockname(fd, reinterpret_cast<sockaddr *>(where), &length) == 0);
    return fd;
}

static void numbers()
{
    const int fd = socket(AF_INET, SOCK_DGRAM, 0);

    CHECK(get(fd, IP_TTL) == 64 && set(fd, IP_TTL, 9) == 0 && get(fd, IP_TTL) == 9);
    // The field has eight bits, so 0x110 is accepted and cut to 0x10.
    CHECK(set(fd, IP_TOS, 0x110) == 0 && get(fd, IP_TOS) == 0x10);
    // 0 and 256 lie just outside the accepted range on either side.
    CHECK(set(fd, IP_MINTTL, 0) == EINVAL && set(fd, IP_MINTTL, 256) == EINVAL);
    // This is a switch: any nonzero value, here 5, reads back as 1.
    CHECK(get(fd, IP_RECVTTL) == 0 && set(fd, IP_RECVTTL, 5) == 0 && get(fd, IP_RECVTTL) == 1);
    CHECK(set(fd, IP_PORTRANGE, 3) == EINVAL && set(fd, IP_PORTRANGE, IP_PORTRANGE_LOW) == 0);
    CHECK(get(fd, IP_PORTRANGE) == IP_PORTRANGE_LOW && get(fd, IP_ERRORMTU) == -1);
    CHECK(set(fd, 99, 1) == ENOPROTOOPT && set(fd, IP_RETOPTS, 1) == ENOPROTOOPT);
    // One byte is too short for this option, though IP_MULTICAST_TTL in multicast() does take a
    // single byte.
    CHECK(set(fd, IP_TTL, "", 1) == EINVAL);
    CHECK(set(fd, UDP_ENCAP, UDP_ENCAP_ESPINUDP, IPPROTO_UDP) == 0);
    // The encapsulation can be set but not read back, so even a socket that has it answers EINVAL.
    CHECK(set(fd, UDP_ENCAP, 1, IPPROTO_UDP) == EINVAL &&
          get(fd, UDP_ENCAP, IPPROTO_UDP) == -EINVAL);
    close(fd);
}

// Joins 1000 groups, 0xe1030000 to 0xe10303e7, with a new socket after each 20 because one socket
// holds no more. The sockets stay open on purpose: closing one would end its memberships, and the
// groups are meant to exist all at once.
static int join_many()
{
    for (int i = 0, fd = -1; i < 1000; i++) {
        const ip_mreq group = {{0xe1030000u + unsigned(i)}, {0x7f000001}};
        if (i % 20 == 0)
            fd = socket(AF_INET, SOCK_DGRAM, 0);
        // A successful setsockopt() does not clear errno, so the result of set() is stored there,
        // 0 included.
        errno = set(fd, IP_ADD_MEMBERSHIP, &group, sizeof(group));
        if (errno)
            return -1;
    }
    return 0;
}

static void multicast()
{
    const int fd = socket(AF_INET, SOCK_DGRAM, 0);
    ip_mreq group = {{0xe1010101}, {0x7f000001}};
    // An interface address of the form 0.0.0.N names the interface with index N. There is no
    // interface 2 here, while 1 is loopback and is accepted below.
    in_addr address = {2};
    unsigned char byte = 7;
    socklen_t length = 1;

    CHECK(set(fd, IP_MULTICAST_TTL, &byte, 1) == 0 && set(fd, IP_MULTICAST_LOOP, 2) == EINVAL);
    CHECK(getsockopt(fd, IPPROTO_IP, IP_MULTICAST_TTL, &byte, &length) == 0 && byte == 7);
    CHECK(set(fd, IP_MULTICAST_IF, &address, sizeof(address)) == EADDRNOTAVAIL);
    address.s_addr = 1;
    CHECK(set(fd, IP_MULTICAST_IF, &address, sizeof(address)) == 0);
    // Cleared first, so that the 1 read back must come from the socket and not from the value just
    // set.
    address.s_addr = 0;
    length = sizeof(address);
    CHECK(getsockopt(fd, IPPROTO_IP, IP_MULTICAST_IF, &address, &length) == 0 &&
          address.s_addr == 1);

    CHECK(set(fd, IP_ADD_MEMBERSHIP, &group, sizeof(group)) == 0);
    CHECK(set(fd, IP_ADD_MEMBERSHIP, &group, sizeof(group)) == EADDRINUSE);
    // With the group joined above, these 19 make 20, 0xe1010101 to 0xe1010114, which fills the
    // socket. The next join must then fail with ETOOMANYREFS.
    for (unsigned i = 1; i < 20; i++) {
        group.imr_multiaddr.s_addr = 0xe1010101 + i;
        CHECK(set(fd, IP_ADD_MEMBERSHIP, &group, sizeof(group)) == 0);
    }
    group.imr_multiaddr.s_addr = 0xe1020202;
    CHECK(set(fd, IP_ADD_MEMBERSHIP, &group, sizeof(group)) == ETOOMANYREFS);
    CHECK(set(fd, IP_DROP_MEMBERSHIP, &group, sizeof(group)) == EADDRNOTAVAIL);
    // Interface 0 leaves the interface open, and the group is found by its address alone. The
    // group 0xe1010101 has to stay joined, since the datagrams below are sent to it.
    group = {{0xe1010105}, {0}};
    CHECK(set(fd, IP_DROP_MEMBERSHIP, &group, sizeof(group)) == 0);
    group.imr_multiaddr.s_addr = 0x0a000001;
    CHECK(set(fd, IP_ADD_MEMBERSHIP, &group, sizeof(group)) == EINVAL);
    /* A station may show hundreds of programmes. */
    expect_error(100, "many groups", join_many, 0);

    /* What a member sends to its group comes to all that are in it. */
    sockaddr_in to = at(7000, 0xe1010101);
    // This socket binds to the group's address but never joins the group itself; it is still
    // expected to get what is sent there.
    const int one = 1, other = socket(AF_INET, SOCK_DGRAM, 0);
    const int sender = socket(AF_INET, SOCK_DGRAM, 0);
    char text[4];
    for (int receiver : {fd, other}) {
        // Both receivers take the same address and port, so each needs this before its bind().
        CHECK(setsockopt(receiver, SOL_SOCKET, SO_REUSEADDR, &one, sizeof(one)) == 0);
        CHECK(bind(receiver, general(to), sizeof(to)) == 0);
    }
    // A socket bound to a group would have the group as its source address, which is refused. That
    // is why a third, unbound socket does the sending.
    CHECK(sendto(fd, "from", 4, 0, general(to), sizeof(to)) == -1 && errno == EADDRNOTAVAIL);
    // Here the interface is named by its own address, the other form that IP_MULTICAST_IF takes.
    address.s_addr = 0x7f000001;
    CHECK(set(sender, IP_MULTICAST_IF, &address, sizeof(address)) == 0);
    CHECK(sendto(sender, "all", 3, 0, general(to), sizeof(to)) == 3);
    CHECK(recv(fd, text, 4, 0) == 3 && recv(other, text, 4, 0) == 3 && text[2] == 'l');
    // Multicast leaves with a TTL of 1 unless the sender changes it, and sender has not, so a
    // minimum of 2 shuts fd out while other still hears.
    CHECK(set(fd, IP_MINTTL, 2) == 0);
    CHECK(sendto(sender, "far", 3, 0, general(to), sizeof(to)) == 3);
    // The waiting receive comes first, so the datagram has had its chance to arrive before fd is
    // found empty.
    CHECK(recv(other, text, 4, 0) == 3);
    CHECK(recv(fd, text, 4, MSG_DONTWAIT) == -1 && errno == EAGAIN);
    for (int each : {fd, other, sender})
        close(each);
}

/* Whoever is in a group is not in it any more when the interface has gone. */
static void group_of_interface()
{
    const int fd = socket(AF_INET, SOCK_DGRAM, 0);
    ifreq request = {.ifr_name = "lo5"};
    in_alias_request alias = {
        .ifra_name = "lo5", .ifra_addr = at(0, 0x0a050001), .ifra_mask = at(0, 0xffffff00)};
    ip_mreq group = {{0xe1010101}, {0x0a050001}};

    // On BSD systems a socket address carries its own length, and the request has no other place
    // for it.
    alias.ifra_addr.sin_len = alias.ifra_mask.sin_len = sizeof(sockaddr_in);
    // The alias must be there before the join, because the group names its interface by that
    // address.
    CHECK(ioctl(fd, IFIOC_CLONE_CREATE, &request) == 0 && ioctl(fd, IFIOC_ADDALIAS, &alias) == 0);
    CHECK(set(fd, IP_ADD_MEMBERSHIP, &group, sizeof(group)) == 0);
    CHECK(ioctl(fd, IFIOC_CLONE_DESTROY, &request) == 0);
    // The old address went with the interface and would fail for that reason alone. With 0 the
    // answer depends on the membership itself.
    group.imr_interface.s_addr = 0;
    CHECK(set(fd, IP_DROP_MEMBERSHIP, &group, sizeof(group)) == EADDRNOTAVAIL);
    close(fd);
}

/* A message with one control message. */
struct with_control {
    // The message points into this same object, so a copy would still refer to the buffers of the
    // first one; use it where it was made. On sending, all 8 bytes go out, whatever the text.
    char text[8] = {};
    iovec vector = {text, sizeof(text)};
    // The buffer is read as cmsghdr structures, which need this alignment.
    alignas(8) char control[200] = {};
    // Filled with the source on receiving; on sending it is the destination, which the caller must
    // put there.
    sockaddr_in from = {};
    msghdr message = {.msg_name = &from,
                      .msg_namelen = sizeof(from),
                      .msg_iov = &vector,
                      .msg_iovlen = 1,
                      .msg_control = control,
                      .msg_controllen = sizeof(control)};

    // Replaces whatever the buffer held with a single control message at level IPPROTO_IP.
    template <class T>
    void set(int type, const T &value)
    {
        cmsghdr *head = reinterpret_cast<cmsghdr *>(control);
        *head = {CMSG_LEN(sizeof(value)), IPPROTO_IP, type};
        memcpy(CMSG_DATA(head), &value, sizeof(value));
        // The length must shrink to this one message, or leftovers of an earlier, longer one would
        // be read as further headers. CMSG_SPACE counts the padding that CMSG_LEN leaves out.
        message.msg_controllen = CMSG_SPACE(sizeof(value));
    }

    /* The data of a message of that type, or null. */
    const void *find(int type)
    {
        // The walk ends at msg_controllen, which recvmsg() sets to what it delivered. The pointer
        // returned leads into control and is good until the next message overwrites it.
        for (cmsghdr *c = CMSG_FIRSTHDR(&message); c; c = CMSG_NXTHDR(&message, c)) {
            if (c->cmsg_level == IPPROTO_IP && c->cmsg_type == type)
                return CMSG_DATA(c);
        }
        return nullptr;
    }
};

static void what_came_with_it()
{
    sockaddr_in at_a, at_b;
    const int a = open_datagrams(&at_a), b = open_datagrams(&at_b);
    with_control received;

    for (int option : {IP_RECVDSTADDR, IP_RECVTTL, IP_RECVIF, IP_RECVPKTINFO})
        CHECK(set(b, option, 1) == 0);
    // Any value but the default 64 would do, so that the received TTL is known to be the sender's.
    CHECK(set(a, IP_TTL, 33) == 0);
    CHECK(sendto(a, "hello", 5, 0, general(at_b), sizeof(at_b)) == 5);
    CHECK(recvmsg(b, &received.message, 0) == 5 && received.from.sin_port == at_a.sin_port);
    auto *to = static_cast<const in_addr *>(received.find(IP_RECVDSTADDR));
    auto *ttl = static_cast<const unsigned char *>(received.find(IP_RECVTTL));
    // The option that asks for this is IP_RECVPKTINFO, but the control message arrives as
    // IP_PKTINFO.
    auto *info = static_cast<const in_pktinfo *>(received.find(IP_PKTINFO));
    auto *interface = static_cast<const unsigned char *>(received.find(IP_RECVIF));
    CHECK(to && to->s_addr == 0x7f000001);
    CHECK(ttl && *ttl == 33);
    CHECK(info && info->ipi_addr.s_addr == 0x7f000001 && info->ipi_ifindex == 1);
    // The data is a link-level address: its length, its family, then a two-byte index whose low
    // byte comes last on a big-endian machine.
    CHECK(interface && interface[0] == 8 && interface[1] == AF_LINK && interface[3] == 1);
    CHECK(!(received.message.msg_flags & MSG_CTRUNC));

    /* With room for exactly the first one, the program learns that there were more. */
    auto *first = CMSG_FIRSTHDR(&received.message);
    // The distance between two headers is the full space of the first, padding included. It has to
    // be measured before the next recvmsg() writes over the buffer.
    const auto *second = CMSG_NXTHDR(&received.message, first);
    received.message.msg_controllen =
        reinterpret_cast<const char *>(second) - reinterpret_cast<const char *>(first);
    CHECK(sendto(a, "again", 5, 0, general(at_b), sizeof(at_b)) == 5);
    CHECK(recvmsg(b, &received.message, 0) == 5 && received.message.msg_flags & MSG_CTRUNC);

    // One more than the sender's 33, so the next datagram falls just short.
    CHECK(set(b, IP_MINTTL, 34) == 0);
    CHECK(sendto(a, "far", 3, 0, general(at_b), sizeof(at_b)) == 3);
    CHECK(recv(b, received.text, 8, MSG_DONTWAIT) == -1 && errno == EAGAIN);
    close(a);
    close(b);
}

/* Where a datagram comes from is the program's to say, as long as the host has that address. */
static void where_it_comes_from()
{
    sockaddr_in at_a, at_b;
    const int a = open_datagrams(&at_a), b = open_datagrams(&at_b);
    const in_addr own = {0x7f000001}, foreign = {0x08080808};
    // An in_pktinfo holds an address and an interface index, and 0 leaves either one open. Index
    // 77 does not exist.
    const in_pktinfo through_loopback = {{0}, 1}, nowhere = {{0}, 77}, forged = {foreign, 0};
    // The low 16 bits of 0x10001 are 1, so an index cut to 16 bits would pass for loopback.
    const in_pktinfo far_beyond = {own, 0x10001};
    char text[4];

    with_control sent;
    sent.from = at_b;
    sent.set(IP_SENDSRCADDR, own);
    // The 8 bytes sent are cut to 4 on receiving and the rest is dropped, so the next recv()
    // starts with the next datagram.
    CHECK(sendmsg(a, &sent.message, 0) == 8 && recv(b, text, 4, 0) == 4);
    sent.set(IP_PKTINFO, through_loopback);
    CHECK(sendmsg(a, &sent.message, 0) == 8 && recv(b, text, 4, 0) == 4);
    sent.set(IP_SENDSRCADDR, foreign);
    CHECK(sendmsg(a, &sent.message, 0) == -1 && errno == EADDRNOTAVAIL);
    sent.set(IP_PKTINFO, nowhere);
    CHECK(sendmsg(a, &sent.message, 0) == -1 && errno == EADDRNOTAVAIL);
    sent.set(IP_PKTINFO, far_beyond);
    CHECK(sendmsg(a, &sent.message, 0) == -1 && errno == ENETUNREACH);
    // Four bytes of address where the type calls for the eight of an in_pktinfo.
    sent.set(IP_PKTINFO, own);
    CHECK(sendmsg(a, &sent.message, 0) == -1 && errno == EINVAL);
    sent.set(IP_TTL, own);
    CHECK(sendmsg(a, &sent.message, 0) == -1 && errno == ENOPROTOOPT);

    // As a socket option the same structure sets the source for later datagrams, and a foreign
    // address is refused here too.
    CHECK(set(a, IP_PKTINFO, &forged, sizeof(forged)) == EADDRNOTAVAIL);
    CHECK(set(a, IP_PKTINFO, &through_loopback, sizeof(through_loopback)) == 0);
    expect_error(
        100, "any address",
        [] {
            // The function has no captures, so it brings its own constant.
            const int one = 1;
            return setsockopt(socket(AF_INET, SOCK_DGRAM, 0), IPPROTO_IP, IP_BINDANY, &one,
                              sizeof(one));
        },
        EPERM);
    close(a);
    close(b);
}

static void options_in_the_header()
{
    sockaddr_in at_a, at_b;
    const int a = open_datagrams(&at_a), b = open_datagrams(&at_b);
    // The size is given apart from the bytes, since zeros are part of the values. A header has at
    // most 60 bytes, 20 of them fixed, so options of 44 bytes cannot fit in the 40 left.
    static constexpr struct {
        char value[45];
        int size;
        int error;
    } cases[] = {
        {"\x07\x07\4\0\0\0\0\0", 8, 0},
        {"\x07\0\4\0\0\0\0\0", 8, EINVAL},
        {"\1\1\1\x07", 4, EINVAL},
        {"\x07\x09\4\0\0\0\0\0", 8, EINVAL},
        {"\x07\x07\4", 7, EINVAL},
        {"\x83\x06\4\0\0\0\0\0", 8, EINVAL},
        {"\x83\x07\4\x7f\0\0\1\0", 8, 0},
        {"\1\1\1\1", 44, EINVAL},
        {"", 0, 0},
    };
    char text[8];

    for (const auto &one : cases)
        CHECK(set(a, IP_OPTIONS, one.value, one.size) == one.error);
    // The literal spells out 11 bytes, and its terminating zero is the twelfth.
    CHECK(set(a, IP_OPTIONS, "\x07\x0b\4\0\0\0\0\0\0\0\0", 12) == 0);
    CHECK(sendto(a, "with", 4, 0, general(at_b), sizeof(at_b)) == 4);
    // The options stay in the header, and the reader gets just the four bytes of data.
    CHECK(recv(b, text, 8, 0) == 4);
    /* The options take a packet buffer of their own before this one. */
    static char bytes[150];
    CHECK(sendto(a, bytes, sizeof(bytes), MSG_EOR, general(at_b), sizeof(at_b)) == sizeof(bytes));
    CHECK(recv(b, bytes, sizeof(bytes), 0) == sizeof(bytes));
    /* Each fragment has them. */
    static char large[40000];
    CHECK(set(a, IP_OPTIONS, "\1\1\1\1\1\1\1\1\1\1\1\1", 12) == 0);
    // A datagram larger than the send buffer is refused, so the buffer must grow before the send.
    CHECK(set(a, SO_SNDBUF, sizeof(large), SOL_SOCKET) == 0);
    CHECK(sendto(a, large, sizeof(large), 0, general(at_b), sizeof(at_b)) == sizeof(large));
    // A datagram is delivered whole or not at all; without waiting, a lost fragment shows as a
    // failed check and not as a hang.
    CHECK(recv(b, large, sizeof(large), MSG_DONTWAIT) == sizeof(large));
    close(a);
    close(b);
}

/* The program sees and writes whole datagrams. */
static void raw()
{
    // Two sockets of one protocol each get their own copy of a datagram, even of one that either
    // of them sent.
    const int all = socket(AF_INET, SOCK_RAW, 200), same = socket(AF_INET, SOCK_RAW, 200);
    const sockaddr_in to = at(0);
    struct {
        ip_header ip;
        char data[8];
    } packet = {}, received = {};

    CHECK(all >= 0 && same >= 0);
    expect_error(100, "raw socket", [] { return socket(AF_INET, SOCK_RAW, 200); }, EPERM);
    CHECK(sendto(all, "whole", 6, 0, general(to), sizeof(to)) == 6);
    for (int fd : {all, same}) {
        // 20 bytes of header that the system made, and 6 of data: the terminating zero was sent
        // too, so strcmp() works below.
        CHECK(recv(fd, &received, sizeof(received), 0) == 26);
        // On receiving, ip_len counts the data without the header; on sending with IP_HDRINCL,
        // below, it counts both.
        CHECK(received.ip.ip_p == 200 && received.ip.ip_len == 6);
        CHECK(strcmp(received.data, "whole") == 0);
    }

    // Reads back as the flag's bit, 8, and not as 1, unlike IP_RECVTTL.
    CHECK(set(all, IP_HDRINCL, 1) == 0 && get(all, IP_HDRINCL) == 8);
    packet.ip.set_header_length(20);
    packet.ip.ip_len = 28;
    packet.ip.ip_ttl = 3;
    packet.ip.ip_p = 200;
    packet.ip.ip_dst = to.sin_addr;
    CHECK(sendto(all, &packet, 28, 0, general(to), sizeof(to)) == 28);
    CHECK(recv(same, &received, sizeof(received), 0) == 28 && received.ip.ip_ttl == 3);
    // The source was left zero and the system filled it in, while the zero ip_id went through as
    // it was.
    CHECK(received.ip.ip_id == 0 && received.ip.ip_src.s_addr == 0x7f000001);

    // ip_len still says 28, and the number of bytes handed over must agree with it.
    CHECK(sendto(all, &packet, 27, 0, general(to), sizeof(to)) == -1 && errno == EINVAL);
    // 0, 4 and 16 are less than the fixed 20 bytes of a header; 32 and 60 reach beyond the 28
    // bytes of the packet.
    for (unsigned length : {0u, 4u, 16u, 32u, 60u}) {
        packet.ip.set_header_length(length);
        CHECK(sendto(all, &packet, 28, 0, general(to), sizeof(to)) == -1 && errno == EINVAL);
    }
    // 24 fits into the packet, so the first four bytes of data now count as options and are
    // checked as such.
    packet.ip.set_header_length(24);
    packet.data[0] = 7; /* an option without a length */
    CHECK(sendto(all, &packet, 28, 0, general(to), sizeof(to)) == -1 && errno == EINVAL);

    CHECK(set(same, SO_NOHEADER, 1, SOL_SOCKET) == 0);
    CHECK(send(same, "x", 1, 0) == -1 && errno == EDESTADDRREQ);
    CHECK(connect(same, general(to), sizeof(to)) == 0 && send(same, "x", 1, 0) == 1);
    CHECK(sendto(same, "x", 1, 0, general(to), sizeof(to)) == -1 && errno == EISCONN);
    char byte = 0;
    // Empties the queue and keeps the first byte of the last datagram. It is 'x' only if the
    // header was left out.
    while (recv(same, &byte, 1, MSG_DONTWAIT) == 1) {
    }
    CHECK(byte == 'x');
    close(all);
    close(same);
}

/* Everybody's sockets, by protocol. */
static void listing()
{
    sockaddr_in at_a;
    const int a = open_datagrams(&at_a);
    // Static, like path and length, so that the function without captures further down can use it.
    static pcbinfo list[40];
    std::size_t size = sizeof(list), needed = 0;
    static int path[CTL_MAXNAME], length;
    int found = 0;
    sysctlnode node;
    length = find_setting("net.inet.udp.pcblist", path, &node);

    // Four numbers follow the setting's own path: two zeros, the size of an entry and how many
    // entries there is room for.
    path[length] = path[length + 1] = 0;
    path[length + 2] = sizeof(pcbinfo);
    path[length + 3] = 40;
    CHECK(length > 0 && sysctl(path, length + 4, list, &size, nullptr, 0) == 0);
    for (std::size_t i = 0; i < size / sizeof(pcbinfo); i++) {
        const auto *where = reinterpret_cast<const sockaddr_in *>(&list[i].pi_src);
        found += where->sin_port == at_a.sin_port && list[i].pi_type == SOCK_DGRAM;
    }
    CHECK(found == 1);
    // Without a buffer the call gives an estimate, with room for 20 entries more than there are
    // now.
    CHECK(sysctl(path, length + 4, nullptr, &needed, nullptr, 0) == 0 &&
          needed == size + 20 * sizeof(pcbinfo));
    // With the curtain on, another user must see no sockets that are not its own: the call
    // succeeds with an empty list.
    CHECK(change_setting("security.curtain", 1) == 0);
    expect_error(
        100, "others' sockets",
        [] {
            std::size_t seen = sizeof(list);
            // sysctl() leaves errno alone when it succeeds. If entries did show up, the -1 would
            // otherwise come with an errno of 0, the very result expected.
            errno = EEXIST;
            return sysctl(path, length + 4, list, &seen, nullptr, 0) == 0 && seen == 0 ? 0 : -1;
        },
        0);
    // The setting holds for the whole system, so it is put back.
    CHECK(change_setting("security.curtain", 0) == 0);
    // An entry size that is off by one is refused.
    path[length + 2]--;
    CHECK(sysctl(path, length + 4, list, &size, nullptr, 0) == -1 && errno == EINVAL);
    close(a);
}

// The tests make interfaces, open raw sockets and change system settings, so this has to run as
// the superuser. The result is only 0 or 1, because an exit status keeps eight bits and a count of
// 256 would look like success.
int main()
{
    have_loopback();
    numbers();
    multicast();
    group_of_interface();
    what_came_with_it();
    where_it_comes_from();
    options_in_the_header();
    raw();
    listing();
    return failed_checks != 0;
}
