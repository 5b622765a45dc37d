/* Where the pages of pools come from. */
#include "kern/alloc/pool.h"
#include "kern/alloc/vmem.h"
#include "kern/alloc/vmem_impl.h"
#include "uvm/map/km.h"

static unsigned arena_flags(unsigned request)
{
    return (request & PR_WAITOK ? VM_SLEEP : VM_NOSLEEP) | VM_INSTANTFIT;
}

/* Directly mapped ones, unless a page is larger than the machine's. */
static void *pool_page_alloc(pool *pp, unsigned flags)
{
    vmem_addr_t page;
    if (uvm_km_kmem_alloc(kmem_va_arena, pp->pr_alloc->pa_pagesz, arena_flags(flags), &page) != 0)
        return nullptr;
    return reinterpret_cast<void *>(page);
}

static void pool_page_free(pool *pp, void *page)
{
    uvm_km_kmem_free(kmem_va_arena, reinterpret_cast<vmem_addr_t>(page), pp->pr_alloc->pa_pagesz);
}

/* For the allocators' own records, which must not wait for those allocators. */
static void *alloc_meta(pool *pp, unsigned flags)
{
    vmem_addr_t page;
    if (vmem_alloc(kmem_meta_arena, pp->pr_alloc->pa_pagesz, flags, &page) != 0)
        return nullptr;
    return reinterpret_cast<void *>(page);
}

static void *pool_page_alloc_meta(pool *pp, unsigned flags)
{
    return alloc_meta(pp, arena_flags(flags));
}

static void pool_page_free_meta(pool *pp, void *page)
{
    vmem_free(kmem_meta_arena, reinterpret_cast<vmem_addr_t>(page), pp->pr_alloc->pa_pagesz);
}

/* The page will hold boundary tags, so taking it must not ask for more of them. */
static void *pool_page_alloc_vmem_meta(pool *pp, unsigned flags)
{
    return alloc_meta(pp, arena_flags(flags) | VM_POPULATING);
}

constinit pool_allocator pool_allocator_kmem = {pool_page_alloc, pool_page_free};
constinit pool_allocator pool_allocator_nointr = {pool_page_alloc, pool_page_free};
constinit pool_allocator pool_allocator_meta = {pool_page_alloc_meta, pool_page_free_meta};
constinit pool_allocator pool_allocator_vmem_meta = {pool_page_alloc_vmem_meta,
                                                     pool_page_free_meta};

#define BIG(order) {pool_page_alloc, pool_page_free, PAGE_SIZE << order}
constinit pool_allocator pool_allocator_big[12] = {BIG(0), BIG(1), BIG(2),  BIG(3),
                                                   BIG(4), BIG(5), BIG(6),  BIG(7),
                                                   BIG(8), BIG(9), BIG(10), BIG(11)};
#undef BIG
