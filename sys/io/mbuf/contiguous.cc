/*
 * Bytes in one piece, for who wants to look at a header as a record. Gathering takes a little more
 * than was asked for, so that the next header needs no gathering.
 */
#include "io/mbuf/impl.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"

/* Move at least `length` bytes from the front of `chain`, if it has them, behind those of `to`. */
static bool m_gather(mbuf *to, mbuf *chain, int length)
{
    int room = M_TRAILINGSPACE(to);
    KASSERT(length <= room);
    do {
        const int count = min(min(max(length, max_protohdr), room), chain->m_len);
        memcpy(to->m_data + to->m_len, chain->m_data, count);
        to->m_len += count;
        length -= count;
        room -= count;
        chain->m_data += count;
        chain->m_len -= count;
        if (chain->m_len == 0)
            chain = m_free(chain);
    } while (length > 0 && chain);
    to->m_next = chain;
    return length <= 0;
}

bool m_ensure_contig(mbuf **chain, int length)
{
    mbuf *m = *chain;
    KASSERT(length != M_COPYALL);
    if (!(m->m_flags & M_EXT) && m->m_next && m->m_data + length < M_BUFFER(m) + M_BUFFER_SIZE(m))
        return m->m_len >= length || m_gather(m, m->m_next, length - m->m_len);
    if (length > MHLEN)
        return false;

    mbuf *head = m_get(M_NOSLEEP, m->m_type);
    if (!head)
        return false;
    if (m->m_flags & M_PKTHDR)
        m_move_pkthdr(head, m);
    *chain = head;
    return m_gather(head, m, length);
}

mbuf *m_pullup(mbuf *m, int length)
{
    return m_ensure_contig(&m, length) ? m : m_freem(m);
}

mbuf *m_copyup(mbuf *m, int length, int room)
{
    KASSERT(length != M_COPYALL);
    mbuf *head = length <= MHLEN - room ? m_get(M_NOSLEEP, m->m_type) : nullptr;
    if (!head)
        return m_freem(m);
    if (m->m_flags & M_PKTHDR)
        m_move_pkthdr(head, m);
    head->m_data += room;
    return m_gather(head, m, length) ? head : m_freem(head);
}

static bool is_aligned(const char *p)
{
    return reinterpret_cast<std::uintptr_t>(p) % 4 == 0;
}

/* The first bytes of the chain behind `m` move to a place of their own. */
static void take_from_next(mbuf *m, int length, char *to)
{
    m_copydata(m->m_next, 0, length, to);
    m_adj(m->m_next, length);
}

/* All that `m` has behind the offset goes into a new mbuf. */
static mbuf *copy_of_rest(mbuf *m, int offset, int length)
{
    mbuf *copy = m_dup(m, offset, m->m_len - offset, M_NOSLEEP);
    if (!copy || copy->m_len < length) {
        m_freem(copy);
        return nullptr;
    }
    if (copy->m_flags & M_PKTHDR)
        m_remove_pkthdr(copy);
    m_last(copy)->m_next = m->m_next;
    m->m_next = copy;
    m->m_len = offset;
    return copy;
}

/* The piece, which begins in `m` and ends behind it, goes into a new mbuf between the two. */
static mbuf *piece_of_its_own(mbuf *m, int offset, int length)
{
    mbuf *piece = length > MLEN ? m_getcl(M_NOSLEEP, m->m_type, 0) : m_get(M_NOSLEEP, m->m_type);
    if (!piece)
        return nullptr;
    const int head = m->m_len - offset;
    memcpy(piece->m_data, m->m_data + offset, head);
    take_from_next(m, length - head, piece->m_data + head);
    m->m_len = offset;
    piece->m_len = length;
    piece->m_next = m->m_next;
    m->m_next = piece;
    return piece;
}

/* The piece begins in `m`. What costs least is tried first. */
static mbuf *pull_down(mbuf *m, int offset, int length, int *at)
{
    const int head = m->m_len - offset;
    const int tail = length - head; /* in the mbufs behind, or negative */
    mbuf *next = m->m_next;
    if (tail > 0 && (!next || m_length(next) < tail))
        return nullptr;

    if ((offset == 0 || at) && !M_DATA_READONLY(m) && is_aligned(m->m_data + offset) &&
        tail <= M_TRAILINGSPACE(m)) {
        if (tail > 0) {
            take_from_next(m, tail, m->m_data + m->m_len);
            m->m_len += tail;
        }
        if (at)
            *at = offset;
        return m;
    }
    if (tail <= 0)
        return copy_of_rest(m, offset, length);
    if (head <= M_LEADINGSPACE(next) && tail <= next->m_len && is_aligned(next->m_data - head)) {
        next->m_data -= head;
        next->m_len += head;
        memcpy(next->m_data, m->m_data + offset, head);
        m->m_len = offset;
        return next;
    }
    return piece_of_its_own(m, offset, length);
}

mbuf *m_pulldown(mbuf *chain, int offset, int length, int *at)
{
    if (!chain)
        panic("m_pulldown: m == NULL");
    KASSERT(length != M_COPYALL);
    if (at)
        *at = 0;
    mbuf *m = length <= MCLBYTES ? chain : nullptr;
    for (; m && offset >= m->m_len; m = m->m_next)
        offset -= m->m_len;
    mbuf *piece = m ? pull_down(m, offset, length, at) : nullptr;
    return piece ? piece : m_freem(chain);
}
