/*
 * Passes pointers through a ring of slots whose two ends share one atomic word. A producer moves
 * its end with a compare-and-swap and then stores the item; the consumer takes the item, clears
 * the slot and then moves its own end the same way. A null slot between the ends is one that is
 * reserved but not filled yet, which is why an item must not be null.
 */
#include "lib/container/pcq.h"

#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "machine/atomic.h"
#include "machine/cache_line.h"

struct pcq {
    unsigned pcq_nitems;
    /* The consumer's end in the upper half, the producers' in the lower. */
    alignas(COHERENCY_UNIT) volatile unsigned pcq_pc;
    alignas(COHERENCY_UNIT) void *volatile pcq_items[];
};

struct pcq_ends {
    unsigned produce;
    unsigned consume;

    explicit pcq_ends(unsigned word) : produce(word & 0xffff), consume(word >> 16) {}
    unsigned word() const { return consume << 16 | produce; }
    bool empty() const { return produce == consume; }
};

static unsigned pcq_advance(const pcq *q, unsigned end)
{
    return end + 1 == q->pcq_nitems ? 0 : end + 1;
}

static std::size_t size_of(unsigned nitems)
{
    return sizeof(pcq) + nitems * sizeof(void *);
}

pcq *pcq_create(unsigned nitems, unsigned kmflags)
{
    KASSERT(nitems > 0);
    KASSERT(nitems <= PCQ_MAXLEN);

    auto *q = kmem_new_sized<pcq>(size_of(nitems), kmflags);
    if (q)
        q->pcq_nitems = nitems;
    return q;
}

void pcq_destroy(pcq *q)
{
    kmem_free(q, size_of(q->pcq_nitems));
}

unsigned pcq_maxitems(pcq *q)
{
    return q->pcq_nitems;
}

bool pcq_put(pcq *q, void *item)
{
    KASSERT(item != NULL);
    for (;;) {
        unsigned seen = q->pcq_pc;
        pcq_ends ends(seen);
        unsigned slot = ends.produce;
        ends.produce = pcq_advance(q, slot);
        // Full when the next slot is the consumer's. With 4 slots, consume at 0 and produce at 3,
        // the end would wrap to 0 and the queue would look empty, so it holds 3 items at most.
        if (ends.empty())
            return false;
        if (atomic_cas_uint(&q->pcq_pc, seen, ends.word()) == seen) {
            membar_release(); /* what the item points to is complete */
            q->pcq_items[slot] = item;
            return true;
        }
    }
}

void *pcq_get(pcq *q)
{
    pcq_ends ends(q->pcq_pc);
    void *item = ends.empty() ? nullptr : q->pcq_items[ends.consume];
    if (!item)
        return nullptr;

    /* Empty it before a producer can reserve it again. */
    q->pcq_items[ends.consume] = nullptr;
    membar_sync();
    // Producers may move their half meanwhile, so a failed swap reads the word anew and advances
    // the consumer's half in it; that half is changed here alone.
    for (;;) {
        unsigned seen = q->pcq_pc;
        ends = pcq_ends(seen);
        ends.consume = pcq_advance(q, ends.consume);
        if (atomic_cas_uint(&q->pcq_pc, seen, ends.word()) == seen)
            return item;
    }
}

void *pcq_peek(pcq *q)
{
    pcq_ends ends(q->pcq_pc);
    return ends.empty() ? nullptr : q->pcq_items[ends.consume];
}
