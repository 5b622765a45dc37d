/* The root hub answers like any other hub, also to requests that make no sense. */
#include "dev/tree/device.h"
#include "dev/usb/device/request.h"
#include "dev/usb/usb.h"
#include "kern/test/ktest.h"
#include "lib/libkern/string.h"

static usbd_device *root_hub()
{
    return static_cast<usb_softc *>(device_private(device_find_by_xname("usb0")))
        ->sc_bus->ub_roothub;
}

KTEST(requests_are_answered_or_refused)
{
    constexpr int REFUSED = -1;
    enum controller { ANY, EHCI, OHCI };
    static constexpr struct {
        std::uint8_t type, code;
        unsigned value, index, length;
        int answer;           /* its length */
        unsigned first, last; /* bytes */
        controller of = ANY;
    } cases[] = {
        {0x80, 6, 0x0100, 0, 8, 8, 18, 64},         /* the beginning of the device's descriptor */
        {0x80, 6, 0x0100, 0, 64, 18, 18, 1},        /* all there is */
        {0x80, 6, 0x0200, 0, 255, 25, 9, 12, EHCI}, /* a configuration */
        {0x80, 6, 0x0200, 0, 255, 25, 9, 255, OHCI},
        {0x80, 6, 0x0600, 0, 10, 10, 10, 0, EHCI}, /* a fast device's qualifier */
        {0x80, 6, 0x0600, 0, 10, REFUSED, 0, 0, OHCI},
        {0x80, 6, 0x0f00, 0, 5, REFUSED, 0, 0},   /* what only SuperSpeed has */
        {0x80, 6, 0x0300, 0, 255, 4, 4, 4},       /* languages */
        {0x80, 6, 0x0302, 0, 255, 28, 28, 0},     /* such as "EHCI root hub" */
        {0x80, 6, 0x0302, 0, 5, 4, 28, 0},        /* a whole character of it */
        {0x80, 6, 0x0303, 0, 255, REFUSED, 0, 0}, /* there is no such text */
        {0x80, 0, 0, 0, 2, 2, 1, 0},              /* self-powered */
        {0x80, 8, 0, 0, 1, 1, 1, 1},              /* configured */
        {0x00, 9, 2, 0, 0, REFUSED, 0, 0},        /* there is one configuration */
        {0x00, 5, 128, 0, 0, REFUSED, 0, 0},      /* no address */
        {0xa0, 6, 0x2900, 0, 40, 11, 11, 0},      /* a hub with up to 8 ports */
        {0xa0, 0, 0, 0, 4, 4, 0, 0},              /* of which nothing has changed */
        {0xa0, 0, 0, 0, 2, REFUSED, 0, 0},
        {0xa3, 0, 0, 1, 4, 4, 0, 0}, /* an empty port */
        {0xa3, 0, 0, 1, 2, REFUSED, 0, 0},
        {0xa3, 0, 0, 0, 4, REFUSED, 0, 0}, /* ports are counted from 1 */
        {0xa3, 0, 0, 3, 4, REFUSED, 0, 0},
        {0x23, 3, 99, 1, 0, REFUSED, 0, 0},
    };
    usbd_device *hub = root_hub();
    KREQUIRE(hub);
    const controller present = device_find_by_xname("ehci0") ? EHCI : OHCI;
    for (const auto &c : cases) {
        if (c.of != ANY && c.of != present)
            continue;
        std::uint8_t data[256];
        int length = 0;
        memset(data, 0xee, sizeof(data));
        const usb_device_request request = {c.type, c.code, std::uint16_t(c.value),
                                            std::uint16_t(c.index), std::uint16_t(c.length)};
        const usbd_status err =
            usbd_do_request_flags(hub, &request, data, USBD_SHORT_OK, &length, 1000);
        KCHECK_EQ(err, c.answer == REFUSED ? USBD_IOERROR : USBD_NORMAL_COMPLETION);
        if (c.answer <= 0)
            continue;
        KCHECK_EQ(length, c.answer);
        KCHECK_EQ(data[0], c.first);
        KCHECK_EQ(data[c.answer - 1], c.last);
        KCHECK_EQ(data[c.answer], 0xee);
    }
}
