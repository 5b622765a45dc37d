/*
 * The big kernel lock: recursive, counted for each CPU and thread, for code that was never
 * made safe to run beside itself. With one CPU nothing has to take it.
 */
#pragma once

extern "C" {
void kernel_lock_init();
void _kernel_lock(int holds);

/* 0 releases all of the thread's holds, -1 exactly one; tells how many there were. */
void _kernel_unlock(int holds, int *held);
bool _kernel_locked_p();
}
