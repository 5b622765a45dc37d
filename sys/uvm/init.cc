/* Starting virtual memory. */
#include "kern/base/assert.h"
#include "uvm/amap/amap.h"
#include "uvm/glue.h"
#include "uvm/map/km.h"
#include "uvm/object/aobj.h"
#include "uvm/page/loan.h"
#include "uvm/page/page.h"
#include "uvm/page/pdpolicy.h"
#include "uvm/pager/pager.h"
#include "uvm/pager/readahead.h"
#include "uvm/pmap/pmap.h"
#include "uvm/uvm.h"

/*
 * The order is a chain: pages before the kernel map, which takes them; the kernel map before
 * the pools, which live in it; the pools before whoever allocates records.
 */
void uvm_init()
{
    vaddr_t kvm_start, kvm_end;

    if (uvmexp.pagesize == 0)
        panic("uvm_init: page size not set");
    uvm = {};
    uvm_page_init(&kvm_start, &kvm_end);
    uvm_pglistalloc_init();
    uvm_map_init();
    uao_init();
    uvm_km_bootstrap(kvm_start, kvm_end);
    uvm_map_init_caches();
    uvm_amap_init();
    pmap_init();
    uvm_km_init();
    uvm_pager_init();
    rw_obj_init();
    uao_create(VM_MAX_KERNEL_ADDRESS - VM_MIN_KERNEL_ADDRESS, UAO_FLAG_KERNSWAPINIT);
    uvmpdpol_reinit();
    uvm_ra_init();
    uvm_anon_init();
    uvm_loan_init();
    uvm_uarea_init();
    uvmexp.wired_max = uvmexp.npages / 3; /* until the page daemon knows better */
}
