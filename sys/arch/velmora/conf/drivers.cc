/*
 * Defines the drivers that the boards' tables name, the interfaces they offer and the places where
 * a child may sit. The macros build constant records: an interface has a name and locators, a
 * driver has a list of interfaces, and a place joins an interface to a driver by their names.
 */
#include "arch/velmora/conf/conf.h"
#include "dev/pci/pci.h"

// INTERFACE(scsibus, ...) with two locators makes an array of two and the record {"scsibus", 2,
// scsibus_locators}.
#define INTERFACE(name, ...)                                                                       \
    static constexpr cflocdesc name##_locators[] = {__VA_ARGS__};                                  \
    static constexpr cfiattrdata name##_iattr = {#name, std::size(name##_locators), name##_locators}
#define PLAIN_INTERFACE(name) static constexpr cfiattrdata name##_iattr = {#name, 0, nullptr}
// The default is given both as text and as a number, and is the value that `anywhere` holds.
#define LOCATOR(name)         {name, "-1", -1}

PLAIN_INTERFACE(com);
PLAIN_INTERFACE(mainbus);
PLAIN_INTERFACE(usbus);
PLAIN_INTERFACE(usbroothubif);
PLAIN_INTERFACE(atapi);
INTERFACE(arbus, LOCATOR("addr"));
INTERFACE(pcibus, LOCATOR("bus"));
INTERFACE(pci, LOCATOR("dev"), LOCATOR("function"));
INTERFACE(scsi, LOCATOR("channel"));
INTERFACE(scsibus, LOCATOR("target"), LOCATOR("lun"));
// Six locators are the most that an interface has here, and `anywhere` has room for just that
// many.
INTERFACE(usbdevif, LOCATOR("port"), LOCATOR("configuration"), LOCATOR("interface"),
          LOCATOR("vendor"), LOCATOR("product"), LOCATOR("release"));
INTERFACE(usbifif, LOCATOR("port"), LOCATOR("configuration"), LOCATOR("interface"),
          LOCATOR("vendor"), LOCATOR("product"), LOCATOR("release"));

// The null that ends the list follows the arguments directly, so a list that is not empty must
// bring its own last comma.
#define DRIVER(name, kind, ...)                                                                    \
    static constexpr const cfiattrdata *const name##_interfaces[] = {__VA_ARGS__ nullptr};         \
    constinit cfdriver name##_cd = {                                                               \
        .cd_name = #name, .cd_class = kind, .cd_attrs = name##_interfaces}

DRIVER(com, DV_TTY, &com_iattr, );
DRIVER(ehci, DV_DULL, &usbus_iattr, );
DRIVER(ohci, DV_DULL, &usbus_iattr, );
DRIVER(mainbus, DV_DULL, &mainbus_iattr, );
DRIVER(cpu, DV_DULL);
DRIVER(wdog, DV_DULL);
DRIVER(arbus, DV_DULL, &arbus_iattr, );
DRIVER(arpci, DV_DULL, &pcibus_iattr, );
DRIVER(arpcie, DV_DULL, &pcibus_iattr, );
DRIVER(pci, DV_DULL, &pci_iattr, );
DRIVER(scsibus, DV_DULL, &scsibus_iattr, );
DRIVER(sd, DV_DISK);
DRIVER(usb, DV_DULL, &usbroothubif_iattr, );
DRIVER(uhub, DV_DULL, &usbifif_iattr, &usbdevif_iattr, );
DRIVER(umass, DV_DULL, &atapi_iattr, &scsi_iattr, );

// The first name must be that of an interface which the second, the driver, lists above. These are
// plain strings, so the compiler does not notice a mismatch.
constinit const cfparent at_arbus = {"arbus", "arbus", DVUNIT_ANY};
constinit const cfparent at_mainbus = {"mainbus", "mainbus", DVUNIT_ANY};
constinit const cfparent at_arpci = {"pcibus", "arpci", DVUNIT_ANY};
constinit const cfparent at_arpcie = {"pcibus", "arpcie", DVUNIT_ANY};
constinit const cfparent at_umass = {"scsi", "umass", DVUNIT_ANY};
constinit const cfparent at_scsibus = {"scsibus", "scsibus", DVUNIT_ANY};
constinit const cfparent at_ehci = {"usbus", "ehci", DVUNIT_ANY};
constinit const cfparent at_ohci = {"usbus", "ohci", DVUNIT_ANY};
constinit const cfparent at_usb = {"usbroothubif", "usb", DVUNIT_ANY};
// A hub behind a hub and a storage device use different interfaces of the same driver.
constinit const cfparent hub_at_uhub = {"usbdevif", "uhub", DVUNIT_ANY};
constinit const cfparent umass_at_uhub = {"usbifif", "uhub", DVUNIT_ANY};
