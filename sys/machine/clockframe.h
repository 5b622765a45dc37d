/* What a clock interrupt interrupted. */
#pragma once

#include "abi/types.h"

struct clockframe {
    vaddr_t pc;
    std::uint32_t sr; /* the processor's status */
    bool intr;        /* the clock interrupted another interrupt's handler */
};

extern "C" std::uint32_t cpu_clkf_usermode_mask(); /* set in `sr`: it was a program */
