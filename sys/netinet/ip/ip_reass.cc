/*
 * Reassembly: fragments wait here, by datagram, until all of it is there.
 *
 * The fragments of a datagram never overlap: what comes twice is cut off or dropped when it
 * arrives. So a datagram is complete when its last fragment is there and the lengths of all add up
 * to that one's end.
 *
 * Whole datagrams are freed after `ipfr_lock` was let go, since it holds off interrupts.
 */
#include "abi/errno.h"
#include "io/mbuf/mbuf.h"
#include "kern/alloc/pool.h"
#include "lib/libkern/string.h"
#include "libc/gen/rb_tree.h"
#include "machine/cache_line.h"
#include "netinet/ip/in_proto.h"
#include "netinet/ip/ip_impl.h"

static constexpr unsigned LIFE = 60; /* ticks of the slow timer, two a second */
static constexpr int SECURITY = M_AUTHIPHDR | M_DECRYPTED;

namespace
{
struct fragment {
    rb_node f_node;
    mbuf *f_data;
    ip_header *f_ip; /* in front of the data, in its first mbuf */
    std::uint16_t f_offset;
    std::uint16_t f_length;
    bool f_more; /* it is not the last one */

    unsigned end() const { return unsigned{f_offset} + f_length; }

    void trim_front(unsigned bytes)
    {
        m_adj(f_data, int(bytes));
        f_offset += bytes;
        f_length -= bytes;
    }
};

struct fragment_order {
    static int compare(const fragment &a, unsigned offset)
    {
        return rb_order(unsigned{a.f_offset}, offset);
    }
    static int compare(const fragment &a, const fragment &b) { return compare(a, b.f_offset); }
};

/* A datagram that is not complete. */
struct partial {
    list_link<partial> p_link; /* in its bucket, or with others that are to be freed */
    tailq_link<partial> p_age; /* on `partials` */
    sorted_tree<fragment, &fragment::f_node, fragment_order> p_fragments;
    unsigned p_count; /* of fragments */
    unsigned p_bytes; /* of data in them */
    in_addr p_src;
    in_addr p_dst;
    std::uint16_t p_id;
    std::uint8_t p_protocol;
    std::uint8_t p_tos; /* all fragments have the same, and the same flags */
    int p_security;
    std::uint8_t p_ttl;
};
using partial_list = list<partial, &partial::p_link>;
} // namespace

static constinit kmutex ipfr_lock = {};
static constinit pool_cache_of<fragment> *fragment_cache = nullptr;
static constinit pool_of<partial> partial_pool = {};
static constinit partial_list ip_frags[64] GUARDED_BY(ipfr_lock) = {};
/* All of them, oldest first. */
static constinit tailq<partial, &partial::p_age> partials GUARDED_BY(ipfr_lock) = {};
/* Datagrams, and fragments of all of them. */
static constinit int ip_nfragpackets GUARDED_BY(ipfr_lock) = 0;
static constinit int ip_nfrags GUARDED_BY(ipfr_lock) = 0;
static constinit int ip_maxfragpackets = 200; /* negative: any number */

void ip_reass_init()
{
    static constexpr sysctl_item settings[] = {
        sysctl_number<INT32_MIN>(18, "maxfragpackets", &ip_maxfragpackets)};

    mutex_init(&ipfr_lock, MUTEX_DEFAULT, IPL_VM);
    fragment_cache =
        pool_cache_init<fragment>({.name = "ipfrenpl", .align = coherency_unit, .ipl = IPL_VM});
    pool_init(&partial_pool, {.name = "ipreaspl", .ipl = IPL_VM});
    in_create_settings(IPPROTO_IP, "ip", settings);
}

static void fragment_free(fragment *f)
{
    m_freem(f->f_data);
    pool_cache_put(fragment_cache, f);
}

/* Nobody finds the datagram any more. */
static void partial_unlink(partial *p) REQUIRES(ipfr_lock)
{
    partial_list::remove(p);
    partials.remove(p);
    ip_nfragpackets--;
    ip_nfrags -= p->p_count;
}

static void partial_free(partial *p)
{
    while (fragment *f = p->p_fragments.first()) {
        p->p_fragments.remove(f);
        fragment_free(f);
    }
    pool_put(&partial_pool, p);
}

static void free_all(partial_list &doomed)
{
    while (partial *p = doomed.pop_front())
        partial_free(p);
}

static void ip_freef(partial *p, partial_list &doomed) REQUIRES(ipfr_lock)
{
    partial_unlink(p);
    doomed.push_front(p);
}

static partial_list &datagram_bucket(const ip_header *ip) REQUIRES(ipfr_lock)
{
    const std::uint32_t src = ip->ip_src.s_addr;

    return ip_frags[(((src & 0xf) | (src >> 4 & 0xf0)) ^ ip->ip_id) % std::size(ip_frags)];
}

