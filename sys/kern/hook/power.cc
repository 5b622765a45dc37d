#include "kern/alloc/kern_malloc.h"
#include "kern/base/printf.h"
#include "kern/hook/hooks.h"
#include "lib/libkern/list.h"
#include "lib/libkern/string.h"

struct powerhook {
    tailq_link<powerhook> ph_list;
    void (*ph_fn)(int event, void *);
    void *ph_arg;
    char ph_name[16];
};

static constinit tailq<powerhook, &powerhook::ph_list> powerhook_list;

constinit int powerhook_debug = 0;

powerhook *powerhook_establish(const char *name, void (*function)(int, void *), void *argument)
{
    auto *hook = kern_new<powerhook>(MALLOC_NOWAIT);
    if (!hook)
        return nullptr;
    hook->ph_fn = function;
    hook->ph_arg = argument;
    strlcpy(hook->ph_name, name, sizeof(hook->ph_name));
    powerhook_list.push_front(hook);
    aprint_error("%s: WARNING: powerhook_establish is deprecated\n", name);
    return hook;
}

void powerhook_disestablish(powerhook *hook)
{
    for (powerhook &other : powerhook_list)
        if (&other == hook) {
            powerhook_list.remove(hook);
            kern_free(hook);
            return;
        }
    panic("powerhook_disestablish: hook %p not established", static_cast<void *>(hook));
}

static const char *event_name(int event)
{
    static constexpr const char *names[] = {"resume",     "suspend",     "standby",
                                            "softresume", "softsuspend", "softstandby"};
    return event >= 0 && event <= PWR_SOFTSTANDBY ? names[event] : "???";
}

void dopowerhooks(int event)
{
    const char *name = event_name(event);
    bool resuming = event == PWR_RESUME || event == PWR_SOFTRESUME;
    auto after = [resuming](powerhook *hook) {
        return resuming ? powerhook_list.prev(hook) : powerhook_list.next(hook);
    };

    powerhook *next;
    for (powerhook *hook = resuming ? powerhook_list.last() : powerhook_list.first(); hook;
         hook = next) {
        next = after(hook); /* the hook may remove itself */
        if (powerhook_debug)
            printf("dopowerhooks %s: %s (%p)\n", name, hook->ph_name, static_cast<void *>(hook));
        hook->ph_fn(event, hook->ph_arg);
    }
    if (powerhook_debug)
        printf("dopowerhooks: %s done\n", name);
}
