/*
 * The steps of start-up and shutdown that belong to no subsystem yet. Whoever builds one takes
 * its line along, into a header of its own room; main() has all steps, in their order.
 */
#pragma once

#include "abi/types.h"

struct cpu_info;

extern "C" {

void bpf_setops();

void soinit();


void pfil_init();
void ifinit1();
void soinit1();

void veriexec_init();

void ifinit();
void lltableinit();
void ifinit_post();
void if_attachdomain();
void acct_init();
void ktrinit();

/* And the steps back, in cpu_reboot(). */
void dumpsys();
}
