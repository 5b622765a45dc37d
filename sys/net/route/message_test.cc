/*
 * Checks the form of routing messages by building them and reading the bytes back. One test calls
 * rt_msg1 directly with addresses of many lengths under two layouts, then walks the flat copy
 * address by address. The other sends an announcement with data through the loopback interface's
 * name and picks it up from a raw routing socket. That message arrives some time after the call,
 * so the test has to wait before it reads.
 */
#include "io/mbuf/mbuf.h"
#include "io/socket/socket.h"
#include "kern/test/ktest.h"
#include "kern/test/threads.h"
#include "lib/libkern/string.h"
#include "net/interface/if.h"
#include "net/route/rtsock.h"
#include "net/route/rtsock_impl.h"

/* Headers of 76 bytes, and addresses at multiples of 4. */
static constexpr rtsock_layout narrow = {
    .version = 9,
    .align = 4,
    .header = 76,
    .read_header = nullptr,
    .write_header = [](const rt_msghdr *rtm, void *to) { memcpy(to, rtm, 76); },
};

/* Messages whose address n is full of the number n. */
KTEST(addresses_follow_the_header_at_the_layouts_multiples)
{
    const struct {
        const rtsock_layout &layout;
        int lengths[3]; /* -1: there is none */
        // Padding counts: with multiples of 4, the lengths 16, 5 and 0 take 16, 8 and 4 bytes
        // behind the header.
        int total;
    } cases[] = {
        {routedomain.ri_layout, {16, 16, 8}, 160},
        {routedomain.ri_layout, {16, -1, 5}, 144},
        {routedomain.ri_layout, {16, 0, 0}, 152},
        {routedomain.ri_layout, {128, 128, 128}, 504}, /* more than one mbuf */
        {narrow, {16, 5, 0}, 76 + 16 + 8 + 4},
        {narrow, {-1, -1, 7}, 84},
    };
    static sockaddr_buffer addresses[3];
    static std::uint8_t message[600];

    for (const auto &c : cases) {
        rt_addrinfo info = {};
        for (int i = 0; i < 3; i++) {
            // The fill covers the length byte as well, so sa_len has to be set afterwards. For -1
            // it becomes 255, which does no harm as the address is not passed on.
            memset(&addresses[i], i, sizeof(addresses[i]));
            addresses[i].sa.sa_len = std::uint8_t(c.lengths[i]);
            info.rti_info[i] = c.lengths[i] == -1 ? nullptr : &addresses[i].sa;
        }
        // Length and version are left at zero on purpose of the checks below: rt_msg1 has to put
        // them in.
        mbuf *m = rt_msg1(c.layout, rt_msghdr{.rtm_type = RTM_GET, .rtm_addrs = 7}, info);
        KREQUIRE(m);
        KCHECK_EQ(m->m_pkthdr.len, c.total);
        // The longest case has 504 bytes and fits into the 600 of the buffer.
        m_copydata(m, 0, m->m_pkthdr.len, message);
        m_freem(m);

        auto *rtm = reinterpret_cast<const rt_msghdr *>(message);
        KCHECK_EQ(rtm->rtm_msglen, c.total);
        KCHECK_EQ(rtm->rtm_version, c.layout.version);
        KCHECK_EQ(rtm->rtm_type, RTM_GET);
        int at = c.layout.header;
        for (int i = 0; i < 3; i++) {
            if (c.lengths[i] == -1)
                continue;
            KCHECK_EQ(memcmp(message + at, &addresses[i], c.lengths[i]), 0);
            // Worked out before at moves. For a length of 5 at multiples of 4, next is at + 8, and
            // the inner loop finds three zeroes.
            const int next = at + int(c.layout.room(c.lengths[i]));
            for (at += c.lengths[i]; at < next; at++)
                KCHECK_EQ(message[at], 0);
        }
        // Nothing may stand behind the last address's padding.
        KCHECK_EQ(at, c.total);
    }
}

/* One that does not fit into the same mbuf as the header. */
KTEST(what_a_wireless_interface_tells_stands_behind_the_header)
{
    static std::uint8_t data[300], message[sizeof(if_announcemsghdr) + sizeof(data)];
    socket *listener;

    memset(data, 7, sizeof(data));
    KREQUIRE(socreate({.domain = AF_ROUTE, .type = SOCK_RAW}, &listener) == 0);
    rt_ieee80211msg(lo0ifp, 3, data, sizeof(data));
    // sb_cc also counts the sender's address, so this bound is reached at the latest when the
    // whole record is there.
    KREQUIRE(wait_until([=] { return listener->so_rcv.sb_cc >= sizeof(message); }));
    /* Before the message stands who sent it. */
    m_copydata(listener->so_rcv.sb_mb->m_next, 0, sizeof(message), message);
    // The message has been copied out, so the socket can go before the checks.
    soclose(listener);

    auto *ifan = reinterpret_cast<const if_announcemsghdr *>(message);
    KCHECK_EQ(ifan->ifan_msglen, sizeof(message));
    KCHECK_EQ(ifan->ifan_type, RTM_IEEE80211);
    KCHECK_EQ(ifan->ifan_index, lo0ifp->if_index);
    KCHECK_EQ(ifan->ifan_what, 3);
    KCHECK_EQ(memcmp(message + sizeof(*ifan), data, sizeof(data)), 0);
}
