#include "kern/exec/emul.h"
#include "kern/process/sysent.h"
#include "machine/thread.h"

static constexpr std::size_t UCONTEXT_SIZE = 392;

constinit const emul emul_quarix = {
    .e_name = "quarix",
    .e_flags = 1,
    .e_nsysent = SYS_NSYSENT,
    .e_sysent = sysent.data(),
    .e_nomodbits = sysent_nomodbits.data(),
    .e_setregs = setregs,
    .e_syscall_intern = syscall_intern,
    .e_ucsize = UCONTEXT_SIZE,
};
