/*
 * A driver's queue of transfers that wait. In which order they leave is the strategy's affair:
 *
 *     fcfs         as they came
 *     disksort     upwards over the disk, then from its beginning again
 *     priocscan    the same for each of three priorities, the higher ones more often
 *
 * The driver's own lock guards its queue.
 */
#pragma once

struct buf;
struct bufq;
struct modinfo;

/* What to sort by. */
enum : int {
    BUFQ_SORT_RAWBLOCK = 0x1,
    BUFQ_SORT_CYLINDER = 0x2, /* in `b_resid`; then by the block */
    BUFQ_SORT_MASK = 0xf,
    BUFQ_EXACT = 0x10, /* this strategy or none */
};
inline constexpr const char *BUFQ_STRAT_ANY = nullptr;
inline constexpr const char *BUFQ_DISK_DEFAULT = nullptr;

extern const modinfo bufq_disksort_modinfo, bufq_fcfs_modinfo, bufq_priocscan_modinfo;

extern "C" {
void bufq_init();

/* Without BUFQ_EXACT there always is a queue, if need be of another strategy. ENOENT. */
int bufq_alloc(bufq **, const char *strategy, int flags);
void bufq_free(bufq *); /* an empty one */
void bufq_put(bufq *, buf *);
buf *bufq_get(bufq *);           /* takes it off */
buf *bufq_peek(bufq *);          /* the same one, left there */
buf *bufq_cancel(bufq *, buf *); /* null: it is not there */
void bufq_drain(bufq *);         /* every one fails with EIO */
void bufq_move(bufq *to, bufq *from);
const char *bufq_getstrategyname(bufq *);
}
