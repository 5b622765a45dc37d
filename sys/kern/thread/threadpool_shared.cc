/* Who asks for a pool of the same priority gets the same pool. */
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/cpu/info.h"
#include "kern/sync/percpu.h"
#include "kern/sysctl/functions.h"
#include "kern/sysctl/sysctl.h"
#include "kern/thread/threadpool_impl.h"

struct threadpool_unbound {
    threadpool tpu_pool; /* first: it is what users have */
    list_link<threadpool_unbound> tpu_link;
    std::uint64_t tpu_refcnt;

    int priority() const { return tpu_pool.tp_pri; }
};

// One pool for each CPU; the users are counted for the whole family, not for each pool.
struct threadpool_percpu {
    percpu *tpp_percpu; /* of pointers to pools */
    int tpp_pri;
    list_link<threadpool_percpu> tpp_link;
    std::uint64_t tpp_refcnt;

    int priority() const { return tpp_pri; }
};

static constinit kmutex threadpools_lock = {}; /* of both lists and the users in them */
static constinit list<threadpool_unbound, &threadpool_unbound::tpu_link> unbound_threadpools = {};
static constinit list<threadpool_percpu, &threadpool_percpu::tpp_link> percpu_threadpools = {};

void threadpools_init()
{
    threadpool_threads_init();
    mutex_init(&threadpools_lock, MUTEX_DEFAULT, IPL_NONE);
}

// The caller holds threadpools_lock, and must count itself as a user or unlink the pool before
// letting go of it.
template <class List>
static auto find_priority(List &pools, int priority) -> decltype(pools.first())
{
    for (auto &pool : pools)
        if (pool.priority() == priority)
            return &pool;
    return nullptr;
}

// The lock is not held while a pool is made, so the list has to be searched again afterwards. If
// two callers ask for priority 5 at once and both find nothing, both make a pool; the first to
// return puts its own in the list, the second finds that one, raises its count to 2 and destroys
// its own. `fresh` is null when there is nothing to throw away.
int threadpool_get(threadpool **result, int priority)
{
    threadpool_unbound *fresh = nullptr;

    if (!threadpool_pri_is_valid(priority))
        return EINVAL;
    mutex_enter(&threadpools_lock);
    threadpool_unbound *found = find_priority(unbound_threadpools, priority);
    if (!found) {
        mutex_exit(&threadpools_lock);
        fresh = kmem_new<threadpool_unbound>();
        if (int error = threadpool_create(&fresh->tpu_pool, nullptr, priority)) {
            kmem_delete(fresh);
            return error;
        }
        mutex_enter(&threadpools_lock);
        found = find_priority(unbound_threadpools, priority);
        if (!found) {
            unbound_threadpools.push_front(fresh);
            found = fresh;
            fresh = nullptr;
        }
    }
    found->tpu_refcnt++;
    KASSERT(found->tpu_refcnt != 0);
    mutex_exit(&threadpools_lock);

    if (fresh) { /* somebody was faster */
        threadpool_destroy(&fresh->tpu_pool);
        kmem_delete(fresh);
    }
    *result = &found->tpu_pool;
    return 0;
}

// `priority` must be the one given to threadpool_get(). The last user takes the pool off the list
// under the lock, so nobody can find it any more, and destroys it without the lock, since that
// waits for threads. Whoever asks for this priority meanwhile gets a new pool.
void threadpool_put(threadpool *pool, int priority)
{
    auto *unbound = reinterpret_cast<threadpool_unbound *>(pool);

    KASSERT(threadpool_pri_is_valid(priority));
    {
        mutex_guard guard(threadpools_lock);
        KASSERT(unbound == find_priority(unbound_threadpools, priority));
        KASSERT(0 < unbound->tpu_refcnt);
        if (--unbound->tpu_refcnt > 0)
            return;
        unbound_threadpools.remove(unbound);
    }
    threadpool_destroy(pool);
    kmem_delete(unbound);
}

// Has no way to return an error, so a null pointer in the CPU's copy tells create_percpu() of the
// failure.
static void create_cpus_pool(void *copy, void *priority, cpu_info *ci)
{
    auto *pool = kmem_new<threadpool>();

    if (int error = threadpool_create(pool, ci, *static_cast<int *>(priority))) {
        KASSERT(error == ENOMEM);
        kmem_delete(pool);
        pool = nullptr;
    }
    *static_cast<threadpool **>(copy) = pool;
}

