/*
 * Random operations on many maps that share a few pages, against a model that knows for each
 * address what its entry must be. Very few address-space numbers exist meanwhile, so they are
 * taken from one map and given to the next all the time.
 */
#include "arch/mips/trap/trap.h"
#include "kern/cpu/info.h"
#include "kern/process/proc.h"
#include "kern/test/ktest.h"
#include "kern/thread/head.h"
#include "uvm/map/map.h"
#include "uvm/pmap/pv_entries.h"
#include "uvm/pmap/tlb.h"
#include <array>

// Applies random pmap operations to real maps and to a plain model side by side, and compares the
// two after every step. `mappings` holds what each map should have at each address, and `pages`
// what belongs to a page whoever maps it: its contents and its marks. User addresses are reached
// by lending the current process a vmspace whose pmap is swapped, so only the active map and the
// kernel's can be read or written through the TLB. The limit on address-space numbers is lowered
// first and restored last.
static constexpr int MAPS = 9;
static constexpr int PAGES = 5;
static constexpr int KERNEL = 0; /* the first map is the kernel's */
static constexpr vsize_t TOP = 12 * PAGE_SIZE;

/* Runs of pages, also across the border of two tables, and the end of user space. */
static constexpr std::array<vaddr_t, 8> addresses = {
    0x00002000, 0x00004000, 0x00ffe000, 0x01000000, 0x01002000, 0x7effe000, 0x7f000000, 0x7fffe000};
static constexpr int ADDRESSES = addresses.size();

// `dirty` is the state of this one entry: a store passes without a trap. It needs `writable`, and
// it can be false while the page itself still counts as modified, as after write protection.
struct model_mapping {
    int page; /* -1: nothing */
    bool writable;
    bool dirty;
    bool wired;
};

struct model_page {
    vm_page *pg;
    std::uint32_t contents;
    bool modified;
    bool referenced;
};

static constinit pmap *maps[MAPS] = {};
static constinit model_mapping mappings[MAPS][ADDRESSES] = {};
static constinit model_page pages[PAGES] = {};
static constinit vmspace space = {};
static constinit int active = KERNEL;

static vaddr_t address_in(int map, int index)
{
    /* The kernel's own map fills up from below. */
    return map == KERNEL ? pmap_limits.virtual_end - TOP + index * PAGE_SIZE : addresses[index];
}

static volatile std::uint32_t &word_at(vaddr_t va)
{
    return *reinterpret_cast<volatile std::uint32_t *>(va);
}

static void activate(int map)
{
    // The pointer is exchanged between the two calls, with preemption off, so that no switch meets
    // a map that is half changed.
    kpreempt_guard guard;
    pmap_deactivate(curlwp);
    space.vm_map_.pmap = maps[map];
    pmap_activate(curlwp);
    active = map;
}

static void enter(int map, int index)
{
    model_mapping &m = mappings[map][index];
    int page = int(ktest_random() % PAGES);
    if (map == KERNEL && m.page >= 0)
        page = m.page; /* the kernel never maps a page over another one */
    model_page &p = pages[page];
    bool writable = ktest_random() % 2;
    bool wired = ktest_random() % 4 == 0;
    unsigned access = ktest_random() % 3; /* none, read, write */
    if (access == VM_PROT_WRITE && !writable)
        access = VM_PROT_READ;

    // The stated access counts as made already. The marks are set before `dirty` is derived from
    // them: a writable mapping entered without access is dirty at once if the page was modified
    // earlier, and clean otherwise.
    p.referenced |= access != 0;
    p.modified |= access == VM_PROT_WRITE;
    m = {page, writable, writable && p.modified, wired};
    KCHECK_EQ(pmap_enter(maps[map], address_in(map, index), uvm_vm_page_to_phys(p.pg),
                         writable ? VM_PROT_READ | VM_PROT_WRITE : VM_PROT_READ,
                         access | (wired ? PMAP_WIRED : 0u)),
              0);
}

static void forget(model_mapping &m)
{
    m = {-1, false, false, false};
}

static void write_protect(model_mapping &m)
{
    m.writable = m.dirty = false;
}

static void change_range(int map, int first, int last)
{
    // The end is exclusive, hence the added page. Indexes 2 to 3 give 0x00ffe000 up to one page
    // past 0x01000000, across two tables.
    vaddr_t start = address_in(map, first), end = address_in(map, last) + PAGE_SIZE;
    bool remove = ktest_random() % 2;

    if (remove)
        pmap_remove(maps[map], start, end);
    else
        pmap_protect(maps[map], start, end, VM_PROT_READ);
    for (int i = first; i <= last; i++)
        remove ? forget(mappings[map][i]) : write_protect(mappings[map][i]);
}

