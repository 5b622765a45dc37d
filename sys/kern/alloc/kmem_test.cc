/*
 * Exercises kmem from its size classes up to exhaustion of memory. Blocks are filled to their last
 * byte before they are freed, so a tag in the wrong place makes the free panic. The tests that use
 * up memory chain the blocks through their own first bytes, give them all back and then check that
 * pages or addresses serve again. Another thread is used to show that a sleeping allocation waits
 * until there is memory.
 */
#include "kern/alloc/kmem.h"
#include "kern/alloc/pool_impl.h"
#include "kern/sched/switch.h"
#include "kern/test/ktest.h"
#include "kern/test/pages.h"
#include "kern/thread/kthread.h"
#include <initializer_list>
#include <span>

static pool *pool_named(const char *name)
{
    for (pool &p : pool_head)
        if (strcmp(p.pr_wchan, name) == 0)
            return &p;
    return nullptr;
}

// A get counts once, whether it was a hit or a miss. Only the first entry of pc_cpus is read, so a
// get through another one would not show.
static std::uint64_t uses(const pool *pp)
{
    const pool_cache_cpu *cc = pp->pr_cache->pc_cpus[0];
    return cc->cc_hits + cc->cc_pcmisses;
}

KTEST(size_decides_the_class)
{
    // Sizes on both sides of a class boundary. 248 and its tag end at 252 and fit into 256; 505 is
    // first rounded to 512, so the tag pushes it into 768.
    static constexpr struct {
        std::size_t size;
        const char *name;
    } cases[] = {
        {1, "kmem-00016"},    {8, "kmem-00016"},    {9, "kmem-00032"},    {24, "kmem-00032"},
        {25, "kmem-00064"},   {56, "kmem-00064"},   {57, "kmem-00128"},   {248, "kmem-00256"},
        {376, "kmem-00384"},  {504, "kmem-00512"},  {505, "kmem-00768"},  {1016, "kmem-01024"},
        {1017, "kmem-02048"}, {2040, "kmem-02048"}, {2041, "kmem-04096"}, {8184, "kmem-08192"},
    };
    for (auto &c : cases) {
        pool *pp = pool_named(c.name);
        KREQUIRE(pp);
        std::uint64_t before = uses(pp);
        auto *block = kmem_zalloc_array<char>(c.size);
        KCHECK_EQ(uses(pp), before + 1);
        for (std::size_t i = 0; i < c.size; i++)
            KCHECK_EQ(block[i], 0);
        memset(block, 0xff, c.size);
        kmem_free_array(block, c.size); /* panics when its size was overwritten */
    }
}

KTEST(records_start_as_their_type_says)
{
    // The initializer makes this type's constructor non-trivial, so kmem_new() takes memory as it
    // comes and T() has to zero the other members.
    struct numbered {
        int number = 7;
        int zero;
        char name[200];
    };
    for (int i = 0; i < 2; i++) {
        auto *record = kmem_new<numbered>();
        KCHECK_EQ(record->number, 7);
        KCHECK_EQ(record->zero, 0);
        KCHECK_EQ(record->name[199], 0);
        memset(static_cast<void *>(record), 0xff, sizeof(*record)); /* for the next one */
        kmem_delete(record);
    }
    /* 2^29 + 1 records of 8 bytes: the product is 8. */
    KCHECK_EQ(kmem_alloc_array<std::uint64_t>((SIZE_MAX >> 3) + 2, KM_NOSLEEP), nullptr);
}

KTEST(impossible_sizes_give_null)
{
    // The first three would become 0 when rounded up to pages; the others stay huge. All must fail
    // by comparison with the size of the arena.
    for (std::size_t size :
         {SIZE_MAX, SIZE_MAX - 7, SIZE_MAX - 8, SIZE_MAX - PAGE_SIZE, SIZE_MAX / 2})
        KCHECK_EQ(kmem_alloc(size, KM_NOSLEEP), nullptr);
}

/* Every block that was got holds the one before. */
static unsigned exhaust(std::size_t size, void **last)
{
    // The chain needs no memory of its own, which matters when there is none left. The caller sets
    // *last to null, and that ends the chain.
    unsigned count = 0;
    while (void *block = kmem_alloc(size, KM_NOSLEEP)) {
        *static_cast<void **>(block) = *last;
        *last = block;
        count++;
    }
    return count;
}

