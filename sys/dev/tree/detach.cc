/* Devices that go: by themselves, with their bus, or because the system does. */
#include "abi/errno.h"
#include "dev/tree/device_impl.h"
#include "dev/tree/deviter.h"
#include "dev/tree/devmon.h"
#include "dev/tree/startup.h"
#include "kern/base/printf.h"
#include "kern/base/system.h"
#include "lib/libkern/string.h"
#include "machine/curlwp.h"

/* One thread detaches a device at a time, and only when its configuration has ended. */
static int detach_enter(device *dev)
{
    mutex_guard guard(config_misc_lock);
    // A device that start-up still waits for is not detached under it. The wait can be
    // interrupted: the error then goes up with nothing claimed, and detach_exit() must not follow.
    while (dev->dv_pending || dev->dv_detaching) {
        KASSERTMSG(dev->dv_detaching != curlwp, "recursively detaching %s", device_xname(dev));
        if (int error = cv_wait_sig(&config_misc_cv, &config_misc_lock))
            return error;
    }
    KASSERTMSG(dev->dv_attaching == NULL, "attaching %s", device_xname(dev));
    dev->dv_detaching = curlwp;
    return 0;
}

// Ends the claim of detach_enter(), after success and failure alike, and wakes the next detacher
// and those who wait in device_lookup_acquire().
static void detach_exit(device *dev)
{
    mutex_guard guard(config_misc_lock);
    KASSERT(dev->dv_detaching == curlwp);
    dev->dv_detaching = nullptr;
    cv_broadcast(&config_misc_cv);
}

// From here on device_lookup_acquire() answers null instead of waiting for the outcome; the
// broadcast lets those already asleep notice. A driver that calls this from its ca_detach may no
// longer return an error, as detach_in_turn() panics on that.
void config_detach_commit(device *dev)
{
    mutex_guard guard(config_misc_lock);
    KASSERT_TEXT(dev->dv_detaching != nullptr, "dev->dv_detaching != NULL");
    KASSERT_TEXT(dev->dv_detaching == curlwp, "(l = dev->dv_detaching) == curlwp");
    dev->dv_detach_committed = true;
    cv_broadcast(&config_misc_cv);
}

static int ask_driver(device *dev, int flags)
{
    // config_attach_failed() has already had the driver let go, so ca_detach is not called a
    // second time and the rest of the detach goes on.
    if (dev->dv_attach_failed)
        return 0;
    // A plain shutdown needs the driver's offer. DETACH_SHUTDOWN | DETACH_POWEROFF masks to
    // DETACH_SHUTDOWN, so DVF_DETACH_SHUTDOWN or detachall decides; with DETACH_FORCE added, or
    // with neither flag, the comparison differs and the driver is asked.
    bool offers = detachall || (flags & (DETACH_SHUTDOWN | DETACH_FORCE)) != DETACH_SHUTDOWN ||
                  (dev->dv_flags & DVF_DETACH_SHUTDOWN);
    if (!offers || !dev->dv_cfattach->ca_detach)
        return EOPNOTSUPP;
    return dev->dv_cfattach->ca_detach(dev, flags);
}

/* Nobody may still call the driver when its private area goes. */
static void wait_for_references(device *dev)
{
    mutex_guard guard(config_misc_lock);
    dev->dv_flags &= ~DVF_ACTIVE;
    // The commit came first, so no new reference can be taken while this waits for the old ones;
    // device_release() uses the same condition variable.
    localcount_drain(dev->dv_localcount, &config_misc_cv, &config_misc_lock);
}

static void check_children(device *dev)
{
    mutex_guard guard(alldevs_lock);
    // A deleted child stays linked until it is freed and does not count. A living one would be
    // left with a dv_parent that points to a freed record.
    for (device &child : alldevs)
        if (child.dv_parent == dev && !device_is_deleted(&child)) {
            printf("config_detach: detached device %s has children %s\n", device_xname(dev),
                   device_xname(&child));
            panic("config_detach");
        }
}

/* The device can be found again. */
static void release_entries(const device *dev)
{
    for_each_cfdata([dev](cfdata *cf) {
        if (cf->cf_fstate == FSTATE_FOUND && int(cf->cf_unit) == dev->dv_unit &&
            strcmp(cf->cf_name, dev->dv_cfdriver->cd_name) == 0)
            cf->cf_fstate = FSTATE_NOTFOUND;
    });
}

