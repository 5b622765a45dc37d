/* Process 0, which is the kernel itself, its first thread, and what all processes are kept in. */
#include "kern/alloc/pool.h"
#include "kern/auth/cred.h"
#include "kern/process/identity/cred.h"
#include "kern/process/life/emul.h"
#include "kern/process/life/pidtable.h"
#include "kern/process/life/specific.h"
#include "kern/process/life/watcher.h"
#include "kern/process/limits/limits.h"
#include "kern/process/limits/pstats.h"
#include "kern/process/proc.h"
#include "kern/sched/switch.h"
#include "kern/signal/signal.h"
#include "kern/sync/pserialize.h"
#include "kern/sync/turnstile.h"
#include "kern/thread/life.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/string.h"
#include "machine/atomic.h"
#include "uvm/glue.h"
#include "uvm/map/map.h"
#include "uvm/page/page.h"
#include "uvm/pmap/pmap.h"

static constinit char lwp0_name[LWP_NAME_SIZE] = "swapper";

constinit session session0 = {.s_count = 1};
constinit pgrp pgrp0 = {.pg_session = &session0};
static constinit pstats pstats0 = {};
constinit plimit limit0 = {};

constinit proc proc0 = {
    {.p_stats = &pstats0,
     .p_limit = &limit0,
     .p_vmspace = &vmspace0,
     .p_flag = PK_SYSTEM | PK_NOCLDWAIT,
     .p_stat = SACTIVE},
    {.p_nlwps = 1, .p_nrlwps = 1, .p_emul = &emul_quarix},
    {.p_nice = NZERO, .p_comm = "system", .p_pgrp = &pgrp0},
};

alignas(LWP_ALIGNMENT) constinit lwp lwp0 = {
    {{.l_cpu = &cpu_info_store, .l_ts = &turnstile0, .l_stat = LSONPROC}, {.l_proc = &proc0}},
    {.l_flag = LW_SYSTEM,
     .l_kpribase = PRI_KERNEL,
     .l_priority = PRI_USER_BEST,
     .l_inheritedprio = -1,
     .l_protectprio = -1,
     .l_auxprio = -1,
     .l_syncobj = &sched_syncobj,
     .l_name = lwp0_name},
};

constinit proc *initproc = nullptr;
constinit const process_watcher *proc_watcher = nullptr;

constinit kmutex proc_lock = {};
constinit list<proc, &proc::p_list> allproc;
constinit list<proc, &proc::p_list> zombproc;
// Process 0 is counted from the start; proc_free takes one off for each process that it frees.
constinit volatile unsigned nprocs = 1;
constinit int maxproc = 532;
static constinit pool_cache_of<proc> *proc_cache = nullptr;

// The pool cache runs this when it constructs an object, not at each get. A record that comes back
// through proc_free_mem is therefore not cleared again before its next use.
static int proc_ctor(void *, void *object, unsigned)
{
    memset(object, 0, sizeof(proc));
    return 0;
}

// Must run before proc0_init, which writes into slot 0 of the table. The lock comes first because
// pid_table_init takes it to reserve number 1.
void procinit()
{
    mutex_init(&proc_lock, MUTEX_DEFAULT, IPL_NONE);
    proc_psz = pserialize_create();
    pid_table_init();
    procinit_specificdata();
    proc_listen();
    // At least 4, because a slot stores the process's address with its tag in the two low bits,
    // which must be zero in the address itself.
    const unsigned align = coherency_unit > 4 ? coherency_unit : 4;
    proc_cache = pool_cache_init<proc>({.name = "procpl", .align = align, .ctor = proc_ctor});
}

// The record is fetched before proc_lock is taken, since PR_WAITOK may sleep. SIDL is set before
// the number is entered: from then on proc_find_raw finds the process, while proc_find still
// passes it over. The lock may be released for a while inside proc_alloc_pid if the table has to
// grow.
proc *proc_alloc() HAS_IT_ALONE
{
    proc *p = pool_cache_get(proc_cache, PR_WAITOK);

    p->p_stat = SIDL;
    mutex_guard guard(proc_lock);
    proc_alloc_pid(p);
    return p;
}

void proc_free_mem(proc *p)
{
    pool_cache_put(proc_cache, p);
}

static constexpr std::uint64_t MOST_MEMORY = std::uint64_t{2} << 30;

static void init_limits() HAS_IT_ALONE
{
    for (rlimit &limit : limit0.pl_rlimit)
        limit = {RLIM_INFINITY, RLIM_INFINITY};

    // The current limit never exceeds the maximum: with maxproc at 532, RLIMIT_NPROC becomes 160
    // and 532; with a maxproc of 100 both would be 100.
    auto set = [](int resource, std::uint64_t current, std::uint64_t maximum) HAS_IT_ALONE {
        limit0.pl_rlimit[resource] = {current < maximum ? current : maximum, maximum};
    };
    set(RLIMIT_NPROC, 160, maxproc);
    set(RLIMIT_NOFILE, 128, most_open_files());
    set(RLIMIT_NTHR, maxlwp / 2, maxlwp);

    const std::uint64_t available = ptoa(uvm_availmem(false));
    // With 6 GiB available this is 2 GiB, and a process may at first lock a third of that, about
    // 682 MiB.
    const std::uint64_t memory = available < MOST_MEMORY ? available : MOST_MEMORY;
    limit0.pl_rlimit[RLIMIT_RSS].rlim_max = memory;
    set(RLIMIT_MEMLOCK, memory / 3, memory);

    mutex_init(&limit0.pl_lock, MUTEX_DEFAULT, IPL_NONE);
    limit0.pl_corename = defcorename;
    limit0.pl_refcnt = 1;
}

void proc0_init() HAS_IT_ALONE
{
    proc *p = &proc0;

    mutex_init(&p->p_stmutex, MUTEX_DEFAULT, IPL_HIGH);
    mutex_init(&p->p_auxlock, MUTEX_DEFAULT, IPL_NONE);
    // The lock is an object of its own, not part of the record; for other processes release_rest
    // gives it back with mutex_obj_free.
    p->p_lock = mutex_obj_alloc(MUTEX_DEFAULT, IPL_NONE);
    rw_init(&p->p_reflock);
    cv_init(&p->p_waitcv, "wait");
    cv_init(&p->p_lwpcv, "lwpwait");

    p->p_lwps.push_front(&lwp0);
    allproc.push_front(p);
    pgrp0.pg_members.push_front(p);
    // Number 0 bypasses alloc_slot: the free queue starts at slot 1, so slot 0 is never handed
    // out.
    pid_table_enter_first(p, &lwp0, &pgrp0);
    if (p->p_emul->e_syscall_intern)
        p->p_emul->e_syscall_intern(p);

    p->p_cred = cred0 = kauth_cred_alloc();
    // Sets every limit to infinity first, so it has to come before uvm_init_limits or it would
    // wipe what that puts into limit0.
    init_limits();
    uvm_init_limits(p);
    uvmspace_init(&vmspace0, pmap_kernel(), VM_MIN_ADDRESS, VM_MAXUSER_ADDRESS, true);
    siginit(p);
    proc_initspecific(p);
}
