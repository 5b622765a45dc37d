/*
 * Collects the steps that fill a new address space, and carries them out. new_vmcmd() appends a
 * copy of a command to a set that grows on demand, and kill_vmcmds() gives up the set with its
 * vnode references. The vmcmd_map functions and vmcmd_readvn() are what ev_proc can point to. They
 * work on the map of the thread that they are given, at exactly the address in the command, so the
 * old program's space must be gone by then.
 */
#include "kern/exec/vmcmd.h"
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/base/evcnt.h"
#include "kern/process/proc.h"
#include "kern/thread/head.h"
#include "lib/libkern/string.h"
#include "machine/pmap_md.h"
#include "uvm/map/map.h"
#include "uvm/uio.h"
#include "vfs/name/namei.h"
#include "vfs/vnode/vnode_lock.h"

constinit evcnt vmcmd_ev_calls = {
    .ev_type = EVCNT_TYPE_MISC, .ev_group = "vmcmd", .ev_name = "calls"};
constinit evcnt vmcmd_ev_extends = {
    .ev_type = EVCNT_TYPE_MISC, .ev_group = "vmcmd", .ev_name = "extends"};
constinit evcnt vmcmd_ev_kills = {
    .ev_type = EVCNT_TYPE_MISC, .ev_group = "vmcmd", .ev_name = "kills"};

static constexpr unsigned FIRST_COMMANDS = 9; /* enough for most programs */

void vmcmdset_extend(vmcmd_set *set)
{
    if (set->evs_used < set->evs_cnt)
        panic("vmcmdset_extend: not necessary");

    // The room goes 9, 18, 36 and so on, so that a long list is seldom copied.
    unsigned count = set->evs_cnt == 0 ? FIRST_COMMANDS : 2 * set->evs_cnt;
    auto commands = kmem_alloc_array<vmcmd>(count);
    if (set->evs_cnt != 0) {
        vmcmd_ev_extends.ev_count++;
        // The vnode references move along with the commands, so none is taken or dropped here.
        memcpy(commands, set->evs_cmds, set->evs_used * sizeof(vmcmd));
        kmem_free_array(set->evs_cmds, set->evs_cnt);
    }
    set->evs_cmds = commands;
    set->evs_cnt = count;
}

// The caller keeps its own reference to the vnode and still has to drop it.
void new_vmcmd(vmcmd_set *set, const vmcmd &command)
{
    KASSERT_TEXT(command.ev_proc != vmcmd_map_pagedvn || (command.ev_vp->v_iflag & VI_TEXT),
                 "proc != vmcmd_map_pagedvn || (vp->v_iflag & VI_TEXT)");
    vmcmd_ev_calls.ev_count++;
    if (set->evs_used >= set->evs_cnt)
        vmcmdset_extend(set);
    set->evs_cmds[set->evs_used++] = command;
    if (command.ev_vp)
        vref(command.ev_vp);
}

void kill_vmcmds(vmcmd_set *set)
{
    vmcmd_ev_kills.ev_count++;
    // A set without room has no array to free. As the set is cleared at the end, a second call
    // stops here too.
    if (set->evs_cnt == 0)
        return;
    for (unsigned i = 0; i < set->evs_used; i++)
        if (vnode *vp = set->evs_cmds[i].ev_vp)
            vrele(vp);
    // The size is that of the allocation, evs_cnt, and not the number of commands in use.
    kmem_free_array(set->evs_cmds, set->evs_cnt);
    *set = {};
}

/* Private memory full of zeros, at the command's address and nowhere else. */
static int map_zeros(lwp *l, const vmcmd *command, vm_prot_t prot, uvm_flag_t flags)
{
    // With pages of 0x1000, address 0x5200 and length 0x1000 become 0x5000 and 0x2000. Without the
    // 0x200 in front, the length would stay 0x1000 and the tail would have no memory.
    vaddr_t address = trunc_page(command->ev_addr);
    vsize_t length = round_page(command->ev_len + (command->ev_addr - address));

    return uvm_map(&proc_of(l)->p_vmspace->vm_map_, &address, length, nullptr, UVM_UNKNOWN_OFFSET,
                   0,
                   UVM_MAPFLAG(prot, VM_PROT_ALL, UVM_INHERIT_COPY, UVM_ADVICE_NORMAL,
                               UVM_FLAG_FIXED | UVM_FLAG_COW | flags));
}

