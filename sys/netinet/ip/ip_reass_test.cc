#include "kern/test/ktest.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "netinet/address/in_test_link.h"
#include <utility>

static constexpr unsigned LARGEST = IP_MAXPACKET - sizeof(ip_header);
static std::uint8_t data[LARGEST], back[LARGEST];

struct piece {
    std::uint16_t offset;
    std::uint16_t length;
};

static mbuf *fragment(unsigned id, piece p, bool more)
{
    mbuf *m = m_gethdr(M_MAYSLEEP, MT_DATA);
    const ip_header ip = {.ip_vhl = 0x45,
                          .ip_len = std::uint16_t(sizeof(ip_header) + p.length),
                          .ip_id = std::uint16_t(id),
                          .ip_off = std::uint16_t(p.offset / 8 | (more ? IP_MF : 0)),
                          .ip_ttl = 9,
                          .ip_p = IPPROTO_UDP,
                          .ip_src = {0x0a000001},
                          .ip_dst = {0x0a000002}};
    m_copyback(m, 0, sizeof(ip), &ip);
    m_copyback(m, sizeof(ip), p.length, data + p.offset);
    return m;
}

/* Null: it is not complete yet. */
static mbuf *give(mbuf *m)
{
    const mutex_guard guard(*softnet_lock);

    if (ip_reass_packet(&m) != 0)
        m = m_freem(m);
    return m;
}
static mbuf *give(unsigned id, piece p, bool more)
{
    return give(fragment(id, p, more));
}

static bool is_whole(mbuf *m, unsigned length)
{
    const auto *ip = mtod<ip_header>(m);

    if (m->m_pkthdr.len != int(sizeof(ip_header) + length) || ip->ip_len != m->m_pkthdr.len ||
        ip->ip_off != 0)
        return false;
    m_verify_packet(m);
    m_copydata(m, sizeof(ip_header), int(length), back);
    return memcmp(data, back, length) == 0;
}

/* Everything that waits has waited for too long. */
static void half_a_minute()
{
    const mutex_guard guard(*softnet_lock);
    for (int i = 0; i < 60; i++)
        ip_reass_slowtimo();
}

KTEST(fragments_in_any_order_make_the_datagram)
{
    static piece pieces[3000];

    for (std::uint8_t &byte : data)
        byte = std::uint8_t(ktest_random());
    for (unsigned round = 0; round < 60; round++) {
        const unsigned length = round == 0 ? LARGEST : 64 + ktest_random() % (LARGEST - 64);
        const unsigned largest = 48 + ktest_random() % 3000;
        unsigned n = 0;
        /* Some begin before the end of the one in front, or come twice. */
        for (unsigned offset = 0; offset < length && n < std::size(pieces) - 1;) {
            const unsigned size = max(56u, (ktest_random() % largest) & ~7u);
            pieces[n] = {std::uint16_t(offset), std::uint16_t(min(size, length - offset))};
            const unsigned end = offset + pieces[n].length;
            n++;
            if (ktest_random() % 8 == 0) {
                pieces[n] = pieces[n - 1];
                n++;
            }
            offset = end == length || ktest_random() % 4 ? end : (end - 8) & ~7u;
        }
        for (unsigned i = n - 1; i > 0; i--)
            std::swap(pieces[i], pieces[ktest_random() % (i + 1)]);

        mbuf *whole = nullptr;
        for (unsigned i = 0; i < n && !whole; i++)
            whole = give(round, pieces[i], pieces[i].offset + pieces[i].length < int(length));
        KREQUIRE(whole);
        KCHECK(is_whole(whole, length));
        m_freem(whole);
        half_a_minute();
    }
}

/* What is wrong with a fragment is counted, and nothing of it is kept. */
KTEST(fragments_that_nobody_would_send)
{
    static constexpr struct {
        piece fragment;
        bool more;
        ip_stat reason;
    } cases[] = {
        {{0, 40}, true, IP_STAT_BADFRAGS},     /* every link carries more than that */
        {{40, 40}, true, IP_STAT_BADFRAGS},    /* the transport header would be cut */
        {{0, 100}, true, IP_STAT_BADFRAGS},    /* the next one begins at a multiple of eight */
        {{800, 0}, true, IP_STAT_BADFRAGS},    /* without anything in it */
        {{65504, 12}, false, IP_STAT_TOOLONG}, /* more than a datagram can have */
    };

    for (const auto &one : cases) {
        const std::uint64_t before = ip_counted(one.reason);
        KCHECK(!give(1, one.fragment, one.more));
        KCHECK_EQ(ip_counted(one.reason), before + 1);
    }
    const std::uint64_t timeouts = ip_counted(IP_STAT_FRAGTIMEOUT);
    half_a_minute();
    KCHECK_EQ(ip_counted(IP_STAT_FRAGTIMEOUT), timeouts);
}

