/* One device's power: its handlers, and its way through the three levels. */
#include "dev/power/pmf.h"
#include "dev/power/pmf_debug.h"
#include "dev/tree/device_impl.h"
#include "dev/tree/deviter.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include <array>

// Suspensors are told apart by address, not by name. These three have no delegator, so a chain of
// delegation ends at them.
constinit const device_suspensor device_suspensor_system = {nullptr, "system"};
constinit const device_suspensor device_suspensor_self = {nullptr, "self"};
constinit const device_suspensor device_suspensor_drvctl = {nullptr, "drvctl"};
// Each request pairs a suspensor with a level. Handlers of levels that compare lower than that one
// are not called.
constinit const pmf_qual PMF_Q_NONE = {&device_suspensor_system, DEVACT_LEVEL_CLASS};
constinit const pmf_qual PMF_Q_SELF = {&device_suspensor_self, DEVACT_LEVEL_DRIVER};
constinit const pmf_qual PMF_Q_DRVCTL = {&device_suspensor_drvctl, DEVACT_LEVEL_CLASS};

using suspensors = const device_suspensor *[DEVICE_SUSPENSORS_MAX];

// A null handler is allowed: that level then changes state without a call. The result is always
// true.
bool pmf_device_register1(device *dev, bool (*suspend)(device *, const pmf_qual *),
                          bool (*resume)(device *, const pmf_qual *),
                          bool (*shutdown)(device *, int))
{
    dev->dv_driver_suspend = suspend;
    dev->dv_driver_resume = resume;
    dev->dv_driver_shutdown = shutdown;
    dev->dv_flags |= DVF_POWER_HANDLERS;
    // The parent's hook runs after the flag is set, so it already finds the child registered. What
    // it returns is ignored.
    if (dev->dv_parent && dev->dv_parent->dv_driver_child_register)
        dev->dv_parent->dv_driver_child_register(dev);
    return true;
}

/* Wait until nobody is about to change the device's power any more. */
static void deregister_driver(device *dev)
{
    device_lock *dvl = &dev->dv_lock;
    dev->dv_driver_suspend = nullptr;
    dev->dv_driver_resume = nullptr;

    mutex_guard guard(dvl->dvl_mtx);
    // Cleared under the mutex, because the loop in device_pmf_lock tests this flag: threads
    // waiting there give up instead of taking the lock.
    dev->dv_flags &= ~DVF_POWER_HANDLERS;
    // Both counts must reach zero before the device may go. A caller that holds the power lock
    // itself would wait here for ever.
    while (dvl->dvl_nlock > 0 || dvl->dvl_nwait > 0) {
        /* A waiter sees that the handlers are gone, and wakes the next. */
        cv_signal(&dvl->dvl_cv);
        // Sleeping gives up the mutex, so that the holder can unlock and the waiters can leave.
        // Each of them signals on its way out, and the last signal ends this wait.
        cv_wait(&dvl->dvl_cv, &dvl->dvl_mtx);
    }
}

// Class goes first, then bus, then driver. The hooks are cleared once called, so a second call
// does not run them again.
void pmf_device_deregister(device *dev)
{
    if (dev->dv_class_deregister) {
        // The hook runs while the private pointer is still set. Afterwards the pointer is only
        // dropped; nothing here frees what it points to.
        dev->dv_class_deregister(dev);
        device_pmf_class_register(dev, nullptr, nullptr, nullptr, nullptr);
    }
    if (dev->dv_bus_deregister) {
        dev->dv_bus_deregister(dev);
        // The shutdown handler is passed back in and so outlives the deregistration; everything
        // else of the bus is cleared.
        device_pmf_bus_register(dev, nullptr, nullptr, nullptr, dev->dv_bus_shutdown, nullptr);
    }
    deregister_driver(dev);
}

