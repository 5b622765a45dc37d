/* From an entry of the configuration tables to a device with a driver. */
#include "dev/tree/device_impl.h"
#include "dev/tree/twiddle.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "kern/entropy/rndsource.h"
#include "lib/libkern/string.h"
#include "libprop/prop.h"
#include "machine/autoconf.h"
#include <array>

/* Make room for a unit. */
static void grow_units(cfdriver *driver, int unit) LETS_GO(alldevs_lock)
{
    // The table doubles from at least 4 until the unit fits: with 4 entries, unit 9 leads to 8 and
    // then 16. The lock is dropped on the way, so the caller must look at the table again
    // afterwards.
    device **old = driver->cd_devs;
    const int old_count = driver->cd_ndevs;
    int count = old_count < 4 ? 4 : old_count;
    while (count <= unit)
        count *= 2;

    // The allocation may sleep, which must not happen with the lock held. Another thread may
    // replace the table in the meantime.
    mutex_exit(&alldevs_lock);
    device **grown = kmem_zalloc_array<device *>(count);
    mutex_enter(&alldevs_lock);

    device **unused = grown;
    int unused_count = count;
    // Only if pointer and count are still those seen before is the new table put in place.
    // Otherwise somebody else has grown it, and the new one is thrown away; copying then would
    // lose units taken since.
    if (driver->cd_devs == old && driver->cd_ndevs == old_count) {
        if (old)
            memcpy(grown, old, old_count * sizeof(device *));
        driver->cd_devs = grown;
        driver->cd_ndevs = count;
        unused = old;
        unused_count = old_count;
    }
    // Frees whichever table lost, again without the lock. For a driver's first device the old
    // table is null and there is nothing to free.
    if (unused) {
        mutex_exit(&alldevs_lock);
        kmem_free_array(unused, unused_count);
        mutex_enter(&alldevs_lock);
    }
}

/* False when the entry stands for one unit and that is taken. */
static bool take_unit(device *dev, const cfdata *cf) LETS_GO(alldevs_lock)
{
    cfdriver *driver = dev->dv_cfdriver;
    // Starts over after each growth, since others may have taken units while the lock was free.
    for (;;) {
        int unit = cf->cf_unit;
        // A starred entry counts up from its own unit to the first free one. With cf_unit 2 and
        // units 2 and 3 taken in a table of 4, the result is 4, which lies outside, so the table
        // grows to 8 first.
        if (cf->cf_fstate == FSTATE_STAR)
            while (unit < driver->cd_ndevs && driver->cd_devs[unit])
                unit++;
        if (unit < driver->cd_ndevs) {
            if (driver->cd_devs[unit])
                return false;
            // From here others can find the device by its unit, although it has no name or
            // properties yet.
            driver->cd_devs[unit] = dev;
            dev->dv_unit = unit;
            return true;
        }
        grow_units(driver, unit);
    }
}

// All or nothing: null when memory runs out at any point, with the part built so far released. The
// caller owns the array.
static prop_array *describe_locators(const cfiattrdata *attribute)
{
    prop_array *locators = prop_array_create_with_capacity(attribute->ci_loclen);
    if (!locators)
        return nullptr;
    for (int i = 0; i < attribute->ci_loclen; i++) {
        const cflocdesc &locator = attribute->ci_locdesc[i];
        prop_dictionary *entry = prop_dictionary_create();
        bool good = entry &&
                    prop_dictionary_set_string_nocopy(entry, "loc-name", locator.cl_name) &&
                    (!locator.cl_defaultstr ||
                     prop_dictionary_set_string_nocopy(entry, "default", locator.cl_defaultstr)) &&
                    prop_array_add(locators, entry);
        // The array holds a reference of its own, so this one is dropped whether or not adding
        // worked.
        if (entry)
            prop_object_release(entry);
        if (!good) {
            prop_object_release(locators);
            return nullptr;
        }
    }
    return locators;
}

/* What the driver offers to children. Without memory the list is as long as it got. */
static void describe_interfaces(device *dev)
{
    if (!dev->dv_cfdriver->cd_attrs)
        return;
    prop_array *interfaces = prop_array_create();
    if (!interfaces)
        return;
    for (const cfiattrdata *const *attribute = dev->dv_cfdriver->cd_attrs; *attribute;
         attribute++) {
        prop_dictionary *entry = prop_dictionary_create();
        bool good = entry && prop_dictionary_set_string_nocopy(entry, "attribute-name",
                                                               (*attribute)->ci_name);
        if (good && (*attribute)->ci_loclen) {
            prop_array *locators = describe_locators(*attribute);
            // The call takes over the reference to the locators, so they are not released here.
            good = locators && prop_dictionary_set_and_rel(entry, "locators", locators);
        }
        good = good && prop_array_add(interfaces, entry);
        if (entry)
            prop_object_release(entry);
        if (!good)
            break;
    }
    // A list that stayed empty is not entered at all.
    if (prop_array_count(interfaces) != 0)
        prop_dictionary_set(dev->dv_properties, "interface-attributes", interfaces);
    prop_object_release(interfaces);
}

