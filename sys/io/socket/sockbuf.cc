/* Adding to a socket buffer and taking from it. */
#include "io/socket/sockbuf.h"
#include "abi/errno.h"
#include "abi/socket.h"
#include "io/socket/records.h"
#include "io/socket/socket.h"
#include "kern/base/printf.h"
#include "lib/libkern/string.h"

/* So few bytes are copied into the packet buffer before them, if they fit in there. */
static constexpr int FEW = MCLBYTES / 4;

// Without a last record the buffer is empty, and the new record is the first one too. The callers
// look after sb_mbtail.
static void sblinkrecord(sockbuf *sb, mbuf *m0) REQUIRES(lock_of(sb))
{
    if (sb->sb_lastrecord)
        sb->sb_lastrecord->m_nextpkt = m0;
    else
        sb->sb_mb = m0;
    sb->sb_lastrecord = m0;
}

/* Count a whole record, and return its last packet buffer. */
static mbuf *charge_all(sockbuf *sb, mbuf *m) REQUIRES(lock_of(sb))
{
    for (;; m = m->m_next) {
        sbcharge(sb, m);
        if (!m->m_next)
            return m;
    }
}

static inline bool fits_behind(mbuf *n, const mbuf *m)
{
    // Behind an end mark, new bytes would slip into a finished record. Types must match, as a
    // packet buffer has one type for all its bytes.
    return n && !(n->m_flags & M_EOR) && m->m_len <= FEW && m->m_type == n->m_type &&
           m->m_len <= M_TRAILINGSPACE(n);
}

/* Nothing is lost with it: no end of a record, or another one can bear that mark. */
static inline bool is_idle(const mbuf *m, const mbuf *n, int eor)
{
    // The mark can move to the next buffer of the chain or, at the chain's end, back to `n`. If
    // neither has the same type, the empty buffer stays to bear it.
    const mbuf *bearer = m->m_next ? m->m_next : n;
    return m->m_len == 0 && (!eor || (bearer && bearer->m_type == m->m_type));
}

/* Append a chain to the record that ends with `n`; null: to an empty buffer. */
void sbcompress(sockbuf *sb, mbuf *m, mbuf *n)
{
    // Gathers the marks of the whole chain. Buffers lose theirs when linked, and the last one gets
    // it back at the end.
    int eor = 0;

    while (m) {
        eor |= m->m_flags & M_EOR;
        if (is_idle(m, n, eor)) {
            // sbappend() has already made this buffer the last record, and it must not point to
            // freed memory.
            if (sb->sb_lastrecord == m)
                sb->sb_lastrecord = m->m_next;
            m = m_free(m);
        } else if (fits_behind(n, m)) {
            memcpy(n->m_data + n->m_len, m->m_data, m->m_len);
            n->m_len += m->m_len;
            // Only bytes are added: the memory of `n` was charged when it was linked, and `m` is
            // freed.
            sb->sb_cc += m->m_len;
            m = m_free(m);
        } else {
            if (n)
                n->m_next = m;
            else
                sb->sb_mb = m;
            sb->sb_mbtail = m;
            sbcharge(sb, m);
            m->m_flags &= ~M_EOR;
            n = m;
            m = m->m_next;
            // Cut off, because the next buffer may be freed or copied instead of linked.
            n->m_next = nullptr;
        }
    }
    if (!eor)
        return;
    if (n)
        n->m_flags |= M_EOR;
    else
        printf("semi-panic: sbcompress\n");
}

void sbappend(sockbuf *sb, mbuf *m)
{
    KASSERT(solocked(sb->sb_so));
    if (!m)
        return;

    // sbcompress() sets sb_mb for an empty buffer, but not sb_lastrecord. Otherwise a tail with an
    // end mark closes its record, and the chain has to start a new one.
    if (!sb->sb_mb)
        sb->sb_lastrecord = m;
    else if (sb->sb_mbtail->m_flags & M_EOR)
        return sbappendrecord(sb, m);
    sbcompress(sb, m, sb->sb_mbtail);
}

