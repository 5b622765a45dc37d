/*
 * Putting data in order. What comes too early waits in `segq`, merged with its neighbours, so that
 * only the first entry can ever be what comes next.
 */
#include "io/mbuf/mbuf.h"
#include "io/socket/socket.h"
#include "kern/alloc/pool.h"
#include "netinet/tcp/input/segment.h"
#include "netinet/tcp/sack.h"

// Holds data that came too early until the gap before it is filled. tcp_reass() cuts off the
// headers and gives the segment to insert_segment(), where make_way() trims it against the entries
// already there and joins those it touches; tcp_present() then hands over the first entry if it
// begins at rcv_nxt. An entry stands in `segq` by sequence number and in `timeq` by time of
// insertion, and t_segqlen and t_segqpackets count it, so these four must change together.
// tcp_reass_init() has to run before the first segment is inserted.
static constinit pool_cache_of<tcpipqent> *tcpipqent_cache = nullptr;

void tcp_reass_init()
{
    tcpipqent_cache = pool_cache_init<tcpipqent>({.name = "tcpipqepl", .ipl = IPL_SOFTNET});
}

// Leaves the entry and its mbuf to the caller, who can still read its fields afterwards.
static void unlink_entry(tcpcb *tp, tcpipqent *entry)
{
    tp->segq.remove(entry);
    tp->timeq.remove(entry);
    tp->t_segqlen--;
    tp->t_segqpackets -= entry->seg_packets;
}

static void free_entry(tcpcb *tp, tcpipqent *entry)
{
    unlink_entry(tp, entry);
    m_freem(entry->seg_mbuf);
    pool_cache_put(tcpipqent_cache, entry);
}

bool tcp_freeq(tcpcb *tp)
{
    const bool any = !tp->segq.empty();

    while (tcpipqent *entry = tp->segq.first())
        free_entry(tp, entry);
    KASSERT(tp->t_segqlen == 0 && tp->t_segqpackets == 0);
    return any;
}

/*
 * Each segment takes a cluster, however little is in it. Of segments of at least this size, a whole
 * window may wait.
 */
static bool too_many_packets(const tcpcb *tp) REQUIRES(softnet_lock)
{
    constexpr unsigned SMALL = 256;
    // With a buffer of 32768 bytes, new entries are refused once more than 128 packets wait.
    // Merged entries still count each packet they were made of.
    return unsigned(tp->t_segqpackets) > tcp_socket(tp)->so_rcv.sb_highwater / SMALL;
}

static void cut_front(tcpipqent *fresh, int bytes)
{
    m_adj(fresh->seg_mbuf, bytes);
    fresh->seg_seq += std::uint32_t(bytes);
    fresh->seg_len -= bytes;
}

static void cut_end(tcpipqent *fresh, int bytes)
{
    m_adj(fresh->seg_mbuf, -bytes);
    fresh->seg_len -= bytes;
}

/* One entry of two that touch: the later one's data and the rest go to the earlier one's place. */
static void merge_segments(tcpcb *tp, tcpipqent *fresh, tcpipqent *old)
{
    // The two must touch without overlap by now, so the lengths can simply be added. `fresh` is in
    // no list yet and survives; only the entry of `old` is given back, since its mbuf now belongs
    // to `fresh`.
    const bool old_first = old->seg_seq < fresh->seg_seq;
    mbuf *front = old_first ? old->seg_mbuf : fresh->seg_mbuf;
    mbuf *back = old_first ? fresh->seg_mbuf : old->seg_mbuf;

    if (old_first)
        fresh->seg_seq = old->seg_seq;
    fresh->seg_mbuf = m_add(front, back);
    fresh->seg_len += old->seg_len;
    fresh->seg_fin |= old->seg_fin;
    unlink_entry(tp, old);
    fresh->seg_packets += old->seg_packets;
    pool_cache_put(tcpipqent_cache, old);
}

/*
 * Make the new data fit between what is there, and swallow the neighbours that it touches. Returns
 * the entry behind it; `*known`: there is nothing new in it.
 */
