/*
 * Checks that compat_43 loads and unloads as a whole, and that flags are translated row by row.
 * The first test works on the running system's call table and hooks, so it needs the module loaded
 * at its start and loads it again at its end.
 */
#include "abi/errno.h"
#include "abi/module.h"
#include "compat/common/emulation.h"
#include "compat/common/modules.h"
#include "io/tty/tty.h"
#include "kern/module/module_impl.h"
#include "kern/test/ktest.h"

// One call stands for the whole module: without it, its slot holds sys_nomodule.
static bool is_there()
{
    return sysent[SYS_compat_43_wait].sy_call != sys_nomodule;
}

static int load()
{
    return module_load("compat_43", MODCTL_LOAD_FORCE, nullptr, MODULE_CLASS_ANY);
}

KTEST(a_module_comes_whole_or_not_at_all)
{
    /* Somebody has a number of its last package. */
    static constexpr syscall_patch taken[] = {{SYS_compat_43_getpagesize, 0, compat_missing_call},
                                              {}};

    KREQUIRE(is_there() && module_unload("compat_43") == 0);
    KCHECK(!is_there() && !tty_ttioctl_43_hook.hooked);
    {
        kernconfig_guard guard;
        KREQUIRE(syscall_establish(nullptr, taken) == 0);
    }
    // The packages before the last were established and must be gone again, and no hook may have
    // been set.
    KCHECK_EQ(load(), EBUSY);
    KCHECK(!is_there() && !tty_ttioctl_43_hook.hooked);
    {
        kernconfig_guard guard;
        KREQUIRE(syscall_disestablish(nullptr, taken) == 0);
    }
    KCHECK_EQ(load(), 0);
    KCHECK(is_there() && tty_ttioctl_43_hook.hooked);
}

KTEST(flags_are_translated_once)
{
    static constexpr emul_flags_xtab table[] = {{3, 1, 0x10}, {1, 1, 0x20}, {4, 4, 0x40}, {}};
    std::uint32_t rest;

    // The first row uses up bit 0, so the second, which would match it too, adds nothing.
    KCHECK_EQ(emul_flags_translate(table, 1, &rest), 0x10u);
    KCHECK_EQ(rest, 0u);
    // Here the low two bits are 3, not 1, so the first row fails. The others take bits 0 and 2,
    // which leaves 0xa.
    KCHECK_EQ(emul_flags_translate(table, 0xf, &rest), 0x60u);
    KCHECK_EQ(rest, 0xau);
}
