/* Are the pages of a pool and the free items on them where they belong? */
#include "kern/alloc/pool_impl.h"
#include "kern/base/printf.h"
#include <initializer_list>

static void print_label(const char *label)
{
    if (label)
        printf("%s: ", label);
}

static const char *page_around(const pool *pp, const void *address)
{
    // The negated size is a mask, which needs a power of two: with pages of 4096, 0x12345678
    // becomes 0x12345000.
    return reinterpret_cast<const char *>(reinterpret_cast<std::uintptr_t>(address) &
                                          -std::uintptr_t{pp->pr_alloc->pa_pagesz});
}

// Returns 1 for a page or item in the wrong place and 0 if all is well; a damaged magic number
// panics instead.
static int check_page(const pool *pp, const pool_item_header &ph, const char *label)
{
    const bool aligned = (pp->pr_roflags & PR_NOALIGN) == 0;
    int ordinal = 0;

    // Only a header inside its page can be compared with it; one from a header pool lies
    // elsewhere.
    if (aligned && (pp->pr_roflags & PR_PHINPAGE) && page_around(pp, &ph) != ph.ph_page) {
        print_label(label);
        printf("pool(%p:%s): page inconsistency: page %p; at page head addr %p (p %p)\n", pp,
               pp->pr_wchan, ph.ph_page, &ph, page_around(pp, &ph));
        return 1;
    }
    // Such pages keep no list in their free items, so there is nothing to follow.
    if (pp->pr_roflags & PR_USEBMAP)
        return 0;
    for (const pool_item &item : ph.ph_itemlist) {
        // Tested before the loop follows this item's link, which may be overwritten as well.
        if (item.pi_magic != PI_MAGIC) {
            print_label(label);
            printf("pool(%s): free list modified: magic=%x; page %p; item ordinal %d; addr %p\n",
                   pp->pr_wchan, item.pi_magic, ph.ph_page, ordinal, &item);
            panic("pool");
        }
        if (aligned && page_around(pp, &item) != ph.ph_page) {
            print_label(label);
            printf("pool(%p:%s): page inconsistency: page %p; item ordinal %d; addr %p (p %p)\n",
                   pp, pp->pr_wchan, ph.ph_page, ordinal, &item, page_around(pp, &item));
            return 1;
        }
        ordinal++;
    }
    return 0;
}

int pool_chk(pool *pp, const char *label)
{
    // Held for the whole walk, which ends at the first page with a fault.
    mutex_guard guard(pp->pr_lock);
    for (const pool_page_list *pages : {&pp->pr_emptypages, &pp->pr_fullpages, &pp->pr_partpages})
        for (const pool_item_header &ph : *pages)
            if (int result = check_page(pp, ph, label))
                return result;
    return 0;
}
