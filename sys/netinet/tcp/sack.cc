/*
 * Keeps a sorted list of the ranges that the peer lacks, and tells the peer in turn what has
 * arrived out of order. tcp_sack_option turns reported blocks into holes: up to `rcv_lastsack`
 * they shrink, split or remove holes, and beyond it a gap becomes a new hole at the end.
 * tcp_del_sackholes cuts the front off as acknowledgements advance. tcp_sack_output then finds the
 * first hole with something left to send again; `rxmit` marks how far that has got, and stays
 * between `start` and `end`. Holes are counted for each connection and in total, and both counts
 * must follow every insertion and removal.
 */
#include "netinet/tcp/sack.h"
#include "kern/alloc/pool.h"
#include "lib/libkern/minmax.h"
#include "netinet/tcp/settings.h"
#include <utility>

namespace
{
struct range {
    tcp_seq left;
    tcp_seq right;
};
} // namespace

static constexpr int most_blocks = 4; /* that an option has room for */

constinit int tcp_sack_globalholes = 0;
static constinit pool_cache_of<sackhole> *sackhole_cache = nullptr;

void tcp_sack_init()
{
    sackhole_cache = pool_cache_init<sackhole>({.name = "sackholepl", .ipl = IPL_SOFTNET});
}

/* Behind another one; null: behind all. Null when there are too many. */
static sackhole *sack_inserthole(tcpcb *tp, range missing, sackhole *before)
{
    // A peer could otherwise make us keep a hole for every other byte. One limit is for the
    // connection, the other for all together.
    if (tp->snd_numholes >= tcp_sack_tp_maxholes || tcp_sack_globalholes >= tcp_sack_globalmaxholes)
        return nullptr;
    sackhole *hole = pool_cache_get(sackhole_cache, PR_NOWAIT);
    if (!hole)
        return nullptr;
    tp->snd_numholes++;
    tcp_sack_globalholes++;
    // Nothing of it has been sent again yet.
    hole->start = hole->rxmit = missing.left;
    hole->end = missing.right;
    if (before)
        tp->snd_holes.insert_after(before, hole);
    else
        tp->snd_holes.push_back(hole);
    return hole;
}

/* Returns the next one. */
static sackhole *sack_removehole(tcpcb *tp, sackhole *hole)
{
    // Has to be read before the hole leaves the list and goes back to the pool.
    sackhole *next = tp->snd_holes.next(hole);

    tp->snd_numholes--;
    tcp_sack_globalholes--;
    tp->snd_holes.remove(hole);
    pool_cache_put(sackhole_cache, hole);
    return next;
}

void tcp_free_sackholes(tcpcb *tp)
{
    while (sackhole *hole = tp->snd_holes.first())
        sack_removehole(tp, hole);
    KASSERT(tp->snd_numholes == 0);
}

/*
 * Take what has arrived out of the holes from `*at` on, and leave `*at` where the next block may
 * touch. False: there is no room for another hole.
 */
static bool fill_holes(tcpcb *tp, range arrived, sackhole **at, bool *news)
{
    while (sackhole *hole = *at) {
        // The blocks come in order, so `*at` stays on this hole and the next block need not look
        // at those before it.
        if (arrived.right <= hole->start)
            break;
        *news |= arrived.left < hole->end;
        // The front has arrived: of a hole from 100 to 400, a block from 50 to 200 leaves 200 to
        // 400.
        if (arrived.left <= hole->start && arrived.right < hole->end) {
            hole->start = arrived.right;
            hole->rxmit = max(hole->rxmit, arrived.right);
            break;
        }
        // The whole hole has arrived. The block may reach into the next one, so the loop goes on.
        if (arrived.left <= hole->start) {
            *at = sack_removehole(tp, hole);
            continue;
        }
        if (arrived.left < hole->end) {
            if (arrived.right < hole->end) {
                // The middle has arrived: 200 to 300 splits 100 to 400 into 100 to 200 and 300 to
                // 400. The rest is made first, while `end` is still the old one; if that fails the
                // hole stays whole, and some bytes are only sent again needlessly.
                sackhole *rest = sack_inserthole(tp, {arrived.right, hole->end}, hole);
                if (!rest)
                    return false;
                // Both parts keep what was sent again: with `rxmit` at 350, the rest starts from
                // 350 and the first part, cut to 200, is done.
                rest->rxmit = max(hole->rxmit, rest->start);
                rest->later = hole->later;
            }
            hole->end = arrived.left;
            hole->rxmit = min(hole->rxmit, arrived.left);
        }
        *at = tp->snd_holes.next(hole);
    }
    return true;
}

/* The blocks that make sense, in order. */
static int sort_blocks(const tcpcb *tp, tcp_seq ack, const sack_block *blocks, int count,
                       range *sorted)
{
    int good = 0;

    for (int i = 0; i < min(count, most_blocks); i++) {
        const range block = {tcp_seq(blocks[i].left), tcp_seq(blocks[i].right)};
        // Drops what the acknowledgement covers already, what was never sent, and what is empty or
        // reversed.
        if (block.right <= ack || block.right > tp->snd_max || block.left >= block.right)
            continue;
        int place = good++;
        // Sorted by insertion, as the peer may name its blocks in any order and fill_holes only
        // goes forward.
        for (; place > 0 && sorted[place - 1].left > block.left; place--)
            sorted[place] = sorted[place - 1];
        sorted[place] = block;
    }
    return good;
}

