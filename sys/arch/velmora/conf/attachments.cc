/* The drivers that are built, the ways in which they attach, and devices without hardware. */
#include "arch/mips/atheros/arbus.h"
#include "arch/mips/atheros/arpci.h"
#include "arch/mips/atheros/com_arbus.h"
#include "arch/mips/atheros/ehci_arbus.h"
#include "arch/mips/atheros/ohci_arbus.h"
#include "arch/mips/atheros/wdog.h"
#include "arch/velmora/conf/conf.h"
#include "arch/velmora/cpu_device.h"
#include "arch/velmora/mainbus.h"
#include "dev/cpuctl.h"
#include "dev/pty/pty.h"
#include "dev/scsi/bus.h"
#include "dev/scsi/sd.h"
#include "dev/usb/usb.h"
#include "net/carp/carp.h"
#include "net/interface/loop.h"

// The null pointer ends the list. Each driver here also has an entry of the same name in
// `cfattachinit`, so a new driver has to be added to both.
constinit cfdriver *const cfdriver_list_initial[] = {
    &mainbus_cd, &cpu_cd,   &wdog_cd,    &arbus_cd, &com_cd,   &ehci_cd,   &ohci_cd, &usb_cd,
    &uhub_cd,    &umass_cd, &scsibus_cd, &sd_cd,    &arpci_cd, &arpcie_cd, &pci_cd,  nullptr,
};

// Makes one static array for each distinct set of attachments, so that the table below can name
// them in place. For uhub it holds two pointers and the null that ends them.
template <cfattach *...Attachments>
static constexpr cfattach *const attachments[] = {Attachments..., nullptr};

// Ties a driver's name to the ways in which it can attach; the empty entry ends the table.
constinit const cfattachinit_entry cfattachinit[] = {
    {"mainbus", attachments<&mainbus_ca>}, {"cpu", attachments<&cpu_ca>},
    {"wdog", attachments<&wdog_ca>},       {"arbus", attachments<&arbus_ca>},
    {"arpci", attachments<&arpci_ca>},     {"arpcie", attachments<&arpcie_ca>},
    {"pci", attachments<&pci_ca>},         {"com", attachments<&com_arbus_ca>},
    {"ehci", attachments<&ehci_arbus_ca>}, {"ohci", attachments<&ohci_arbus_ca>},
    {"usb", attachments<&usb_ca>},         {"uhub", attachments<&uhub_ca, &uroothub_ca>},
    {"umass", attachments<&umass_ca>},     {"scsibus", attachments<&scsibus_ca>},
    {"sd", attachments<&sd_ca>},           {},
};

// Devices without hardware have no entry in a board's table: their attach functions are listed
// here.
constinit const pdevinit_entry pdevinit[] = {
    {cpuctlattach, 1}, {carpattach, 1}, {loopattach, 1}, {ptyattach, 1}, {},
};
