/* Mutexes that several records share, counted by reference. */
#include "kern/alloc/pool.h"
#include "kern/start/assert.h"
#include "kern/sync/mutex.h"
#include "machine/atomic.h"
#include "machine/cache_line.h"

// Marks a kmutex_obj, so that checked() can tell a mutex that was not made here.
static constexpr std::uint32_t MUTEX_OBJ_MAGIC = 0x5aa3c85d;

/* The mutex comes first: callers only know its address. */
struct kmutex_obj {
    kmutex mo_lock;
    std::uint32_t mo_magic; /* kept while the item is free */
    volatile std::uint32_t mo_refcnt;
};

static constinit pool_cache_t mutex_obj_cache = nullptr;

static int mutex_obj_ctor(void *, void *item, unsigned)
{
    // Set here and not in obtain(), which counts on the mark still being in the item it gets.
    static_cast<kmutex_obj *>(item)->mo_magic = MUTEX_OBJ_MAGIC;
    return 0;
}

void mutex_obj_init()
{
    // The alignment keeps two of these 20-byte records from sharing a cache line.
    mutex_obj_cache = pool_cache_init(sizeof(kmutex_obj), coherency_unit, 0, 0, "mutex", nullptr,
                                      IPL_NONE, mutex_obj_ctor, nullptr, nullptr);
}

// Turns the mutex's address back into the record, which works only because mo_lock is at offset 0.
static kmutex_obj *checked(const char *operation, kmutex *lock)
{
    auto mo = reinterpret_cast<kmutex_obj *>(lock);

    KASSERTMSG(mo->mo_magic == MUTEX_OBJ_MAGIC,
               "%s: lock %p: mo->mo_magic (%#x) != MUTEX_OBJ_MAGIC (%#x)", operation, (void *)mo,
               mo->mo_magic, MUTEX_OBJ_MAGIC);
    KASSERTMSG(mo->mo_refcnt > 0, "%s: lock %p: mo->mo_refcnt (%#x) == 0", operation, (void *)mo,
               mo->mo_refcnt);
    return mo;
}

static kmutex *obtain(int type, int ipl, unsigned flags)
{
    auto mo = static_cast<kmutex_obj *>(pool_cache_get(mutex_obj_cache, flags));

    if (!mo)
        return nullptr;
    _mutex_init(&mo->mo_lock, type, ipl, 0);
    // A plain store is enough: nobody else has the address yet.
    mo->mo_refcnt = 1;
    return &mo->mo_lock;
}

kmutex *mutex_obj_alloc(int type, int ipl)
{
    return obtain(type, ipl, PR_WAITOK);
}

kmutex *mutex_obj_tryalloc(int type, int ipl)
{
    return obtain(type, ipl, PR_NOWAIT);
}

void mutex_obj_hold(kmutex *lock)
{
    // The caller must have a reference already, or the last mutex_obj_free() could come between
    // the check and the increment.
    atomic_inc_uint(&checked(__func__, lock)->mo_refcnt);
}

bool mutex_obj_free(kmutex *lock)
{
    kmutex_obj *mo = checked(__func__, lock);

    // Pairs with membar_acquire() below: what other holders did before dropping their references
    // is visible to the one that destroys the mutex.
    membar_release();
    if (atomic_dec_uint_nv(&mo->mo_refcnt) != 0)
        return false;
    membar_acquire();
    // The mutex must be free by now; mutex_destroy() asserts it.
    mutex_destroy(&mo->mo_lock);
    pool_cache_put(mutex_obj_cache, mo);
    return true;
}

unsigned mutex_obj_refcnt(kmutex *lock)
{
    return reinterpret_cast<kmutex_obj *>(lock)->mo_refcnt;
}
