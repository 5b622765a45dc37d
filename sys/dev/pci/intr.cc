/*
 * Gives a driver its function's interrupt pin as one handle from the heap. pci_intr_alloc leads to
 * pci_intx_alloc, where the bridge maps the pin, and the handle is the driver's until
 * pci_intr_release frees it. Establishing goes straight to the bridge's own operation. Calls for
 * messages answer EOPNOTSUPP and store nothing.
 */
#include "dev/pci/intr.h"
#include "abi/errno.h"
#include "kern/alloc/kmem.h"

int pci_intx_alloc(const pci_child_args *pa, pci_intr_handle **handles)
{
    if (!handles)
        return EINVAL;
    auto *handle = kmem_new<pci_intr_handle>();
    if (pa->pa_pc->pc_intr_map(pa, handle) != 0) {
        // Nothing is stored in *handles on failure, so the handle has to be freed here.
        kmem_delete(handle);
        return EINVAL;
    }
    *handles = handle;
    return 0;
}

int pci_intr_alloc(const pci_child_args *pa, pci_intr_handle **handles, const int *counts, int)
{
    // A count other than 0 gets one handle, however large it is.
    if (counts && counts[PCI_INTR_TYPE_INTX] == 0)
        return EINVAL;
    return pci_intx_alloc(pa, handles);
}

void pci_intr_release(const pci_chipset_tag *, pci_intr_handle *handles, int)
{
    kmem_delete(handles);
}

pci_intr_type_t pci_intr_type(const pci_chipset_tag *, pci_intr_handle)
{
    return PCI_INTR_TYPE_INTX;
}

void *default_pci_intr_establish_xname(const pci_chipset_tag *pc, pci_intr_handle handle, int level,
                                       int (*function)(void *), void *argument, const char *)
{
    return pc->pc_intr_establish(pc->pc_intr_v, handle, level, function, argument);
}

int pci_msi_alloc(const pci_child_args *, pci_intr_handle **, int *)
{
    return EOPNOTSUPP;
}
int pci_msi_alloc_exact(const pci_child_args *, pci_intr_handle **, int)
{
    return EOPNOTSUPP;
}
int pci_msix_alloc(const pci_child_args *, pci_intr_handle **, int *)
{
    return EOPNOTSUPP;
}
int pci_msix_alloc_exact(const pci_child_args *, pci_intr_handle **, int)
{
    return EOPNOTSUPP;
}
int pci_msix_alloc_map(const pci_child_args *, pci_intr_handle **, unsigned *, int)
{
    return EOPNOTSUPP;
}

int default_pci_chipset_tag_create(const pci_chipset_tag *, pci_chipset_tag **)
{
    return EOPNOTSUPP;
}
// Create never makes a tag, so there is nothing to free.
void default_pci_chipset_tag_destroy(pci_chipset_tag *) {}
