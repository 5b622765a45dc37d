/* The printers of the capabilities, each for the one at an offset of the snapshot. */
#pragma once

#include "dev/pci/print/lines.h"

using pci_capability_printer = void (*)(const pci_snapshot *, unsigned at);

/* A kind of capability; the printer may be null. */
struct pci_capability_row {
    /* Null in the rows a table leaves empty; the printer of HyperTransport types then writes
       "unknown". */
    const char *name;
    pci_capability_printer printer;
};
/* The number is the index itself, so rows have to keep their places, and a number has to be
   checked against size() first, since indexing a span does not promise a check. */
extern const std::span<const pci_capability_row> pci_captab, pci_extcaptab; /* by number */

extern "C" {
void pci_conf_print_regs(const pci_snapshot *, unsigned start, unsigned end);

/* The first capability of a kind in the snapshot; false: there is none. */
bool pci_conf_find_cap(const pci_snapshot *, unsigned id, unsigned *offset);

/* `at` is the offset of the capability's first word, the one with the id and the next pointer.
   Registers come from the snapshot, not from the device, and those past the end of the space are
   left out or read as 0. */
void pci_conf_print_pcipm_cap(const pci_snapshot *, unsigned at);
void pci_conf_print_agp_cap(const pci_snapshot *, unsigned at);
void pci_conf_print_msi_cap(const pci_snapshot *, unsigned at);
/* Reads the header type too, to tell a bridge's layout from a device's, so the snapshot has to
   hold the header as well. */
void pci_conf_print_pcix_cap(const pci_snapshot *, unsigned at);
/* Goes into detail for the MSI mapping; for other types the command and the type's name are
   printed. */
void pci_conf_print_ht_cap(const pci_snapshot *, unsigned at);
void pci_conf_print_vendspec_cap(const pci_snapshot *, unsigned at);
void pci_conf_print_debugport_cap(const pci_snapshot *, unsigned at);
void pci_conf_print_subsystem_cap(const pci_snapshot *, unsigned at);
/* Stops after the type or the revision unless it finds an IOMMU block of revision 1. */
void pci_conf_print_secure_cap(const pci_snapshot *, unsigned at);
void pci_conf_print_pcie_cap(const pci_snapshot *, unsigned at);
void pci_conf_print_msix_cap(const pci_snapshot *, unsigned at);
void pci_conf_print_sata_cap(const pci_snapshot *, unsigned at);
void pci_conf_print_pciaf_cap(const pci_snapshot *, unsigned at);
void pci_conf_print_ea_cap(const pci_snapshot *, unsigned at);

/* Extended capabilities have numbers of their own: 0x0d is the subsystem id above and access
   control here, hence the second table. */
void pci_conf_print_aer_cap(const pci_snapshot *, unsigned at);
void pci_conf_print_vc_cap(const pci_snapshot *, unsigned at);
void pci_conf_print_sernum_cap(const pci_snapshot *, unsigned at);
void pci_conf_print_pwrbdgt_cap(const pci_snapshot *, unsigned at);
void pci_conf_print_rclink_dcl_cap(const pci_snapshot *, unsigned at);
void pci_conf_print_rcec_assoc_cap(const pci_snapshot *, unsigned at);
void pci_conf_print_acs_cap(const pci_snapshot *, unsigned at);
void pci_conf_print_ari_cap(const pci_snapshot *, unsigned at);
void pci_conf_print_ats_cap(const pci_snapshot *, unsigned at);
void pci_conf_print_sriov_cap(const pci_snapshot *, unsigned at);
void pci_conf_print_multicast_cap(const pci_snapshot *, unsigned at);
void pci_conf_print_page_req_cap(const pci_snapshot *, unsigned at);
void pci_conf_print_resizbar_cap(const pci_snapshot *, unsigned at);
void pci_conf_print_dpa_cap(const pci_snapshot *, unsigned at);
void pci_conf_print_tph_req_cap(const pci_snapshot *, unsigned at);
void pci_conf_print_ltr_cap(const pci_snapshot *, unsigned at);
void pci_conf_print_sec_pcie_cap(const pci_snapshot *, unsigned at);
void pci_conf_print_pasid_cap(const pci_snapshot *, unsigned at);
void pci_conf_print_lnr_cap(const pci_snapshot *, unsigned at);
void pci_conf_print_dpc_cap(const pci_snapshot *, unsigned at);
void pci_conf_print_l1pm_cap(const pci_snapshot *, unsigned at);
void pci_conf_print_ptm_cap(const pci_snapshot *, unsigned at);
void pci_conf_print_dlf_cap(const pci_snapshot *, unsigned at);
void pci_conf_print_pl16g_cap(const pci_snapshot *, unsigned at);
void pci_conf_print_lmr_cap(const pci_snapshot *, unsigned at);
}
