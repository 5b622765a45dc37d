/*
 * Pools as the debugger shows them. The system stands still, so nothing is locked; a list that is
 * damaged may have no end, and is followed no further than it can be long.
 */
#include "kern/alloc/pool_impl.h"
#include "kern/base/printf.h"
#include "lib/libkern/string.h"
#include <initializer_list>

using printer = void (*)(const char *, ...);

// Bounds lists of groups, for which there is no count to go by as there is for pages and items.
static constexpr unsigned LONGEST_LIST = 10000;

template <class Function>
static void each_page(const pool *pp, const pool_page_list &pages, Function function)
{
    // The pool's own count is the bound: with 3 pages, a fourth entry in a looping list ends the
    // walk before the function sees it. The function returns false to stop earlier.
    unsigned left = pp->pr_npages;
    for (const pool_item_header &ph : pages)
        if (left-- == 0 || !function(ph))
            return;
}

template <class Function>
static void each_free_item(const pool *pp, const pool_item_header &ph, Function function)
{
    // No page can have more free items than it has items, so a longer list is damaged.
    unsigned left = pp->pr_itemsperpage;
    for (const pool_item &item : ph.ph_itemlist)
        if (left-- == 0 || !function(item))
            return;
}

template <class Function>
static void each_group(const pool_cache_group *first, Function function)
{
    // Unlike the two walks above, this one cannot be stopped by the function.
    unsigned left = LONGEST_LIST;
    for (const pool_cache_group *g = first; g && left > 0; g = g->pcg_next, left--)
        function(*g);
}

/* One pool. */

static void print_pages(const pool *pp, const char *title, const pool_page_list &pages,
                        printer print)
{
    if (pages.empty())
        return;
    print("\n\t%s page list:\n", title);
    each_page(pp, pages, [&](const pool_item_header &ph) {
        print("\t\tpage %p, nmissing %d, time %u\n", ph.ph_page, ph.ph_nmissing, ph.ph_time);
        // There is no list of items to check; true goes on to the next page.
        if (pp->pr_roflags & PR_USEBMAP)
            return true;
        // Only damaged items are printed, so an intact page shows just its own line.
        each_free_item(pp, ph, [&](const pool_item &item) {
            if (item.pi_magic != PI_MAGIC)
                print("\t\t\titem %p, magic 0x%x\n", &item, item.pi_magic);
            return true;
        });
        return true;
    });
}

static void print_cache(const pool_cache *pc, bool with_groups, printer print)
{
    const pool_cache_totals sum = pool_cache_count(pc);

    print("\tcpu layer hits %llu misses %llu\n", sum.hits, sum.misses);
    // What missed in a CPU's groups was tried in the shared list, and only the rest went to the
    // pool: 100 misses with 30 pool misses make 70 hits here.
    print("\tcache layer hits %llu misses %llu\n", sum.misses - sum.pool_misses, sum.pool_misses);
    print("\tcache layer full groups %u\n", unsigned(sum.full));
    if (!with_groups)
        return;
    print("\tfull cache groups:\n");
    each_group(pc->pc_fullgroups, [&](const pool_cache_group &group) {
        print("\t\tgroup %p: avail %d\n", &group, group.pcg_avail);
        // The count in a damaged group may be anything, so no more than the largest group can hold
        // is printed.
        for (unsigned i = 0; i < group.pcg_avail && i < PCG_NOBJECTS_LARGE; i++)
            print("\t\t\t%p\n", group.pcg_objects[i]);
    });
}

static void print_in_short(const pool *pp, printer print)
{
    // The counters are cut to 32 bits here; print_counts() shows them as long.
    print(" %s:%p:%u:%u:%u:%u:%u:%u:%u:%u:%u:%u\n", pp->pr_wchan, pp, pp->pr_size, pp->pr_align,
          pp->pr_npages, pp->pr_nitems, pp->pr_nout, unsigned(pp->pr_nget), unsigned(pp->pr_nput),
          unsigned(pp->pr_npagealloc), unsigned(pp->pr_npagefree), pp->pr_nidle);
}

static void print_counts(const pool *pp, printer print)
{
    print(" %s: size %u, align %u, ioff %u, roflags 0x%08x\n", pp->pr_wchan, pp->pr_size,
          pp->pr_align, pp->pr_itemoffset, pp->pr_roflags);
    print("\tpool %p, alloc %p\n", pp, pp->pr_alloc);
    print("\tminitems %u, minpages %u, maxpages %u, npages %u\n", pp->pr_minitems, pp->pr_minpages,
          pp->pr_maxpages, pp->pr_npages);
    print("\titemsperpage %u, nitems %u, nout %u, hardlimit %u\n", pp->pr_itemsperpage,
          pp->pr_nitems, pp->pr_nout, pp->pr_hardlimit);
    print("\tnget %lu, nfail %lu, nput %lu\n", static_cast<unsigned long>(pp->pr_nget),
          static_cast<unsigned long>(pp->pr_nfail), static_cast<unsigned long>(pp->pr_nput));
    print("\tnpagealloc %lu, npagefree %lu, hiwat %u, nidle %lu\n",
          static_cast<unsigned long>(pp->pr_npagealloc),
          static_cast<unsigned long>(pp->pr_npagefree), pp->pr_hiwat,
          static_cast<unsigned long>(pp->pr_nidle));
}

