/* Copying chains, and copying between chains and plain memory. */
#include "io/mbuf/mbuf.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"

/* Up to so many bytes from an offset in one mbuf: shared, if they are outside, or in a copy. */
static void copy_piece(mbuf *to, mbuf *from, int offset, int length, int how, bool deep)
{
    // m_share() needs a `to` without storage outside, so this returns before m_clget(). The piece
    // is as long as was asked.
    if (from->m_flags & M_EXT && !deep) {
        m_share(to, from);
        to->m_data = from->m_data + offset;
        to->m_len = length;
        return;
    }
    if (from->m_flags & M_EXT)
        m_clget(to, how); /* without a cluster it is more pieces */
    // This may be less than was asked, and the caller goes on from `m_len`. Of 3000 bytes outside,
    // a cluster takes 2048 and the next round 952; without clusters a round takes at most 216.
    to->m_len = min(length, M_TRAILINGSPACE(to));
    memcpy(to->m_data, from->m_data + offset, to->m_len);
}

static mbuf *copy_range(mbuf *m, int offset, int length, int how, bool deep)
{
    if (offset < 0 || (length < 0 && length != M_COPYALL))
        panic("m_copy_internal: off %d, len %d", offset, length);

    const mbuf *header = offset == 0 && m->m_flags & M_PKTHDR ? m : nullptr;
    // Offset 300 in two mbufs of 200 bytes becomes 100 in the second. An offset right at the end
    // of an mbuf steps on to the next, or to null behind the last.
    for (; offset > 0; m = m->m_next) {
        if (!m)
            panic("m_copy_internal: m == NULL, off %d", offset);
        if (offset < m->m_len)
            break;
        offset -= m->m_len;
    }

    mbuf *copy = nullptr;
    mbuf **end = &copy;
    int left = length == M_COPYALL ? INT32_MAX : length;
    // With M_COPYALL the end of the chain ends the loop; with a length it is a panic. A length of
    // 0 gives null.
    while (left > 0 && (m || length != M_COPYALL)) {
        if (!m)
            panic("m_copy_internal: m == NULL, len %d [!COPYALL]", left);
        mbuf *n = m_get(how, m->m_type);
        if (!n)
            return m_freem(copy);
        *end = n;
        end = &n->m_next;
        if (header) {
            // This comes before the data, since it resets the flags and `m_data` and refuses an
            // mbuf with storage outside.
            m_copy_pkthdr(n, header);
            // The copied header still has the length of the whole packet, say 1500 when 100 bytes
            // are wanted.
            if (length != M_COPYALL)
                n->m_pkthdr.len = length;
            header = nullptr;
        }
        copy_piece(n, m, offset, min(left, m->m_len - offset), how, deep);
        left -= n->m_len;
        offset += n->m_len;
        // After a deep copy that was cut short, the next round stays in the same source mbuf.
        if (offset == m->m_len) {
            m = m->m_next;
            offset = 0;
        }
    }
    return copy;
}

mbuf *m_copym(mbuf *m, int offset, int length, int how)
{
    return copy_range(m, offset, length, how, false);
}

mbuf *m_dup(mbuf *m, int offset, int length, int how)
{
    return copy_range(m, offset, length, how, true);
}

mbuf *m_copypacket(mbuf *m, int how)
{
    if (!(m->m_flags & M_PKTHDR))
        panic("m_copypacket: no header (m = %p)", static_cast<void *>(m));
    return copy_range(m, 0, M_COPYALL, how, false);
}

void m_copydata(const mbuf *chain, int offset, int length, void *to)
{
    if (offset < 0 || length < 0)
        panic("m_copydata: off %d, len %d", offset, length);

    const mbuf *m = chain;
    int skipped = 0;
    for (; offset > skipped; m = m->m_next) {
        if (!m)
            panic("m_copydata(%p,%d,%d,%p): m=NULL, off=%d (%d)", chain, length, offset, to,
                  offset - skipped, skipped);
        if (offset - skipped < m->m_len)
            break;
        skipped += m->m_len;
    }

    int start = offset - skipped;
    for (int copied = 0; copied < length; m = m->m_next) {
        if (!m)
            panic("m_copydata(%p,%d,%d,%p): m=NULL, off=%d (%d), len=%d (%d)", chain, length,
                  offset, to, 0, offset, length - copied, copied);
        const int count = min(length - copied, m->m_len - start);
        memcpy(static_cast<char *>(to) + copied, m->m_data + start, count);
        copied += count;
        start = 0;
    }
}

// A result other than 0 stops the walk and goes to the caller. An empty mbuf on the way gives a
// call with length 0.
int m_apply(mbuf *m, int offset, int length,
            int (*function)(void *argument, void *piece, unsigned length), void *argument)
{
    KASSERT(offset >= 0);
    KASSERT(length >= 0);
    for (; offset > 0 && offset >= m->m_len; m = m->m_next) {
        offset -= m->m_len;
        KASSERT(m->m_next != NULL || (offset == 0 && length == 0));
    }
    for (; length > 0; m = m->m_next) {
        KASSERT(m != NULL);
        const int count = min(length, m->m_len - offset);
        if (int result = function(argument, m->m_data + offset, unsigned(count)))
            return result;
        length -= count;
        offset = 0;
    }
    return 0;
}

mbuf *m_getptr(mbuf *m, int offset, int *at)
{
    if (offset < 0)
        return nullptr;
    // Stopping at the last mbuf makes the end of the chain a valid place: with 100 and 50 bytes,
    // 100 is the start of the second mbuf, 150 its end, and 151 gives null.
    while (offset >= m->m_len && m->m_next) {
        offset -= m->m_len;
        m = m->m_next;
    }
    if (offset > m->m_len)
        return nullptr;
    *at = offset;
    return m;
}
