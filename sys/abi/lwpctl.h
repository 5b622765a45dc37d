/* A thread's control block, in a page that it shares with the kernel. */
#pragma once

#include <cstdint>

struct lwpctl {
    std::int32_t lc_curcpu; /* where the thread runs */
    std::uint32_t lc_pctr;  /* changes whenever it is switched in */
};

static_assert(sizeof(lwpctl) == 8);

/* What of it a program asks for. */
enum : std::int32_t {
    LWPCTL_FEATURE_CURCPU = 0x1,
    LWPCTL_FEATURE_PCTR = 0x2,
};

inline constexpr std::int32_t LWPCTL_CPU_NONE = -1;
inline constexpr std::int32_t LWPCTL_CPU_EXITED = -2;
