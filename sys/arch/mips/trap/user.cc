/*
 * Exceptions of programs: pages that they touch are brought in, and what they do wrong becomes
 * a signal.
 */
#include "abi/errno.h"
#include "abi/siginfo.h"
#include "arch/mips/cpu/cp0.h"
#include "arch/mips/thread/fpu_dsp.h"
#include "arch/mips/trap/branch.h"
#include "arch/mips/trap/copy.h"
#include "arch/mips/trap/singlestep.h"
#include "arch/mips/trap/trap.h"
#include "arch/mips/trap/userret.h"
#include "kern/process/proc.h"
#include "kern/signal/in_sleep.h"
#include "kern/signal/signal.h"
#include "uvm/fault/fault.h"
#include "uvm/glue.h"
#include "uvm/map/map.h"
#include "uvm/page/victim.h"

namespace
{
/* What the signal of a trap says. */
struct offence {
    int signal;
    int code;
    vaddr_t address;
};
} // namespace

static void send_trap_signal(lwp *l, unsigned trap, const offence &what)
{
    ksiginfo ksi = {};

    ksi.ksi_flags = KSI_TRAP;
    ksi.ksi_info._signo = what.signal;
    ksi.ksi_info._code = what.code;
    ksi.ksi_info._reason._fault._addr = what.address;
    ksi.ksi_info._reason._fault._trap = trap;
    trapsignal(l, &ksi);
}

int user_page_fault(vaddr_t vaddr, vm_prot_t access)
{
    proc *p = curlwp->l_proc;
    vmspace *vm = p->p_vmspace;

    int error = uvm_fault_internal(&vm->vm_map_, trunc_page(vaddr), access, 0);
    if (error == 0 && vaddr >= vm->vm_stacklimit)
        uvm_grow(p, vaddr);
    return error;
}

/* Whether there is something at the address, which then did not allow the access. */
static bool is_mapped(vm_map *map, vaddr_t vaddr)
{
    vm_map_entry *entry;

    map_read_guard guard(map);
    return uvm_map_lookup_entry(map, vaddr, &entry);
}

[[gnu::noinline]] static offence refused_page(lwp *l, vaddr_t vaddr, int error)
{
    const proc *p = l->l_proc;

    switch (error) {
    case EINVAL:
        return {SIGBUS, BUS_ADRERR, vaddr};
    case ENOMEM:
        if (!is_killed(l)) /* and that was told */
            uvm_tell_victim(l);
        return {SIGKILL, 0, vaddr};
    default: {
        /* What is below the stack is reserved for it, but not there. */
        vmspace *vm = p->p_vmspace;
        const bool refused = vaddr < vm->vm_stacklimit && is_mapped(&vm->vm_map_, vaddr);
        return {SIGSEGV, refused ? SEGV_ACCERR : SEGV_MAPERR, vaddr};
    }
    }
}

/* An address that no program has, or one that does not fit the access. */
static offence bad_address(vaddr_t vaddr, int bus_code)
{
    if (vaddr >= VM_MAXUSER_ADDRESS)
        return {SIGSEGV, SEGV_MAPERR, vaddr};
    return {SIGBUS, bus_code, vaddr};
}

/* How the compiler's checks say what went wrong. */
enum : std::uint32_t { CHECK_OVERFLOW = 6, CHECK_DIVISION = 7 };

/* Go on behind the instruction, or where the branch goes in whose delay slot it stands. */
static void skip_instruction(vaddr_t at, trapframe *tf)
{
    const vaddr_t pc = tf->tf_regs[TF_PC];
    tf->tf_regs[TF_PC] = at == pc ? pc + 4 : mips_emul_branch(tf, pc, 0);
}

static bool is_check(std::uint32_t code, offence *what, trapframe *tf)
{
    if (code != CHECK_OVERFLOW && code != CHECK_DIVISION)
        return false;
    what->signal = SIGFPE;
    what->code = code == CHECK_OVERFLOW ? FPE_INTOVF : FPE_INTDIV;
    skip_instruction(what->address, tf);
    return true;
}