static void change_page(int page)
{
    model_page &p = pages[page];
    unsigned what = ktest_random() % 4;

    if (what == 0)
        pmap_page_protect(p.pg, VM_PROT_NONE);
    else if (what == 1)
        pmap_page_protect(p.pg, VM_PROT_READ);
    else if (what == 2)
        KCHECK_EQ(pmap_clear_modify(p.pg), p.modified);
    else
        KCHECK_EQ(pmap_clear_reference(p.pg), p.referenced);

    // The calls name no map, so the mappings of the page are looked for in all of them. Clearing
    // the reference alters no entry; clearing the modification takes `dirty` away, so that the
    // next store is noticed again.
    for (auto &map : mappings) {
        for (model_mapping &m : map) {
            if (m.page != page)
                continue;
            if (what == 0)
                forget(m);
            else if (what == 1)
                write_protect(m);
            else if (what == 2)
                m.dirty = false;
        }
    }
    if (what == 2)
        p.modified = false;
    else if (what == 3)
        p.referenced = false;
}

/* Through the TLB, whose misses read the tables. */
static void use(int map, int index)
{
    model_mapping &m = mappings[map][index];
    vaddr_t va = address_in(map, index);

    if (m.page < 0)
        return;
    model_page &p = pages[m.page];
    // A page has one value however it is mapped, so what was stored through another map or address
    // has to appear here.
    KCHECK_EQ(word_at(va), p.contents);
    // A store would fault, so the handler is asked directly, and must refuse.
    if (!m.writable) {
        KCHECK(!emulate_dirty_bit(va, true));
        return;
    }
    if (ktest_random() % 2) {
        word_at(va) = p.contents = ktest_random();
        // Evaluated before `dirty` is set. Through an entry that is dirty already the store does
        // not trap, so a reference mark cleared earlier stays cleared.
        p.referenced |= !m.dirty; /* only the first store is noticed */
        m.dirty = p.modified = true;
    }
}

static void unwire(int map, int index)
{
    if (mappings[map][index].wired) {
        pmap_unwire(maps[map], address_in(map, index));
        mappings[map][index].wired = false;
    }
}

/* As when a program ends, and the next one starts. */
static void replace(int map)
{
    if (map == KERNEL)
        return;
    if (map == active) {
        pmap_remove_all(maps[map]);
        pmap_remove(maps[map], 0, VM_MAXUSER_ADDRESS);
        pmap_update(maps[map]);
        // The map goes on being used, so the number set in the CPU must be the one the map holds
        // now.
        KCHECK_EQ(curcpu()->ci_pmap_asid_cur, maps[map]->pm_pai[0].pai_asid);
    } else {
        pmap_remove_all(maps[map]);
        pmap_remove(maps[map], 0, VM_MAXUSER_ADDRESS);
        pmap_destroy(maps[map]);
        maps[map] = pmap_create();
    }
    for (model_mapping &m : mappings[map])
        forget(m);
}

static void check_tables()
{
    // Goes up for each mapping in the model and down for each record on the page's list. Three
    // mappings give 3, and the embedded record with two more brings that back to 0.
    int listed[PAGES] = {};

    for (int map = 0; map < MAPS; map++) {
        int resident = 0, wired = 0;
        for (int i = 0; i < ADDRESSES; i++) {
            const model_mapping &m = mappings[map][i];
            const pt_entry_t *ptep = pmap_pte_lookup(maps[map], address_in(map, i));
            pt_entry_t pte = ptep ? *ptep : pte_invalid(maps[map]);
            if (m.page < 0) {
                KCHECK_EQ(pte, pte_invalid(maps[map]));
                continue;
            }
            resident++;
            wired += m.wired;
            listed[m.page]++;
            KCHECK_EQ(pte, pte_frame(uvm_vm_page_to_phys(pages[m.page].pg)) | PTE_V | pte_cached() |
                               (map == KERNEL ? PTE_G : 0) | (m.writable ? 0 : PTE_RO) |
                               (m.dirty ? PTE_D : 0) | (m.wired ? PTE_WIRED : 0));
        }
        // The kernel's map also holds mappings made outside the test, so its totals cannot be
        // predicted.
        if (map != KERNEL) {
            KCHECK_EQ(pmap_resident_count(maps[map]), resident);
            KCHECK_EQ(pmap_wired_count(maps[map]), wired);
        }
    }
    for (int page = 0; page < PAGES; page++) {
        KCHECK_EQ(pmap_is_modified(pages[page].pg), pages[page].modified);
        KCHECK_EQ(pmap_is_referenced(pages[page].pg), pages[page].referenced);
        for (const pv_entry *pv = &pages[page].pg->mdpage.mdpg_first; pv && pv->pv_pmap;
             pv = pv->pv_next)
            listed[page]--;
        KCHECK_EQ(listed[page], 0);
    }
}

static bool matches(const tlbmask &a, const tlbmask &b)
{
    // Two entries collide if they are for the same page and either is global or their numbers, the
    // low eight bits, agree. Global means PTE_G in both halves.
    return trunc_page(a.tlb_hi) == trunc_page(b.tlb_hi) &&
           ((a.tlb_lo0 & a.tlb_lo1 & PTE_G) || (b.tlb_lo0 & b.tlb_lo1 & PTE_G) ||
            (a.tlb_hi & 0xff) == (b.tlb_hi & 0xff));
}