static void create_properties(device *dev)
{
    dev->dv_properties = prop_dictionary_create();
    KASSERT_TEXT(dev->dv_properties != nullptr, "dev->dv_properties != NULL");
    // The driver's name outlives the device and need not be copied. The parent's name below is
    // stored inside the parent, so the dictionary gets a copy.
    prop_dictionary_set_string_nocopy(dev->dv_properties, "device-driver",
                                      dev->dv_cfdriver->cd_name);
    prop_dictionary_set_uint16(dev->dv_properties, "device-unit", dev->dv_unit);
    if (dev->dv_parent)
        prop_dictionary_set_string(dev->dv_properties, "device-parent",
                                   device_xname(dev->dv_parent));
}

// The count comes from the interface of the parent that the entry attaches to, so dv_parent must
// be set. The device gets its own copy because the caller's array may be gone after attaching.
static void copy_locators(device *dev, const int *locators)
{
    KASSERT_TEXT(dev->dv_parent, "parent");
    const cfiattrdata *ci =
        find_iattr(dev->dv_parent->dv_cfdriver, dev->dv_cfdata->cf_pspec->cfp_iattr);
    if (ci->ci_loclen == 0)
        return;
    dev->dv_nlocators = ci->ci_loclen;
    dev->dv_locators = kmem_alloc_array<int>(ci->ci_loclen);
    memcpy(dev->dv_locators, locators, ci->ci_loclen * sizeof(int));
}

// Gives back the private area and the structure, nothing else: locators, properties and the local
// count must be gone already, or not exist yet as in config_devalloc. The unit must not point here
// any more.
void config_devfree(device *dev)
{
    KASSERT(dev->dv_flags & DVF_PRIV_ALLOC);
    KASSERT(dev->dv_pending == 0);
    if (dev->dv_cfattach->ca_devsize)
        kmem_free(dev->dv_private, dev->dv_cfattach->ca_devsize);
    kmem_delete(dev);
}

// Null when the driver or attachment is unknown or the fixed unit is taken. The device then has a
// unit but is not in the list of all devices until config_devlink.
device *config_devalloc(device *parent, cfdata *cf, const cfargs *args)
{
    cfdriver *driver = config_cfdriver_lookup(cf->cf_name);
    cfattach *attachment = config_cfattach_lookup(cf->cf_name, cf->cf_atname);
    if (!driver || !attachment)
        return nullptr;
    KASSERT_TEXT(attachment->ca_flags & DVF_PRIV_ALLOC, "ca->ca_flags & DVF_PRIV_ALLOC");

    void *area = attachment->ca_devsize ? kmem_zalloc(attachment->ca_devsize, KM_SLEEP) : nullptr;
    auto *dev = kmem_new<device>();
    dev->dv_handle = args ? args->handle : devhandle_invalid();
    dev->dv_class = driver->cd_class;
    dev->dv_cfdata = cf;
    dev->dv_cfdriver = driver;
    dev->dv_cfattach = attachment;
    dev->dv_private = area;
    // Set before take_unit makes the device visible, so that whoever finds it by unit can tell
    // that it is still attaching. run_attach clears it.
    dev->dv_attaching = curlwp;
    dev->dv_flags |= attachment->ca_flags;

    config_free_garbage();
    mutex_enter(&alldevs_lock);
    bool found = take_unit(dev, cf);
    mutex_exit(&alldevs_lock);
    if (!found) {
        config_devfree(dev);
        return nullptr;
    }

    int length =
        snprintf(dev->dv_xname, sizeof(dev->dv_xname), "%s%d", driver->cd_name, dev->dv_unit);
    // snprintf returns the length it would have needed, so equality already means a name cut
    // short. A negative result becomes a huge number and ends here too.
    if (std::size_t(length) >= sizeof(dev->dv_xname))
        panic("config_devalloc: device name too long");
    mutex_init(&dev->dv_lock.dvl_mtx, MUTEX_DEFAULT, IPL_NONE);
    cv_init(&dev->dv_lock.dvl_cv, "pmfsusp");
    // Needed by copy_locators and create_properties below, which both read it.
    dev->dv_parent = parent;
    dev->dv_depth = parent ? parent->dv_depth + 1 : 0;
    dev->dv_flags |= DVF_ACTIVE;
    if (args && args->locators)
        copy_locators(dev, args->locators);
    create_properties(dev);
    dev->dv_localcount = kmem_new<localcount>();
    localcount_init(dev->dv_localcount);
    describe_interfaces(dev);
    return dev;
}

void config_devlink(device *dev)
{
    mutex_guard guard(alldevs_lock);
    KASSERT_TEXT(dev->dv_cfdriver->cd_devs[dev->dv_unit] == dev,
                 "device_cfdriver(dev)->cd_devs[dev->dv_unit] == dev");
    // Stamped under the same lock that guards the list, so no walk meets the device without its
    // generation.
    dev->dv_add_gen = alldevs_gen;
    alldevs.push_back(dev);
}

