/*
 * Takes records until none is left, arms each with its own address, then reads the registers back
 * and frees the pairs one by one.
 */
#include "arch/mips/cpu/cp0.h"
#include "arch/mips/trap/watchpoint.h"
#include "kern/cpu/info.h"
#include "kern/test/ktest.h"

KTEST(every_register_pair_can_be_used_once)
{
    /* Nobody touches this address; the registers do not keep its low bits. */
    constexpr vaddr_t QUIET = 0xffffc000;
    cpu_watchpoint *taken[8];
    unsigned count = 0;

    while (cpu_watchpoint *cwp = cpuwatch_alloc()) {
        KREQUIRE(count < curcpu()->ci_cpuwatch_count);
        *cwp = {QUIET + 64 * count, 0x38, 0x21, CPUWATCH_WRITE | CPUWATCH_MASK | CPUWATCH_ASID};
        cpuwatch_set(cwp);
        taken[count++] = cwp;
    }
    KCHECK_EQ(count, curcpu()->ci_cpuwatch_count);

    for (unsigned pair = 0; pair < count; pair++) {
        KCHECK_EQ(mipsNN_cp0_watchlo_read(pair), (QUIET + 64 * pair) | CPUWATCH_WRITE);
        // The mask includes the global bit, so this also shows that the address space 0x21
        // replaced it.
        KCHECK_EQ(mipsNN_cp0_watchhi_read(pair) & 0x40ff0ff8, 0x00210038);
    }
    for (unsigned pair = 0; pair < count; pair++) {
        cpuwatch_free(taken[pair]);
        KCHECK_EQ(mipsNN_cp0_watchlo_read(pair), 0);
        // Freeing starts at pair 0, so the first record remains the lowest free one.
        KCHECK_EQ(cpuwatch_alloc(), taken[0]);
    }
}
