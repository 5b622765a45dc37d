#include "abi/errno.h"
#include "abi/socket.h"
#include "io/mbuf/mbuf.h"
#include "io/mbuf/test_memory.h"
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

static mbuf *make_typed(int type, int length)
{
    mbuf *m = m_gethdr(M_MAYSLEEP, type);
    m->m_len = m->m_pkthdr.len = length;
    return m;
}

/* Small pieces share a packet buffer as long as they fit, and only within their record. */
KTEST(small_pieces_are_joined)
{
    bare_socket s(8192);
    auto append = [&](int length, int flags = 0) {
        mbuf *m = m_get(M_MAYSLEEP, MT_DATA);
        if (length > MLEN)
            m_clget(m, M_MAYSLEEP);
        memset(m->m_data, 0, length);
        m->m_len = length;
        m->m_flags |= flags;
        sbappend(s.sb, m);
        return inspect(s.sb);
    };

    append(100);
    KCHECK_EQ(append(100).mbufs, 1);
    KCHECK_EQ(s.sb->sb_storage, 256);
    KCHECK_EQ(append(100).mbufs, 2);
    KCHECK_EQ(append(0).mbufs, 2);
    KCHECK_EQ(append(600).mbufs, 3);
    KCHECK_EQ(append(513).mbufs, 4);
    KCHECK_EQ(append(512, M_EOR).mbufs, 4);
    KCHECK_EQ(append(1).records, 2);
    sbdrop(s.sb, s.sb->sb_cc);
    KCHECK(!s.sb->sb_mb && s.sb->sb_storage == 0);
}

/* A message with its sender's address is there as a whole or not at all. */
KTEST(messages_need_room_for_all_their_parts)
{
    bare_socket s(1000);
    alignas(4) char name[255] = {char(255), AF_UNIX};
    const auto *address = reinterpret_cast<const sockaddr *>(name);
    const int data = 1000 - 255 - int(CMSG_SPACE(4));

    for (const int more : {1, 0}) {
        mbuf *m = make_typed(MT_DATA, data + more - 600);
        m->m_next = make_typed(MT_DATA, 0);
        m_clget(m->m_next, M_MAYSLEEP);
        m->m_next->m_len = 600;
        m->m_pkthdr.len += 600;
        mbuf *control = sbcreatecontrol("text", 4, SCM_CREDS, SOL_SOCKET);
        KCHECK_EQ(sbappendaddr(s.sb, address, m, control), !more);
        if (more) {
            KCHECK_EQ(s.sb->sb_cc, 0);
            m_freem(m);
            m_freem(control);
        }
    }
    KCHECK_EQ(inspect(s.sb).bytes, 1000);
    KCHECK_EQ(s.sb->sb_mb->m_len, 255);
    sbdroprecord(s.sb);
    KCHECK_EQ(s.sb->sb_storage, 0);
}

KTEST(urgent_records_go_first)
{
    bare_socket s(8192);
    static constexpr int order[] = {1, 3, 4, 2};

    sbappendrecord(s.sb, make_typed(MT_DATA, 2));
    sbinsertoob(s.sb, make_typed(MT_OOBDATA, 1));
    mbuf *control = make_typed(MT_CONTROL, 3);
    control->m_next = make_typed(MT_OOBDATA, 1);
    sbinsertoob(s.sb, control);
    sbinsertoob(s.sb, make_typed(MT_OOBDATA, 4));
    inspect(s.sb);
    const mbuf *record = s.sb->sb_mb;
    for (int length : order) {
        KREQUIRE(record);
        KCHECK_EQ(record->m_len, length);
        record = record->m_nextpkt;
    }
}

/* Users have a limit for all their buffers, which refused requests do not touch. */
KTEST(reservations_are_charged)
{
    uidinfo *user = uid_find(0);
    const unsigned before = user->ui_sbsize;
    {
        bare_socket s(8192);
        KCHECK_EQ(user->ui_sbsize, before + 8192);
        KCHECK_EQ(soreserve(s.so, 0, 0), ENOBUFS);
        KCHECK(s.so->so_snd.sb_highwater == 0 && s.sb->sb_highwater == 8192);
        KCHECK_EQ(soreserve(s.so, 0, 4096), 0);
        KCHECK(s.so->so_snd.sb_highwater == 2560 && s.so->so_snd.sb_lowwater == 2048);
        KCHECK(s.sb->sb_storagemax == 8192 && s.sb->sb_lowwater == 1);
        KCHECK_EQ(user->ui_sbsize, before + 2560 + 4096);
        sbrelease(&s.so->so_snd, s.so);
    }
    KCHECK_EQ(user->ui_sbsize, before);
    KCHECK_EQ(sb_max_set(16383), EINVAL);
}

/* Packets keep the pages that they had in a rush, and nobody is bothered by that. */
KTEST(room_after_a_rush)
{
    mbuf *const rush = make_packet(0, 1 << 20, MCLBYTES);
    const scarce_packet_memory memory;

    m_freem(rush);
    KCHECK(!m_have_much());
}

/* Packets have all the memory that they may. Who is bothered by that? */
KTEST(room_while_memory_is_scarce)
{
    constexpr unsigned long SIZE = 65536, MUCH = 1 << 30;
    constexpr struct {
        pid_t creator;
        unsigned long held; /* by the same user */
        bool pair;
        unsigned long storage; /* that the other one of the pair has filled, with little in it */
        long room;
    } cases[] = {
        {0, MUCH, false, 0, SIZE}, /* the system */
        {1, 500, false, 0, SIZE},  {1, MUCH, false, 0, 4096},
        {1, MUCH, true, 0, 8192},  {1, MUCH, true, 16384, 0},
    };

    mbuf *const others = make_packet(0, SIZE, MCLBYTES); /* of a small system much */
    for (const auto &c : cases) {
        const bare_socket socket(SIZE);
        uidinfo user = {.ui_uid = 1000, .ui_packetsize = unsigned(c.held)};
        uidinfo *const charged = std::exchange(socket.so->so_uinfo, &user);
        socket.so->so_creatorpid = c.creator;
        sockbuf other = {};
        other.sb_so = socket.so;
        other.sb_storage = c.storage;
        socket.sb->sb_peer = c.pair ? &other : nullptr;
        {
            const scarce_packet_memory memory(-PAGE_SIZE);
            KCHECK_EQ(sbroom(socket.sb), c.room);
            KCHECK(sbtakes_record(socket.sb, c.room) && !sbtakes_record(socket.sb, c.room + 1));
        }
        {
            const scarce_packet_memory memory(PAGE_SIZE); /* which a whole record may have */
            KCHECK_EQ(sbtakes_record(socket.sb, SIZE), c.room > 0);
        }
        socket.so->so_uinfo = charged;
    }
    m_freem(others);
}
