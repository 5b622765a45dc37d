/* The AR9344 and its smaller brother, on the RI120 board. */
#include "arch/mips/atheros/soc.h"
#include "kern/base/assert.h"
#include <array>

// Describes two chips to the common Atheros code with one `atheros_platformsw`, which both entries
// of `chips` share. Unlike on the AR7100, the memory size is read from a register, and the clocks
// come from two PLLs. `ar9344_get_freqs` reads the reference clock's strap and three clock
// registers and leaves the arithmetic to constexpr functions, so that the assertions can check it
// at compile time. The device table ends with an empty entry, where `arbus_attach` stops.
static constexpr std::uint32_t MEMORY_PROBE = 0x18000018;
static constexpr std::uint32_t CPU_PLL = 0x18050000;
static constexpr std::uint32_t DDR_PLL = 0x18050004;
static constexpr std::uint32_t CLOCK_CONTROL = 0x18050008;
static constexpr std::uint32_t RESET = 0x1806001c;
static constexpr std::uint32_t BOOTSTRAP = 0x180600b0;
static constexpr std::uint32_t BOOTSTRAP_REF_40MHZ = 0x10;

static constinit const char *const ar9344_cpu_intrnames[] = {
    "irq 0 (pcie rc)", "irq 1 (usb)",  "irq 2 (gmac0)",
    "irq 3 (gmac1)",   "irq 4 (misc)", "irq 5 (timer)",
};

// The index is the source's number. The null at 14 keeps the names after it in their places, so
// whoever prints a name has to expect it.
static constinit const char *const ar9344_misc_intrnames[] = {
    "irq 0 (timer1)",         "irq 1 (error)",         "irq 2 (gpio)",
    "irq 3 (uart0)",          "irq 4 (wdog)",          "irq 5 (pc)",
    "irq 6 (uart1)",          "irq 7 (mbox)",          "irq 8 (timer2)",
    "irq 9 (timer3)",         "irq 10 (timer4)",       "irq 11 (ddr_perf)",
    "irq 12 (sw_mac)",        "irq 13 (lut_ager)",     nullptr,
    "irq 15 (chksum_acc)",    "irq 16 (ddr_sf_entry)", "irq 17 (ddr_sf_exit)",
    "irq 18 (ddr_act_in_sf)", "irq 19 (slic)",         "irq 20 (wow)",
    "irq 21 (nandf)",
};

/* The timer stays open at IPL_VM. */
static constinit const std::uint32_t ar9344_ipl_sr_map[] = {
    0x0000, 0x0100, 0x0300, 0x7f00, 0xff00, 0xff00, 0xff00,
};

/* Name, address, size, CPU line, misc source, bits to reset, bits to enable. */
static constinit const atheros_device ar9344_devices[] = {
    {"com", 0x18020000, 0x1000, 4, 3, 0, 0},     {"ehci", 0x1b000100, 0x1000, 1, -1, 0x38, 0},
    {"age", 0x19000000, 0x1000, 2, -1, 0, 0},    {"age", 0x1a000000, 0x1000, 3, -1, 0, 0},
    {"arpcie", 0x180c0000, 0x1000, 0, -1, 0, 0}, {},
};

static void ar9344_intr_init()
{
    // Needs `platformsw` to be set already, as it is read here and not passed in.
    platformsw->apsw_intrsw->aisw_init();
}

static std::uint32_t ar9344_get_memsize()
{
    constexpr std::uint32_t MiB = 1 << 20;
    // Only a reading of exactly 0xff means 128 MiB; every other value gives 64 MiB.
    return soc_register(MEMORY_PROBE) == 0xff ? 128 * MiB : 64 * MiB;
}

// There is nothing to do here, but the slot in the switch gets a function all the same.
static void ar9344_bus_init() {}

static void ar9344_reset()
{
    soc_register(RESET) = SOC_RESET_FULL_CHIP;
}

static int ar9344_enable_device(const atheros_device *adv)
{
    return soc_enable_device(adv, RESET, __func__);
}

/* ref * multiplier / divider >> shift; the two PLLs keep the fields in different places. */
static constexpr std::uint32_t pll_freq(std::uint32_t ref, std::uint32_t multiplier,
                                        std::uint32_t divider, std::uint32_t shift)
{
    // Callers only shift their register down, so higher fields are still in the arguments. The
    // masks here cut them off, and the divider is tested only after that.
    divider &= 0x1f;
    if (divider == 0)
        panic("ar9344_get_freqs: a PLL divides its reference clock by 0");
    // Multiplied first, so that the division loses less. With the 40 MHz reference the product is
    // at most 40000000 * 63 = 2520000000, which fits in 32 bits; a reference above about 68 MHz
    // could overflow.
    return ref * (multiplier & 0x3f) / divider >> (shift & 7);
}

