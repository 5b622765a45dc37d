/*
 * Lays out the stack of a new program and fills it. exec_setup_stack() queues the mappings and
 * leaves the accessible size in ep_ssize; exec_size_stack() checks the need against it and puts
 * the need there instead, from which exec_move_arguments() finds the lowest address to write.
 * Upwards from there lie the argument count, both pointer arrays, the format's data and the
 * strings, with ps_strings at the very top. proc_getauxv() relies on the same order to find the
 * format's data again.
 */
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/exec/exec.h"
#include "kern/exec/exec_image.h"
#include "kern/process/limits/limits.h"
#include "kern/process/proc.h"
#include "kern/process/report/inspect.h"
#include "kern/sched/switch.h"
#include "kern/thread/head.h"
#include "machine/copy.h"
#include "uvm/uio.h"
#include "uvm/uvm.h"
#include <utility>

/*
 * The largest possible stack is mapped from the start; what the limit does not allow is
 * there without access, and a higher limit only changes that.
 */
int exec_setup_stack(lwp *l, exec_image *epp)
{
    proc *p = proc_of(l);
    const std::uint64_t limit = p->p_limit->pl_rlimit[RLIMIT_STACK].rlim_cur;
    // The limit is compared before it is narrowed and rounded, so an unlimited one cannot wrap
    // around. A limit of 0 stays 0 and is refused below.
    const vsize_t accessible = limit < MAXSSIZ ? round_page(vsize_t(limit)) : MAXSSIZ;
    constexpr vm_prot_t rw = VM_PROT_READ | VM_PROT_WRITE;
    vmcmd_set *set = &epp->ep_vmcmds;

    if (accessible == 0)
        return ENOMEM;
    epp->ep_minsaddr = p->p_stackbase = USER_STACK_TOP;
    // The stack grows down, so ep_maxsaddr is its lowest address and ep_minsaddr its top.
    epp->ep_maxsaddr = USER_STACK_TOP - MAXSSIZ;
    epp->ep_ssize = accessible;

    // Without VMCMD_STACK the guard is left to exec_run_vmcmds().
    if (vsize_t guard = user_stack_guard_size)
        new_vmcmd(set, {.ev_proc = vmcmd_map_zero,
                        .ev_len = guard,
                        .ev_addr = epp->ep_maxsaddr - guard,
                        .ev_prot = VM_PROT_NONE});
    // Were MAXSSIZ 64 MB and the limit 8 MB, the lower 56 MB would be mapped here without access.
    if (accessible < MAXSSIZ)
        new_vmcmd(set, {.ev_proc = vmcmd_map_zero,
                        .ev_len = MAXSSIZ - accessible,
                        .ev_addr = epp->ep_maxsaddr,
                        .ev_prot = VM_PROT_NONE,
                        .ev_flags = VMCMD_STACK});
    new_vmcmd(set, {.ev_proc = vmcmd_map_zero,
                    .ev_len = accessible,
                    .ev_addr = USER_STACK_TOP - accessible,
                    .ev_prot = rw,
                    .ev_flags = VMCMD_STACK});
    return 0;
}

/* The count, the pointers with a null behind each array, and room for the format's data. */
static vsize_t length_before_strings(const exec_image *epp, const ps_strings *arginfo)
{
    // The 3 stands for the count and the two nulls: two arguments and one environment string take
    // six words.
    return (arginfo->ps_nargvstr + arginfo->ps_nenvstr + 3) * sizeof(vaddr_t) +
           epp->ep_esch->es_arglen;
}

int exec_size_stack(execve_data *data)
{
    exec_image *epp = &data->ed_image;
    auto round = [](vsize_t length) { return (length + 7) & ~vsize_t{7}; };
    // Rounding the whole keeps the start of the stack a multiple of 8 below its top; 13 bytes of
    // strings take 16.
    vsize_t length = round(length_before_strings(epp, &data->ed_arginfo) + round(data->ed_strings) +
                           sizeof(ps_strings));

    if (length > epp->ep_ssize)
        return ENOMEM;
    // From here on ep_ssize is the length in use, so a second call would check against the wrong
    // size.
    epp->ep_ssize = length;
    return 0;
}

// The address moves on even if the copy fails, so callers must stop at the first error.
static int put_word(vaddr_t word, vaddr_t *to)
{
    int error = copyout(word, user_ptr<vaddr_t>(*to));
    *to += sizeof(word);
    return error;
}

/* An array of pointers, ended by a null, and the strings that they point to. */
static int put_strings(int count, const char **from, vaddr_t *array, vaddr_t *strings)
{
    for (; count > 0; count--) {
        std::size_t length;
        if (int error = put_word(*strings, array))
            return error;
        // The length includes the null, so "ab" moves both places on by 3.
        if (int error = copyoutstr(*from, user_ptr<char>(*strings), ARG_MAX, &length))
            return error;
        *from += length;
        *strings += length;
        preempt_point();
    }
    return put_word(0, array);
}

int copyargs(lwp *, exec_image *epp, ps_strings *arginfo, vaddr_t *stack, const char *from)
{
    // This must be worked out before put_word() moves *stack. On success *stack ends behind the
    // environment's null, where the format's data belong.
    vaddr_t strings = *stack + length_before_strings(epp, arginfo);

    if (int error = put_word(arginfo->ps_nargvstr, stack))
        return error;
    arginfo->ps_argvstr = *stack;
    if (int error = put_strings(arginfo->ps_nargvstr, &from, stack, &strings))
        return error;
    arginfo->ps_envstr = *stack;
    return put_strings(arginfo->ps_nenvstr, &from, stack, &strings);
}

static int copy_arguments_out(lwp *l, execve_data *data, vaddr_t *stack)
{
    exec_image *epp = &data->ed_image;
    proc *p = proc_of(l);

    *stack = epp->ep_minsaddr - epp->ep_ssize;
    // The format moves only this copy, so the caller's *stack still points at the count.
    vaddr_t place = *stack;
    if (int error = epp->ep_esch->es_copyargs(l, epp, &data->ed_arginfo, &place, data->ed_argp))
        return error;

    p->p_psstrp = epp->ep_minsaddr - sizeof(ps_strings);
    // This goes out last, because es_copyargs fills in the addresses of the arrays.
    return copyout(data->ed_arginfo, user_ptr<ps_strings>(p->p_psstrp));
}

void exec_drop_arguments(execve_data *data)
{
    // The exchange lets execve_free_data() call this again without giving the room back twice.
    if (char *strings = std::exchange(data->ed_argp, nullptr))
        exec_put_arguments(strings, data->ed_user);
}

int exec_move_arguments(lwp *l, execve_data *data, vaddr_t *stack)
{
    const int error = copy_arguments_out(l, data, stack);

    // The room is given up after a failure too, as others may be waiting for it.
    exec_drop_arguments(data);
    return error;
}

int proc_getauxv(proc *p, char **vector, std::size_t *length)
{
    ps_strings arginfo;
    if (int error = copyin_psstrings(p, &arginfo))
        return error;
    const std::size_t size = p->p_execsw->es_arglen;
    if (!arginfo.ps_envstr || size == 0)
        return EIO;

    const user_ptr<const vaddr_t> environment(arginfo.ps_envstr);
    auto copy = kmem_alloc_array<char>(size);
    // The data begin behind the environment's null: after three strings, that is at element 4.
    if (int error = copyin_proc(p, environment + (arginfo.ps_nenvstr + 1), copy, size)) {
        kmem_free_array(copy, size);
        return error;
    }
    *vector = copy;
    *length = size;
    // The caller now owns the copy and needs the length to free it.
    return 0;
}
