/* Autoconfiguration's part in start-up, in this order. */
#pragma once

struct device;

extern "C" {
void config_init_mi();
void config_twiddle_init();
/* ... then devices are attached, and the system is no longer cold ... */
void config_twiddle_fn(void *);
void config_create_interruptthreads();
void config_finalize(); /* waits for all that are still being configured */
/* ... the root is mounted ... */
void config_create_mountrootthreads();
void config_finalize_mountroot();

/* At shutdown: whether any device could be detached. */
bool config_detach_all(int howto);
}
