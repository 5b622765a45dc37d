/*
 * Plays the device side of a root hub's control pipe in software, with constant descriptors in
 * place of a real hub. Each request first gets a standard answer in the transfer's buffer; unless
 * that is a refusal, the controller's ubm_rhctrl then sees it and returns the final length, or a
 * negative number for failure. The bus's lock is released while the controller works, and
 * ub_rhxfer names the transfer meanwhile, so that an abort can wait for it.
 */
#include "dev/usb/hub/roothub.h"
#include "dev/usb/bus/bus.h"
#include "kern/base/version.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include <span>

using bytes = std::span<const std::uint8_t>;

/* Everything is on the wire as it stands here. */
static constexpr std::uint8_t devd1[] = {0x12, 1, 0x00, 0x01, 9, 0, 0, 64, 0,
                                         0,    0, 0,    0x00, 1, 1, 2, 0,  1};
static constexpr std::uint8_t devd2[] = {0x12, 1, 0x00, 0x02, 9, 0, 1, 64, 0,
                                         0,    0, 0,    0x00, 1, 1, 2, 0,  1};
static constexpr std::uint8_t devd3[] = {0x12, 1, 0x00, 0x03, 9, 0, 3, 9, 0,
                                         0,    0, 0,    0x00, 1, 1, 2, 0, 1};

static constexpr std::uint8_t confd1[] = {9, 2, 25,   0, 1, 1, 0,   0xc0, 0, /* self-powered */
                                          9, 4, 0,    0, 1, 9, 0,   0,    0, /* a hub */
                                          7, 5, 0x81, 3, 8, 0, 0xff};        /* its changes */
static constexpr std::uint8_t confd2[] = {9, 2, 25, 0, 1, 1, 0, 0xc0, 0, 9, 4, 0, 0,
                                          1, 9, 0,  0, 0, 7, 5, 0x81, 3, 8, 0, 12};
static constexpr std::uint8_t other_speed2[] = {9, 7, 25, 0, 1, 1, 0, 0xc0, 0, 9, 4, 0, 0,
                                                1, 9, 0,  0, 0, 7, 5, 0x81, 3, 8, 0, 12};
static constexpr std::uint8_t confd3[] = {9, 2, 31, 0, 1,    1, 0, 0xc0, 0, 9, 4,    0, 0, 1, 9, 0,
                                          0, 0, 7,  5, 0x81, 3, 2, 0,    8, 6, 0x30, 0, 0, 2, 0};
static constexpr std::uint8_t qualifier2[] = {10, 6, 0x00, 0x02, 9, 0, 0, 64, 1, 0};

// The bytes not listed are zero. The four parts take 5, 7, 10 and 20 bytes, which make up the 42.
static constexpr std::uint8_t bosd3[42] = {5,  15, 42, 0, 3,                    /* head */
                                           7,  16, 2,  2, 0,  0, 0,             /* USB 2.0 */
                                           10, 16, 3,  0, 15, 0, 8, 0xff, 8, 0, /* speeds */
                                           20, 16, 4,  0};                      /* no name */

/* One port, 100 ms until its power is good; the controller knows better. */
static constexpr std::uint8_t hubd[40] = {9, UDESC_HUB, 1, 0x0a, 0, 50, 0};

struct descriptor_set {
    bytes device;
    bytes configuration;
    bytes qualifier;    /* none: the request fails */
    bytes other_speed;  /* likewise */
    bytes capabilities; /* likewise */
};
// The order is the one that set_of counts on: before 2.0, 2.0 itself, and everything later.
static constexpr descriptor_set sets[] = {
    {devd1, confd1, {}, {}, {}},
    {devd2, confd2, qualifier2, other_speed2, {}},
    {devd3, confd3, {}, {}, bosd3},
};

static constexpr const descriptor_set &set_of(usb_revision revision)
{
    return sets[revision < USBREV_2_0 ? 0 : revision == USBREV_2_0 ? 1 : 2];
}

