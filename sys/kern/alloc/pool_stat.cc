/* What programs learn of the pools: a record for each. */
#include "abi/sysctl.h"
#include "kern/alloc/pool_impl.h"
#include "kern/sysctl/functions.h"
#include "kern/sysctl/records.h"
#include "kern/sysctl/sysctl.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"

// Programs see this layout, so fields cannot move or change size. The name and 26 numbers of 8
// bytes make 16 + 208 = 224 bytes without padding.
struct pool_record {
    char name[16];
    std::uint64_t flags;
    std::uint64_t size;
    std::uint64_t pagesize;
    std::uint64_t itemsperpage;
    std::uint64_t nitems;
    std::uint64_t nout;
    std::uint64_t hardlimit;
    std::uint64_t npages;
    std::uint64_t minpages;
    std::uint64_t maxpages;
    std::uint64_t nget;
    std::uint64_t nfail;
    std::uint64_t nput;
    std::uint64_t npagealloc;
    std::uint64_t npagefree;
    std::uint64_t hiwat;
    std::uint64_t nidle;
    /* Of the cache in front of it: its groups and how often each layer could answer. */
    std::uint64_t groupsize;
    std::uint64_t fullgroups;
    std::uint64_t partgroups;
    // Not set by fill_record, and therefore reported as zero.
    std::uint64_t emptygroups;
    std::uint64_t contended;
    std::uint64_t global_misses;
    std::uint64_t global_hits;
    std::uint64_t cpu_misses;
    std::uint64_t cpu_hits;
};

static_assert(sizeof(pool_record) == 224);

pool_cache_totals pool_cache_count(const pool_cache *pc)
{
    pool_cache_totals sum = {};

    // The CPUs go on counting while this adds up, so the sums are a snapshot whose parts may not
    // quite agree.
    for (const pool_cache_cpu *cc : pc->pc_cpus) {
        if (!cc)
            continue;
        sum.full += cc->cc_nfull;
        sum.partial += cc->cc_npart;
        sum.contended += cc->cc_contended;
        sum.pool_misses += cc->cc_pcmisses;
        sum.misses += cc->cc_misses;
        sum.hits += cc->cc_hits;
    }
    return sum;
}

// The assignment zeroes whatever it does not name, so a pool without a cache reports zeros for it
// and no stale bytes follow a short name. The counts are read without `pr_lock`.
static void fill_record(const pool *pp, pool_record *record)
{
    *record = {.flags = pp->pr_flags | pp->pr_roflags,
               .size = pp->pr_size,
               .pagesize = pp->pr_alloc->pa_pagesz,
               .itemsperpage = pp->pr_itemsperpage,
               .nitems = pp->pr_nitems,
               .nout = pp->pr_nout,
               .hardlimit = pp->pr_hardlimit,
               .npages = pp->pr_npages,
               .minpages = pp->pr_minpages,
               .maxpages = pp->pr_maxpages,
               .nget = pp->pr_nget,
               .nfail = pp->pr_nfail,
               .nput = pp->pr_nput,
               .npagealloc = pp->pr_npagealloc,
               .npagefree = pp->pr_npagefree,
               .hiwat = pp->pr_hiwat,
               .nidle = pp->pr_nidle};
    strlcpy(record->name, pp->pr_wchan, sizeof(record->name));
    if (!pp->pr_cache)
        return;
    const pool_cache_totals sum = pool_cache_count(pp->pr_cache);
    record->groupsize = pp->pr_cache->pc_pcgsize;
    record->fullgroups = sum.full;
    record->partgroups = sum.partial;
    record->contended = sum.contended;
    record->global_misses = sum.pool_misses;
    // What a CPU's own groups could not answer went to the shared layer, and from there perhaps to
    // the pool: of 10 misses with 3 pool misses, the shared layer answered 7.
    record->global_hits = sum.misses - sum.pool_misses;
    record->cpu_misses = sum.misses;
    record->cpu_hits = sum.hits;
}

// The count may be out of date as soon as the lock is dropped, which is why copy_records adds some
// slack.
static std::size_t count_pools()
{
    mutex_guard guard(pool_head_lock);
    std::size_t count = 0;
    for ([[maybe_unused]] const pool &pp : pool_head)
        count++;
    return count;
}

/* All that fit into the buffer. They are few, and may go while the program's buffer is fetched. */
static int copy_records(const sysctl_request *r, std::size_t *written)
{
    constexpr std::size_t size = sizeof(pool_record);
    const std::size_t room = *r->oldlenp / size;

    // A buffer too small for one record is no error; `*written` stays at the caller's zero.
    if (room == 0)
        return 0;
    // Set up before the list lock is taken, which count_pools needs for itself. With 40 pools, a
    // buffer for 200 records gets 50 here and a buffer for 2 gets 2; the extra ten are for pools
    // that appear meanwhile.
    sysctl_records records(r->l, size, size, r->oldp, min(room, count_pools() + 10));
    {
        // The inner scope ends the lock before copy_out touches the program's memory, which may
        // fault and sleep.
        mutex_guard guard(pool_head_lock);
        for (const pool &pp : pool_head) {
            if (records.is_full())
                break;
            fill_record(&pp, static_cast<pool_record *>(records.add()));
        }
    }
    const int error = records.copy_out();
    *written = records.end().address() - r->oldp.address();
    return error;
}

static int pool_sysctl(const sysctl_request *r, const sysctlnode *)
{
    std::size_t size = 0;
    int error = 0;

    const tree_unlocked open;
    if (r->oldp)
        error = copy_records(r, &size);
    else
        size = count_pools() * sizeof(pool_record);
    *r->oldlenp = size;
    return error;
}

void sysctl_pool_setup(sysctllog **)
{
    // CTL_CREATE leaves the choice of the number to the tree, so programs find the node by its
    // name.
    static constexpr sysctl_item items[] = {
        {.number = CTL_CREATE, .name = "pool", .type = CTLTYPE_STRUCT, .handler = pool_sysctl},
    };
    sysctl_create_items(CTL_KERN, items);
}
