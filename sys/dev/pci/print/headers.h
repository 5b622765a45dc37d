/* The part of the header that depends on what a function is: a device, or a bridge. */
#pragma once

#include "dev/pci/pci.h"
#include "dev/pci/print/lines.h"

struct pci_header_row {
    const char *name;
    unsigned end;
    void (*printer)(const pci_chipset_tag *, pci_tag, const pci_snapshot *);
};
extern const std::span<const pci_header_row> pci_headers; /* by header type */

inline constexpr const char *pci_activity[] = {"inactive", "active"};
inline constexpr const char *pci_devsel_timing[] = {"fast (0x0)", "medium (0x1)", "slow (0x2)",
                                                    "unknown/reserved (0x3)"};

extern "C" {
void pci_conf_print_type0(const pci_chipset_tag *, pci_tag, const pci_snapshot *);
void pci_conf_print_type1(const pci_chipset_tag *, pci_tag, const pci_snapshot *);
void pci_conf_print_type2(const pci_chipset_tag *, pci_tag, const pci_snapshot *);

/* Answers the register's width in bytes. The label may be null. */
int pci_conf_print_bar(const pci_chipset_tag *, pci_tag, const pci_snapshot *, int reg,
                       const char *label);
void pci_conf_print_ssr(std::uint32_t secondary_status);
}
