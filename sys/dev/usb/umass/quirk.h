/* Mass-storage devices that need something special, by vendor and product. */
#pragma once

#include "dev/usb/umass/umass.h"

struct umass_quirk {
    std::uint16_t uq_vendor;
    std::uint16_t uq_product;
    umass_wire uq_wire; /* instead of what the interface says, like the next */
    umass_command_set uq_cmd;
    unsigned uq_flags;
    unsigned uq_busquirks; /* for the SCSI layer */
    int uq_match;          /* UMASS_QUIRK_USE_DEFAULTMATCH: as any other */
    usbd_status (*uq_init)(umass_softc *, const usb_interface_descriptor &); /* or null */
    void (*uq_fixup)(umass_softc *, const usb_interface_descriptor &);       /* or null */
};
inline constexpr int UMASS_QUIRK_USE_DEFAULTMATCH = -1;

extern "C" const umass_quirk *umass_lookup(std::uint16_t vendor, std::uint16_t product);
