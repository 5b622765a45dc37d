/*
 * The drivers that the boards' tables are made of, and the interfaces that they offer to what
 * hangs on them.
 */
#pragma once

#include "dev/switch/conf.h"
#include <array>

extern cfdriver com_cd, ehci_cd, ohci_cd, mainbus_cd, cpu_cd, wdog_cd, arbus_cd, usb_cd, uhub_cd,
    umass_cd, arpci_cd, arpcie_cd;

/* Where an entry may sit: an interface, and the driver that offers it there. */
extern const cfparent at_arbus, at_mainbus, at_umass, at_scsibus, at_ehci, at_ohci, at_usb,
    hub_at_uhub, umass_at_uhub, at_arpci, at_arpcie;

/* An entry that leaves its locators open. */
inline constexpr int anywhere[6] = {-1, -1, -1, -1, -1, -1};

constexpr cfdata any_number(const char *driver, const char *attachment, const cfparent *where)
{
    return {driver, attachment, 0, FSTATE_STAR, anywhere, 0, where};
}
constexpr cfdata only_one(const char *driver, const cfparent *where)
{
    return {driver, driver, 0, FSTATE_NOTFOUND, anywhere, 0, where};
}
