#include "host_kernel.h"

#include "kern/alloc/kern_malloc.h"
#include "kern/alloc/pool.h"
#include "kern/base/assert.h"
#include "kern/sync/mutex.h"
#include "kern/sync/rwlock.h"
#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <thread>

static std::atomic<long> alive = 0;
static std::atomic<long> left = -1;

long host_blocks_alive()
{
    return alive;
}

void host_fail_after(long allocations)
{
    left = allocations;
}

static bool may_allocate()
{
    return left < 0 || left-- > 0;
}

void *kern_malloc(std::size_t size, int)
{
    if (!may_allocate())
        return nullptr;
    alive++;
    return std::calloc(1, size);
}

void kern_free(void *block)
{
    alive--;
    std::free(block);
}

void *kern_realloc(void *block, std::size_t size, int)
{
    return may_allocate() ? std::realloc(block, size) : nullptr;
}

pool_allocator pool_allocator_nointr;

void pool_init(pool *pool, std::size_t size, const pool_setup &)
{
    pool->pr_size = size;
}

void *pool_get(pool *pool, unsigned)
{
    return kern_malloc(pool->pr_size, 0);
}

void pool_put(pool *, void *item)
{
    kern_free(item);
}

void mutex_enter(kmutex *mutex)
{
    while (__atomic_exchange_n(&mutex->mtx_owner, 1, __ATOMIC_ACQUIRE))
        std::this_thread::yield();
}

void mutex_exit(kmutex *mutex)
{
    __atomic_store_n(&mutex->mtx_owner, 0, __ATOMIC_RELEASE);
}

/*
 * Only one thread uses a container at a time here, so these only see to it that each lock that is
 * taken is given back.
 */
void rw_init(krwlock *lock)
{
    lock->rw_owner = 0;
}

void rw_enter(krwlock *lock, krw_t operation)
{
    KASSERT(operation == RW_READER || lock->rw_owner == 0);
    lock->rw_owner = lock->rw_owner + 1;
}
void rw_enter_writer(krwlock *lock)
{
    rw_enter(lock, RW_WRITER);
}

void rw_exit(krwlock *lock)
{
    lock->rw_owner = lock->rw_owner - 1;
}

void rw_destroy(krwlock *lock)
{
    KASSERT(lock->rw_owner == 0);
}

void kern_assert(const char *format, ...)
{
    va_list args;
    va_start(args, format);
    std::vfprintf(stderr, format, args);
    va_end(args);
    std::abort();
}
