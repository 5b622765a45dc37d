/*
 * The steps of start-up and shutdown that belong to no subsystem yet. Whoever builds one takes
 * its line along, into a header of its own room; main() has all steps, in their order.
 */
#pragma once

#include "abi/types.h"

struct cpu_info;

extern "C" {

void bpf_setops();

void etherinit();

/* And the steps back, in cpu_reboot(). */
void dumpsys();
}