static tcpipqent *make_way(tcpcb *tp, tcpipqent *fresh, int *overlap, bool *known)
{
    tcpipqent *old = tp->segq.first();

    while (old && old->seg_seq <= fresh->end()) {
        // Fetched first, because `old` may be freed below.
        tcpipqent *next = tp->segq.next(old);
        if (old->end() < fresh->seg_seq) {
            old = next;
            continue;
        }
        // Old 100 to 300 covers fresh 150 to 200. An end of the stream that `old` lacks is news,
        // though, even without new bytes.
        if (old->seg_seq <= fresh->seg_seq && old->end() >= fresh->end() &&
            (old->seg_fin || !fresh->seg_fin)) {
            *known = true;
            return nullptr;
        }
        if (old->seg_seq >= fresh->seg_seq && old->end() <= fresh->end()) {
            *overlap += old->seg_len;
            fresh->seg_fin |= old->seg_fin;
            free_entry(tp, old);
        } else if (old->seg_seq < fresh->seg_seq) {
            // Old 100 to 200 and fresh 150 to 300 have 50 bytes in common; fresh shrinks to 200 to
            // 300 and then becomes 100 to 300. If they only touch, this is 0.
            const int common = old->end() - fresh->seg_seq;
            cut_front(fresh, common);
            *overlap += common;
            merge_segments(tp, fresh, old);
        } else {
            // Here the end of `fresh` goes: 100 to 200 before an old 150 to 300 is cut to 100 to
            // 150, and the merge makes it 100 to 300.
            const int common = fresh->end() - old->seg_seq;
            cut_end(fresh, common);
            *overlap += common;
            merge_segments(tp, fresh, old);
        }
        old = next;
    }
    return old;
}

static void count_waiting(tcpcb *tp, int length, int overlap) REQUIRES(softnet_lock)
{
    tp->t_rcvoopack++;
    tcp_statinc(TCP_STAT_OUT_OF_ORDER);
    tcp_statadd(TCP_STAT_OUT_OF_ORDER_BYTES, unsigned(length));
    if (overlap > 0) {
        tcp_statinc(TCP_STAT_PART_DUPLICATES);
        tcp_statadd(TCP_STAT_PART_DUPLICATE_BYTES, unsigned(overlap));
    }
}

static void insert_segment(tcpcb *tp, const tcp_segment &seg) REQUIRES(softnet_lock)
{
    // The segment that comes next gets in even when too many wait, since it is what lets the
    // others go.
    const bool next = seg.seq == tp->rcv_nxt;
    tcpipqent *fresh =
        next || !too_many_packets(tp) ? pool_cache_get(tcpipqent_cache, PR_NOWAIT) : nullptr;
    int overlap = 0;
    bool known = false;

    if (!fresh) {
        tcp_statinc(TCP_STAT_NO_ENTRY);
        m_freem(seg.m);
        return;
    }
    *fresh = {.seg_mbuf = seg.m,
              .seg_seq = seg.seq,
              .seg_len = seg.length,
              .seg_packets = 1,
              .seg_fin = seg.is(TH_FIN)};
    tcpipqent *behind = make_way(tp, fresh, &overlap, &known);
    if (known) {
        tcp_statinc(TCP_STAT_DUPLICATES);
        tcp_statadd(TCP_STAT_DUPLICATE_BYTES, unsigned(seg.length));
        tcp_new_dsack(tp, seg.seq, seg.length);
        m_freem(fresh->seg_mbuf);
        pool_cache_put(tcpipqent_cache, fresh);
        return;
    }
    count_waiting(tp, seg.length, overlap);
    if (behind)
        tp->segq.insert_before(behind, fresh);
    else
        tp->segq.push_back(fresh);
    // A merged entry counts as new, whatever the age of its parts.
    tp->timeq.push_front(fresh);
    tp->t_segqlen++;
    tp->t_segqpackets += fresh->seg_packets;
}

bool tcp_present(tcpcb *tp)
{
    tcpipqent *first = tp->segq.first();

    // Before the connection is established, data stays queued, and a later call has to fetch it.
    if (tp->t_state < TCPS_ESTABLISHED || !first || first->seg_seq != tp->rcv_nxt)
        return false;
    const bool fin = first->seg_fin;
    // One entry is enough, as whatever touched it has been merged into it. The number that a FIN
    // takes is not included here; the caller learns of the FIN from the result.
    tp->rcv_nxt = first->end();
    unlink_entry(tp, first);
    tcp_append(tp, first->seg_mbuf, first->seg_seq, first->seg_len);
    pool_cache_put(tcpipqent_cache, first);
    sorwakeup(tcp_socket(tp));
    return fin;
}

// The segment's mbuf is gone afterwards, whether queued, handed on or freed, so the caller must
// not use it again.
bool tcp_reass(tcpcb *tp, tcp_segment *seg)
{
    m_adj(seg->m, seg->strip);
    insert_segment(tp, *seg);
    return tcp_present(tp);
}
