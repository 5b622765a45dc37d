/*
 * Event counts. Each CPU counts for itself, with interrupts off and without a lock; who
 * wants to know adds all CPUs up with cpu_count_sync(), and finds the sums in `cpu_counts`.
 */
#pragma once

#include "kern/cpu/cpu.h"
#include "kern/cpu/info.h"

enum : unsigned {
    CPU_COUNT_CTXSWITCH = 0,
    CPU_COUNT_SYSCALLS = 1,
    CPU_COUNT_TRAPS = 2,
    CPU_COUNT_INTRS = 3,
    CPU_COUNT_SOFTINTS = 4,
    CPU_COUNT_FORKS = 5,
    CPU_COUNT_FORKS_PPWAIT = 6,
    CPU_COUNT_FORKS_SHAREVM = 7,

    /* Allocation of pages. */
    CPU_COUNT_COLORHIT = 8, /* got the colour asked for */
    CPU_COUNT_COLORMISS = 9,
    CPU_COUNT_CPUHIT = 12,
    CPU_COUNT_CPUMISS = 13,
    CPU_COUNT_FREEPAGES = 14, /* free at present; a CPU's own part may be negative */

    /* Page faults. */
    CPU_COUNT_PAGEINS = 16,
    CPU_COUNT_UPGRADE_OK = 17,
    CPU_COUNT_UPGRADE_FAIL = 18,
    CPU_COUNT_PGWAIT = 19,
    CPU_COUNT_RELOCKS = 20,
    CPU_COUNT_RELOCKS_OK = 21,
    CPU_COUNT_FAULTS = 24,
    CPU_COUNT_CASE_ANONCOW = 25,
    CPU_COUNT_CASE_ANON = 26,
    CPU_COUNT_CASE_OBJ = 27,
    CPU_COUNT_CASE_PRCOPY = 28,
    CPU_COUNT_CASE_PRZERO = 29,
    CPU_COUNT_AMAPCOPY = 30,
    CPU_COUNT_ANGET = 31,
    CPU_COUNT_ANGET_RETRY = 32,
    CPU_COUNT_GET_UNLOCKED = 33,
    CPU_COUNT_GET_LOCKED = 34,
    CPU_COUNT_NEIGHBOR_ANON = 35,
    CPU_COUNT_NEIGHBOR_OBJ = 36,
    CPU_COUNT_NOANON = 37,
    CPU_COUNT_NORAM = 38,
    CPU_COUNT_PGRELE = 39,

    /* Pages at present, by what they hold and whether that was changed. */
    CPU_COUNT_ANONUNKNOWN = 40,
    CPU_COUNT_ANONCLEAN = 41,
    CPU_COUNT_ANONDIRTY = 42,
    CPU_COUNT_FILEUNKNOWN = 43,
    CPU_COUNT_FILECLEAN = 44,
    CPU_COUNT_FILEDIRTY = 45,
    CPU_COUNT_EXECPAGES = 46,

    CPU_COUNT_SYNCALL = 47, /* how often all CPUs were added up */
};

/* For code that cannot be preempted where it counts, such as under a spin mutex. */
inline void cpu_count_bound(unsigned counter, int delta)
{
    curcpu()->ci_data.cpu_counts[counter] += delta;
}
