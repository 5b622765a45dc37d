/* The list of all devices: walking it, finding one, and freeing those that are gone. */
#include "dev/tree/device_impl.h"
#include "dev/tree/deviter.h"
#include "kern/alloc/kmem.h"
#include "lib/libkern/string.h"
#include "libprop/prop.h"

constinit device_list alldevs;
// Begins at 1, since 0 has meanings of its own: in dv_del_gen that the device lives, in di_gen
// that shutdown_first() has not yet begun a walk.
constinit std::uint64_t alldevs_gen = 1;
static constinit tailq<deviter, &deviter::di_list> alldevs_walks; /* the oldest first */
static constinit bool alldevs_garbage = false;

static bool deviter_is_writer(const deviter *di)
{
    return di->di_flags & DEVITER_F_RW;
}

// A device deleted after the walk began stays visible to it. For a walk of generation 7, one
// deleted at 7 is hidden and one deleted at 8 is still seen.
static bool is_visible(const deviter *di, const device *dev)
{
    return dev->dv_add_gen <= di->di_gen && (dev->dv_del_gen == 0 || dev->dv_del_gen > di->di_gen);
}

static device *neighbour(const deviter *di, const device *dev)
{
    return deviter_is_writer(di) ? alldevs.prev(dev) : alldevs.next(dev);
}

/* Between two steps a walk stands at a device that it sees: others may be freed. */
static void go_to(deviter *di, device *dev)
{
    while (dev && !is_visible(di, dev))
        dev = neighbour(di, dev);
    di->di_prev = dev;
}

static void deviter_rewind(deviter *di)
{
    go_to(di, deviter_is_writer(di) ? alldevs.last() : alldevs.first());
}

static device *next_in_list(deviter *di)
{
    // The walk moves on before the device is handed out, so the caller may detach it.
    device *dev = di->di_prev;
    if (dev)
        go_to(di, neighbour(di, dev));
    return dev;
}

static int greatest_depth(deviter *di)
{
    int depth = 0;
    // Needs di_gen and di_flags set, and leaves the walk at its end: the caller has to rewind.
    deviter_rewind(di);
    while (device *dev = next_in_list(di))
        if (dev->dv_depth > depth)
            depth = dev->dv_depth;
    return depth;
}

void deviter_init(deviter *di, int flags)
{
    *di = {};
    if (flags & DEVITER_F_SHUTDOWN)
        flags |= DEVITER_F_RW;

    mutex_guard guard(alldevs_lock);
    // Number and place in the queue are taken under one lock, which keeps alldevs_walks sorted by
    // di_gen. The increment gives every later deletion a greater number than this walk has.
    di->di_gen = alldevs_gen++;
    alldevs_walks.push_back(di);
    di->di_flags = flags;
    if (flags & DEVITER_F_LEAVES_FIRST)
        di->di_curdepth = greatest_depth(di);
    else if (flags & DEVITER_F_ROOT_FIRST)
        di->di_maxdepth = greatest_depth(di);
    deviter_rewind(di);
}

device *deviter_next(deviter *di)
{
    mutex_guard guard(alldevs_lock);
    const int order = di->di_flags & (DEVITER_F_LEAVES_FIRST | DEVITER_F_ROOT_FIRST);
    if (!order)
        return next_in_list(di);

    /* One pass over the list for each depth. */
    while (di->di_curdepth >= 0 &&
           (order == DEVITER_F_LEAVES_FIRST || di->di_curdepth <= di->di_maxdepth)) {
        while (device *dev = next_in_list(di))
            if (dev->dv_depth == di->di_curdepth)
                return dev;
        // With a greatest depth of 2, leaves first makes passes for 2, 1 and 0 and ends at -1;
        // root first makes them for 0, 1 and 2 and ends at 3.
        di->di_curdepth += order == DEVITER_F_LEAVES_FIRST ? -1 : 1;
        deviter_rewind(di);
    }
    return nullptr;
}

device *deviter_first(deviter *di, int flags)
{
    deviter_init(di, flags);
    return deviter_next(di);
}

void deviter_release(deviter *di)
{
    mutex_guard guard(alldevs_lock);
    alldevs_walks.remove(di);
}

device *shutdown_next(shutdown_state *state)
{
    while (device *dev = deviter_next(&state->di))
        if (device_is_active(dev))
            return dev;
    /* The walk is released when another one begins: until then nothing is freed. */
    state->initialized = false;
    return nullptr;
}

device *shutdown_first(shutdown_state *state)
{
    if (!state->initialized) {
        // The walk of an earlier round is still queued; deviter_init() would clear its links while
        // alldevs_walks refers to them.
        if (state->di.di_gen != 0)
            deviter_release(&state->di);
        deviter_init(&state->di, DEVITER_F_SHUTDOWN | DEVITER_F_LEAVES_FIRST);
        state->initialized = true;
    }
    return shutdown_next(state);
}