KTEST(contradicting_fragments_are_dropped)
{
    static constexpr struct {
        piece fragment;
        bool more;
        unsigned dropped;
    } steps[] = {
        {{400, 200}, true, 0},  {{400, 200}, true, 1}, /* once more */
        {{480, 40}, true, 1},                          /* a part of it */
        {{0, 500}, false, 1},                          /* an end in front of what is known */
        {{800, 100}, false, 0},                        /* the end */
        {{904, 80}, true, 1},                          /* behind it */
        {{0, 400}, true, 0},
    };

    for (const auto &step : steps) {
        const std::uint64_t before = ip_counted(IP_STAT_FRAGDROPPED);
        KCHECK(!give(2, step.fragment, step.more));
        KCHECK_EQ(ip_counted(IP_STAT_FRAGDROPPED), before + step.dropped);
    }
    mbuf *whole = give(2, {504, 352}, true); /* both ends are known already */
    KREQUIRE(whole);
    KCHECK(is_whole(whole, 900));
    m_freem(whole);
}

/* A broadcast comes back to its sender while the interface still has it to send. */
KTEST(fragments_that_others_share)
{
    mbuf *m = m_getcl(M_MAYSLEEP, MT_DATA, M_PKTHDR);
    mbuf *model = fragment(3, {0, 800}, true);

    m->m_len = m->m_pkthdr.len = model->m_pkthdr.len;
    m_copydata(model, 0, model->m_pkthdr.len, m->m_data);
    m_freem(model);
    mbuf *sent = m_copypacket(m, M_MAYSLEEP);
    KCHECK(!give(m));
    mbuf *whole = give(3, {800, 100}, false);
    KREQUIRE(whole);
    KCHECK(is_whole(whole, 900));
    KCHECK_EQ(mtod<ip_header>(sent)->ip_len, sizeof(ip_header) + 800);
    m_freem(whole);
    m_freem(sent);
}

KTEST(too_many_datagrams_and_those_that_wait_too_long)
{
    const std::uint64_t timeouts = ip_counted(IP_STAT_FRAGTIMEOUT),
                        dropped = ip_counted(IP_STAT_FRAGDROPPED);

    /* The first ten make room for the last. */
    for (unsigned id = 0; id < 210; id++)
        KCHECK(!give(id, {0, 80}, true));
    KCHECK_EQ(ip_counted(IP_STAT_FRAGDROPPED), dropped + 10);
    for (unsigned id : {205u, 209u}) {
        mbuf *last = give(id, {80, 20}, false);
        KREQUIRE(last);
        m_freem(last);
    }
    {
        const mutex_guard guard(*softnet_lock);
        for (int i = 0; i < 59; i++)
            ip_reass_slowtimo();
    }
    KCHECK_EQ(ip_counted(IP_STAT_FRAGTIMEOUT), timeouts);
    mbuf *late = give(17, {80, 20}, false);
    KREQUIRE(late);
    m_freem(late);
    half_a_minute();
    KCHECK_EQ(ip_counted(IP_STAT_FRAGTIMEOUT), timeouts + 197);
}

/* Of few datagrams, too, there can be more fragments than packets may take memory for. */
KTEST(too_many_fragments)
{
    constexpr unsigned DATAGRAMS = 100, PIECES = 40;
    const std::uint64_t dropped = ip_counted(IP_STAT_FRAGDROPPED);

    KREQUIRE(int(DATAGRAMS * PIECES) > nmbclusters / 2);
    for (unsigned i = 1; i <= PIECES; i++)
        for (unsigned id = 0; id < DATAGRAMS; id++)
            KCHECK(!give(id, {std::uint16_t(i * 1400), 1392}, true));
    const std::uint64_t left = DATAGRAMS * PIECES - (ip_counted(IP_STAT_FRAGDROPPED) - dropped);
    KCHECK(left > 0 && left <= std::uint64_t(nmbclusters) / 4);
    half_a_minute();
}
