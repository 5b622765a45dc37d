/* The AR7130, AR7141 and AR7161, on the RB433UAH board. */
#include "arch/mips/atheros/soc.h"
#include "kern/base/printf.h"
#include <array>

// Describes three related chips to the common Atheros code by filling one `atheros_platformsw`
// with functions, register addresses and tables. The common code reaches everything here through
// that switch, and `chips` ties each chip to it. `arbus_attach` walks the device table up to its
// empty last entry and has each device enabled from here. The ar9344 code defines `chips` as well,
// so a kernel can link only one of the two.
static constexpr std::uint32_t PLL = 0x18050000;
static constexpr std::uint32_t RESET = 0x18060024;

// The index is the line's number and std::size() gives the switch its count, so the order matters:
// "misc" at 4 has to agree with `apsw_cpuirq_misc`.
static constinit const char *const ar7100_cpu_intrnames[] = {
    "irq 0 (pci)", "irq 1 (usb)", "irq 2 (gmac0)", "irq 3 (gmac1)", "irq 4 (misc)", "irq 5 (timer)",
};

static constinit const char *const ar7100_misc_intrnames[] = {
    "irq 0 (timer)", "irq 1 (error)", "irq 2 (gpio)", "irq 3 (uart)",
    "irq 4 (wdog)",  "irq 5 (pc)",    "irq 6 (ochi)", "irq 7 (dma)",
};

/* The misc controller and the timer stay open at IPL_VM. */
static constinit const std::uint32_t ar7100_ipl_sr_map[] = {
    0x0000, 0x0100, 0x0300, 0x3f00, 0xff00, 0xff00, 0xff00,
};

/* Name, address, size, CPU line, misc source, bits to reset, bits to enable. */
static constinit const atheros_device ar7100_devices[] = {
    {"com", 0x18020000, 0x1000, 4, 3, 0, 0},
    {"arpci", 0x17001000, 0x2000, 0, -1, 0x1, 0},
    {"ohci", 0x1c000000, 0x2000, 1, -1, 0, 0},
    {"ehci", 0x1b000000, 0x2000, 1, -1, 0, 0},
    {"age", 0x18090000, 0x2000, 2, -1, 0, 0},
    {"age", 0x180a0000, 0x2000, 3, -1, 0, 0},
    {},
};

static void ar7100_intr_init()
{
    // Goes through `platformsw`, which therefore has to be set before interrupts are initialized.
    platformsw->apsw_intrsw->aisw_init();
}

/* The board has no other size, and no register tells. */
static std::uint32_t ar7100_get_memsize()
{
    // 128 MiB, in bytes.
    return 0x08000000;
}

static void ar7100_bus_init()
{
    printf("resetctl = %#x\n", unsigned(soc_register(RESET)));
}

static void ar7100_reset()
{
    // A plain assignment: no bits that were set in the register before are carried over.
    soc_register(RESET) = SOC_RESET_FULL_CHIP;
}

static int ar7100_enable_device(const atheros_device *adv)
{
    // Anything but 0 makes `arbus_attach` pass over the device.
    return soc_enable_device(adv, RESET, __func__);
}

// Each divider is stored less one, so no field can cause a division by 0. The largest PLL
// frequency, 32 * 40 MHz, still fits in 32 bits.
static constexpr atheros_freqs decode_clocks(std::uint32_t word)
{
    constexpr std::uint32_t ref = 40000000;
    std::uint32_t pll = ((word >> 3 & 0x1f) + 1) * ref;
    std::uint32_t cpu = pll / ((word >> 16 & 3) + 1);
    return {
        .freq_bus = cpu / (((word >> 20 & 7) + 1) * 2),
        .freq_cpu = cpu,
        .freq_mem = pll / ((word >> 18 & 3) + 1),
        .freq_pll = pll,
        .freq_ref = ref,
        .freq_uart = 0,
    };
}

// Bits 3 to 7 hold 16: 17 * 40 MHz = 680 MHz, which the CPU gets undivided. The memory's field
// holds 1 and halves it to 340 MHz; the bus field holds 1 too, but counts in steps of two, so 680
// / 4 = 170 MHz.
static_assert(decode_clocks(0x00140080).freq_cpu == 680000000);
static_assert(decode_clocks(0x00140080).freq_bus == 170000000);
static_assert(decode_clocks(0x00140080).freq_mem == 340000000);
// With all fields 0 the PLL gives 40 MHz, and the bus still gets only half of it.
static_assert(decode_clocks(0).freq_bus == 20000000);

static void ar7100_get_freqs(atheros_freqs *freqs)
{
    *freqs = decode_clocks(soc_register(PLL));
}

static constinit const atheros_platformsw ar7100_platformsw = {
    .apsw_intrsw = &atheros_intrsw,
    .apsw_intr_init = ar7100_intr_init,
    .apsw_cpu_intrnames = ar7100_cpu_intrnames,
    .apsw_misc_intrnames = ar7100_misc_intrnames,
    .apsw_cpu_nintrs = std::size(ar7100_cpu_intrnames),
    .apsw_misc_nintrs = std::size(ar7100_misc_intrnames),
    .apsw_cpuirq_misc = 4,
    .apsw_misc_intmask = 0x18060014,
    .apsw_misc_intstat = 0x18060010,
    .apsw_ipl_sr_map = ar7100_ipl_sr_map,
    .apsw_get_memsize = ar7100_get_memsize,
    .apsw_wdog_reload = soc_wdog_reload,
    .apsw_bus_init = ar7100_bus_init,
    .apsw_get_freqs = ar7100_get_freqs,
    .apsw_device_register = soc_device_register,
    .apsw_enable_device = ar7100_enable_device,
    .apsw_reset = ar7100_reset,
    .apsw_devices = ar7100_devices,
    .apsw_uart0_base = 0x18020000,
    .apsw_revision_id_addr = 0x18060090,
};

constinit const atheros_chip chips[] = {
    {&ar7100_platformsw, 0xa0, 0xf3, 0x01, 0x93, "AR7130"},
    {&ar7100_platformsw, 0xa1, 0xf3, 0x01, 0x93, "AR7141"},
    {&ar7100_platformsw, 0xa2, 0xf3, 0x01, 0x93, "AR7161"},
    {},
};
