/* Physical pages in tests. */
#pragma once

#include "kern/alloc/pool.h"
#include "uvm/page/page.h"

/* Holds all free pages but a few, so that memory runs out soon. */
class page_hog
{
public:
    explicit page_hog(int left)
    {
        while (uvm_availmem(false) > left)
            if (vm_page *pg = uvm_pagealloc(nullptr, 0, nullptr, 0))
                pages_.push_back(pg);
    }
    ~page_hog() { uvm_pglistfree(&pages_); }
    page_hog(const page_hog &) = delete;
    page_hog &operator=(const page_hog &) = delete;

private:
    pglist pages_;
};

/* Free pages, after the pools have given back what they only keep for later. */
inline int settled_free_pages()
{
    const int inactive = pool_inactive_time;
    pool *first, *pp;

    pool_inactive_time = 0;
    /* What one pool gives back may empty another, so that it has a page to give next time. */
    for (int quiet = 0; quiet < 2; quiet++) {
        bool any = pool_drain(&first);
        do {
            any |= pool_drain(&pp);
        } while (pp != first);
        if (any)
            quiet = -1;
    }
    pool_inactive_time = inactive;
    return uvm_availmem(false);
}
