/* Single steps of programs: a breakpoint at whatever comes next. */
#pragma once

#include "abi/types.h"

struct lwp;

inline constexpr std::uint32_t MIPS_BREAK_SSTEP = 0x0201000d;

/* Take the thread's breakpoint away and put the instruction back. */
void singlestep_remove(lwp *);
