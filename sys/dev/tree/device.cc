/* What drivers ask of a device. */
#include "dev/power/pmf.h"
#include "dev/tree/device_impl.h"
#include "kern/base/assert.h"
#include "lib/libkern/string.h"

const char *device_xname(device *dev)
{
    return dev->dv_xname;
}

int device_unit(device *dev)
{
    return dev->dv_unit;
}

devclass device_class(device *dev)
{
    return dev->dv_class;
}

device *device_parent(device *dev)
{
    return dev->dv_parent;
}

// Null in, null out, so device_lookup_private() can pass on a failed lookup without a test.
void *device_private(device *dev)
{
    return dev ? dev->dv_private : nullptr;
}

void device_set_private(device *dev, void *area)
{
    // A device takes one area in its life; setting another, even the same pointer, trips this.
    KASSERTMSG(dev->dv_private == NULL,
               "device_set_private(%p, %p): device %s already has private set to %p",
               static_cast<void *>(dev), area, device_xname(dev), dev->dv_private);
    KASSERT_TEXT(area != nullptr, "private != NULL");
    dev->dv_private = area;
}

prop_dictionary *device_properties(device *dev)
{
    return dev->dv_properties;
}

int device_locator(device *dev, unsigned index)
{
    KASSERT_TEXT(dev->dv_locators != nullptr, "dev->dv_locators != NULL");
    return dev->dv_locators[index];
}

cfdata *device_cfdata(device *dev)
{
    return dev->dv_cfdata;
}

cfdriver *device_cfdriver(device *dev)
{
    return dev->dv_cfdriver;
}

cfattach *device_cfattach(device *dev)
{
    return dev->dv_cfattach;
}

device_lock *device_getlock(device *dev)
{
    return &dev->dv_lock;
}

bool device_is_a(device *dev, const char *driver)
{
    return dev && dev->dv_cfdriver && strcmp(dev->dv_cfdriver->cd_name, driver) == 0;
}

bool device_attached_to_iattr(device *dev, const char *attribute)
{
    const cfdata *cf = dev->dv_cfdata;
    return cf && cf->cf_pspec && strcmp(cf->cf_pspec->cfp_iattr, attribute) == 0;
}

static constexpr unsigned SUSPENDED =
    DVF_CLASS_SUSPENDED | DVF_DRIVER_SUSPENDED | DVF_BUS_SUSPENDED;

bool device_is_active(device *dev)
{
    // One comparison for four flags: it holds when DVF_ACTIVE is set and all three suspensions are
    // clear. With DVF_ACTIVE and DVF_BUS_SUSPENDED both set, the masked value differs from
    // DVF_ACTIVE and the answer is false.
    return (dev->dv_flags & (DVF_ACTIVE | SUSPENDED)) == DVF_ACTIVE;
}

bool device_is_enabled(device *dev)
{
    return dev->dv_flags & DVF_ACTIVE;
}

bool device_has_power(device *dev)
{
    // A suspended class or driver does not count here; of the suspensions, the bus alone decides.
    return (dev->dv_flags & (DVF_ACTIVE | DVF_BUS_SUSPENDED)) == DVF_ACTIVE;
}

bool device_activation(device *dev, devact_level level)
{
    // Each level asks for less than the one before: class wants no suspension at all, driver
    // ignores that of the class, bus ignores both. A device with DVF_ACTIVE and
    // DVF_CLASS_SUSPENDED is thus inactive for the class and active for the other two.
    switch (level) {
    case DEVACT_LEVEL_CLASS:
        return device_is_active(dev);
    case DEVACT_LEVEL_DRIVER:
        return (dev->dv_flags & (DVF_ACTIVE | DVF_DRIVER_SUSPENDED | DVF_BUS_SUSPENDED)) ==
               DVF_ACTIVE;
    case DEVACT_LEVEL_BUS:
        return device_has_power(dev);
    }
    return false;
}
