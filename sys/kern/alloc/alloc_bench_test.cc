/*
 * What a cached allocation costs, in cycles; the figures that count come from the image
 * `quarix-RI120-bench`.
 */
#include "io/mbuf/mbuf.h"
#include "kern/alloc/kmem.h"
#include "kern/alloc/pool.h"
#include "kern/base/printf.h"
#include "kern/test/ktest.h"
#include "machine/cpu_counter.h"

static constexpr unsigned ROUNDS = 4096;
static constexpr unsigned HELD = 8;

/* Some objects at a time, so that the groups are used and not just their top. */
template <class Get, class Put>
static void measure(const char *what, Get get, Put put)
{
    void *objects[HELD];
    std::uint32_t start = cpu_counter32();
    for (unsigned i = 0; i < ROUNDS / HELD; i++) {
        for (void *&object : objects)
            object = get();
        for (void *object : objects)
            put(object);
    }
    std::uint32_t counts = cpu_counter32() - start;
    printf("%s: %u cycles for getting and putting\n", what, counts * CYCLES_PER_COUNT / ROUNDS);
}

KTEST(cached_allocations)
{
    pool_cache *pc = pool_cache_init(100, {.name = "bench", .ipl = IPL_VM});
    measure(
        "pool_cache", [=] { return pool_cache_get(pc, PR_NOWAIT); },
        [=](void *object) { pool_cache_put(pc, object); });
    measure(
        "kmem", [] { return kmem_alloc(100, KM_NOSLEEP); },
        [](void *block) { kmem_free(block, 100); });
    measure(
        "pool", [=] { return pool_get(&pc->pc_pool, PR_NOWAIT); },
        [=](void *item) { pool_put(&pc->pc_pool, item); });
    measure(
        "mbuf", [] { return m_get(M_NOSLEEP, MT_DATA); },
        [](void *m) { m_free(static_cast<mbuf *>(m)); });
    measure(
        "mbuf with a cluster", [] { return m_getcl(M_NOSLEEP, MT_DATA, M_PKTHDR); },
        [](void *m) { m_free(static_cast<mbuf *>(m)); });
    pool_cache_destroy(pc);
}
