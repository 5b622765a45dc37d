/*
 * A driver's queue of transfers that wait. In which order they leave is the strategy's affair:
 * as they came ("fcfs"), or so that the disk's head moves little.
 *
 * The driver's own lock guards its queue.
 */
#pragma once

struct buf;
struct bufq_state;

/* What to sort by. */
enum : int {
    BUFQ_SORT_RAWBLOCK = 0x1,
    BUFQ_SORT_CYLINDER = 0x2,
    BUFQ_SORT_MASK = 0xf,
    BUFQ_EXACT = 0x10, /* this strategy or none */
};
inline constexpr const char *BUFQ_STRAT_ANY = nullptr;
inline constexpr const char *BUFQ_DISK_DEFAULT = nullptr;

extern "C" {
int bufq_alloc(bufq_state **, const char *strategy, int flags);
void bufq_free(bufq_state *);
void bufq_put(bufq_state *, buf *);
buf *bufq_get(bufq_state *);  /* takes it off */
buf *bufq_peek(bufq_state *); /* the same one, left there */
buf *bufq_cancel(bufq_state *, buf *); /* null: it is not there */
void bufq_drain(bufq_state *);         /* every one fails with EIO */
void bufq_move(bufq_state *to, bufq_state *from);
const char *bufq_getstrategyname(bufq_state *);
}
