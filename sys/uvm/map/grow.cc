/*
 * Lets the recorded stack size of a process grow down to an address, as far as the current stack
 * limit allows.
 */
#include "kern/process/limits/limits.h"
#include "kern/process/proc.h"
#include "uvm/glue.h"
#include "uvm/map/map.h"

bool uvm_grow(proc *p, vaddr_t address)
{
    vmspace *vm = p->p_vmspace;
    const vaddr_t base = p->p_stackbase;

    if (address < vm->vm_stacklimit || address >= base)
        return false;
    // One byte below the base already makes one page.
    const unsigned pages = atop(base - address + PAGE_MASK);
    if (pages <= vm->vm_stackpages)
        return true;
    if (pages > atop(p->p_limit->pl_rlimit[RLIMIT_STACK].rlim_cur))
        return false;
    vm->vm_stackpages = pages;
    return true;
}