static partial *find_partial(const ip_header *ip) REQUIRES(ipfr_lock)
{
    for (partial &p : datagram_bucket(ip)) {
        if (p.p_id == ip->ip_id && p.p_src == ip->ip_src && p.p_dst == ip->ip_dst &&
            p.p_protocol == ip->ip_p)
            return &p;
    }
    return nullptr;
}

/*
 * The oldest ones make room for others: a datagram that has a chance is complete soon, and anybody
 * can send fragments of those that never are.
 */
static void give_up_oldest(partial_list &doomed) REQUIRES(ipfr_lock)
{
    partial *oldest = partials.first();

    for (unsigned i = 0; i < oldest->p_count; i++)
        ip_statinc(IP_STAT_FRAGDROPPED);
    ip_freef(oldest, doomed);
}

static void limit_to(int most, partial_list &doomed) REQUIRES(ipfr_lock)
{
    while (ip_nfragpackets > most)
        give_up_oldest(doomed);
}

/* Each fragment may have a cluster, which others need, too. One datagram is always possible. */
static void limit_fragments(partial_list &doomed) REQUIRES(ipfr_lock)
{
    while (ip_nfrags > nmbclusters / 4 && ip_nfragpackets > 1)
        give_up_oldest(doomed);
}

/* Null: none are wanted, or there is no memory. */
static partial *partial_create(const ip_header *ip, int security, partial_list &doomed)
    REQUIRES(ipfr_lock)
{
    if (ip_maxfragpackets == 0)
        return nullptr;
    if (ip_maxfragpackets > 0)
        limit_to(ip_maxfragpackets - 1, doomed);
    partial *p = pool_get(&partial_pool, PR_NOWAIT);
    if (!p)
        return nullptr;
    *p = {.p_src = ip->ip_src,
          .p_dst = ip->ip_dst,
          .p_id = ip->ip_id,
          .p_protocol = ip->ip_p,
          .p_tos = ip->ip_tos,
          .p_security = security,
          .p_ttl = LIFE};
    datagram_bucket(ip).push_front(p);
    partials.push_back(p);
    ip_nfragpackets++;
    return p;
}

/*
 * Put the fragment among the others. What came earlier is kept against it, but for whole fragments
 * that it covers. False: it brings nothing new, or lies behind the end.
 */
static bool insert_fragment(partial *p, fragment *f) REQUIRES(ipfr_lock)
{
    auto &fragments = p->p_fragments;
    fragment *before = fragments.find_leq(unsigned{f->f_offset});
    fragment *last = fragments.last();

    const unsigned known = before ? before->end() : 0; /* the data up to there is known */
    if (before && (!before->f_more || (known > f->f_offset && known >= f->end())))
        return false;
    if (!f->f_more && last && last->end() > f->end())
        return false;
    if (known > f->f_offset)
        f->trim_front(known - f->f_offset);

    fragment *after = before ? fragments.next(before) : fragments.first();
    while (after && after->f_offset < f->end()) {
        const unsigned overlap = f->end() - after->f_offset;
        if (overlap < after->f_length) {
            after->trim_front(overlap); /* which leaves the order as it is */
            p->p_bytes -= overlap;
            break;
        }
        fragment *covered = after;
        after = fragments.next(covered);
        fragments.remove(covered);
        p->p_bytes -= covered->f_length;
        p->p_count--;
        ip_nfrags--;
        fragment_free(covered);
    }
    fragments.insert(f);
    p->p_bytes += f->f_length;
    p->p_count++;
    ip_nfrags++;
    return true;
}

static bool is_whole_datagram(const partial *p)
{
    const fragment *last = p->p_fragments.last();

    return !last->f_more && last->end() == p->p_bytes;
}

/* Make one datagram of the fragments, which has the header of the first. */
static mbuf *join_fragments(partial *p)
{
    fragment *f = p->p_fragments.first();
    mbuf *datagram = f->f_data;
    ip_header *ip = f->f_ip;
    mbuf *tail = datagram;

    for (;;) {
        p->p_fragments.remove(f);
        pool_cache_put(fragment_cache, f);
        if (!(f = p->p_fragments.first()))
            break;
        m_remove_pkthdr(f->f_data);
        tail = m_last(tail);
        m_cat(tail, f->f_data);
    }

    const unsigned header_length = ip->header_length();
    ip->ip_len = std::uint16_t(header_length + p->p_bytes);
    ip->ip_off = 0;
    pool_put(&partial_pool, p);

    datagram->m_data -= header_length;
    datagram->m_len += int(header_length);
    datagram->m_pkthdr.len = ip->ip_len;
    datagram->m_pkthdr.csum_flags = 0;
    return datagram;
}

