/*
 * The systems-on-chip. What differs between their models stands in one record, the platform
 * switch; each kernel image carries the switch of its board's chip. It is chosen before
 * anything else runs and never changes.
 */
#pragma once

#include "abi/types.h"

struct device;

/* One step of the board's interrupt dispatch each. */
struct atheros_intrsw {
    void (*aisw_init)();
    void *(*aisw_cpu_establish)(int line, int (*)(void *), void *);
    void (*aisw_cpu_disestablish)(void *);
    void *(*aisw_misc_establish)(int source, int (*)(void *), void *);
    void (*aisw_misc_disestablish)(void *);
    void (*aisw_spare)();
    void (*aisw_iointr)(int ipl, vaddr_t pc, std::uint32_t pending);
};

/* In Hz. */
struct atheros_freqs {
    std::uint32_t freq_bus;
    std::uint32_t freq_cpu;
    std::uint32_t freq_mem;
    std::uint32_t freq_pll;
    std::uint32_t freq_ref;
    std::uint32_t freq_uart; /* 0: the UART runs from the bus clock */
};

/* A device on the chip. The table ends with a null name. */
struct atheros_device {
    const char *adv_name;
    std::uint64_t adv_addr;
    std::uint64_t adv_size;
    int adv_cirq;             /* CPU interrupt line; -1: none */
    int adv_mirq;             /* misc interrupt source; -1: none */
    std::uint32_t adv_reset;  /* bits of the reset register to pulse first */
    std::uint32_t adv_enable; /* bits of an enable register; no chip has one */
};

struct atheros_platformsw {
    const atheros_intrsw *apsw_intrsw;
    void (*apsw_intr_init)();
    const char *const *apsw_cpu_intrnames; /* null names: nothing there */
    const char *const *apsw_misc_intrnames;
    std::uint32_t apsw_cpu_nintrs;
    std::uint32_t apsw_misc_nintrs;
    std::uint32_t apsw_cpuirq_misc; /* the line that the misc controller drives */
    std::uint64_t apsw_misc_intmask;
    std::uint64_t apsw_misc_intstat;
    const std::uint32_t *apsw_ipl_sr_map;

    std::uint32_t (*apsw_get_memsize)();
    void (*apsw_wdog_reload)(std::uint32_t ticks); /* 0: off */
    void (*apsw_bus_init)();
    void (*apsw_get_freqs)(atheros_freqs *);
    void (*apsw_device_register)(device *, void *aux);
    int (*apsw_enable_device)(const atheros_device *); /* 0: attach it */
    void (*apsw_reset)();

    const atheros_device *apsw_devices;
    std::uint64_t apsw_uart0_base;
    std::uint64_t apsw_revision_id_addr;
};

struct atheros_chip {
    const atheros_platformsw *chip_platformsw;
    std::uint8_t chip_revision_id;
    std::uint8_t chip_revision_mask;
    std::uint8_t chip_company;
    std::uint8_t chip_processor;
    char chip_name[8];
};

extern "C" {
extern const atheros_platformsw *platformsw;
extern const struct atheros_intrsw atheros_intrsw;

/* Find out which chip this is and start the early console. */
void atheros_set_platformsw();

const char *atheros_get_cpuname();
std::uint8_t atheros_get_chipid();
std::uint32_t atheros_get_bus_freq();
std::uint32_t atheros_get_cpu_freq();
std::uint32_t atheros_get_mem_freq();
std::uint32_t atheros_get_uart_freq();

void atheros_early_consinit();
void atheros_consinit();

/* Make the serial driver's UART at this address the console. */
int com_arbus_cnattach(std::uint64_t address, std::uint32_t clock);
}
