/* What a program finds behind its environment. */
#include "kern/auth/cred.h"
#include "kern/exec/elf32.h"
#include "kern/process/proc.h"
#include "kern/thread/head.h"
#include "lib/libkern/string.h"
#include "machine/copy.h"

/* The vector, then the path that it points to. */
static int elf32_populate_auxv(lwp *l, exec_image *epp, vaddr_t *stack)
{
    const proc *p = proc_of(l);
    // At most 14 of the 15 entries are used: twelve from the arguments, the path and the
    // terminator. Raise the size along with any new add(), which checks no bound.
    elf32_auxiliary vector[15] = {};
    unsigned used = 0;
    auto add = [&](std::uint32_t type, std::uint32_t value) { vector[used++] = {type, value}; };

    if (const auto ap = static_cast<const elf_exec_args *>(epp->ep_emul_arg)) {
        add(AT_PHDR, ap->arg_phaddr);
        add(AT_PHENT, ap->arg_phentsize);
        add(AT_PHNUM, ap->arg_phnum);
        add(AT_PAGESZ, PAGE_SIZE);
        add(AT_BASE, ap->arg_interp);
        add(AT_FLAGS, 0);
        add(AT_ENTRY, ap->arg_entry);
        add(AT_EUID, kauth_cred_geteuid(cred_of(l)));
        add(AT_RUID, kauth_cred_getuid(cred_of(l)));
        add(AT_EGID, kauth_cred_getegid(cred_of(l)));
        add(AT_RGID, kauth_cred_getgid(cred_of(l)));
        add(AT_STACKBASE, p->p_stackbase);
        // This gives back what `ap` points to, so everything needed from it must be in the vector
        // by now.
        exec_free_emul_arg(epp);
        if (epp->ep_resolvedname[0] != '\0') {
            const std::size_t length = strlen(epp->ep_resolvedname) + 1;
            // The path follows the finished vector. With 12 entries used, AT_EXECPATH and AT_NULL
            // are still to come, so it starts 14 entries above the stack pointer.
            const vaddr_t path = *stack + (used + 2) * sizeof(elf32_auxiliary);
            add(AT_EXECPATH, path);
            if (int error = copyout(epp->ep_resolvedname, user_ptr<void>(path), length))
                return error;
        }
    }
    add(AT_NULL, 0);
    return copyout(vector, user_ptr<void>(*stack), used * sizeof(elf32_auxiliary));
}

int elf32_copyargs(lwp *l, exec_image *epp, ps_strings *arginfo, vaddr_t *stack,
                   const char *strings)
{
    // This has to come first: it leaves `stack` where the vector goes.
    if (int error = copyargs(l, epp, arginfo, stack, strings))
        return error;
    return elf32_populate_auxv(l, epp, stack);
}
