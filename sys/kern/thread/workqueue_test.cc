/*
 * Runs work queues fed by a plain thread, by the queue's own function and by a callout. The tests
 * share work_on(), which checks order and overlap and keeps its tally in a struct log on the stack
 * of the test. The queue is therefore destroyed before the test returns, and the tally is compared
 * after that.
 */
#include "kern/test/ktest.h"
#include "kern/test/threads.h"
#include "kern/thread/workqueue.h"
#include "kern/time/timer/callout.h"

// work_on() casts the link back to the item, which works only while the link is at offset 0.
struct item {
    work link; /* first */
    unsigned number;
    unsigned again; /* times that it comes back */
    bool done;
};

struct log {
    workqueue *queue;
    unsigned next; /* the items come in order */
    unsigned runs;
    bool inside;
};

static void work_on(work *link, void *argument)
{
    auto it = reinterpret_cast<item *>(link);
    auto seen = static_cast<struct log *>(argument);

    // A second run that began while the first sleeps in kpause() below would find this set.
    KCHECK(!seen->inside);
    seen->inside = true;
    seen->runs++;
    // Only the first visit has a fixed place: an item that comes back lines up behind newer ones.
    if (!it->done)
        KCHECK_EQ(it->number, seen->next++);
    it->done = true;
    workqueue_wait(seen->queue, link); /* does not wait for itself */
    if (ktest_random() % 4 == 0)
        kpause("test", false, 1, nullptr);
    if (it->again > 0) {
        it->again--;
        // The item is no longer pending once its function was called, so it may go in again. It
        // runs in a later batch, after this call has returned.
        workqueue_enqueue(seen->queue, link, nullptr);
    }
    seen->inside = false;
}

KTEST(items_run_in_order_and_one_at_a_time)
{
    static item items[60];
    struct log seen = {};

    KREQUIRE(workqueue_create(&seen.queue, {.name = "fifteen_letters",
                                            .function = work_on,
                                            .argument = &seen,
                                            .priority = PRI_KTHREAD,
                                            .flags = WQ_MPSAFE}) == 0);
    unsigned runs = 0;
    for (unsigned i = 0; i < 60; i++) {
        // Each item runs one to three times, so the total lies between 60 and 180.
        items[i] = {.link = {}, .number = i, .again = ktest_random() % 3, .done = false};
        runs += 1 + items[i].again;
        workqueue_enqueue(seen.queue, &items[i].link, nullptr);
        if (ktest_random() % 8 == 0)
            kpause("test", false, 1, nullptr);
        if (ktest_random() % 8 == 0) {
            // Picks one of the items enqueued so far, this one included.
            unsigned waited = ktest_random() % (i + 1);
            workqueue_wait(seen.queue, &items[waited].link);
            KCHECK(items[waited].done);
        }
    }
    // Items that come back enqueue themselves, which is forbidden once destruction has begun. When
    // the last run is counted, no item has a return left.
    KCHECK(wait_until([&] { return seen.runs == runs; }));
    workqueue_destroy(seen.queue);
    KCHECK_EQ(seen.runs, runs);
}

/* The caller frees its items next. */
KTEST(destruction_waits_for_all_work)
{
    // Count 0 destroys a queue that never had work.
    for (unsigned count = 0; count < 8; count++) {
        // With `again` at 0 no item enqueues itself during the destruction.
        item items[8] = {};
        struct log seen = {};

        KREQUIRE(workqueue_create(&seen.queue, {.name = "test",
                                                .function = work_on,
                                                .argument = &seen,
                                                .priority = PRI_USER,
                                                .flags = WQ_MPSAFE | WQ_PERCPU}) == 0);
        // On odd counts the worker gets a chance to sleep on the empty queue first; on even ones
        // work may be there before it has run at all.
        if (count % 2)
            yield();
        for (unsigned i = 0; i < count; i++) {
            items[i].number = i;
            workqueue_enqueue(seen.queue, &items[i].link, i % 2 ? curcpu() : nullptr);
            // Lets the worker start halfway, so that later items can arrive during or after a
            // batch.
            if (i == count / 2)
                yield();
        }
        workqueue_destroy(seen.queue);
        KCHECK_EQ(seen.runs, count);
        KCHECK(!seen.inside);
    }
}

struct interrupt_source {
    workqueue *queue;
    item items[10];
    unsigned sent;
};

// Runs in the clock soft interrupt, where it must not sleep. One callout does all the sending, so
// `sent` needs no lock.
static void send_item(void *argument)
{
    auto from = static_cast<interrupt_source *>(argument);

    workqueue_enqueue(from->queue, &from->items[from->sent++].link, nullptr);
}

KTEST(callouts_hand_work_to_a_thread)
{
    static interrupt_source source;
    struct log seen = {};
    callout ch;

    source = {};
    for (unsigned i = 0; i < 10; i++)
        source.items[i].number = i;
    KREQUIRE(workqueue_create(&seen.queue, {.name = "test",
                                            .function = work_on,
                                            .argument = &seen,
                                            .priority = PRI_KTHREAD,
                                            .ipl = IPL_VM,
                                            .flags = WQ_MPSAFE}) == 0);
    source.queue = seen.queue;
    callout_init(&ch, CALLOUT_MPSAFE);
    for (int i = 0; i < 10; i++) {
        callout_reset(&ch, 1, send_item, &source);
        // The callout is due after one tick and the pause lasts two, so it has fired before it is
        // set again. Ten rounds use the items 0 to 9, and nothing is left to enqueue when the
        // queue is destroyed.
        kpause("test", false, 2, nullptr);
    }
    workqueue_destroy(seen.queue);
    KCHECK_EQ(seen.runs, 10);
    callout_destroy(&ch);
}
