/* Memory in numbers, as programs read them from the nodes below `vm`. */
#pragma once

#include <cstddef>
#include <cstdint>

/*
 * vm.uvmexp. All counts are in pages unless the name says otherwise. Those of frequent events
 * are kept for each CPU and only copied here on demand.
 */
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
    int free_target; /* the page daemon stops here */
    int wired_max;
    int nswapdev;
    int swpages;
    int swpgavail;
    int swpginuse;
    int swpgonly; /* pages whose data is nowhere but in swap */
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

/* vm.uvmexp2: the same in 64 bits, and more. */
struct uvmexp_sysctl {
    std::int64_t pagesize, pagemask, pageshift, npages, free, active, inactive, paging, wired;
    std::int64_t unused1, resv_pg, resv_kernel, freemin, free_target, unused2, wired_max;
    std::int64_t nswapdev, swpages, swpginuse, swpgonly, nswget, unused3;
    std::int64_t cpuhit, cpumiss, faults, traps, intrs, ctxswitch, softints, syscalls, pageins;
    std::int64_t unused4[3], pgswapout, forks, forks_ppwait, forks_sharevm, unused5[3];
    std::int64_t noram, noanon, pgwait, pgrele, relocks, relocks_ok, anget, anget_retry;
    std::int64_t amapcopy, neighbor_anon, neighbor_obj, get_locked, get_unlocked;
    std::int64_t case_anon, case_anoncow, case_obj, case_prcopy, case_przero;
    std::int64_t woke, revs, unused6, freed, scans, anscans, obscans, reactivate, busy;
    std::int64_t pageouts, pending, deactivate, anonpages, filepages, execpages;
    std::int64_t colorhit, colormiss, ncolors, bootpages, poolpages, unused7, countsyncall;
    std::int64_t anonunknown, anonclean, anondirty, fileunknown, fileclean, filedirty;
    std::int64_t upgrade_ok, upgrade_fail;
};

static_assert(sizeof(uvmexp_sysctl) == 712 && offsetof(uvmexp_sysctl, noram) == 8 * 41 &&
              offsetof(uvmexp_sysctl, colorhit) == 8 * 74);

/* vm.vmmeter: threads by what they wait for, and memory in pages. */
struct vmtotal {
    std::int16_t t_rq; /* runnable or running */
    std::int16_t t_dw; /* in a sleep that cannot be interrupted */
    std::int16_t t_pw;
    std::int16_t t_sl; /* in an interruptible one, not for long yet */
    std::int16_t t_sw;
    std::int32_t t_vm; /* virtual memory, and what of it is active */
    std::int32_t t_avm;
    std::int32_t t_rm; /* real memory in use, and what of it is active */
    std::int32_t t_arm;
    std::int32_t t_shared[4]; /* nobody counts these */
    std::int32_t t_free;
};

static_assert(sizeof(vmtotal) == 48);
