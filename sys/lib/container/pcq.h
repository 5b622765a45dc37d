/*
 * A bounded queue of pointers from many producers to one consumer, without a lock: from
 * interrupt handlers to the soft interrupt that does their work, for instance.
 *
 * One word holds both ends. A producer first reserves a slot by moving its end, then fills
 * the slot; until then the consumer finds the slot empty and comes back when it is notified.
 * One slot always stays free, to tell full from empty.
 */
#pragma once

#include <cstdint>

inline constexpr unsigned PCQ_MAXLEN = 0xffff;

struct pcq;

extern "C" {
/* Room for `nitems` - 1 items; the flags are those of kmem_alloc(). */
pcq *pcq_create(unsigned nitems, unsigned kmflags);
void pcq_destroy(pcq *);
unsigned pcq_maxitems(pcq *);

bool pcq_put(pcq *, void *item); /* false when it is full */

/* For the consumer; null when there is nothing yet. */
void *pcq_get(pcq *);
void *pcq_peek(pcq *);
}
