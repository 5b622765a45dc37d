/*
 * Builds control requests, sends them on the default pipe of a device and sleeps until they are
 * done. Most functions only fill in the fields and go through `ask_usb_device` down to
 * `usbd_do_request_len`, which creates and destroys a transfer for each request. Standard
 * descriptors pass through `get_descriptor`, where a quirk's list may answer instead of the
 * device. Requests for human interface devices share `ask_hid`, which needs an interface with a
 * descriptor. The bulk and interrupt functions at the end differ: they use a transfer and a pipe
 * that the caller owns.
 */
#include "dev/usb/device/request.h"
#include "dev/usb/device/configuration.h"
#include "dev/usb/device/device.h"
#include "dev/usb/device/quirk.h"
#include "kern/alloc/kmem.h"
#include "lib/libkern/string.h"

// `size` is the room the transfer is created with, while `wLength` is what the device is asked
// for; the first may be larger, never smaller.
usbd_status usbd_do_request_len(usbd_device *dev, const usb_device_request *request,
                                std::size_t size, void *data, unsigned flags, int *length,
                                std::uint32_t timeout)
{
    KASSERT_TEXT(size >= request->wLength, "len >= UGETW(req->wLength)");

    usbd_xfer *xfer;
    // Nothing exists yet to be destroyed, and `*length` is left unset on this path.
    if (usbd_create_xfer(dev->ud_pipe0, size, 0, 0, &xfer))
        return USBD_NOMEM;
    usbd_setup_default_xfer(xfer, dev,
                            {.request = *request,
                             .buffer = data,
                             .length = request->wLength,
                             .flags = flags,
                             .timeout = timeout});
    const usbd_status err = usbd_sync_transfer(xfer);
    // The count is stored after a failed transfer too, and must be read before the transfer is
    // destroyed.
    if (length)
        *length = int(xfer->ux_actlen);
    usbd_destroy_xfer(xfer);
    return err;
}

usbd_status usbd_do_request_flags(usbd_device *dev, const usb_device_request *request, void *data,
                                  unsigned flags, int *length, std::uint32_t timeout)
{
    return usbd_do_request_len(dev, request, request->wLength, data, flags, length, timeout);
}

// Passes neither USBD_SHORT_OK nor a place for the count, so a caller who expects a short answer
// needs one of the longer forms.
usbd_status usbd_do_request(usbd_device *dev, const usb_device_request *request, void *data)
{
    return usbd_do_request_flags(dev, request, data, 0, nullptr, USBD_DEFAULT_TIMEOUT);
}

// The defaults suit a request that moves no data. Value, index and length are cut to the 16 bits
// that the setup packet has for each.
static usbd_status ask_usb_device(usbd_device *dev, std::uint8_t type, std::uint8_t code,
                                  unsigned value = 0, unsigned index = 0, unsigned length = 0,
                                  void *data = nullptr)
{
    usb_device_request request;
    request.bmRequestType = type;
    request.bRequest = code;
    request.wValue = std::uint16_t(value);
    request.wIndex = std::uint16_t(index);
    request.wLength = std::uint16_t(length);
    return usbd_do_request(dev, &request, data);
}

static usbd_status get_descriptor(usbd_device *dev, int type, int index, int length, void *buffer)
{
    // The device descriptor is always read from the device: its numbers are what the quirk is
    // found by. The test of the type comes first, so `ud_quirks` need not be set yet for that one
    // read.
    if (type != UDESC_DEVICE && (dev->ud_quirks->uq_flags & USBQ_FAKE_DESC))
        return usbd_get_desc_fake(dev, type, index, length, buffer);
    // Type in the high byte, number in the low: configuration descriptor 1 is 0x0201.
    return ask_usb_device(dev, UT_READ_DEVICE, UR_GET_DESCRIPTOR, type << 8 | index, 0, length,
                          buffer);
}

usbd_status usbd_get_desc(usbd_device *dev, int type, int index, int length, void *buffer)
{
    return get_descriptor(dev, type, index, length, buffer);
}

