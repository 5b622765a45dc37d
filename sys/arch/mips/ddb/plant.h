/*
 * Breakpoint instructions in the kernel's code.
 *
 * They may stand in whatever runs on the way into the debugger and out of it. So they are taken out
 * before anything else happens at a breakpoint, and written at the very end, by code that is used
 * for nothing else.
 */
#pragma once

#include "abi/types.h"

struct db_bkpt;
struct trapframe;

void db_plant(db_bkpt *);   /* when the kernel goes on */
void db_lift_breakpoints(); /* all of them */

/* Exceptions in the kernel. */
extern "C" void kernel_trap(std::uint32_t status, std::uint32_t cause, vaddr_t vaddr, vaddr_t pc,
                            trapframe *);
