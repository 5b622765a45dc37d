/*
 * Work queues: hand work to a thread, from wherever must not sleep.
 *
 * All items of a queue go to its one function, in the order they came and one at a time. An
 * item is a record of the caller's that begins with a `struct work`. From the moment its
 * function is called it is the function's, which may enqueue or free it; until then it must
 * not be enqueued again.
 */
#pragma once

#include "lib/libkern/list.h"
#include "machine/ipl.h"

struct cpu_info;
struct workqueue;

struct work {
    simpleq_link<work> wk_entry;
};

enum : int {
    WQ_MPSAFE = 1, /* needs no big kernel lock */
    WQ_PERCPU = 2, /* a thread on each CPU */
    WQ_FPU = 4,    /* may use the floating-point unit */
};

struct workqueue_setup {
    const char *name; /* at most 15 characters */
    void (*function)(work *, void *);
    void *argument = nullptr;
    int priority;       /* of the thread */
    int ipl = IPL_NONE; /* items may come from interrupts up to here */
    int flags = 0;
};

extern "C" {
int workqueue_create(workqueue **, const workqueue_setup &); /* fails as kthread_create() does */

/*
 * Returns when everything enqueued before is done. Nobody may enqueue any more. It joins the
 * queue's thread, which no function of a queue that may be destroyed can do: see kthread_join().
 */
void workqueue_destroy(workqueue *);

/* With WQ_PERCPU, for that CPU; null: for this one. */
void workqueue_enqueue(workqueue *, work *, cpu_info *);

/* Until the item is neither pending nor worked on. In the queue's function: returns at once. */
void workqueue_wait(workqueue *, const work *);
}
