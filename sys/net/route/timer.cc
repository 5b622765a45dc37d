/*
 * Timers of routes. Once a second a callout wakes a thread, which looks at the first timers of all
 * queues, and for routes with a time limit. `softnet_lock` guards queues and timers.
 */
#include "abi/errno.h"
#include "io/socket/socket.h"
#include "kern/alloc/kmem.h"
#include "kern/alloc/pool.h"
#include "kern/base/assert.h"
#include "kern/sched/priorities.h"
#include "kern/thread/workqueue.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/clock/timecounter.h"
#include "kern/time/timer/callout.h"
#include "lib/libkern/string.h"
#include "net/route/route_impl.h"
#include "netinet/ip/in.h"

// With 1024 timers waiting, adding another first fires the oldest, leaving 1023, and then takes
// its place.
static constexpr int MOST_TIMERS = 1024; /* in a queue */

static constinit pool_of<rttimer> rttimer_pool = {};
static constinit list<rttimer_queue, &rttimer_queue::rtq_link>
    rttimer_queue_head GUARDED_BY(softnet_lock) = {};
static constinit callout rt_timer_ch = {};
static constinit workqueue *rt_timer_wq = nullptr;
static constinit work rt_timer_wk = {};

// One work item is enough: the callout is set again only at the end of rt_timer_work, so the item
// is never queued twice.
static void rt_timer_timer(void *)
{
    workqueue_enqueue(rt_timer_wq, &rt_timer_wk, nullptr);
}

// A timer is in two lists, its route's and its queue's, and must leave both, with the count kept
// in step. Freeing it is left to the caller.
static void remove_timer(rttimer *timer) REQUIRES(softnet_lock)
{
    timer->rtt_rt->rt_timer.remove(timer);
    timer->rtt_queue->rtq_head.remove(timer);
    timer->rtt_queue->rtq_count--;
}

// The timeout must be exceeded, not just reached: set at 100 with a timeout of 10, a timer is due
// at 111. Null, from an empty queue, is not expired.
static bool expired(const rttimer *timer)
{
    return timer && timer->rtt_time + timer->rtt_queue->rtq_timeout < time_uptime;
}

// The timer leaves its lists before the function runs, so the function can add or remove timers of
// the route without meeting this one. It is freed only afterwards, as the function still receives
// it. The reference taken on the route is not dropped here.
static void fire(rttimer *timer) REQUIRES(softnet_lock)
{
    rtentry *rt = timer->rtt_rt;

    remove_timer(timer);
    rt_ref(rt);
    timer->rtt_func(rt, timer);
    pool_put(&rttimer_pool, timer);
}

static void rt_timer_work(work *, void *)
{
    {
        mutex_guard guard(*softnet_lock);
        spl_guard softnet(IPL_SOFTNET);
        for (rttimer_queue &queue : rttimer_queue_head) {
            // The first timer is the oldest, so the loop can stop at one that is not due. It is
            // fetched anew each time because the function may have changed the queue.
            while (expired(queue.rtq_head.first()))
                fire(queue.rtq_head.first());
        }
        rt_delete_expired();
    }
    // Set again only after the work is done, so a slow round delays the next one instead of
    // overlapping it.
    callout_schedule(&rt_timer_ch, hz);
}

void rt_timer_init()
{
    pool_init(&rttimer_pool, {.name = "rttmrpl", .ipl = IPL_SOFTNET});
}

// Called for the first queue only; a non-null rt_timer_wq marks it as done. The workqueue must
// exist before the callout can fire, since rt_timer_timer uses it.
static void start_timers()
{
    if (int error = workqueue_create(&rt_timer_wq, {.name = "rt_timer",
                                                    .function = rt_timer_work,
                                                    .priority = PRI_SOFTNET,
                                                    .ipl = IPL_SOFTNET,
                                                    .flags = WQ_MPSAFE}))
        panic("%s: workqueue_create failed (%d)\n", "rt_timer_init", error);
    callout_init(&rt_timer_ch, CALLOUT_MPSAFE);
    callout_reset(&rt_timer_ch, hz, rt_timer_timer, nullptr);
}

