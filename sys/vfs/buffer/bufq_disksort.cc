/*
 * One way over the disk. The list holds two passes, each in order: the current one, and behind
 * it those transfers that lie before the place where the disk is now. The second begins where
 * a transfer sorts before its predecessor.
 */
#include "vfs/buffer/bufq_list.h"

/* The last transfer of the pass that `from` is in; or before that, the last one not behind `bp`. */
static buf *last_before(buf *from, const buf *bp, unsigned key)
{
    for (;;) {
        buf *next = buf_list::next(from);
        if (!next || buf_inorder(next, from, key) || (bp && buf_inorder(bp, next, key)))
            return from;
        from = next;
    }
}

static void bufq_disksort_put(bufq *queue, buf *bp)
{
    buf_list &list = bufq_list_of(queue);
    const unsigned key = queue->bq_allocflags;
    buf *head = list.first();

    if (!head) {
        list.push_back(bp);
        return;
    }
    if (!buf_inorder(bp, head, key)) {
        list.insert_after(last_before(head, bp, key), bp);
        return;
    }
    buf *end = last_before(head, nullptr, key);
    buf *second = buf_list::next(end);
    list.insert_after(!second || buf_inorder(bp, second, key) ? end : last_before(second, bp, key),
                      bp);
}

static void bufq_disksort_init(bufq *queue)
{
    bufq_list_init(queue, bufq_disksort_put);
}

static constinit bufq_strat bufq_strat_disksort = {
    .strat_name = "disksort", .strat_init = bufq_disksort_init, .strat_prio = 20};

constinit const modinfo bufq_disksort_modinfo = bufq_module<bufq_strat_disksort>("bufq_disksort");
