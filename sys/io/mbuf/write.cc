/* Writing into chains, which may grow by that, or have parts that others share. */
#include "abi/errno.h"
#include "io/mbuf/impl.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"

/* As far as the chain goes. */
static void write_bytes(mbuf *m, int offset, int length, const void *from)
{
    auto *bytes = static_cast<const char *>(from);
    for (; m && length > 0; m = m->m_next) {
        const int count = min(length, m->m_len - offset);
        if (count <= 0) {
            offset -= m->m_len;
            continue;
        }
        KASSERT(!M_DATA_READONLY(m));
        memcpy(m->m_data + offset, bytes, count);
        bytes += count;
        length -= count;
        offset = 0;
    }
}

/* The end of a chain that can take more bytes: the last mbuf or a new one; null without memory. */
static mbuf *end_with_room(mbuf *last, int wanted)
{
    if (wanted >= MINCLSIZE && last->m_len == 0 && !(last->m_flags & M_EXT))
        m_clget(last, M_NOSLEEP);
    if (M_TRAILINGSPACE(last) > 0)
        return last;
    return last->m_next = m_getfor(wanted, M_NOSLEEP, last->m_type);
}

/*
 * Append bytes: first so many zeroes, then what the caller writes over. Gives how many there was
 * memory for.
 */
static int extend(mbuf *m, int length, int zeroes)
{
    int left = length;
    for (m = m_last(m); left > 0 && (m = end_with_room(m, left));) {
        const int count = min(left, M_TRAILINGSPACE(m));
        memset(m->m_data + m->m_len, 0, clamp(zeroes, 0, count));
        zeroes -= count;
        m->m_len += count;
        left -= count;
    }
    return length - left;
}

void m_copyback(mbuf *m, int offset, int length, const void *from)
{
    if (!m)
        return;
    if (length == M_COPYALL)
        length = m_length(m) - offset;

    int there = 0;
    for (const mbuf *n = m; n; n = n->m_next)
        there += n->m_len;
    if (offset + length > there)
        there += extend(m, offset + length - there, offset - there);
    write_bytes(m, offset, length, from);
    if (m->m_flags & M_PKTHDR && m->m_pkthdr.len < min(there, offset + length))
        m->m_pkthdr.len = min(there, offset + length);
}

/*
 * Move up to `length` bytes that may not be written to from the front of a chain into a new mbuf,
 * which takes their place.
 */
static int replace_front(mbuf **chain, int length, int how)
{
    mbuf *old = *chain;
    mbuf *copy = m_get(how, old->m_type);
    if (!copy)
        return ENOBUFS;
    if (old->m_flags & M_PKTHDR)
        m_move_pkthdr(copy, old);
    else if (length >= MINCLSIZE)
        m_clget(copy, M_NOSLEEP);

    int left = min(length, M_TRAILINGSPACE(copy));
    while (left > 0 && old && old->m_type == copy->m_type && M_DATA_READONLY(old)) {
        const int count = min(left, old->m_len);
        memcpy(copy->m_data + copy->m_len, old->m_data, count);
        copy->m_len += count;
        left -= count;
        old->m_data += count;
        old->m_len -= count;
        if (old->m_len == 0)
            old = m_free(old);
    }
    copy->m_next = old;
    *chain = copy;
    return 0;
}

int m_makewritable(mbuf **chain, int offset, int length, int how)
{
    if (length == M_COPYALL)
        length = m_length(*chain) - offset;
    while (length > 0 && *chain) {
        mbuf *m = *chain;
        if (offset < m->m_len && M_DATA_READONLY(m)) {
            if (offset == 0) {
                if (int error = replace_front(chain, length, how))
                    return error;
                continue;
            }
            mbuf *rest = m_split_plain(m, offset, how);
            if (!rest)
                return ENOBUFS;
            m->m_next = rest;
        }
        if (offset >= m->m_len) {
            offset -= m->m_len;
        } else {
            length -= m->m_len - offset;
            offset = 0;
        }
        chain = &m->m_next;
    }
    return 0;
}

mbuf *m_copyback_cow(mbuf *m, int offset, int length, const void *from, int how)
{
    KASSERT(length != M_COPYALL);
    if (m_makewritable(&m, offset, length, how) != 0)
        return m_freem(m);
    write_bytes(m, offset, length, from);
    return m;
}