int vmcmd_map_zero(lwp *l, vmcmd *command)
{
    if (command->ev_len == 0)
        return 0;
    // Counted in whole pages: 0x2100 bytes of stack are 3 pages of 0x1000.
    if (command->ev_flags & VMCMD_STACK)
        proc_of(l)->p_vmspace->vm_istackpages += atop(round_page(command->ev_len));
    return map_zeros(l, command, command->ev_prot & VM_PROT_ALL, 0);
}

int vmcmd_map_pagedvn(lwp *l, vmcmd *command)
{
    vnode *vp = command->ev_vp;
    const vm_prot_t prot = command->ev_prot & VM_PROT_ALL;
    vaddr_t address = command->ev_addr;

    if (command->ev_len == 0)
        return 0;
    if (!(vp->v_iflag & VI_TEXT))
        return EIO; /* somebody has revoked the file */
    // One low bit in any of the three is enough to fail, as file pages can only be mapped whole. A
    // piece that is not aligned has to be copied with vmcmd_map_readvn().
    if ((command->ev_offset | command->ev_addr | command->ev_len) & PAGE_MASK)
        return EINVAL;
    // The mapping is copy-on-write, so what the program writes does not reach the file, and the
    // file system is not asked for write access.
    if (int error = VOP_MMAP(vp, prot & ~VM_PROT_WRITE, cred_of(l)))
        return error;
    // Only the first mapping needs the vnode lock; setting the bit twice would change nothing.
    if (!(vp->v_vflag & VV_MAPPED)) {
        vnode_lock_guard guard(vp);
        vp->v_vflag |= VV_MAPPED;
    }

    vref(vp); /* the mapping's */
    const int error = uvm_map(&proc_of(l)->p_vmspace->vm_map_, &address, command->ev_len,
                              &vp->v_uobj, command->ev_offset, 0,
                              UVM_MAPFLAG(prot, VM_PROT_ALL, UVM_INHERIT_COPY, UVM_ADVICE_NORMAL,
                                          UVM_FLAG_COW | UVM_FLAG_FIXED));
    // There is no mapping that could drop the reference later.
    if (error)
        vrele(vp);
    return error;
}

int vmcmd_map_readvn(lwp *l, vmcmd *command)
{
    if (command->ev_len == 0)
        return 0;
    /* Not as code, unless it is: the instruction cache need not follow mere data. */
    const vm_prot_t prot = (command->ev_prot & VM_PROT_ALL) | VM_PROT_READ | VM_PROT_WRITE;
    // Writable even for a read-only piece, because the file is read in through these addresses.
    // vmcmd_readvn() sets the final protection.
    if (int error = map_zeros(l, command, prot, UVM_FLAG_AMAPNOW))
        return error;
    return vmcmd_readvn(l, command);
}

int vmcmd_readvn(lwp *l, vmcmd *command)
{
    proc *p = proc_of(l);
    // The loop touches one byte in each page: from 0x5200 to 0x7200 these are 0x5200, 0x6000 and
    // 0x7000.
    const vaddr_t start = command->ev_addr, end = start + command->ev_len;
    const vm_prot_t prot = command->ev_prot & VM_PROT_ALL;

    /* New pages: the file would be locked for nothing before they are there. */
    for (vaddr_t at = start; at < end; at = trunc_page(at) + PAGE_SIZE)
        if (int error = ustore_8(user_ptr<std::uint8_t>(at), 0))
            return error;
    if (int error = vn_rdwr({.rw = UIO_READ,
                             .vp = command->ev_vp,
                             .base = reinterpret_cast<void *>(start),
                             .length = command->ev_len,
                             .offset = command->ev_offset,
                             .segment = UIO_USERSPACE,
                             .flags = IO_UNIT,
                             .cred = cred_of(l)},
                            nullptr, l))
        return error;
    // Only after the read: the instructions were written as data, and the instruction cache may
    // not have them yet.
    if (prot & VM_PROT_EXECUTE)
        pmap_procwr(p, start, command->ev_len);
    // Nothing is to be taken away then. Otherwise the protection changes last, since the read
    // needed write access, and for whole pages: 0x5200 to 0x7200 becomes 0x5000 to 0x8000.
    if (prot == VM_PROT_ALL)
        return 0;
    return uvm_map_protect(&p->p_vmspace->vm_map_, trunc_page(start), round_page(end), prot, false);
}
