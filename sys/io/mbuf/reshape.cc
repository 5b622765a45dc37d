/* Cutting chains, joining them, and making room in front. */
#include "io/mbuf/impl.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"

/* Put all of `m` behind an offset into `rest`, an empty mbuf, with what follows in the chain. */
static mbuf *cut_off(mbuf *m, int offset, mbuf *rest)
{
    const int length = m->m_len - offset;
    // Storage outside is shared, not copied, so both mbufs then look at different parts of the
    // same bytes. What lies inside an mbuf has to be copied.
    if (length > 0 && m->m_flags & M_EXT) {
        m_share(rest, m);
        rest->m_data = m->m_data + offset;
    } else if (length > 0) {
        m_align(rest, length);
        memcpy(rest->m_data, m->m_data + offset, length);
    }
    rest->m_len = length;
    rest->m_next = m->m_next;
    m->m_len = offset;
    m->m_next = nullptr;
    return rest;
}

/* The mbuf in which the first part ends, and how much of it belongs to that. */
static mbuf *find_end(mbuf *m, int *length)
{
    // An end that falls on a border belongs to the mbuf before it. In mbufs of 100 and 50 bytes,
    // 100 gives the first with 100, 120 the second with 20, and 151 gives null.
    for (; m && *length > m->m_len; m = m->m_next)
        *length -= m->m_len;
    return m;
}

// Null means no memory or a chain shorter than `length`, but also that nothing lies behind the
// cut. Without memory the chain stays whole.
mbuf *m_split_plain(mbuf *chain, int length, int how)
{
    KASSERT(length != M_COPYALL);
    mbuf *m = find_end(chain, &length);
    if (!m)
        return nullptr;
    if (length == m->m_len) {
        mbuf *rest = m->m_next;
        m->m_next = nullptr;
        return rest;
    }
    mbuf *rest = m_get(how, m->m_type);
    return rest ? cut_off(m, length, rest) : nullptr;
}

mbuf *m_split(mbuf *packet, int length, int how)
{
    if (!(packet->m_flags & M_PKTHDR))
        return m_split_plain(packet, length, how);

    int offset = length;
    mbuf *m = find_end(packet, &offset);
    mbuf *rest = m ? m_gethdr(how, packet->m_type) : nullptr;
    if (!rest)
        return nullptr;
    if (!(m->m_flags & M_EXT) && m->m_len - offset > MHLEN) {
        /* Too much for an mbuf with a header, which therefore gets nothing. */
        m_align(rest, 0);
        rest->m_next = m_split_plain(m, offset, how);
        // Here `offset` is less than `m_len`, so null can only mean that there was no memory.
        if (!rest->m_next) {
            m_free(rest);
            return nullptr;
        }
    } else {
        cut_off(m, offset, rest);
    }
    rest->m_pkthdr.rcvif.index = packet->m_pkthdr.rcvif.index;
    // The old total is needed before it is replaced: 1500 bytes cut at 600 give 900 here, then 600
    // in front.
    rest->m_pkthdr.len = packet->m_pkthdr.len - length;
    packet->m_pkthdr.len = length;
    return rest;
}

static int trim_front(mbuf *m, int length)
{
    const int wanted = length;
    for (; m && length > 0; m = m->m_next) {
        const int count = min(length, m->m_len);
        m->m_data += count;
        m->m_len -= count;
        length -= count;
    }
    return wanted - length;
}

/* Leaves the mbufs that become empty where they are. */
static int trim_end(mbuf *chain, int length)
{
    int total = 0;
    for (const mbuf *m = chain; m; m = m->m_next)
        total += m->m_len;
    // If asked for more than there is, keep nothing. Taking 70 bytes from 100 and 50 keeps 80: the
    // first mbuf shrinks to 80, the second to 0.
    int keep = max(total - length, 0);
    const int trimmed = total - keep;
    for (mbuf *m = chain; m; m = m->m_next) {
        m->m_len = min(m->m_len, keep);
        keep -= m->m_len;
    }
    return trimmed;
}

