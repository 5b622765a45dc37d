/* Tracing of processes: records of what they do, written to a file. */
#pragma once

#include <cstddef>

struct syncobj;

extern "C" {
extern int ktrace_on; /* processes being traced */

/* The current thread leaves the CPU to sleep, or is back. */
void ktr_csw(bool out, bool user, const syncobj *);

/* A sysctl request: its name, and the data that went out (0) or came in (1). */
void ktr_mib(const int *name, unsigned namelen);
void ktr_mibio(int descriptor, int direction, const void *user, std::size_t length, int error);
}
