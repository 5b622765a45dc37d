/* Which swap slot holds which page of an anonymous object. */
#include "kern/alloc/kmem.h"
#include "kern/alloc/pool.h"
#include "kern/base/assert.h"
#include "lib/container/hash_table.h"
#include "uvm/object/aobj_impl.h"
#include "uvm/page/page.h"
#include "uvm/pager/swap.h"
#include "uvm/uvm.h"

// Reached at 4096 pages (256 clusters of 16). Larger objects get longer chains, not a larger
// table.
static constexpr unsigned MAX_BUCKETS = 256;

static constinit pool_of<uao_swhash_elt> uao_swhash_elt_pool = {};

void uao_slots_init()
{
    pool_init(&uao_swhash_elt_pool, {.name = "uaoeltpl", .ipl = IPL_VM});
}

static bool has_array(const aobj *ao)
{
    return ao->u_pagecount <= UAO_ARRAY_MAX;
}

/* An object may be empty; its array is not. */
static std::size_t array_length(const aobj *ao)
{
    return ao->u_pagecount ? ao->u_pagecount : 1;
}

void uao_slots_create(aobj *ao)
{
    if (has_array(ao)) {
        ao->u_slotarray = kmem_zalloc_array<int>(array_length(ao));
        return;
    }
    // At least 65 pages get here, so at least 4 buckets are asked for; 600 pages ask for 37.
    std::uint64_t buckets = ao->u_pagecount / UAO_CLUSTER;
    if (buckets > MAX_BUCKETS)
        buckets = MAX_BUCKETS;
    ao->u_slothash = hashinit<uao_swhash>(unsigned(buckets), HASH_LIST, true, &ao->u_slothashmask);
}

// Chooses by u_pagecount as uao_slots_create() did, so the count must not change in between. Gives
// no slot back to swap itself; uao_dropswap_range() does that.
void uao_slots_destroy(aobj *ao)
{
    if (has_array(ao))
        kmem_free_array(ao->u_slotarray, array_length(ao));
    else
        hashdone(ao->u_slothash, HASH_LIST, ao->u_slothashmask);
}

static uao_swhash *slot_bucket(const aobj *ao, std::uint64_t cluster)
{
    // Neighbouring clusters differ in their low bits and so fall into different buckets. What the
    // cast cuts off does no harm, as find_cluster() compares the whole number.
    return &ao->u_slothash[unsigned(cluster) & ao->u_slothashmask];
}

static uao_swhash_elt *find_cluster(const aobj *ao, std::uint64_t cluster)
{
    for (uao_swhash_elt &elt : *slot_bucket(ao, cluster))
        if (elt.cluster == cluster)
            return &elt;
    return nullptr;
}

// Does not sleep, so it can return null. The new cluster has a count of 0, which the caller must
// raise at once by noting a slot: drop_slot() removes clusters only on the way down.
static uao_swhash_elt *add_cluster(aobj *ao, std::uint64_t cluster)
{
    uao_swhash_elt *elt = pool_get(&uao_swhash_elt_pool, PR_NOWAIT | PR_ZERO);
    if (elt) {
        elt->cluster = cluster;
        slot_bucket(ao, cluster)->push_front(elt);
    }
    return elt;
}

// To be called after an entry has been set to 0. The cluster may be freed here, so the caller must
// not look at it afterwards unless it knows that other slots are left.
static void drop_slot(uao_swhash_elt *elt)
{
    KASSERT(elt->count > 0);
    if (--elt->count == 0) {
        uao_swhash::remove(elt);
        pool_put(&uao_swhash_elt_pool, elt);
    }
}

int uao_find_swslot(uvm_object *uobj, std::uint64_t page)
{
    const aobj *ao = uao_of(uobj);

    KASSERT_TEXT(uobj->pgops == &aobj_pager, "UVM_OBJ_IS_AOBJ(uobj)");
    if (ao->u_aflags & UAO_FLAG_SWAPLESS)
        return 0;
    // The index is not checked here; it has to be below u_pagecount.
    if (has_array(ao))
        return ao->u_slotarray[page];
    // Page 70 is entry 6 of cluster 4.
    const uao_swhash_elt *elt = find_cluster(ao, page / UAO_CLUSTER);
    return elt ? elt->clslots[page % UAO_CLUSTER] : 0;
}

