/*
 * Reads a device's vendor, product and serial strings and turns its identity into text and records
 * for messages and user programs. usbd_get_device_strings fetches the strings once and keeps them
 * in the device; later callers choose between these copies and a fresh request. usbd_devinfo_vp
 * supplies the names for both the one-line description and the info record, and puts numbers where
 * a name is missing. The print functions at the end are those that driver.cc hands to
 * config_found.
 */
#include "dev/usb/device/identity.h"
#include "dev/tree/autoconf.h"
#include "dev/usb/device/attach_args.h"
#include "dev/usb/device/device.h"
#include "dev/usb/device/request.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "kern/hook/module.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include <initializer_list>

// Buffers are allocated by one constant while usbd_get_string0 is told no size, so the two limits
// have to agree.
static_assert(USB_MAX_STRING == USB_MAX_ENCODED_STRING_LEN);
static constexpr std::size_t DEVINFOSIZE = 1024;

// Works in place, hence memmove for the overlap. "  ab " becomes "ab": start moves on by 2, length
// falls from 3 to 2. A text of nothing but spaces becomes empty.
static void trim_spaces(char *text)
{
    char *start = text;
    while (*start == ' ')
        start++;
    std::size_t length = strlen(start);
    while (length > 0 && start[length - 1] == ' ')
        length--;
    memmove(text, start, length);
    text[length] = '\0';
}

// Null when the string cannot be read. The buffer keeps its full size however short the text is,
// because usbd_free_device_strings frees it with that same constant.
static char *read_string(usbd_device *dev, int index)
{
    char *text = kmem_alloc_array<char>(USB_MAX_ENCODED_STRING_LEN);
    if (usbd_get_string0(dev, index, text, true)) {
        kmem_free_array(text, USB_MAX_ENCODED_STRING_LEN);
        return nullptr;
    }
    trim_spaces(text);
    return text;
}

void usbd_get_device_strings(usbd_device *dev)
{
    dev->ud_vendor = read_string(dev, dev->ud_ddesc.iManufacturer);
    dev->ud_product = read_string(dev, dev->ud_ddesc.iProduct);
    dev->ud_serial = read_string(dev, dev->ud_ddesc.iSerialNumber);
}

void usbd_free_device_strings(usbd_device *dev)
{
    // Each pointer is set to null after it is freed, so calling this a second time does nothing.
    for (char **text : {&dev->ud_vendor, &dev->ud_product, &dev->ud_serial}) {
        if (*text)
            kmem_free_array(*text, USB_MAX_ENCODED_STRING_LEN);
        *text = nullptr;
    }
}

/* A module may know the names of vendors and products; there is none in this system. */
void usb_findvendor(char *text, std::size_t size, unsigned vendor)
{
    module_autoload("usbverbose", MODULE_CLASS_MISC);
    // The number is padded to four hexadecimal digits: 0x5ac gives "vendor 05ac".
    snprintf(text, size, "vendor %4.4x", vendor);
}

void usb_findproduct(char *text, std::size_t size, unsigned, unsigned product)
{
    module_autoload("usbverbose", MODULE_CLASS_MISC);
    snprintf(text, size, "product %4.4x", product);
}

/* The device's own name for something, read now or at its enumeration; else an empty text. */
static void get_name(usbd_device *dev, int index, const char *known, bool ask, bool unicode,
                     char *text, std::size_t size)
{
    // The text is emptied first, so a failed request or an unknown name leaves a valid empty
    // string. The buffer needs room for at least one character.
    text[0] = '\0';
    if (!ask) {
        if (known)
            strlcpy(text, known, size);
        return;
    }
    char *fresh = kmem_alloc_array<char>(USB_MAX_ENCODED_STRING_LEN);
    if (!usbd_get_string0(dev, index, fresh, unicode)) {
        trim_spaces(fresh);
        strlcpy(text, fresh, size);
    }
    kmem_free_array(fresh, USB_MAX_ENCODED_STRING_LEN);
}

void usbd_devinfo_vp(usbd_device *dev, char *vendor, std::size_t vendor_size, char *product,
                     std::size_t product_size, bool ask, bool unicode)
{
    // Without a device the two buffers stay as they were, not even emptied.
    if (!dev)
        return;
    const usb_device_descriptor &d = dev->ud_ddesc;
    get_name(dev, d.iManufacturer, dev->ud_vendor, ask, unicode, vendor, vendor_size);
    get_name(dev, d.iProduct, dev->ud_product, ask, unicode, product, product_size);
    // A name that consisted only of spaces has been trimmed to nothing and is replaced by the
    // number too.
    if (vendor[0] == '\0')
        usb_findvendor(vendor, vendor_size, d.idVendor);
    if (product[0] == '\0')
        usb_findproduct(product, product_size, d.idVendor, d.idProduct);
}

int usbd_printBCD(char *text, std::size_t size, unsigned bcd)
{
    // The digits are already decimal in hexadecimal form: 0x0210 gives 2 and 10, printed as
    // "2.10". The second part keeps its leading zero, so 0x0201 is "2.01".
    return snprintf(text, size, "%x.%02x", bcd >> 8, bcd & 0xff);
}

