/*
 * Tables of the routines that are chosen at boot, by processor and board. Code reaches them
 * through the stubs of the same names, and mips_fixup_stubs() removes the detour once the
 * tables are final; from then on they are constant.
 */
#pragma once

#include "abi/types.h"

using stub_target = void (*)();

inline constexpr unsigned SPLSW_SLOTS = 16;
inline constexpr unsigned JUMPVEC_SLOTS = 13;
inline constexpr unsigned LOCORESW_SLOTS = 7;
inline constexpr unsigned ATOMICVEC_SLOTS = 8;

/* Slots of `mips_locore_jumpvec` and `mips_locoresw` that C++ code looks at. */
enum : unsigned {
    JUMPVEC_SWITCH_RESUME = 0,
    JUMPVEC_LWP_TRAMPOLINE = 1,

    LOCORESW_WBFLUSH = 0,
    LOCORESW_CPU_IDLE = 1,
    LOCORESW_BUS_ERROR = 6, /* (Cause, trap frame) */
};

extern "C" {
extern stub_target mips_splsw[SPLSW_SLOTS];
extern stub_target mips_locore_jumpvec[JUMPVEC_SLOTS];
extern stub_target mips_locoresw[LOCORESW_SLOTS];
extern stub_target mips_locore_atomicvec[ATOMICVEC_SLOTS];

/* What the tables are filled from. */
extern const stub_target std_splsw[SPLSW_SLOTS];
extern const stub_target mips32r2_locore_vec[JUMPVEC_SLOTS];
extern const stub_target mips32r2_locoresw[LOCORESW_SLOTS];

extern std::uint32_t kernel_text[], etext[];
extern const std::uint32_t __stub_start[], __stub_end[]; /* the stubs, in between */

/* Turn every call of a stub in [start, end) into a direct one. */
void mips_fixup_stubs(std::uint32_t *start, std::uint32_t *end);

/* Where a stub leads today; 0 when that cannot be told. */
std::uint32_t mips_fixup_addr(const std::uint32_t *stub);

void wbflush();
}
