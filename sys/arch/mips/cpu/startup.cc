/*
 * Opens hardware registers to user programs, prints what machine this is and makes the map for raw
 * transfers. phys_map is null until cpu_startup_common() has run, so vmapbuf() cannot work
 * earlier. The map is taken out of kernel_map before the available memory is counted.
 */
#include "arch/mips/cpu/startup.h"
#include "arch/mips/cpu/cp0.h"
#include "arch/mips/cpu/options.h"
#include "kern/base/printf.h"
#include "kern/base/system.h"
#include "kern/base/version.h"
#include "kern/cpu/model.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/humanize.h"
#include "uvm/map/km.h"
#include "uvm/page/page.h"
#include "uvm/pmap/tlb.h"

/* Bits of HWREna: which hardware registers a program may read. */
static constexpr std::uint32_t HWRENA_BASIC = 0xf; /* CPU number, cache line, Count, its rate */
static constexpr std::uint32_t HWRENA_USERLOCAL = 1u << 29;

// That is 64 pages of 8 KiB for all transfers under way; when they are used up, vmapbuf() waits.
static constexpr vsize_t PHYSIO_SPACE = 512 * 1024;

constinit vm_map *phys_map = nullptr; /* where user buffers appear during raw transfers */

void cpu_startup_common()
{
    pmap_tlb_info_evcnt_attach(&pmap_tlb0_info);
    if (mips_options.mips_cpu->cpu_cp0flags & CP0FL_HWRENA) {
        bool userlocal = mips_options.mips_cpu_flags & CPU_MIPS_HAVE_USERLOCAL;
        mipsNN_cp0_hwrena_write(HWRENA_BASIC | (userlocal ? HWRENA_USERLOCAL : 0));
        // Programs can read this register from now on, so it must hold the running thread's value.
        if (userlocal)
            mipsNN_cp0_userlocal_write(std::uint32_t(curlwp->l_private));
    }

    char size[9];
    printf("%s", copyright);
    printf("%s", version);
    printf("%s\n", cpu_getmodel());
    format_bytes(size, sizeof(size), ptoa(physmem));
    printf("total memory = %s\n", size);

    vaddr_t minimum = 0, maximum = 0;
    phys_map = uvm_km_suballoc(kernel_map, &minimum, &maximum, PHYSIO_SPACE, 0, false, nullptr);

    format_bytes(size, sizeof(size), ptoa(uvm_availmem(false)));
    printf("avail memory = %s\n", size);
}
