/*
 * Finds out which chip the kernel runs on and answers later questions about it.
 * atheros_set_platformsw picks a row of the chip table, publishes its switch, starts the early
 * console and reads the clock rates; the getters return what it stored, so it must run first. The
 * soc_ functions are the helpers for watchdog, device reset and serial clock.
 */
#include "arch/mips/atheros/platform.h"

#include "arch/mips/atheros/soc.h"
#include "arch/mips/cpu/options.h"
#include "dev/tree/device.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "libprop/prop.h"
#include "machine/machdep.h"

constinit const atheros_platformsw *platformsw = nullptr;

static constinit const atheros_chip *my_chip = nullptr;
static constinit atheros_freqs chip_freqs = {};

static const atheros_chip *find_chip(std::uint32_t prid)
{
    for (const atheros_chip *chip = chips; chip->chip_platformsw; chip++) {
        if (chip->chip_company != mips_prid_company(prid) ||
            chip->chip_processor != mips_prid_processor(prid))
            continue;
        // The register's address comes from the row itself, so it is read only once company and
        // processor agree.
        std::uint32_t revision = soc_register(chip->chip_platformsw->apsw_revision_id_addr);
        // The mask drops bits that don't tell models apart: with mask 0xf0 and id 0x70, a register
        // reading 0x75 matches. The first matching row wins.
        if ((revision & chip->chip_revision_mask) == chip->chip_revision_id)
            return chip;
    }
    return nullptr;
}

void atheros_set_platformsw()
{
    const atheros_chip *chip = find_chip(mips_options.mips_cpu_id);
    if (!chip)
        panic("%s: unrecognized platform", __func__);
    // Must precede the early console, which takes the UART's address from the switch.
    platformsw = chip->chip_platformsw;
    my_chip = chip;

    atheros_early_consinit();
    printf("Early console started!\n");

    platformsw->apsw_get_freqs(&chip_freqs);
    printf("freqs: cpu=%u bus=%u mem=%u ref=%u pll=%u\n", unsigned(chip_freqs.freq_cpu),
           unsigned(chip_freqs.freq_bus), unsigned(chip_freqs.freq_mem),
           unsigned(chip_freqs.freq_ref), unsigned(chip_freqs.freq_pll));
}

const char *atheros_get_cpuname()
{
    return my_chip->chip_name;
}

std::uint8_t atheros_get_chipid()
{
    // This is the table's id, not the register's value: bits that the mask drops don't show.
    return my_chip->chip_revision_id;
}

std::uint32_t atheros_get_bus_freq()
{
    return chip_freqs.freq_bus;
}

std::uint32_t atheros_get_cpu_freq()
{
    return chip_freqs.freq_cpu;
}

std::uint32_t atheros_get_mem_freq()
{
    return chip_freqs.freq_mem;
}

std::uint32_t atheros_get_uart_freq()
{
    return chip_freqs.freq_uart ? chip_freqs.freq_uart : chip_freqs.freq_bus;
}

/* The timer is written first while the watchdog is armed, so that it never runs out between. */
void soc_wdog_reload(std::uint32_t ticks)
{
    constexpr std::uint32_t CONTROL = 0x18060008;
    constexpr std::uint32_t TIMER = 0x1806000c;
    constexpr std::uint32_t ACTION_NONE = 0;
    constexpr std::uint32_t ACTION_RESET = 3;

    if (ticks) {
        soc_register(TIMER) = ticks;
        soc_register(CONTROL) = ACTION_RESET;
    } else {
        // Disarming goes the other way round: a timer zeroed while still armed could reset the
        // chip.
        soc_register(CONTROL) = ACTION_NONE;
        soc_register(TIMER) = 0;
    }
}

// Holds the device in reset for 15 ms and gives it 25 microseconds to come out. Other devices'
// bits are written back as read. A row without reset bits is left as it is, and 0 tells the caller
// to attach the device.
int soc_enable_device(const atheros_device *adv, std::uint64_t reset_register, const char *caller)
{
    if (adv->adv_reset) {
        auto &reset = soc_register(reset_register);
        reset = reset | adv->adv_reset;
        delay(15000);
        reset = reset & ~adv->adv_reset;
        delay(25);
    }
    if (adv->adv_enable)
        panic("%s: %s: enable not supported!", caller, adv->adv_name);
    return 0;
}

void soc_device_register(device *dev, void *)
{
    if (!device_is_a(dev, "com") || !device_is_a(device_parent(dev), "arbus"))
        return;
    prop_number *pn = prop_number_create_unsigned(atheros_get_uart_freq());
    KASSERT(pn != NULL);
    if (!prop_dictionary_set(device_properties(dev), "frequency", pn))
        printf("WARNING: unable to set %s property for %s\n", "frequency", device_xname(dev));
    // The dictionary holds a reference of its own, so ours is dropped whether or not the property
    // was set.
    prop_object_release(pn);
}
