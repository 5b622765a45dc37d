/* The power of all devices together. */
#include "dev/power/pmf.h"
#include "dev/tree/device_impl.h"
#include "dev/tree/deviter.h"
#include "kern/base/printf.h"
#include "kern/base/system.h"
#include "kern/thread/lwp.h"
#include "vfs/vnode/sync.h"

// Goes on after the first device without handlers, so that one line names them all. The heading is
// printed with the first of them, and not at all if there is none.
static bool pmf_check_system_drivers()
{
    bool missing = false;
    for (device *dev : all_devices()) {
        if (device_pmf_is_registered(dev))
            continue;
        if (!missing)
            printf("Devices without power management support:");
        missing = true;
        printf(" %s", device_xname(dev));
    }
    if (missing)
        printf("\n");
    return !missing;
}

static void flush_disks()
{
    // After a panic, or once a shutdown is under way, the disks are left alone.
    if (doing_shutdown || panicstr)
        return;
    printf("Flushing disk caches: ");
    do_sys_sync(&lwp0);
    printf(vfs_syncwait() != 0 ? "giving up\n" : "done\n");
}

// One device without handlers refuses the whole request before anything is changed. After that a
// device that fails is only noted in the debug output and the walk goes on, so true does not mean
// that every device sleeps. Leaves come first, as a device needs what it hangs on until it is
// suspended itself.
bool pmf_system_suspend(const pmf_qual *pq)
{
    if (!pmf_check_system_drivers())
        return false;
    flush_disks();
    aprint_debug("Suspending devices:");
    for (device *dev : all_devices(DEVITER_F_LEAVES_FIRST)) {
        if (!device_is_active(dev))
            continue;
        aprint_debug(" %s", device_xname(dev));
        if (!pmf_device_suspend(dev, pq))
            aprint_debug("(failed)");
    }
    aprint_debug(".\n");
    return true;
}

bool pmf_system_resume(const pmf_qual *pq)
{
    if (!pmf_check_system_drivers())
        return false;
    bool good = true;
    aprint_debug("Resuming devices:");
    for (device *dev : all_devices(DEVITER_F_ROOT_FIRST)) {
        // Root first, so a parent has had its turn before its children are looked at. If it is
        // still not active, they are passed over, and that alone does not make the result false.
        if (device_is_active(dev) || !device_is_enabled(dev) ||
            (dev->dv_parent && !device_is_active(dev->dv_parent)))
            continue;
        aprint_debug(" %s", device_xname(dev));
        if (!pmf_device_resume(dev, pq)) {
            good = false;
            aprint_debug("(failed)");
        }
    }
    aprint_debug(".\n");
    return good;
}

// Unlike pmf_system_resume, devices without handlers are passed over instead of refusing
// everything, and the state of the parent is not asked for.
bool pmf_system_bus_resume(const pmf_qual *pq)
{
    bool good = true;
    aprint_debug("Powering devices:");
    for (device *dev : all_devices(DEVITER_F_ROOT_FIRST)) {
        if (!device_pmf_is_registered(dev) || device_is_active(dev) || !device_is_enabled(dev))
            continue;
        aprint_debug(" %s", device_xname(dev));
        if (!device_pmf_bus_resume(dev, pq)) {
            good = false;
            aprint_debug("(failed)");
        }
    }
    aprint_debug("\n");
    return good;
}

static const char *shut_down(device *dev, int how)
{
    if (!device_pmf_is_registered(dev))
        return "skipped.";
    // The driver goes before its bus, and if it refuses, the bus is not asked any more. A handler
    // that is null counts as success.
    if ((dev->dv_driver_shutdown && !dev->dv_driver_shutdown(dev, how)) ||
        (dev->dv_bus_shutdown && !dev->dv_bus_shutdown(dev, how)))
        return "failed.";
    return "success.";
}

bool pmf_system_shutdown(int how)
{
    // Static, so the position in the walk outlives the call, and a second call is given the same
    // state again.
    static constinit shutdown_state state = {};
    if (panicstr)
        return true;
    aprint_debug("Shutting down devices:");
    for (device *dev = shutdown_first(&state); dev; dev = shutdown_next(&state)) {
        aprint_debug(" shutting down %s, ", device_xname(dev));
        aprint_debug("%s", shut_down(dev, how));
    }
    aprint_debug(".\n");
    return true;
}
