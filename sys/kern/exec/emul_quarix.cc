/*
 * Gives the kernel the system call table, signal and register functions, and default mapping
 * address for native programs. It sets no `e_path`, so emul_find_root() has nothing to look up for
 * them.
 */
#include "kern/process/life/emul.h"
#include "kern/signal/signal.h"
#include "kern/syscall/sysent.h"
#include "machine/signal.h"
#include "machine/thread.h"
#include "uvm/mman/mmap.h"

constinit const emul emul_quarix = {
    .e_name = "quarix",
    .e_flags = 1,
    .e_nosys = SYS_NSYSENT - 1, /* stands for all numbers behind the table */
    .e_nsysent = SYS_NSYSENT,
    .e_sysent = sysent.data(),
    .e_nomodbits = sysent_nomodbits.data(),
    .e_sendsig = sendsig,
    .e_trapsignal = trapsignal,
    .e_setregs = setregs,
    .e_syscall_intern = syscall_intern,
    .e_vm_default_addr = uvm_default_mapaddr,
    .e_ucsize = sizeof(ucontext_t),
    .e_startlwp = startlwp,
};
