/* Tracing of processes: records of what they do, written to a file. */
#pragma once

struct syncobj;

extern "C" {
extern int ktrace_on; /* processes being traced */

/* The current thread leaves the CPU to sleep, or is back. */
void ktr_csw(bool out, bool user, const syncobj *);
}