void m_adj(mbuf *m, int length)
{
    if (!m)
        return;
    const int trimmed = length >= 0 ? trim_front(m, length) : trim_end(m, -length);
    if (m->m_flags & M_PKTHDR)
        m->m_pkthdr.len -= trimmed;
}

// What is behind gets copied into the room at the end, up to the first mbuf that does not fit;
// from there on it is linked as it is. `m_pkthdr.len` is left to the caller.
void m_cat(mbuf *m, mbuf *behind)
{
    m = m_last(m);
    while (behind && behind->m_len <= M_TRAILINGSPACE(m)) {
        memcpy(m->m_data + m->m_len, behind->m_data, behind->m_len);
        m->m_len += behind->m_len;
        behind = m_free(behind);
    }
    m->m_next = behind;
}

// On failure the whole chain is freed, so the caller must not use `m` again. The new bytes are
// neither filled in nor added to `m_pkthdr.len`.
mbuf *m_prepend(mbuf *m, int length, int how)
{
    KASSERT(length != M_COPYALL);
    if (length > MHLEN)
        panic("m_prepend: len > MHLEN");
    mbuf *head = m_get(how, m->m_type);
    if (!head)
        return m_freem(m);
    if (m->m_flags & M_PKTHDR)
        m_move_pkthdr(head, m);
    head->m_next = m;
    m_align(head, length);
    head->m_len = length;
    return head;
}

// Leaves the room in front, for a buffer not yet used. The start is rounded down to a multiple of
// 4: in 100 bytes, 30 begin at 68, not 70. `m_len` does not change.
void m_align(mbuf *m, int length)
{
    KASSERT(length != M_COPYALL);
    KASSERT(M_LEADINGSPACE(m) == 0);
    KASSERT(length <= M_BUFFER_SIZE(m));
    m->m_data += (M_BUFFER_SIZE(m) - length) & ~3;
}

/* All of a packet that fits into one mbuf goes into its first one, which has its data inside. */
static bool gather_in_head(mbuf *m, int how)
{
    const int behind = m->m_pkthdr.len - m->m_len;
    if (m->m_pkthdr.len > MHLEN) {
        /* The description of a cluster lies where the data is. */
        mbuf *saved = m_get(how, MT_DATA);
        if (!saved)
            return false;
        memcpy(saved->m_data, m->m_data, m->m_len);
        const bool outside = m_clget(m, how);
        if (outside)
            memcpy(m->m_data, saved->m_data, m->m_len);
        m_free(saved);
        if (!outside)
            return false;
    } else if (M_TRAILINGSPACE(m) < behind) {
        memmove(m->m_pktdat, m->m_data, m->m_len);
        m->m_data = m->m_pktdat;
    }
    m_copydata(m->m_next, 0, behind, m->m_data + m->m_len);
    m->m_len += behind;
    m->m_next = m_freem(m->m_next);
    return true;
}

// Without memory it gives null and the packet still belongs to the caller, unlike with m_prepend.
// The old mbufs are freed only once their bytes are copied.
mbuf *m_defrag(mbuf *m, int how)
{
    KASSERT((m->m_flags & M_PKTHDR) != 0);
    if (!m->m_next)
        return m;
    if (!(m->m_flags & M_EXT) && m->m_pkthdr.len <= MCLBYTES)
        return gather_in_head(m, how) ? m : nullptr;

    const int behind = m->m_pkthdr.len - m->m_len;
    mbuf *rest = nullptr;
    mbuf **end = &rest;
    for (int copied = 0; copied < behind;) {
        const int left = behind - copied;
        // For 2 * MCLBYTES + MLEN bytes this takes two clusters and then, as no more than MLEN are
        // left, a plain mbuf.
        mbuf *n = left > MLEN ? m_getcl(how, MT_DATA, 0) : m_get(how, MT_DATA);
        if (!n)
            return m_freem(rest);
        n->m_len = min(left, M_BUFFER_SIZE(n));
        m_copydata(m->m_next, copied, n->m_len, n->m_data);
        copied += n->m_len;
        *end = n;
        end = &n->m_next;
    }
    m_freem(m->m_next);
    m->m_next = rest;
    return m;
}
