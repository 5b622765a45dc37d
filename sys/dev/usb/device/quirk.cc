/*
 * Looks up how a device departs from the usual by searching a fixed table for its vendor, product
 * and release numbers. The row found gives flags and, for a few devices, a list of ready-made
 * descriptors. The result is read back through `ud_quirks` of the device, which has to be set
 * before a descriptor is taken from the list. The last function is a separate search, over a table
 * that the caller brings.
 */
#include "dev/usb/device/quirk.h"
#include "dev/usb/device/device.h"
#include "kern/base/printf.h"
#include "lib/libkern/string.h"

namespace
{

// Stands for every value in the product and release columns. The vendor column is compared
// literally, so there it has no special meaning.
constexpr std::uint16_t ANY = 0xffff;

// The quirks lie inside the row and the table is never freed, so a pointer to them can be handed
// out and kept.
struct usbd_quirk_entry {
    std::uint16_t idVendor;
    std::uint16_t idProduct;
    std::uint16_t bcdDevice;
    usbd_quirks quirks;
};

// These arrays are copied out back to back, so their order in the list is the order in the answer.
// The copying takes byte 0 as the length and byte 1 as the type; here the lengths add up to 9 + 9
// + 7 + 7 = 32.
constexpr std::uint8_t pn533_configuration[] = {9, 2, 32, 0, 1, 1, 0, 0x80, 50};
constexpr std::uint8_t pn533_interface[] = {9, 4, 0, 0, 2, 0xff, 0xff, 0xff, 0};
constexpr std::uint8_t pn533_out[] = {7, 5, 0x04, 2, 64, 0, 4};
constexpr std::uint8_t pn533_in[] = {7, 5, 0x84, 2, 64, 0, 4};
constexpr const std::uint8_t *desc_pn533[] = {pn533_configuration, pn533_interface, pn533_out,
                                              pn533_in, nullptr};

/* The first row that fits counts. */
constexpr usbd_quirk_entry usb_quirks[] = {
    {0x051d, 0x0002, ANY, {0x4000}},
    {0x051d, 0x0003, ANY, {0x4000}},
    {0x0764, 0x0005, ANY, {0x4000}},
    {0x0764, 0x0501, ANY, {0x4000}},
    {0x0764, 0x0601, ANY, {0x4000}},
    {0x0971, ANY, ANY, {0x4000}},
    {0x0463, 0x0001, ANY, {0x4000}},
    {0x0463, ANY, ANY, {0x4000}},
    {0x04d8, 0x0032, ANY, {0x4000}},
    {0x04d8, 0x0033, ANY, {0x4000}},
    {0x04d8, 0x900a, ANY, {0x4000}},
    {0x09ae, ANY, ANY, {0x4000}},
    {0x1781, 0x083f, ANY, {0x4000}},
    {0x040b, 0x2201, ANY, {0x4000}},
    {0x10c4, 0x8044, ANY, {0x4000}},
    {0x0451, 0xf432, ANY, {0x4000}},
    {0x0765, ANY, ANY, {0x4000}},
    {0x0665, 0x5161, ANY, {0x4000}},
    {0x0458, 0x0001, 0x0100, {0x1}},
    {0x1608, 0x0001, 0x0094, {0x2}},
    {0x04fa, 0x4201, 0x00a2, {0x10}},
    {0x04fa, 0x4201, 0x00a2, {0x100}},
    {0x04d2, 0x0070, 0x0103, {0x10}},
    {0x04d2, 0xff05, 0x0000, {0x40}},
    {0x054c, 0x0154, 0x0000, {0x40}},
    {0x054c, 0x0155, 0x0000, {0x40}},
    {0x0471, 0x0311, ANY, {0x40}},
    {0x046d, 0x08b1, 0x0000, {0x40}},
    {0x046d, 0x08b2, 0x0000, {0x40}},
    {0x046d, 0x08f0, 0x0100, {0x10}},
    {0x05c7, 0x2011, 0x0110, {0x80}},
    {0x0566, 0x2802, 0x0001, {0x80}},
    {0x0870, 0x0001, 0x0100, {0x1000}},
    {0x0474, 0x0701, 0x0000, {0x1000}},
    {0x22b8, 0x2822, 0x0001, {0x1000}},
    {0x0734, 0x4905, 0x0100, {0x1000}},
    {0x0681, 0x0034, 0x0000, {0x1000}},
    {0x0562, 0x0001, 0x0009, {0x400}},
    {0x1527, 0x0201, 0x0100, {0x800}},
    {0x0680, 0x0100, 0x0101, {0x800}},
    {0x047f, 0x0ca1, 0x0004, {0x800}},
    {0x0d8c, 0x013c, ANY, {0x800}},
    {0x03f0, 0x0004, ANY, {0x2000}},
    {0x03f0, 0x0104, ANY, {0x2000}},
    {0x03f0, 0x0204, ANY, {0x2000}},
    {0x03f0, 0x0304, ANY, {0x2000}},
    {0x03f0, 0x0404, ANY, {0x2000}},
    {0x03f0, 0x0504, ANY, {0x2000}},
    {0x03f0, 0x0604, ANY, {0x2000}},
    {0x03f0, 0x0804, ANY, {0x2000}},
    {0x03f0, 0x1104, ANY, {0x2000}},
    {0x0e8d, 0x3329, ANY, {0x8000}},
    {0x0409, 0xefbe, ANY, {0x2000}},
    {0x0409, 0xbef4, ANY, {0x2000}},
    {0x0409, 0xf0be, ANY, {0x2000}},
    {0x0409, 0xf1be, ANY, {0x2000}},
    {0x03f0, 0x0212, ANY, {0x2000}},
    {0x05ac, 0x020f, ANY, {0x20000}},
    {0x05ac, 0x0215, ANY, {0x20000}},
    {0x05ac, 0x1290, ANY, {0x4040}},
    {0x05ac, 0x1291, ANY, {0x4040}},
    {0x05ac, 0x129e, ANY, {0x4040}},
    {0x05ac, 0x1292, ANY, {0x4040}},
    {0x05ac, 0x1294, ANY, {0x4040}},
    {0x066f, 0x3780, ANY, {0x4000}},
    {0x15a2, 0x004f, ANY, {0x4000}},
    {0x15a2, 0x0052, ANY, {0x4000}},
    {0x15a2, 0x0054, ANY, {0x4000}},
    {0x15a2, 0x0061, ANY, {0x4000}},
    {0x15a2, 0x0063, ANY, {0x4000}},
    {0x15a2, 0x0071, ANY, {0x4000}},
    {0x15a2, 0x007d, ANY, {0x4000}},
    {0x15a2, 0x0080, ANY, {0x4000}},
    {0x1fc9, 0x0128, ANY, {0x4000}},
    {0x15a2, 0x0076, ANY, {0x4000}},
    {0x1fc9, 0x0126, ANY, {0x4000}},
    {0x15a2, 0x0041, ANY, {0x4000}},
    {0x15a2, 0x004e, ANY, {0x4000}},
    {0x15a2, 0x006a, ANY, {0x4000}},
    {0x066f, 0x37ff, ANY, {0x4000}},
    {0x1b67, 0x4fff, ANY, {0x4000}},
    {0x0525, 0xb4a4, ANY, {0x4000}},
    {0x1fc9, 0x012b, ANY, {0x4000}},
    {0x1fc9, 0x0134, ANY, {0x4000}},
    {0x1fc9, 0x013e, ANY, {0x4000}},
    {0x3016, 0x1001, ANY, {0x4000}},
    {0x1004, 0x6000, ANY, {0x1000}},
    {0x05c6, 0x3196, ANY, {0x1000}},
    {0x106c, 0x3714, ANY, {0x1000}},
    {0x0803, 0x3095, ANY, {0x10000}},
    {0x04cc, 0x2533, ANY, {0xc0000, desc_pn533}},
    {0x04e6, 0x5591, ANY, {0xc0000, desc_pn533}},
    {0x04e6, 0x5594, ANY, {0xc0000, desc_pn533}},
    {0x04f2, 0x0939, ANY, {0x100000}},
    {0x093a, 0x2510, ANY, {0x100000}},
    {0x046d, 0xc077, ANY, {0x100000}},
    {0x258a, 0x001e, ANY, {0x100000}},
};

} // namespace

