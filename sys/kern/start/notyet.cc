/*
 * What finished code calls and nobody has built yet. Each function refuses honestly:
 * with an error number where its callers can live with one, with a panic that names it
 * where they cannot. This file only ever shrinks.
 */
#include "kern/start/assert.h"

#include "kern/alloc/kmem.h"
#include "kern/alloc/pool.h"
#include "machine/cache_line.h"
#include "machine/ipl.h"
#include <bit>

constinit unsigned coherency_unit = 32;

/*
 * The first allocator: blocks of powers of two, aligned to their size, from one static
 * arena. A returned block serves the next request for its size.
 */
static constexpr unsigned FIRST_ORDERS = 23;
alignas(8192) static char first_arena[4 << 20];
static constinit std::size_t first_arena_used = 0;
static constinit void *first_free[FIRST_ORDERS] = {};

static unsigned first_order(std::size_t size)
{
    return std::bit_width((size < 8 ? 8 : size) - 1);
}

static void *first_alloc(std::size_t size, unsigned flags)
{
    unsigned order = first_order(size);
    std::size_t block = std::size_t{1} << order;
    spl_guard guard(IPL_HIGH);

    if (void *p = order < FIRST_ORDERS ? first_free[order] : nullptr) {
        first_free[order] = *static_cast<void **>(p);
        return p;
    }
    std::size_t start = (first_arena_used + block - 1) & -block;
    if (start > sizeof(first_arena) || block > sizeof(first_arena) - start) {
        if (!(flags & KM_NOSLEEP))
            panic("first_alloc: no memory for %zu bytes", size);
        return nullptr;
    }
    first_arena_used = start + block;
    return first_arena + start;
}

void *kmem_intr_alloc(std::size_t size, unsigned flags)
{
    KASSERT(size > 0);
    return first_alloc(size, flags);
}

void *kmem_intr_zalloc(std::size_t size, unsigned flags)
{
    void *p = kmem_intr_alloc(size, flags);
    return p ? __builtin_memset(p, 0, size) : nullptr;
}

void kmem_intr_free(void *p, std::size_t size)
{
    unsigned order = first_order(size);
    spl_guard guard(IPL_HIGH);
    *static_cast<void **>(p) = first_free[order];
    first_free[order] = p;
}

void *kmem_alloc(std::size_t size, unsigned flags)
{
    return kmem_intr_alloc(size, flags);
}

void *kmem_zalloc(std::size_t size, unsigned flags)
{
    return kmem_intr_zalloc(size, flags);
}

void kmem_free(void *p, std::size_t size)
{
    kmem_intr_free(p, size);
}

/* Pools on it keep nothing back: every object is constructed anew. */
void pool_init(pool *pp, std::size_t size, unsigned align, unsigned, unsigned, const char *wchan,
               pool_allocator *, int)
{
    *pp = {};
    pp->pr_size = size > align ? size : align;
    pp->pr_wchan = wchan;
}

void *pool_get(pool *pp, unsigned flags)
{
    void *item = first_alloc(pp->pr_size, flags);
    return item && (flags & PR_ZERO) ? __builtin_memset(item, 0, pp->pr_size) : item;
}

void pool_put(pool *pp, void *item)
{
    kmem_intr_free(item, pp->pr_size);
}

struct pool_cache {
    pool pc_pool;
    int (*pc_ctor)(void *, void *, unsigned);
    void (*pc_dtor)(void *, void *);
    void *pc_arg;
};

pool_cache *pool_cache_init(std::size_t size, unsigned align, unsigned, unsigned flags,
                            const char *wchan, pool_allocator *allocator, int ipl,
                            int (*ctor)(void *, void *, unsigned), void (*dtor)(void *, void *),
                            void *argument)
{
    auto *cache = static_cast<pool_cache *>(first_alloc(sizeof(pool_cache), KM_SLEEP));
    pool_init(&cache->pc_pool, size, align, 0, flags, wchan, allocator, ipl);
    cache->pc_ctor = ctor;
    cache->pc_dtor = dtor;
    cache->pc_arg = argument;
    return cache;
}

void pool_cache_destroy(pool_cache *cache)
{
    kmem_intr_free(cache, sizeof(pool_cache));
}

void *pool_cache_get_paddr(pool_cache *cache, unsigned flags, std::uint64_t *)
{
    void *object = pool_get(&cache->pc_pool, flags);
    if (object && cache->pc_ctor && cache->pc_ctor(cache->pc_arg, object, flags)) {
        pool_put(&cache->pc_pool, object);
        return nullptr;
    }
    return object;
}

void pool_cache_put_paddr(pool_cache *cache, void *object, std::uint64_t)
{
    if (cache->pc_dtor)
        cache->pc_dtor(cache->pc_arg, object);
    pool_put(&cache->pc_pool, object);
}
