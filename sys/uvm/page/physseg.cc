#include "uvm/page/physseg.h"

#include "kern/alloc/extent.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "machine/pmap_md.h"
#include "uvm/page/page.h"
#include "uvm/uvm.h"

constinit uvm_physseg vm_physmem[VM_PHYSSEG_MAX] = {};
constinit int vm_nphysseg = 0;

static bool any_segment_has_descriptors()
{
    for (int i = 0; i < vm_nphysseg; i++)
        if (vm_physmem[i].pgs)
            return true;
    return false;
}

static void remove_segment(uvm_physseg_t upm)
{
    if (vm_nphysseg == 1)
        panic("uvm_page_physget: out of memory!");
    vm_nphysseg--;
    for (; upm < vm_nphysseg; upm++)
        vm_physmem[upm] = vm_physmem[upm + 1];
}

/* One frame, from whichever end nothing was taken yet or, when forced, from the front. */
static bool unload_page(uvm_physseg_t upm, bool force, uvm_paddr_t *address)
{
    if (any_segment_has_descriptors())
        panic("uvm_page_physunload: called _after_ bootstrap");

    const uvm_physseg &seg = vm_physmem[upm];
    uvm_pfn_t frame;
    if (seg.avail_start >= seg.avail_end)
        return false;
    if (force || seg.avail_start == seg.start)
        frame = seg.avail_start;
    else if (seg.avail_end == seg.end)
        frame = seg.avail_end - 1;
    else
        return false;
    *address = ptoa(frame);
    return uvm_physseg_unplug(frame, 1);
}

void uvm_physseg_init() {}

void uvm_page_physload(uvm_pfn_t start, uvm_pfn_t end, uvm_pfn_t avail_start, uvm_pfn_t avail_end,
                       int free_list)
{
    uvm_physseg_t upm;

    if (uvm.page_init_done)
        panic("uvm_page_physload: called _after_ bootstrap");
    if (uvmexp.pagesize == 0)
        panic("uvm_page_physload: page size not set!");
    if (free_list < 0 || free_list >= VM_NFREELIST)
        panic("uvm_page_physload: bad free list %d", free_list);
    if (start >= end)
        panic("uvm_page_physload: start[%llx] >= end[%llx]", start, end);
    if (!uvm_physseg_plug(start, std::size_t(end - start), &upm))
        panic("uvm_physseg_plug() failed at boot.");

    vm_physmem[upm].avail_start = avail_start;
    vm_physmem[upm].avail_end = avail_end;
    vm_physmem[upm].free_list = free_list;
}

bool uvm_physseg_plug(uvm_pfn_t pfn, std::size_t pages, uvm_physseg_t *upmp)
{
    if (uvmexp.pagesize == 0)
        panic("uvm_page_physload: page size not set!");
    if (vm_nphysseg == VM_PHYSSEG_MAX) {
        printf("uvm_page_physload: unable to load physical memory segment\n");
        printf("\t%d segments allocated, ignoring 0x%llx -> 0x%llx\n", VM_PHYSSEG_MAX, pfn,
               pfn + pages);
        printf("\tincrease VM_PHYSSEG_MAX\n");
        *upmp = vm_nphysseg;
        return false;
    }
    if (any_segment_has_descriptors())
        panic("Tried to add RAM after uvm_page_init");

    int at = vm_nphysseg++;
    for (; at > 0 && vm_physmem[at - 1].start > pfn; at--)
        vm_physmem[at] = vm_physmem[at - 1];
    vm_physmem[at] = {};
    vm_physmem[at].start = vm_physmem[at].avail_start = pfn;
    vm_physmem[at].end = vm_physmem[at].avail_end = pfn + pages;
    *upmp = at;
    return true;
}

bool uvm_physseg_unplug(uvm_pfn_t pfn, std::size_t pages)
{
    std::size_t off;
    uvm_physseg_t upm = uvm_physseg_find(pfn, &off);

    KASSERT(uvm.page_init_done != true);
    if (!uvm_physseg_valid_p(upm)) {
        printf("%s: Tried to unplug from unknown offset\n", __func__);
        return false;
    }
    uvm_physseg &seg = vm_physmem[upm];
    if (pages > seg.end - pfn) {
        printf("%s: Tried to unplug oversized span \n", __func__);
        return false;
    }

    bool front = off == 0;
    bool back = pfn + pages == seg.end;
    if (front && back)
        remove_segment(upm);
    else if (front)
        seg.start = seg.avail_start = pfn + pages;
    else if (back)
        seg.end = seg.avail_end = pfn;
    else
        panic("%s: can't unplug() from the middle of a segment without UVM_HOTPLUG\n", __func__);
    return true;
}

bool uvm_page_physunload(uvm_physseg_t upm, int free_list, uvm_paddr_t *address)
{
    return vm_physmem[upm].free_list == free_list && unload_page(upm, false, address);
}

bool uvm_page_physunload_force(uvm_physseg_t upm, int, uvm_paddr_t *address)
{
    return unload_page(upm, true, address);
}

uvm_physseg_t uvm_physseg_find(uvm_pfn_t pfn, std::size_t *offset)
{
    int start = 0;
    for (int length = vm_nphysseg; length != 0;) {
        int middle = start + length / 2;
        const uvm_physseg &seg = vm_physmem[middle];
        if (pfn < seg.start) {
            length /= 2;
        } else if (pfn >= seg.end) {
            start = middle + 1;
            length = (length - 1) / 2;
        } else {
            if (offset)
                *offset = std::size_t(pfn - seg.start);
            return middle;
        }
    }
    return UVM_PHYSSEG_TYPE_INVALID;
}