/* Modifiers: p, its pages; c, what its cache holds; s, a line; S, only if it was ever used. */
void pool_printit(pool *pp, const char *modifier, printer print) SYSTEM_STANDS_STILL
{
    if (!pp) {
        print("Must specify a pool to print.\n");
        return;
    }
    // Not the same as the small letter: this one skips pools that never had a successful get, and
    // works together with the others.
    if (strchr(modifier, 'S') && pp->pr_nget == 0)
        return;
    // Has no newline, because both forms below go on in the same line.
    print(pp->pr_cache ? "POOLCACHE" : "POOL");
    if (strchr(modifier, 's'))
        return print_in_short(pp, print);
    print_counts(pp, print);
    if (strchr(modifier, 'p')) {
        print_pages(pp, "empty", pp->pr_emptypages, print);
        print_pages(pp, "full", pp->pr_fullpages, print);
        print_pages(pp, "partial", pp->pr_partpages, print);
        if (pp->pr_curpage)
            print("\tcurpage %p\n", pp->pr_curpage);
        else
            print("\tno current page\n");
    }
    // The hit counts are shown for any pool with a cache; the modifier only adds the groups.
    if (pp->pr_cache)
        print_cache(pp->pr_cache, strchr(modifier, 'c'), print);
}

void pool_printall(const char *modifier, printer print)
{
    for (pool &p : pool_head)
        pool_printit(&p, modifier, print);
}

/* Whose item is at an address? */

static const pool_item_header *page_with(const pool *pp, std::uintptr_t address)
{
    const pool_item_header *found = nullptr;
    for (const pool_page_list *pages : {&pp->pr_emptypages, &pp->pr_fullpages, &pp->pr_partpages})
        each_page(pp, *pages, [&](const pool_item_header &ph) {
            // Unsigned, so one comparison covers both ends: for a page of 0x1000 at 0x5000, 0x5fff
            // gives 0xfff and matches, while 0x4fff wraps to a huge number and does not.
            if (address - reinterpret_cast<std::uintptr_t>(ph.ph_page) < pp->pr_alloc->pa_pagesz)
                found = &ph;
            // Ends the walk of this list only. The next list still has its first page looked at,
            // which leaves `found` alone unless it holds the address too.
            return !found;
        });
    return found;
}

static bool is_free(const pool *pp, const pool_item_header *ph, unsigned index, const char *item)
{
    // With nothing missing every item is free, and neither bitmap nor list is needed.
    if (ph->ph_nmissing == 0)
        return true;
    // A set bit means free: item 37 is bit 5 of word 1.
    if (pp->pr_roflags & PR_USEBMAP)
        return ph->ph_bitmap[index / 32] >> index % 32 & 1;
    bool found = false;
    // Compares starts of items, so `item` must not point into the middle of one.
    each_free_item(pp, *ph, [&](const pool_item &other) {
        found = reinterpret_cast<const char *>(&other) == item;
        return !found;
    });
    return found;
}

static bool is_in(const pool_cache_group *group, const char *item)
{
    // No group at all counts as not found, and a damaged count cannot lead beyond the largest
    // group.
    for (unsigned i = 0; group && i < group->pcg_avail && i < PCG_NOBJECTS_LARGE; i++)
        if (group->pcg_objects[i] == item)
            return true;
    return false;
}

/* The CPU that has it in one of its groups; -1: none has. */
static int cpu_that_caches(const pool_cache *pc, const char *item)
{
    for (unsigned i = 0; i < POOL_CACHE_CPUS; i++) {
        const pool_cache_cpu *cc = pc->pc_cpus[i];
        // Looks at the CPU's own two groups only; full groups in the shared list belong to no CPU.
        if (cc && (is_in(cc->cc_current, item) || is_in(cc->cc_previous, item)))
            return i;
    }
    return -1;
}

static bool is_in_full_group(const pool_cache *pc, const char *item)
{
    bool found = false;
    // The walk goes on after a hit, so results are combined; a plain assignment would let a later
    // group undo it.
    each_group(pc->pc_fullgroups,
               [&](const pool_cache_group &group) { found |= is_in(&group, item); });
    return found;
}

static const char *state_of(const pool *pp, const pool_item_header *ph, unsigned index,
                            const char *item)
{
    // Static because the caller gets a pointer to it; the text lasts until the next call.
    static constinit char cached[24];

    // The order matters: for the pool, an item that sits in a cache is still out, so only what is
    // not free is looked for in the caches, and what they lack is really allocated.
    if (is_free(pp, ph, index, item))
        return "free";
    if (!pp->pr_cache)
        return "allocated";
    const int cpu = cpu_that_caches(pp->pr_cache, item);
    if (cpu >= 0) {
        snprintf(cached, sizeof(cached), "cached by CPU %u", unsigned(cpu));
        return cached;
    }
    return is_in_full_group(pp->pr_cache, item) ? "cached" : "allocated";
}

void pool_whatis(std::uintptr_t address, printer print)
{
    // Does not stop at a match, so each pool with an item at this address gets a line.
    for (const pool &p : pool_head) {
        const pool_item_header *ph = page_with(&p, address);
        if (!ph)
            continue;
        const char *first = ph->ph_page + ph->ph_off;
        const std::uintptr_t offset = address - reinterpret_cast<std::uintptr_t>(first);
        // With items of 32 bytes, offset 70 is item 2 and is printed as its address +6. Spare
        // bytes behind the last item give an index that is too large and are passed over.
        const unsigned index = offset / p.pr_size;
        if (index >= p.pr_itemsperpage) /* the page's own record */
            continue;
        const char *item = first + index * p.pr_size;
        print("%p is %p+%zu in POOL '%s' (%s)\n", reinterpret_cast<void *>(address), item,
              std::size_t(offset % p.pr_size), p.pr_wchan, state_of(&p, ph, index, item));
    }
}
