/*
 * Feeds random transfers to buffer queues and checks the order in which they come out. For
 * priocscan the expected order comes from a plain array that sees the same puts, gets and cancels
 * as the queue, so both must choose the same buffer each time. For disksort the order itself is
 * checked, once the transfers have moved to a fcfs queue. The last test covers what happens when
 * no strategy has the name asked for.
 */
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/test/ktest.h"
#include "lib/libkern/string.h"
#include "uvm/pager/buf.h"
#include "vfs/buffer/bufq.h"

static constexpr int MOST = 40;

namespace
{

/* What each strategy is to do, as slowly and plainly as can be: an array in order of arrival. */
struct model {
    buf *waiting[MOST];
    int count = 0;
    daddr_t last[3] = {};
    int burst[3] = {};
    int arrived = 0, way_began[3] = {}; /* with so many having arrived */

    // `b_failures` serves as the arrival number, as the strategies do not read it. There is no
    // check for room: the caller keeps `count` below MOST.
    void put(buf *bp)
    {
        bp->b_failures = arrived++;
        waiting[count++] = bp;
    }
    buf *take(int i)
    {
        buf *bp = waiting[i];
        for (; i + 1 < count; i++)
            waiting[i] = waiting[i + 1];
        count--;
        return bp;
    }
    // Class 0 is priority 2, the most urgent, as in priocscan_priomap.
    int of_class(int c) const
    {
        int found = 0;
        for (int i = 0; i < count; i++)
            found += 2 - waiting[i]->b_iopri == c;
        return found;
    }
    /*
     * Of those that were there when the disk began its way, the first one from a block on; else
     * from the beginning. Equal ones by address.
     */
    int next(daddr_t from, int c) const
    {
        int best = -1;
        auto ahead = [&](const buf *bp) { return bp->b_rawblkno >= from; };
        for (int i = 0; i < count; i++) {
            const buf *bp = waiting[i];
            // If the way began after 5 arrivals, numbers 0 to 4 take part and number 5 waits for
            // the next way.
            if (2 - bp->b_iopri != c || bp->b_failures >= way_began[c])
                continue;
            const buf *other = best >= 0 ? waiting[best] : nullptr;
            if (!other ||
                (ahead(bp) != ahead(other)             ? ahead(bp)
                 : bp->b_rawblkno != other->b_rawblkno ? bp->b_rawblkno < other->b_rawblkno
                                                       : bp < other))
                best = i;
        }
        return best;
    }
    buf *get_priocscan()
    {
        constexpr int full[3] = {64, 16, 4};
        int classes = 0, first = -1, turn = -1;
        // Counting down leaves the most urgent class in `first`, and in `turn` the most urgent one
        // with some burst left.
        for (int c = 2; c >= 0; c--)
            if (of_class(c) > 0) {
                classes++;
                first = c;
                turn = burst[c] > 0 ? c : turn;
            }
        if (classes > 1) {
            // All waiting classes have used up their bursts, so all three are refilled. While
            // every class has transfers, 64, 16 and 4 go in turn.
            if (turn < 0) {
                memcpy(burst, full, sizeof(burst));
                turn = first;
            }
            burst[turn]--;
        } else {
            // A class that waits alone spends nothing of its burst.
            turn = first;
        }
        int i = next(last[turn], turn);
        if (i < 0) {
            // Now all that have arrived in this class take part, so the second search finds one.
            // `last` stays as it is: the new way goes on from there before it wraps.
            way_began[turn] = arrived;
            i = next(last[turn], turn);
        }
        buf *bp = take(i);
        // A transfer of 1024 bytes at block 10 gives 12, so the block right behind it is
        // preferred.
        last[turn] = bp->b_rawblkno + bp->b_bcount / 512;
        return bp;
    }
};

} // namespace

static buf *new_request(int block, int priority)
{
    auto *bp = kmem_new<buf>();
    bp->b_rawblkno = block;
    bp->b_bcount = 512 * int(ktest_random() % 8 + 1);
    bp->b_iopri = priority;
    return bp;
}

KTEST(priorities_take_turns_and_none_starves)
{
    bufq *queue;
    KCHECK_EQ(bufq_alloc(&queue, BUFQ_STRAT_ANY, 0), 0);
    KCHECK(strcmp(bufq_getstrategyname(queue), "priocscan") == 0);
    model wanted;

    for (int i = 0; i < 20000; i++) {
        const unsigned what = ktest_random() % 16;
        if (wanted.count < MOST && what < 8) {
            // With only 30 blocks for up to 40 transfers, equal blocks are frequent and the order
            // by address gets tested.
            buf *bp = new_request(int(ktest_random() % 30), int(ktest_random() % 3));
            bufq_put(queue, bp);
            wanted.put(bp);
        } else if (wanted.count > 0 && what < 15) {
            // Peeking must neither spend a burst nor change what the next get returns.
            buf *seen = bufq_peek(queue);
            buf *bp = bufq_get(queue);
            KREQUIRE(bp == wanted.get_priocscan());
            KCHECK_EQ(seen, bp);
            kmem_delete(bp);
        } else if (wanted.count > 0) {
            buf *bp = wanted.take(int(ktest_random() % unsigned(wanted.count)));
            KCHECK_EQ(bufq_cancel(queue, bp), bp);
            KCHECK_EQ(bufq_cancel(queue, bp), nullptr);
            kmem_delete(bp);
        }
    }
    // The queue has to be empty before it is freed.
    while (buf *bp = bufq_get(queue))
        kmem_delete(bp);
    bufq_free(queue);
}

/* One way over the disk: what comes too late waits for the next pass. */
KTEST(disksort_goes_one_way)
{
    bufq *queue, *other;
    KCHECK_EQ(bufq_alloc(&queue, "disksort", BUFQ_EXACT), 0);
    KCHECK_EQ(bufq_alloc(&other, "fcfs", BUFQ_EXACT), 0);
    for (int round = 0; round < 500; round++) {
        const int count = 1 + int(ktest_random() % MOST);
        buf *in[MOST];
        for (int i = 0; i < count; i++) {
            in[i] = new_request(int(ktest_random() % 30), 0);
            bufq_put(queue, in[i]);
        }
        /* The first one leads; then all from there on, then the rest, each in order. */
        bufq_move(other, queue);
        // Blocks 12, 5, 20, 7 should come out as 12, 20, 5, 7.
        buf *before = bufq_get(other);
        KREQUIRE(before == in[0]);
        const daddr_t first = before->b_rawblkno;
        bool second_pass = false;
        int found = 1;
        for (buf *bp; (bp = bufq_get(other)); before = bp, found++) {
            if (!second_pass && bp->b_rawblkno < first)
                second_pass = true;
            else
                KCHECK(bp->b_rawblkno >= before->b_rawblkno);
            // Once the second pass has begun, nothing from `first` on may follow.
            KCHECK_EQ(bp->b_rawblkno < first, second_pass);
        }
        KCHECK_EQ(found, count);
        for (int i = 0; i < count; i++)
            kmem_delete(in[i]);
    }
    bufq_free(queue);
    bufq_free(other);
}

KTEST(an_unknown_strategy_is_refused_or_replaced)
{
    bufq *queue;
    KCHECK_EQ(bufq_alloc(&queue, "none of these", BUFQ_EXACT), ENOENT);
    KCHECK_EQ(bufq_alloc(&queue, "none of these", 0), 0);
    KCHECK(strcmp(bufq_getstrategyname(queue), "priocscan") == 0);
    bufq_free(queue);
}
