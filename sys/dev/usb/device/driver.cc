/* Finding drivers for a device: for all of it, or for each of its interfaces. */
#include "dev/tree/autoconf.h"
#include "dev/usb/device/attach_args.h"
#include "dev/usb/device/configuration.h"
#include "dev/usb/device/enumerate.h"
#include "dev/usb/device/identity.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "libprop/prop.h"

// These are positions in a locator array, so the arrays built in attach_whole_device and
// attach_interfaces must list their values in this very order. A wanted value of -1 stands for
// any.
enum : int { /* locators */
             USBDEVIFCF_PORT = 0,
             USBDEVIFCF_CONFIGURATION = 1,
             USBDEVIFCF_INTERFACE = 2,
             USBDEVIFCF_VENDOR = 3,
             USBDEVIFCF_PRODUCT = 4,
             USBDEVIFCF_RELEASE = 5,
};

static usb_devattach_args describe_for_drivers(usbd_device *dev, int port, bool generic)
{
    const usb_device_descriptor &d = dev->ud_ddesc;
    return {
        .uaa_port = port,
        .uaa_vendor = d.idVendor,
        .uaa_product = d.idProduct,
        .uaa_release = d.bcdDevice,
        .uaa_device = dev,
        .uaa_class = d.bDeviceClass,
        .uaa_subclass = d.bDeviceSubClass,
        .uaa_proto = d.bDeviceProtocol,
        .uaa_usegeneric = generic,
    };
}

// The numbers come from the device descriptor. A string that the device did not supply is null,
// and its key is then left out of the dictionary.
static void usbd_properties(device *driver, const usbd_device *dev)
{
    const usb_device_descriptor &d = dev->ud_ddesc;
    prop_dictionary *dict = device_properties(driver);
    prop_dictionary_set_uint8(dict, "class", d.bDeviceClass);
    prop_dictionary_set_uint8(dict, "subclass", d.bDeviceSubClass);
    prop_dictionary_set_uint8(dict, "proto", d.bDeviceProtocol);
    prop_dictionary_set_uint16(dict, "release", d.bcdDevice);
    prop_dictionary_set_uint16(dict, "vendor-id", d.idVendor);
    prop_dictionary_set_uint16(dict, "product-id", d.idProduct);
    if (dev->ud_vendor)
        prop_dictionary_set_string(dict, "vendor-string", dev->ud_vendor);
    if (dev->ud_product)
        prop_dictionary_set_string(dict, "product-string", dev->ud_product);
    if (dev->ud_serial)
        prop_dictionary_set_string(dict, "serialnumber", dev->ud_serial);
}

// There is one slot per interface, or a single one when a driver takes the whole device. The count
// is kept because the array must be freed with the same size.
static void create_slots(usbd_device *dev, unsigned count)
{
    dev->ud_subdevs = kmem_zalloc_array<device *>(count);
    dev->ud_subdevlen = count;
    dev->ud_nifaces_claimed = 0;
}

static void free_slots(usbd_device *dev)
{
    kmem_free_array(dev->ud_subdevs, dev->ud_subdevlen);
    dev->ud_subdevs = nullptr;
    dev->ud_subdevlen = 0;
}

// One driver may fill several slots, so the whole list is searched and the claim count falls once
// for each. When it reaches 0 the list goes too, and the null ud_subdevs makes
// usbd_reattach_device probe the device from the start.
void usbd_forget_driver(usbd_device *dev, device *driver)
{
    if (!dev->ud_subdevs)
        return;
    for (unsigned i = 0; i < dev->ud_subdevlen; i++)
        if (dev->ud_subdevs[i] == driver) {
            dev->ud_subdevs[i] = nullptr;
            dev->ud_nifaces_claimed--;
        }
    if (dev->ud_nifaces_claimed == 0)
        free_slots(dev);
}

