/*
 * Memory of any size, from a pool cache for each class of sizes, or as whole pages.
 *
 * Behind the bytes that were asked for stands their number. It has to be there, and equal
 * to what the caller says, when the block is freed.
 */
#include "kern/alloc/kmem.h"
#include "kern/alloc/pool_impl.h"
#include "kern/alloc/vmem.h"
#include "kern/cpu/info.h"
#include "lib/libkern/rounding.h"
#include "uvm/map/km.h"
#include <span>

static constexpr std::size_t KMEM_ALIGN = 8;
static constexpr unsigned SMALL_SHIFT = 3; /* a step of the first table */
static constexpr unsigned BIG_SHIFT = 11;
static constexpr std::size_t SMALL_MAX = 1024;
static constexpr std::size_t BIG_MAX = 8192;
static constexpr std::size_t LINE = 128;
// No block from a cache is this large, so a second free finds a tag that cannot match, as long as
// nothing has overwritten it.
static constexpr std::uint32_t FREED_TAG = ~std::uint32_t{0};

struct kmem_class {
    std::size_t size;
    const char *name;
};

static constexpr kmem_class kmem_cache_sizes[] = {
    {8, "kmem-00008"},   {16, "kmem-00016"},   {32, "kmem-00032"},  {64, "kmem-00064"},
    {128, "kmem-00128"}, {256, "kmem-00256"},  {384, "kmem-00384"}, {512, "kmem-00512"},
    {768, "kmem-00768"}, {1024, "kmem-01024"},
};

static constexpr kmem_class kmem_cache_big_sizes[] = {
    {2048, "kmem-02048"},
    {4096, "kmem-04096"},
    {8192, "kmem-08192"},
};

/* The cache for a size, by its number of steps. */
static constinit pool_cache *kmem_cache[SMALL_MAX >> SMALL_SHIFT] = {};
static constinit pool_cache *kmem_cache_big[BIG_MAX >> BIG_SHIFT] = {};

/* Small blocks have no room for lines of their own; the largest are pages. */
static void create_classes(std::span<const kmem_class> classes, std::span<pool_cache *> table,
                           unsigned shift)
{
    // The steps run on from one class to the next, so classes must be listed in ascending order
    // and the last must end the table. With a shift of 3, class 16 gets step 1, class 32 steps 2
    // and 3, class 64 steps 4 to 7.
    std::size_t step = 0;
    for (const kmem_class &c : classes) {
        // The promise of kmem_aligns in kmem.h rests on these alignments, so the two must change
        // together.
        unsigned align = c.size < LINE ? KMEM_ALIGN : c.size < PAGE_SIZE ? LINE : PAGE_SIZE;
        unsigned flags = c.size < LINE ? unsigned{PR_NOTOUCH} : 0;
        pool_cache *cache = pool_cache_init(c.size, {.name = c.name,
                                                     .align = align,
                                                     .flags = flags,
                                                     .allocator = &pool_allocator_kmem,
                                                     .ipl = IPL_VM});
        for (; step < c.size >> shift; step++)
            table[step] = cache;
    }
}

// Must run before the first allocation: an empty table entry is null, which would be taken for
// whole pages.
void kmem_init()
{
    create_classes(kmem_cache_sizes, kmem_cache, SMALL_SHIFT);
    create_classes(kmem_cache_big_sizes, kmem_cache_big, BIG_SHIFT);
}

std::size_t kmem_roundup_size(std::size_t size)
{
    return round_up(size, KMEM_ALIGN);
}

/* Null: whole pages. The rounded size and the tag behind it must fit. */
static pool_cache *cache_for(std::size_t size)
{
    // Size 9 rounds to 16, the tag ends at byte 19, and step 2 is the class of 32. Size 1017
    // rounds to 1024, ends at 1027 and gets the class of 2048. Near SIZE_MAX the sum wraps, but
    // sizes above BIG_MAX - KMEM_ALIGN never use it.
    std::size_t last = kmem_roundup_size(size) + sizeof(std::uint32_t) - 1;
    if (size <= SMALL_MAX - KMEM_ALIGN)
        return kmem_cache[last >> SMALL_SHIFT];
    return size <= BIG_MAX - KMEM_ALIGN ? kmem_cache_big[last >> BIG_SHIFT] : nullptr;
}

/* The tag stands wherever the block ends. */
static std::uint32_t read_tag(const void *p, std::size_t size)
{
    std::uint32_t tag;
    // Copied as bytes, since p + size need not be aligned for a 32-bit access.
    __builtin_memcpy(&tag, static_cast<const char *>(p) + size, sizeof(tag));
    return tag;
}

