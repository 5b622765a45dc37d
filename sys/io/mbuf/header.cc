/* Packet headers, and the tags that protocols put on them. */
#include "io/mbuf/mbuf.h"
#include "kern/alloc/kern_malloc.h"
#include "lib/libkern/string.h"

/* Where a header goes there is neither storage outside nor a tag that would get lost. */
static void check_target(const mbuf *to, const mbuf *from)
{
    // The flags of `to` are replaced below, so M_EXT would be lost and the storage with it.
    KASSERT((to->m_flags & M_EXT) == 0);
    KASSERT((to->m_flags & M_PKTHDR) == 0 || to->m_pkthdr.tags == nullptr);
    KASSERT((from->m_flags & M_PKTHDR) != 0);
}

void m_move_pkthdr(mbuf *to, mbuf *from)
{
    check_target(to, from);
    to->m_pkthdr = from->m_pkthdr;
    to->m_flags = from->m_flags & M_HDRCOPY_FLAGS;
    // The header takes the first 40 bytes of `m_dat`, and data starts behind it. So `to` is filled
    // after this, not before.
    to->m_data = to->m_pktdat;
    // The tags now belong to `to`; without the flag, m_free() does not delete them a second time.
    // Data inside `from` stays where it is.
    from->m_flags &= ~M_PKTHDR;
}

void m_copy_pkthdr(mbuf *to, const mbuf *from)
{
    check_target(to, from);
    to->m_pkthdr = from->m_pkthdr;
    to->m_flags = from->m_flags & M_HDRCOPY_FLAGS;
    to->m_data = to->m_pktdat;
    // The assignment made both headers point to the same tags. m_tag_copy_chain() first deletes
    // those of `to`, and so would free those of `from`.
    to->m_pkthdr.tags = nullptr;
    m_tag_copy_chain(to, from);
}

void m_remove_pkthdr(mbuf *m)
{
    KASSERT((m->m_flags & M_PKTHDR) != 0);
    m_tag_delete_chain(m);
    m->m_flags &= ~M_PKTHDR;
    m->m_pkthdr = {};
}

m_tag *m_tag_get(int type, int length, int how)
{
    if (length < 0)
        return nullptr;
    auto *tag = static_cast<m_tag *>(
        kern_malloc(sizeof(m_tag) + length, how == M_MAYSLEEP ? 0 : MALLOC_NOWAIT));
    if (!tag)
        return nullptr;
    // `tag_link` is not set here: m_tag_prepend() and m_tag_copy_chain() do that.
    tag->tag_type = std::uint16_t(type);
    tag->tag_len = std::uint16_t(length);
    return tag;
}

void m_tag_free(m_tag *tag)
{
    kern_free(tag);
}

// The newest tag comes first, so m_tag_find() gives the latest of its type.
void m_tag_prepend(mbuf *m, m_tag *tag)
{
    KASSERT((m->m_flags & M_PKTHDR) != 0);
    tag->tag_link = m->m_pkthdr.tags;
    m->m_pkthdr.tags = tag;
}

void m_tag_unlink(mbuf *m, m_tag *tag)
{
    KASSERT((m->m_flags & M_PKTHDR) != 0);
    m_tag **link = &m->m_pkthdr.tags;
    // The tag must be on this header, as nothing else ends the loop. Walking the links lets the
    // first tag go like any other.
    while (*link != tag)
        link = &(*link)->tag_link;
    *link = tag->tag_link;
}

void m_tag_delete(mbuf *m, m_tag *tag)
{
    m_tag_unlink(m, tag);
    m_tag_free(tag);
}

void m_tag_delete_chain(mbuf *m)
{
    KASSERT((m->m_flags & M_PKTHDR) != 0);
    while (m_tag *tag = m->m_pkthdr.tags) {
        m->m_pkthdr.tags = tag->tag_link;
        m_tag_free(tag);
    }
}

m_tag *m_tag_find(const mbuf *m, int type)
{
    KASSERT((m->m_flags & M_PKTHDR) != 0);
    m_tag *tag = m->m_pkthdr.tags;
    while (tag && tag->tag_type != type)
        tag = tag->tag_link;
    return tag;
}

m_tag *m_tag_copy(const m_tag *tag)
{
    m_tag *copy = m_tag_get(tag->tag_type, tag->tag_len, M_NOSLEEP);
    if (copy)
        memcpy(copy + 1, tag + 1, tag->tag_len);
    return copy;
}

int m_tag_copy_chain(mbuf *to, const mbuf *from)
{
    KASSERT((from->m_flags & M_PKTHDR) != 0);
    m_tag_delete_chain(to);
    m_tag **end = &to->m_pkthdr.tags;
    for (const m_tag *tag = from->m_pkthdr.tags; tag; tag = tag->tag_link) {
        *end = m_tag_copy(tag);
        // All tags or none. The failed copy left null at the end, so the chain so far can be
        // deleted.
        if (!*end) {
            m_tag_delete_chain(to);
            return 0;
        }
        // A fresh tag has no valid link, and this one may be the last.
        end = &(*end)->tag_link;
        *end = nullptr;
    }
    return 1;
}

static void verify_mbuf(const mbuf *m)
{
    if (m->m_type == MT_FREE)
        panic("m_verify_packet: mbuf already freed (n = %p)", static_cast<const void *>(m));
    if (m->m_nextpkt)
        panic("m_verify_packet: m_nextpkt not null (m_nextpkt = %p)",
              static_cast<void *>(m->m_nextpkt));
    if (m->m_len < 0)
        panic("m_verify_packet: incorrect length (len = %d)", m->m_len);

    const char *low = M_BUFFER(m);
    const char *high = low + M_BUFFER_SIZE(m);
    // Data may end right at `high`: in a cluster, 48 bytes from 2000 on fit, 49 do not.
    if (m->m_data < low || m->m_data + m->m_len > high)
        panic("m_verify_packet: m_data not in packet(dat = %p, len = %d, low = %p, high = %p)",
              m->m_data, m->m_len, low, high);
}

void m_verify_packet(const mbuf *m)
{
    if (!(m->m_flags & M_PKTHDR))
        panic("m_verify_packet: mbuf doesn't have M_PKTHDR");
    int length = 0;
    // Each mbuf is checked before its length counts, so a negative one cannot hide in the sum.
    for (const mbuf *n = m; n; n = n->m_next) {
        verify_mbuf(n);
        length += n->m_len;
    }
    if (length != m->m_pkthdr.len)
        panic("m_verify_packet: inconsistent mbuf length (%d != %d)", length, m->m_pkthdr.len);
}
