/*
 * Processor sets: CPUs that are reserved for the threads that are bound to them. A set is a number;
 * the CPUs and the threads know theirs. Threads without a set run on the CPUs that are in none.
 * All of it is guarded by cpu_lock.
 */
#pragma once

extern "C" {
void psets_init();
}