uvm_physseg_t uvm_physseg_get_first()
{
    return 0;
}

uvm_physseg_t uvm_physseg_get_last()
{
    return vm_nphysseg - 1;
}

uvm_physseg_t uvm_physseg_get_next(uvm_physseg_t upm)
{
    return uvm_physseg_valid_p(upm) ? upm + 1 : UVM_PHYSSEG_TYPE_INVALID;
}

uvm_physseg_t uvm_physseg_get_prev(uvm_physseg_t upm)
{
    return uvm_physseg_valid_p(upm) ? upm - 1 : UVM_PHYSSEG_TYPE_INVALID;
}

bool uvm_physseg_valid_p(uvm_physseg_t upm)
{
    return upm >= 0 && upm < vm_nphysseg && (!uvm.page_init_done || vm_physmem[upm].pgs);
}

uvm_pfn_t uvm_physseg_get_start(uvm_physseg_t upm)
{
    return uvm_physseg_valid_p(upm) ? vm_physmem[upm].start : ~uvm_pfn_t{0};
}

uvm_pfn_t uvm_physseg_get_end(uvm_physseg_t upm)
{
    return uvm_physseg_valid_p(upm) ? vm_physmem[upm].end : ~uvm_pfn_t{0};
}

uvm_pfn_t uvm_physseg_get_avail_start(uvm_physseg_t upm)
{
    return uvm_physseg_valid_p(upm) ? vm_physmem[upm].avail_start : ~uvm_pfn_t{0};
}

uvm_pfn_t uvm_physseg_get_avail_end(uvm_physseg_t upm)
{
    return uvm_physseg_valid_p(upm) ? vm_physmem[upm].avail_end : ~uvm_pfn_t{0};
}

uvm_pfn_t uvm_physseg_get_highest_frame()
{
    return vm_nphysseg ? vm_physmem[vm_nphysseg - 1].end : 0;
}

vm_page *uvm_physseg_get_pg(uvm_physseg_t upm, std::size_t index)
{
    KASSERT(uvm_physseg_valid_p(upm));
    return &vm_physmem[upm].pgs[index];
}

int uvm_physseg_get_free_list(uvm_physseg_t upm)
{
    KASSERT(uvm_physseg_valid_p(upm));
    return vm_physmem[upm].free_list;
}

std::size_t uvm_physseg_get_start_hint(uvm_physseg_t upm)
{
    KASSERT(uvm_physseg_valid_p(upm));
    return vm_physmem[upm].start_hint;
}

bool uvm_physseg_set_start_hint(uvm_physseg_t upm, std::size_t hint)
{
    if (!uvm_physseg_valid_p(upm))
        return false;
    vm_physmem[upm].start_hint = hint;
    return true;
}

/* The descriptors of all segments are one block, managed by an extent on static storage. */
void uvm_physseg_seg_chomp_slab(uvm_physseg_t upm, vm_page *pages, std::size_t count)
{
    alignas(8) static constinit char storage[EXTENT_FIXED_STORAGE_SIZE(VM_PHYSSEG_MAX)] = {};
    unsigned long start = reinterpret_cast<unsigned long>(pages);
    unsigned long end = reinterpret_cast<unsigned long>(pages + count) - 1;

    KASSERT(uvm.page_init_done != true);
    uvm_physseg &seg = vm_physmem[upm];
    seg.ext = extent_create("Boot time slab", start, end, storage, sizeof(storage), EX_NOWAIT);
    KASSERT_TEXT(seg.ext, "seg->ext != NULL");
}

vm_page *uvm_physseg_seg_alloc_from_slab(uvm_physseg_t upm, std::size_t count)
{
    unsigned long pages;

    KASSERT_TEXT(count > 0, "pages > 0");
    uvm_physseg &seg = vm_physmem[upm];
    if (!seg.ext) {
        uvm_physseg_t upmp = uvm_physseg_get_prev(upm);
        KASSERT(upmp != UVM_PHYSSEG_TYPE_INVALID);
        seg.ext = vm_physmem[upmp].ext;
        KASSERT_TEXT(seg.ext, "seg->ext != NULL");
    }
    if (extent_alloc(seg.ext, {.size = count * sizeof(vm_page)}, EX_BOUNDZERO, &pages) != 0)
        panic("no room for the descriptors of %zu pages", count);
    return reinterpret_cast<vm_page *>(pages);
}

void uvm_physseg_init_seg(uvm_physseg_t upm, vm_page *pages)
{
    KASSERT_TEXT(upm != UVM_PHYSSEG_TYPE_INVALID && pages,
                 "upm != UVM_PHYSSEG_TYPE_INVALID && pgs != NULL");
    uvm_physseg &seg = vm_physmem[upm];
    KASSERT_TEXT(seg.pgs == nullptr, "seg->pgs == NULL");
    seg.pgs = pages;

    for (uvm_pfn_t frame = seg.start; frame < seg.end; frame++) {
        vm_page *pg = pages + std::size_t(frame - seg.start);
        pg->phys_addr = ptoa(frame) | unsigned(seg.free_list);
        VM_MDPAGE_INIT(&pg->mdpage, ptoa(frame));
        if (pmap_md_is_direct(ptoa(frame)))
            pg->mdpage.mdpg_attrs |= VM_PAGEMD_DIRECT;
        if (frame >= seg.avail_start && frame < seg.avail_end) {
            uvmexp.npages++;
            uvm_pagefree(pg);
        }
    }
}