rttimer_queue *rt_timer_queue_create(int timeout)
{
    if (!rt_timer_wq)
        start_timers();

    // May fail rather than sleep, and the caller then gets null.
    auto *queue = kmem_new<rttimer_queue>(KM_NOSLEEP);
    if (!queue)
        return nullptr;
    queue->rtq_timeout = timeout;
    rttimer_queue_head.push_front(queue);
    return queue;
}

// Timers store when they began, not when they end, so the new timeout also holds for those already
// waiting.
void rt_timer_queue_change(rttimer_queue *queue, int timeout)
{
    queue->rtq_timeout = timeout;
}

int rt_timer_count(const rttimer_queue *queue)
{
    return queue->rtq_count;
}

static void free_timer(rttimer *timer) REQUIRES(softnet_lock)
{
    remove_timer(timer);
    pool_put(&rttimer_pool, timer);
}

// Timers that are left are dropped without calling their functions, unlike in fire.
void rt_timer_queue_destroy(rttimer_queue *queue)
{
    while (rttimer *timer = queue->rtq_head.first())
        free_timer(timer);
    rttimer_queue_head.remove(queue);
    kmem_delete(queue);
}

// Also without calling any function; the route is then in no queue.
void rt_timer_remove_all(rtentry *rt)
{
    while (rttimer *timer = rt->rt_timer.first())
        free_timer(timer);
}

/* What was learned of hosts has a timer. Where the question holds, its time is over early. */
template <class Question>
static void forget(Question question) REQUIRES(softnet_lock)
{
    const spl_guard softnet(IPL_SOFTNET);

    // All queues are searched, whatever their timeouts. Matches go through fire, so their
    // functions run as they would on expiry.
    for (const rttimer_queue &queue : rttimer_queue_head) {
        for (rttimer &timer : queue.rtq_head) {
            if (question(timer.rtt_rt))
                fire(&timer);
        }
    }
}

void rt_forget_below(const rtentry *rt)
{
    const in_addr network = satocsin(rt_getkey(rt))->sin_addr;
    sockaddr_in mask = {};

    if (!rt_mask(rt))
        return;
    memcpy(&mask, rt_mask(rt), rt_mask(rt)->sa_len); /* the zeroes at its end are left out */
    forget([=](const rtentry *host) {
        return (satocsin(rt_getkey(host))->sin_addr & mask.sin_addr) == network;
    });
}

// Compares the gateway, not the destination, so it finds the timed routes that lead through this
// router.
void rt_forget_behind(in_addr router)
{
    forget([=](const rtentry *host) { return satocsin(host->rt_gateway)->sin_addr == router; });
}

int rt_timer_add(rtentry *rt, void (*function)(rtentry *, rttimer *), rttimer_queue *queue)
{
    spl_guard softnet(IPL_SOFTNET);

    KASSERT_TEXT(function, "func != NULL");
    // A route has one timer for each function. Adding it again drops the earlier one uncalled, and
    // time starts afresh.
    for (rttimer &earlier : rt->rt_timer) {
        if (earlier.rtt_func == function)
            free_timer(&earlier);
    }
    /* Strangers can have any number of routes made. The oldest one's time is over early. */
    if (queue->rtq_count >= MOST_TIMERS)
        fire(queue->rtq_head.first());
    rttimer *timer = pool_get(&rttimer_pool, PR_NOWAIT | PR_ZERO);
    // By now the earlier timer is gone, so after ENOBUFS the route has none for this function.
    if (!timer)
        return ENOBUFS;
    timer->rtt_queue = queue;
    timer->rtt_rt = rt;
    timer->rtt_func = function;
    // Uptime, so that setting the clock does not move the expiry.
    timer->rtt_time = time_uptime;
    rt->rt_timer.push_front(timer);
    // Added at the end: with one timeout for the whole queue, this keeps the timers in the order
    // in which they expire, which rt_timer_work relies on.
    queue->rtq_head.push_back(timer);
    queue->rtq_count++;
    return 0;
}