static pmap *owner_of(const tlbmask &entry)
{
    if (entry.tlb_lo0 & entry.tlb_lo1 & PTE_G)
        return pmap_kernel();
    for (pmap *map : maps)
        if (map != pmap_kernel() && map->pm_pai[0].pai_asid == (entry.tlb_hi & 0xff))
            return map;
    return nullptr;
}

static void check_tlb()
{
    static constinit tlbmask entries[64];
    unsigned count = mips_options.mips_num_tlb_entries;

    {
        spl_guard guard(IPL_HIGH); /* handlers of interrupts may move what was read already */
        for (unsigned i = 0; i < count; i++)
            tlb_read_entry(i, &entries[i]);
    }
    for (unsigned i = 0; i < count; i++) {
        const tlbmask &entry = entries[i];
        if (pmap_md_direct_mapped_vaddr_p(entry.tlb_hi))
            continue; /* an empty one */
        // An address that matches two entries has no defined translation, so each pair is compared
        // once.
        for (unsigned j = 0; j < i; j++)
            KCHECK(!matches(entry, entries[j]));

        if (pmap *map = owner_of(entry)) {
            const pt_entry_t *ptep = pmap_pte_lookup(map, trunc_page(entry.tlb_hi));
            // PTE_RO and PTE_WIRED are kept in the table only, so they are masked off. All else
            // has to agree, or the TLB holds a stale translation.
            KCHECK(ptep && entry.tlb_lo0 == (*ptep & ~(PTE_RO | PTE_WIRED)));
        } else {
            /* Left behind by a map that is gone or lost its number: nobody may get it. */
            KCHECK(pmap_tlb_asid_inuse_p(&pmap_tlb0_info, entry.tlb_hi & 0xff));
        }
    }
}

/* From now on there are so many numbers. Whoever has one gets another. */
static void limit_asids(std::uint32_t maximum)
{
    for (pmap_asid_info &pai : pmap_tlb0_info.ti_pais)
        pmap_tlb_asid_release_all(record_of<pmap, &pmap::pm_pai>(&pai));
    pmap_tlb0_info.ti_asid_max = maximum;
    pmap_tlb0_info.ti_asids_free = 0;
    // Last, so that no translation outlives the number it was made with.
    tlb_invalidate_all();
}

KTEST(random_operations_agree_with_a_model)
{
    proc *p = curproc();
    vmspace *own = p->p_vmspace;
    unsigned pv_entries = pv_entries_out();

    // Fewer numbers than the eight user maps can need, so they run out again and again.
    limit_asids(4);
    for (int i = 0; i < PAGES; i++) {
        pages[i].pg = uvm_pagealloc(nullptr, 0, nullptr, PGA_ZERO);
        KREQUIRE(pages[i].pg);
    }
    for (int i = 0; i < MAPS; i++) {
        maps[i] = i == KERNEL ? pmap_kernel() : pmap_create();
        // The zeroes of static storage would mean page 0, so each slot is emptied first.
        for (model_mapping &m : mappings[i])
            forget(m);
    }
    space.vm_map_.pmap = pmap_kernel();
    p->p_vmspace = &space;

    std::uint64_t reinits = pmap_tlb0_info.ti_evcnt_asid_reinits.ev_count;
    for (int step = 0; step < 6000; step++) {
        int map = int(ktest_random() % MAPS);
        int index = int(ktest_random() % ADDRESSES);
        unsigned what = ktest_random() % 32;
        // Of 32 draws 12 enter, 4 activate, 10 use, 2 change a range, 2 a page and 1 unwires. The
        // last one calls replace in a quarter of cases, so in about 1 step of 128.
        if (what < 12)
            enter(map, index);
        else if (what < 16)
            activate(map);
        else if (what < 26)
            use(ktest_random() % 4 ? active : KERNEL, index);
        else if (what < 28)
            change_range(map, index, index + int(ktest_random() % (ADDRESSES - index)));
        else if (what < 30)
            change_page(int(ktest_random() % PAGES));
        else if (what < 31)
            unwire(map, index);
        else if (ktest_random() % 4 == 0)
            replace(map);
        check_tables();
        check_tlb();
    }
    KCHECK(pmap_tlb0_info.ti_evcnt_asid_reinits.ev_count > reinits + 50);

    // The kernel's map must be active before the borrowed space is given up and the maps are
    // destroyed.
    activate(KERNEL);
    p->p_vmspace = own;
    for (pmap *map : maps)
        tlb_walk(map, pmap_md_tlb_check_entry);
    for (int i = 0; i < MAPS; i++) {
        pmap_remove(maps[i], address_in(i, 0), address_in(i, ADDRESSES - 1) + PAGE_SIZE);
        if (i != KERNEL)
            pmap_destroy(maps[i]);
    }
    KCHECK_EQ(pv_entries_out(), pv_entries);
    for (model_page &page : pages)
        uvm_pagefree(page.pg);
    limit_asids(ASID_LIMIT - 1);
}