static void attach_whole_device(device *parent, usbd_device *dev, int port, bool generic)
{
    KASSERT(usb_in_event_thread(parent));
    usb_devattach_args uaa = describe_for_drivers(dev, port, generic);
    // Configuration and interface are -1 because the offer is for the device as a whole, not for
    // one interface in one configuration.
    const int locators[] = {port, -1, -1, uaa.uaa_vendor, uaa.uaa_product, uaa.uaa_release};
    const cfargs args = {.submatch = config_stdsubmatch, .iattr = "usbdevif", .locators = locators};

    config_pending_incr(parent);
    // Slots are made only once a driver has been found: usbd_probe_and_attach tells by a null
    // ud_subdevs that it has to go on looking.
    if (device *driver = config_found(parent, &uaa, usbd_print, &args)) {
        create_slots(dev, 1);
        dev->ud_subdevs[0] = driver;
        dev->ud_nifaces_claimed = 1;
        usbd_properties(driver, dev);
    }
    config_pending_decr(parent);
}

/* Whether it is one of those that somebody means. */
static bool is_meant(const int *locators, const usb_ifattach_args &uiaa)
{
    if (!locators)
        return true;
    // With configuration -1 and interface 2, for example, interface number 2 is meant in whatever
    // configuration is set.
    const int configuration = locators[USBDEVIFCF_CONFIGURATION];
    const int interface = locators[USBDEVIFCF_INTERFACE];
    return (configuration == -1 || configuration == uiaa.uiaa_configno) &&
           (interface == -1 || interface == uiaa.uiaa_ifaceno);
}

static void attach_interfaces(device *parent, usbd_device *dev, int port, const int *wanted)
{
    KASSERT(usb_in_event_thread(parent));
    const int count = dev->ud_cdesc->bNumInterface;
    usbd_interface **ifaces = kmem_zalloc_array<usbd_interface *>(count);
    // An interface that already has a driver goes in as null, so it is not offered a second time
    // when the device is reattached.
    for (int i = 0; i < count; i++)
        ifaces[i] = dev->ud_subdevs[i] ? nullptr : &dev->ud_ifaces[i];

    const usb_device_descriptor &d = dev->ud_ddesc;
    for (int i = 0; i < count; i++) {
        if (!ifaces[i])
            continue;
        const usb_interface_descriptor &idesc = *ifaces[i]->ui_idesc;
        usb_ifattach_args uiaa = {
            .uiaa_port = port,
            .uiaa_configno = dev->ud_cdesc->bConfigurationValue,
            .uiaa_ifaceno = idesc.bInterfaceNumber,
            .uiaa_vendor = d.idVendor,
            .uiaa_product = d.idProduct,
            .uiaa_release = d.bcdDevice,
            .uiaa_device = dev,
            .uiaa_iface = ifaces[i],
            .uiaa_class = idesc.bInterfaceClass,
            .uiaa_subclass = idesc.bInterfaceSubClass,
            .uiaa_proto = idesc.bInterfaceProtocol,
            .uiaa_ifaces = ifaces,
            .uiaa_nifaces = count,
        };
        if (!is_meant(wanted, uiaa))
            continue;
        const int locators[] = {port,
                                uiaa.uiaa_configno,
                                uiaa.uiaa_ifaceno,
                                uiaa.uiaa_vendor,
                                uiaa.uiaa_product,
                                uiaa.uiaa_release};
        const cfargs args = {
            .submatch = config_stdsubmatch, .iattr = "usbifif", .locators = locators};
        device *driver = config_found(parent, &uiaa, usbd_ifprint, &args);
        if (!driver)
            continue;
        usbd_properties(driver, dev);
        ifaces[i] = nullptr;
        // The driver was given the array and may have set further entries to null to take those
        // interfaces as well. An entry that is null but has no slot yet is therefore its own. If
        // the driver for interface 0 of three also takes 1, slots 0 and 1 both name it, the claim
        // count rises by 2, and only interface 2 is still offered.
        for (int j = 0; j < count; j++)
            if (!ifaces[j] && !dev->ud_subdevs[j]) {
                dev->ud_subdevs[j] = driver;
                dev->ud_nifaces_claimed++;
            }
    }
    // The array lives only as long as this call, so a driver must not keep the uiaa_ifaces pointer
    // after it has attached.
    kmem_free_array(ifaces, count);
}

