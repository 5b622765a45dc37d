/*
 * Runs good and bad names through if_clone_lookup() with the mutex held, as the lookup asserts,
 * and compares the unit found.
 */
#include "kern/test/ktest.h"
#include "net/interface/ioctl/clone.h"

KTEST(names_of_cloned_interfaces)
{
    struct sample {
        const char *name;
        int unit; /* -1: no such name */
    };
    static constexpr sample samples[] = {
        {"lo0", 0},
        {"lo12", 12},
        {"lo214748364", 214748364},
        {"lo2147483650", -1},
        {"lo", -1},
        {"12", -1},
        {"", -1},
        {"lo00", -1},
        {"lo01", -1},
        {"lo1x", -1},
        {"foo0", -1},
        {"lo12345678901234", -1},
    };
    mutex_guard guard(if_clone_mtx);
    for (const sample &one : samples) {
        // Stays -1 after a failed lookup, which writes no unit, and so equals the sample's mark.
        int unit = -1;
        const if_clone *cloner = if_clone_lookup(one.name, &unit);
        KCHECK_EQ(cloner != nullptr, one.unit >= 0);
        KCHECK_EQ(unit, one.unit);
    }
}