// Uses the strings kept since enumeration and sends nothing to the device. The caller owns the
// text and must return it through usbd_devinfo_free, which knows its size.
char *usbd_devinfo_alloc(usbd_device *dev, bool show_class)
{
    const usb_device_descriptor &d = dev->ud_ddesc;
    char *text = kmem_alloc_array<char>(DEVINFOSIZE);
    // One allocation serves both names, the product in its second half; it is therefore freed
    // once, through vendor.
    char *vendor = kmem_alloc_array<char>(2 * USB_MAX_ENCODED_STRING_LEN);
    char *product = vendor + USB_MAX_ENCODED_STRING_LEN;
    usbd_devinfo_vp(dev, vendor, USB_MAX_ENCODED_STRING_LEN, product, USB_MAX_ENCODED_STRING_LEN,
                    false, true);

    // The longest values fit: ", class 255/255" takes 16 bytes with its end, and "ff.ff" takes 6.
    char kind[24] = "", usb[8], release[8];
    if (show_class)
        snprintf(kind, sizeof(kind), ", class %d/%d", d.bDeviceClass, d.bDeviceSubClass);
    usbd_printBCD(usb, sizeof(usb), d.bcdUSB);
    usbd_printBCD(release, sizeof(release), d.bcdDevice);
    snprintf(text, DEVINFOSIZE, "%s (0x%04x) %s (0x%04x)%s, rev %s/%s, addr %d", vendor,
             unsigned{d.idVendor}, product, unsigned{d.idProduct}, kind, usb, release,
             dev->ud_addr);
    kmem_free_array(vendor, 2 * USB_MAX_ENCODED_STRING_LEN);
    return text;
}

void usbd_devinfo_free(char *text)
{
    kmem_free_array(text, DEVINFOSIZE);
}

// One byte holds either the address of the device on the port or a code for the state of an empty
// port. The first match wins, so an enabled port is not reported as merely powered.
static std::uint8_t describe_port(const usbd_device *hub, const usbd_port &port)
{
    if (port.up_dev)
        return port.up_dev->ud_addr;
    const unsigned status = port.up_status.wPortStatus;
    if (status & UPS_PORT_ENABLED)
        return USB_PORT_ENABLED;
    if (status & UPS_SUSPEND)
        return USB_PORT_SUSPENDED;
    // The power bit of a port has another position on a SuperSpeed hub, so the hub's speed decides
    // which one is tested.
    const unsigned power =
        is_super_speed(hub->ud_speed) ? UPS_PORT_POWER_SS + 0u : UPS_PORT_POWER + 0u;
    return status & power ? USB_PORT_POWERED : USB_PORT_DISABLED;
}

void usbd_fill_deviceinfo(usbd_device *dev, usb_device_info *info, bool ask)
{
    const usb_device_descriptor &d = dev->ud_ddesc;
    *info = {};
    info->udi_bus = std::uint8_t(device_unit(dev->ud_bus->ub_usbctl));
    info->udi_addr = dev->ud_addr;
    info->udi_cookie = dev->ud_cookie;
    usbd_devinfo_vp(dev, info->udi_vendor, sizeof(info->udi_vendor), info->udi_product,
                    sizeof(info->udi_product), ask, true);
    usbd_printBCD(info->udi_release, sizeof(info->udi_release), d.bcdDevice);
    get_name(dev, d.iSerialNumber, dev->ud_serial, ask, true, info->udi_serial,
             sizeof(info->udi_serial));
    info->udi_productNo = d.idProduct;
    info->udi_vendorNo = d.idVendor;
    info->udi_releaseNo = d.bcdDevice;
    info->udi_class = d.bDeviceClass;
    info->udi_subclass = d.bDeviceSubClass;
    info->udi_protocol = d.bDeviceProtocol;
    info->udi_config = dev->ud_config;
    info->udi_speed = dev->ud_speed;
    // A self-powered device is reported as taking nothing from the bus.
    info->udi_power = dev->ud_selfpowered ? 0 : dev->ud_power;

    int named = 0;
    // Empty slots are skipped and the names move up: drivers in slots 0 and 2 become names 0 and
    // 1. A driver that holds several interfaces is listed once for each.
    for (unsigned i = 0; i < dev->ud_subdevlen && named < USB_MAX_DEVNAMES; i++)
        if (dev->ud_subdevs[i])
            strlcpy(info->udi_devnames[named++], device_xname(dev->ud_subdevs[i]),
                    USB_MAX_DEVNAMELEN);

    if (const usbd_hub *hub = dev->ud_hub) {
        // The count is the hub's real one even if it exceeds the room in udi_ports; only the
        // entries are limited.
        info->udi_nports = hub->uh_hubdesc.bNbrPorts;
        for (int i = 0; i < min(info->udi_nports, USB_INFO_PORTS); i++)
            info->udi_ports[i] = describe_port(dev, hub->uh_ports[i]);
    }
}

int usbd_print(void *aux, const char *parent)
{
    const auto *uaa = static_cast<const usb_devattach_args *>(aux);
    // A parent name is passed when no driver was found. Before the generic attempt this stays
    // quiet, because the interfaces and the generic drivers are still to be asked; after it the
    // device is described in full.
    if (parent) {
        if (!uaa->uaa_usegeneric)
            return QUIET;
        char *info = usbd_devinfo_alloc(uaa->uaa_device, true);
        aprint_normal("%s, %s", info, parent);
        usbd_devinfo_free(info);
    }
    aprint_normal(" port %d", uaa->uaa_port);
    return UNCONF;
}

int usbd_ifprint(void *aux, const char *parent)
{
    const auto *uiaa = static_cast<const usb_ifattach_args *>(aux);
    // An interface without a driver is not reported, since other configurations or a generic
    // driver may still serve the device.
    if (parent)
        return QUIET;
    aprint_normal(" port %d", uiaa->uiaa_port);
    aprint_normal(" configuration %d", uiaa->uiaa_configno);
    aprint_normal(" interface %d", uiaa->uiaa_ifaceno);
    return UNCONF;
}
