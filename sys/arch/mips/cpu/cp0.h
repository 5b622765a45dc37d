/*
 * Registers of the system coprocessor. A write is in force when its function returns.
 */
#pragma once

#include <cstdint>

/* Interrupts are taken only while this bit is set and MIPS_SR_EXL is clear. */
inline constexpr std::uint32_t MIPS_SR_INT_IE = 0x1;
/* The processor sets this on an exception and `eret` clears it. While it is set the mode is
   kernel, whatever MIPS_SR_KSU_USER says. */
inline constexpr std::uint32_t MIPS_SR_EXL = 0x2;
inline constexpr std::uint32_t MIPS_SR_KSU_USER = 0x10;
inline constexpr std::uint32_t MIPS_SR_BEV = 0x400000; /* exceptions go to the boot ROM */

/* EPC then holds the address of the branch, so the instruction that failed is at EPC + 4. */
inline constexpr std::uint32_t CAUSE_BD = 0x80000000; /* the exception was in a delay slot */

/* The address windows that need no TLB. */
inline constexpr std::uint32_t MIPS_KSEG0_START = 0x80000000; /* cached */
/* Shows the same memory as the cached window: physical 0x1000 is at 0x80001000 and at 0xa0001000. */
inline constexpr std::uint32_t MIPS_KSEG1_START = 0xa0000000; /* uncached */
inline constexpr std::uint32_t MIPS_KSEG2_START = 0xc0000000; /* end of the two */
/* Takes an address of either window to its physical one: 0xa0001000 becomes 0x1000. */
inline constexpr std::uint32_t MIPS_PHYS_MASK = 0x1fffffff;
inline constexpr std::uint64_t DIRECT_MAP_SIZE = std::uint64_t{MIPS_PHYS_MASK} + 1;

/* `volatile` keeps two reads from being merged into one, which matters for Count, as it moves by
   itself. The select tells apart registers that share a number. */
#define CP0_READER(name, reg, select)                                                              \
    inline std::uint32_t name()                                                                    \
    {                                                                                              \
        std::uint32_t value;                                                                       \
        asm volatile("mfc0 %0, $" #reg ", " #select : "=r"(value));                                \
        return value;                                                                              \
    }

/* `ehb` holds back later instructions until the write has taken effect. The "memory" clobber keeps
   the compiler from moving loads and stores across it, and `%z` writes a constant zero straight
   from register 0. */
#define CP0_WRITER(name, reg, select)                                                              \
    inline void name(std::uint32_t value)                                                          \
    {                                                                                              \
        asm volatile("mtc0 %z0, $" #reg ", " #select "\n\tehb" ::"Jr"(value) : "memory");          \
    }

/* Count wraps at 32 bits, so intervals are unsigned differences: from 0xfffffff0 to 0x10 is 0x20
   steps. */
CP0_READER(mips3_cp0_count_read, 9, 0)
CP0_READER(cpu_counter32, 9, 0)
CP0_READER(cpu_reset_remains, 30, 0)
CP0_WRITER(mips3_cp0_count_write, 9, 0)
CP0_READER(mips3_cp0_compare_read, 11, 0)
CP0_WRITER(mips3_cp0_compare_write, 11, 0)
CP0_READER(mips3_cp0_wired_read, 6, 0)
CP0_WRITER(mips3_cp0_wired_write, 6, 0)
CP0_WRITER(mips3_cp0_pg_mask_write, 5, 0)
CP0_READER(mips_cp0_status_read, 12, 0)
CP0_WRITER(mips_cp0_status_write, 12, 0)
CP0_READER(mips_cp0_cause_read, 13, 0)
CP0_WRITER(mips_cp0_cause_write, 13, 0)

CP0_READER(mipsNN_cp0_ebase_read, 15, 1)
CP0_WRITER(mipsNN_cp0_hwrena_write, 7, 0)
CP0_WRITER(mipsNN_cp0_userlocal_write, 4, 2)

CP0_READER(mips3_cp0_config_read, 16, 0)
CP0_WRITER(mips3_cp0_config_write, 16, 0)
CP0_READER(mipsNN_cp0_config1_read, 16, 1)
CP0_READER(mipsNN_cp0_config2_read, 16, 2)
CP0_READER(mipsNN_cp0_config3_read, 16, 3)
CP0_READER(mipsNN_cp0_config4_read, 16, 4)
CP0_READER(mipsNN_cp0_config7_read, 16, 7)

#undef CP0_READER
#undef CP0_WRITER

inline std::uint32_t mipsNN_cp0_rdhwr_cpunum()
{
    std::uint32_t value;
    asm volatile("rdhwr %0, $0" : "=r"(value));
    return value;
}

extern "C" {
/* The watch register pair `pair`, 0 to 7. */
std::uint32_t mipsNN_cp0_watchlo_read(unsigned pair);
/* The select is part of the instruction itself, so a pair chosen at run time cannot go through the
   macros above. */
void mipsNN_cp0_watchlo_write(unsigned pair, std::uint32_t);
std::uint32_t mipsNN_cp0_watchhi_read(unsigned pair);
void mipsNN_cp0_watchhi_write(unsigned pair, std::uint32_t);
}
