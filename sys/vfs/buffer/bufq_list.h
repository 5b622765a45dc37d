/* What strategies have in common that keep their transfers in one list, the next one first. */
#pragma once

#include "kern/alloc/kmem.h"
#include "vfs/buffer/bufq_strategy.h"

using buf_list = tailq<buf, &buf::b_actq>;

/* The cast is unchecked: only a queue set up by bufq_list_init() has a list here, while priocscan
   keeps its classes in the same field. */
inline buf_list &bufq_list_of(const bufq *queue)
{
    return *static_cast<buf_list *>(queue->bq_private);
}

inline buf *bufq_list_get(bufq *queue, bool remove)
{
    buf_list &list = bufq_list_of(queue);
    return remove ? list.pop_front() : list.first();
}

/* Searches from the front, since `wanted` may not be queued here, and returns at once, before the
   loop could step on from the removed element. */
inline buf *bufq_list_cancel(bufq *queue, buf *wanted)
{
    buf_list &list = bufq_list_of(queue);
    for (buf &bp : list) {
        if (&bp != wanted)
            continue;
        list.remove(wanted);
        return wanted;
    }
    return nullptr;
}

inline void bufq_list_fini(bufq *queue)
{
    KASSERT_TEXT(queue->bq_private != nullptr, "bufq->bq_private != NULL");
    kmem_delete(&bufq_list_of(queue));
}

/* The order is settled by `put` alone, because get takes whatever stands in front. */
inline void bufq_list_init(bufq *queue, void (*put)(bufq *, buf *))
{
    queue->bq_put_op = put;
    queue->bq_get_op = bufq_list_get;
    queue->bq_cancel_op = bufq_list_cancel;
    queue->bq_fini_op = bufq_list_fini;
    queue->bq_private = kmem_new<buf_list>();
}
