/* For drivers: packets from the memory that their device fills. */
#include "io/mbuf/mbuf.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "net/interface/if.h"

/* Some of the bytes, which lie together. */
static void copy_in(mbuf *m, const char *from, int length)
{
    m->m_len = min(length, M_TRAILINGSPACE(m));
    memcpy(m->m_data, from, m->m_len);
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
    if (length >= MINCLSIZE)
        m_clget(packet, M_NOSLEEP);
    else if (length + max_linkhdr <= MHLEN)
        packet->m_data += max_linkhdr; /* whoever sends it on puts another link header there */

    for (mbuf *m = packet; m; m = m->m_next = m_getfor(length, M_NOSLEEP, MT_DATA)) {
        copy_in(m, at, min(length, int(end - at)));
        length -= m->m_len;
        if (length == 0)
            return packet;
        at += m->m_len;
        if (at == end)
            at = buffer;
    }
    return m_freem(packet);
}