// Replaces all five fields at once. An earlier registration is overwritten without its deregister
// hook being called.
void device_pmf_bus_register(device *dev, void *data, bool (*suspend)(device *, const pmf_qual *),
                             bool (*resume)(device *, const pmf_qual *),
                             bool (*shutdown)(device *, int), void (*deregister)(device *))
{
    dev->dv_bus_private = data;
    dev->dv_bus_suspend = suspend;
    dev->dv_bus_resume = resume;
    dev->dv_bus_shutdown = shutdown;
    dev->dv_bus_deregister = deregister;
}

// Works like the bus registration, but a class has no shutdown handler.
void device_pmf_class_register(device *dev, void *data, bool (*suspend)(device *, const pmf_qual *),
                               bool (*resume)(device *, const pmf_qual *),
                               void (*deregister)(device *))
{
    dev->dv_class_private = data;
    dev->dv_class_suspend = suspend;
    dev->dv_class_resume = resume;
    dev->dv_class_deregister = deregister;
}

// The hook is called from pmf_device_register1 for children that register from now on; those
// already registered are not reported.
void device_pmf_driver_set_child_register(device *dev, bool (*function)(device *))
{
    dev->dv_driver_child_register = function;
}

void *device_pmf_bus_private(device *dev)
{
    return dev->dv_bus_private;
}

void *device_pmf_class_private(device *dev)
{
    return dev->dv_class_private;
}

bool device_pmf_is_registered(device *dev)
{
    return dev->dv_flags & DVF_POWER_HANDLERS;
}

// The lock may be taken again by the thread that holds it, as when a handler calls back into this
// code. False means that the device is not registered, and then there is nothing to unlock.
bool device_pmf_lock(device *dev)
{
    device_lock *dvl = &dev->dv_lock;
    mutex_guard guard(dvl->dvl_mtx);
    // Tested again after every wakeup, since a signal may come while another thread still holds
    // the lock, or because the handlers went away.
    while (device_pmf_is_registered(dev) && dvl->dvl_nlock > 0 && dvl->dvl_holder != curlwp) {
        dvl->dvl_nwait++;
        cv_wait(&dvl->dvl_cv, &dvl->dvl_mtx);
        dvl->dvl_nwait--;
    }
    if (!device_pmf_is_registered(dev)) {
        // Passes the wakeup on to the next waiter or to deregister_driver. Without it the others
        // would sleep on, as a signal need wake only one.
        cv_signal(&dvl->dvl_cv);
        return false;
    }
    // Counts nesting: after two locks by one thread, the first unlock leaves 1 and the second
    // frees the lock.
    dvl->dvl_nlock++;
    dvl->dvl_holder = curlwp;
    return true;
}

void device_pmf_unlock(device *dev)
{
    device_lock *dvl = &dev->dv_lock;
    mutex_guard guard(dvl->dvl_mtx);
    KASSERT(dvl->dvl_nlock > 0);
    if (--dvl->dvl_nlock == 0)
        dvl->dvl_holder = nullptr;
    // Sent after an inner unlock too; a waiter woken then finds the count above zero and sleeps
    // again.
    cv_signal(&dvl->dvl_cv);
}

namespace
{

/* A level: its bit, its handlers, and the bits of the levels that come before it. */
struct power_level {
    const char *name;
    devact_level level;
    // The bit in dv_flags that is set while this level is suspended.
    unsigned suspended;
    unsigned before; /* to be suspended first, and to be resumed later */
    // Points to the member of the device that holds the handler, so that one function serves all
    // levels. The handler itself may be null.
    bool (*device::*suspend)(device *, const pmf_qual *);
    bool (*device::*resume)(device *, const pmf_qual *);
    // The slots for those who want this level suspended; a null slot is free.
    suspensors device::*holders;
};

// The order is the order of suspending, and resuming runs through it backwards.
// device_pmf_bus_resume relies on the bus being at index 2.
constexpr power_level levels[] = {
    {"class", DEVACT_LEVEL_CLASS, DVF_CLASS_SUSPENDED, 0, &device::dv_class_suspend,
     &device::dv_class_resume, &device::dv_class_suspensors},
    {"driver", DEVACT_LEVEL_DRIVER, DVF_DRIVER_SUSPENDED, DVF_CLASS_SUSPENDED,
     &device::dv_driver_suspend, &device::dv_driver_resume, &device::dv_driver_suspensors},
    {"bus", DEVACT_LEVEL_BUS, DVF_BUS_SUSPENDED, DVF_CLASS_SUSPENDED | DVF_DRIVER_SUSPENDED,
     &device::dv_bus_suspend, &device::dv_bus_resume, &device::dv_bus_suspensors},
};
constexpr unsigned ALL_LEVELS = DVF_CLASS_SUSPENDED | DVF_DRIVER_SUSPENDED | DVF_BUS_SUSPENDED;

} // namespace

