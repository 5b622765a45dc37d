/* Changing the number of colours or buckets that free pages are sorted into. */
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "lib/libkern/rounding.h"
#include "machine/cache_line.h"
#include "uvm/page/pgfl.h"
#include "uvm/page/pgflcache.h"
#include "uvm/pager/pager.h"
#include <utility>

// A range of physical memory, in bytes, and the node it belongs to. The list is not sorted, and an
// empty one makes choose_bucket() spread pages by address instead.
struct numa_region {
    numa_region *next;
    uvm_paddr_t start;
    uvm_paddr_t size;
    unsigned numa_id;
};

static constinit numa_region *numa_regions = nullptr;

/* The allocated block that the buckets are in now; the first ones came with the pages. */
static constinit void *bucket_memory = nullptr;
// Kept because kmem_free() needs the size when a later block takes this one's place.
static constinit std::size_t bucket_memory_size = 0;

static unsigned uvm_page_numa_lookup(const vm_page *pg)
{
    static constinit bool warned = false;
    uvm_paddr_t pa = uvm_vm_page_to_phys(pg);

    // Comparing the distance from the start avoids start + size, which could overflow at the top
    // of the address space. The first test keeps the subtraction from wrapping.
    for (const numa_region *region = numa_regions; region; region = region->next)
        if (pa >= region->start && pa - region->start < region->size)
            return region->numa_id;
    // This may run for every free page, so only the first failure is printed; such pages count as
    // node 0.
    if (!warned) {
        printf("uvm_page_numa_lookup: failed, first pg=%p pa=%#llx\n", (const void *)pg, pa);
        warned = true;
    }
    return 0;
}

/* Without nodes, spread them: eight pages of every colour to a bucket in turn. */
static unsigned choose_bucket(const vm_page *pg)
{
    // There may be fewer buckets than nodes: with 4 buckets, node 5 shares bucket 1.
    if (numa_regions)
        return uvm_page_numa_lookup(pg) % uvm.bucketcount;
    // With 8 colours and 4 buckets, frames 0 to 63 go to bucket 0, 64 to 127 to bucket 1, and 256
    // starts again at 0.
    return unsigned(atop(pg->phys_addr)) / uvmexp.ncolors / 8 % uvm.bucketcount;
}

static bool changes_nothing(int newncolors, unsigned newnbuckets)
{
    // Colours never become fewer, so asking for less counts as no change if the buckets stay as
    // they are.
    return newncolors <= uvmexp.ncolors && newnbuckets == uvm.bucketcount;
}

static void move_pages(pgfl_bucket *from, unsigned from_colors, pgfl_bucket *const *to)
{
    for (unsigned color = 0; color < from_colors; color++) {
        while (vm_page *pg = from->pgb_colors[color].pop_front()) {
            KASSERT(uvm_page_get_pgfl(pg) == from);
            unsigned bucket = choose_bucket(pg);
            // The address is that of a whole page, so its low bits are free to hold the free list,
            // from bit 0, and the bucket, from bit 5. Bucket 3 and free list 2 give 0x62. The old
            // bits have to go first, or the two bucket numbers would mix.
            pg->phys_addr = uvm_vm_page_to_phys(pg) | bucket << 5 | uvm_page_get_freelist(pg);
            to[bucket]->pgb_nfree++;
            to[bucket]->pgb_colors[VM_PGCOLOR(pg)].push_front(pg);
        }
    }
}

/* With all free lists locked. */
static void redistribute(vaddr_t memory, int newncolors, unsigned newnbuckets)
{
    const unsigned old_colors = uvmexp.ncolors;
    const unsigned old_buckets = uvm.bucketcount;

    // The old numbers were saved above, as they are still needed to empty the old buckets. The new
    // ones have to be set before any page moves, because choose_bucket() reads them.
    uvmexp.ncolors = newncolors;
    uvmexp.colormask = newncolors - 1;
    uvm.bucketcount = newnbuckets;
    for (pgfl_bucket *(&buckets)[PGFL_MAX_BUCKETS] : uvm.page_free) {
        pgfl_bucket *fresh[PGFL_MAX_BUCKETS] = {};
        for (unsigned b = 0; b < newnbuckets; b++) {
            fresh[b] = reinterpret_cast<pgfl_bucket *>(memory);
            memory += uvm_pgfl_bucket_size(newncolors);
        }
        for (unsigned b = 0; b < old_buckets; b++)
            move_pages(buckets[b], old_colors, fresh);
        // Runs over the whole array, so that entries past the new number of buckets become null.
        for (unsigned b = 0; b < PGFL_MAX_BUCKETS; b++)
            buckets[b] = fresh[b];
    }
}

