/* The pools of packet buffers, how much they may hold, and what they tell about themselves. */
#include "abi/errno.h"
#include "io/mbuf/impl.h"
#include "io/mbuf/memory.h"
#include "kern/alloc/kmem.h"
#include "kern/alloc/pool.h"
#include "kern/base/system.h"
#include "kern/base/vm_param.h"
#include "kern/hook/moments.h"
#include "kern/sync/percpu.h"
#include "kern/sysctl/sysctl.h"
#include "lib/libkern/minmax.h"
#include "machine/atomic.h"
#include "machine/direct_map.h"

// Creates the four caches that packets are made of and keeps count of their memory. All their
// pages come and go through one pair of functions, which keep `m_excess` up to date; m_left and
// m_use_much count the items in use instead, which takes longer. One sysctl handler reads and
// changes the limits, another adds up the statistics of the CPUs. When the caches of mbufs or
// clusters are drained, the hooks for a shortage of packets run. mbinit has to come first, since
// the rest relies on the caches it creates.
enum : int {
    KERN_MBUF = 39,
    MBUF_MSIZE = 1,
    MBUF_MCLBYTES = 2,
    MBUF_NMBCLUSTERS = 3,
    MBUF_MBLOWAT = 4,
    MBUF_MCLLOWAT = 5,
    MBUF_STATS = 6,
    MBUF_NMBCLUSTERS_LIMIT = 8,
};

inline constexpr int MBUF_TYPES = 256;

/* kern.mbuf.stats */
struct mbstat {
    std::uint32_t st_unused[6];
    std::uint32_t st_drains;
    std::uint16_t st_types[MBUF_TYPES]; /* mbufs of each type that are allocated */
};
// 6 * 4 + 4 + 256 * 2 bytes: programs get this structure as it is.
static_assert(sizeof(mbstat) == 540);

constinit percpu *mbstat_percpu = nullptr;
constinit int nmbclusters = 0;
static constinit int mblowat = 16;
static constinit int mcllowat = 8;
static constinit unsigned mbuf_drains = 0;

// Unsigned, but read as signed: mbinit starts it at minus a quarter of the memory. With 1 GB that
// is -256 MB, so once packets have 300 MB of pages it says 44 MB.
constinit volatile unsigned long m_excess = 0;

static void *take_packet_pages(pool *pp, unsigned flags)
{
    void *pages = pool_allocator_kmem.pa_alloc(pp, flags);

    if (pages)
        atomic_add_long(&m_excess, long(pp->pr_alloc->pa_pagesz));
    return pages;
}

static void give_packet_pages(pool *pp, void *pages)
{
    pool_allocator_kmem.pa_free(pp, pages);
    atomic_add_long(&m_excess, -long(pp->pr_alloc->pa_pagesz));
}

static constinit pool_allocator packet_pages = {take_packet_pages, give_packet_pages};
static constinit pool_allocator large_packet_pages = {take_packet_pages, give_packet_pages,
                                                      sizeof(mbuf_large)};

/* Without those that wait in the cache for their next use. */
static unsigned long memory_in_use(const pool_cache *cache)
{
    // The pool also counts as out what lies in the caches of the CPUs. With 100 out, groups of 15,
    // and one CPU that has 7 and 3 items and 2 full groups, 100 - 10 - 30 = 60 are in use. No lock
    // is taken, so other CPUs may change the numbers meanwhile.
    unsigned items = cache->pc_pool.pr_nout;

    for (unsigned i = 0; i < cache->pc_ncpu; i++) {
        const pool_cache_cpu *cc = cache->pc_cpus[i];
        items -= cc->cc_current->pcg_avail + cc->cc_previous->pcg_avail +
                 cc->cc_nfull * cache->pc_pcgsize;
    }
    return items * cache->pc_pool.pr_size;
}

long m_left()
{
    const unsigned long used = memory_in_use(mb_cache) + memory_in_use(mcl_cache) +
                               memory_in_use(block_cache) + memory_in_use(large_cache);

    return long(physmem * PAGE_SIZE / 2) - long(used);
}

bool m_use_much()
{
    // Less than a quarter left of the half means more than a quarter used: of 1 GB, 300 MB in use
    // leave 212, which is below 256.
    return m_left() < long(physmem * PAGE_SIZE / 4);
}

static int mb_ctor(void *, void *object, unsigned)
{
    auto *m = static_cast<mbuf *>(object);
    // Only one physical address is kept for each mbuf, so it must not cross into another page.
    KASSERT(reinterpret_cast<vaddr_t>(m) % PAGE_SIZE + msize <= PAGE_SIZE);
    m->m_physaddr = pmap_md_pool_vtophys(reinterpret_cast<vaddr_t>(m));
    return 0;
}

/* Memory is short: whoever has packets that can be done without frees them. */
static void mb_drain(void *, unsigned)
{
    spl_guard level(IPL_VM);
    call_all(at_packet_shortage);
    mbuf_drains++;
}

/* A quarter of the memory. */
static int cluster_limit()
{
    return int(physmem / 4 * PAGE_SIZE / MCLBYTES);
}

static void set_cluster_limit(int clusters)
{
    nmbclusters = clusters;
    pool_cache_sethardlimit(mcl_cache, clusters,
                            "WARNING: mclpool limit reached; increase kern.mbuf.nmbclusters", 60);
}