// True if the level is suspended on return, even if it was before. A handler that refuses leaves
// the bit clear.
static bool suspend_level(device *dev, const power_level &l, const pmf_qual *pq)
{
    if (dev->dv_flags & l.suspended)
        return true;
    if ((dev->dv_flags & l.before) != l.before)
        return false;
    // A level whose handler is skipped or null is still marked below, because the next level
    // insists on the bits before it.
    if (pq->pq_actlvl <= l.level && dev->*l.suspend && !(dev->*l.suspend)(dev, pq))
        return false;
    dev->dv_flags |= l.suspended;
    return true;
}

static bool resume_level(device *dev, const power_level &l, const pmf_qual *pq)
{
    if (!(dev->dv_flags & l.suspended))
        return true;
    // What remains of the mask are the levels suspended after this one, which have to be up first.
    // For the driver that is the bus bit; for the bus it is nothing.
    if (dev->dv_flags & ALL_LEVELS & ~l.before & ~l.suspended)
        return false;
    if (pq->pq_actlvl <= l.level && dev->*l.resume && !(dev->*l.resume)(dev, pq))
        return false;
    dev->dv_flags &= ~l.suspended;
    return true;
}

// Brings back the bus level alone, without taking the lock or asking the suspensors. A full resume
// later finds the bit clear and does not call the handler twice.
bool device_pmf_bus_resume(device *dev, const pmf_qual *pq)
{
    return resume_level(dev, levels[2], pq);
}

static const char *suspensor_name_of(const device_suspensor *ds)
{
    return ds ? ds->ds_name : "<none>";
}

static const char *delegator_of(const device_suspensor *ds)
{
    return suspensor_name_of(ds ? ds->ds_delegator : nullptr);
}

/* Does it act for the other, or is it that one? */
static bool acts_for(const device_suspensor *ds, const device_suspensor *other)
{
    // Follows the delegators upwards. A suspensor from pmf_self_suspensor_init acts for
    // device_suspensor_self, but not the other way round. A null suspensor acts for nobody, so
    // free slots do not match.
    for (; ds; ds = ds->ds_delegator)
        if (ds == other)
            return true;
    return false;
}

// Records the suspensor in at most one new slot. Asking twice is no error; false means that all
// slots are taken by others.
static bool add_suspensor(device *dev, const power_level &l, const device_suspensor *ds)
{
    const device_suspensor **free_slot = nullptr;
    for (const device_suspensor *&holder : dev->*l.holders) {
        // The first free slot is only remembered, since a later one may already hold this
        // suspensor or its delegate.
        if (!holder) {
            if (!free_slot)
                free_slot = &holder;
            continue;
        }
        if (holder == ds) {
            pmf_debug(suspensor, "%s: %s-suspended by %s (delegator %s) already\n",
                      device_xname(dev), l.name, suspensor_name_of(ds), delegator_of(ds));
            return true;
        }
        // The holder is a delegate of the new suspensor, which takes over the slot. From then on a
        // release by the delegate no longer matches, and the principal has to release it.
        if (acts_for(holder, ds)) {
            pmf_debug(suspensor, "%s: %s assumes %s-suspension by %s (delegator %s)\n",
                      device_xname(dev), suspensor_name_of(ds), l.name, suspensor_name_of(holder),
                      delegator_of(holder));
            holder = ds;
            return true;
        }
    }
    if (!free_slot)
        return false;
    pmf_debug(suspensor, "%s: newly %s-suspended by %s (delegator %s)\n", device_xname(dev), l.name,
              suspensor_name_of(ds), delegator_of(ds));
    *free_slot = ds;
    return true;
}

