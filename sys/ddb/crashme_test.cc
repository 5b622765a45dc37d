#include "abi/errno.h"
#include "ddb/crashme.h"
#include "kern/test/ktest.h"
#include "kern/test/sysctl_path.h"

static int access_node(const char *name, int *value, const int *wanted)
{
    int path[3] = {CTL_DEBUG};
    path[1] = sysctl_child_number(path, 1, "crashme");
    path[2] = sysctl_child_number(path, 2, name);
    std::size_t size = sizeof(*value);
    return old_sysctl(path, 3, value, value ? &size : nullptr, wanted, wanted ? sizeof(*wanted) : 0,
                      nullptr);
}

static int arm(bool yes)
{
    int path[] = {CTL_DEBUG, 0};
    path[1] = sysctl_child_number(path, 1, "crashme_enable");
    return old_sysctl(path, 2, nullptr, nullptr, &yes, sizeof(yes), nullptr);
}

KTEST(triggers_do_nothing_until_they_are_armed)
{
    const int one = 1, zero = 0;
    int value = -1;

    KCHECK_EQ(access_node("panic", nullptr, &one), EACCES);
    KCHECK_EQ(access_node("panic", &value, nullptr), 0);
    KCHECK_EQ(value, 0);
    KCHECK_EQ(arm(true), 0);
    KCHECK_EQ(access_node("mutex_recursion", nullptr, &zero), 0);
    KCHECK_EQ(arm(false), 0);

    static constinit crashme_trigger same_name = {"panic", "", nullptr};
    KCHECK_EQ(crashme_add(&same_name), -1);
    KCHECK_EQ(crashme_remove(&same_name), -1);
}

KTEST_PANICS(crashing_on_purpose, "crashme plain old panic")
{
    const int one = 1;
    arm(true);
    access_node("panic", nullptr, &one);
}
