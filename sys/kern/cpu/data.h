/*
 * What the core keeps for each CPU: its counters and helpers, and its run queue.
 *
 * The run queue and every thread on it are guarded by `spc_mutex`; threads that run or
 * idle here are guarded by `spc_lwplock`.
 */
#pragma once

#include "abi/types.h"
#include "kern/sync/condvar.h"

struct callout_cpu;
struct kcpuset;
struct lwp;
struct nchcpu;
struct cpu_info;
struct selcluster;
struct uvm_cpu;

inline constexpr int PRI_COUNT = 224;
inline constexpr int CPU_COUNT_MAX = 48;
inline constexpr int CP_STATES = 5; /* user, nice, system, interrupt, idle */

enum cpu_state {
    CP_USER,
    CP_NICE,
    CP_SYS,
    CP_INTR,
    CP_IDLE,
};

struct percpu_cpu {
    std::size_t pcc_size;
    void *pcc_data;
};

/* Neighbours form rings: of a core, of a package, and of the first CPUs of all packages. */
enum cpu_ring { RING_CORE, RING_PACKAGE, RING_PACKAGE1ST, RINGS };

/* Which other CPUs are near; rings of one on these boards. */
struct cpu_neighbours {
    unsigned ct_package;
    unsigned ct_core;
    unsigned ct_smt;
    unsigned ct_numa;
    bool ct_slow;
    cpu_info *ct_sibling[RINGS];
    unsigned ct_nsibling[RINGS];
    cpu_info *ct_package1st;
};

struct cpu_data {
    unsigned cpu_index;
    unsigned cpu_id; /* the hardware's number */
    char cpu_name[8];
    lwp *cpu_onproc; /* holds the CPU underneath any soft interrupt */
    lwp *cpu_idlelwp;
    void *cpu_softcpu; /* soft-interrupt handlers and their queues */
    callout_cpu *cpu_callout;
    percpu_cpu cpu_percpu;
    kcpuset *cpu_kcpuset; /* just this CPU */
    int cpu_biglock_count;
    lwp *cpu_biglock_wanted;
    unsigned cpu_psz_read_depth;   /* nesting of passive-serialisation read sections */
    volatile unsigned cpu_ipipend; /* pending inter-processor interrupts */
    int cpu_xcall_pending;
    kcondvar cpu_xcall;     /* its cross-call thread waits here */
    lwp *cpu_pcu_curlwp[2]; /* whose state is live in each per-CPU unit */
    nchcpu *cpu_nch;        /* counts of the name cache */
    uvm_cpu *cpu_uvm;       /* what virtual memory keeps for each CPU */
    selcluster *cpu_selcluster;
    cpu_neighbours cpu_topology;
    std::uint64_t cpu_nintr;
    std::uint64_t cpu_nsyscall;
    std::uint64_t cpu_nswtch;
    std::uint64_t cpu_ntrap;
    std::uint64_t cpu_nsoft;
    std::int64_t cpu_counts[CPU_COUNT_MAX];
};

enum : unsigned {
    SPCF_SEENRR = 0x1,      /* a whole time slice has passed */
    SPCF_SHOULDYIELD = 0x2, /* and a second one */
    SPCF_OFFLINE = 0x4,
    SPCF_RUNNING = 0x8,
    SPCF_NOINTR = 0x10,
    SPCF_IDLE = 0x20,
    SPCF_1STCLASS = 0x40,
    SPCF_CORE1ST = 0x100,
    SPCF_PACKAGE1ST = 0x200,
};

/* First in, first out; linked through the thread's own link. */
struct run_queue_head {
    lwp *first;
    lwp **last;
};

struct schedstate_percpu {
    kmutex *spc_mutex;
    kmutex *spc_lwplock;
    lwp *spc_migrating WRITES_GUARDED_BY(spc_mutex); /* leaving for its target CPU */
    cpu_info *spc_nextpkg;
    int spc_psid;
    time_t spc_lastmod;
    unsigned spc_flags;
    int spc_schedticks;
    std::uint64_t spc_cp_time[CP_STATES];
    int spc_ticks; /* left of the time slice */

    /* Of the running thread, 0 when idle; only the CPU itself changes it, like its flags. */
    int spc_curpriority;

    int spc_maxpriority WRITES_GUARDED_BY(spc_mutex); /* best on the queue; 0 when empty */
    unsigned spc_count WRITES_GUARDED_BY(spc_mutex);
    /* The only one on the queue, if no list has it; see kern/sched/runq.h. */
    lwp *spc_lone WRITES_GUARDED_BY(spc_mutex);
    std::uint32_t spc_bitmap[PRI_COUNT / 32] WRITES_GUARDED_BY(spc_mutex);
    run_queue_head *spc_queue;
};
