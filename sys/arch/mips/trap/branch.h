/* Where a program goes on after a branch that the kernel has to step over. */
#pragma once

#include "machine/md.h"

extern "C" {
/*
 * The address after the instruction at `pc` and its delay slot, by the frame's registers; `fcsr`
 * has the floating-point condition. What is not a branch leads to the next instruction.
 */
vaddr_t mips_emul_branch(const trapframe *, vaddr_t pc, std::uint32_t fcsr);

/* The same where the instruction, in a program or in the kernel, was read already. */
vaddr_t mips_branch_target(const trapframe *, vaddr_t pc, std::uint32_t word, std::uint32_t fcsr);
}
