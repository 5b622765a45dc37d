/*
 * Reads a process's argument description from its own memory, and copies a thread's id, signals,
 * private pointer and name into a status record.
 */
#include "kern/process/report/inspect.h"
#include "abi/lwpstatus.h"
#include "abi/ps_strings.h"
#include "kern/process/proc.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/string.h"
#include "uvm/uio.h"

int copyin_psstrings(proc *p, ps_strings *arginfo)
{
    return copyin_proc(p, user_ptr<const ps_strings>(p->p_psstrp), arginfo, sizeof(*arginfo));
}

void process_read_lwpstatus(lwp *l, ptrace_lwpstatus *status)
{
    *status = {.pl_lwpid = l->l_lid,
               .pl_sigpend = l->l_sigpend.sp_set,
               .pl_sigmask = l->l_sigmask,
               .pl_private = reinterpret_cast<vaddr_t>(l->l_private)};
    lwp_lock(l);
    // The assignment above has zeroed pl_name, so a thread without a name gets an empty string.
    if (l->l_name)
        strlcpy(status->pl_name, l->l_name, sizeof(status->pl_name));
    lwp_unlock(l);
}
