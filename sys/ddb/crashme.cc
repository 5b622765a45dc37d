#include "ddb/crashme.h"
#include "abi/errno.h"
#include "kern/base/assert.h"
#include "kern/base/debugger.h"
#include "kern/base/printf.h"
#include "kern/sysctl/functions.h"
#include "kern/sysctl/sysctl.h"
#include "lib/libkern/string.h"
#include "machine/ipl.h"

static constinit bool crashme_enable = false;
static constinit int crashme_root = -1; /* the number of debug.crashme */
static constinit kmutex crashme_lock = {};
static constinit crashme_trigger *first_trigger GUARDED_BY(crashme_lock) = nullptr;

static int crashme_panic(int)
{
    panic("crashme plain old panic");
}

static int crashme_null_deref(int)
{
    volatile char *nowhere = nullptr;
    asm("" : "+r"(nowhere)); /* the compiler need not know */
    *nowhere = 0;
    return -1;
}

static int crashme_null_jump(int)
{
    void (*nowhere)() = nullptr;
    asm("" : "+r"(nowhere));
    nowhere();
    return -1;
}

static int crashme_ddb(int)
{
    cpu_Debugger();
    return 0;
}

static int enter_twice(const char *who, kmutex *mutex, void (*enter)(kmutex *))
{
    printf("%s: initialized\n", who);
    enter(mutex);
    printf("%s: locked once\n", who);
    enter(mutex);
    printf("%s: locked twice\n", who);
    return -1;
}

static int crashme_mutex_recursion(int value)
{
    if (value == 0)
        return 0;
    if (value != 2)
        return enter_twice(__func__, &crashme_lock, mutex_enter);
    kmutex spin;
    mutex_init(&spin, MUTEX_DEFAULT, IPL_VM);
    return enter_twice(__func__, &spin, mutex_spin_enter);
}

static constinit crashme_trigger triggers[] = {
    {"panic", "plain old panic", crashme_panic},
    {"null_deref", "null dereference", crashme_null_deref},
    {"null_jump", "jump to null", crashme_null_jump},
    {"ddb", "enter ddb directly", crashme_ddb},
    {"mutex_recursion", "enter the same mutex twice", crashme_mutex_recursion},
};

static crashme_trigger *find_trigger(int node)
{
    mutex_guard guard(crashme_lock);
    crashme_trigger *trigger = first_trigger;
    while (trigger && trigger->node != node)
        trigger = trigger->next;
    return trigger;
}

static int crashme_sysctl_forwarder(const sysctl_request *request, const sysctlnode *node)
{
    const crashme_trigger *trigger = find_trigger(node->sysctl_num);
    int value = 0, error;

    if (!trigger)
        return EINVAL;
    if (!sysctl_new_int(request, node, &value, &error))
        return error;
    if (!crashme_enable)
        return EACCES;
    printf("%s:%d: invoking \"%s\" (%s)\n", __func__, __LINE__, trigger->name,
           trigger->description);
    if (trigger->function(value) != 0)
        panic("crashme on %s failed!\n", trigger->name);
    return 0;
}

int crashme_add(crashme_trigger *trigger)
{
    if (crashme_root == -1)
        return -1;
    mutex_guard guard(crashme_lock);
    crashme_trigger **end = &first_trigger;
    for (; *end; end = &(*end)->next)
        if (strcmp((*end)->name, trigger->name) == 0)
            return -1;

    const sysctlnode *node;
    if (sysctl_createv({.created = &node,
                        .path = {CTL_DEBUG, crashme_root, CTL_CREATE},
                        .name = trigger->name,
                        .description = trigger->description,
                        .type = CTLTYPE_INT,
                        .flags = CTLFLAG_PERMANENT | CTLFLAG_READWRITE,
                        .handler = crashme_sysctl_forwarder}) != 0)
        return -1;
    trigger->node = node->sysctl_num;
    trigger->next = nullptr;
    *end = trigger;
    return 0;
}

int crashme_remove(crashme_trigger *trigger)
{
    mutex_guard guard(crashme_lock);
    crashme_trigger **place = &first_trigger;
    while (*place && *place != trigger)
        place = &(*place)->next;
    if (!*place)
        return -1;
    *place = trigger->next;
    if (sysctl_destroyv(nullptr, {CTL_DEBUG, crashme_root, trigger->node}) != 0)
        printf("%s: unable to remove %s from sysctl\n", __func__, trigger->name);
    return 0;
}

void selfdebug_crashme(sysctllog **)
{
    const sysctlnode *node;

    mutex_init(&crashme_lock, MUTEX_DEFAULT, IPL_NONE);
    if (int error = sysctl_createv({.created = &node,
                                    .path = {CTL_DEBUG, CTL_CREATE},
                                    .name = "crashme",
                                    .type = CTLTYPE_NODE,
                                    .flags = CTLFLAG_PERMANENT})) {
        printf("%s: failed to create sysctl debug.crashme: %d\n", __func__, error);
        return;
    }
    crashme_root = node->sysctl_num;
    if (int error = sysctl_createv({.path = {CTL_DEBUG, CTL_CREATE},
                                    .name = "crashme_enable",
                                    .type = CTLTYPE_BOOL,
                                    .flags = CTLFLAG_PERMANENT | CTLFLAG_READWRITE,
                                    .data = &crashme_enable}))
        printf("%s: failed to create sysctl debug.crashme_enable: %d\n", __func__, error);
    for (crashme_trigger &trigger : triggers)
        if (crashme_add(&trigger) != 0)
            printf("%s: failed to create sysctl debug.crashme.%s\n", __func__, trigger.name);
}