static void write_tag(void *p, std::size_t size, std::uint32_t tag)
{
    __builtin_memcpy(static_cast<char *>(p) + size, &tag, sizeof(tag));
}

static void *alloc_pages(std::size_t size, unsigned flags)
{
    // Used and free space together: more than this can never be had, so a sleeper would wait
    // forever. The test also has to precede round_page(), which would wrap SIZE_MAX to 0.
    vmem_size_t most = vmem_size(kmem_arena, VMEM_ALLOC | VMEM_FREE);
    if (size > most) {
        if (flags & KM_SLEEP)
            panic("kmem_alloc: %zu bytes of %zu", size, std::size_t(most));
        return nullptr;
    }
    unsigned sleep = flags & KM_SLEEP ? VM_SLEEP : VM_NOSLEEP;
    vmem_addr_t address;
    if (uvm_km_kmem_alloc(kmem_va_arena, round_page(size), sleep | VM_INSTANTFIT, &address) != 0)
        return nullptr;
    auto *p = reinterpret_cast<void *>(address);
    mark_allocated(p, size, round_page(size));
    return p;
}

static void free_pages(void *p, std::size_t size)
{
    // The end of the last page was off limits to the old owner; whoever gets these addresses next
    // must find them usable.
    mark_allocated(p, round_page(size), round_page(size));
    uvm_km_kmem_free(kmem_va_arena, reinterpret_cast<vmem_addr_t>(p), round_page(size));
}

void *kmem_intr_alloc(std::size_t size, unsigned flags)
{
    KASSERT_TEXT(size > 0, "requested_size > 0");
    KASSERT_TEXT(flags & (KM_SLEEP | KM_NOSLEEP), "(kmflags & KM_SLEEP) || (kmflags & KM_NOSLEEP)");
    KASSERT_TEXT((flags & (KM_SLEEP | KM_NOSLEEP)) != (KM_SLEEP | KM_NOSLEEP),
                 "!(kmflags & KM_SLEEP) || !(kmflags & KM_NOSLEEP)");

    pool_cache *cache = cache_for(size);
    if (!cache)
        return alloc_pages(size, flags);
    void *p = pool_cache_get(cache, flags);
    if (!p)
        return nullptr;
    write_tag(p, size, size);
    // From here on the tag, too, is out of bounds for checked code.
    mark_allocated(p, size, cache->pc_pool.pr_reqsize);
    return p;
}

void *kmem_intr_zalloc(std::size_t size, unsigned flags)
{
    void *p = kmem_intr_alloc(size, flags);
    // Clears just the bytes asked for, because the tag stands right behind them.
    return p ? memset(p, 0, size) : nullptr;
}

// The public functions pass their own return address, so that the mark names the code that freed
// the block and not this allocator.
static inline void kmem_free_block(void *p, std::size_t size, [[maybe_unused]] const void *caller)
{
    KASSERT(p != NULL);
    KASSERTMSG_TEXT(size > 0, "requested_size > 0", "kmem_intr_free(%p, 0)", p);

    pool_cache *cache = cache_for(size);
    // Whole pages carry no tag; the caller's size alone tells how many go back.
    if (!cache) {
        free_pages(p, size);
        return;
    }
    // The tag differs when the caller gives another size, when something wrote past the end, or
    // when the block was freed before.
    std::uint32_t tag = read_tag(p, size);
    if (tag != size)
        panic("kmem_free(%p, %zu) != allocated size %zu; overwrote?", p, size, std::size_t(tag));
    write_tag(p, size, FREED_TAG);
    mark_freed(p, size, caller);
    pool_cache_return(cache, p);
}

void kmem_intr_free(void *p, std::size_t size)
{
    kmem_free_block(p, size, __builtin_return_address(0));
}

#define KASSERT_THREAD()                                                                           \
    KASSERTMSG((!cpu_intr_p() && !cpu_softintr_p()),                                               \
               "kmem(9) should not be used from the interrupt context")

void *kmem_alloc(std::size_t size, unsigned flags)
{
    KASSERT_THREAD();
    void *p = kmem_intr_alloc(size, flags);
    // Callers with KM_SLEEP do not look for null, so it must not get past this point.
    KASSERT_TEXT(p || (flags & KM_NOSLEEP), "v || (kmflags & KM_NOSLEEP) != 0");
    return p;
}

void *kmem_zalloc(std::size_t size, unsigned flags)
{
    void *p = kmem_alloc(size, flags);
    return p ? memset(p, 0, size) : nullptr;
}

void kmem_free(void *p, std::size_t size)
{
    KASSERT_THREAD();
    kmem_free_block(p, size, __builtin_return_address(0));
}
