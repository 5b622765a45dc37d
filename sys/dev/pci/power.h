/*
 * Power states of functions: from D0, where a function works, to D3, where it has forgotten its
 * configuration. Suspending the system puts every function to sleep, after its driver.
 */
#pragma once

#include "dev/pci/pci.h"

struct pmf_qual;

using pci_wake_t = int (*)(const pci_chipset_tag *, pci_tag, device *, int state);

extern "C" {
/* EOPNOTSUPP: the function has no such states. */
int pci_get_powerstate(const pci_chipset_tag *, pci_tag, int *state);
int pci_set_powerstate(const pci_chipset_tag *, pci_tag, int state);
int pci_set_powerstate_int(const pci_chipset_tag *, pci_tag, int state, int capability,
                           std::uint32_t word);

/* To D0; out of D3 only with a function that makes the device work again. */
int pci_activate(const pci_chipset_tag *, pci_tag, device *, pci_wake_t);
int pci_activate_null(const pci_chipset_tag *, pci_tag, device *, int state);
void pci_pme_check_and_clear(device *, const pci_chipset_tag *, pci_tag, int capability);

/* The bus's level of suspending, for each device on it. */
bool pci_child_register(device *);
bool pci_child_suspend(device *, const pmf_qual *);
bool pci_child_resume(device *, const pmf_qual *);
bool pci_child_shutdown(device *, int how);
void pci_child_deregister(device *);
}
