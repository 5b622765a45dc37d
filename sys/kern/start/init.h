/* Process 1, until it executes the first user program. */
#pragma once

/* User programs may run. Changes under proc_lock; lbolt tells of it. */
extern "C" bool start_init_exec;

/* Its body. Returns into the program, once one could be started. */
void start_init(void *);

/* Lets it go: everything that user programs need is there. */
void release_init();