void sbappendstream(sockbuf *sb, mbuf *m)
{
    KASSERT(solocked(sb->sb_so));
    KASSERT(sb->sb_mb == sb->sb_lastrecord);
    sbcompress(sb, m, sb->sb_mbtail);
    // A stream has at most one record, and sbcompress() may just have created it.
    sb->sb_lastrecord = sb->sb_mb;
}

/* The rest of a record whose first packet buffer is in place. */
static void append_rest(sockbuf *sb, mbuf *m0) REQUIRES(lock_of(sb))
{
    mbuf *rest = m0->m_next;

    m0->m_next = nullptr;
    // Left on the first buffer, the mark would stand in the middle of the record. On the rest,
    // sbcompress() carries it to the last buffer.
    if (rest && m0->m_flags & M_EOR) {
        m0->m_flags &= ~M_EOR;
        rest->m_flags |= M_EOR;
    }
    sbcompress(sb, rest, m0);
}

void sbappendrecord(sockbuf *sb, mbuf *m0)
{
    KASSERT(solocked(sb->sb_so));
    if (!m0)
        return;
    sbcharge(sb, m0);
    sblinkrecord(sb, m0);
    sb->sb_mbtail = m0;
    append_rest(sb, m0);
}

static bool is_urgent(const mbuf *record)
{
    // Control messages may come before the data, so the first buffer of another type decides.
    while (record && record->m_type == MT_CONTROL)
        record = record->m_next;
    return record && record->m_type == MT_OOBDATA;
}

void sbinsertoob(sockbuf *sb, mbuf *m0)
{
    KASSERT(solocked(sb->sb_so));
    if (!m0)
        return;

    // `place` is the link to change, so the front needs no special case. Urgent records keep their
    // order: U3 added to U1, U2, D gives U1, U2, U3, D.
    mbuf **place = &sb->sb_mb;
    while (*place && is_urgent(*place))
        place = &(*place)->m_nextpkt;
    sbcharge(sb, m0);
    m0->m_nextpkt = *place;
    *place = m0;

    // append_rest() moves sb_mbtail along the new record, but it belongs to the last record. The
    // old tail returns unless the new record is last.
    mbuf *tail = sb->sb_mbtail;
    sb->sb_mbtail = m0;
    append_rest(sb, m0);
    if (m0->m_nextpkt)
        sb->sb_mbtail = tail;
    else
        sb->sb_lastrecord = m0;
}

/* Put a whole record behind the others as it is. */
void sbappendwhole(sockbuf *sb, mbuf *m0)
{
    sb->sb_mbtail = charge_all(sb, m0);
    sblinkrecord(sb, m0);
}

static mbuf *address_mbuf(const sockaddr *address)
{
    mbuf *m = m_get(M_NOSLEEP, MT_SONAME);

    if (!m)
        return nullptr;
    // An address too long for the buffer itself needs external memory.
    if (address->sa_len > MLEN && !m_extmalloc(m, address->sa_len, M_NOSLEEP)) {
        m_free(m);
        return nullptr;
    }
    m->m_len = address->sa_len;
    memcpy(m->m_data, address, address->sa_len);
    return m;
}

int sbappendaddr(sockbuf *sb, const sockaddr *address, mbuf *m0, mbuf *control)
{
    KASSERT(solocked(sb->sb_so));
    if (m0 && !(m0->m_flags & M_PKTHDR))
        panic("sbappendaddr");

    const long needed =
        address->sa_len + (m0 ? m0->m_pkthdr.len : 0) + (control ? m_length(control) : 0);
    // On 0, here or below, nothing has been linked and the caller still owns both chains.
    if (!sbtakes_record(sb, needed))
        return 0;
    mbuf *m = address_mbuf(address);
    if (!m)
        return 0;

    // The record reads address, control messages, data.
    m->m_next = m_add(control, m0);
    sbappendwhole(sb, m);
    return 1;
}

int sbappendcontrol(sockbuf *sb, mbuf *m0, mbuf *control)
{
    KASSERT(solocked(sb->sb_so));
    if (!control)
        panic("sbappendcontrol");

    if (!sbtakes_record(sb, m_length(control) + (m0 ? m_length(m0) : 0)))
        return 0;
    sbappendwhole(sb, m_add(control, m0));
    return 1;
}