static void destroy_cpus_pool(void *copy, void *, cpu_info *)
{
    threadpool *pool = *static_cast<threadpool **>(copy);

    // Null where create_cpus_pool() failed: a family that is only partly made is taken down this
    // way too.
    if (!pool)
        return;
    threadpool_destroy(pool);
    kmem_delete(pool);
}

static void destroy_percpu(threadpool_percpu *family)
{
    percpu_free(family->tpp_percpu, sizeof(threadpool *));
    kmem_delete(family);
}

/* Null: there is no memory for some CPU's. */
static threadpool_percpu *create_percpu(int priority)
{
    auto *family = kmem_new<threadpool_percpu>();
    bool complete = true;

    // Has to be set before percpu_create(), as create_cpus_pool() reads the priority through the
    // pointer passed there.
    family->tpp_pri = priority;
    family->tpp_percpu =
        percpu_create(sizeof(threadpool *), create_cpus_pool, destroy_cpus_pool, &family->tpp_pri);
    // One null pointer is enough to turn `complete` false, and it stays so. With four CPUs and a
    // failure on one, the three pools that were made are destroyed again and the caller gets null.
    percpu_foreach(
        family->tpp_percpu,
        [](void *copy, void *all, cpu_info *) {
            *static_cast<bool *>(all) &= *static_cast<threadpool **>(copy) != nullptr;
        },
        &complete);
    if (complete)
        return family;
    destroy_percpu(family);
    return nullptr;
}

// Goes the way of threadpool_get(), with a whole family in place of one pool.
int threadpool_percpu_get(threadpool_percpu **result, int priority)
{
    threadpool_percpu *fresh = nullptr;

    if (!threadpool_pri_is_valid(priority))
        return EINVAL;
    mutex_enter(&threadpools_lock);
    threadpool_percpu *found = find_priority(percpu_threadpools, priority);
    if (!found) {
        mutex_exit(&threadpools_lock);
        fresh = create_percpu(priority);
        if (!fresh)
            return ENOMEM;
        mutex_enter(&threadpools_lock);
        found = find_priority(percpu_threadpools, priority);
        if (!found) {
            percpu_threadpools.push_front(fresh);
            found = fresh;
            fresh = nullptr;
        }
    }
    found->tpp_refcnt++;
    KASSERT(found->tpp_refcnt != 0);
    mutex_exit(&threadpools_lock);

    if (fresh)
        destroy_percpu(fresh);
    *result = found;
    return 0;
}

void threadpool_percpu_put(threadpool_percpu *family, int priority)
{
    KASSERT(threadpool_pri_is_valid(priority));
    {
        mutex_guard guard(threadpools_lock);
        KASSERT(family == find_priority(percpu_threadpools, priority));
        KASSERT(0 < family->tpp_refcnt);
        if (--family->tpp_refcnt > 0)
            return;
        percpu_threadpools.remove(family);
    }
    destroy_percpu(family);
}

// percpu_getref() keeps the caller on its CPU while the pointer is read. Afterwards the caller may
// move, and the pool is then that of the CPU it was on. The pointer stays good as long as the
// caller is a user of the family, since the pool is allocated apart from the per-CPU copy.
threadpool *threadpool_percpu_ref(threadpool_percpu *family)
{
    threadpool *pool = *static_cast<threadpool **>(percpu_getref(family->tpp_percpu));
    percpu_putref(family->tpp_percpu);
    return pool;
}

// Only the CPU's copy needs the traversal around it; the pool it points to lives until the
// family's last user has gone.
threadpool *threadpool_percpu_ref_remote(threadpool_percpu *family, cpu_info *ci)
{
    percpu_traverse_enter();
    threadpool *pool = *static_cast<threadpool **>(percpu_getptr_remote(family->tpp_percpu, ci));
    percpu_traverse_exit();
    return pool;
}

void sysctl_threadpool_setup(sysctllog **)
{
    // idle_ticks() reads the variable before each wait, so a new value counts from a thread's next
    // wait on; one already asleep keeps its old timeout.
    static constexpr sysctl_item items[] = {
        sysctl_number<1>(CTL_CREATE, "idle_ms", &threadpool_idle_time_ms)};

    sysctl_create_group({.path = {CTL_KERN, CTL_CREATE}, .name = "threadpool"}, items);
}
