/* What the chips' own files share: register access, and what works alike on all of them. */
#pragma once

#include "arch/mips/atheros/platform.h"
#include "arch/mips/cpu/cp0.h"

/* Chip registers are words, read and written past the cache. */
inline volatile std::uint32_t &soc_register(std::uint64_t address)
{
    return *reinterpret_cast<volatile std::uint32_t *>(MIPS_KSEG1_START | std::uint32_t(address));
}

/* The chips of this image's board, in the order they are tried; ends with a null switch. */
extern const atheros_chip chips[];

/* The watchdog resets the chip after this many bus clocks; 0 disarms it. */
void soc_wdog_reload(std::uint32_t ticks);

/* Pulse a device's bits of the reset register. `caller` is named if the row cannot be served. */
int soc_enable_device(const atheros_device *, std::uint64_t reset_register, const char *caller);

/* Tell the serial driver which clock its UART runs from. */
void soc_device_register(device *, void *aux);

inline constexpr std::uint32_t SOC_RESET_FULL_CHIP = 0x01000000;
