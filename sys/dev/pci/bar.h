/*
 * The windows through which functions show their registers and memory. Most functions have
 * address registers, whose writable bits tell the window's size; others have fixed windows, which
 * a capability lists (Enhanced Allocation).
 *
 * A window's type is PCI_BAR_IO, or one of PCI_BAR_MEM_*.
 */
#pragma once

#include "dev/pci/pci.h"

struct pci_window {
    bus_addr_t base;
    bus_size_t size;
    int map_flags;
};

/* An entry of the list of fixed windows. Registers of upper halves are 0 where there are none. */
struct pci_ea_decoded {
    int entry_reg;
    int base_reg;
    int base_hi_reg;
    int maxoff_reg;
    int maxoff_hi_reg;
    std::uint32_t dw0;
    std::uint32_t base_raw;
    std::uint32_t base_hi_raw;
    std::uint32_t maxoff_raw;
    std::uint32_t maxoff_hi_raw;
    bus_addr_t base;
    bus_size_t maxoff; /* of the last word */
    unsigned bei;      /* the address register that it stands for */
    unsigned primary_props;
    unsigned secondary_props;
    bool base_is_64;
    bool maxoff_is_64;
    bool enabled;
    bool writable;
};

/* A part of a window that a driver wants to use. Size 0: all of it. */
struct pci_submap {
    int reg;
    std::uint32_t type;
    int map_flags;
    bus_size_t size;
    bus_size_t offset;
};

struct pci_mapping {
    const bus_space_tag *tag;
    bus_space_handle handle;
    bus_addr_t base;
    bus_size_t size;
};

struct pci_rom_image {
    bus_space_handle handle;
    bus_size_t size;
};

extern "C" {
extern bool pci_mapreg_map_enable_decode; /* a driver that maps a window has it switched on */

std::uint32_t pci_mapreg_type(const pci_chipset_tag *, pci_tag, int reg);
/*
 * The bits of an address register that can be written. `decoding` (of the command) rests so long.
 */
std::uint32_t pci_mapreg_mask(const pci_chipset_tag *, pci_tag, int reg, std::uint32_t decoding);
/* Whether there is anything behind an address register. The type may be null. */
bool pci_mapreg_probe(const pci_chipset_tag *, pci_tag, int reg, std::uint32_t *type);

/* These answer 0, or 1 when there is no such window. */
int pci_mapreg_info(const pci_chipset_tag *, pci_tag, int reg, std::uint32_t type, pci_window *);
int pci_mem_find(const pci_chipset_tag *, pci_tag, int reg, std::uint32_t type, pci_window *);
int pci_io_find(const pci_chipset_tag *, pci_tag, int reg, pci_window *);
int pci_ea_find(const pci_chipset_tag *, pci_tag, int capability, int reg, std::uint32_t type,
                pci_window *, pci_ea_decoded *);

int pci_mapreg_map(const pci_child_args *, int reg, std::uint32_t type, int map_flags,
                   pci_mapping *);
int pci_mapreg_submap(const pci_child_args *, const pci_submap *, pci_mapping *);

/* The image of a certain kind that a mapped ROM has for the function. */
int pci_find_rom(const pci_child_args *, const pci_mapping *rom, unsigned code_type,
                 pci_rom_image *);
}