// Clears the first slot whose holder is the suspensor or acts for it, so a principal can undo what
// its delegate asked for.
static bool remove_suspensor(device *dev, const power_level &l, const device_suspensor *ds)
{
    for (const device_suspensor *&holder : dev->*l.holders)
        if (acts_for(holder, ds)) {
            pmf_debug(suspensor, "%s: %s suspension %s (delegator %s) removed by %s\n",
                      device_xname(dev), l.name, suspensor_name_of(holder), delegator_of(holder),
                      suspensor_name_of(ds));
            holder = nullptr;
            return true;
        }
    return false;
}

// Stops at the first level without a match: suspend_locked records the levels in this same order.
static void device_pmf_remove_suspensor(device *dev, const pmf_qual *pq)
{
    for (const power_level &l : levels)
        if (!remove_suspensor(dev, l, pq->pq_suspensor))
            return;
}

static bool any_suspensor(device *dev, const power_level &l)
{
    bool found = false;
    // Goes through all slots instead of stopping at the first, so that the debug output names
    // every holder.
    for (const device_suspensor *holder : dev->*l.holders)
        if (holder) {
            pmf_debug(suspensor, "%s: %s is suspended by %s (delegator %s)\n", device_xname(dev),
                      l.name, suspensor_name_of(holder), delegator_of(holder));
            found = true;
        }
    return found;
}

/* One step of a transition, which tells what it does. */
static void trace(device *dev, const power_level &l, const char *what)
{
    if (pmf_debug_transition > 1)
        printf("%s: %s %s\n", device_xname(dev), l.name, what);
}

// Records the suspensor at every level before the first handler runs. A refusal undoes nothing:
// the records and the finished levels stay, and another call passes over them and goes on from
// there.
static bool suspend_locked(device *dev, const pmf_qual *pq)
{
    for (const power_level &l : levels)
        if (!add_suspensor(dev, l, pq->pq_suspensor))
            return false;
    for (const power_level &l : levels) {
        trace(dev, l, "suspend");
        if (!suspend_level(dev, l, pq))
            return false;
    }
    return true;
}

bool pmf_device_suspend(device *dev, const pmf_qual *pq)
{
    pmf_debug(transition, "%s: suspend enter\n", device_xname(dev));
    // The first test is made without the mutex; device_pmf_lock repeats it with the mutex held, as
    // the device may be deregistered in between.
    if (!device_pmf_is_registered(dev) || !device_pmf_lock(dev))
        return false;
    KASSERT_TEXT(pq != nullptr, "pq != NULL");
    KASSERT_TEXT(pq->pq_suspensor != nullptr, "ds != NULL");
    bool suspended = suspend_locked(dev, pq);
    device_pmf_unlock(dev);
    pmf_debug(transition, "%s: suspend exit\n", device_xname(dev));
    return suspended;
}

// Withdraws this suspensor's claim and calls handlers only if no claim is left at any level. With
// others remaining it returns true and the device stays suspended, so true does not mean that it
// runs.
static bool resume_locked(device *dev, const pmf_qual *pq)
{
    device_pmf_remove_suspensor(dev, pq);
    for (const power_level &l : levels)
        if (any_suspensor(dev, l))
            return true;
    // From bus to class, index 2 down to 0. The index is signed because the loop ends at -1.
    for (int i = std::size(levels) - 1; i >= 0; i--) {
        trace(dev, levels[i], "resume");
        if (!resume_level(dev, levels[i], pq))
            return false;
    }
    return true;
}

bool pmf_device_resume(device *dev, const pmf_qual *pq)
{
    pmf_debug(transition, "%s: resume enter\n", device_xname(dev));
    if (!device_pmf_is_registered(dev) || !device_pmf_lock(dev))
        return false;
    bool resumed = resume_locked(dev, pq);
    device_pmf_unlock(dev);
    pmf_debug(transition, "%s: resume exit\n", device_xname(dev));
    return resumed;
}

