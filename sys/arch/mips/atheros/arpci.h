/*
 * The PCI host block of the chips: a bridge to a bus of several devices, or to one PCI Express
 * lane.
 */
#pragma once

#include "dev/pci/pci.h"

extern cfattach arpci_ca, arpcie_ca;

extern "C" {
/*
 * A function's tag is the address that the block sends: on the first bus a device is selected by
 * a line of its own, on others by its number, which bit 0 says.
 */
pci_tag arpci_make_tag(void *, int bus, int device, int function);
void arpci_decompose_tag(void *, pci_tag, int *bus, int *device, int *function);
const char *arpci_intr_string(void *, pci_intr_handle, char *buffer, std::size_t);
}
