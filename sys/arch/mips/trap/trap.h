/*
 * Exceptions other than interrupts and system calls. A type is the processor's exception
 * code, plus T_USER when the exception came from user mode.
 */
#pragma once

#include "abi/types.h"
#include "kern/base/vm_param.h"
#include "machine/md.h"

enum : unsigned {
    T_INT = 0,
    T_TLB_MOD = 1,
    T_TLB_LD_MISS = 2,
    T_TLB_ST_MISS = 3,
    T_ADDR_ERR_LD = 4,
    T_ADDR_ERR_ST = 5,
    T_BUS_ERR_IFETCH = 6,
    T_BUS_ERR_LD_ST = 7,
    T_SYSCALL = 8,
    T_BREAK = 9,
    T_RES_INST = 10,
    T_COP_UNUSABLE = 11,
    T_OVFLOW = 12,
    T_TRAP = 13,
    T_FPE = 15,
    T_WATCH = 23,
    T_DSP = 26,
    T_USER = 32,
};

constexpr unsigned trap_code(std::uint32_t cause)
{
    return cause >> 2 & 31;
}

extern "C" {
extern const char *const trap_names[32];

void trap(std::uint32_t status, std::uint32_t cause, vaddr_t vaddr, vaddr_t pc, trapframe *);

/* The same from user mode, where the frame is the thread's own; no trap stays unanswered. */
void trap_from_user(std::uint32_t status, std::uint32_t cause, vaddr_t vaddr, vaddr_t pc);
void ast();

/* Do what the processor could not, or send the signal that it deserves. */
void mips_emul_inst(std::uint32_t status, std::uint32_t cause, vaddr_t pc, trapframe *);

/* Into the debugger. Returns 0 when it does not take the trap. */
int kdb_trap(unsigned type, trapframe *);
/* A program is about to change a word that the debugger watches; afterwards it has. */
void kdb_watched_store(std::uint32_t cause, vaddr_t pc, trapframe *);
/* The debugger's breakpoints, once nothing of it runs any more. */
void db_write_breakpoints();
}

/* Bring in a page of the current process for the kernel. 0 or an error number. */
int user_page_fault(vaddr_t vaddr, vm_prot_t access);

/* The first store through a clean page-table entry. False when the page is read-only. */
bool emulate_dirty_bit(vaddr_t vaddr, bool kernel_mode);

/* Report and stop. */
[[noreturn]] void trap_fatal(std::uint32_t status, std::uint32_t cause, vaddr_t vaddr, vaddr_t pc,
                             trapframe *);
