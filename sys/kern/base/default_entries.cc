/*
 * Defines a few stub routines with fixed results, then has the assembler attach many other symbol
 * names to them. The names are weak, so a strong definition elsewhere in the kernel replaces one
 * at link time without a clash. The stubs read no arguments, which lets one body stand in for
 * interfaces with quite different parameter lists.
 */
#include "kern/base/default_entries.h"
#include "abi/errno.h"

int enodev()
{
    return ENODEV;
}

int enxio()
{
    return ENXIO;
}

int enoioctl()
{
    return ENOTTY;
}

int enosys()
{
    return ENOSYS;
}

int eopnotsupp()
{
    return EOPNOTSUPP;
}

void voidop() {}

int nullop()
{
    return 0;
}

void *nullret()
{
    return nullptr;
}

// Refuses each request, in step with cpu_kpreempt_disabled(), which answers true; with nothing
// entered, the exit routine has nothing to undo.
bool cpu_kpreempt_enter(std::uintptr_t, int)
{
    return false;
}

void cpu_kpreempt_exit(std::uintptr_t) {}

bool cpu_kpreempt_disabled()
{
    return true;
}

extern "C" {
// Only the assembler text below refers to this function, so without `used` the compiler would drop
// it. The C linkage keeps the symbol's name as ALSO spells it.
[[gnu::used]] static int default_bus_space_is_equal(const void *tag, const void *other)
{
    return tag == other;
}

[[gnu::used]] static int default_bus_space_handle_is_equal(const void *, std::uintptr_t handle,
                                                           std::uintptr_t other)
{
    return handle == other;
}
}

// `.set` needs a routine that is defined in this same unit; the compiler checks neither the name
// nor the types.
#define ALSO(name, routine) asm(".weak " #name "\n\t.set " #name ", " #routine);

ALSO(devenodev, enodev)
ALSO(ttyenodev, enodev)

ALSO(drm_ioctl, enosys)
ALSO(msgctl1, enosys)
ALSO(semctl1, enosys)
ALSO(shmctl1, enosys)

ALSO(deveopnotsupp, eopnotsupp)
ALSO(bus_dma_tag_create, eopnotsupp)
ALSO(bus_space_reservation_map, eopnotsupp)
ALSO(bus_space_reserve, eopnotsupp)
ALSO(bus_space_reserve_subregion, eopnotsupp)
ALSO(bus_space_tag_create, eopnotsupp)
ALSO(interrupt_distribute, eopnotsupp)
ALSO(interrupt_distribute_handler, eopnotsupp)

ALSO(ttyvenodev, voidop)
ALSO(bus_dma_tag_destroy, voidop)
ALSO(bus_space_release, voidop)
ALSO(bus_space_reservation_unmap, voidop)
ALSO(bus_space_tag_destroy, voidop)
ALSO(device_register_post_config, voidop)
ALSO(interrupt_destruct_intrids, voidop)
ALSO(interrupt_get_assigned, voidop)
ALSO(interrupt_get_available, voidop)
ALSO(interrupt_get_devname, voidop)
ALSO(kthread_fpu_enter_md, voidop)
ALSO(kthread_fpu_exit_md, voidop)
ALSO(spldebug_start, voidop)
ALSO(spldebug_stop, voidop)
ALSO(ssp_init, voidop)
ALSO(userconf_bootinfo, voidop)
ALSO(userconf_init, voidop)
ALSO(userconf_prompt, voidop)

ALSO(devnullop, nullop)
ALSO(ttyvnullop, nullop)
ALSO(interrupt_get_count, nullop)
ALSO(kobj_renamespace, nullop)
ALSO(machdep_init, nullop)

ALSO(interrupt_construct_intrids, nullret)

ALSO(bus_space_handle_is_equal, default_bus_space_handle_is_equal)
ALSO(bus_space_is_equal, default_bus_space_is_equal)