static void uvm_page_redim(int newncolors, unsigned newnbuckets)
{
    // The colour mask is the number less one, which works only for powers of two: 8 & 7 is 0, but
    // 6 & 5 is 4.
    KASSERT(((newncolors - 1) & newncolors) == 0);

    if (changes_nothing(newncolors, newnbuckets))
        return;
    // No pages have been sorted yet, so the number of colours is merely noted for later; the
    // number of buckets is not.
    if (!uvm.page_init_done) {
        uvmexp.ncolors = newncolors;
        return;
    }
    if (newncolors < uvmexp.ncolors)
        newncolors = uvmexp.ncolors;

    // Rounding up skips at most coherency_unit - 1 bytes, so the buckets still fit behind the
    // aligned start.
    std::size_t size =
        VM_NFREELIST * newnbuckets * uvm_pgfl_bucket_size(newncolors) + coherency_unit - 1;
    // Allocated before the free lists are locked, since it may sleep. It has to be zeroed:
    // redistribute() sets up neither counts nor lists, and move_pages() just adds to them.
    void *memory = kmem_zalloc(size, KM_SLEEP);
    vaddr_t aligned = round_up(vaddr_t(memory), coherency_unit);

    uvm_pgflcache_pause();
    uvm_pgfl_lock();
    /* Another thread may have been faster; its block then stays. */
    if (!changes_nothing(newncolors, newnbuckets)) {
        redistribute(aligned, newncolors, newnbuckets);
        std::swap(memory, bucket_memory);
        std::swap(size, bucket_memory_size);
    }
    uvm_pgfl_unlock();
    uvm_pgflcache_resume();

    // Either the block that was replaced or, if another thread was faster, the new one that nobody
    // uses. It is null after the first change, as the first buckets were not allocated here.
    if (memory)
        kmem_free(memory, size);
    uvm_pager_realloc_emerg();
}

void uvm_page_recolor(int newncolors)
{
    uvm_page_redim(newncolors, uvm.bucketcount);
}

void uvm_page_numa_load(uvm_paddr_t start, uvm_paddr_t size, unsigned numa_id)
{
    KASSERT(numa_id < PGFL_MAX_BUCKETS);
    auto *region = kmem_new<numa_region>();
    *region = {numa_regions, start, size, numa_id};
    // New regions go to the front, so where two overlap the later one wins.
    numa_regions = region;
}

/* One bucket for each CPU package, or for several where there are many. */
void uvm_page_rebucket()
{
    cpu_info *first = curcpu()->ci_data.cpu_topology.ct_package1st;
    unsigned npackage = first->ci_data.cpu_topology.ct_nsibling[RING_PACKAGE1ST];
    unsigned shift = 0;

    // Rounding up leaves room for the last package. If 8 were the limit, 9 packages would become 5
    // buckets with a shift of 1, and package 8 would use bucket 4.
    while (npackage > PGFL_MAX_BUCKETS) {
        npackage = (npackage + 1) / 2;
        shift++;
    }
    uvm_page_redim(uvmexp.ncolors, npackage);

    unsigned package = 0;
    cpu_info *ci = first;
    // The outer ring goes from package to package, the inner one through the CPUs of each. Both
    // are closed, so the test comes last; otherwise neither loop would begin.
    do {
        cpu_info *member = ci;
        do {
            member->ci_data.cpu_uvm->bucket = package >> shift;
            member = member->ci_data.cpu_topology.ct_sibling[RING_PACKAGE];
        } while (member != ci);
        package++;
        ci = ci->ci_data.cpu_topology.ct_sibling[RING_PACKAGE1ST];
    } while (ci != first);
    aprint_debug("UVM: using package allocation scheme, %d package(s) per bucket\n", 1 << shift);
}
