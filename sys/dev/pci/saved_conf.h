/* What a function forgets when it loses power, and has to be told again. */
#pragma once

#include <cstdint>

struct pci_chipset_tag;

struct pci_saved_conf {
    std::uint32_t reg[16]; /* the header */
    std::uint32_t pcix_cmd;
    std::uint16_t express[6]; /* its control registers, as saved_conf.cc lists them */
    std::uint32_t msi_ctl;
    std::uint32_t msi_addr_lo;
    std::uint32_t msi_addr_hi;
    std::uint32_t msi_data;
    std::uint32_t msi_mask;
    std::uint32_t msix_ctl;
};

extern "C" {
void pci_conf_capture(const pci_chipset_tag *, std::uint32_t tag, pci_saved_conf *);
void pci_conf_restore(const pci_chipset_tag *, std::uint32_t tag, const pci_saved_conf *);
}
