/*
 * Serves a character device whose minor number picks its role: minor 255 is an event queue with
 * one opener at a time, and any other minor is looked up as a bus controller. Reads, polls and
 * kernel event filters work on the event queue alone, while ioctls on a bus minor reach the
 * devices of that bus. A device request passes checks of open mode, length, address and
 * authorization before data is copied in. The explore lock is then held around the device lookup
 * and the transfer, and dropped before data is copied out.
 */
#include "dev/usb/bus/usbdev.h"
#include "abi/errno.h"
#include "abi/ioctl.h"
#include "abi/usb.h"
#include "dev/switch/devsw.h"
#include "dev/tree/device.h"
#include "dev/usb/bus/event.h"
#include "dev/usb/device/identity.h"
#include "dev/usb/device/request.h"
#include "dev/usb/usb.h"
#include "io/descriptor/open_flags.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/kauth.h"
#include "kern/process/proc.h"
#include "kern/thread/head.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "uvm/uio.h"
#include "vfs/vnode/vnode.h"

static constexpr unsigned USB_DEV_MINOR = 255; /* events; the others are buses */
static constexpr unsigned USB_MAX_REQUEST = 32768;

static constinit int usb_buses = 0;
// Set by usbopen and cleared by usbclose, for the events minor only; a second open gets EBUSY in
// between.
static constinit bool usb_dev_open = false;

void usb_bus_attached()
{
    usb_buses++;
}

static usb_softc *find_bus(dev_t dev)
{
    return static_cast<usb_softc *>(device_lookup_private(&usb_cd, int(minor(dev))));
}

static int usbopen(dev_t dev, int, int, lwp *)
{
    if (usb_buses == 0)
        return ENXIO;
    if (minor(dev) != USB_DEV_MINOR) {
        const usb_softc *sc = find_bus(dev);
        if (!sc)
            return ENXIO;
        // A controller that is going away still has its softc, so it answers EIO, and a minor
        // without one ENXIO.
        return sc->sc_dying ? EIO : 0;
    }
    if (usb_dev_open)
        return EBUSY;
    usb_dev_open = true;
    // Reset at open and again at close, so that a process that asked for signals through FIOASYNC
    // does not stay registered for the next reader.
    usb_set_async(0);
    return 0;
}

static int usbclose(dev_t dev, int, int, lwp *)
{
    if (minor(dev) == USB_DEV_MINOR) {
        usb_set_async(0);
        usb_dev_open = false;
    }
    return 0;
}

static int usbread(dev_t dev, uio *uio, int flags)
{
    if (minor(dev) != USB_DEV_MINOR)
        return ENXIO;
    // One read carries exactly one event. The size is checked before waiting, so a refused read
    // takes nothing from the queue.
    if (uio->uio_resid != sizeof(usb_event))
        return EINVAL;

    auto *event = kmem_new<usb_event>();
    int error = usb_wait_event(event, flags & IO_NDELAY);
    if (!error)
        error = uiomove(event, sizeof(*event), uio);
    kmem_delete(event);
    return error;
}

/* Null: there is none. The caller holds the explore lock for as long as it uses the device. */
static usbd_device *find_device(const usbd_bus *bus, int address) REQUIRES(bus->ub_explore_lock)
{
    KASSERT(mutex_owned(&bus->ub_explore_lock));
    // The index is not checked here; callers must have passed the address through is_address.
    return bus->ub_devices[address];
}

static bool is_address(int address)
{
    // Addresses come from programs as signed numbers, so -1 must be refused before it can index
    // the table.
    return address >= 0 && address < int{USB_MAX_DEVICES};
}

static int run_request(usbd_bus *bus, usb_ctl_request *ur, const usb_device_request &request,
                       void *data)
{
    mutex_guard guard(bus->ub_explore_lock);
    usbd_device *dev = find_device(bus, ur->ucr_addr);
    if (!dev)
        return EINVAL;
    // Only the low 16 bits of the program's flags are passed on. The length really transferred
    // lands in ucr_actlen, which usb_request needs for its copy-out; every failure of the transfer
    // becomes EIO.
    return usbd_do_request_flags(dev, &request, data, unsigned(ur->ucr_flags) & 0xffff,
                                 &ur->ucr_actlen, USBD_DEFAULT_TIMEOUT)
               ? EIO
               : 0;
}

/* Some disks take their commands by such requests. */
static int authorize_usb_request(dev_t dev, const usb_device_request &request, const lwp *l)
{
    constexpr unsigned recipient = 0x1f;
    // Without the recipient bits, 0x80, 0x81 and 0x82 all become UT_READ and need only the right
    // to read. A class request such as 0xa1 keeps its type bit 0x20 and needs the full right.
    const bool asks = (request.bmRequestType & ~recipient) == UT_READ; /* a standard one */
    return kauth_authorize_device_passthru(cred_of(l), dev,
                                           asks ? KAUTH_REQ_DEVICE_RAWIO_PASSTHRU_READS
                                                : KAUTH_REQ_DEVICE_RAWIO_PASSTHRU_ALL,
                                           nullptr);
}

