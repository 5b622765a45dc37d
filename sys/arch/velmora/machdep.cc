/*
 * The board's part of start-up and shutdown: from the first C++ code of the kernel to
 * main(), and later whatever main() and the reboot call ask of the machine.
 */
#include "machine/machdep.h"
#include "arch/mips/atheros/platform.h"
#include "arch/mips/bus/dma_events.h"
#include "arch/mips/cpu/cp0.h"
#include "arch/mips/cpu/options.h"
#include "arch/mips/cpu/startup.h"
#include "arch/mips/ddb/reset.h"
#include "arch/mips/mmu/bootmem.h"
#include "arch/mips/mmu/cache.h"
#include "arch/mips/trap/intr.h"
#include "dev/switch/cons.h"
#include "dev/tree/autoconf.h"
#include "kern/base/printf.h"
#include "kern/base/system.h"
#include "kern/cpu/info.h"
#include "kern/cpu/model.h"
#include "kern/print/msgbuf.h"
#include "kern/start/start.h"
#include "kern/time/clock/ticks.h"
#include "lib/libkern/string.h"
#include "machine/autoconf.h"
#include "uvm/page/page.h"
#include "uvm/page/physseg.h"
#include "uvm/pmap/pmap.h"

extern "C" {
extern char edata[], end[]; /* of the image: what lies between them starts as zeroes */
}

// The rates that delays and clock ticks are worked out from. At 400 MHz, with a counter that steps
// every second cycle and hz at 100, the counter makes 200000000 steps a second, a tick takes
// 2000000 of them and a microsecond 200.
static void init_clock_rates()
{
    cpu_info *ci = curcpu();
    std::uint32_t count_freq = atheros_get_cpu_freq();

    ci->ci_cpu_freq = count_freq;
    // ci_cpu_freq keeps the full rate; what is measured with the counter uses the halved one.
    if (mips_options.mips_cpu_flags & CPU_MIPS_DOUBLE_COUNT)
        count_freq /= 2;
    ci->ci_cctr_freq = count_freq;
    // Half the divisor is added first, so that this quotient and the next round to the nearest
    // instead of down.
    ci->ci_cycles_per_hz = (count_freq + hz / 2) / hz;
    ci->ci_divisor_delay = (count_freq + 500000) / 1000000;
}

/* The last page of memory, where the next run finds it again. */
static void init_message_buffer()
{
    uvm_physseg_t last = uvm_physseg_get_last();
    // Segments with no free page have nothing to give. The loop relies on some segment still
    // having one.
    while (uvm_physseg_get_avail_start(last) == uvm_physseg_get_avail_end(last))
        last = uvm_physseg_get_prev(last);

    uvm_pfn_t start = uvm_physseg_get_avail_start(last);
    uvm_pfn_t end = uvm_physseg_get_avail_end(last);
    // KSEG0 reaches memory without the TLB, so the page can be used before pmap_bootstrap() has
    // run.
    auto *page = reinterpret_cast<void *>(MIPS_KSEG0_START + vaddr_t(ptoa(end - 1)));
    std::size_t size = end - start > 1 ? PAGE_SIZE : 0;

    // The page leaves the allocator's hands, or a later owner would write over the messages.
    uvm_physseg_unplug(end - 1, 1);
    initmsgbuf(page, size);
    if (size == 0)
        printf("WARNING: %d bytes not available for msgbuf in last cluster (%d used)\n",
               int(PAGE_SIZE), 0);
}

void mach_init()
{
    vaddr_t kernel_end = round_page(vaddr_t(end));
    // This comes before any store to a variable that starts as zero, or the value would be wiped
    // again.
    memset(edata, 0, kernel_end - vaddr_t(edata));

    atheros_set_platformsw();
    cpu_setmodel("Atheros %s", atheros_get_cpuname());
    mips_vector_init(nullptr, false);
    init_clock_rates();
    uvm_md_init();
    boothowto = 0;

    std::uint32_t memsize = platformsw->apsw_get_memsize();
    printf("Memory size: 0x%08x\n", memsize);
    physmem = atop(round_page(memsize));

    /* Page 0 holds the exception vectors. */
    mem_clusters[mem_cluster_cnt++] = {PAGE_SIZE, memsize - PAGE_SIZE};
    // From the start of KSEG0 to kernel_end lies the kernel itself, whose pages must not be given
    // out as free.
    mips_page_physload(MIPS_KSEG0_START, kernel_end, mem_clusters, mem_cluster_cnt, nullptr, 0);
    init_message_buffer();
    pmap_bootstrap();
    mips_init_lwp0_uarea();

    cpu_reset_address = platformsw->apsw_reset;
    platformsw->apsw_bus_init();
    platformsw->apsw_wdog_reload(0);
    // With its enable bits clear, the watch register matches no address, whatever it held before.
    mipsNN_cp0_watchlo_write(0, 0);
}

void consinit()
{
    atheros_consinit();
}

void cpu_startup()
{
    cpu_startup_common();
}

void velmora_intr_init()
{
    platformsw->apsw_intr_init();
}

void velmora_iointr(int ipl, std::uint32_t pending, clockframe *frame)
{
    platformsw->apsw_intrsw->aisw_iointr(ipl, frame->pc, pending);
}

void cpu_configure()
{
    velmora_intr_init();
    // Interrupts are blocked before the first device attaches.
    splhigh();
    bus_dma_attach_events();
    if (!config_rootfound("mainbus", nullptr))
        panic("no mainbus found");
}

void cpu_rootconf()
{
    rootconf();
}

void device_register(device *dev, void *aux)
{
    platformsw->apsw_device_register(dev, aux);
}
