/*
 * Provokes kernel-mode faults on purpose and matches the report printed on the way to the panic.
 */
#include "kern/base/printf.h"
#include "kern/test/ktest.h"

// Volatile, so that the compiler cannot assume the pointer's value.
static int *volatile nowhere = reinterpret_cast<int *>(0x10);

KTEST_PANICS(a_fault_inside_a_message_is_reported,
             "trap: cpu0, TLB miss .load or instr. fetch. in kernel mode.*panic: trap")
{
    printf("%s\n", reinterpret_cast<const char *>(nowhere));
}

KTEST_PANICS(a_wild_store_is_reported,
             "trap: cpu0, TLB miss .store. in kernel mode.*epc=0x80[0-9a-f]*, "
             "vaddr=0x10[^0-9a-f].*tf=0x8.*panic: trap.*resetting board")
{
    *nowhere = 1;
}
