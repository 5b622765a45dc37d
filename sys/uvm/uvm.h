/*
 * Virtual memory as a whole: its state, and the counters and limits that programs read raw.
 * Counts of frequent events are kept for each CPU and only copied here on demand.
 */
#pragma once

#include "kern/entropy/rndsource.h"
#include "uvm/uvm_param.h"
#include "uvm/uvm_physseg.h"

struct cpu_info;
struct lwp;
struct pgfl_bucket;
struct vm_page;

/* All counts are in pages unless the name says otherwise. */
struct uvmexp {
    int pagesize;
    int pagemask;
    int pageshift;
    int npages; /* managed */
    int free;   /* as of the last update */
    int paging; /* being written out */
    int wired;
    int ncolors;
    int colormask;
    int reserved1;
    int resv_pg;     /* kept for the page daemon */
    int resv_kernel; /* kept for the kernel */
    int anonpages;
    int filepages;
    int execpages;
    int freemin;     /* the page daemon starts below this */
    int free_target; /* and stops here */
    int wired_max;
    int nswapdev;
    int swpages;
    int swpgavail;
    int swpginuse;
    int swpgonly; /* whose data is nowhere else */
    int nswget;
    int faults;
    int traps;
    int intrs;
    int ctxswitch;
    int softints;
    int syscalls;
    int pageins;
    int reserved2[3];
    int pgswapout;
    int forks;
    int forks_ppwait;
    int forks_sharevm;
    int reserved3[3];
    int colorhit;
    int colormiss;
    int cpuhit;
    int cpumiss;
    int noram;
    int noanon;
    int pgwait;
    int pgrele;
    int relocks;
    int relocks_ok;
    int anget;
    int anget_retry;
    int amapcopy;
    int neighbor_anon;
    int neighbor_obj;
    int get_locked;
    int get_unlocked;
    int case_anon;
    int case_anoncow;
    int case_obj;
    int case_prcopy;
    int case_przero;
    int woke;
    int revs;
    int reserved4;
    int freed;
    int scans;
    int anscans;
    int obscans;
    int reactivate;
    int busy;
    int pageouts;
    int pending;
    int deactivate;
    int reserved5[3];
    int bootpages; /* taken before memory management started */
};

static_assert(sizeof(uvmexp) == 316);

inline constexpr unsigned PGFL_MAX_BUCKETS = 8;

struct uvm {
    pgfl_bucket *page_free[VM_NFREELIST][PGFL_MAX_BUCKETS];
    unsigned bucketcount;
    bool page_init_done; /* pages have descriptors; the segments of memory are final */
    int pagedaemon;      /* its address is what the page daemon sleeps on */
    lwp *pagedaemon_lwp;
};

inline constexpr unsigned PDQ_SIZE = 128;

/* For each CPU; touched by that CPU with preemption off. */
struct uvm_cpu {
    unsigned next_color; /* the colour to try first */
    unsigned bucket;     /* the one of each free list to take pages from */
    rndsource rs;

    /* Pages whose requests the replacement policy has yet to carry out, newest last. */
    vm_page *pdq[PDQ_SIZE];
    unsigned pdqcount;
    unsigned pdqtime; /* tick when it was last seen empty */
};

extern "C" {
extern struct uvmexp uvmexp;
extern struct uvm uvm;

void uvm_init();
void uvm_cpu_attach(cpu_info *);
}
