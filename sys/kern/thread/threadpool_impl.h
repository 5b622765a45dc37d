/* What the pools and the list of them share. */
#pragma once

#include "kern/cpu/data.h"
#include "kern/sched/priorities.h"
#include "kern/thread/kthread.h"
#include "kern/thread/threadpool.h"

extern int threadpool_idle_time_ms; /* then a thread without a job ends */

void threadpool_threads_init();
int threadpool_create(threadpool *, cpu_info *, int priority);
void threadpool_destroy(threadpool *); /* waits for its threads */

inline bool threadpool_pri_is_valid(int priority)
{
    return priority == PRI_NONE || (priority >= 0 && priority < PRI_COUNT);
}