// Both are negative, but they part ways in roothub_ctrl_start: after UNKNOWN the controller may
// still find an answer, after REFUSED it is not asked.
static constexpr int UNKNOWN = -1;
static constexpr int REFUSED = -2;

namespace
{

/* A request on its way to an answer. */
struct answering {
    usbd_bus *bus;
    const usb_device_request &request;
    std::uint8_t *data; /* null without data */

    int answer() const;

private:
    int give(bytes) const;
    int give_if_any(bytes what) const { return what.empty() ? REFUSED : give(what); }
    int descriptor() const;
};

int answering::give(bytes what) const
{
    // A request may ask for less than there is, and gets the beginning: 9 bytes of a configuration
    // of 25 are enough to learn its full length. With a length of zero data is null and is not
    // touched.
    const int length = min(int(request.wLength), int(what.size()));
    if (length > 0)
        memcpy(data, what.data(), length);
    return length;
}

int answering::descriptor() const
{
    // The string functions below write into the buffer, so a request without one ends here.
    const int size = request.wLength;
    if (size == 0)
        return 0;
    const descriptor_set &set = set_of(bus->ub_revision);
    switch (request.wValue) {
    case 0x0100:
        return give(set.device);
    case 0x0200:
        return give(set.configuration);
    case 0x0300:
        return usb_makelangtbl(data, size);
    case 0x0301:
        return usb_makestrdesc(data, size, ostype);
    case 0x0302:
        return usb_makestrdesc(data, size, "Root hub");
    case 0x0600:
        // A revision that lacks this descriptor refuses it outright, without asking the
        // controller.
        return give_if_any(set.qualifier);
    case 0x0700:
        return give_if_any(set.other_speed);
    case 0x0f00:
        return give_if_any(set.capabilities);
    default:
        return UNKNOWN;
    }
}

int answering::answer() const
{
    static constexpr std::uint8_t self_powered[] = {1, 0}, nothing[] = {0, 0};
    const unsigned value = request.wValue, length = request.wLength;

    switch (usb_request_code(request)) {
    case 0x0001: /* clear a feature, */
    case 0x0101:
    case 0x0201:
    case 0x0007: /* set a descriptor, */
    case 0x010b: /* an interface, */
    case 0x020c: /* synchronise: nothing to do */
        return 0;
    case 0x0003: /* set a feature */
    case 0x0103:
    case 0x0203:
        return REFUSED;
    case 0x0005: /* set the address */
        if (value >= USB_MAX_DEVICES)
            return REFUSED;
        bus->ub_rhaddr = std::uint8_t(value);
        return 0;
    case 0x0009: /* set the configuration */
        // There is one configuration, numbered 1; 0 takes the hub back to being unconfigured.
        if (value > 1)
            return REFUSED;
        bus->ub_rhconf = std::uint8_t(value);
        return 0;
    case 0x8000: /* get the status */
        // The status is two bytes or nothing; a shorter request succeeds with no data.
        return length >= 2 ? give(self_powered) : 0;
    case 0x8100:
    case 0x8200:
        return length >= 2 ? give(nothing) : 0;
    case 0x8006:
        return descriptor();
    case 0x8008: /* get the configuration */
        return give({&bus->ub_rhconf, 1});
    case 0x810a: /* get the interface's setting */
        return give({nothing, 1});
    case 0xa006: /* the hub's descriptor */
        // A template, in which get_hub_descriptor later fills in the number of ports and the
        // length.
        return give(hubd);
    default:
        return UNKNOWN;
    }
}

} // namespace

int usb_makestrdesc(void *buffer, int size, const char *text)
{
    auto *to = static_cast<std::uint8_t *>(buffer);
    if (size <= 0)
        return 0;
    // The length of the whole string, even if the buffer takes less, so that the host can ask
    // again: "Root hub" has 8 characters and says 18, also when only 2 bytes are returned.
    to[0] = std::uint8_t(2 * (strlen(text) + 1));
    if (size == 1)
        return 1;
    to[1] = UDESC_STRING;
    int done = 2;
    // Characters go in whole or not at all. With a size of 9, three fit and 8 bytes are returned.
    for (; *text && done + 2 <= size; text++) {
        // Each character becomes a 16-bit unit with a high byte of zero, which is right for plain
        // ASCII text.
        to[done++] = std::uint8_t(*text);
        to[done++] = 0;
    }
    return done;
}

