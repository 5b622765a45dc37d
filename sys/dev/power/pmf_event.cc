/* Power events, activity of input devices, and what is known of the platform. */
#include "dev/power/pmf.h"
#include "dev/power/pmf_debug.h"
#include "dev/tree/device_impl.h"
#include "kern/alloc/kmem.h"
#include "kern/alloc/pool.h"
#include "kern/sysctl/functions.h"
#include "kern/sysctl/sysctl.h"
#include "kern/thread/kthread.h"
#include "kern/thread/workqueue.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/timer/callout.h"
#include "lib/libkern/string.h"
#include "libprop/prop.h"

constinit int pmf_debug_event = 0, pmf_debug_suspend = 0, pmf_debug_suspensor = 0,
              pmf_debug_idle = 0, pmf_debug_transition = 0;

namespace
{

struct event_handler {
    // Handlers are called in the order of this list, which is the order of their registration.
    tailq_link<event_handler> pmf_link;
    int pmf_event;
    void (*pmf_handler)(device *);
    device *pmf_device;
    bool pmf_global; /* of any device */
};

struct event_item {
    // Has to stay the first member: the worker is given a pointer to it and casts that back to the
    // whole item.
    work pew_work;
    int pew_event;
    device *pew_device;
};

struct display {
    tailq_link<display> dc_link;
};

} // namespace

static constinit tailq<event_handler, &event_handler::pmf_link> pmf_all_events;
static constinit tailq<display, &display::dc_link> all_displays;
static constinit pool_of<event_item> pew_pl = {};
static constinit workqueue *pmf_event_workqueue = nullptr;
// One countdown for all displays and input devices together. Input puts it off, and it is stopped
// when the last display goes.
static constinit callout global_idle_counter = {};
static constinit prop_dictionary *pmf_platform = nullptr;

static constexpr int IDLE_SECONDS = 30;

// Runs in the thread of the workqueue and frees the item at the end. A handler is called with the
// device it was registered with, not the one of the event; for a global handler these may differ.
// An event without a device reaches a handler that is not global only if that one was registered
// with null too.
static void pmf_event_worker(work *item, void *)
{
    auto *pew = reinterpret_cast<event_item *>(item);
    for (event_handler &handler : pmf_all_events)
        if (handler.pmf_event == pew->pew_event &&
            (handler.pmf_global || handler.pmf_device == pew->pew_device))
            handler.pmf_handler(handler.pmf_device);
    pool_put(&pew_pl, pew);
}

bool pmf_event_inject(device *dev, int event)
{
    const char *name = dev ? device_xname(dev) : "<anonymous>";
    // Does not wait for memory, as input_idle comes here from a callout, where sleeping is not
    // allowed. With no item to be had the event is dropped, and the caller learns it from the
    // result. True means queued, not yet handled.
    event_item *pew = pool_get(&pew_pl, PR_NOWAIT);
    if (!pew) {
        pmf_debug(event, "%s: PMF event %d dropped (no memory)\n", name, event);
        return false;
    }
    pew->pew_event = event;
    pew->pew_device = dev;
    workqueue_enqueue(pmf_event_workqueue, &pew->pew_work, nullptr);
    pmf_debug(event, "%s: PMF event %d injected\n", name, event);
    return true;
}

bool pmf_event_register(device *dev, int event, void (*function)(device *), bool global)
{
    // Nothing looks for duplicates: the same four values registered twice make two entries, both
    // are called, and each deregistration takes out one of them.
    auto *handler = kmem_new<event_handler>();
    handler->pmf_event = event;
    handler->pmf_handler = function;
    handler->pmf_device = dev;
    handler->pmf_global = global;
    pmf_all_events.push_back(handler);
    return true;
}

void pmf_event_deregister(device *dev, int event, void (*function)(device *), bool global)
{
    for (event_handler &handler : pmf_all_events)
        if (handler.pmf_event == event && handler.pmf_handler == function &&
            handler.pmf_device == dev && handler.pmf_global == global) {
            pmf_all_events.remove(&handler);
            kmem_delete(&handler);
            // The walk must end here, since the entry that holds the link to the next one has just
            // been freed.
            return;
        }
}

using activity_handler = void (*)(device *, int);
// The array grows by this many slots. A fifth handler finds slots 0 to 3 taken, so an array of 8
// is made, the four are copied and the new one goes to slot 4.
static constexpr unsigned HANDLERS_AT_ONCE = 4;

/* Input devices call the handlers from their interrupts. */
static void install_handlers(device *dev, activity_handler *handlers, unsigned count)
{
    activity_handler *old = dev->dv_activity_handlers;
    const unsigned old_count = dev->dv_activity_count;
    // Pointer and count have to change together for an interrupt on this CPU: device_active would
    // otherwise go by the old count in the new array, or follow a null pointer. The old array is
    // freed after the exchange, when it can no longer be found through the device.
    const int s = splhigh();
    dev->dv_activity_handlers = handlers;
    dev->dv_activity_count = count;
    splx(s);
    if (old)
        kmem_free_array(old, old_count);
}