static void announce_device(device *dev)
{
    if (config_twiddles())
        config_twiddle();
    else
        aprint_naive("Found ");
    if (dev->dv_parent) {
        aprint_naive("%s at %s", device_xname(dev), device_xname(dev->dv_parent));
        aprint_normal("%s at %s", device_xname(dev), device_xname(dev->dv_parent));
    } else {
        aprint_naive("%s (root)", device_xname(dev));
        aprint_normal("%s (root)", device_xname(dev));
    }
}

/* Other entries for the same unit are this device now. */
static void claim_unit(const device *dev)
{
    // Say unit 7 has one entry for slot 3 and another for slot 4: once a card sits in either, the
    // other must not match again. Starred and disabled entries keep their state.
    for_each_cfdata([dev](cfdata *cf) {
        if (cf->cf_fstate == FSTATE_NOTFOUND && int(cf->cf_unit) == dev->dv_unit &&
            strcmp(cf->cf_name, dev->dv_cfdriver->cd_name) == 0)
            cf->cf_fstate = FSTATE_FOUND;
    });
}

/* The driver's own part, during which others wait for the device. */
static void run_attach(device *parent, device *dev, void *aux)
{
    devmon_report_device(dev, DEVICE_ATTACHED);
    // Held across the driver's routine, so the count cannot fall to zero while it runs, even if
    // the driver takes and drops holds itself.
    config_pending_incr(dev);
    dev->dv_cfattach->ca_attach(parent, dev, aux);
    {
        // The change and the wakeup happen under the lock, so that a thread which has just seen
        // the device attaching cannot miss the broadcast and sleep on.
        mutex_guard guard(config_misc_lock);
        KASSERT(dev->dv_attaching == curlwp);
        dev->dv_attaching = nullptr;
        cv_broadcast(&config_misc_cv);
    }
    config_pending_decr(dev);
}

// A device with work still pending may yet register its handlers, so it is not warned about.
static void warn_of_missing_power_handlers(device *dev)
{
    bool pending;
    {
        mutex_guard guard(config_misc_lock);
        pending = dev->dv_pending != 0;
    }
    if (!pending && !(dev->dv_flags & DVF_POWER_HANDLERS))
        aprint_debug_dev(dev, "WARNING: power management not supported\n");
}

// Unlike config_attach_pseudo it panics when no device can be made, so it never returns null. The
// entry is marked before the driver runs, because a driver that attaches children searches the
// tables again.
device *config_attach(device *parent, cfdata *cf, void *aux, cfprint_t print, const cfargs *args)
{
    device *dev = config_devalloc(parent, cf, args);
    if (!dev)
        panic("config_attach: allocation of device softc failed");
    if (cf->cf_fstate != FSTATE_STAR) {
        KASSERT(cf->cf_fstate == FSTATE_NOTFOUND);
        cf->cf_fstate = FSTATE_FOUND;
    }
    config_devlink(dev);
    announce_device(dev);
    if (print)
        print(aux, nullptr);
    claim_unit(dev);
    device_register(dev, aux);
    run_attach(parent, dev, aux);
    warn_of_missing_power_handlers(dev);

    // Only now has the parent finished attaching, which is what functions given to config_defer
    // wait for.
    config_process_deferred_children(dev);
    device_register_post_config(dev, aux);
    rnd_add_uint32(&rnd_autoconf_source, 0);
    return dev;
}

// No parent, attach arguments or announcement. On failure the entry keeps its state and can be
// tried again.
device *config_attach_pseudo(cfdata *cf)
{
    device *dev = config_devalloc(nullptr, cf, nullptr);
    if (!dev)
        return nullptr;
    if (cf->cf_fstate != FSTATE_STAR) {
        KASSERT(cf->cf_fstate == FSTATE_NOTFOUND);
        cf->cf_fstate = FSTATE_FOUND;
    }
    config_devlink(dev);
    run_attach(nullptr, dev, nullptr);
    config_process_deferred_children(dev);
    return dev;
}

/* Nobody wants it: say so, in the words that the parent's print function chooses. */
static void report_orphan(device *parent, void *aux, cfprint_t print)
{
    // Indexed by the answer of the print function: QUIET, UNCONF, UNSUPP.
    static constexpr const char *msgs[] = {"", " not configured\n", " unsupported\n"};
    if (!print)
        return;
    if (config_twiddles())
        config_twiddle();
    int pret = print(aux, device_xname(parent));
    KASSERT(pret >= 0);
    KASSERT_TEXT(pret < int(std::size(msgs)), "pret < __arraycount(msgs)");
    aprint_normal("%s", msgs[pret]);
}

// Null means that no entry matched; a match that cannot be attached panics instead. The parent's
// name is printed for an orphan, so with a print function there must be a parent.
device *config_found(device *parent, void *aux, cfprint_t print, const cfargs *args)
{
    if (cfdata *cf = config_search(parent, aux, args))
        return config_attach(parent, cf, aux, print, args);
    report_orphan(parent, aux, print);
    return nullptr;
}

device *config_rootfound(const char *name, void *aux)
{
    if (cfdata *cf = config_rootsearch(name, aux))
        return config_attach(nullptr, cf, aux, nullptr, nullptr);
    aprint_error("root device %s not configured\n", name);
    return nullptr;
}