int usb_makelangtbl(void *buffer, int size)
{
    static constexpr std::uint8_t english[] = {4, UDESC_STRING, 0x09, 0x04};
    // The language is given whole or left out: a size of 3 yields the two bytes of the head, a
    // size of 1 just the length.
    const int length = size >= 4 ? 4 : min(size, 2);
    memcpy(buffer, english, length);
    return length;
}

/* The controller may sleep over it, for instance while a port is reset. */
static int ask_controller(usbd_xfer *xfer, void *data, int length) REQUIRES(usb_lock)
{
    usbd_bus *bus = xfer->ux_bus;
    KASSERT(bus->ub_rhxfer == NULL);

    // Set before the lock is released, so that an abort arriving meanwhile sees that the request
    // is still in use.
    bus->ub_rhxfer = xfer;
    {
        const bus_unlocked guard(bus);
        // The controller gets the length of the standard answer, or UNKNOWN, and what it returns
        // takes its place.
        length = bus->ub_methods->ubm_rhctrl(bus, &xfer->ux_request, data, length);
    }
    bus->ub_rhxfer = nullptr;
    // Wakes an abort that waits for ub_rhxfer to let go of this transfer.
    cv_signal(&bus->ub_rhxfercv);
    return length;
}

static usbd_status roothub_ctrl_start(usbd_xfer *xfer) REQUIRES(usb_lock)
{
    const usb_device_request &request = xfer->ux_request;
    KASSERT(xfer->ux_rqflags & URQ_REQUEST);

    xfer->ux_status = USBD_IN_PROGRESS;
    void *data = request.wLength > 0 ? usbd_get_buffer(xfer) : nullptr;
    int length = answering{xfer->ux_bus, request, static_cast<std::uint8_t *>(data)}.answer();
    if (length != REFUSED)
        length = ask_controller(xfer, data, length);

    xfer->ux_status = length < 0 ? USBD_IOERROR : USBD_NORMAL_COMPLETION;
    // On failure ux_actlen is left as it was.
    if (length >= 0)
        xfer->ux_actlen = length;
    usb_transfer_complete(xfer);
    // The transfer has been completed here either way; whether the request succeeded is told by
    // ux_status alone.
    return USBD_NORMAL_COMPLETION;
}

static usbd_status roothub_ctrl_transfer(usbd_xfer *xfer) REQUIRES(usb_lock)
{
    return roothub_ctrl_start(xfer->ux_pipe->up_queue.first());
}

/* The request cannot be stopped, and will not take long. Whoever made it may free it then. */
static void wait_until_answered(usbd_bus *bus, const usbd_xfer *xfer) LETS_GO(lock_of(bus))
{
    // The condition is tested again after each wakeup, and only for this transfer: a request of
    // another one does not hold up the abort.
    while (bus->ub_rhxfer == xfer)
        cv_wait(&bus->ub_rhxfercv, lock_of(bus));
}

static void roothub_ctrl_abort(usbd_xfer *xfer) LETS_GO(lock_of(xfer->ux_bus))
{
    // The abort completes nothing itself, since roothub_ctrl_start does so once it has the lock
    // again.
    wait_until_answered(xfer->ux_bus, xfer);
}

// Nothing is left for upm_done, because ub_rhxfer is cleared before the transfer is completed.
constinit const usbd_pipe_methods roothub_ctrl_methods = {
    .upm_transfer = roothub_ctrl_transfer,
    .upm_start = roothub_ctrl_start,
    .upm_abort = roothub_ctrl_abort,
    .upm_close = [](usbd_pipe *) {},
    .upm_cleartoggle = [](usbd_pipe *) {},
    .upm_done = [](usbd_xfer *) {},
};
