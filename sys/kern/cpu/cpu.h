/*
 * The CPUs of this machine: their table, taking one out of service and back, which ones are
 * near each other, and the event counts that each keeps for itself.
 */
#pragma once

#include "kern/cpu/info.h"
#include "kern/cpu/model.h"

struct kcpuset;

extern "C" {
extern int ncpu;       /* attached */
extern int ncpuonline; /* taking threads */
extern unsigned maxcpus;
extern kmutex cpu_lock; /* changes of state, and the device's requests */
extern kcpuset *kcpuset_attached;
extern kcpuset *kcpuset_running; /* CPUs whose idle loop has started */

void mi_cpu_init();
int mi_cpu_attach(cpu_info *);
cpu_info *cpu_lookup(unsigned index); /* at most `maxcpus`; null: no such CPU */

/* EBUSY: the CPU is the last one, or a thread cannot leave it. */
int cpu_setstate(cpu_info *, bool online) REQUIRES(cpu_lock);
int cpu_setintr(cpu_info *, bool enable) REQUIRES(cpu_lock);
unsigned cpu_intr_count(cpu_info *);

/* What the machine knows about neighbours, before cpu_topology_init() draws conclusions. */
void cpu_topology_set(cpu_info *, unsigned package, unsigned core, unsigned smt, unsigned numa);
void cpu_topology_setspeed(cpu_info *, bool slow);
void cpu_topology_init();

/* Event counts: each CPU has its own; their sums are copied to `cpu_counts` on demand. */
extern std::int64_t cpu_counts[CPU_COUNT_MAX];
void cpu_count(unsigned counter, std::int64_t delta);
void cpu_count_sync(bool poll); /* with `poll`, a copy of this tick will do */
}

/* A CPU that nobody told about is alone. */
void cpu_topology_fake(cpu_info *);