static int sysctl_kern_mbuf(const sysctl_request *r, const sysctlnode *node)
{
    int value;
    switch (node->sysctl_num) {
    case MBUF_NMBCLUSTERS:
        value = nmbclusters;
        break;
    case MBUF_MBLOWAT:
        value = mblowat;
        break;
    case MBUF_MCLLOWAT:
        value = mcllowat;
        break;
    case MBUF_NMBCLUSTERS_LIMIT:
        value = cluster_limit();
        break;
    default:
        return EOPNOTSUPP;
    }

    int error;
    // False also when there is just a value to read; `error` is then what the call gives.
    if (!sysctl_new_int(r, node, &value, &error))
        return error;
    /* What is kept in store nobody else can use, so it is no more than packets may hold. */
    if (value < 0 || (node->sysctl_num != MBUF_NMBCLUSTERS && value > nmbclusters))
        return EINVAL;

    switch (node->sysctl_num) {
    case MBUF_NMBCLUSTERS:
        // The present value is accepted and changes nothing. As the limit does not fall, a store
        // that was accepted below stays within it.
        if (value < nmbclusters || value > cluster_limit())
            return EINVAL;
        set_cluster_limit(value);
        break;
    case MBUF_MBLOWAT:
        mblowat = value;
        pool_cache_setlowat(mb_cache, value);
        break;
    case MBUF_MCLLOWAT:
        mcllowat = value;
        pool_cache_setlowat(mcl_cache, value);
        break;
    }
    return 0;
}

static void add_types(void *copy, void *stats, cpu_info *)
{
    auto *types = static_cast<const unsigned *>(copy);
    // Sums wrap at 65536, so a count that went below zero on one CPU still adds up: 5 and
    // 4294967294 become 5 + 65534, which is 3.
    for (int i = 0; i < MBUF_TYPES; i++)
        static_cast<mbstat *>(stats)->st_types[i] += std::uint16_t(types[i]);
}

static int sysctl_kern_mbuf_stats(const sysctl_request *r, const sysctlnode *node)
{
    auto *stats = kmem_new<mbstat>();
    stats->st_drains = mbuf_drains;
    percpu_foreach(mbstat_percpu, add_types, stats);

    const int error = sysctl_lookup_in(r, node, *stats);
    kmem_delete(stats);
    return error;
}

static void create_nodes()
{
    static const sysctl_item items[] = {
        {.number = MBUF_MSIZE,
         .name = "msize",
         .type = CTLTYPE_INT,
         .flags = CTLFLAG_IMMEDIATE,
         .value = msize},
        {.number = MBUF_MCLBYTES,
         .name = "mclbytes",
         .type = CTLTYPE_INT,
         .flags = CTLFLAG_IMMEDIATE,
         .value = MCLBYTES},
        {.number = MBUF_NMBCLUSTERS,
         .name = "nmbclusters",
         .type = CTLTYPE_INT,
         .flags = CTLFLAG_READWRITE,
         .handler = sysctl_kern_mbuf},
        {.number = MBUF_MBLOWAT,
         .name = "mblowat",
         .type = CTLTYPE_INT,
         .flags = CTLFLAG_READWRITE,
         .handler = sysctl_kern_mbuf},
        {.number = MBUF_MCLLOWAT,
         .name = "mcllowat",
         .type = CTLTYPE_INT,
         .flags = CTLFLAG_READWRITE,
         .handler = sysctl_kern_mbuf},
        {.number = MBUF_STATS,
         .name = "stats",
         .type = CTLTYPE_STRUCT,
         .handler = sysctl_kern_mbuf_stats},
        {.number = MBUF_NMBCLUSTERS_LIMIT,
         .name = "nmbclusters_limit",
         .type = CTLTYPE_INT,
         .handler = sysctl_kern_mbuf},
    };
    sysctl_create_group({.path = {CTL_KERN, KERN_MBUF}, .name = "mbuf"}, items);
}

void mbinit()
{
    create_nodes();
    mbstat_percpu = percpu_alloc(MBUF_TYPES * sizeof(unsigned));
    // This must precede the first cache, or pages already taken would be forgotten.
    m_excess = -(unsigned long)(physmem * PAGE_SIZE / 4);
    mb_cache = pool_cache_init<mbuf>(
        {.name = "mbpl", .allocator = &packet_pages, .ipl = IPL_VM, .ctor = mb_ctor});
    mcl_cache = pool_cache_init<mbuf_cluster>(
        {.name = "mclpl", .align = 128, .allocator = &packet_pages, .ipl = IPL_VM});
    block_cache = pool_cache_init<mbuf_block>(
        {.name = "mblockpl", .allocator = &packet_pages, .ipl = IPL_VM});
    large_cache = pool_cache_init<mbuf_large>(
        {.name = "mlargepl", .flags = PR_NOALIGN, .allocator = &large_packet_pages, .ipl = IPL_VM});
    pool_cache_set_drain_hook(mb_cache, mb_drain, nullptr);
    pool_cache_set_drain_hook(mcl_cache, mb_drain, nullptr);
    // One cluster for each 32 KB of memory, at least 1024, but the quarter wins over that. With
    // clusters of 2048 bytes, 256 MB give 8192, 16 MB give 1024 instead of 512, and 4 MB only 512.
    set_cluster_limit(min(max(1024, int(physmem * PAGE_SIZE / 32768)), cluster_limit()));
    pool_cache_setlowat(mb_cache, mblowat);
    pool_cache_setlowat(mcl_cache, mcllowat);
}
