/* The processor's own clock: its Count and Compare registers. */
#pragma once

extern "C" {
void mips3_init_cp0_clocks(); /* begin to tick */
void mips3_init_tc();         /* and to tell the time */

using clock_starter = void();

/* How the board starts its clock; null for the plain way. */
extern clock_starter *initclocks_ptr;
}