static device *find_unit(const cfdriver *driver, int unit) REQUIRES(alldevs_lock)
{
    if (unit < 0 || unit >= driver->cd_ndevs)
        return nullptr;
    device *dev = driver->cd_devs[unit];
    // A deleted device keeps its slot until unlink_device(), so a filled slot alone proves
    // nothing.
    return dev && !device_is_deleted(dev) && !dev->dv_attach_failed ? dev : nullptr;
}

device *device_lookup(cfdriver *driver, int unit)
{
    mutex_guard guard(alldevs_lock);
    return find_unit(driver, unit);
}

void *device_lookup_private(cfdriver *driver, int unit)
{
    return device_private(device_lookup(driver, unit));
}

device *device_find_by_driver_unit(const char *name, int unit)
{
    cfdriver *driver = config_cfdriver_lookup(name);
    return driver ? device_lookup(driver, unit) : nullptr;
}

device *device_find_by_xname(const char *name)
{
    // The walk ends on return: a caller that goes on using the device must keep it by other means,
    // as get_properties() does with a walk of its own.
    for (device *dev : all_devices())
        if (strcmp(device_xname(dev), name) == 0)
            return dev;
    return nullptr;
}

device *device_lookup_acquire(cfdriver *driver, int unit)
{
    mutex_guard config_guard(config_misc_lock);
    for (;;) {
        mutex_enter(&alldevs_lock);
        device *dev = find_unit(driver, unit);
        if (!dev || dev->dv_detach_committed) {
            mutex_exit(&alldevs_lock);
            return nullptr;
        }
        // The attaching thread may take a reference to its own device; waiting would block it on
        // itself.
        bool busy = dev->dv_detaching || (dev->dv_attaching && dev->dv_attaching != curlwp);
        // Counted with config_misc_lock held, so no commit, and hence no drain, can slip in after
        // the test.
        if (!busy)
            localcount_acquire(dev->dv_localcount);
        mutex_exit(&alldevs_lock);
        if (!busy)
            return dev;
        cv_wait(&config_misc_cv, &config_misc_lock);
    }
}

void device_release(device *dev)
{
    localcount_release(dev->dv_localcount, &config_misc_cv, &config_misc_lock);
}

/* Take a device off the lists; with alldevs_lock. */
static void unlink_device(device *dev, device_list *garbage)
{
    KASSERT(dev->dv_pending == 0);
    alldevs.remove(dev);
    garbage->push_back(dev);

    cfdriver *driver = dev->dv_cfdriver;
    driver->cd_devs[dev->dv_unit] = nullptr;
    for (int unit = 0; unit < driver->cd_ndevs; unit++)
        if (driver->cd_devs[unit])
            return;
    // The last unit takes the array along, to be freed after the lock is dropped. With cd_ndevs 4
    // and just unit 2 left, slot 2 is cleared, the loop finds nothing, and the array of 4 goes
    // into dv_garbage.
    dev->dv_garbage = {driver->cd_devs, driver->cd_ndevs};
    driver->cd_devs = nullptr;
    driver->cd_ndevs = 0;
}

void config_devdelete(device *dev)
{
    mutex_guard guard(alldevs_lock);
    // The counter is not advanced. While a walk of generation 7 is the latest, the counter is 8
    // and so is the stamp: that walk keeps the record, but one begun next, numbered 8, neither
    // sees nor keeps it.
    dev->dv_del_gen = alldevs_gen;
    alldevs_garbage = true;
}

static void unlink_garbage(device_list *garbage) REQUIRES(alldevs_lock)
{
    if (!alldevs_garbage)
        return;
    // Without walks every deleted device qualifies, as no stamp exceeds the counter.
    const std::uint64_t oldest_walk =
        alldevs_walks.empty() ? alldevs_gen : alldevs_walks.first()->di_gen;
    // Set again below for what a walk still holds, so that a later call looks once more.
    alldevs_garbage = false;
    for (device *dev = alldevs.first(), *next; dev; dev = next) {
        next = alldevs.next(dev);
        if (!device_is_deleted(dev))
            continue;
        if (dev->dv_del_gen <= oldest_walk)
            unlink_device(dev, garbage);
        else
            alldevs_garbage = true;
    }
}

void config_free_garbage()
{
    device_list garbage;
    {
        mutex_guard guard(alldevs_lock);
        unlink_garbage(&garbage);
    }
    while (device *dev = garbage.pop_front()) {
        KASSERT(dev->dv_pending == 0);
        if (dev->dv_garbage.dg_devs)
            kmem_free_array(dev->dv_garbage.dg_devs, dev->dv_garbage.dg_ndevs);
        localcount_fini(dev->dv_localcount);
        kmem_delete(dev->dv_localcount);
        cv_destroy(&dev->dv_lock.dvl_cv);
        mutex_destroy(&dev->dv_lock.dvl_mtx);
        prop_object_release(dev->dv_properties);
        if (dev->dv_activity_handlers)
            panic("%s with registered handlers", "config_devdelete");
        if (dev->dv_locators)
            kmem_free_array(dev->dv_locators, dev->dv_nlocators);
        config_devfree(dev);
    }
}
