/* String descriptors, and what becomes of them as UTF-8. */
#include "dev/usb/device/device.h"
#include "dev/usb/device/quirk.h"
#include "dev/usb/device/request.h"
#include "kern/alloc/kmem.h"
#include "lib/libkern/text.h"

// Asks twice: the 2-byte head tells the length, then the whole is requested with exactly that
// length.
usbd_status usbd_get_string_desc(usbd_device *dev, int index, int language,
                                 usb_string_descriptor *desc, int *size)
{
    constexpr int HEAD = 2;
    usb_device_request request = {UT_READ_DEVICE, UR_GET_DESCRIPTOR, 0, 0, HEAD};
    request.wValue = std::uint16_t(UDESC_STRING << 8 | index);
    request.wIndex = std::uint16_t(language);

    int length;
    if (usbd_status err = usbd_do_request_flags(dev, &request, desc, USBD_SHORT_OK, &length,
                                                USBD_DEFAULT_TIMEOUT))
        return err;
    if (length < HEAD)
        return USBD_SHORT_XFER;
    // The length is the device's word and becomes the size of the next read, so it must not exceed
    // the buffer.
    if (desc->bLength > sizeof(*desc))
        return USBD_INVAL;
    request.wLength = desc->bLength;
    return usbd_do_request_flags(dev, &request, desc, USBD_SHORT_OK, size, USBD_DEFAULT_TIMEOUT);
}

// Writes one to three bytes and returns the place after them: 0xe9 becomes c3 a9, 0x20ac becomes
// e2 82 ac.
static char *put_utf8(char *to, unsigned c)
{
    if (c < 0x80) {
        *to++ = char(c);
    } else if (c < 0x800) {
        *to++ = char(0xc0 | c >> 6);
        *to++ = char(0x80 | (c & 0x3f));
    } else {
        *to++ = char(0xe0 | c >> 12);
        *to++ = char(0x80 | (c >> 6 & 0x3f));
        *to++ = char(0x80 | (c & 0x3f));
    }
    return to;
}

void usb_text_of(const usb_string_descriptor *desc, int size, bool swapped, char *text)
{
    char *end = text;

    // Two bytes of head are not text: a size of 22 gives 10 characters, and a size of 1 gives -1,
    // hence an empty string. A zero ends the text early.
    for (int i = 0; i < size / 2 - 1 && desc->bString[i] != 0; i++) {
        const std::uint16_t c = desc->bString[i];
        end = put_utf8(end, swapped ? bswap16(c) : c);
    }
    *end = '\0';
    silence_controls(text);
}

/* The first language that the device offers; 0: it does not say. */
static std::uint16_t choose_language(usbd_device *dev, usb_string_descriptor *desc)
{
    const usb_device_request request = {UT_READ_DEVICE, UR_GET_DESCRIPTOR, UDESC_STRING << 8, 0,
                                        sizeof(*desc)};
    int size;
    // Below 4 bytes there is no room for a language after the head.
    if (usbd_do_request_flags(dev, &request, desc, USBD_SHORT_OK, &size, USBD_DEFAULT_TIMEOUT) ||
        size < 4)
        return 0;
    return desc->bString[0];
}

usbd_status usbd_get_string0(usbd_device *dev, int index, char *text, bool unicode)
{
    const std::uint32_t quirks = dev->ud_quirks->uq_flags;
    *text = '\0';
    // Descriptors use 0 to say that there is no such string; as a request it would return the
    // languages.
    if (index == 0)
        return USBD_INVAL;
    if (quirks & USBQ_NO_STRINGS)
        return USBD_STALLED;

    auto *desc = kmem_new<usb_string_descriptor>();
    // The choice is kept in the device, so later strings can reuse it.
    if (dev->ud_langid == USBD_NOLANG)
        dev->ud_langid = choose_language(dev, desc);
    int size;
    const usbd_status err = usbd_get_string_desc(dev, index, dev->ud_langid, desc, &size);
    if (!err && unicode)
        usb_text_of(desc, size, quirks & USBQ_STRING_BE, text);
    kmem_delete(desc);
    return err;
}

usbd_status usbd_get_string(usbd_device *dev, int index, char *text)
{
    return usbd_get_string0(dev, index, text, true);
}
