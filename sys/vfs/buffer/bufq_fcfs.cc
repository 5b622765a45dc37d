/* First come, first served: for queues whose transfers are sorted elsewhere. */
#include "vfs/buffer/bufq_list.h"

static void bufq_fcfs_put(bufq *queue, buf *bp)
{
    bufq_list_of(queue).push_back(bp);
}

static void bufq_fcfs_init(bufq *queue)
{
    bufq_list_init(queue, bufq_fcfs_put);
}

static constinit bufq_strat bufq_strat_fcfs = {
    .strat_name = "fcfs", .strat_init = bufq_fcfs_init, .strat_prio = 10};

constinit const modinfo bufq_fcfs_modinfo = bufq_module<bufq_strat_fcfs>("bufq_fcfs");
