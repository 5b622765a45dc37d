/* Requests of the device "cpuctl", which takes CPUs out of service and back. */
#pragma once

#include <cstdint>

struct cpustate {
    std::uint32_t cs_id;    /* index of the CPU */
    std::uint8_t cs_online; /* 0: no */
    std::uint8_t cs_intr;   /* takes device interrupts */
    std::uint8_t cs_unused[2];
    std::int32_t cs_lastmod; /* last change, in seconds: the low half */
    char cs_name[16];        /* not used */
    std::int32_t cs_lastmodhi;
    std::uint32_t cs_intrcnt; /* interrupt handlers, plus one */
    std::uint32_t cs_hwid;
    std::uint32_t cs_reserved;
};

static_assert(sizeof(cpustate) == 44);

enum : std::uint32_t {
    IOC_CPU_SETSTATE = 0x802c6300,
    IOC_CPU_GETSTATE = 0xc02c6301,
    IOC_CPU_GETCOUNT = 0x40046302, /* int */
    IOC_CPU_MAPID = 0xc0046303,    /* int: the n-th CPU becomes its index */
};
