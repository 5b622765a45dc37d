#include "kern/hook/hooks.h"
#include "kern/alloc/kern_malloc.h"
#include "kern/sched/switch.h"
#include "kern/sync/rwlock.h"
#include "lib/libkern/list.h"

struct hook_entry {
    list_link<hook_entry> hk_list;
    void (*hk_fn)(); /* really of the type that its list calls */
    void *hk_arg;
};

constinit krwlock exec_lock = {};

using hook_list = list<hook_entry, &hook_entry::hk_list>;

static constinit hook_list shutdownhook_list;
static constinit hook_list mountroothook_list;
static constinit hook_list exechook_list;
static constinit hook_list exithook_list;
static constinit hook_list forkhook_list;
static constinit hook_list critpollhook_list;

template <class Function>
static hook_entry *hook_list_establish(hook_list &hooks, Function *function, void *argument)
{
    auto *hook = kern_new<hook_entry>(MALLOC_NOWAIT);
    if (!hook)
        return nullptr;
    hook->hk_fn = reinterpret_cast<void (*)()>(function);
    hook->hk_arg = argument;
    hooks.push_front(hook);
    return hook;
}

static void hook_list_disestablish(hook_list &hooks, hook_entry *hook)
{
    for (hook_entry &other : hooks)
        if (&other == hook) {
            hook_list::remove(hook);
            kern_free(hook);
            return;
        }
    panic("hook_disestablish: hook %p not established", static_cast<void *>(hook));
}

template <class... Arguments>
static void call_hook(const hook_entry &hook, Arguments... arguments)
{
    reinterpret_cast<void (*)(Arguments...)>(hook.hk_fn)(arguments...);
}

hook_entry *shutdownhook_establish(void (*function)(void *), void *argument)
{
    return hook_list_establish(shutdownhook_list, function, argument);
}

void shutdownhook_disestablish(hook_entry *hook)
{
    hook_list_disestablish(shutdownhook_list, hook);
}

void doshutdownhooks()
{
    /* Off the list first: a hook that panics comes back here. Not freed: nobody needs it. */
    while (hook_entry *hook = shutdownhook_list.pop_front())
        call_hook(*hook, hook->hk_arg);
}

hook_entry *mountroothook_establish(void (*function)(device *), device *dev)
{
    return hook_list_establish(mountroothook_list, function, dev);
}

void mountroothook_disestablish(hook_entry *hook)
{
    hook_list_disestablish(mountroothook_list, hook);
}

void domountroothook(device *dev)
{
    for (hook_entry &hook : mountroothook_list)
        if (hook.hk_arg == dev)
            return call_hook(hook, dev);
}

void mountroothook_destroy()
{
    while (hook_entry *hook = mountroothook_list.pop_front())
        kern_free(hook);
}

exec_lock_alone::exec_lock_alone()
{
    while (!rw_tryenter(&exec_lock, RW_WRITER))
        kpause("execlock", false, 1, nullptr);
}

exec_lock_alone::~exec_lock_alone()
{
    rw_exit(&exec_lock);
}

hook_entry *exechook_establish(void (*function)(proc *, void *), void *argument)
{
    return hook_list_establish(exechook_list, function, argument);
}

void exechook_disestablish(hook_entry *hook)
{
    hook_list_disestablish(exechook_list, hook);
}

void doexechooks(proc *p)
{
    for (hook_entry &hook : exechook_list)
        call_hook(hook, p, hook.hk_arg);
}

hook_entry *exithook_establish(void (*function)(proc *, void *), void *argument)
{
    const exec_lock_alone guard;
    return hook_list_establish(exithook_list, function, argument);
}

void exithook_disestablish(hook_entry *hook)
{
    const exec_lock_alone guard;
    hook_list_disestablish(exithook_list, hook);
}

void doexithooks(proc *p)
{
    for (hook_entry &hook : exithook_list)
        call_hook(hook, p, hook.hk_arg);
}

hook_entry *forkhook_establish(void (*function)(proc *, proc *))
{
    return hook_list_establish(forkhook_list, function, nullptr);
}

void forkhook_disestablish(hook_entry *hook)
{
    hook_list_disestablish(forkhook_list, hook);
}

void doforkhooks(proc *parent, proc *child)
{
    for (hook_entry &hook : forkhook_list)
        call_hook(hook, parent, child);
}

hook_entry *critpollhook_establish(void (*function)(void *), void *argument)
{
    return hook_list_establish(critpollhook_list, function, argument);
}

void critpollhook_disestablish(hook_entry *hook)
{
    hook_list_disestablish(critpollhook_list, hook);
}

void docritpollhooks()
{
    for (hook_entry &hook : critpollhook_list)
        call_hook(hook, hook.hk_arg);
}
