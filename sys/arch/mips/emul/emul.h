/*
 * Instructions that the processor does not have, carried out on the registers that the program
 * trapped with: floating point, above all.
 *
 * Whoever carries out an instruction moves the program counter on, or sends the signal that the
 * hardware would have caused and leaves the program counter where it is. `cause` is the Cause
 * register of the exception; CAUSE_BD says that the instruction stands behind the branch at the
 * program counter. The branch has been decided before the instruction: where it leads must be
 * found out before a register changes.
 */
#pragma once

#include "arch/mips/cpu/cp0.h"
#include "arch/mips/trap/branch.h"
#include "kern/thread/lwp.h"
#include "machine/md.h"

/* An instruction's fields. */
struct mips_instruction {
    std::uint32_t word;

    constexpr unsigned opcode() const { return word >> 26; }
    constexpr unsigned rs() const { return word >> 21 & 31; }
    constexpr unsigned rt() const { return word >> 16 & 31; }
    constexpr unsigned rd() const { return word >> 11 & 31; }
    constexpr unsigned sa() const { return word >> 6 & 31; }
    constexpr unsigned function() const { return word & 63; }
    constexpr std::int32_t immediate() const { return std::int16_t(word); }
};

/* Register 0 of a frame has other uses. */
inline std::uint32_t register_value(const trapframe *tf, unsigned number)
{
    return number ? tf->tf_regs[number] : 0;
}

inline vaddr_t effective_address(const trapframe *tf, mips_instruction i)
{
    return register_value(tf, i.rs()) + i.immediate();
}

/* The registers f0 to f31 and the control and status word of the current thread. */
inline std::uint32_t *fp_registers()
{
    return uarea_pcb(curlwp->l_addr)->pcb_fpregs;
}

inline constexpr unsigned FP_STATUS = 32; /* their index of the latter */

/* Where the program goes on after the instruction. */
inline vaddr_t next_pc(const trapframe *tf, std::uint32_t cause)
{
    const vaddr_t pc = tf->tf_regs[TF_PC];
    return cause & CAUSE_BD ? mips_emul_branch(tf, pc, fp_registers()[FP_STATUS]) : pc + 4;
}

extern "C" {
void mips_emul_special(std::uint32_t instruction, trapframe *, std::uint32_t cause);
void mips_emul_special3(std::uint32_t instruction, trapframe *, std::uint32_t cause);
void mips_emul_fp(std::uint32_t instruction, trapframe *, std::uint32_t cause);

void mips_emul_lwc1(std::uint32_t instruction, trapframe *, std::uint32_t cause);
void mips_emul_swc1(std::uint32_t instruction, trapframe *, std::uint32_t cause);
void mips_emul_ldc1(std::uint32_t instruction, trapframe *, std::uint32_t cause);
void mips_emul_sdc1(std::uint32_t instruction, trapframe *, std::uint32_t cause);

void mips_emul_lb(std::uint32_t instruction, trapframe *, std::uint32_t cause);
void mips_emul_lbu(std::uint32_t instruction, trapframe *, std::uint32_t cause);
void mips_emul_lh(std::uint32_t instruction, trapframe *, std::uint32_t cause);
void mips_emul_lhu(std::uint32_t instruction, trapframe *, std::uint32_t cause);
void mips_emul_lw(std::uint32_t instruction, trapframe *, std::uint32_t cause);
void mips_emul_lwl(std::uint32_t instruction, trapframe *, std::uint32_t cause);
void mips_emul_lwr(std::uint32_t instruction, trapframe *, std::uint32_t cause);
void mips_emul_sb(std::uint32_t instruction, trapframe *, std::uint32_t cause);
void mips_emul_sh(std::uint32_t instruction, trapframe *, std::uint32_t cause);
void mips_emul_sw(std::uint32_t instruction, trapframe *, std::uint32_t cause);
void mips_emul_swl(std::uint32_t instruction, trapframe *, std::uint32_t cause);
void mips_emul_swr(std::uint32_t instruction, trapframe *, std::uint32_t cause);

/* The instruction behind a floating-point branch that is taken; the processor cannot go there. */
void mips_emul_branchdelayslot(std::uint32_t instruction, trapframe *, std::uint32_t cause);

/* The floating-point signals: for the exceptions in the status word, and for no instruction. */
void mips_fpuexcept(lwp *, std::uint32_t fcsr);
void mips_fpuillinst(lwp *, std::uint32_t instruction);
void fpemul_sigfpe(std::uint32_t instruction, trapframe *, std::uint32_t cause, std::uint32_t fcsr);
void fpemul_sigill(std::uint32_t instruction, trapframe *, std::uint32_t cause);
}

/* There is no such instruction. `pc`: where it stands. */
void send_illegal_instruction(trapframe *, std::uint32_t cause, vaddr_t pc);

/* There is nothing at the address, or it does not fit; `code` is that of the exception. */
void send_address_fault(trapframe *, std::uint32_t cause, unsigned code, vaddr_t address);

/* Whether a program may have something at the address, of so many bytes; else it gets a signal. */
inline bool check_address(trapframe *tf, std::uint32_t cause, unsigned code, vaddr_t address,
                          unsigned size)
{
    if ((address & (0x80000000 | (size - 1))) == 0)
        return true;
    send_address_fault(tf, cause, code, address);
    return false;
}
