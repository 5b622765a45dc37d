/*
 * Interrupts as the processor and the board's interrupt controller see them: pending lines
 * are bits 10 to 15 of Cause, software interrupts bits 8 and 9.
 */
#pragma once

#include "abi/types.h"
#include "machine/clockframe.h"
#include "machine/ipl.h"

inline constexpr std::uint32_t MIPS_INT_MASK = 0xff00;
inline constexpr std::uint32_t MIPS_HARD_INT_MASK = 0xfc00;
inline constexpr std::uint32_t MIPS_SOFT_INT_MASK = 0x0300;
inline constexpr std::uint32_t MIPS_SOFT_INT_0 = 0x0100; /* clock, block I/O */
inline constexpr std::uint32_t MIPS_SOFT_INT_1 = 0x0200; /* network, serial */
inline constexpr std::uint32_t MIPS_INT_TIMER = 0x8000;

struct lwp;

extern "C" {
/* The lines that each level keeps out; the board's interrupt controller brings its own. */
extern std::uint32_t ipl_sr_map[IPL_HIGH + 1];

/* The level of the most urgent pending line, and all pending lines of that level. */
int splintr(std::uint32_t *pending);
void splcheck();
int splhigh_noprof();
void splx_noprof(int level);

void _setsoftintr(std::uint32_t cause_bits);
void _clrsoftintr(std::uint32_t cause_bits);

/* At IPL_HIGH, from the exception paths. */
void cpu_intr(int ppl, vaddr_t pc, std::uint32_t status);
void softint_process(std::uint32_t cause_bits);

/* Run a soft-interrupt thread on top of the interrupted one. */
void softint_fast_dispatch(lwp *, int ipl);

void mips3_clockintr(clockframe *);

/* The board's. The second gets all pending lines of a level but the clock's, at that level. */
void velmora_intr_init();
void velmora_iointr(int ipl, std::uint32_t pending, clockframe *);
}
