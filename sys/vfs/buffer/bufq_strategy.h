/* What a strategy of buffer queues brings, and how it makes itself known. */
#pragma once

#include "abi/errno.h"
#include "kern/hook/module.h"
#include "uvm/pager/buf.h"
#include "vfs/buffer/bufq.h"

struct bufq_strat {
    const char *strat_name;
    void (*strat_init)(bufq *); /* fills in the operations and the private state */
    int strat_prio;             /* whoever has no wish gets the highest one */
    unsigned strat_refcnt;      /* queues */
    bufq_strat *strat_next;
};

struct bufq {
    void (*bq_put_op)(bufq *, buf *);
    buf *(*bq_get_op)(bufq *, bool remove);
    buf *(*bq_cancel_op)(bufq *, buf *);
    void (*bq_fini_op)(bufq *);
    void *bq_private;
    unsigned bq_allocflags; /* the sort key among them */
    bufq_strat *bq_strategy;
};

extern "C" {
int bufq_register(bufq_strat *);
int bufq_unregister(bufq_strat *); /* EBUSY */
}

/* Negative: `a` comes first. */
inline int buf_order(const buf *a, daddr_t block, int cylinder, unsigned key)
{
    if ((key & BUFQ_SORT_MASK) == BUFQ_SORT_CYLINDER && a->b_resid != cylinder)
        return a->b_resid < cylinder ? -1 : 1;
    return a->b_rawblkno < block ? -1 : a->b_rawblkno > block;
}
inline bool buf_inorder(const buf *a, const buf *b, unsigned key)
{
    return buf_order(a, b->b_rawblkno, b->b_resid, key) < 0;
}

/* The module of a strategy, which does nothing but register it. */
template <bufq_strat &Strategy>
int bufq_strategy_modcmd(modcmd_t command, void *)
{
    switch (command) {
    case MODULE_CMD_INIT:
        return bufq_register(&Strategy);
    case MODULE_CMD_FINI:
        return bufq_unregister(&Strategy);
    default:
        return ENOTTY;
    }
}

template <bufq_strat &Strategy>
constexpr modinfo bufq_module(const char *name)
{
    return {MODULE_VERSION, MODULE_CLASS_BUFQ, bufq_strategy_modcmd<Strategy>, name, nullptr};
}
