/* The device "usb", as programs reach it. */
#include "abi/errno.h"
#include "abi/usb.h"
#include "dev/switch/devsw.h"
#include "io/descriptor/open_flags.h"
#include "kern/test/ktest.h"
#include "lib/libkern/string.h"
#include "uvm/uio.h"
#include "vfs/vnode/vnode.h"

static constexpr dev_t EVENTS = makedev(45, 255), FIRST_BUS = makedev(45, 0);

// Reads into a kernel buffer, with IO_NDELAY so that an empty queue gives EWOULDBLOCK instead of
// blocking the test.
static int read_events(std::size_t size, usb_event *event)
{
    iovec iov = {as_user_ptr(static_cast<void *>(event)), std::uint32_t(size)};
    uio uio = {.uio_iov = &iov, .uio_iovcnt = 1, .uio_resid = size, .uio_rw = UIO_READ};
    uio_setup_sysspace(&uio);
    return cdev_read(EVENTS, &uio, IO_NDELAY);
}

static bool is_root_hub(const usb_device_info &info)
{
    return strcmp(info.udi_product, "EHCI root hub") == 0 ||
           strcmp(info.udi_product, "OHCI root hub") == 0;
}

KTEST(events_go_to_one_reader)
{
    static constinit usb_event event = {};
    KREQUIRE(cdev_open(EVENTS, FREAD, 0, curlwp) == 0);
    KCHECK_EQ(cdev_open(EVENTS, FREAD, 0, curlwp), EBUSY);
    // Refused for its size alone; the next read still finds the first event.
    KCHECK_EQ(read_events(1000, &event), EINVAL);

    /* The bus itself came first, then its root hub, and the driver of that. */
    KCHECK_EQ(read_events(sizeof(event), &event), 0);
    KCHECK_EQ(event.ue_type, USBEV_BUS_ATTACH);
    KCHECK_EQ(event.ue_bus, 0);
    KCHECK_EQ(read_events(sizeof(event), &event), 0);
    KCHECK_EQ(event.ue_type, USBEV_DEVICE_ATTACH);
    KCHECK_EQ(event.ue_device.udi_addr, 1);
    KCHECK(is_root_hub(event.ue_device));
    KCHECK_EQ(read_events(sizeof(event), &event), 0);
    KCHECK_EQ(event.ue_type, USBEV_DRIVER_ATTACH);
    KCHECK(strcmp(event.ue_driver.ue_devname, "uhub0") == 0);
    KCHECK_EQ(read_events(sizeof(event), &event), EWOULDBLOCK);

    KCHECK_EQ(cdev_close(EVENTS, FREAD, 0, curlwp), 0);
    // Works only because the close before it cleared the open flag.
    KCHECK_EQ(cdev_open(EVENTS, FREAD, 0, curlwp), 0);
    KCHECK_EQ(cdev_close(EVENTS, FREAD, 0, curlwp), 0);
}

KTEST(requests_reach_only_devices_that_exist)
{
    static constinit char data[32768] = {};
    // Lengths test both sides of the 32768 limit. Address 99 has no device, 128 does not fit the
    // seven bits of a USB address, and -1 fails the range check.
    static constexpr struct {
        int address, flags;
        unsigned length;
        int error;
    } cases[] = {
        {1, FREAD | FWRITE, 18, 0},         {1, FREAD | FWRITE, 32768, 0},
        {1, FREAD | FWRITE, 32769, EINVAL}, {1, FREAD, 18, EBADF},
        {99, FREAD | FWRITE, 18, EINVAL},   {128, FREAD | FWRITE, 18, EINVAL},
        {-1, FREAD | FWRITE, 18, EINVAL},
    };
    for (const auto &c : cases) {
        // A standard request for the device descriptor. The last two bytes are the length, low
        // byte first: 32768 is sent as 0x00, 0x80 and 32769 as 0x01, 0x80.
        usb_ctl_request request = {
            .ucr_addr = c.address,
            .ucr_request = {0x80, 6, 0, 1, 0, 0, std::uint8_t(c.length),
                            std::uint8_t(c.length >> 8)},
            .ucr_data = vaddr_t(data),
            .ucr_flags = 0x4, /* what is shorter is no error */
        };
        // Cleared for each case, so that a byte left by an earlier success cannot pass for a new
        // one.
        data[0] = 0;
        KCHECK_EQ(cdev_ioctl(FIRST_BUS, USBIOC_REQUEST, &request, c.flags | FKIOCTL, curlwp),
                  c.error);
        // The first byte of a device descriptor is its own length, 18; after a refusal the buffer
        // must be untouched.
        KCHECK_EQ(data[0], c.error ? 0 : 18);
    }
}

KTEST(programs_change_no_addresses)
{
    // This is SET_ADDRESS with the new address 7. Device 1 exists and the open mode allows
    // writing, so EINVAL comes from the ban on that request.
    usb_ctl_request request = {.ucr_addr = 1, .ucr_request = {0x00, 5, 7, 0, 0, 0, 0, 0}};
    KCHECK_EQ(cdev_ioctl(FIRST_BUS, USBIOC_REQUEST, &request, FREAD | FWRITE, curlwp), EINVAL);
}

KTEST(devices_are_described)
{
    static constinit usb_device_info info = {};
    info.udi_addr = 0;
    // Address 0 is within range but no device has it, hence ENXIO and not EINVAL.
    KCHECK_EQ(cdev_ioctl(FIRST_BUS, USBIOC_DEVICEINFO, &info, FREAD, curlwp), ENXIO);
    info.udi_addr = 1;
    KCHECK_EQ(cdev_ioctl(FIRST_BUS, USBIOC_DEVICEINFO, &info, FREAD, curlwp), 0);
    KCHECK(is_root_hub(info));
    KCHECK(strcmp(info.udi_devnames[0], "uhub0") == 0);
    KCHECK_EQ(info.udi_nports, 2);
    KCHECK_EQ(info.udi_ports[0], USB_PORT_POWERED);
    // Buses are attached by now, so ENXIO comes from the lookup of minor 1, not from the bus
    // count.
    KCHECK_EQ(cdev_open(makedev(45, 1), FREAD, 0, curlwp), ENXIO);
}
