/* Keeping a CPU free of interrupts. */
#pragma once

#include "abi/types.h"
#include "kern/cpu/cpu.h"

struct cpu_info;

/* The value of kern.intr.list: this, and for each source an intr_line. */
struct intr_list {
    int il_version;
    int il_ncpus;
    int il_nintrs;
    std::uint32_t il_bufsize;
    std::uint32_t il_linesize;
    std::uint32_t il_padding;
    std::int64_t il_lineoffset;
};

static_assert(sizeof(intr_list) == 32);

struct intr_line {
    char ill_intrid[64];
    char ill_xname[256];
    struct {
        bool illc_assigned;
        std::uint64_t illc_count;
    } ill_cpu[]; /* as many as there are CPUs */
};

extern "C" {
/* EINVAL: no such CPU. */
int interrupt_shield(unsigned cpu, bool shield) REQUIRES(cpu_lock);

int interrupt_intrio_list(intr_list *, std::size_t size); /* EAGAIN: there are more by now */
}