// The first 8 bytes end with the packet size of the default pipe, and 8 is the smallest such size,
// so this much can be read before the size is known. The rest of `result` is left as it was.
usbd_status usbd_get_initial_ddesc(usbd_device *dev, usb_device_descriptor *result)
{
    constexpr int FIRST = 8;
    usb_device_request request = {UT_READ_DEVICE, UR_GET_DESCRIPTOR, UDESC_DEVICE << 8, 0, FIRST};
    char buffer[64];
    int length;
    if (usbd_status err = usbd_do_request_len(dev, &request, sizeof(buffer), buffer, USBD_SHORT_OK,
                                              &length, USBD_DEFAULT_TIMEOUT))
        return err;
    // USBD_SHORT_OK lets a shorter answer pass as success, so the count has to be checked before
    // the copy.
    if (length < FIRST)
        return USBD_SHORT_XFER;
    memcpy(static_cast<void *>(result), buffer, FIRST);
    return USBD_NORMAL_COMPLETION;
}

usbd_status usbd_get_device_desc(usbd_device *dev, usb_device_descriptor *result)
{
    return get_descriptor(dev, UDESC_DEVICE, 0, sizeof(*result), result);
}

// Fetches only the fixed head. Its `wTotalLength` tells the caller how large a buffer
// `usbd_get_config_desc_full` needs.
usbd_status usbd_get_config_desc(usbd_device *dev, int index, usb_config_descriptor *result)
{
    if (usbd_status err = get_descriptor(dev, UDESC_CONFIG, index, sizeof(*result), result))
        return err;
    return result->bDescriptorType == UDESC_CONFIG ? USBD_NORMAL_COMPLETION : USBD_INVAL;
}

usbd_status usbd_get_config_desc_full(usbd_device *dev, int index, void *buffer, int size)
{
    return get_descriptor(dev, UDESC_CONFIG, index, size, buffer);
}

// Works in two steps like the configuration: this head gives the total length for the full read.
usbd_status usbd_get_bos_desc(usbd_device *dev, int index, usb_bos_descriptor *result)
{
    if (usbd_status err = get_descriptor(dev, UDESC_BOS, index, sizeof(*result), result))
        return err;
    return result->bDescriptorType == UDESC_BOS ? USBD_NORMAL_COMPLETION : USBD_INVAL;
}

usbd_status usbd_get_bos_desc_full(usbd_device *dev, int index, void *buffer, int size)
{
    return get_descriptor(dev, UDESC_BOS, index, size, buffer);
}

usbd_status usbd_get_device_status(usbd_device *dev, usb_status *status)
{
    return ask_usb_device(dev, UT_READ_DEVICE, UR_GET_STATUS, 0, 0, sizeof(*status), status);
}

usbd_status usbd_get_config(usbd_device *dev, std::uint8_t *value)
{
    return ask_usb_device(dev, UT_READ_DEVICE, UR_GET_CONFIG, 0, 0, 1, value);
}

// `value` is the number the configuration descriptor carries, not its position among the
// configurations.
usbd_status usbd_set_config(usbd_device *dev, int value)
{
    return ask_usb_device(dev, UT_WRITE_DEVICE, UR_SET_CONFIG, value);
}

// Tells only the device; what the host has recorded as its address is not changed here.
usbd_status usbd_set_address(usbd_device *dev, int address)
{
    return ask_usb_device(dev, UT_WRITE_DEVICE, UR_SET_ADDRESS, address);
}

// The endpoint goes into `wIndex` as an address, with the direction in bit 7, as in 0x81.
usbd_status usbd_clear_endpoint_feature(usbd_device *dev, int endpoint, int feature)
{
    return ask_usb_device(dev, UT_WRITE_ENDPOINT, UR_CLEAR_FEATURE, feature, endpoint);
}

usbd_status usbd_get_hub_status(usbd_device *dev, usb_hub_status *status)
{
    return ask_usb_device(dev, UT_READ_CLASS_DEVICE, UR_GET_STATUS, 0, 0, sizeof(*status), status);
}

usbd_status usbd_clear_hub_feature(usbd_device *dev, int feature)
{
    return ask_usb_device(dev, UT_WRITE_CLASS_DEVICE, UR_CLEAR_FEATURE, feature);
}

