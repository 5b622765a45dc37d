/* The device node of each bus: configuration registers and memory for programs (abi/pciio.h). */
#pragma once

#include "abi/types.h"
#include "dev/pci/pci.h"

struct cdevsw;
struct lwp;

extern const cdevsw pci_cdevsw;

extern "C" {
/* For a card's own device node. EPASSTHROUGH: the command is not about configuration. */
int pci_devioctl(const pci_chipset_tag *, pci_tag, unsigned long command, void *data, int flags,
                 lwp *);
}
