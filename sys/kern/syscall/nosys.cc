#include "abi/errno.h"
#include "kern/process/proc.h"
#include "kern/signal/signal.h"
#include "kern/syscall/sysent.h"
#include "kern/thread/head.h"

int sys_nosys(lwp *l, const void *, register_t *)
{
    mutex_guard guard(proc_lock);
    psignal_thread(l, SIGSYS);
    return ENOSYS;
}

/* Calls of a kind of threads that this system does not have. */
#define ALSO(name) asm(".weak " #name "\n\t.set " #name ", sys_nosys");

ALSO(sys_sa_enable)
ALSO(sys_sa_preempt)
ALSO(sys_sa_register)
ALSO(sys_sa_setconcurrency)
ALSO(sys_sa_stacks)
ALSO(sys_sa_unblockyield)
ALSO(sys_sa_yield)
ALSO(dosa_register)
ALSO(sa_stacks1)