static offence user_breakpoint(lwp *l, vaddr_t pc, trapframe *tf)
{
    const std::uint32_t word = mips_ufetch32(pc);
    offence what = {SIGTRAP, TRAP_TRACE, pc};

    if (pc == l->l_md.md_ss_addr && word == MIPS_BREAK_SSTEP) {
        singlestep_remove(l);
        what.code = TRAP_BRKPT;
        return what;
    }
    if ((word & 0xfc00003f) == 0x0000000d) { /* BREAK */
        const std::uint32_t code = (word >> 21 & 31) << 5 | (word >> 16 & 31);
        if (!is_check(code, &what, tf) && code == 0)
            skip_instruction(pc, tf);
    }
    return what;
}

static offence user_arithmetic(vaddr_t pc, trapframe *tf)
{
    const std::uint32_t word = mips_ufetch32(pc);
    offence what = {SIGFPE, FPE_FLTOVF, pc};

    if ((word & 0xfc00003f) == 0x00000034) /* TEQ */
        is_check((word >> 11 & 31) << 5 | (word >> 6 & 31), &what, tf);
    return what;
}

[[gnu::noinline]] static void answer_trap(std::uint32_t status, std::uint32_t cause, vaddr_t vaddr,
                                          vaddr_t pc, trapframe *tf)
{
    const unsigned code = trap_code(cause);
    const vaddr_t at = cause & CAUSE_BD ? pc + 4 : pc;
    lwp *l = curlwp;
    offence what;

    switch (code) {
    case T_TLB_MOD:
        if (emulate_dirty_bit(vaddr, false))
            return;
        [[fallthrough]];
    case T_TLB_ST_MISS:
    case T_TLB_LD_MISS: {
        const vm_prot_t access = code == T_TLB_LD_MISS ? VM_PROT_READ : VM_PROT_WRITE;
        int error = user_page_fault(vaddr, access);
        /* A fetch traps as a load does, and what is run need not be readable. */
        if (error == EFAULT && code == T_TLB_LD_MISS && vaddr == at)
            error = user_page_fault(vaddr, VM_PROT_EXECUTE);
        if (error == 0)
            return;
        what = refused_page(l, vaddr, error);
        break;
    }
    case T_ADDR_ERR_LD:
    case T_ADDR_ERR_ST:
        what = bad_address(vaddr, BUS_ADRALN);
        break;
    case T_BUS_ERR_IFETCH:
    case T_BUS_ERR_LD_ST:
        what = bad_address(vaddr, BUS_OBJERR);
        break;
    case T_WATCH:
        kdb_watched_store(cause, at, tf);
        db_write_breakpoints();
        return;
    case T_BREAK:
        what = user_breakpoint(l, at, tf);
        break;
    case T_OVFLOW:
    case T_TRAP:
        what = user_arithmetic(at, tf);
        break;
    case T_DSP:
        if (dsp_present()) {
            dsp_load();
            return;
        }
        [[fallthrough]];
    case T_RES_INST:
    case T_FPE:
        mips_emul_inst(status, cause, pc, tf);
        return;
    default:
        trap_fatal(status, cause, vaddr, pc, tf);
    }

    tf->tf_regs[TF_CAUSE] = cause;
    tf->tf_regs[TF_BADVADDR] = vaddr;
    send_trap_signal(l, code, what);
}

void trap_from_user(std::uint32_t status, std::uint32_t cause, vaddr_t vaddr, vaddr_t pc)
{
    lwp *l = curlwp;

    curcpu()->ci_data.cpu_ntrap++;
    if (trap_code(cause) == T_COP_UNUSABLE) /* every floating-point instruction */
        mips_emul_inst(status, cause, pc, l->l_md.md_utf);
    else
        answer_trap(status, cause, vaddr, pc, l->l_md.md_utf);
    userret(l);
}