usbd_status usbd_set_hub_feature(usbd_device *dev, int feature)
{
    return ask_usb_device(dev, UT_WRITE_CLASS_DEVICE, UR_SET_FEATURE, feature);
}

usbd_status usbd_get_port_status(usbd_device *dev, int port, usb_port_status *status)
{
    return ask_usb_device(dev, UT_READ_CLASS_OTHER, UR_GET_STATUS, 0, port, sizeof(*status),
                          status);
}

// The value 2 selects the extended status, which is longer than the one the plain request, with
// value 0, returns.
usbd_status usbd_get_port_status_ext(usbd_device *dev, int port, usb_port_status_ext *status)
{
    return ask_usb_device(dev, UT_READ_CLASS_OTHER, UR_GET_STATUS, 2, port, sizeof(*status),
                          status);
}

usbd_status usbd_clear_port_feature(usbd_device *dev, int port, int feature)
{
    return ask_usb_device(dev, UT_WRITE_CLASS_OTHER, UR_CLEAR_FEATURE, feature, port);
}

usbd_status usbd_set_port_feature(usbd_device *dev, int port, int feature)
{
    return ask_usb_device(dev, UT_WRITE_CLASS_OTHER, UR_SET_FEATURE, feature, port);
}

// The timeout shares `wIndex` with the port, in the high byte: port 3 with timeout 0x20 becomes
// 0x2003. The port must therefore fit in 8 bits.
usbd_status usbd_set_port_u1_timeout(usbd_device *dev, int port, int timeout)
{
    return usbd_set_port_feature(dev, port | timeout << 8, UHF_PORT_U1_TIMEOUT);
}

usbd_status usbd_set_port_u2_timeout(usbd_device *dev, int port, int timeout)
{
    return usbd_set_port_feature(dev, port | timeout << 8, UHF_PORT_U2_TIMEOUT);
}

usbd_status usbd_get_interface(usbd_interface *iface, std::uint8_t *altsetting)
{
    return ask_usb_device(iface->ui_dev, UT_READ_INTERFACE, UR_GET_INTERFACE, 0,
                          iface->ui_idesc->bInterfaceNumber, 1, altsetting);
}

usbd_status usbd_set_interface(usbd_interface *iface, int altindex)
{
    if (usbd_status err = usbd_iface_lock(iface))
        return err;
    // `altindex` is a position, but the device wants the setting's own number. The interface data
    // are filled in first, so that `ui_idesc` supplies that number for the request.
    usbd_status err = usbd_fill_iface_data(iface->ui_dev, iface->ui_index, altindex);
    if (!err)
        err = ask_usb_device(iface->ui_dev, UT_WRITE_INTERFACE, UR_SET_INTERFACE,
                             iface->ui_idesc->bAlternateSetting, iface->ui_idesc->bInterfaceNumber);
    usbd_iface_unlock(iface);
    return err;
}

// `interface` is the interface's own number, not its position. This does not pass through
// `get_descriptor`, so a quirk's list is not consulted.
usbd_status usbd_get_report_descriptor(usbd_device *dev, int interface, int size, void *buffer)
{
    return ask_usb_device(dev, UT_READ_INTERFACE, UR_GET_DESCRIPTOR, UDESC_REPORT << 8, interface,
                          size, buffer);
}

/* A request of the class of human interface devices. */
static usbd_status ask_hid(usbd_interface *iface, std::uint8_t type, std::uint8_t code, int value,
                           int length = 0, void *data = nullptr)
{
    if (!iface->ui_idesc)
        return USBD_IOERROR;
    return ask_usb_device(iface->ui_dev, type, code, value, iface->ui_idesc->bInterfaceNumber,
                          length, data);
}

// Duration in the high byte, report in the low.
usbd_status usbd_set_idle(usbd_interface *iface, int duration, int id)
{
    return ask_hid(iface, UT_WRITE_CLASS_INTERFACE, UR_SET_IDLE, duration << 8 | id);
}

usbd_status usbd_get_protocol(usbd_interface *iface, std::uint8_t *protocol)
{
    return ask_hid(iface, UT_READ_CLASS_INTERFACE, UR_GET_PROTOCOL, 0, 1, protocol);
}

