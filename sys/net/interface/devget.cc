/* For drivers: packets from the memory that their device fills. */
#include "io/mbuf/mbuf.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "net/interface/if.h"

/* Up to so many bytes that lie together. Large pieces want a cluster. */
static bool copy_in(mbuf *m, const char *from, int length)
{
    if (length >= MINCLSIZE) {
        if (!m_clget(m, M_NOSLEEP))
            return false;
    } else if (m->m_flags & M_PKTHDR && length + max_linkhdr <= MHLEN) {
        m->m_data += max_linkhdr; /* whoever sends it on puts another link header there */
    }
    m->m_len = min(length, M_TRAILINGSPACE(m));
    memcpy(m->m_data, from, m->m_len);
    return true;
}

mbuf *m_devget(char *buffer, int length, int trailer, ifnet *ifp)
{
    constexpr int TRAILER_HEADER = 4; /* the type and length of what the trailer holds */
    const char *at = buffer, *end = buffer + length;
    if (trailer) {
        at += trailer + TRAILER_HEADER;
        length -= TRAILER_HEADER;
    }
    mbuf *packet = length > 0 ? m_gethdr(M_NOSLEEP, MT_DATA) : nullptr;
    if (!packet)
        return nullptr;
    packet->m_pkthdr.len = length;
    packet->m_pkthdr.rcvif.index = ifp->if_index;

    for (mbuf *m = packet; m && copy_in(m, at, min(length, int(end - at)));
         m = m->m_next = m_get(M_NOSLEEP, MT_DATA)) {
        length -= m->m_len;
        if (length == 0)
            return packet;
        at += m->m_len;
        if (at == end)
            at = buffer;
    }
    return m_freem(packet);
}