bool device_active_register(device *dev, activity_handler handler)
{
    activity_handler *old = dev->dv_activity_handlers;
    const unsigned count = dev->dv_activity_count;
    for (unsigned i = 0; i < count; i++) {
        KASSERT_TEXT(old[i] != handler, "old_handlers[i] != handler");
        // Used slots stand without gaps from the start, so the first null one is the end of the
        // list, and filling it keeps the order of registration.
        if (!old[i]) {
            old[i] = handler;
            return true;
        }
    }
    // Zeroed, because the first null slot ends the walk in device_active.
    auto *handlers = kmem_zalloc_array<activity_handler>(count + HANDLERS_AT_ONCE);
    if (old)
        memcpy(handlers, old, count * sizeof(*handlers));
    handlers[count] = handler;
    install_handlers(dev, handlers, count + HANDLERS_AT_ONCE);
    return true;
}

void device_active_deregister(device *dev, activity_handler handler)
{
    activity_handler *handlers = dev->dv_activity_handlers;
    const unsigned count = dev->dv_activity_count;
    unsigned i = 0;
    while (i < count && handlers[i] && handlers[i] != handler)
        i++;
    if (i == count || !handlers[i])
        return;
    /* A handler may run twice meanwhile, but none is missed. */
    for (; i + 1 < count && handlers[i + 1]; i++)
        handlers[i] = handlers[i + 1];
    // The shift has left the last handler standing twice. Taking B out of A B C D gives A C C D,
    // then A C D D, and this line makes it A C D and a null.
    handlers[i] = nullptr;
    // With the first slot null no handler is left. The array is given back and the count becomes
    // 0, by which device_active answers false again.
    if (!handlers[0])
        install_handlers(dev, nullptr, 0);
}

bool device_active(device *dev, int type)
{
    if (dev->dv_activity_count == 0)
        return false;
    for (unsigned i = 0; i < dev->dv_activity_count && dev->dv_activity_handlers[i]; i++)
        dev->dv_activity_handlers[i](dev, type);
    return true;
}

static void input_idle(void *)
{
    pmf_debug(idle, "Input idle handler called\n");
    pmf_event_inject(nullptr, PMFE_DISPLAY_OFF);
}

static void input_activity_handler(device *, int)
{
    // Each input starts the 30 seconds anew. Without a display there is nothing to switch off, and
    // the callout is left alone.
    if (!all_displays.empty())
        callout_schedule(&global_idle_counter, IDLE_SECONDS * hz);
}

static void input_class_deregister(device *dev)
{
    device_active_deregister(dev, input_activity_handler);
}

bool pmf_class_input_register(device *dev)
{
    if (!device_active_register(dev, input_activity_handler))
        return false;
    // There is nothing to suspend or resume on this level. The class is registered for its last
    // argument, which takes the activity handler off again.
    device_pmf_class_register(dev, nullptr, nullptr, nullptr, input_class_deregister);
    return true;
}

static void display_class_deregister(device *dev)
{
    auto *dc = static_cast<display *>(device_pmf_class_private(dev));
    // The callout is handled at this level, so the list and the countdown change as one step for
    // it. The entry is freed once it is off the list.
    const int s = splsoftclock();
    all_displays.remove(dc);
    if (all_displays.empty())
        callout_stop(&global_idle_counter);
    splx(s);
    kmem_delete(dc);
}

bool pmf_class_display_register(device *dev)
{
    auto *dc = kmem_new<display>();
    const int s = splsoftclock();
    // The first display starts the countdown itself; otherwise it would stay on until somebody had
    // touched an input device once.
    if (all_displays.empty())
        callout_schedule(&global_idle_counter, IDLE_SECONDS * hz);
    all_displays.push_front(dc);
    splx(s);
    device_pmf_class_register(dev, dc, nullptr, nullptr, display_class_deregister);
    return true;
}

bool pmf_set_platform(const char *key, const char *value)
{
    // Made when the first value is set. Until then pmf_get_platform answers null for every key.
    if (!pmf_platform && !(pmf_platform = prop_dictionary_create()))
        return false;
    return prop_dictionary_set_string(pmf_platform, key, value);
}

const char *pmf_get_platform(const char *key)
{
    const char *value;
    return pmf_platform && prop_dictionary_get_string(pmf_platform, key, &value) ? value : nullptr;
}

void pmf_init()
{
    KASSERT(!pmf_event_workqueue);
    pool_init(&pew_pl, {.name = "pewpl", .ipl = IPL_HIGH});
    // The low mark asks the pool to keep an item in stock, which matters because pmf_event_inject
    // takes its items without waiting.
    pool_setlowat(&pew_pl, 1);
    pool_sethiwat(&pew_pl, 8);
    if (workqueue_create(&pmf_event_workqueue, {.name = "pmfevent",
                                                .function = pmf_event_worker,
                                                .priority = PRI_NONE,
                                                .ipl = IPL_VM}))
        panic("couldn't create pmfevent workqueue");
    callout_init(&global_idle_counter, 0);
    callout_setfunc(&global_idle_counter, input_idle, nullptr);
}

void sysctl_pmf_setup(sysctllog **)
{
    static constexpr sysctl_item switches[] = {
        sysctl_switch(CTL_CREATE, "event", &pmf_debug_event),
        sysctl_switch(CTL_CREATE, "suspend", &pmf_debug_suspend),
        sysctl_switch(CTL_CREATE, "suspensor", &pmf_debug_suspensor),
        sysctl_switch(CTL_CREATE, "idle", &pmf_debug_idle),
        sysctl_switch(CTL_CREATE, "transition", &pmf_debug_transition),
    };
    const sysctlnode *pmf;

    sysctl_create_group({.created = &pmf, .path = {CTL_KERN, CTL_CREATE}, .name = "pmf"});
    sysctl_create_group({.parent = &pmf, .path = {CTL_CREATE}, .name = "debug"}, switches);
}
