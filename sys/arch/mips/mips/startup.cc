#include "arch/mips/mips/startup.h"
#include "arch/mips/mips/cp0.h"
#include "arch/mips/mips/cpu_options.h"
#include "kern/process/lwp.h"
#include "kern/start/start.h"

/* Bits of HWREna: which hardware registers a program may read. */
static constexpr std::uint32_t HWRENA_BASIC = 0xf; /* CPU number, cache line, Count, its rate */
static constexpr std::uint32_t HWRENA_USERLOCAL = 1u << 29;

void cpu_startup_common()
{
    if (mips_options.mips_cpu->cpu_cp0flags & CP0FL_HWRENA) {
        bool userlocal = mips_options.mips_cpu_flags & CPU_MIPS_HAVE_USERLOCAL;
        mipsNN_cp0_hwrena_write(HWRENA_BASIC | (userlocal ? HWRENA_USERLOCAL : 0));
        if (userlocal)
            mipsNN_cp0_userlocal_write(std::uint32_t(curlwp->l_private));
    }
    banner();
}
