/*
 * Passive references: the holder links a small record of its own into a list of its CPU,
 * which costs no shared memory. Who destroys the target waits until no CPU has one.
 *
 * The holder may sleep but must stay on its CPU from acquire to release: not preempted, in
 * a soft interrupt, or bound to the CPU.
 */
#pragma once

struct cpu_info;
struct lwp;
struct psref_class;

struct psref_target {
    psref_class *prt_class; /* null once destroyed */
    bool prt_draining;
};

struct psref {
    psref *psref_next;
    void *psref_unused;
    const struct psref_target *psref_target;
    lwp *psref_lwp;
    cpu_info *psref_cpu;
};

extern "C" {
void psref_init();
psref_class *psref_class_create(const char *name, int ipl);
void psref_class_destroy(psref_class *);

void psref_target_init(psref_target *, psref_class *);
void psref_target_destroy(psref_target *, psref_class *);

void psref_acquire(psref *, const psref_target *, psref_class *);
void psref_release(psref *, const psref_target *, psref_class *);
void psref_copy(psref *to, const psref *from, psref_class *);

bool psref_held(const psref_target *, psref_class *); /* by this thread, on this CPU */
}
