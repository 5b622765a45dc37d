/* For the debugger. */
#include "uvm/pmap/impl.h"
#include <initializer_list>

// Prints a map or a page's state through a printer that the caller supplies. Marks go through a
// table of bits and names, then the page's mapping list is walked from the embedded record on. No
// lock is taken, so the list must not change meanwhile.
struct attribute {
    unsigned bit;
    const char *name;
};

static void print_attributes(unsigned attributes, std::initializer_list<attribute> known,
                             pmap_printer print)
{
    // Empty before the first name and a comma after it, so VMPAGE with POOLPAGE gives " vmpage,
    // pool".
    const char *separator = "";
    for (const attribute &one : known) {
        if (attributes & one.bit) {
            print("%s%s", separator, one.name);
            separator = ",";
        }
    }
    print("\n");
}

void pmap_db_pmap_print(pmap *map, pmap_printer print)
{
    print(" pm_segtab     = %p\n", static_cast<void *>(map->pm_segtab));
    pmap_db_tlb_print(map, print);
}

void pmap_db_mdpg_print(vm_page_md *md, pmap_printer print)
{
    // An empty embedded record means an empty list, as later records move up into it; the marks
    // are then not printed.
    if (!md->mdpg_first.pv_pmap) {
        print(" no mappings\n");
        return;
    }
    print_attributes(md->mdpg_attrs,
                     {{VM_PAGEMD_VMPAGE, " vmpage"},
                      {VM_PAGEMD_POOLPAGE, " pool"},
                      {VM_PAGEMD_UNCACHED, " uncached\n"}},
                     print);
    print_attributes(md->mdpg_attrs,
                     {{VM_PAGEMD_REFERENCED, " referened"},
                      {VM_PAGEMD_MODIFIED, " modified"},
                      {VM_PAGEMD_EXECPAGE, " exec"}},
                     print);

    std::size_t i = 0;
    for (const pv_entry *pv = &md->mdpg_first; pv; pv = pv->pv_next, i++) {
        print("  pv[%zu] pv=%p\n", i, static_cast<const void *>(pv));
        print("    pv[%zu].pv_pmap = %p", i, static_cast<void *>(pv->pv_pmap));
        print("    pv[%zu].pv_va   = %x (kenter=%s)\n", i, unsigned(trunc_page(pv->pv_va)),
              pv->pv_va & PV_KENTER ? "true" : "false");
    }
}