static unsigned pages_of_pools()
{
    unsigned pages = 0;
    for (pool &p : pool_head) {
        while (pool_reclaim(&p))
            ;
        // Pools with PR_RECURSIVE are emptied like the others but left out of the sum.
        if (!(p.pr_roflags & PR_RECURSIVE))
            pages += p.pr_npages;
    }
    return pages;
}

KTEST(all_memory_comes_back_after_exhaustion)
{
    static constexpr std::size_t sizes[] = {1000, 3000, 8184, 2 * PAGE_SIZE};

    page_hog hog(1000);
    // Lets empty pages be reclaimed at once instead of after some idle time.
    pool_inactive_time = 0;
    unsigned counts[std::span(sizes).size()] = {};
    unsigned pages = 0;
    // Round 0 lets the pools and arenas settle, round 1 records, round 2 compares. The page count
    // is taken once, after the first size, and must hold after every size.
    for (unsigned round = 0; round < 3; round++) {
        for (unsigned i = 0; i < std::span(sizes).size(); i++) {
            void *last = nullptr;
            unsigned count = exhaust(sizes[i], &last);
            KCHECK(count > 100);
            while (last) {
                void *block = last;
                // The link lies inside the block, so it is read before the block is freed.
                last = *static_cast<void **>(block);
                kmem_free(block, sizes[i]);
            }
            unsigned left = pages_of_pools();
            if (round == 1)
                counts[i] = count;
            if (round == 1 && i == 0)
                pages = left;
            if (round == 2) {
                KCHECK_EQ(count, counts[i]);
                KCHECK_EQ(left, pages);
            }
        }
    }
    pool_inactive_time = 10;
}

/* Freed space lies in the arena's caches, a size each: nothing larger fits until they give way. */
KTEST(freed_addresses_serve_other_sizes)
{
    void *last = nullptr;

    KCHECK(exhaust(2 * PAGE_SIZE, &last) > 100);
    while (last) {
        void *block = last;
        last = *static_cast<void **>(block);
        kmem_free(block, 2 * PAGE_SIZE);
    }
    // With KM_SLEEP the test succeeds by getting an address at all.
    kmem_free(kmem_alloc(64 * PAGE_SIZE, KM_SLEEP), 64 * PAGE_SIZE);
}

static constinit bool scarce = false;
static constinit void *awaited = nullptr;

static void await_memory(void *)
{
    while (!scarce)
        kpause("scarce", false, 1, nullptr);
    awaited = kmem_alloc(64 * PAGE_SIZE, KM_SLEEP);
    kthread_exit(0);
}

KTEST(who_may_sleep_waits_until_memory_comes_back)
{
    lwp *l;
    // The thread is made while memory is still plentiful and waits for the flag, so that only its
    // allocation meets the shortage.
    KREQUIRE(kthread_create({.function = await_memory, .flags = KTHREAD_MPSAFE | KTHREAD_MUSTJOIN},
                            &l, "waiter") == 0);
    settled_free_pages();
    {
        page_hog hog(32);
        scarce = true;
        // The waiter looks at the flag on every tick, so five are enough for it to reach its
        // allocation.
        kpause("test", false, 5, nullptr);
        KCHECK_EQ(awaited, nullptr);
    }
    // The hog is gone by now; were it still there, the waiter could not finish and the join would
    // not return.
    kthread_join(l);
    KREQUIRE(awaited);
    kmem_free(awaited, 64 * PAGE_SIZE);
}

KTEST(strings_and_buffers)
{
    std::size_t size;
    // The size is 7, the six letters and the end mark, and kmem_free() below must get the same.
    char *text = kmem_strdupsize("router", &size, KM_SLEEP);
    char *part = kmem_strndup(text, 3, KM_SLEEP);
    char *both = kmem_asprintf("%s/%s", text, part);
    KCHECK_EQ(strcmp(both, "router/rou"), 0);
    kmem_strfree(both);
    kmem_strfree(part);
    kmem_free(text, size);
    kmem_strfree(nullptr);

    char buffer[16];
    KCHECK_EQ(kmem_tmpbuf_alloc(sizeof(buffer), buffer, sizeof(buffer), KM_SLEEP), buffer);
    kmem_tmpbuf_free(buffer, sizeof(buffer), buffer);
    // One byte more than the buffer holds, so this must come from kmem.
    void *larger = kmem_tmpbuf_alloc(sizeof(buffer) + 1, buffer, sizeof(buffer), KM_SLEEP);
    KCHECK(larger != buffer);
    kmem_tmpbuf_free(larger, sizeof(buffer) + 1, buffer);
}