// Goes from the most specific offer to the least: the whole device first, then the interfaces of
// one configuration after another, and last the whole device again with the generic flag set. That
// nobody wants the device is not an error; only a configuration that cannot be set is.
usbd_status usbd_probe_and_attach(device *parent, usbd_device *dev, int port, int address)
{
    attach_whole_device(parent, dev, port, false);
    if (dev->ud_subdevs)
        return USBD_NORMAL_COMPLETION;

    const int configurations = dev->ud_ddesc.bNumConfigurations;
    for (int index = 0; index < configurations; index++) {
        if (usbd_status err = usbd_set_config_index(dev, index, true)) {
            printf("%s: port %d, set config at addr %d failed\n", device_xname(parent), port,
                   address);
            return err;
        }
        create_slots(dev, dev->ud_cdesc->bNumInterface);
        attach_interfaces(parent, dev, port, nullptr);
        if (dev->ud_nifaces_claimed > 0)
            return USBD_NORMAL_COMPLETION;
        // The next configuration may have another number of interfaces, so its slots are allocated
        // afresh. The null pointer left here also lets the generic attempt start without slots.
        free_slots(dev);
    }

    // The loop has left the last configuration set. With two of them, index 1 is current here and
    // index 0 is set again before the generic offer; with one, index 0 still is.
    if (configurations > 1)
        usbd_set_config_index(dev, 0, false);
    attach_whole_device(parent, dev, port, true);
    return USBD_NORMAL_COMPLETION;
}

// The root hub is offered under an attribute of its own, without locators and without a print
// function. Finding no driver still counts as success.
usbd_status usbd_attach_roothub(device *parent, usbd_device *dev)
{
    usb_devattach_args uaa = describe_for_drivers(dev, 0, false);
    const cfargs args = {.iattr = "usbroothubif"};
    if (device *driver = config_found(parent, &uaa, nullptr, &args)) {
        create_slots(dev, 1);
        dev->ud_subdevs[0] = driver;
    }
    return USBD_NORMAL_COMPLETION;
}

usbd_status usbd_reattach_device(device *parent, usbd_device *dev, int port, const int *locators)
{
    KASSERT(usb_in_event_thread(parent));
    if (locators) {
        const usb_device_descriptor &d = dev->ud_ddesc;
        const struct {
            int locator, value;
        } conditions[] = {{USBDEVIFCF_PORT, port},
                          {USBDEVIFCF_VENDOR, d.idVendor},
                          {USBDEVIFCF_PRODUCT, d.idProduct},
                          {USBDEVIFCF_RELEASE, d.bcdDevice}};
        // A device that the locators do not mean is passed over, which is success and not an
        // error. Configuration and interface are left to is_meant, as they differ from one
        // interface to the next.
        for (const auto &c : conditions)
            if (locators[c.locator] != -1 && locators[c.locator] != c.value)
                return USBD_NORMAL_COMPLETION;
    }
    if (!dev->ud_subdevs)
        return usbd_probe_and_attach(parent, dev, port, dev->ud_addr);
    // Only a device that is shared out by interface and has some left goes on. With three
    // interfaces and one claimed, the other two are offered. A single driver for the whole device
    // ends here: its one slot either differs from the number of interfaces or is fully claimed.
    if (!dev->ud_cdesc || dev->ud_subdevlen != dev->ud_cdesc->bNumInterface ||
        dev->ud_nifaces_claimed == int(dev->ud_subdevlen))
        return USBD_NORMAL_COMPLETION;
    attach_interfaces(parent, dev, port, locators);
    return USBD_NORMAL_COMPLETION;
}