// Keeps the suspensor but starts again at class level. After PMF_Q_SELF, which begins at the
// driver, relatives of the device still get their class handlers called.
void pmf_qual_recursive_copy(pmf_qual *copy, const pmf_qual *pq)
{
    *copy = {pq->pq_suspensor, DEVACT_LEVEL_CLASS};
}

/* Call the function for the children, with a copy of the request for those below. */
template <class Function>
static bool for_each_child(device *parent, const pmf_qual *pq, Function function)
{
    // Lives only as long as this call, so the function must not keep the pointer.
    pmf_qual below;
    pmf_qual_recursive_copy(&below, pq);
    // Finds direct children by going through all devices; deeper levels are reached when the
    // function recurses. No children gives true, and the first failure ends the search.
    for (device *child : all_devices())
        if (child->dv_parent == parent && !function(child, &below))
            return false;
    return true;
}

// Children go down before their parent. If one refuses, the parent is not touched, while those
// already suspended stay so.
bool pmf_device_recursive_suspend(device *dev, const pmf_qual *pq)
{
    return for_each_child(dev, pq, pmf_device_recursive_suspend) && pmf_device_suspend(dev, pq);
}

bool pmf_device_recursive_resume(device *dev, const pmf_qual *pq)
{
    // An active device ends the climb, and its suspensors are left as they are.
    if (device_is_active(dev))
        return true;
    device *parent = dev->dv_parent;
    // The climb goes up to the nearest active ancestor or the root, and devices are then resumed
    // on the way back down.
    if (parent && !device_is_active(parent)) {
        pmf_qual above;
        pmf_qual_recursive_copy(&above, pq);
        if (!pmf_device_recursive_resume(parent, &above))
            return false;
    }
    return pmf_device_resume(dev, pq);
}

// Only withdraws claims, calling no handler, so nothing wakes up here. The result is true in every
// case.
bool pmf_device_descendants_release(device *dev, const pmf_qual *pq)
{
    return for_each_child(dev, pq, [](device *child, const pmf_qual *below) {
        device_pmf_remove_suspensor(child, below);
        return pmf_device_descendants_release(child, below);
    });
}

bool pmf_device_descendants_resume(device *dev, const pmf_qual *pq)
{
    // The copies passed down start at class level, and the first request has to match them.
    KASSERT_TEXT(pq->pq_actlvl == DEVACT_LEVEL_CLASS, "pmf_qual_descend_ok(qual)");
    return for_each_child(dev, pq, [](device *child, const pmf_qual *below) {
        // The child is resumed before its own descendants, the reverse of suspending.
        return pmf_device_resume(child, below) && pmf_device_descendants_resume(child, below);
    });
}

bool pmf_device_subtree_release(device *dev, const pmf_qual *pq)
{
    pmf_qual below;
    device_pmf_remove_suspensor(dev, pq);
    pmf_qual_recursive_copy(&below, pq);
    return pmf_device_descendants_release(dev, &below);
}

// First the claims in the whole subtree go, then the device and its inactive ancestors come up,
// then the descendants. A device that someone else holds suspended stays down.
bool pmf_device_subtree_resume(device *dev, const pmf_qual *pq)
{
    pmf_qual below;
    // The descendants need a request at class level to pass the assertion, while the device itself
    // is resumed at the level of the caller's.
    pmf_qual_recursive_copy(&below, pq);
    return pmf_device_subtree_release(dev, pq) && pmf_device_recursive_resume(dev, pq) &&
           pmf_device_descendants_resume(dev, &below);
}

// The request points to the suspensor, and so do the device's slots while it holds a suspension,
// so the caller must keep it in place that long. For a device foo0 the name is "foo0-self", cut
// off if it does not fit.
void pmf_self_suspensor_init(device *dev, device_suspensor *ds, pmf_qual *pq)
{
    ds->ds_delegator = &device_suspensor_self;
    snprintf(ds->ds_name, sizeof(ds->ds_name), "%s-self", device_xname(dev));
    *pq = {ds, DEVACT_LEVEL_DRIVER};
}
