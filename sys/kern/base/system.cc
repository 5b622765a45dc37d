/*
 * Defines the system's state words with their values at boot: cold, no panic, no shutdown.
 */
#include "kern/base/system.h"

constinit int boothowto = 0;
constinit int cold = 1;
constinit bool mp_online = false;
constinit std::uint64_t physmem = 0;
constinit bool start_init_exec = false;

constinit const char *panicstr = nullptr;
constinit int doing_shutdown = 0;
constinit int fatal_trap = 0;
constinit int shutting_down = 0;
