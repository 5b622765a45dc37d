/*
 * Walks the chain of variable-length descriptors that makes up a configuration, to find
 * interfaces, endpoints and other descriptors in it. Each step checks that two bytes are left,
 * that the length is at least two and that it stays within wTotalLength, so a malformed length
 * ends the walk. The iterator functions start from a device and print what is wrong; quiet_walk
 * starts from a configuration descriptor and is silent. The descriptors found are pointers into
 * the configuration's buffer and last only as long as it does.
 */
#include "dev/usb/device/descriptor.h"
#include "dev/usb/device/device.h"
#include "kern/base/printf.h"

void usb_desc_iter_init(usbd_device *dev, usbd_desc_iter *iter)
{
    const usb_config_descriptor *cdesc = dev->ud_cdesc;
    iter->cur = reinterpret_cast<const std::uint8_t *>(cdesc);
    iter->end = iter->cur + cdesc->wTotalLength;
}

const usb_descriptor *usb_desc_iter_peek(usbd_desc_iter *iter)
{
    const std::ptrdiff_t left = iter->end - iter->cur;
    if (left < 2) {
        // Nothing left is the normal end and stays silent; a single stray byte is reported.
        if (left != 0)
            printf("%s: bad descriptor\n", __func__);
        return nullptr;
    }
    const int length = iter->cur[0];
    if (length < 2) {
        printf("%s: descriptor length too small\n", __func__);
        return nullptr;
    }
    if (length > left) {
        printf("%s: descriptor length too large\n", __func__);
        return nullptr;
    }
    return reinterpret_cast<const usb_descriptor *>(iter->cur);
}

const usb_descriptor *usb_desc_iter_next(usbd_desc_iter *iter)
{
    const usb_descriptor *desc = usb_desc_iter_peek(iter);
    // On a malformed descriptor the position stays, so calling again gives null again.
    if (desc)
        iter->cur += desc->bLength;
    return desc;
}

// Null means the end, a malformed chain, or an interface descriptor that is too short; callers
// cannot tell which.
const usb_interface_descriptor *usb_desc_iter_next_interface(usbd_desc_iter *iter)
{
    while (const usb_descriptor *desc = usb_desc_iter_next(iter))
        if (desc->bDescriptorType == UDESC_INTERFACE)
            return desc->bLength < sizeof(usb_interface_descriptor)
                       ? nullptr
                       : reinterpret_cast<const usb_interface_descriptor *>(desc);
    return nullptr;
}

const usb_descriptor *usb_desc_iter_next_non_interface(usbd_desc_iter *iter)
{
    // Peeking leaves an interface descriptor unread, so a following call of
    // usb_desc_iter_next_interface still finds it.
    const usb_descriptor *desc = usb_desc_iter_peek(iter);
    if (!desc || desc->bDescriptorType == UDESC_INTERFACE)
        return nullptr;
    return usb_desc_iter_next(iter);
}

static bool is_wanted(const usb_descriptor *desc, int type, int subtype)
{
    // The subtype is the third byte, so a descriptor of only two bytes must not be asked for it.
    return desc->bDescriptorType == type &&
           (subtype == USBDESC_ANY || (desc->bLength > 2 && desc->bDescriptorSubtype == subtype));
}

const usb_descriptor *usb_find_desc(usbd_device *dev, int type, int subtype)
{
    usbd_desc_iter iter;
    usb_desc_iter_init(dev, &iter);
    while (const usb_descriptor *desc = usb_desc_iter_next(&iter))
        if (is_wanted(desc, type, subtype))
            return desc;
    return nullptr;
}

