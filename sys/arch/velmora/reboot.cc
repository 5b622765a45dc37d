/* The last steps of a run. */
#include "arch/mips/atheros/platform.h"
#include "arch/mips/cpu/startup.h"
#include "arch/mips/mmu/cache.h"
#include "arch/velmora/dump.h"
#include "dev/power/pmf.h"
#include "dev/switch/cons.h"
#include "kern/base/printf.h"
#include "kern/base/system.h"
#include "kern/hook/hooks.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/todr.h"
#include "machine/ipl.h"
#include "machine/machdep.h"
#include "vfs/mount/mounting.h"

static constinit bool attempted = false; /* a second reboot does not sync disks again */

static void wait_for_key()
{
    printf("\n");
    printf("The operating system has halted.\n");
    printf("Please press any key to reboot.\n\n");
    cnpollc(1);
    cngetc();
    cnpollc(0);
}

[[noreturn]] static void reset_board()
{
    printf("resetting board...\n\n");
    /* A start-up that fails early knows neither the caches nor the board yet. */
    if (mips_cache_ops.icache_sync_all) {
        mips_cache_ops.icache_sync_all();
        mips_cache_ops.pdcache_wbinv_all();
    }
    if (platformsw)
        platformsw->apsw_reset();

    /* Still here: start the boot ROM by hand. */
    reinterpret_cast<void (*)()>(0xbfc00000)();
    __builtin_unreachable();
}

void cpu_reboot(int howto, char *)
{
    /* For the crash dump. Until thread 0 has its own place, it gets another. */
    static constinit pcb early{};
    savectx(curlwp->l_addr ? uarea_pcb(curlwp->l_addr) : &early);

    howto |= boothowto & HOWTO_HALT;
    boothowto = howto;

    if (cold) {
        howto |= HOWTO_HALT;
    } else {
        if (!(howto & HOWTO_NOSYNC) && !attempted) {
            attempted = true;
            vfs_shutdown();
            resettodr();
        }
        splhigh();
        if (howto & HOWTO_DUMP)
            dumpsys();
    }
    doshutdownhooks();
    pmf_system_shutdown(boothowto);

    if (howto & HOWTO_HALT)
        wait_for_key();
    reset_board();
}
