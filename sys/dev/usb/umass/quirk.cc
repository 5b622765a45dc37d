/*
 * Tells, by vendor and product number, how some mass-storage devices are to be treated
 * differently: with another wire protocol or command set, with flags for this driver or the SCSI
 * layer, or with another match value. umass_lookup searches a constant table and returns a pointer
 * into it, which nobody may free or change. An entry can also name functions for its device: the
 * init functions send it a request and return the result, while the fixup only corrects the softc.
 * The lookup itself runs none of them.
 */
#include "dev/usb/umass/quirk.h"
#include "dev/scsi/scsipi.h"
#include "dev/usb/device/quirk.h"
#include "dev/usb/device/request.h"
#include <array>

static usbd_status umass_init_insystem(umass_softc *sc, const usb_interface_descriptor &)
{
    return usbd_set_interface(sc->sc_iface, 1);
}

// Only the success of the request matters: the two bytes read, as many as wLength asks for, are
// dropped.
static usbd_status umass_init_shuttle(umass_softc *sc, const usb_interface_descriptor &)
{
    usb_device_request request = {UT_READ_VENDOR_DEVICE, 1, 0, 0, 2};
    request.wIndex = std::uint16_t(sc->sc_ifaceno);
    std::uint8_t status[2];
    return usbd_do_request(sc->sc_udev, &request, status);
}

// Devices with another subclass keep the command set they already have.
static void umass_fixup_sony(umass_softc *sc, const usb_interface_descriptor &id)
{
    if (id.bInterfaceSubClass == 0xff)
        sc->sc_cmd = UMASS_CPROTO_RBC;
}

static constexpr int VENDOR_MATCH = 11, EXACT_MATCH = 13;

// An empty wire or command set leaves that field zero, and functions left out at the end are null.
// The entry of umass_fixup_sony needs its {} before it to skip uq_init. An entry may differ in its
// match value alone, as 0x40bb, 0x0a09 does.
static constexpr umass_quirk umass_quirks[] = {
    {0x05ab, 0x081a, UMASS_WPROTO_CBI, UMASS_CPROTO_ATAPI, 0, 0, EXACT_MATCH, umass_init_insystem},
    {0x04e6, 0x0001, UMASS_WPROTO_CBI_I, UMASS_CPROTO_ATAPI, 0, 0, EXACT_MATCH, umass_init_shuttle},
    {0x07b4, 0x0102, {}, {}, UMASS_QUIRK_WRONG_CSWSIG, 0, VENDOR_MATCH},
    {0x04ce, 0x0002, {}, {}, UMASS_QUIRK_WRONG_CSWTAG, 0, VENDOR_MATCH},
    {0x04e6, 0x0325, {}, {}, UMASS_QUIRK_WRONG_CSWTAG, 0, VENDOR_MATCH},
    {0x054c, 0x0010, {}, {}, UMASS_QUIRK_RBC_PAD_TO_12, 0, VENDOR_MATCH, {}, umass_fixup_sony},
    {0x054c, 0x006d, {}, UMASS_CPROTO_UFI, 0, 0, VENDOR_MATCH},
    {0x054c, 0x0298, UMASS_WPROTO_BBB, {}, UMASS_QUIRK_NOGETMAXLUN, 0, VENDOR_MATCH},
    {0x08ec, 0x0010, {}, {}, 0, PQUIRK_NOBIGMODESENSE, VENDOR_MATCH},
    {0x08ec, 0x0011, {}, {}, 0, PQUIRK_NOBIGMODESENSE, VENDOR_MATCH},
    {0x08ec, 0x0012, {}, {}, 0, PQUIRK_NOBIGMODESENSE, VENDOR_MATCH},
    {0x066f, 0x8134, {}, {}, 0, PQUIRK_NODOORLOCK | PQUIRK_NOSYNCCACHE, EXACT_MATCH},
    {0x066f, 0x8008, {}, {}, 0, PQUIRK_NODOORLOCK | PQUIRK_NOSYNCCACHE, EXACT_MATCH},
    {0x066f, 0x8009, {}, {}, 0, PQUIRK_NODOORLOCK | PQUIRK_NOSYNCCACHE, EXACT_MATCH},
    {0x0471, 0x016a, {}, {}, 0, PQUIRK_NODOORLOCK | PQUIRK_NOSYNCCACHE, EXACT_MATCH},
    {0x041e, 0x4106, {}, {}, 0, PQUIRK_NODOORLOCK | PQUIRK_NOSYNCCACHE, EXACT_MATCH},
    {0x4102, 0x1101, {}, {}, 0, PQUIRK_NODOORLOCK, EXACT_MATCH},
    {0x4102, 0x1103, {}, {}, 0, PQUIRK_NODOORLOCK, EXACT_MATCH},
    {0x4102, 0x1105, {}, {}, 0, PQUIRK_NODOORLOCK, EXACT_MATCH},
    {0x0492, 0x0140, {}, {}, 0, PQUIRK_NOSYNCCACHE, EXACT_MATCH},
    {0x0781, 0x5530, {}, {}, 0, PQUIRK_NOSYNCCACHE, EXACT_MATCH},
    {0x0781, 0x7433, {}, {}, 0, PQUIRK_NOSYNCCACHE, EXACT_MATCH},
    {0x0951, 0x1625, {}, {}, 0, PQUIRK_NODOORLOCK, EXACT_MATCH},
    {0x0951, 0x1642, {}, {}, 0, PQUIRK_NODOORLOCK, EXACT_MATCH},
    {0x0951, 0x1624, {}, {}, 0, PQUIRK_NODOORLOCK, EXACT_MATCH},
    {0x0951, 0x162c, {}, {}, 0, PQUIRK_NODOORLOCK, EXACT_MATCH},
    {0x0930, 0x6544, {}, {}, 0, PQUIRK_NODOORLOCK, EXACT_MATCH},
    {0x03f0, 0x3307, {}, {}, 0, PQUIRK_NODOORLOCK, EXACT_MATCH},
    {0x40bb, 0x0a09, {}, {}, 0, 0, EXACT_MATCH},
    {0x058f, 0x6366, {}, {}, 0, PQUIRK_NOSYNCCACHE, EXACT_MATCH},
};

// The search sees the table as plain memory with a stride of one entry and knows nothing of
// umass_quirk, so vendor and product must stay its first members.
const umass_quirk *umass_lookup(std::uint16_t vendor, std::uint16_t product)
{
    return static_cast<const umass_quirk *>(usb_match_device(
        umass_quirks, std::size(umass_quirks), sizeof(umass_quirks[0]), vendor, product));
}