/* What was sent again and still lacks when three later segments have arrived is lost, too. */
static void find_lost_again(tcpcb *tp)
{
    bool any = false;

    for (sackhole &hole : tp->snd_holes) {
        // `later` counts only once something was sent again, hence the first test. With a
        // threshold of 3 and segments of 1000, `snd_fack` must be more than 2000 beyond it.
        if (hole.rxmit == hole.start ||
            tp->snd_fack - hole.later <= (tcprexmtthresh - 1) * tp->t_seg_size)
            continue;
        hole.rxmit = hole.start;
        any = true;
    }
    // Once for all the holes found in this call, and never below two segments.
    if (any)
        tp->snd_ssthresh = max(tp->snd_ssthresh / 2, 2 * tp->t_seg_size);
}

bool tcp_sack_option(tcpcb *tp, tcp_seq ack, const sack_block *blocks, int count)
{
    range sorted[most_blocks];
    bool news = false;

    if (!(tp->t_flags & TF_SACK_ENABLED) || ack < tp->snd_una || ack > tp->snd_max)
        return false;
    const int good = sort_blocks(tp, ack, blocks, count, sorted);
    sackhole *at = tp->snd_holes.first();
    for (int i = 0; i < good; i++) {
        const range block = sorted[i];
        tp->snd_fack = max(tp->snd_fack, block.right);
        // Without holes, everything up to `ack` is there, so gaps are measured from it. With `ack`
        // at 1000, a block from 2000 to 3000 makes a hole from 1000 to 2000, and `rcv_lastsack`
        // becomes 3000.
        if (tp->snd_holes.empty())
            tp->rcv_lastsack = ack;
        else if (!fill_holes(tp, block, &at, &news))
            return true;
        news |= block.right > tp->rcv_lastsack;
        /* Between the last thing that the peer told and this, something is missing. */
        if (tp->rcv_lastsack < block.left &&
            !sack_inserthole(tp, {tp->rcv_lastsack, block.left}, nullptr))
            return true;
        tp->rcv_lastsack = max(tp->rcv_lastsack, block.right);
    }
    find_lost_again(tp);
    tp->t_tells_blocks |= news;
    return news;
}

void tcp_del_sackholes(tcpcb *tp, tcp_seq ack)
{
    // An old acknowledgement must not count for less than is known already.
    const tcp_seq arrived = max(ack, tp->snd_una);
    sackhole *hole = tp->snd_holes.first();

    while (hole && hole->end <= arrived)
        hole = sack_removehole(tp, hole);
    // Only the first hole that is left can begin before `arrived`. `rxmit` moves along, or it
    // would fall behind `start`.
    if (hole) {
        hole->start = max(hole->start, arrived);
        hole->rxmit = max(hole->rxmit, arrived);
    }
}

void tcp_sack_presume_lost(tcpcb *tp, tcp_seq ack)
{
    if (!(tp->t_flags & TF_SACK_ENABLED) || !tp->snd_holes.empty())
        return;
    // One segment is presumed missing, and no more than was sent. Later blocks add holes only from
    // its end on.
    tp->rcv_lastsack = min(ack + std::uint32_t(tp->t_seg_size), tp->snd_max);
    sack_inserthole(tp, {ack, tp->rcv_lastsack}, nullptr);
}

sack_retransmission tcp_sack_output(const tcpcb *tp)
{
    int bytes = 0;

    for (sackhole &hole : tp->snd_holes) {
        // Counts this hole, too: with 100 to 200 sent again in full and 300 to 400 up to 350, the
        // answer is the second hole and 150 bytes.
        bytes += hole.rxmit - hole.start;
        if (hole.rxmit < hole.end && hole.rxmit >= tp->snd_una)
            return {&hole, bytes};
    }
    return {nullptr, bytes};
}

void tcp_sack_adjust(tcpcb *tp)
{
    if (tp->snd_holes.empty() || tp->snd_nxt >= tp->rcv_lastsack)
        return;
    // With holes at 100 to 200 and 300 to 400 and `rcv_lastsack` at 500, a `snd_nxt` of 150 or 350
    // stays, 250 goes to 300, and 450 to 500.
    for (const sackhole &hole : tp->snd_holes) {
        if (tp->snd_nxt < hole.end)
            return;
        const sackhole *next = tp->snd_holes.next(&hole);
        if (!next)
            tp->snd_nxt = tp->rcv_lastsack;
        else if (tp->snd_nxt < next->start)
            tp->snd_nxt = next->start;
        else
            continue;
        return;
    }
}

int tcp_sack_numblks(const tcpcb *tp)
{
    if (!(tp->t_flags & TF_SACK_ENABLED))
        return 0;
    // A duplicate takes one of the three places.
    return min(tp->t_segqlen + tp->t_dsack_pending, TCP_MAX_SACK_BLOCKS);
}

int tcp_sack_blocks(tcpcb *tp, sack_block *blocks, int count)
{
    int done = 0;

    // The exchange clears the flag, so a duplicate is told once only. It is written before `count`
    // is looked at, which must be at least 1 then.
    if (std::exchange(tp->t_dsack_pending, false))
        blocks[done++] = {tp->t_dsack_start.number, tp->t_dsack_end.number};
    for (const tcpipqent &entry : tp->timeq) {
        if (done == count)
            break;
        // A FIN takes up a sequence number of its own, behind the data.
        blocks[done++] = {entry.seg_seq.number, entry.end().number + entry.seg_fin};
    }
    return done;
}

void tcp_new_dsack(tcpcb *tp, tcp_seq seq, int length)
{
    if (!(tp->t_flags & TF_SACK_ENABLED))
        return;
    // A newer duplicate replaces one that was not told yet.
    tp->t_dsack_pending = true;
    tp->t_dsack_start = seq;
    tp->t_dsack_end = seq + std::uint32_t(length);
}
