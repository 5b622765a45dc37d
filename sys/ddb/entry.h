/* What happens between a trap and the prompt. */
#pragma once

using db_trap_observer = void(int entering);

extern "C" {
extern int db_trap_type;
extern db_trap_observer *db_trap_callback; /* or null */
extern int db_dumpstack;                   /* a panic prints who called */
extern int db_panicstackframes;            /* and no more of them than that */
}

/* With the registers in `ddb_regs`; returns when the thread is to go on. */
void db_trap(int type);
