/*
 * Tells whether other threads can still run after a panic, and stops the system when a caller that
 * might sleep is in a place where sleeping is forbidden.
 */
#include "kern/base/system.h"
#include "kern/sync/pserialize.h"
#include "kern/sync/sleepq.h"
#include "kern/thread/lwp.h"
#include "machine/ipl.h"

bool nobody_else_runs()
{
    // Raising to IPL_NONE changes nothing and only returns the present level.
    return panicstr && splraise(IPL_NONE) == IPL_HIGH;
}

void assert_sleepable()
{
    if (panicstr)
        return;

    /* The thread may change its CPU between the two reads; then its switch count changes. */
    std::uint64_t switches;
    bool idle;
    do {
        switches = lwp_pctr();
        asm volatile("" ::: "memory");
        idle = curcpu()->ci_curlwp == curcpu()->ci_data.cpu_idlelwp;
        asm volatile("" ::: "memory");
    } while (switches != lwp_pctr());

    // Later checks overwrite earlier ones, so the panic names the last that applied.
    const char *reason = nullptr;
    if (idle && !cold)
        reason = "idle";
    if (cpu_intr_p())
        reason = "interrupt";
    if (cpu_softintr_p())
        reason = "softint";
    if (!pserialize_not_in_read_section())
        reason = "pserialize";
    if (reason)
        panic("%s: %s caller=%p", __func__, reason, __builtin_return_address(0));
}
