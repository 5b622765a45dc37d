/*
 * Turns an instruction that could not be carried out into a signal for the thread. The senders
 * note the cause in the trap frame, those for an opcode or an address also the address, and pass
 * through send_emul_signal, which fills in the signal information. None of them moves the program
 * counter.
 */
#include "arch/mips/emul/emul.h"

#include "abi/siginfo.h"
#include "arch/mips/fpu/arithmetic.h"
#include "arch/mips/trap/trap.h"
#include "kern/signal/signal.h"

static void send_emul_signal(lwp *l, int signal, int code, vaddr_t address, std::uint32_t trap)
{
    ksiginfo ksi = {};

    ksi.ksi_flags = KSI_TRAP;
    ksi.ksi_info._signo = signal;
    ksi.ksi_info._code = code;
    ksi.ksi_info._reason._fault._addr = address;
    ksi.ksi_info._reason._fault._trap = trap;
    trapsignal(l, &ksi);
}

/* As if the processor had raised this exception. */
static std::uint32_t with_code(std::uint32_t cause, unsigned code)
{
    // The code goes to bit 2 and up, and the rest of the low byte is cleared. CAUSE_BD is above it
    // and survives: 0x8000002c with code 4 becomes 0x80000010.
    return (cause & ~0xffu) | code << 2;
}

void send_illegal_instruction(trapframe *tf, std::uint32_t cause, vaddr_t pc)
{
    tf->tf_regs[TF_CAUSE] = cause;
    tf->tf_regs[TF_BADVADDR] = pc;
    send_emul_signal(curlwp, SIGILL, ILL_ILLOPC, pc, cause);
}

void send_address_fault(trapframe *tf, std::uint32_t cause, unsigned code, vaddr_t address)
{
    cause = with_code(cause, code);
    tf->tf_regs[TF_CAUSE] = cause;
    tf->tf_regs[TF_BADVADDR] = address;
    send_emul_signal(curlwp, SIGSEGV, SEGV_MAPERR, address, cause);
}

void mips_fpuexcept(lwp *l, std::uint32_t fcsr)
{
    static constexpr struct {
        std::uint32_t exception;
        int code;
    } fpecodes[] = {
        {FP_INEXACT, FPE_FLTRES},  {FP_UNDERFLOW, FPE_FLTUND}, {FP_OVERFLOW, FPE_FLTOVF},
        {FP_DIVISION, FPE_FLTDIV}, {FP_INVALID, FPE_FLTINV},
    };
    // Stays if none of the bits below is set.
    int code = FPE_FLTINV;

    // The first match wins: overflow together with inexact is reported as inexact.
    for (const auto &known : fpecodes) {
        if (fcsr >> FCSR_CAUSE_SHIFT & known.exception) {
            code = known.code;
            break;
        }
    }
    send_emul_signal(l, SIGFPE, code, 0, fcsr);
}

void mips_fpuillinst(lwp *l, std::uint32_t instruction)
{
    // No frame is passed in, so the address comes from the thread's own.
    send_emul_signal(l, SIGILL, ILL_ILLOPC, l->l_md.md_utf->tf_regs[TF_PC], instruction);
}

void fpemul_sigfpe(std::uint32_t, trapframe *tf, std::uint32_t cause, std::uint32_t fcsr)
{
    tf->tf_regs[TF_CAUSE] = with_code(cause, T_FPE);
    mips_fpuexcept(curlwp, fcsr);
}

void fpemul_sigill(std::uint32_t instruction, trapframe *tf, std::uint32_t cause)
{
    tf->tf_regs[TF_CAUSE] = with_code(cause, T_RES_INST);
    mips_fpuillinst(curlwp, instruction);
}