static int check_fragment(const ip_header *ip)
{
    const unsigned header_length = ip->header_length();
    const unsigned offset = (ip->ip_off & IP_OFFMASK) * 8;
    const unsigned length = ip->ip_len - header_length;

    if ((offset == 0 ? unsigned{ip->ip_len} : header_length + offset) < IP_UNCUT ||
        (ip->ip_off & IP_MF && (length == 0 || length % 8 != 0))) {
        ip_statinc(IP_STAT_BADFRAGS);
        return EINVAL;
    }
    if (offset + ip->ip_len > IP_MAXPACKET) {
        ip_statinc(IP_STAT_TOOLONG);
        return EINVAL;
    }
    return 0;
}

/*
 * The datagram that the new fragment completes; or null with the fragment kept, or dropped. With an
 * error the fragment is as it was.
 */
static int add_fragment(mbuf *m, partial **completed, partial_list &doomed) REQUIRES(ipfr_lock)
{
    auto *ip = mtod<ip_header>(m);
    const int security = m->m_flags & SECURITY;
    const unsigned header_length = ip->header_length();
    partial *p = find_partial(ip);

    if (p && (p->p_tos != ip->ip_tos || p->p_security != security)) {
        ip_statinc(IP_STAT_BADFRAGS);
        return EINVAL;
    }
    ip_statinc(IP_STAT_FRAGMENTS);
    fragment *f = pool_cache_get(fragment_cache, PR_NOWAIT);
    if (!f) {
        ip_statinc(IP_STAT_RCVMEMDROP);
        return ENOMEM;
    }
    *f = {.f_data = m,
          .f_ip = ip,
          .f_offset = std::uint16_t((ip->ip_off & IP_OFFMASK) * 8),
          .f_length = std::uint16_t(ip->ip_len - header_length),
          .f_more = (ip->ip_off & IP_MF) != 0};
    m->m_data += header_length;
    m->m_len -= int(header_length);
    m->m_pkthdr.len -= int(header_length);

    if (!p)
        p = partial_create(ip, security, doomed);
    if (!p || !insert_fragment(p, f)) {
        ip_statinc(IP_STAT_FRAGDROPPED);
        fragment_free(f);
        return 0;
    }
    if (is_whole_datagram(p)) {
        partial_unlink(p);
        *completed = p;
    }
    limit_fragments(doomed);
    return 0;
}

int ip_reass_packet(mbuf **datagram)
{
    partial *completed = nullptr;
    partial_list doomed;

    if (int error = check_fragment(mtod<ip_header>(*datagram)))
        return error;
    /* The header of the first will be the whole datagram's, and others may share it. */
    if (M_DATA_READONLY(*datagram)) {
        *datagram = m_pullup(*datagram, int(mtod<ip_header>(*datagram)->header_length()));
        if (!*datagram) {
            ip_statinc(IP_STAT_RCVMEMDROP);
            return ENOMEM;
        }
    }
    {
        const mutex_spin_guard guard(ipfr_lock);
        if (int error = add_fragment(*datagram, &completed, doomed))
            return error;
    }
    free_all(doomed);
    *datagram = nullptr;
    if (!completed)
        return 0;
    if (completed->p_fragments.first()->f_ip->header_length() + completed->p_bytes > IP_MAXPACKET) {
        ip_statinc(IP_STAT_TOOLONG);
        partial_free(completed);
        return 0;
    }
    *datagram = join_fragments(completed);
    ip_statinc(IP_STAT_REASSEMBLED);
    return 0;
}

/*
 * Let all datagrams age, and give up those whose time is over. The result is the time left to the
 * fragment in the middle: ageing by so much more gives up the older half, and who is of that age.
 */
static unsigned ip_reass_ttl_decr(unsigned ticks, partial_list &doomed) REQUIRES(ipfr_lock)
{
    static constinit int fragments_of_age[LIFE + 1];

    memset(fragments_of_age, 0, sizeof(fragments_of_age));
    for (partial_list &bucket : ip_frags) {
        for (partial &p : bucket) {
            if (p.p_ttl > ticks) {
                p.p_ttl -= ticks;
                fragments_of_age[p.p_ttl] += int(p.p_count);
            } else {
                ip_statinc(IP_STAT_FRAGTIMEOUT);
                ip_freef(&p, doomed);
            }
        }
    }
    unsigned age = LIFE;
    for (int younger = fragments_of_age[age]; younger < ip_nfrags - ip_nfrags / 2;)
        younger += fragments_of_age[--age];
    return age;
}

void ip_reass_slowtimo()
{
    partial_list doomed;
    {
        const mutex_spin_guard guard(ipfr_lock);
        ip_reass_ttl_decr(1, doomed);
        if (ip_maxfragpackets >= 0)
            limit_to(ip_maxfragpackets, doomed);
    }
    free_all(doomed);
}

void ip_reass_drain()
{
    partial_list doomed;
    {
        const mutex_spin_guard guard(ipfr_lock);
        ip_reass_ttl_decr(ip_reass_ttl_decr(0, doomed), doomed);
    }
    free_all(doomed);
}
