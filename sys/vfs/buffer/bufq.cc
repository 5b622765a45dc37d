/* Buffer queues, and the strategies that there are for them. */
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/sysctl/sysctl.h"
#include "lib/libkern/string.h"
#include "vfs/buffer/bufq_strategy.h"

// Keeps the list of strategies for ordering transfers and hands out queues that use one of them.
// bufq_alloc() picks a strategy by name, loading a module if need be, or else the one with the
// highest priority, and the queue is counted in strat_refcnt until bufq_free(). Putting, getting
// and cancelling go straight to the operations stored in the queue. bufq_mutex covers the list and
// the counts, not the queues themselves.
static constinit bufq_strat *bufq_strat_list = nullptr; /* the newest first */
static constinit kmutex bufq_mutex = {};                /* of the list and its counts */

int bufq_register(bufq_strat *strategy)
{
    mutex_guard guard(bufq_mutex);
    strategy->strat_refcnt = 0;
    strategy->strat_next = bufq_strat_list;
    bufq_strat_list = strategy;
    return 0;
}

int bufq_unregister(bufq_strat *strategy)
{
    mutex_guard guard(bufq_mutex);
    /* The last one stays for disks that are still to come. */
    if (strategy->strat_refcnt != 0 || !bufq_strat_list->strat_next)
        return EBUSY;
    // link points at the pointer to change, so the front of the list needs no case of its own. The
    // strategy must be on the list, as the walk has no other end.
    bufq_strat **link = &bufq_strat_list;
    while (*link != strategy)
        link = &(*link)->strat_next;
    *link = strategy->strat_next;
    return 0;
}

static bufq_strat *find_strategy(const char *name)
{
    bufq_strat *strategy = bufq_strat_list;
    while (strategy && strcmp(strategy->strat_name, name) != 0)
        strategy = strategy->strat_next;
    return strategy;
}

static bufq_strat *find_best()
{
    bufq_strat *best = nullptr;
    // The newest come first and only a higher priority replaces the choice, so of equals the
    // newest wins.
    for (bufq_strat *strategy = bufq_strat_list; strategy; strategy = strategy->strat_next)
        if (!best || strategy->strat_prio > best->strat_prio)
            best = strategy;
    if (!best)
        panic("bufq_alloc: no strategy");
    return best;
}

/* While a module comes, others may come and go. */
static bufq_strat *find_or_load(const char *name) LETS_GO(bufq_mutex)
{
    if (bufq_strat *strategy = find_strategy(name))
        return strategy;
    // Loading a module can lead to bufq_register(), which takes this mutex. The list may be
    // different afterwards, so it is searched again; for "fcfs" the module is "bufq_fcfs".
    mutex_exit(&bufq_mutex);
    char *module = kmem_asprintf("bufq_%s", name);
    module_autoload(module, MODULE_CLASS_BUFQ);
    kmem_strfree(module);
    mutex_enter(&bufq_mutex);
    return find_strategy(name);
}

int bufq_alloc(bufq **queue, const char *name, int flags)
{
    KASSERT_TEXT((flags & BUFQ_EXACT) == 0 || name != BUFQ_STRAT_ANY,
                 "(flags & BUFQ_EXACT) == 0 || strategy != BUFQ_STRAT_ANY");
    if ((flags & BUFQ_SORT_MASK) == 0)
        flags |= BUFQ_SORT_RAWBLOCK;
    if ((flags & BUFQ_SORT_MASK) > BUFQ_SORT_CYLINDER)
        panic("bufq_alloc: sort out of range");

    bufq_strat *strategy;
    {
        mutex_guard guard(bufq_mutex);
        strategy = name ? find_or_load(name) : nullptr;
        if (!strategy && (flags & BUFQ_EXACT))
            return ENOENT;
        if (!strategy)
            strategy = find_best();
        // Counted before the mutex is free, or bufq_unregister() could take the strategy away
        // before the queue exists.
        strategy->strat_refcnt++;
    }
    auto *created = kmem_new<bufq>();
    created->bq_allocflags = unsigned(flags);
    created->bq_strategy = strategy;
    strategy->strat_init(created);
    *queue = created;
    return 0;
}

void bufq_free(bufq *queue)
{
    KASSERT_TEXT(bufq_peek(queue) == nullptr, "bufq_peek(bufq) == NULL");
    // This is still the strategy's code, so it runs before the count drops and the strategy may
    // go.
    queue->bq_fini_op(queue);
    {
        mutex_guard guard(bufq_mutex);
        queue->bq_strategy->strat_refcnt--;
    }
    kmem_delete(queue);
}

void bufq_put(bufq *queue, buf *bp)
{
    queue->bq_put_op(queue, bp);
}

buf *bufq_get(bufq *queue)
{
    // One operation serves both: true takes the buffer out, false lets bufq_peek() see it and
    // leaves it there.
    return queue->bq_get_op(queue, true);
}

buf *bufq_peek(bufq *queue)
{
    return queue->bq_get_op(queue, false);
}

buf *bufq_cancel(bufq *queue, buf *bp)
{
    return queue->bq_cancel_op(queue, bp);
}

void bufq_drain(bufq *queue)
{
    while (buf *bp = bufq_get(queue)) {
        bp->b_error = EIO;
        // Nothing was transferred, so all bytes are left over.
        bp->b_resid = bp->b_bcount;
        biodone(bp);
    }
}

void bufq_move(bufq *to, bufq *from)
{
    while (buf *bp = bufq_get(from))
        bufq_put(to, bp);
}

const char *bufq_getstrategyname(bufq *queue)
{
    return queue->bq_strategy->strat_name;
}

/* Names with blanks between them. What does not fit is left out, but counts. */
static int sysctl_kern_bufq_strategies(const sysctl_request *r, const sysctlnode *)
{
    if (r->newp)
        return EPERM;
    const auto to = r->oldp.as<char>();
    const std::size_t room = to ? *r->oldlenp : 0;
    std::size_t length = 0;
    int error = 0;
    auto add = [&](const char *piece, std::size_t size) {
        // length grows even for what is left out. With room for 8, a name of 4 and a blank make 5;
        // a name of 9 would end at 14 and is skipped, and so is all that follows, as length is
        // then past room.
        if (error == 0 && length + size <= room)
            error = sysctl_copyout(r->l, piece, to + length, size);
        length += size;
    };

    mutex_guard guard(bufq_mutex);
    for (const bufq_strat *strategy = bufq_strat_list; strategy; strategy = strategy->strat_next) {
        if (strategy != bufq_strat_list)
            add(" ", 1);
        add(strategy->strat_name, strlen(strategy->strat_name));
    }
    if (!bufq_strat_list)
        add("NULL", 4);
    add("", 1);
    *r->oldlenp = length;
    return error;
}

void bufq_init()
{
    // bufq_register() takes this mutex, so this has to come before the first strategy registers.
    mutex_init(&bufq_mutex, MUTEX_DEFAULT, IPL_NONE);
    static constexpr sysctl_item items[] = {
        {.number = CTL_CREATE,
         .name = "strategies",
         .type = CTLTYPE_STRING,
         .handler = sysctl_kern_bufq_strategies,
         .description = "List of bufq strategies present"},
    };
    sysctl_create_group(
        {.path = {CTL_KERN, CTL_CREATE}, .name = "bufq", .description = "buffer queue subtree"},
        items);
}
