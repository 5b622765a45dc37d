/*
 * Checks that m_devget() gathers a packet from a device buffer in the right order, for several
 * lengths, with and without a trailer, and both with clusters and after they have run out.
 */
#include "io/mbuf/mbuf.h"
#include "kern/test/ktest.h"
#include "lib/libkern/string.h"
#include "net/interface/if.h"
#include <initializer_list>

static char buffer[3000], copy[3000];

/* A buffer that goes round: the packet may begin behind its own header. */
static void get_packets()
{
    for (int i = 0; i < int(sizeof(buffer)); i++)
        buffer[i] = char(i * 7 / 5);
    for (int length : {100, MHLEN, 300, MINCLSIZE, 3000}) {
        for (int trailer : {0, 20}) {
            // For length 100 and trailer 20 the packet begins at 24 and has 96 bytes: 76 up to the
            // end of the data, then 20 from the start of the buffer.
            const int begin = trailer ? trailer + 4 : 0, wanted = trailer ? length - 4 : length;
            mbuf *m = m_devget(buffer, length, trailer, lo0ifp);
            KREQUIRE(m != nullptr);
            m_verify_packet(m);
            KCHECK(m->m_pkthdr.len == wanted && m->m_pkthdr.rcvif.index == lo0ifp->if_index);
            m_copydata(m, 0, wanted, copy);
            KCHECK(memcmp(copy, buffer + begin, length - begin) == 0);
            KCHECK(memcmp(copy + length - begin, buffer, wanted - (length - begin)) == 0);
            m_freem(m);
        }
    }
    KCHECK(m_devget(buffer, 0, 0, lo0ifp) == nullptr);
}

KTEST(packets_from_a_buffer_of_a_device)
{
    mbuf *hoard = nullptr;

    get_packets();
    // Clusters are taken until there are none, and chained so that one m_freem() returns them.
    while (mbuf *m = m_getcl(M_NOSLEEP, MT_DATA, 0)) {
        m->m_next = hoard;
        hoard = m;
    }
    get_packets(); /* without clusters they are in more pieces */
    m_freem(hoard);
}
