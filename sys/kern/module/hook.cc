#include "kern/module/hook.h"
#include "kern/base/assert.h"
#include "kern/sync/kernconfig.h"
#include "kern/sync/mutex.h"
#include "kern/sync/pserialize.h"
#include "machine/ipl.h"

/* One set for all hooks: they rarely change. */
static constinit kmutex hook_mtx = {};
static constinit kcondvar hook_cv = {};
static constinit pserialize *hook_psz = nullptr;

void module_hook_init()
{
    mutex_init(&hook_mtx, MUTEX_DEFAULT, IPL_NONE);
    cv_init(&hook_cv, "mod_hook");
    hook_psz = pserialize_create();
}

void module_hook_set(bool *hooked, localcount *lc)
{
    KASSERT(kernconfig_is_held());
    KASSERT(!*hooked);
    localcount_init(lc);
    /* Wait until every CPU can see the function and the count. */
    pserialize_perform(hook_psz);
    __atomic_store_n(hooked, true, __ATOMIC_RELAXED);
}

void module_hook_unset(bool *hooked, localcount *lc)
{
    KASSERT(kernconfig_is_held());
    KASSERT(*hooked);
    {
        mutex_guard guard(hook_mtx);
        __atomic_store_n(hooked, false, __ATOMIC_RELAXED);
        /* Whoever saw it set has its reference after this. */
        pserialize_perform(hook_psz);
        localcount_drain(lc, &hook_cv, &hook_mtx);
    }
    localcount_fini(lc);
}

bool module_hook_tryenter(bool *hooked, localcount *lc)
{
    pserialize_read_guard guard;
    const bool is_set = __atomic_load_n(hooked, __ATOMIC_RELAXED);
    if (is_set)
        localcount_acquire(lc);
    return is_set;
}

void module_hook_exit(localcount *lc)
{
    localcount_release(lc, &hook_cv, &hook_mtx);
}