/* What a detach does once its turn has come. */
static int detach_in_turn(device *dev, int flags)
{
    // Reached by a thread that slept in detach_enter() while another one finished the job.
    if (device_is_deleted(dev)) {
        printf("%s: %s is already detached\n", "config_detach", device_xname(dev));
        return ENOENT;
    }
    const cfdata *cf = dev->dv_cfdata;
    if (cf)
        KASSERTMSG(cf->cf_fstate == FSTATE_FOUND || cf->cf_fstate == FSTATE_STAR,
                   "config_detach: %s: bad device fstate: %d", device_xname(dev), cf->cf_fstate);
    int error = ask_driver(dev, flags);
    KASSERTMSG(!dev->dv_detach_done, "%s detached twice, error=%d", device_xname(dev), error);
    if (error) {
        if (dev->dv_detach_committed)
            panic("%s committed to detaching and then backed out, error=%d", device_xname(dev),
                  error);
        if (flags & DETACH_FORCE)
            panic("config_detach: forced detach of %s failed (%d)", device_xname(dev), error);
        return error;
    }

    dev->dv_detach_done = true;
    config_detach_commit(dev);
    wait_for_references(dev);
    devmon_report_device(dev, DEVICE_DETACHED);
    check_children(dev);
    if (device *parent = dev->dv_parent)
        if (parent->dv_cfattach->ca_childdetached)
            parent->dv_cfattach->ca_childdetached(parent, dev);
    release_entries(dev);
    if (cf && !(flags & DETACH_QUIET))
        aprint_normal_dev(dev, "detached\n");
    config_forget_deferred(dev);
    // Comes last, as it hides the device from lookups; the record itself stays until
    // config_free_garbage().
    config_devdelete(dev);
    return 0;
}

int config_detach(device *dev, int flags)
{
    int error;
    {
        all_devices walk; /* keeps the record, also while another thread detaches the device */
        error = detach_enter(dev);
        if (error)
            return error;
        error = detach_in_turn(dev, flags);
        detach_exit(dev);
    }
    // Outside the block, because the walk above would keep this very record from being freed.
    config_free_garbage();
    return error;
}

int config_detach_children(device *parent, int flags)
{
    // Stops at the first child that refuses; those before it stay detached. This walk holds their
    // records, so a later config_free_garbage() has to free them.
    for (device *dev : all_devices(DEVITER_F_RW))
        if (dev->dv_parent == parent)
            if (int error = config_detach(dev, flags))
                return error;
    return 0;
}

void null_childdetached(device *, device *) {}

bool config_detach_all(int how)
{
    static constinit shutdown_state state = {};
    constexpr int POWERDOWN = HOWTO_HALT | HOWTO_POWERDOWN;
    if (how & (HOWTO_NOSYNC | HOWTO_DUMP))
        return false;

    bool progress = false;
    const int flags =
        (how & POWERDOWN) == POWERDOWN ? DETACH_SHUTDOWN | DETACH_POWEROFF : DETACH_SHUTDOWN;
    // Leaves come first, so children get their turn before check_children() looks at their parent.
    // A device that refuses is passed over, and the result tells whether at least one went.
    for (device *dev = shutdown_first(&state); dev; dev = shutdown_next(&state)) {
        aprint_debug(" detaching %s, ", device_xname(dev));
        bool detached = config_detach(dev, flags) == 0;
        aprint_debug(detached ? "success." : "failed.");
        progress |= detached;
    }
    return progress;
}

static bool is_below(const device *dev, const device *ancestor)
{
    for (; dev; dev = dev->dv_parent)
        if (dev == ancestor)
            return true;
    return false;
}

int config_deactivate(device *top)
{
    int first_error = 0;
    // Parents are deactivated before what hangs on them. An error does not end the walk; the first
    // one is returned.
    for (device *dev : all_devices(DEVITER_F_ROOT_FIRST)) {
        if (!is_below(dev, top) || !(dev->dv_flags & DVF_ACTIVE))
            continue;
        // Cleared before the driver is called, so that the device already counts as disabled
        // there; put back if the driver refuses.
        dev->dv_flags &= ~DVF_ACTIVE;
        if (!dev->dv_cfattach->ca_activate)
            continue;
        const int s = splhigh();
        int error = dev->dv_cfattach->ca_activate(dev, DVACT_DEACTIVATE);
        splx(s);
        if (error) {
            dev->dv_flags |= DVF_ACTIVE;
            if (first_error == 0)
                first_error = error;
        }
    }
    return first_error;
}

void config_attach_failed(device *dev)
{
    // Set first: it hides the device from find_unit() and keeps a later config_detach() from
    // calling the driver again.
    dev->dv_attach_failed = true;
    config_deactivate(dev);
    if (dev->dv_cfattach->ca_detach)
        if (int error = dev->dv_cfattach->ca_detach(dev, DETACH_FORCE | DETACH_QUIET))
            panic("%s: neither attaches nor detaches (%d)", device_xname(dev), error);
}
