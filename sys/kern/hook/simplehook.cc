#include "kern/hook/simplehook.h"
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "lib/libkern/string.h"

simplehook *simplehook_create(int ipl, const char *name)
{
    auto *l = kmem_new<simplehook>();

    mutex_init(&l->hl_mutex, MUTEX_DEFAULT, ipl);
    strlcpy(l->hl_name, name, sizeof(l->hl_name));
    cv_init(&l->hl_waitcv, l->hl_name);
    return l;
}

static void unlink_and_free(simplehook_entry *hook)
{
    decltype(simplehook::hl_hooks)::remove(hook);
    kmem_delete(hook);
}

void simplehook_destroy(simplehook *l) HAS_IT_ALONE
{
    KASSERT(l->hl_state == HKLIST_IDLE);
    for (simplehook_entry &hook : l->hl_hooks)
        unlink_and_free(&hook);
    cv_destroy(&l->hl_waitcv);
    mutex_destroy(&l->hl_mutex);
    kmem_delete(l);
}

simplehook_entry *simplehook_establish(simplehook *l, int (*function)(void *), void *argument)
{
    auto *hook = kmem_new<simplehook_entry>();
    hook->hk_fn = function;
    hook->hk_arg = argument;

    mutex_guard guard(l->hl_mutex);
    l->hl_hooks.push_front(hook);
    return hook;
}

static void check_established(const simplehook *l, const simplehook_entry *hook)
    REQUIRES(l->hl_mutex)
{
    for (const simplehook_entry &other : l->hl_hooks)
        if (&other == hook)
            return;
    panic("hook_disestablish: hook %p not established", static_cast<const void *>(hook));
}

/*
 * Until the hook that runs has returned. The runner clears hl_cvlock under the very lock that the
 * waiter sleeps with, so neither can miss the other.
 */
static void wait_for_running(simplehook *l) LETS_GO(l->hl_mutex)
{
    KASSERT(l->hl_cvlock == NULL);
    l->hl_cvlock = &l->hl_mutex;
    while (l->hl_cvlock)
        cv_wait(&l->hl_waitcv, &l->hl_mutex);
}

/* The same for who has a lock that the hook may need. */
static void wait_with_lock(simplehook *l, kmutex *lock) RELEASES(l->hl_mutex)
{
    KASSERT(l->hl_cvlock == NULL);
    KASSERT(mutex_owned(lock));
    mutex_is_held(*lock); /* some have none, so it is no rule */
    l->hl_cvlock = lock;
    mutex_exit(&l->hl_mutex);
    while (l->hl_cvlock)
        cv_wait(&l->hl_waitcv, lock);
}

static void wake_waiter(simplehook *l)
{
    l->hl_cvlock = nullptr;
    cv_broadcast(&l->hl_waitcv);
}

static void release_waiter(simplehook *l) LETS_GO(l->hl_mutex)
{
    kmutex *lock = l->hl_cvlock;

    if (lock == &l->hl_mutex) {
        wake_waiter(l);
        return;
    }
    mutex_exit(&l->hl_mutex);
    mutex_enter(lock);
    wake_waiter(l);
    mutex_exit(lock);
    mutex_enter(&l->hl_mutex);
}

void simplehook_disestablish(simplehook *l, simplehook_entry *hook, kmutex *lock)
{
    KASSERT(lock == NULL || mutex_owned(lock));
    mutex_enter(&l->hl_mutex);
    check_established(l, hook);

    if (l->hl_state == HKLIST_IDLE) {
        unlink_and_free(hook);
        mutex_exit(&l->hl_mutex);
        return;
    }
    hook->hk_fn = nullptr;
    hook->hk_arg = nullptr;
    if (l->hl_running == hook && l->hl_runner != curlwp) {
        if (lock) {
            wait_with_lock(l, lock);
            return;
        }
        wait_for_running(l);
    }
    mutex_exit(&l->hl_mutex);
}

static void simplehook_run(simplehook *l, simplehook_entry *hook) LETS_GO(l->hl_mutex)
{
    int (*function)(void *) = hook->hk_fn;
    void *argument = hook->hk_arg;

    l->hl_running = hook;
    mutex_exit(&l->hl_mutex);
    function(argument);
    mutex_enter(&l->hl_mutex);
    l->hl_running = nullptr;
    if (l->hl_cvlock)
        release_waiter(l);
}

int simplehook_dohooks(simplehook *l)
{
    mutex_guard guard(l->hl_mutex);

    if (l->hl_state != HKLIST_IDLE)
        return EBUSY;
    l->hl_runner = curlwp;
    l->hl_state = HKLIST_BUSY;

    /* Nothing leaves the list while it is busy. */
    for (simplehook_entry &hook : l->hl_hooks)
        if (hook.hk_fn)
            simplehook_run(l, &hook);
    for (simplehook_entry &hook : l->hl_hooks)
        if (!hook.hk_fn)
            unlink_and_free(&hook);

    l->hl_runner = nullptr;
    l->hl_state = HKLIST_IDLE;
    return 0;
}

bool simplehook_has_hooks(simplehook *l)
{
    mutex_guard guard(l->hl_mutex);
    return !l->hl_hooks.empty();
}
