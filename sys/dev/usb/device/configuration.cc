/*
 * Selects a configuration on a device and builds the interface and endpoint records that go with
 * it. A configuration value is first turned into an index; then the old records are dropped, the
 * descriptors read whole, the power budget checked, the device told, and each interface filled at
 * alternate setting 0. The records point into the configuration descriptor instead of copying it,
 * so it must outlive them and is freed last. An interface's data may be filled or freed only while
 * that interface is locked.
 */
#include "dev/usb/device/configuration.h"
#include "dev/tree/device.h"
#include "dev/usb/device/descriptor.h"
#include "dev/usb/device/device.h"
#include "dev/usb/device/request.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"

static constexpr int ATTEMPTS = 3; /* to read a long descriptor */
static constexpr unsigned ATTEMPT_DELAY = 200;

void usbd_free_iface_data(usbd_device *dev, int index)
{
    usbd_interface *iface = &dev->ud_ifaces[index];
    KASSERT(iface->ui_idesc != NULL);
    KASSERT(usbd_iface_locked(iface));
    // The size of the array comes from ui_idesc, so the array goes before that pointer is cleared.
    // An interface without endpoints has a null array.
    if (iface->ui_endpoints)
        kmem_free_array(iface->ui_endpoints, iface->ui_idesc->bNumEndpoints);
    iface->ui_idesc = nullptr;
    iface->ui_index = 0;
    iface->ui_altindex = 0;
    iface->ui_endpoints = nullptr;
}

void usbd_iface_fini(usbd_device *dev, int index)
{
    // The attribute is needed because KASSERT may compile to nothing, which leaves the variable
    // without a use. The checks demand that usbd_free_iface_data ran first and that nobody still
    // uses the interface.
    [[maybe_unused]] const usbd_interface *iface = &dev->ud_ifaces[index];
    KASSERT(!iface->ui_idesc && !iface->ui_endpoints);
    KASSERT(iface->ui_index == 0 && iface->ui_altindex == 0);
    KASSERT(iface->ui_busy == 0);
}

/* The next endpoint of an interface, from `at` on, which moves behind it. Null: malformed. */
static usb_endpoint_descriptor *next_endpoint(std::uint8_t *&at, const std::uint8_t *end)
{
    static constexpr char caller[] = "usbd_fill_iface_data";
    for (;;) {
        // Length and type are the first two bytes, so both must be there before either is read.
        if (end - at < 2) {
            printf("%s: no desc found\n", caller);
            return nullptr;
        }
        auto *desc = reinterpret_cast<usb_endpoint_descriptor *>(at);
        // A length of zero would leave `at` in place and the loop would never end.
        if (desc->bLength < 2) {
            printf("%s: bad descriptor: too short\n", caller);
            return nullptr;
        }
        if (desc->bLength > end - at) {
            printf("%s: bad descriptor: too long\n", caller);
            return nullptr;
        }
        // The next interface or setting begins here, so this one has fewer endpoints than
        // bNumEndpoints promised.
        if (desc->bDescriptorType == UDESC_INTERFACE) {
            printf("%s: bad descriptor: iface desc\n", caller);
            return nullptr;
        }
        // Moving on before the type is tested skips what may lie between, such as a HID descriptor
        // ahead of the endpoint.
        at += desc->bLength;
        if (desc->bDescriptorType == UDESC_ENDPOINT && desc->bLength >= sizeof(*desc))
            return desc;
    }
}

/* At low, full and high speed, by an endpoint's type. */
static constexpr std::uint16_t largest_packets[][4] = {
    {8, 8, 8, 8}, {64, 1023, 64, 64}, {64, 1024, 512, 1024}};

/* Controllers rely on it. High speed leaves control and bulk endpoints no choice. */
static void correct_packet_size(usb_speed speed, usb_endpoint_descriptor *edesc)
{
    const unsigned type = edesc->bmAttributes & UE_XFERTYPE, said = edesc->wMaxPacketSize;
    // The table has rows for low, full and high speed only, so the caller must leave out super
    // speed devices.
    const std::uint16_t most = largest_packets[speed - USB_SPEED_LOW][type];
    const bool no_choice = speed == USB_SPEED_HIGH && (type == UE_CONTROL || type == UE_BULK);

    if (no_choice ? said == most : UE_GET_SIZE(said) <= most && UE_GET_TRANS(said) <= 3)
        return;
    // Changed in the descriptor itself, so later readers see the corrected size. A full speed bulk
    // endpoint that claims 512 gets 64, and a high speed one that claims 64 gets 512.
    edesc->wMaxPacketSize = most;
    printf("usbd_fill_iface_data: bad max packet size\n");
}

