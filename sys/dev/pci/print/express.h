/* Words for values of PCI Express that several registers have. */
#pragma once

#include "dev/pci/print/lines.h"

/* What the function is; one without the capability counts as an endpoint. */
pci_port pci_snapshot_port(const pci_snapshot *);
/* How many lanes it may have; 0 and a message: it does not say. */
unsigned pci_snapshot_lanes(const pci_snapshot *);

/* Each set bit is a speed: the first 2.5 GT/s. */
void pci_print_pcie_linkspeedvector(std::uint32_t vector);
/* Eight bits of value, two of scale. */
void pci_conf_print_pcie_power(std::uint32_t value_and_scale);
/* How a transmitter shapes its signal. */
void pci_print_pcie_preset(std::uint32_t preset);
