/*
 * A function's configuration space in words, on the console: the raw registers, and what they
 * mean. All of it is taken down first; the registers are read again only to size windows.
 */
#pragma once

#include "dev/pci/pci.h"

struct pci_snapshot;
using pci_conf_printer = void (*)(const pci_chipset_tag *, pci_tag, const pci_snapshot *);

extern "C" {
/* The printer for what is the device's own may be null. */
void pci_conf_print(const pci_chipset_tag *, pci_tag, pci_conf_printer);
}
