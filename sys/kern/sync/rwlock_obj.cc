/* Reader/writer locks that several records share, counted by reference. */
#include "kern/alloc/pool.h"
#include "kern/start/assert.h"
#include "kern/sync/rwlock.h"
#include "machine/atomic.h"
#include "machine/cache_line.h"
#include "machine/ipl.h"

static constexpr std::uint32_t RW_OBJ_MAGIC = 0x85d3c85d;

/* The lock comes first: callers only know its address. */
struct krwlock_obj {
    krwlock ro_lock;
    std::uint32_t ro_magic; /* kept while the item is free */
    volatile std::uint32_t ro_refcnt;
};

// Stays null until rw_obj_init() has run, which must come before the first allocation.
static constinit pool_cache_t rw_obj_cache = nullptr;

// Runs when the cache builds an item, not at each pool_cache_get(), so obtain() sets the count
// afresh but not the magic.
static int rw_obj_ctor(void *, void *item, unsigned)
{
    static_cast<krwlock_obj *>(item)->ro_magic = RW_OBJ_MAGIC;
    return 0;
}

void rw_obj_init()
{
    rw_obj_cache = pool_cache_init(sizeof(krwlock_obj), coherency_unit, 0, 0, "rwlock", nullptr,
                                   IPL_NONE, rw_obj_ctor, nullptr, nullptr);
}

static krwlock_obj *checked(krwlock *lock)
{
    auto ro = reinterpret_cast<krwlock_obj *>(lock);

    KASSERT(ro->ro_magic == RW_OBJ_MAGIC);
    KASSERT(ro->ro_refcnt > 0);
    return ro;
}

static krwlock *obtain(unsigned flags)
{
    auto ro = static_cast<krwlock_obj *>(pool_cache_get(rw_obj_cache, flags));

    if (!ro)
        return nullptr;
    _rw_init(&ro->ro_lock, 0);
    ro->ro_refcnt = 1;
    return &ro->ro_lock;
}

krwlock *rw_obj_alloc()
{
    return obtain(PR_WAITOK);
}

krwlock *rw_obj_tryalloc()
{
    return obtain(PR_NOWAIT);
}

void rw_obj_hold(krwlock *lock)
{
    atomic_inc_uint(&checked(lock)->ro_refcnt);
}

bool rw_obj_free(krwlock *lock)
{
    krwlock_obj *ro = checked(lock);

    // What this holder wrote must be visible before its reference goes; the acquire below lets
    // whoever drops the last one see it before destroying the lock. With two references, the first
    // call gets 1 and returns false, the second gets 0.
    membar_release();
    if (atomic_dec_uint_nv(&ro->ro_refcnt) != 0)
        return false;
    membar_acquire();
    rw_destroy(&ro->ro_lock);
    pool_cache_put(rw_obj_cache, ro);
    return true;
}

unsigned rw_obj_refcnt(krwlock *lock)
{
    // A snapshot: with other holders about, the count can change before the caller looks at it.
    return reinterpret_cast<krwlock_obj *>(lock)->ro_refcnt;
}
