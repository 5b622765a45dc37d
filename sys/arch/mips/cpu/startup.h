/* Steps of start-up and shutdown that all MIPS boards share. */
#pragma once

#include "machine/md.h"

struct vm_map;

extern "C" {
extern vm_map *phys_map;

void mach_init(); /* the board's first C++ code, on the stack of thread 0 */

/* The last step before virtual memory is complete: report what machine this is. */
void cpu_startup_common();

/* Save the caller's registers that survive calls. Returns 0. */
int savectx(pcb *);
}
