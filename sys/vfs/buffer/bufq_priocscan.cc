/*
 * Three classes of transfers by priority. Each is served in one way over the disk, again and
 * again. While several have transfers, they take turns with bursts of different lengths, so that
 * the less urgent ones are slow but never starve.
 *
 * Nor does a transfer that the disk has just passed: those that come during one way over the disk
 * wait for the next. Else whoever writes block after block, as the page daemon does, would keep the
 * disk with him.
 */
#include "kern/alloc/kmem.h"
#include "vfs/buffer/bufq_strategy.h"
#include <array>

static constexpr int CLASSES = 3;
static constexpr int priocscan_priomap[] = {2, 1, 0}; /* the class of each priority of buffers */
static constexpr int priocscan_burst[CLASSES] = {64, 16, 4};
static constexpr int SECTOR_SHIFT = 9;

namespace
{

struct cscan_key {
    daddr_t k_rawblkno;
    int k_cylinder;
};

struct cscan_queue {
    rb_tree cq_buffers[2]; /* those of this way over the disk, and of the next one */
    bool cq_way;           /* which is which */
    cscan_key cq_lastkey;  /* where the scan goes on */
    unsigned cq_sortby;
    rb_tree_ops cq_ops;
    int q_burst; /* how many more may go while others wait */
};

using priocscan = std::array<cscan_queue, CLASSES>;

} // namespace

static priocscan &classes_of(const bufq *queue)
{
    return *static_cast<priocscan *>(queue->bq_private);
}

static int cscan_tree_compare_nodes(void *context, const void *one, const void *other)
{
    auto *a = static_cast<const buf *>(one), *b = static_cast<const buf *>(other);
    const auto *q = static_cast<const cscan_queue *>(context);
    if (int order = buf_order(a, b->b_rawblkno, b->b_resid, q->cq_sortby))
        return order;
    return a < b ? -1 : a > b;
}

/* Of several transfers at the key, all stand behind it: the search finds the first one. */
static int cscan_tree_compare_key(void *context, const void *element, const void *wanted)
{
    auto *key = static_cast<const cscan_key *>(wanted);
    const auto *q = static_cast<const cscan_queue *>(context);
    int order = buf_order(static_cast<const buf *>(element), key->k_rawblkno, key->k_cylinder,
                          q->cq_sortby);
    return order < 0 ? -1 : 1;
}

static buf *first_of(const rb_tree &buffers)
{
    return static_cast<buf *>(rb_tree_iterate(&buffers, nullptr, RB_DIR_LEFT));
}

static bool is_empty(const cscan_queue &q)
{
    return !q.cq_buffers[0].rbt_root && !q.cq_buffers[1].rbt_root;
}

static buf *cscan_get(cscan_queue &q, bool remove)
{
    if (!q.cq_buffers[q.cq_way].rbt_root)
        q.cq_way = !q.cq_way;
    rb_tree &buffers = q.cq_buffers[q.cq_way];
    auto *bp = static_cast<buf *>(rb_tree_find_node_geq(&buffers, &q.cq_lastkey));
    if (!bp)
        bp = first_of(buffers);
    KASSERT_TEXT(bp != nullptr, "bp != NULL || bq != NULL");
    if (remove) {
        rb_tree_remove_node(&buffers, bp);
        q.cq_lastkey = {bp->b_rawblkno + (bp->b_bcount >> SECTOR_SHIFT), bp->b_resid};
    }
    return bp;
}

static void bufq_priocscan_put(bufq *queue, buf *bp)
{
    cscan_queue &q = classes_of(queue)[priocscan_priomap[bp->b_iopri]];
    [[maybe_unused]] void *obp = rb_tree_insert_node(&q.cq_buffers[!q.cq_way], bp);
    KASSERT(obp == bp);
}

/* Whose turn it is while several classes have transfers. */
static cscan_queue &take_turns(priocscan &classes, cscan_queue &first, bool remove)
{
    for (cscan_queue &q : classes) {
        if (is_empty(q) || q.q_burst <= 0)
            continue;
        if (remove)
            q.q_burst--;
        return q;
    }
    if (remove) {
        for (int i = 0; i < CLASSES; i++)
            classes[i].q_burst = priocscan_burst[i];
        first.q_burst--;
    }
    return first;
}

static buf *bufq_priocscan_get(bufq *queue, bool remove)
{
    priocscan &classes = classes_of(queue);
    cscan_queue *first = nullptr;
    int waiting = 0;
    for (cscan_queue &q : classes) {
        if (is_empty(q))
            continue;
        waiting++;
        if (!first)
            first = &q;
    }
    if (!first)
        return nullptr;
    return cscan_get(waiting == 1 ? *first : take_turns(classes, *first, remove), remove);
}

static buf *bufq_priocscan_cancel(bufq *queue, buf *wanted)
{
    for (cscan_queue &q : classes_of(queue))
        for (rb_tree &buffers : q.cq_buffers)
            for (void *bp = first_of(buffers); bp; bp = rb_tree_iterate(&buffers, bp, RB_DIR_RIGHT))
                if (bp == wanted) {
                    rb_tree_remove_node(&buffers, wanted);
                    return wanted;
                }
    return nullptr;
}

static void bufq_priocscan_fini(bufq *queue)
{
    KASSERT_TEXT(queue->bq_private != nullptr, "bufq->bq_private != NULL");
    kmem_delete(&classes_of(queue));
}

static void bufq_priocscan_init(bufq *queue)
{
    auto *classes = kmem_new<priocscan>();
    for (cscan_queue &q : *classes) {
        q.cq_sortby = queue->bq_allocflags & BUFQ_SORT_MASK;
        q.cq_ops = {cscan_tree_compare_nodes, cscan_tree_compare_key, offsetof(buf, b_node), &q};
        for (rb_tree &buffers : q.cq_buffers)
            rb_tree_init(&buffers, &q.cq_ops);
    }
    queue->bq_private = classes;
    queue->bq_put_op = bufq_priocscan_put;
    queue->bq_get_op = bufq_priocscan_get;
    queue->bq_cancel_op = bufq_priocscan_cancel;
    queue->bq_fini_op = bufq_priocscan_fini;
}

static constinit bufq_strat bufq_strat_priocscan = {
    .strat_name = "priocscan", .strat_init = bufq_priocscan_init, .strat_prio = 40};

constinit const modinfo bufq_priocscan_modinfo =
    bufq_module<bufq_strat_priocscan>("bufq_priocscan");