/* The packet gets a head that has the address, and the length of both. */
static mbuf *with_address(const sockaddr *address, mbuf *packet)
{
    const int salen = address->sa_len;

    if (!(packet->m_flags & M_PKTHDR))
        panic("sbappendaddrchain");
    KASSERT(salen <= MHLEN);
    mbuf *m = m_gethdr(M_NOSLEEP, MT_SONAME);
    if (!m)
        return nullptr;
    m->m_len = salen;
    memcpy(m->m_data, address, salen);
    m->m_next = packet;
    m->m_pkthdr.len = salen + packet->m_pkthdr.len;
    return m;
}

int sbappendaddrchain(sockbuf *sb, const sockaddr *address, mbuf *packets, int)
{
    mbuf *first = nullptr, **end = &first;

    KASSERT(solocked(sb->sb_so));
    for (mbuf *packet = packets; packet; packet = packet->m_nextpkt) {
        *end = with_address(address, packet);
        if (!*end) {
            // All or nothing: only the new heads are freed, each detached from its packet first.
            // The packets remain the caller's, with their links to each other intact.
            while (first) {
                mbuf *next = first->m_nextpkt;
                first->m_next = nullptr;
                m_free(first);
                first = next;
            }
            return ENOBUFS;
        }
        end = &(*end)->m_nextpkt;
    }
    while (first) {
        mbuf *next = first->m_nextpkt;
        first->m_nextpkt = nullptr;
        // Only the first buffer of a record links to the next record, and that is now the head.
        first->m_next->m_nextpkt = nullptr;
        sbappendwhole(sb, first);
        first = next;
    }
    return 1;
}

/* A packet buffer goes; the next one of its record is returned. */
static mbuf *drop_one(sockbuf *sb, mbuf *m) REQUIRES(lock_of(sb))
{
    // Uncharged first, since the length and flags are read from the buffer.
    sbuncharge(sb, m);
    return m_free(m);
}

void sbdrop(sockbuf *sb, int length)
{
    KASSERT(solocked(sb->sb_so));
    mbuf *m = sb->sb_mb;
    mbuf *next_record = m ? m->m_nextpkt : nullptr;

    // To drop 150 bytes from buffers of 100 and 80, the first is freed and the second keeps its
    // last 30. The count may run over into later records, but not beyond the bytes in the buffer.
    while (length > 0) {
        if (!m) {
            if (!next_record)
                panic("sbdrop(%p,%d): cc=%lu", static_cast<void *>(sb), length, sb->sb_cc);
            m = next_record;
            next_record = m->m_nextpkt;
        } else if (m->m_len > length) {
            m->m_len -= length;
            m->m_data += length;
            sb->sb_cc -= length;
            break;
        } else {
            length -= m->m_len;
            m = drop_one(sb, m);
        }
    }
    // Empty buffers at the front go too, though only those of the current record. If none of it is
    // left, sbsync() makes the next record the first.
    while (m && m->m_len == 0)
        m = drop_one(sb, m);
    sb->sb_mb = m;
    sbsync(sb, next_record);
}

void sbdroprecord(sockbuf *sb)
{
    KASSERT(solocked(sb->sb_so));
    mbuf *m = sb->sb_mb;

    if (!m)
        return;
    // The link is read before the buffer that holds it is freed.
    sb->sb_mb = m->m_nextpkt;
    while (m)
        m = drop_one(sb, m);
    fix_ends(sb);
}

void sbflush(sockbuf *sb)
{
    KASSERT((sb->sb_flags & SB_LOCK) == 0);
    /* An empty record has no bytes, but memory. */
    while (sb->sb_storage > 0)
        sbdrop(sb, sb->sb_cc);
    KASSERT(sb->sb_cc == 0);
    KASSERT_TEXT(!sb->sb_mb, "sb->sb_mb == NULL");
    KASSERT_TEXT(!sb->sb_mbtail, "sb->sb_mbtail == NULL");
    KASSERT_TEXT(!sb->sb_lastrecord, "sb->sb_lastrecord == NULL");
}
