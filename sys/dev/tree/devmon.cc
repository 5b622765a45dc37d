/*
 * Turns the coming or going of a device into a dictionary and hands it to the function in
 * devmon_insert_vec. While that is still no_devmon_insert(), nothing is built. describe_event()
 * fills in the device, its parent and, where known, its location.
 */
#include "dev/tree/devmon.h"
#include "abi/errno.h"
#include "dev/tree/device_impl.h"
#include "kern/base/printf.h"
#include "libprop/prop.h"

int no_devmon_insert(const char *, prop_dictionary *)
{
    return ENODEV;
}

constinit devmon_insert devmon_insert_vec = no_devmon_insert;

static bool describe_event(prop_dictionary *event, device *dev, const char *what)
{
    const char *parent = dev->dv_parent ? device_xname(dev->dv_parent) : "root";
    const char *location;
    if (prop_dictionary_get_string(dev->dv_properties, "location", &location)) {
        aprint_debug("ev: %s %s at %s in [%s]\n", what, device_xname(dev), parent, location);
        if (!prop_dictionary_set_string(event, "location", location))
            return false;
    }
    return prop_dictionary_set_string(event, "device", device_xname(dev)) &&
           prop_dictionary_set_string(event, "parent", parent);
}

void devmon_report_device(device *dev, device_event attached)
{
    if (devmon_insert_vec == no_devmon_insert)
        return;
    prop_dictionary *event = prop_dictionary_create();
    if (!event)
        return;
    const char *what = attached ? "device-attach" : "device-detach";
    // An accepted event belongs to the receiver; it is released here when filling it failed or the
    // receiver refused it.
    if (!describe_event(event, dev, what) || devmon_insert_vec(what, event) != 0)
        prop_object_release(event);
}
