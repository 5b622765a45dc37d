/* What the RB433UAH board is expected to have. */
#include "arch/velmora/conf/conf.h"
#include "dev/ic/com.h"

// The mainbus entry has to stay first, as `cfroots` refers to it by index. Disks are reached
// through a chain: ohci, usb, uhub, umass, scsibus and sd.
constinit cfdata board_cfdata[] = {
    {"mainbus", "mainbus", 0, FSTATE_NOTFOUND, nullptr, 0, nullptr},
    only_one("cpu", &at_mainbus),
    only_one("wdog", &at_mainbus),
    only_one("arbus", &at_mainbus),
    any_number("com", "com_arbus", &at_arbus),
    any_number("ohci", "ohci_arbus", &at_arbus),
    any_number("usb", "usb", &at_ohci),
    any_number("uhub", "uroothub", &at_usb),
    any_number("uhub", "uhub", &hub_at_uhub),
    any_number("umass", "umass", &umass_at_uhub),
    any_number("scsibus", "scsibus", &at_umass),
    any_number("sd", "sd", &at_scsibus),
    any_number("arpci", "arpci", &at_arbus),
    any_number("pci", "pci", &at_arpci),
    {},
};

// Entry 0 is the only one without a parent, so the tree starts there; -1 ends the list.
constinit const std::int16_t cfroots[] = {0, -1};

constinit const com_configuration board_com = {.tolerance = 30, .look_for_16650 = false};
