/*
 * Reads pieces of a program file and puts the new address space in place of the old one.
 * exec_replace_space() comes first; then exec_map_stack() and exec_run_vmcmds() each run their
 * share of one command list, told apart by VMCMD_STACK. The stack's share must come first, because
 * exec_run_vmcmds() destroys the list at its end, even after an error.
 */
#include "abi/errno.h"
#include "kern/base/assert.h"
#include "kern/exec/exec_image.h"
#include "kern/process/proc.h"
#include "kern/thread/head.h"
#include "uvm/map/map.h"
#include "uvm/uio.h"
#include "vfs/vnode/vnode.h"

int exec_read(lwp *l, vnode *vp, off_t offset, void *buffer, std::size_t size, int ioflags)
{
    std::size_t rest;

    if (int error = vn_rdwr({.rw = UIO_READ,
                             .vp = vp,
                             .base = buffer,
                             .length = size,
                             .offset = offset,
                             .segment = UIO_SYSSPACE,
                             .flags = ioflags,
                             .cred = cred_of(l)},
                            &rest, nullptr))
        return error;
    // A file that ends too early is a bad program, not a short success.
    return rest != 0 ? ENOEXEC : 0;
}

void exec_free_emul_arg(exec_image *epp)
{
    if (!epp->ep_emul_arg_free) {
        KASSERT(epp->ep_emul_arg == NULL);
        return;
    }
    KASSERT(epp->ep_emul_arg != NULL);
    epp->ep_emul_arg_free(epp->ep_emul_arg);
    // Clearing both makes a second call do nothing.
    epp->ep_emul_arg_free = nullptr;
    epp->ep_emul_arg = nullptr;
}

void exec_replace_space(lwp *l, const exec_image *epp)
{
    uvmspace_exec(l, epp->ep_vm_minaddr, epp->ep_vm_maxaddr, epp->ep_flags & EXEC_TOPDOWN);
    // This is read only now, as uvmspace_exec() may give the process another vmspace.
    vmspace *vm = proc_of(l)->p_vmspace;
    vm->vm_textaddr = epp->ep_taddr;
    // Sizes are rounded up to whole pages: with pages of 4096 bytes, 5000 bytes count as two.
    vm->vm_textpages = atop(round_page(epp->ep_tsize));
    vm->vm_dataaddr = epp->ep_daddr;
    vm->vm_datapages = atop(round_page(epp->ep_dsize));
    vm->vm_stackpages = atop(round_page(epp->ep_ssize));
    vm->vm_istackpages = 0; /* the commands add to it */
    vm->vm_stacklimit = epp->ep_maxsaddr;
    vm->vm_stacktop = epp->ep_minsaddr;
}

int exec_map_stack(lwp *l, const exec_image *epp)
{
    const vmcmd_set &set = epp->ep_vmcmds;
    int error = 0;

    for (unsigned i = 0; i < set.evs_used && error == 0; i++)
        if (vmcmd *command = &set.evs_cmds[i]; command->ev_flags & VMCMD_STACK)
            error = command->ev_proc(l, command);
    return error;
}

int exec_run_vmcmds(lwp *l, exec_image *epp)
{
    const vmcmd_set &set = epp->ep_vmcmds;
    const vmcmd *base = nullptr;
    int error = 0;

    if (set.evs_used == 0)
        panic("%s: no vmcmds", __func__);
    for (unsigned i = 0; i < set.evs_used && error == 0; i++) {
        vmcmd *command = &set.evs_cmds[i];
        if (command->ev_flags & VMCMD_STACK)
            continue;
        // The address is so far only a distance: 0x2000 behind a base at 0x400000 becomes
        // 0x402000.
        if (command->ev_flags & VMCMD_RELATIVE) {
            if (!base)
                panic("%s: relative vmcmd with no base", __func__);
            if (command->ev_flags & VMCMD_BASE)
                panic("%s: illegal base & relative vmcmd", __func__);
            command->ev_addr += base->ev_addr;
        }
        error = command->ev_proc(l, command);
        // The base is noted after its command ran, so an address that ev_proc changes in it counts
        // for those that follow.
        if (command->ev_flags & VMCMD_BASE)
            base = command;
    }
    // `base` points into this list, so it can go only after the loop.
    kill_vmcmds(&epp->ep_vmcmds);
    return error;
}
