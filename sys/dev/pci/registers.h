/*
 * What every function's configuration space has in common. Registers are words, read and written
 * whole; where a word holds several fields, the masks say which bits.
 */
#pragma once

#include <cstdint>

enum : int {
    PCI_ID = 0x00,      /* the vendor, and above it the product */
    PCI_COMMAND = 0x04, /* and above it the status */
    PCI_CLASS = 0x08,   /* class, subclass, interface, revision, from the top */
    PCI_HEADER = 0x0c,  /* self-test, header type, latency, cache line size */
    PCI_BAR = 0x10,     /* the first address register */
    PCI_CARDBUS_CAPABILITIES = 0x14,
    PCI_BAR_LAST = 0x24,
    PCI_SUBSYSTEM = 0x2c,
    PCI_ROM = 0x30,
    PCI_CAPABILITIES = 0x34,
    PCI_INTERRUPT = 0x3c, /* the pin, and below it the line */
    PCI_EXTENDED = 0x100, /* the first extended capability */
    PCI_SPACE_SIZE = 0x1000,
};

enum : std::uint32_t {
    PCI_COMMAND_IO = 0x1,
    PCI_COMMAND_MEM = 0x2,
    PCI_COMMAND_MASTER = 0x4,
    PCI_STATUS_CAPABILITIES = 0x00100000, /* there is a list of them */
    PCI_MULTIFUNCTION = 0x00800000,       /* of the header's word */

    PCI_BAR_IO = 0x1,
    PCI_BAR_MEM_TYPE = 0x6,
    PCI_BAR_MEM_32 = 0x0,
    PCI_BAR_MEM_1M = 0x2,
    PCI_BAR_MEM_64 = 0x4,
    PCI_BAR_PREFETCHABLE = 0x8,
    PCI_ROM_ENABLE = 0x1,
};

/* Standard capabilities. */
enum : unsigned {
    PCI_CAP_POWER = 0x01,
    PCI_CAP_VPD = 0x03,
    PCI_CAP_MSI = 0x05,
    PCI_CAP_PCIX = 0x07,
    PCI_CAP_HYPERTRANSPORT = 0x08,
    PCI_CAP_EXPRESS = 0x10,
    PCI_CAP_MSIX = 0x11,
    PCI_CAP_EA = 0x14,
};

/* What a PCI Express function is, from the first word of that capability. */
enum pci_port : unsigned {
    PCI_PORT_ENDPOINT = 0,
    PCI_PORT_LEGACY_ENDPOINT = 1,
    PCI_PORT_ROOT = 4,
    PCI_PORT_UPSTREAM = 5,
    PCI_PORT_DOWNSTREAM = 6,
    PCI_PORT_TO_PCI = 7,
    PCI_PORT_FROM_PCI = 8,
    PCI_PORT_INTEGRATED = 9,
    PCI_PORT_EVENT_COLLECTOR = 10,
};

constexpr unsigned pci_vendor(std::uint32_t id)
{
    return id & 0xffff;
}
constexpr unsigned pci_product(std::uint32_t id)
{
    return id >> 16;
}
constexpr unsigned pci_header_type(std::uint32_t header)
{
    return header >> 16 & 0x7f;
}
constexpr pci_port pci_port_type(std::uint32_t express)
{
    return pci_port(express >> 20 & 0xf);
}
constexpr unsigned pci_express_version(std::uint32_t express)
{
    return express >> 16 & 0xf;
}
/* Nobody answers, or nobody says who. */
constexpr bool pci_absent(std::uint32_t id)
{
    return pci_vendor(id) == 0xffff || pci_vendor(id) == 0;
}
