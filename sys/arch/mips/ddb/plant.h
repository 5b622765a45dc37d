/*
 * Breakpoint instructions in the kernel's code.
 *
 * They may stand in whatever runs on the way into the debugger and out of it. So they are taken out
 * before anything else happens at a breakpoint, and written at the very end, by code that is used
 * for nothing else.
 */
#pragma once

#include <cstdint>

struct db_bkpt;

void db_plant(db_bkpt *); /* when the kernel goes on */

extern "C" void db_lift_breakpoints(); /* all of them */