static int usb_request(usbd_bus *bus, dev_t dev, usb_ctl_request *ur, int flags, const lwp *l)
{
    usb_device_request request;
    memcpy(static_cast<void *>(&request), ur->ucr_request, sizeof(request));
    const unsigned length = request.wLength;
    const bool in = request.bmRequestType & UT_READ;
    const user_ptr<char> user(ur->ucr_data);

    // Requests that only read from the device need a descriptor open for writing too.
    if (!(flags & FWRITE))
        return EBADF;
    // The limit also bounds the kernel buffer below: 32768 bytes pass, 32769 do not.
    if (length > USB_MAX_REQUEST || !is_address(ur->ucr_addr))
        return EINVAL;
    /* The bus gives the addresses: by them it tells devices apart, and from its root hub. */
    if (request.bmRequestType == UT_WRITE_DEVICE && request.bRequest == UR_SET_ADDRESS)
        return EINVAL;
    if (int error = authorize_usb_request(dev, request, l))
        return error;
    if (length == 0)
        return run_request(bus, ur, request, nullptr);

    // Zeroed, so that bytes the transfer leaves unwritten carry no old kernel memory to the
    // program.
    void *data = kmem_zalloc(length, KM_SLEEP);
    int error = in ? 0 : ioctl_copyin(flags, user, data, length);
    if (!error)
        error = run_request(bus, ur, request, data);
    // A device may send less than was asked: with wLength 255 and 18 bytes received, 18 are copied
    // out.
    if (!error && in)
        error = ioctl_copyout(flags, data, user, min(unsigned(ur->ucr_actlen), length));
    kmem_free(data, length);
    return error;
}

static int usb_deviceinfo(usbd_bus *bus, usb_device_info *info)
{
    const int address = info->udi_addr;
    if (!is_address(address))
        return EINVAL;
    mutex_guard guard(bus->ub_explore_lock);
    usbd_device *dev = find_device(bus, address);
    if (!dev)
        return ENXIO;
    usbd_fill_deviceinfo(dev, info, true);
    return 0;
}

/* The record of an older release, which nobody here can fill in. */
static int usb_deviceinfo_old(usbd_bus *bus, const void *data)
{
    const int address = static_cast<const std::uint8_t *>(data)[1];
    if (address == 0 || !is_address(address))
        return EINVAL;
    mutex_guard guard(bus->ub_explore_lock);
    // There is no success here: the answer is EINVAL if the device exists and ENXIO if not.
    return find_device(bus, address) ? EINVAL : ENXIO;
}

static int control_ioctl(unsigned long command, const void *data, const lwp *l)
{
    switch (command) {
    case FIOASYNC:
        // A nonzero argument registers the calling process, and zero turns the signals off.
        usb_set_async(*static_cast<const int *>(data) ? l->l_proc->p_pid : 0);
        return 0;
    // Nothing to store: usbread takes non-blocking mode from the flags of each call.
    case FIONBIO:
        return 0;
    default:
        return EINVAL;
    }
}

static int usbioctl(dev_t dev, unsigned long command, void *data, int flags, lwp *l)
{
    if (minor(dev) == USB_DEV_MINOR)
        return control_ioctl(command, data, l);
    const usb_softc *sc = find_bus(dev);
    if (!sc)
        return ENXIO;
    // Checked again although usbopen did so, because the controller may have begun to go away
    // since.
    if (sc->sc_dying)
        return EIO;

    usbd_bus *bus = sc->sc_bus;
    switch (command) {
    case USBIOC_DEVICESTATS:
        static_assert(sizeof(usb_device_stats) == sizeof(bus->ub_stats));
        memcpy(data, bus->ub_stats, sizeof(bus->ub_stats));
        return 0;
    case USBIOC_REQUEST:
        return usb_request(bus, dev, static_cast<usb_ctl_request *>(data), flags, l);
    case USBIOC_DEVICEINFO:
        return usb_deviceinfo(bus, static_cast<usb_device_info *>(data));
    case USBIOC_DEVICEINFO_OLD:
        return usb_deviceinfo_old(bus, data);
    default:
        return EINVAL;
    }
}

static int usbpoll(dev_t dev, int events, lwp *l)
{
    return minor(dev) == USB_DEV_MINOR ? usb_poll_events(events, l) : 0;
}

static int usbkqfilter(dev_t dev, knote *kn)
{
    return minor(dev) == USB_DEV_MINOR ? usb_watch_events(kn) : EPERM;
}

constinit const cdevsw usb_cdevsw = {
    .d_open = usbopen,
    .d_close = usbclose,
    .d_read = usbread,
    .d_write = no_entry,
    .d_ioctl = usbioctl,
    .d_stop = nostop,
    .d_poll = usbpoll,
    .d_mmap = nommap,
    .d_kqfilter = usbkqfilter,
    .d_discard = no_entry,
    .d_flag = D_OTHER,
};
