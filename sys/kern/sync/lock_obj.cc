/* Locks that several records share, counted by reference. */
#include "kern/alloc/pool.h"
#include "kern/base/assert.h"
#include "kern/sync/mutex.h"
#include "kern/sync/rwlock.h"
#include "machine/atomic.h"
#include "machine/cache_line.h"

/* The lock comes first: its users know only its address. */
template <class Lock, std::uint32_t Magic>
struct lock_obj {
    // At offset zero, so that of() can turn the lock's address back into the object by a cast.
    Lock lo_lock;
    std::uint32_t lo_magic; /* kept while the item is free */
    volatile std::uint32_t lo_refcnt;

    static inline constinit pool_cache_of<lock_obj> *cache = nullptr;

    // Runs when the cache makes an item, not each time one is handed out, which is why obtain()
    // sets only the count.
    static int construct(void *, void *item, unsigned)
    {
        static_cast<lock_obj *>(item)->lo_magic = Magic;
        return 0;
    }

    static void create_cache(const char *name)
    {
        // Aligned to the coherency unit, so that two locks never share a cache line.
        cache =
            pool_cache_init<lock_obj>({.name = name, .align = coherency_unit, .ctor = construct});
    }

    /* With one reference; the lock itself is still to be initialised. */
    static lock_obj *obtain(unsigned flags)
    {
        lock_obj *object = pool_cache_get(cache, flags);
        if (object)
            object->lo_refcnt = 1;
        return object;
    }

    static lock_obj *of(Lock *lock) { return reinterpret_cast<lock_obj *>(lock); }

    /* True for the last reference; then the lock is to be destroyed and the item put back. */
    bool drop()
    {
        // Makes this holder's writes visible before its reference is gone. The acquire barrier
        // below lets the last holder see the writes of all the others before it destroys the lock.
        membar_release();
        // With two references the first drop leaves 1 and returns false, the second reaches 0 and
        // returns true.
        if (atomic_dec_uint_nv(&lo_refcnt) != 0)
            return false;
        membar_acquire();
        return true;
    }
};

static constexpr std::uint32_t MUTEX_OBJ_MAGIC = 0x5aa3c85d;
static constexpr std::uint32_t RW_OBJ_MAGIC = 0x85d3c85d;

using mutex_obj = lock_obj<kmutex, MUTEX_OBJ_MAGIC>;
using rw_obj = lock_obj<krwlock, RW_OBJ_MAGIC>;

static mutex_obj *lock_obj_checked(const char *operation, kmutex *lock)
{
    mutex_obj *mo = mutex_obj::of(lock);

    KASSERTMSG_TEXT(mo->lo_magic == MUTEX_OBJ_MAGIC, "mo->mo_magic == MUTEX_OBJ_MAGIC",
                    "%s: lock %p: mo->mo_magic (%#x) != MUTEX_OBJ_MAGIC (%#x)", operation,
                    (void *)mo, mo->lo_magic, MUTEX_OBJ_MAGIC);
    // The magic number stays in a freed item, so only the count can show that a lock is used after
    // its last reference.
    KASSERTMSG_TEXT(mo->lo_refcnt > 0, "mo->mo_refcnt > 0", "%s: lock %p: mo->mo_refcnt (%#x) == 0",
                    operation, (void *)mo, mo->lo_refcnt);
    return mo;
}

void mutex_obj_init()
{
    mutex_obj::create_cache("mutex");
}

kmutex *mutex_obj_alloc(int type, int ipl)
{
    // May sleep until memory is there, so the result is used without a test; mutex_obj_tryalloc()
    // does not wait and can return null.
    mutex_obj *mo = mutex_obj::obtain(PR_WAITOK);

    mutex_init(&mo->lo_lock, type, ipl);
    return &mo->lo_lock;
}

kmutex *mutex_obj_tryalloc(int type, int ipl)
{
    mutex_obj *mo = mutex_obj::obtain(PR_NOWAIT);

    if (!mo)
        return nullptr;
    mutex_init(&mo->lo_lock, type, ipl);
    return &mo->lo_lock;
}

void mutex_obj_hold(kmutex *lock)
{
    // The caller must have a reference already: a count of zero fails the check, and nothing here
    // keeps the object from being freed meanwhile.
    atomic_inc_uint(&lock_obj_checked(__func__, lock)->lo_refcnt);
}

bool mutex_obj_free(kmutex *lock)
{
    mutex_obj *mo = lock_obj_checked(__func__, lock);

    if (!mo->drop())
        return false;
    // Destroyed before it is put back, as another thread may get the item right after that.
    mutex_destroy(lock);
    pool_cache_put(mutex_obj::cache, mo);
    return true;
}

unsigned mutex_obj_refcnt(kmutex *lock)
{
    // Only a snapshot, read without the checks; other holders can change it at once.
    return mutex_obj::of(lock)->lo_refcnt;
}

static rw_obj *lock_obj_checked(krwlock *lock)
{
    rw_obj *ro = rw_obj::of(lock);

    KASSERT_TEXT(ro->lo_magic == RW_OBJ_MAGIC, "ro->ro_magic == RW_OBJ_MAGIC");
    KASSERT_TEXT(ro->lo_refcnt > 0, "ro->ro_refcnt > 0");
    return ro;
}

void rw_obj_init()
{
    rw_obj::create_cache("rwlock");
}

krwlock *rw_obj_alloc()
{
    rw_obj *ro = rw_obj::obtain(PR_WAITOK);

    // The cache hands out items with an old or unset lock inside, so each allocation initialises
    // it anew.
    rw_init(&ro->lo_lock);
    return &ro->lo_lock;
}

krwlock *rw_obj_tryalloc()
{
    rw_obj *ro = rw_obj::obtain(PR_NOWAIT);

    if (!ro)
        return nullptr;
    rw_init(&ro->lo_lock);
    return &ro->lo_lock;
}

void rw_obj_hold(krwlock *lock)
{
    atomic_inc_uint(&lock_obj_checked(lock)->lo_refcnt);
}

bool rw_obj_free(krwlock *lock)
{
    rw_obj *ro = lock_obj_checked(lock);

    // While others still hold references the lock stays usable, and false tells the caller so.
    if (!ro->drop())
        return false;
    rw_destroy(lock);
    pool_cache_put(rw_obj::cache, ro);
    return true;
}

unsigned rw_obj_refcnt(krwlock *lock)
{
    return rw_obj::of(lock)->lo_refcnt;
}
