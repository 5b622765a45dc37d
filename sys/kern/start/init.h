/* Process 1, until it executes the first user program. */
#pragma once

/* The body of the first process. Returns into the program, once one could be started. */
void start_init(void *);

/* Lets it go: everything that user programs need is there. */
void release_init();