// With no flags and a null list, it lets callers read `uq_flags` and `uq_desc` without first
// asking whether a row was found.
constinit const usbd_quirks usbd_no_quirk = {};

static bool fits_quirk(std::uint16_t wanted, std::uint16_t value)
{
    return wanted == ANY || wanted == value;
}

// Goes through the rows in order and does not merge flags, so a row for one product must stand
// before a row for ANY product of that vendor. For 04fa:4201, release 0x00a2 gives 0x10 from the
// earlier of two equal rows; release 0x00a3 fits none and gives `usbd_no_quirk`. The result is
// never null.
const usbd_quirks *usbd_find_quirk(const usb_device_descriptor *d)
{
    for (const usbd_quirk_entry &row : usb_quirks)
        if (row.idVendor == d->idVendor && fits_quirk(row.idProduct, d->idProduct) &&
            fits_quirk(row.bcdDevice, d->bcdDevice))
            return &row.quirks;
    return &usbd_no_quirk;
}

const usbd_quirks *usbd_get_quirks(usbd_device *dev)
{
    // Unlike the search, this can return null, after a message, when there is no device.
    if (!dev) {
        printf("usbd_get_quirks: dev == NULL\n");
        return nullptr;
    }
    return dev->ud_quirks;
}

// Finds the descriptor of `type` with number `index`, then copies it and its followers until
// `length` is used up, the list ends or another of the same type begins. For the 32-byte list, a
// length of 9 gives the configuration alone and 32 gives everything.
usbd_status usbd_get_desc_fake(usbd_device *dev, int type, int index, int length, void *buffer)
{
    const std::uint8_t *const *at = dev->ud_quirks->uq_desc;
    if (!at)
        return USBD_INVAL;
    // `index` goes down only at descriptors of the wanted type, because && skips the right side
    // for others. It thus counts configurations among configurations, from 0.
    for (; *at; at++)
        if ((*at)[1] == type && index-- == 0)
            break;
    if (!*at)
        return USBD_INVAL;

    auto *to = static_cast<std::uint8_t *>(buffer);
    do {
        const int size = (*at)[0];
        // Descriptors are never cut. With a length of 20, two of 9 bytes leave 2, too few for the
        // next 7, so the call fails although 18 bytes are already written.
        if (length < size)
            return USBD_INVAL;
        memcpy(to, *at, size);
        to += size;
        length -= size;
        at++;
    } while (length > 0 && *at && (*at)[1] != type);
    return USBD_NORMAL_COMPLETION;
}

// Rows may be of any structure, as only their size and their first two 16-bit numbers matter. The
// result points into the caller's table, who casts it back to the row type to reach the remaining
// fields.
const void *usb_match_device(const void *table, std::size_t rows, std::size_t row_size,
                             std::uint16_t vendor, std::uint16_t product)
{
    const auto *row = static_cast<const char *>(table);
    for (; rows > 0; rows--, row += row_size) {
        const auto *ids = reinterpret_cast<const std::uint16_t *>(row);
        if (ids[0] == vendor && (ids[1] == product || ids[1] == USB_PRODUCT_ANY))
            return row;
    }
    return nullptr;
}
