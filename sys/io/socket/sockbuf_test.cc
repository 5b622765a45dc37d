#include "abi/errno.h"
#include "abi/socket.h"
#include "io/mbuf/mbuf.h"
#include "io/socket/records.h"
#include "io/socket/socket.h"
#include "kern/auth/kauth.h"
#include "kern/process/identity/uidinfo.h"
#include "kern/test/ktest.h"
#include "lib/libkern/string.h"

/* A socket without a protocol, locked, with a receive buffer of this size. */
class bare_socket
{
public:
    explicit bare_socket(unsigned long size) : so(soget(true))
    {
        so->so_uinfo = uid_find(0);
        sosetlock(so);
        KASSERT(sbreserve(&so->so_rcv, size, so));
    }
    ~bare_socket()
    {
        sbrelease(&so->so_rcv, so);
        solockrelease(so);
        soput(so);
    }
    bare_socket(const bare_socket &) = delete;
    bare_socket &operator=(const bare_socket &) = delete;

    socket *so;
    sockbuf *sb = &so->so_rcv;
};

/* A packet of bytes that count on from `first`, in pieces of any kind. */
static mbuf *make_packet(unsigned char first, int length, int piece)
{
    mbuf *top = nullptr, **end = &top;

    do {
        mbuf *m = top ? m_get(M_MAYSLEEP, MT_DATA) : m_gethdr(M_MAYSLEEP, MT_DATA);
        const int size = length < piece ? length : piece;
        if (size > MHLEN)
            m_clget(m, M_MAYSLEEP);
        for (int i = 0; i < size; i++)
            m->m_data[i] = first++;
        m->m_len = size;
        *end = m;
        end = &m->m_next;
        length -= size;
        top->m_pkthdr.len += size;
    } while (length > 0);
    return top;
}

struct contents {
    unsigned records;
    unsigned mbufs;
    unsigned long bytes;
    bool in_order; /* every byte is one more than the one before */
};

/* Walk through the whole buffer; all that it says of itself must be true. */
static contents inspect(const sockbuf *sb)
{
    contents found = {.in_order = true};
    unsigned long memory = 0;
    const mbuf *last_record = nullptr, *tail = nullptr;
    int before = -1;

    for (const mbuf *record = sb->sb_mb; record; record = record->m_nextpkt) {
        last_record = record;
        found.records++;
        for (const mbuf *m = record; m; m = m->m_next) {
            tail = m;
            found.mbufs++;
            found.bytes += m->m_len;
            memory += memory_of(m);
            if (m->m_type != MT_DATA)
                continue;
            for (int i = 0; i < m->m_len; i++) {
                const int byte = static_cast<unsigned char>(m->m_data[i]);
                found.in_order &= before < 0 || byte == ((before + 1) & 0xff);
                before = byte;
            }
        }
    }
    KCHECK_EQ(sb->sb_cc, found.bytes);
    KCHECK_EQ(sb->sb_storage, memory);
    KCHECK_EQ(sb->sb_lastrecord, last_record);
    KCHECK_EQ(sb->sb_mbtail, tail);
    return found;
}

/*
 * A stream is what was appended, less what was dropped, however it was cut into pieces, and so is
 * a queue of records.
 */
KTEST(random_data_stays_in_order)
{
    bare_socket s(16 * 1024);
    for (const bool stream : {true, false}) {
        unsigned long held = 0;
        unsigned char next = 0;

        for (int i = 0; i < 500; i++) {
            const int length = ktest_random() % 8 ? ktest_random() % 300 : ktest_random() % 3000;
            const int piece = 1 + ktest_random() % (ktest_random() % 2 ? 200 : 2048);
            if (ktest_random() % 2 && sbfreespace(s.sb) >= 2 * length + 1000) {
                mbuf *packet = make_packet(next, length, piece);
                if (stream)
                    sbappendstream(s.sb, packet);
                else if (ktest_random() % 2)
                    sbappendrecord(s.sb, packet);
                else
                    sbappend(s.sb, packet);
                next += length;
                held += length;
            } else {
                const int dropped = length < int(held) ? length : held;
                sbdrop(s.sb, dropped);
                held -= dropped;
            }
            const contents found = inspect(s.sb);
            KREQUIRE(found.bytes == held && found.in_order);
            KREQUIRE(!stream || found.records <= 1);
        }
        sbflush(s.sb);
    }
}
