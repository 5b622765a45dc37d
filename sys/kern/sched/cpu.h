/* The CPUs of this machine. */
#pragma once

#include "kern/sched/cpu_model.h"
#include "machine/cpu_info.h"

extern "C" {
extern int ncpu;       /* attached */
extern int ncpuonline; /* taking threads */

/* Event counts: each CPU has its own; their sums are copied to `cpu_counts` on demand. */
extern std::int64_t cpu_counts[CPU_COUNT_MAX];
void cpu_count(unsigned counter, std::int64_t delta);
void cpu_count_sync(bool poll); /* with `poll`, a copy of this tick will do */
}