const usb_descriptor *usb_find_desc_if(usbd_device *dev, int type, int subtype,
                                       const usb_interface_descriptor *idesc)
{
    if (!idesc)
        return usb_find_desc(dev, type, subtype);

    usbd_desc_iter iter;
    usb_desc_iter_init(dev, &iter);
    // The end still comes from the device's configuration, so `idesc` must point into that same
    // buffer. The search stops at the next interface descriptor and so stays within one setting.
    iter.cur = reinterpret_cast<const std::uint8_t *>(idesc) + idesc->bLength;
    while (const usb_descriptor *desc = usb_desc_iter_next_non_interface(&iter))
        if (is_wanted(desc, type, subtype))
            return desc;
    return nullptr;
}

namespace
{

/* The same walk without messages, for descriptors that have been looked at before. */
struct quiet_walk {
    // Must be declared before `end`, because members are initialized in order of declaration and
    // `end` is computed from it.
    std::uint8_t *at;
    std::uint8_t *end;

    explicit quiet_walk(usb_config_descriptor *cdesc)
        : at(reinterpret_cast<std::uint8_t *>(cdesc)), end(at + cdesc->wTotalLength)
    {
    }

    /* The descriptor here, which leads on to the next; null at the end, or if it is malformed. */
    usb_descriptor *next()
    {
        if (end - at < 2 || at[0] < 2 || at[0] > end - at)
            return nullptr;
        auto *desc = reinterpret_cast<usb_descriptor *>(at);
        at += desc->bLength;
        return desc;
    }

    usb_interface_descriptor *next_interface()
    {
        while (usb_descriptor *desc = next())
            if (desc->bDescriptorType == UDESC_INTERFACE)
                return desc->bLength < sizeof(usb_interface_descriptor)
                           ? nullptr
                           : reinterpret_cast<usb_interface_descriptor *>(desc);
        return nullptr;
    }
};

} // namespace

usb_interface_descriptor *usbd_find_idesc(usb_config_descriptor *cdesc, int interface, int altindex)
{
    quiet_walk walk(cdesc);
    // Both arguments are positions, not the numbers in the descriptors. With interface numbers 0,
    // 0, 2 in a row, the second is interface 0 with setting 1, and the third is interface 1 with
    // setting 0. No byte equals -1, so the first descriptor always starts interface 0.
    int index = -1, alt = 0, last_number = -1;
    while (usb_interface_descriptor *idesc = walk.next_interface()) {
        if (idesc->bInterfaceNumber != last_number) {
            last_number = idesc->bInterfaceNumber;
            index++;
            alt = 0;
        } else {
            alt++;
        }
        if (index == interface && alt == altindex)
            return idesc;
    }
    return nullptr;
}

usb_endpoint_descriptor *usbd_find_edesc(usb_config_descriptor *cdesc, int interface, int altindex,
                                         int endpoint)
{
    usb_interface_descriptor *idesc = usbd_find_idesc(cdesc, interface, altindex);
    if (!idesc || endpoint >= idesc->bNumEndpoints)
        return nullptr;

    quiet_walk walk(cdesc);
    walk.at = reinterpret_cast<std::uint8_t *>(idesc) + idesc->bLength;
    while (usb_descriptor *desc = walk.next()) {
        if (desc->bDescriptorType == UDESC_INTERFACE)
            return nullptr;
        if (desc->bDescriptorType != UDESC_ENDPOINT)
            continue;
        if (desc->bLength < sizeof(usb_endpoint_descriptor))
            return nullptr;
        // Counts down: for endpoint 1, the first endpoint descriptor brings it to 0 and the second
        // is returned.
        if (endpoint-- == 0)
            return reinterpret_cast<usb_endpoint_descriptor *>(desc);
    }
    return nullptr;
}

// Unlike usbd_find_idesc, this compares bInterfaceNumber itself. The default setting counts too,
// so an interface with one alternative gives 2, and an unknown number gives 0.
int usbd_get_no_alts(usb_config_descriptor *cdesc, int interface_number)
{
    quiet_walk walk(cdesc);
    int count = 0;
    while (const usb_interface_descriptor *idesc = walk.next_interface())
        count += idesc->bInterfaceNumber == interface_number;
    return count;
}
