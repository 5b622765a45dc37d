/* There is one CPU, so every work queue has one list and one thread. */
#include "kern/thread/workqueue.h"

#include "kern/alloc/kmem.h"
#include "kern/cpu/info.h"
#include "kern/sync/condvar.h"
#include "kern/sync/mutex.h"
#include "kern/thread/kthread.h"
#include "lib/libkern/string.h"

// Everything above q_mutex is written in workqueue_create() before the thread starts and stays as
// it is, so the worker reads it without the lock.
struct workqueue {
    void (*wq_func)(work *, void *);
    void *wq_arg;
    int wq_flags;
    char wq_name[16];

    kmutex q_mutex; /* of what follows */
    kcondvar q_cv;  /* work has come, or a batch is done */
    simpleq<work, &work::wk_entry> q_queue_pending;
    // It starts at 0, is 1 during the first batch and 2 after it.
    std::uint64_t q_gen; /* goes up with every batch; odd while one is worked on */
    bool q_dying;
    lwp *q_worker;
};

/* Take all that is pending and work on it without the lock. */
static void run_batch(workqueue *wq) LETS_GO(wq->q_mutex)
{
    // The chain stays linked after the queue's head is reset, so one step takes all items. What is
    // enqueued from here on makes up the next batch.
    work *next = wq->q_queue_pending.first();

    wq->q_queue_pending.init();
    wq->q_gen++;
    // Without the lock the function may sleep, and may enqueue on this same queue.
    mutex_exit(&wq->q_mutex);
    while (next) {
        work *item = next;
        next = item->wk_entry.next; /* the function may free the item */
        wq->wq_func(item, wq->wq_arg);
    }
    mutex_enter(&wq->q_mutex);
    KASSERTMSG_TEXT(wq->q_gen & 1, "q->q_gen & 1", "q=%p gen=%llu", (void *)wq,
                    (unsigned long long)wq->q_gen);
    wq->q_gen++;
    cv_broadcast(&wq->q_cv);
}

static void workqueue_worker(void *argument)
{
    auto wq = static_cast<workqueue *>(argument);

    if (wq->wq_flags & WQ_FPU)
        kthread_fpu_enter();

    mutex_enter(&wq->q_mutex);
    // Dying alone does not end the loop: what is still pending is worked on first.
    while (!wq->q_dying || !wq->q_queue_pending.empty()) {
        if (wq->q_queue_pending.empty())
            cv_wait(&wq->q_cv, &wq->q_mutex);
        else
            run_batch(wq);
    }
    mutex_exit(&wq->q_mutex);
    kthread_exit(0);
}

static void workqueue_free(workqueue *wq)
{
    mutex_destroy(&wq->q_mutex);
    cv_destroy(&wq->q_cv);
    kmem_delete(wq);
}

int workqueue_create(workqueue **result, const workqueue_setup &setup)
{
    const char *name = setup.name;
    auto wq = kmem_new<workqueue>();

    // A name of 15 characters and its final zero just fill the 16 bytes.
    KASSERT(sizeof(wq->wq_name) > strlen(name));
    strlcpy(wq->wq_name, name, sizeof(wq->wq_name));
    wq->wq_func = setup.function;
    wq->wq_arg = setup.argument;
    wq->wq_flags = setup.flags;
    // The lock has to keep out interrupts up to this level, or a handler that enqueues could spin
    // for a lock that the thread it interrupted holds.
    mutex_init(&wq->q_mutex, MUTEX_DEFAULT, setup.ipl);
    cv_init(&wq->q_cv, wq->wq_name);
    wq->q_queue_pending.init();

    int thread_flags = KTHREAD_MUSTJOIN;
    if (setup.flags & WQ_MPSAFE)
        thread_flags |= KTHREAD_MPSAFE;
    if (setup.priority < PRI_KERNEL)
        thread_flags |= KTHREAD_TS;
    int error;
    if (setup.flags & WQ_PERCPU)
        error = kthread_create({.function = workqueue_worker,
                                .argument = wq,
                                .priority = setup.priority,
                                .flags = thread_flags,
                                .cpu = &cpu_info_store},
                               &wq->q_worker, "%s/%u", name, cpu_info_store.ci_data.cpu_index);
    else
        error = kthread_create({.function = workqueue_worker,
                                .argument = wq,
                                .priority = setup.priority,
                                .flags = thread_flags},
                               &wq->q_worker, "%s", name);
    // There is no thread to join after a failure, and *result is left as it was.
    if (error) {
        workqueue_free(wq);
        return error;
    }
    *result = wq;
    return 0;
}

void workqueue_destroy(workqueue *wq)
{
    mutex_enter(&wq->q_mutex);
    wq->q_dying = true;
    cv_broadcast(&wq->q_cv);
    mutex_exit(&wq->q_mutex);
    // The worker needs q_mutex to see q_dying, so the lock is dropped before this. The queue may
    // be freed once the thread is gone.
    kthread_join(wq->q_worker);
    workqueue_free(wq);
}

void workqueue_enqueue(workqueue *wq, work *item, [[maybe_unused]] cpu_info *ci)
{
    KASSERT(wq->wq_flags & WQ_PERCPU || ci == NULL);

    mutex_guard guard(wq->q_mutex);
    KASSERT(!wq->q_dying);
    wq->q_queue_pending.push_back(item);
    // Callers of workqueue_wait() sleep on the same q_cv, so waking a single sleeper could miss
    // the worker.
    cv_broadcast(&wq->q_cv);
}

static bool is_pending(const workqueue *wq, const work *item)
{
    for (const work &pending : wq->q_queue_pending)
        if (&pending == item)
            return true;
    return false;
}

void workqueue_wait(workqueue *wq, const work *item)
{
    // The worker would wait for the end of its own batch, which cannot come.
    if (wq->q_worker == curlwp)
        return;

    mutex_guard guard(wq->q_mutex);
    // The list is emptied and q_gen made odd under one hold of the lock, so an item that has left
    // the list cannot be missed below.
    while (is_pending(wq, item))
        cv_wait(&wq->q_cv, &wq->q_mutex);

    /* The work may be in the batch that is being done. */
    const std::uint64_t batch = wq->q_gen;
    // Any change will do: if 3 was read, the batch is over at 4, and also at 5 when the next one
    // began before this thread woke. Later batches thus do not hold up the caller.
    while ((batch & 1) && wq->q_gen == batch)
        cv_wait(&wq->q_cv, &wq->q_mutex);
}