usbd_status usbd_set_protocol(usbd_interface *iface, int protocol)
{
    return ask_hid(iface, UT_WRITE_CLASS_INTERFACE, UR_SET_PROTOCOL, protocol);
}

// Type and number share the value: type 2 with report 1 is 0x0201.
usbd_status usbd_set_report(usbd_interface *iface, int type, int id, void *data, int length)
{
    return ask_hid(iface, UT_WRITE_CLASS_INTERFACE, UR_SET_REPORT, type << 8 | id, length, data);
}

usbd_status usbd_get_report(usbd_interface *iface, int type, int id, void *data, int length)
{
    return ask_hid(iface, UT_READ_CLASS_INTERFACE, UR_GET_REPORT, type << 8 | id, length, data);
}

// Searches from the end of the interface's descriptor to the end of the configuration. The result
// points into `ud_cdesc`, so it must not be freed and lasts only as long as that does.
usb_hid_descriptor *usbd_get_hid_descriptor(usbd_interface *iface)
{
    const usb_interface_descriptor *idesc = iface->ui_idesc;
    const usb_config_descriptor *cdesc = iface->ui_dev->ud_cdesc;
    if (!idesc || !cdesc)
        return nullptr;

    auto *at = reinterpret_cast<const std::uint8_t *>(idesc) + idesc->bLength;
    auto *end = reinterpret_cast<const std::uint8_t *>(cdesc) + cdesc->wTotalLength;
    while (end - at > 8) {
        // The lengths come from the device. Refusing short ones keeps a zero from looping forever,
        // and the second test keeps the walk within the configuration.
        if (at[0] < sizeof(usb_hid_descriptor) || at[0] > end - at)
            return nullptr;
        if (at[1] == UDESC_HID)
            return reinterpret_cast<usb_hid_descriptor *>(const_cast<std::uint8_t *>(at));
        // From here on, descriptors belong to the next interface or setting.
        if (at[1] == UDESC_INTERFACE)
            return nullptr;
        at += at[0];
    }
    return nullptr;
}

// Takes the size from the HID descriptor, then allocates and reads that much. On success the
// caller owns the buffer and needs `*size` to free it.
usbd_status usbd_read_report_desc(usbd_interface *iface, void **result, int *size)
{
    if (!iface->ui_idesc)
        return USBD_INVAL;
    const usb_hid_descriptor *hid = usbd_get_hid_descriptor(iface);
    if (!hid)
        return USBD_IOERROR;
    *size = hid->wReportLength;
    // An empty report is refused before anything is allocated.
    if (*size == 0)
        return USBD_INVAL;

    *result = kmem_alloc(*size, KM_SLEEP);
    const usbd_status err = usbd_get_report_descriptor(
        iface->ui_dev, iface->ui_idesc->bInterfaceNumber, *size, *result);
    if (err) {
        kmem_free(*result, *size);
        *result = nullptr;
    }
    return err;
}

// `*size` is the number of bytes wanted on entry and the number moved on return, even after an
// error. The transfer must have been created on `pipe`, which is used here only to clear the halt.
usbd_status usbd_bulk_transfer(usbd_xfer *xfer, usbd_pipe *pipe, unsigned flags,
                               std::uint32_t timeout, void *buffer, std::uint32_t *size)
{
    usbd_setup_xfer(xfer, nullptr, buffer, *size, flags, timeout, nullptr);
    const usbd_status err = usbd_sync_transfer_sig(xfer);
    *size = xfer->ux_actlen;
    // Any error leads here, a timeout or a signal included, not just a stall.
    if (err)
        usbd_clear_endpoint_stall(pipe);
    return err;
}

// The transfer already belongs to its pipe, so the same steps serve for interrupt endpoints.
usbd_status usbd_intr_transfer(usbd_xfer *xfer, usbd_pipe *pipe, unsigned flags,
                               std::uint32_t timeout, void *buffer, std::uint32_t *size)
{
    return usbd_bulk_transfer(xfer, pipe, flags, timeout, buffer, size);
}
