#include "kern/hook/hooks.h"
#include "kern/test/ktest.h"
#include "lib/libkern/string.h"

/* What ran, in order, a letter each. */
static constinit char ran[8] = {};

static void note(void *letter)
{
    std::size_t length = strlen(ran);
    ran[length] = *static_cast<const char *>(letter);
    ran[length + 1] = '\0';
}

static char a[] = "a", b[] = "b";

static bool ran_are(const char *wanted)
{
    bool same = strcmp(ran, wanted) == 0;
    ran[0] = '\0';
    return same;
}

KTEST(last_registered_runs_first)
{
    hook_entry *first = critpollhook_establish(note, a);
    hook_entry *second = critpollhook_establish(note, b);

    docritpollhooks();
    KCHECK(ran_are("ba"));
    critpollhook_disestablish(second);
    docritpollhooks();
    KCHECK(ran_are("a"));
    critpollhook_disestablish(first);
    docritpollhooks();
    KCHECK(ran_are(""));
}

KTEST(shutdown_hook_runs_once)
{
    shutdownhook_establish(note, a);
    /* As a panic during shutdown does. */
    shutdownhook_establish(
        [](void *letter) {
            note(letter);
            doshutdownhooks();
        },
        b);
    doshutdownhooks();
    KCHECK(ran_are("ba"));
    doshutdownhooks();
    KCHECK(ran_are(""));
}

KTEST(resuming_reverses_suspending)
{
    auto note_power = [](int, void *letter) { note(letter); };
    powerhook *first = powerhook_establish("first", note_power, a);
    powerhook *second = powerhook_establish("second", note_power, b);

    dopowerhooks(PWR_SUSPEND);
    KCHECK(ran_are("ba"));
    dopowerhooks(PWR_RESUME);
    KCHECK(ran_are("ab"));
    powerhook_disestablish(first);
    powerhook_disestablish(second);
}

KTEST(only_the_root_devices_hook_runs)
{
    auto *disk = reinterpret_cast<device *>(a), *other = reinterpret_cast<device *>(b);
    auto note_device = [](device *dev) { note(dev); };

    mountroothook_establish(note_device, disk);
    domountroothook(other);
    KCHECK(ran_are(""));
    domountroothook(disk);
    KCHECK(ran_are("a"));
    mountroothook_destroy();
    domountroothook(disk);
    KCHECK(ran_are(""));
}