int uao_set_swslot(uvm_object *uobj, std::uint64_t page, int slot)
{
    aobj *ao = uao_of(uobj);

    // Once the last reference is gone nobody else can change the slots, and the lock is not
    // needed.
    KASSERT(rw_write_held(uobj->vmobjlock) || uobj->uo_refs == 0);
    KASSERT_TEXT(uobj->pgops == &aobj_pager, "UVM_OBJ_IS_AOBJ(uobj)");
    if (ao->u_aflags & UAO_FLAG_SWAPLESS) {
        KASSERTMSG(slot == 0, "uao_set_swslot: no swap object");
        return 0;
    }
    if (has_array(ao)) {
        int old = ao->u_slotarray[page];
        ao->u_slotarray[page] = slot;
        return old;
    }

    uao_swhash_elt *elt = find_cluster(ao, page / UAO_CLUSTER);
    if (!elt) {
        // Clearing what was never noted needs no cluster, so setting a slot to 0 never fails for
        // want of memory.
        if (slot == 0)
            return 0;
        elt = add_cluster(ao, page / UAO_CLUSTER);
        if (!elt)
            return -1;
    }
    int old = elt->clslots[page % UAO_CLUSTER];
    elt->clslots[page % UAO_CLUSTER] = slot;
    // The count changes only between none and some: replacing slot 5 by 9 leaves it alone. The old
    // slot was read before, because drop_slot() may free the cluster.
    if (slot != 0 && old == 0)
        elt->count++;
    else if (slot == 0 && old != 0)
        drop_slot(elt);
    return old;
}

// Leaves uvmexp.swpgonly as it is, unlike uao_dropswap_range(), so it suits a page that is in
// memory as well.
void uao_dropswap(uvm_object *uobj, std::uint64_t page)
{
    int slot = uao_set_swslot(uobj, page, 0);
    if (slot != 0)
        uvm_swap_free(slot, 1);
}

/* True: there was one. An unusable slot is only forgotten. */
static bool aobj_free_slot(int *slot)
{
    int old = *slot;
    *slot = 0;
    if (old <= 0)
        return false;
    uvm_swap_free(old, 1);
    return true;
}

/* How many slots were given back. */
static unsigned drop_cluster(aobj *ao, uao_swhash_elt *elt, std::uint64_t start, std::uint64_t end)
{
    unsigned freed = 0;

    /* The cluster goes with its last slot, and then none is left to look for. */
    for (unsigned i = 0, left = elt->count; left > 0; i++) {
        std::uint64_t page = elt->cluster * UAO_CLUSTER + i;
        if (elt->clslots[i] == 0)
            continue;
        // Counted before the range is looked at: slots outside it have been passed too, and
        // without them the loop would run beyond the cluster's 16 entries.
        left--;
        if (page < start || page >= end)
            continue;
        // The caller takes each freed slot off swpgonly, which is right only for a page that is
        // not in memory.
        KASSERT_TEXT(!uvm_pagelookup(&ao->u_obj, voff_t(ptoa(page))),
                     "uvm_pagelookup(&aobj->u_obj, (UAO_SWHASH_ELT_PAGEIDX_BASE(elt) + j) << "
                     "PAGE_SHIFT) == NULL");
        freed += aobj_free_slot(&elt->clslots[i]);
        // Also for an unusable slot: the cluster counts it, though `freed` does not.
        drop_slot(elt);
    }
    return freed;
}

void uao_dropswap_range(uvm_object *uobj, std::uint64_t start, std::uint64_t end)
{
    aobj *ao = uao_of(uobj);
    unsigned freed = 0;

    KASSERT(rw_write_held(uobj->vmobjlock));
    // Keeps the loop below inside the array. A start at or behind the end drops nothing.
    if (end == 0 || end > ao->u_pagecount)
        end = ao->u_pagecount;
    if (has_array(ao)) {
        for (std::uint64_t page = start; page < end; page++)
            freed += aobj_free_slot(&ao->u_slotarray[page]);
    } else {
        // Looks at every cluster, however short the range is.
        for (unsigned long i = 0; i <= ao->u_slothashmask; i++)
            for (uao_swhash_elt &elt : ao->u_slothash[i])
                freed += drop_cluster(ao, &elt, start, end);
    }
    if (freed > 0) {
        /* The freed slots held pages that were nowhere but in swap. */
        KASSERT_TEXT(unsigned(uvmexp.swpgonly) >= freed, "uvmexp.swpgonly >= swpgonlydelta");
        uvmexp_add(&uvmexp.swpgonly, -int(freed));
    }
}

// The start must be above 0, or entries without a slot would match. Among hashed clusters the page
// found need not be the lowest, and *page is left alone when there is none.
bool uao_find_in_swap(const aobj *ao, int start, int end, std::uint64_t *page)
{
    auto in_range = [=](int slot) { return slot >= start && slot < end; };

    if (ao->u_aflags & UAO_FLAG_SWAPLESS)
        return false;
    if (has_array(ao)) {
        for (std::uint64_t i = 0; i < ao->u_pagecount; i++) {
            if (in_range(ao->u_slotarray[i])) {
                *page = i;
                return true;
            }
        }
        return false;
    }
    for (unsigned long bucket = 0; bucket <= ao->u_slothashmask; bucket++) {
        for (const uao_swhash_elt &elt : ao->u_slothash[bucket]) {
            for (unsigned i = 0; i < UAO_CLUSTER; i++) {
                if (in_range(elt.clslots[i])) {
                    *page = elt.cluster * UAO_CLUSTER + i;
                    return true;
                }
            }
        }
    }
    return false;
}
