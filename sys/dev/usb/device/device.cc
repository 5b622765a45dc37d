/*
 * Answers questions about a device's interfaces and endpoints from descriptors and arrays already
 * in memory, so nothing here sends a request to the device or takes a lock.
 */
#include "dev/usb/device/device.h"

usb_endpoint_descriptor *usbd_interface2endpoint_descriptor(usbd_interface *iface, unsigned index)
{
    return index < iface->ui_idesc->bNumEndpoints ? iface->ui_endpoints[index].ue_edesc : nullptr;
}

// The search covers the interface's current setting only, so an address that exists just in
// another setting yields null.
usb_endpoint_descriptor *usbd_get_endpoint_descriptor(usbd_interface *iface, std::uint8_t address)
{
    for (unsigned i = 0; i < iface->ui_idesc->bNumEndpoints; i++)
        if (iface->ui_endpoints[i].ue_edesc->bEndpointAddress == address)
            return iface->ui_endpoints[i].ue_edesc;
    return nullptr;
}

usbd_status usbd_endpoint_count(usbd_interface *iface, std::uint8_t *count)
{
    *count = iface->ui_idesc->bNumEndpoints;
    return USBD_NORMAL_COMPLETION;
}

usbd_status usbd_interface_count(usbd_device *dev, std::uint8_t *count)
{
    if (!dev->ud_cdesc)
        return USBD_NOT_CONFIGURED;
    *count = dev->ud_cdesc->bNumInterface;
    return USBD_NORMAL_COMPLETION;
}

usbd_status usbd_device2interface_handle(usbd_device *dev, unsigned index, usbd_interface **iface)
{
    // Without a configuration there is no interface array to point into. On either error *iface is
    // left unwritten.
    if (!dev->ud_cdesc)
        return USBD_NOT_CONFIGURED;
    if (index >= dev->ud_cdesc->bNumInterface)
        return USBD_INVAL;
    *iface = &dev->ud_ifaces[index];
    return USBD_NORMAL_COMPLETION;
}
