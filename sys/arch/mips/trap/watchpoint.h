/*
 * Hardware watchpoints: the debugger is entered when a watched address is touched. A record
 * of the CPU's table stands for the watch register pair of the same number; one whose mode
 * asks for no kind of access is free.
 */
#pragma once

#include "arch/mips/cpu/md_records.h"

enum : std::uint32_t {
    CPUWATCH_WRITE = 0x1,
    CPUWATCH_READ = 0x2,
    CPUWATCH_EXEC = 0x4,
    CPUWATCH_MASK = 0x8,  /* `cw_mask` holds address bits to ignore */
    CPUWATCH_ASID = 0x10, /* only in the address space `cw_asid` */
    CPUWATCH_RWX = CPUWATCH_WRITE | CPUWATCH_READ | CPUWATCH_EXEC,
};

extern "C" {
unsigned cpuwatch_discover();     /* the number of pairs */
cpu_watchpoint *cpuwatch_alloc(); /* null: all in use */
void cpuwatch_free(cpu_watchpoint *);
void cpuwatch_set(cpu_watchpoint *); /* write the record to its pair */
void cpuwatch_set_all();
void cpuwatch_clr(cpu_watchpoint *);
void cpuwatch_clr_all();
}
