/* Physical pages in tests. */
#pragma once

#include "kern/alloc/pool.h"
#include "uvm/page/page.h"
#include "uvm/uvm.h"

/* Holds all free pages but a few, so that memory runs out soon. To the kernel it is that small. */
class page_hog
{
public:
    explicit page_hog(int left)
    {
        while (uvm_availmem(false) > left)
            if (vm_page *pg = uvm_pagealloc(nullptr, 0, nullptr, 0)) {
                pages_.push_back(pg);
                uvmexp.npages--;
            }
    }
    ~page_hog()
    {
        for (const vm_page *pg = pages_.first(); pg; pg = pglist::next(pg))
            uvmexp.npages++;
        uvm_pglistfree(&pages_);
    }
    page_hog(const page_hog &) = delete;
    page_hog &operator=(const page_hog &) = delete;

private:
    pglist pages_;
};

/* Free pages, after the pools have given back what they only keep for later. */
inline int settled_free_pages()
{
    /* What one pool gives back may empty another, so that it has a page to give next time. */
    constexpr int TWICE_ALL_POOLS = 250;
    const int inactive = pool_inactive_time;

    pool_inactive_time = 0;
    for (int fruitless = 0; fruitless < TWICE_ALL_POOLS;)
        fruitless = pool_drain(nullptr) ? 0 : fruitless + 1;
    pool_inactive_time = inactive;
    return uvm_availmem(false);
}
