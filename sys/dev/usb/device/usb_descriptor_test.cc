/* Descriptors come from devices, which may be broken, or worse. */
#include "dev/usb/device/configuration.h"
#include "dev/usb/device/descriptor.h"
#include "dev/usb/device/device.h"
#include "dev/usb/device/quirk.h"
#include "dev/usb/device/request.h"
#include "kern/test/ktest.h"
#include "lib/libkern/string.h"

namespace
{

/* Interface 0 with two settings, then one with number 5; the last endpoint lies at 34. */
constexpr std::uint8_t good[] = {9, 2, 50,   0, 2, 1, 0, 0x80, 50, /* configuration */
                                 9, 4, 0,    0, 0, 8, 6, 0x50, 0,  /* no endpoints */
                                 9, 4, 0,    1, 1, 8, 6, 0x50, 0,  /* another setting */
                                 7, 5, 0x81, 2, 0, 2, 0,           /* its endpoint */
                                 9, 4, 5,    0, 1, 3, 0, 0,    0,  /* another interface */
                                 7, 5, 0x82, 3, 8, 0, 10};

struct configuration {
    std::uint8_t bytes[64] = {};
    usb_config_descriptor *desc = reinterpret_cast<usb_config_descriptor *>(bytes);

    configuration() { memcpy(bytes, good, sizeof(good)); }
};

} // namespace

KTEST(interfaces_are_counted_as_they_come)
{
    static_assert(sizeof(good) == 50);
    configuration c;
    KCHECK_EQ(usbd_find_idesc(c.desc, 0, 1), reinterpret_cast<void *>(c.bytes + 18));
    KCHECK_EQ(usbd_find_idesc(c.desc, 1, 0), reinterpret_cast<void *>(c.bytes + 34));
    KCHECK_EQ(usbd_find_idesc(c.desc, 1, 1), nullptr);
    KCHECK_EQ(usbd_find_edesc(c.desc, 0, 1, 0), reinterpret_cast<void *>(c.bytes + 27));
    KCHECK_EQ(usbd_find_edesc(c.desc, 0, 0, 0), nullptr);
    KCHECK_EQ(usbd_get_no_alts(c.desc, 0), 2);
}

KTEST(broken_descriptors_end_the_walk)
{
    static constexpr struct {
        unsigned at;
        std::uint8_t byte;
    } damages[] = {
        {34, 0},           /* a length that leads nowhere, */
        {34, 1},  {34, 8}, /* that is too short for an interface, */
        {27, 60},          /* or leads out of the configuration */
        {2, 33},           /* which is shorter than it looks */
    };
    for (const auto &damage : damages) {
        configuration c;
        c.bytes[damage.at] = damage.byte;
        KCHECK_EQ(usbd_find_idesc(c.desc, 1, 0), nullptr);

        usbd_device dev = {};
        dev.ud_cdesc = c.desc;
        KCHECK_EQ(usb_find_desc(&dev, 99, USBDESC_ANY), nullptr);
        usbd_desc_iter iter;
        usb_desc_iter_init(&dev, &iter);
        int interfaces = 0;
        while (usb_desc_iter_next_interface(&iter))
            interfaces++;
        KCHECK_EQ(interfaces, 2);
    }
}

/* What the controllers cannot send never gets to them. */
KTEST(packets_are_no_larger_than_the_speed_allows)
{
    static constexpr struct {
        usb_speed speed;
        std::uint8_t type;
        std::uint16_t said, used;
    } cases[] = {
        {USB_SPEED_FULL, UE_BULK, 1088, 64},
        {USB_SPEED_FULL, UE_BULK, 32, 32},
        {USB_SPEED_LOW, UE_INTERRUPT, 64, 8},
        {USB_SPEED_HIGH, UE_BULK, 64, 512},
        {USB_SPEED_HIGH, UE_INTERRUPT, 1025, 1024},
        {USB_SPEED_HIGH, UE_ISOCHRONOUS, 2 << 11 | 1024, 2 << 11 | 1024},
        {USB_SPEED_HIGH, UE_ISOCHRONOUS, 3 << 11 | 8, 1024},
    };
    static constinit kmutex lock = {};
    static constinit usbd_bus bus = {.ub_lock = &lock};
    mutex_init(&lock, MUTEX_DEFAULT, IPL_NONE);
    for (const auto &each : cases) {
        configuration c;
        usbd_interface iface = {};
        usbd_device dev = {};
        dev.ud_bus = &bus;
        dev.ud_cdesc = c.desc;
        dev.ud_ifaces = &iface;
        dev.ud_speed = each.speed;
        iface.ui_dev = &dev;
        c.bytes[30] = each.type;
        c.bytes[31] = std::uint8_t(each.said);
        c.bytes[32] = std::uint8_t(each.said >> 8);
        usbd_iface_exlock(&iface);
        KREQUIRE(usbd_fill_iface_data(&dev, 0, 1) == USBD_NORMAL_COMPLETION);
        KCHECK_EQ(unsigned{iface.ui_endpoints[0].ue_edesc->wMaxPacketSize}, each.used);
        usbd_free_iface_data(&dev, 0);
    }
    mutex_destroy(&lock);
}

/* The device cannot describe itself, so a list answers: as much as was asked for, or nothing. */
KTEST(a_quirk_describes_the_device)
{
    usbd_device dev = {};
    dev.ud_ddesc.idVendor = 0x04cc;
    dev.ud_ddesc.idProduct = 0x2533;
    dev.ud_quirks = usbd_find_quirk(&dev.ud_ddesc);
    std::uint8_t data[33];
    KCHECK_EQ(usbd_get_desc_fake(&dev, UDESC_CONFIG, 0, 9, data), USBD_NORMAL_COMPLETION);
    memset(data, 0xee, sizeof(data));
    KCHECK_EQ(usbd_get_desc_fake(&dev, UDESC_CONFIG, 0, 32, data), USBD_NORMAL_COMPLETION);
    KCHECK_EQ(data[31], 4);
    KCHECK_EQ(data[32], 0xee);
    KCHECK_EQ(usbd_get_desc_fake(&dev, UDESC_CONFIG, 0, 20, data), USBD_INVAL);
    KCHECK_EQ(usbd_get_desc_fake(&dev, UDESC_CONFIG, 1, 32, data), USBD_INVAL);

    /* The first row that fits counts, and most devices fit none. */
    dev.ud_ddesc.idVendor = 0x04fa;
    dev.ud_ddesc.idProduct = 0x4201;
    dev.ud_ddesc.bcdDevice = 0x00a2;
    KCHECK_EQ(usbd_find_quirk(&dev.ud_ddesc)->uq_flags, 0x10);
    dev.ud_ddesc.bcdDevice = 0x00a3;
    KCHECK_EQ(usbd_find_quirk(&dev.ud_ddesc)->uq_flags, 0);
}

/* A device chooses its name, but may not forge lines of the console, nor steer a terminal. */
KTEST(names_control_no_terminal)
{
    const usb_string_descriptor name = {
        20, UDESC_STRING, {'a', '\n', 0x1b, 0x9b, 0x7f, 0xe9, 0x20ac, 'b', 0, 'c'}};
    char text[USB_MAX_ENCODED_STRING_LEN];
    usb_text_of(&name, 22, false, text);
    KCHECK_EQ(strcmp(text, "a????\u00e9\u20acb"), 0);
    usb_text_of(&name, 1, false, text);
    KCHECK_EQ(text[0], '\0');
}
