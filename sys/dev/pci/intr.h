/*
 * Interrupts for drivers, where the host bridge knows only the four pins: a driver gets one
 * handle, and messages are not supported.
 */
#pragma once

#include "dev/pci/pci.h"

enum pci_intr_type_t : int { PCI_INTR_TYPE_INTX = 0 };

extern "C" {
/* EINVAL: the function's pin leads nowhere. */
int pci_intx_alloc(const pci_child_args *, pci_intr_handle **);
/* How many of each type are wanted; null: the driver takes what there is. */
int pci_intr_alloc(const pci_child_args *, pci_intr_handle **, const int *counts, int max_type);
void pci_intr_release(const pci_chipset_tag *, pci_intr_handle *, int count);
pci_intr_type_t pci_intr_type(const pci_chipset_tag *, pci_intr_handle);
void *default_pci_intr_establish_xname(const pci_chipset_tag *, pci_intr_handle, int level,
                                       int (*)(void *), void *, const char *name);

/* EOPNOTSUPP, all of them. */
int pci_msi_alloc(const pci_child_args *, pci_intr_handle **, int *count);
int pci_msi_alloc_exact(const pci_child_args *, pci_intr_handle **, int count);
int pci_msix_alloc(const pci_child_args *, pci_intr_handle **, int *count);
int pci_msix_alloc_exact(const pci_child_args *, pci_intr_handle **, int count);
int pci_msix_alloc_map(const pci_child_args *, pci_intr_handle **, unsigned *map, int count);

/* Chipset tags that change a few operations of another one: there are none. */
int default_pci_chipset_tag_create(const pci_chipset_tag *, pci_chipset_tag **);
void default_pci_chipset_tag_destroy(pci_chipset_tag *);
}
