/*
 * Requests of the device "pci": one node for each bus, for programs that look at cards. Registers
 * are words, at multiples of 4.
 */
#pragma once

#include <cstdint>

struct pcibus_info {
    std::uint32_t bus;
    std::uint32_t maxdevs;
};

struct pcibus_conf_req {
    std::uint32_t bus;
    std::uint32_t device;
    std::uint32_t function;
    std::uint32_t reg;
    std::uint32_t value;
};

struct pcibus_driver_req {
    std::uint32_t device;
    std::uint32_t function;
    char name[16]; /* such as "com0" */
};

struct pcibus_driver_on_bus_req {
    std::uint32_t bus;
    std::uint32_t device;
    std::uint32_t function;
    char name[16];
};

struct pcidev_conf_req {
    std::uint32_t reg;
    std::uint32_t value;
};

static_assert(sizeof(pcibus_info) == 8 && sizeof(pcibus_conf_req) == 20);
static_assert(sizeof(pcibus_driver_req) == 24 && sizeof(pcibus_driver_on_bus_req) == 28);

enum : std::uint32_t {
    PCIBUS_READ_CONF = 0xc0145002,
    PCIBUS_WRITE_CONF = 0x80145003, /* needs a descriptor for writing */
    PCIBUS_GET_INFO = 0x40085004,
    PCIBUS_GET_DRIVER = 0xc0185005, /* ENXIO: the function has none */
    PCIBUS_GET_DRIVER_ON_BUS = 0xc01c5005,

    /* On the node of a card itself, where its driver has them. */
    PCIDEV_READ_CONF = 0xc0085000,
    PCIDEV_WRITE_CONF = 0x80085001,
};
