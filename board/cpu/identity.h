/* What tells one processor core from another: the read-only words that a kernel probes. */
#pragma once

#include <array>
#include <cstdint>

namespace board
{

struct cpu_identity {
    const char *name;
    std::uint32_t prid;
    std::array<std::uint32_t, 8> config; /* Config, Config1 to Config7 */

    unsigned tlb_entries() const { return (config[1] >> 25 & 63) + 1; }
    bool has_user_local() const { return config[3] & 1u << 13; }
    bool has_dsp() const { return config[3] & 1u << 10; }
    unsigned cache_line() const { return 2u << (config[1] >> 19 & 7); }
    /* Instruction caches are described from bit 16, data caches from bit 7. */
    unsigned cache_ways(unsigned bit) const { return (config[1] >> bit & 7) + 1; }
    unsigned cache_way_size(unsigned bit) const
    {
        return (64u << (config[1] >> (bit + 6) & 7)) * cache_line();
    }
};

/* RI120: 32 TLB entries, UserLocal and the DSP extension. */
inline constexpr cpu_identity ar9344_cpu = {
    .name = "AR9344 (74K)",
    .prid = 0x0001974c,
    .config = {0x80008483, 0xbea35188, 0x80000000, 0x00002c00},
};

/* RB433UAH: 16 TLB entries, neither UserLocal nor DSP. */
inline constexpr cpu_identity ar7161_cpu = {
    .name = "AR7161 (24K)",
    .prid = 0x0001937c,
    .config = {0x80008483, 0x9ea35188, 0x80000000, 0x00000000},
};

} // namespace board
