/*
 * Core files in the older form, with a header before each piece. No program format asks for them.
 */
#include "kern/exec/core/core.h"
#include "kern/process/proc.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/string.h"
#include "uvm/map/map.h"
#include "uvm/map/segments.h"
#include "uvm/uio.h"

namespace
{

struct core_pieces {
    void *cookie;
    std::uint32_t machine;
    std::uint64_t size; /* of them all, with their headers */
};

} // namespace

static vsize_t contents_of(const uvm_coredump_state *state)
{
    return state->realend == state->start ? 0 : state->end - state->start;
}

static int add_size(uvm_coredump_state *state)
{
    static_cast<core_pieces *>(state->cookie)->size += sizeof(core_segment) + contents_of(state);
    return 0;
}

static int coredump_writesegs_quarix(uvm_coredump_state *state)
{
    const auto pieces = static_cast<const core_pieces *>(state->cookie);
    const std::uint32_t kind = state->flags & UVM_COREDUMP_STACK ? CORE_STACK : CORE_DATA;
    const core_segment segment = {.c_midmag = kind | pieces->machine | CORESEGMAGIC,
                                  .c_addr = state->start,
                                  .c_size = contents_of(state)};

    if (int error = coredump_write(pieces->cookie, UIO_SYSSPACE, &segment, sizeof(segment)))
        return error;
    if (segment.c_size == 0)
        return 0;
    return coredump_write(pieces->cookie, UIO_USERSPACE,
                          reinterpret_cast<const void *>(segment.c_addr), segment.c_size);
}

int real_coredump_quarix(lwp *l, void *cookie)
{
    proc *p = l->l_proc;
    const vmspace *vm = p->p_vmspace;
    core_header header = {
        .c_nseg = std::uint32_t(uvm_coredump_count_segs(p)),
        .c_signo = p->p_sigctx.ps_info._signo,
        .c_ucode = p->p_sigctx.ps_info._code,
        .c_tsize = std::uint32_t(ptoa(vm->vm_textpages)),
        .c_dsize = std::uint32_t(ptoa(vm->vm_datapages)),
        .c_ssize = std::uint32_t(ptoa(vm->vm_stackpages)),
    };
    strlcpy(header.c_name, p->p_comm, sizeof(header.c_name));
    if (int error = cpu_coredump(l, nullptr, &header))
        return error;

    core_pieces pieces = {.cookie = cookie,
                          .machine = header.c_midmag & CORE_MACHINE,
                          .size = sizeof(header) + sizeof(core_segment) + header.c_cpusize};
    uvm_coredump_walkmap(p, add_size, &pieces);
    if (int error = coredump_create(cookie, pieces.size))
        return error;
    if (int error = coredump_write(cookie, UIO_SYSSPACE, &header, sizeof(header)))
        return error;
    if (int error = cpu_coredump(l, cookie, &header))
        return error;
    return uvm_coredump_walkmap(p, coredump_writesegs_quarix, &pieces);
}