// The new endpoint array is completed before the interface is touched, so a missing setting or a
// malformed descriptor leaves the current setting as it was.
usbd_status usbd_fill_iface_data(usbd_device *dev, int index, int altindex)
{
    usbd_interface *iface = &dev->ud_ifaces[index];
    KASSERT(iface->ui_dev == dev);
    KASSERT(usbd_iface_locked(iface));

    usb_interface_descriptor *idesc = usbd_find_idesc(dev->ud_cdesc, index, altindex);
    if (!idesc)
        return USBD_INVAL;

    const unsigned count = idesc->bNumEndpoints;
    usbd_endpoint *endpoints = count ? kmem_zalloc_array<usbd_endpoint>(count) : nullptr;
    auto *at = reinterpret_cast<std::uint8_t *>(idesc) + idesc->bLength;
    const auto *end =
        reinterpret_cast<const std::uint8_t *>(dev->ud_cdesc) + dev->ud_cdesc->wTotalLength;
    for (unsigned i = 0; i < count; i++) {
        endpoints[i].ue_edesc = next_endpoint(at, end);
        if (!endpoints[i].ue_edesc) {
            kmem_free_array(endpoints, count);
            return USBD_INVAL;
        }
        if (!is_super_speed(dev->ud_speed))
            correct_packet_size(dev->ud_speed, endpoints[i].ue_edesc);
    }

    // The old array's size is in the old descriptor, so this must come before ui_idesc is
    // replaced.
    if (iface->ui_endpoints)
        kmem_free_array(iface->ui_endpoints, iface->ui_idesc->bNumEndpoints);
    iface->ui_idesc = idesc;
    iface->ui_index = index;
    iface->ui_altindex = altindex;
    iface->ui_endpoints = endpoints;
    return USBD_NORMAL_COMPLETION;
}

static void free_interfaces(usbd_device *dev, int filled)
{
    // Only the first `filled` interfaces have data to free, but the array was allocated for all
    // bNumInterface of them and is freed at that size.
    while (filled-- > 0) {
        usbd_interface *iface = &dev->ud_ifaces[filled];
        usbd_iface_exlock(iface);
        usbd_free_iface_data(dev, filled);
        usbd_iface_unlock(iface);
        usbd_iface_fini(dev, filled);
    }
    kmem_free_array(dev->ud_ifaces, dev->ud_cdesc->bNumInterface);
    dev->ud_ifaces = nullptr;
}

static void free_descriptors(usbd_device *dev)
{
    // The size to free is read from the descriptor itself; this works because read_whole accepts
    // only a descriptor whose wTotalLength equals the size it allocated.
    if (dev->ud_cdesc)
        kmem_free(dev->ud_cdesc, dev->ud_cdesc->wTotalLength);
    if (dev->ud_bdesc)
        kmem_free(dev->ud_bdesc, dev->ud_bdesc->wTotalLength);
    dev->ud_cdesc = nullptr;
    dev->ud_bdesc = nullptr;
}

void usbd_free_config(usbd_device *dev)
{
    // Interfaces go first, since their count and their endpoint counts are read from the
    // descriptor.
    if (dev->ud_ifaces)
        free_interfaces(dev, dev->ud_cdesc->bNumInterface);
    free_descriptors(dev);
    dev->ud_config = 0;
}

/* A descriptor of which the length is known from its beginning. Null: `*err` says why. */
template <class Descriptor>
static Descriptor *read_whole(usbd_device *dev, int index, const Descriptor &head,
                              usbd_status (*get)(usbd_device *, int, void *, int), usbd_status *err)
{
    const std::size_t size = head.wTotalLength;
    auto *desc = static_cast<Descriptor *>(kmem_alloc(size, KM_SLEEP));
    // The pause comes only between attempts, so three failures cost two pauses, 400 ms in all.
    for (int attempt = 0; attempt < ATTEMPTS; attempt++) {
        if (attempt > 0)
            usbd_delay_ms(dev, ATTEMPT_DELAY);
        *err = get(dev, index, desc, int(size));
        if (!*err)
            break;
    }
    /* The device may tell another story this time. */
    if (!*err && (desc->bDescriptorType != head.bDescriptorType || desc->wTotalLength != size))
        *err = USBD_INVAL;
    if (!*err)
        return desc;
    kmem_free(desc, size);
    return nullptr;
}