// Computes both PLLs first and then picks one for each of core, memory and bus. Both are thus
// computed even when only one is in use, and a zero divider in either panics.
static constexpr atheros_freqs decode_clocks(std::uint32_t ref, std::uint32_t cpu,
                                             std::uint32_t ddr, std::uint32_t control)
{
    std::uint32_t cpu_pll = pll_freq(ref, cpu >> 6, cpu >> 12, cpu >> 19);
    std::uint32_t ddr_pll = pll_freq(ref, ddr >> 10, ddr >> 16, ddr >> 23);
    // The selecting bits do not agree in sense: bit 20 set means the CPU's PLL for the core, while
    // bits 21 and 24 set mean the memory's PLL for memory and bus.
    std::uint32_t core_pll = control >> 20 & 1 ? cpu_pll : ddr_pll;
    // The three fields are five bits wide and hold the divider less one, so it ranges from 1 to
    // 32.
    auto divider = [control](int field) { return (control >> field & 0x1f) + 1; };
    return {
        .freq_bus = (control >> 24 & 1 ? ddr_pll : cpu_pll) / divider(15),
        .freq_cpu = core_pll / divider(5),
        .freq_mem = (control >> 21 & 1 ? ddr_pll : cpu_pll) / divider(10),
        .freq_pll = core_pll,
        .freq_ref = ref,
        .freq_uart = ref,
    };
}

/* The boot loader's settings. */
static constexpr atheros_freqs usual = decode_clocks(40000000, 0x1380, 0x12800, 0x01308000);
// 0x1380 holds multiplier 14 and divider 1: 40 * 14 = 560 MHz. 0x12800 holds 10 and 1: 400 MHz.
// The control word has all three selecting bits set and 1 in the bus divider's field, so the bus
// gets 400 / 2 = 200 MHz.
static_assert(usual.freq_cpu == 560000000 && usual.freq_mem == 400000000);
static_assert(usual.freq_bus == 200000000);
/* Without the selecting bits the core runs from the memory's PLL and the rest from its own. */
static constexpr atheros_freqs crossed = decode_clocks(25000000, 0x1380, 0x12800, 0x20);
// At 25 MHz the PLLs give 350 and 250 MHz. The 0x20 is a 1 in the core's divider field, hence 250
// / 2 = 125 MHz.
static_assert(crossed.freq_cpu == 125000000 && crossed.freq_mem == 350000000);
static_assert(crossed.freq_bus == 350000000);

static void ar9344_get_freqs(atheros_freqs *freqs)
{
    // One strap bit chooses between the two reference clocks, and every other frequency scales
    // with it.
    std::uint32_t ref = soc_register(BOOTSTRAP) & BOOTSTRAP_REF_40MHZ ? 40000000 : 25000000;
    *freqs = decode_clocks(ref, soc_register(CPU_PLL), soc_register(DDR_PLL),
                           soc_register(CLOCK_CONTROL));
}

static constinit const atheros_platformsw ar9344_platformsw = {
    .apsw_intrsw = &atheros_intrsw,
    .apsw_intr_init = ar9344_intr_init,
    .apsw_cpu_intrnames = ar9344_cpu_intrnames,
    .apsw_misc_intrnames = ar9344_misc_intrnames,
    .apsw_cpu_nintrs = std::size(ar9344_cpu_intrnames),
    .apsw_misc_nintrs = std::size(ar9344_misc_intrnames),
    .apsw_cpuirq_misc = 4,
    .apsw_misc_intmask = 0x18060014,
    .apsw_misc_intstat = 0x18060010,
    .apsw_ipl_sr_map = ar9344_ipl_sr_map,
    .apsw_get_memsize = ar9344_get_memsize,
    .apsw_wdog_reload = soc_wdog_reload,
    .apsw_bus_init = ar9344_bus_init,
    .apsw_get_freqs = ar9344_get_freqs,
    .apsw_device_register = soc_device_register,
    .apsw_enable_device = ar9344_enable_device,
    .apsw_reset = ar9344_reset,
    .apsw_devices = ar9344_devices,
    .apsw_uart0_base = 0x18020000,
    .apsw_revision_id_addr = 0x18060090,
};

// Both chips get the same device table, interrupt names and clock decoding.
constinit const atheros_chip chips[] = {
    {&ar9344_platformsw, 0x20, 0xff, 0x01, 0x97, "AR7240"},
    {&ar9344_platformsw, 0xc0, 0xff, 0x01, 0x97, "AR9344"},
    {},
};