/* Only fast devices have one, and they work without it. */
static usbd_status read_bos(usbd_device *dev, int index)
{
    usb_bos_descriptor head;
    if (!is_super_speed(dev->ud_speed) || usbd_get_bos_desc(dev, index, &head))
        return USBD_NORMAL_COMPLETION;
    if (head.wTotalLength < sizeof(head))
        return USBD_INVAL;
    // A failed full read leaves ud_bdesc null and does not stop the configuration.
    usbd_status ignored;
    dev->ud_bdesc = read_whole(dev, index, head, usbd_get_bos_desc_full, &ignored);
    return USBD_NORMAL_COMPLETION;
}

static usbd_status check_power(usbd_device *dev, bool messages)
{
    const usb_config_descriptor *cdesc = dev->ud_cdesc;
    const int power = cdesc->bMaxPower * 2;
    // A need equal to the budget passes: a bMaxPower of 50 gives 100 mA, which a supply of 100 mA
    // covers. The device's power fields are set only on success.
    if (power > dev->ud_powersrc->up_power) {
        if (messages)
            printf("%s: device addr %d (config %d) exceeds power budget, %d mA > %d mA\n",
                   device_xname(dev->ud_bus->ub_usbctl), dev->ud_addr, cdesc->bConfigurationValue,
                   power, dev->ud_powersrc->up_power);
        return USBD_NO_POWER;
    }
    dev->ud_power = std::uint16_t(power);
    dev->ud_selfpowered = cdesc->bmAttributes & UC_SELF_POWERED;
    return USBD_NORMAL_COMPLETION;
}

static usbd_status create_interfaces(usbd_device *dev)
{
    const int count = dev->ud_cdesc->bNumInterface;
    if (count == 0)
        return USBD_INVAL;
    dev->ud_ifaces = kmem_zalloc_array<usbd_interface>(count);
    for (int i = 0; i < count; i++) {
        usbd_interface *iface = &dev->ud_ifaces[i];
        iface->ui_dev = dev;
        usbd_iface_exlock(iface);
        const usbd_status err = usbd_fill_iface_data(dev, i, 0);
        usbd_iface_unlock(iface);
        if (err) {
            // Interface i got no data, so only those before it are undone. The array is freed too
            // and ud_ifaces becomes null, which leaves just the descriptors to the caller.
            free_interfaces(dev, i);
            return err;
        }
    }
    return USBD_NORMAL_COMPLETION;
}

usbd_status usbd_set_config_index(usbd_device *dev, int index, bool messages)
{
    // USB_UNCONFIG_INDEX is -1 and is let through; it asks for no configuration at all.
    if (index != USB_UNCONFIG_INDEX && index >= dev->ud_ddesc.bNumConfigurations) {
        printf("usbd_set_config_index: illegal index\n");
        return USBD_INVAL;
    }
    // From here on the old records are gone, so a later failure leaves the device with ud_config 0
    // and no interfaces.
    usbd_free_config(dev);
    if (index == USB_UNCONFIG_INDEX)
        return usbd_set_config(dev, 0);

    usb_config_descriptor head;
    if (usbd_status err = usbd_get_config_desc(dev, index, &head))
        return err;
    // A smaller total would make read_whole allocate less than the header it then examines.
    if (head.wTotalLength < sizeof(head))
        return USBD_INVAL;
    usbd_status err;
    dev->ud_cdesc = read_whole(dev, index, head, usbd_get_config_desc_full, &err);
    if (err)
        return err;

    err = read_bos(dev, index);
    // Power is checked before the device is told to switch, so a configuration over budget is
    // never selected.
    if (!err)
        err = check_power(dev, messages);
    if (!err)
        err = usbd_set_config(dev, dev->ud_cdesc->bConfigurationValue);
    if (!err)
        err = create_interfaces(dev);
    if (err) {
        // If create_interfaces failed, it has already freed its own records.
        free_descriptors(dev);
        return err;
    }
    dev->ud_config = dev->ud_cdesc->bConfigurationValue;
    return USBD_NORMAL_COMPLETION;
}

usbd_status usbd_set_config_no(usbd_device *dev, int value, bool messages)
{
    if (value == 0)
        return usbd_set_config_index(dev, USB_UNCONFIG_INDEX, messages);
    // Values are the device's choice and need not follow the index: if the descriptor at index 0
    // has value 1, asking for 1 selects index 0.
    for (int index = 0; index < dev->ud_ddesc.bNumConfigurations; index++) {
        usb_config_descriptor desc;
        if (usbd_status err = usbd_get_config_desc(dev, index, &desc))
            return err;
        if (desc.bConfigurationValue == value)
            return usbd_set_config_index(dev, index, messages);
    }
    return USBD_INVAL;
}
