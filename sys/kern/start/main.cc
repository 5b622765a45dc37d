/*
 * The machine-independent start of the kernel, on the boot CPU, as thread 0 of process 0.
 *
 * The order of the steps is what the subsystems agree on: each may use whatever was set up
 * before it and nothing that comes later.
 */
#include "ddb/command/basic.h"
#include "dev/disk/disklabel.h"
#include "dev/disk/wedge.h"
#include "dev/mem.h"
#include "dev/power/pmf.h"
#include "dev/random/random.h"
#include "dev/root/root.h"
#include "dev/switch/devsw.h"
#include "dev/tree/device.h"
#include "dev/tree/iostat.h"
#include "dev/tree/startup.h"
#include "io/descriptor/event.h"
#include "io/descriptor/filedesc.h"
#include "io/mbuf/mbuf.h"
#include "io/pipe/pipe.h"
#include "io/socket/domain.h"
#include "io/socket/socket.h"
#include "io/tty/ldisc.h"
#include "kern/alloc/extent.h"
#include "kern/alloc/vmem.h"
#include "kern/auth/kauth.h"
#include "kern/base/evcnt.h"
#include "kern/base/system.h"
#include "kern/base/vm_param.h"
#include "kern/cpu/cpu.h"
#include "kern/cpu/cpufreq.h"
#include "kern/cpu/cpuset.h"
#include "kern/cpu/ipi.h"
#include "kern/entropy/cprng.h"
#include "kern/entropy/pool.h"
#include "kern/exec/exec.h"
#include "kern/futex/futex.h"
#include "kern/hook/hooks.h"
#include "kern/hook/module.h"
#include "kern/ksyms/ksyms.h"
#include "kern/module/hook.h"
#include "kern/print/kprintf.h"
#include "kern/print/msgbuf.h"
#include "kern/process/accounting.h"
#include "kern/process/identity/cred.h"
#include "kern/process/identity/uidinfo.h"
#include "kern/process/life/fork.h"
#include "kern/process/life/pidtable.h"
#include "kern/process/limits/limits.h"
#include "kern/process/limits/pstats.h"
#include "kern/process/proc.h"
#include "kern/sched/preempt.h"
#include "kern/sched/pset.h"
#include "kern/sched/sched.h"
#include "kern/sched/switch.h"
#include "kern/signal/signal.h"
#include "kern/start/init.h"
#include "kern/start/start.h"
#include "kern/sync/biglock.h"
#include "kern/sync/kernconfig.h"
#include "kern/sync/mutex.h"
#include "kern/sync/once.h"
#include "kern/sync/percpu.h"
#include "kern/sync/pserialize.h"
#include "kern/sync/psref.h"
#include "kern/sync/turnstile.h"
#include "kern/sysctl/sysctl.h"
#include "kern/thread/kthread.h"
#include "kern/thread/life.h"
#include "kern/thread/lwp.h"
#include "kern/thread/threadpool.h"
#include "kern/time/clock/ntp.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/clock/timecounter.h"
#include "kern/time/clock/todr.h"
#include "kern/time/timer/callout.h"
#include "kern/time/timer/itimer.h"
#include "kern/trace/ktrace.h"
#include "libc/gen/radix_tree.h"
#include "libprop/prop.h"
#include "machine/cpu_counter.h"
#include "machine/machdep.h"
#include "net/capture/tap.h"
#include "net/ethernet/ether.h"
#include "net/ethernet/lltable.h"
#include "net/interface/if.h"
#include "net/interface/pfil.h"
#include "secmodel/secmodel.h"
#include "uvm/glue.h"
#include "uvm/page/page.h"
#include "uvm/page/pdaemon.h"
#include "uvm/pager/buf.h"
#include "uvm/pager/swap.h"
#include "uvm/pager/ubc.h"
#include "uvm/uvm.h"
#include "vfs/buffer/bufq.h"
#include "vfs/file/advlock.h"
#include "vfs/mount/fstrans.h"
#include "vfs/mount/root.h"
#include "vfs/name/cwd.h"
#include "vfs/veriexec/veriexec.h"
#include "vfs/vnode/spec.h"
#include "vfs/vnode/syncer.h"
#include "vfs/vnode/vnode.h"
#ifdef KERNEL_TESTS
#include "kern/test/memfs.h"
#include "kern/test/runner.h"
#endif
#ifdef PACKET_PORTS
#include "arch/mips/atheros/wire.h"
#endif

// Both limits are only raised: a larger value that is already set stays.
static void set_limits()
{
    /* A vnode with what hangs on it takes some 2 KiB. */
    int vnodes = calc_cache_size(vmem_size(kmem_arena, VMEM_ALLOC | VMEM_FREE), 10, 60) / 2048;
    if (vnodes > desiredvnodes)
        desiredvnodes = vnodes;

    constexpr std::uint64_t GIB = std::uint64_t{1} << 30;
    // A machine with 4 GiB gets 10000 files, one with 16 GiB 20000. Below 1 GiB the 0 leaves
    // maxfiles alone. GIB has 64 bits because 16 GiB does not fit in 32.
    unsigned files = ptoa(physmem) >= 16 * GIB ? 20000 : ptoa(physmem) >= GIB ? 10000 : 0;
    if (files > maxfiles)
        maxfiles = files;
}

/* From nothing to memory, output and the report of what machine this is. */
static void start_foundations()
{
    // The console comes first, so that whatever goes wrong in the later steps can be printed.
    consinit();
    kernel_lock_init();
    once_init();
    todr_init();
    mi_cpu_init();
    kernconfig_lock_init();
    kthread_sysinit();
    devsw_init();
    evcnt_init();
    uvm_init();
    kcpuset_sysinit();
    prop_kern_init();
    ksyms_init();
    kprintf_init();
    percpu_init();
    mutex_obj_init();
    radix_tree_init();
    pserialize_init();
    extent_init();
    cpu_startup();

    sysctl_init();
    callout_startup();
    kauth_init();
    secmodel_init();
    spec_init();
    bpf_setops();
    ipi_sysinit();
    module_init();
    module_hook_init();
    // Modules start class by class, each when its subsystem is ready: security models here after
    // secmodel_init(), buffer queues after bufq_init(), drivers after pmf_init(), and the
    // remaining ones from main().
    module_init_class(MODULE_CLASS_SECMODEL);
}

static void start_processes_and_scheduler()
{
    bufinit();
    soinit();
    rnd_init();
    cprng_init();
    procinit();
    lwpinit();
    psref_init();
    signal_init();
    resource_init();
    proc0_init();
    // Process 0 and its thread share one descriptor table, built in the static filedesc0.
    proc0.p_fd = lwp0.l_fd = fd_init(&filedesc0);
    lwp0_init();

    // Stays off until start_hardware() has the clock and the run queues going; kpreempt_enable()
    // there is the other half of this call.
    kpreempt_disable();
    threadpools_init();
    uid_init();
    // Process 0 was not made by a fork, so it is counted for user 0 by hand, once uid_init() has
    // run.
    chgproccnt(0, 1);

    sched_rqinit();
    turnstile_init();
    sleeptab_init(sleeptab);
    sched_init();
    psets_init();
    cpufreq_init();
    // The boot CPU joins only after run queues, turnstiles and sleep queues are set up. The result
    // is used by the assertion alone, hence maybe_unused.
    [[maybe_unused]] int error = mi_cpu_attach(curcpu());
    KASSERT(error == 0);

    time_init();
    mbinit();
    iostat_init();
    loginit();
    module_start_unload_thread();
    config_init_mi();
}

static void start_files_and_drivers()
{
    // Before vfsinit() and fd_sys_init(), so that these start with the raised limits.
    set_limits();
    fstrans_init();
    vfsinit();
    lf_init();
    fd_sys_init();
    cwd_sys_init();
    kqueue_init();
    inittimecounter();
    ntp_init();
    tty_init();
    db_kill_init();
    ttyldisc_init();
    // The second part of what bufinit() began. Sockets and interfaces also start in pieces,
    // soinit() before soinit1() and ifinit1() before ifinit(), so such calls cannot be merged or
    // swapped freely.
    bufinit2();
    dkwedge_init();
    pfil_init();
    ifinit1();
    etherinit();
    soinit1();
    bufq_init();
    module_init_class(MODULE_CLASS_BUFQ);
    config_twiddle_init();
    pmf_init();
    module_init_class(MODULE_CLASS_DRIVER);
}

/* Ends with the clock running and threads taking turns. */
static void start_hardware()
{
    // Printed only if silence was asked for and verbose output was not.
    if ((boothowto & (HOWTO_VERBOSE | HOWTO_SILENT)) == HOWTO_SILENT)
        printf_nolog("Detecting hardware...");

    cpu_configure();
    rnd_init_softint();
    cprng_fast_init();
    random_device_init();
    ubc_init();
    mm_init();
    cpu_topology_init();
    initclocks();
    // Code that tests cold takes this as the end of early startup, so it has to follow
    // initclocks().
    cold = 0;

    // The update reads and writes the flags in two steps, and the clock already runs: no scheduler
    // interrupt may come between.
    int s = splsched();
    curcpu()->ci_schedstate.spc_flags |= SPCF_RUNNING;
    splx(s);

    runq_init();
    synch_init();
    uvm_cpu_attach(curcpu());
    uvm_page_rebucket();
    mp_online = true;
    config_twiddle_fn(nullptr);
    config_create_interruptthreads();
    ipi_percpu_init();
    futex_sys_init();

    kpreempt_enable();
    // Gives the threads created so far a turn, now that switching works.
    yield();
    vmem_rehash_start();
    exec_init(1);
    veriexec_init();
}

static void start_network_and_accounting()
{
    // Interrupts up to this level wait until interfaces and protocol domains are both there and
    // joined.
    int s = splvm();
    ifinit();
    lltableinit();
    domaininit(true);
    ifinit_post();
    if_attachdomain();
    splx(s);

    acct_init();
    pipe_init();
    ktrinit();
    procinit_sysctl();
}

static void create_init()
{
    // The new process enters start_init() and sleeps there until release_init(), so it can be
    // created long before there is a root file system.
    if (fork1(&lwp0, {.entry = {.function = start_init}}, nullptr) != 0)
        panic("fork init");
    mutex_guard guard(proc_lock);
    // Relies on the fork above having received pid 1. Another process forked earlier would take
    // that number.
    initproc = proc_find_raw(1);
}

static void mount_root()
{
    for (;;) {
        domountroothook(root_device);
        int error = vfs_mountroot();
        if (error == 0)
            break;
        // Failure is not final: setroot() chooses another device, with partition 0 as the default
        // if no root device is known, and the hooks run again for it. That is why they are
        // destroyed only after the loop. start_init() reads HOWTO_ASKNAME as well.
        printf("cannot mount root, error = %d\n", error);
        boothowto |= HOWTO_ASKNAME;
        setroot(root_device, rootdev == NODEV ? 0 : DISKPART(rootdev));
    }
    mountroothook_destroy();
}

/* The images for tests ask nobody: without a setting their root is in memory. */
static void find_root()
{
#ifdef KERNEL_TESTS
    if (!rootspec) {
        mount_test_root();
        return;
    }
#endif
#ifdef PACKET_PORTS
    wire_attach_devices();
#endif
    cpu_rootconf();
    cpu_dumpconf();
    mount_root();
}

/* Only now is it known what time it is; until here everything ran at a time of its own. */
static void reset_start_times()
{
    {
        // Locks are taken from the outside in: proc_lock for the list, p_lock for the threads of a
        // process, and the thread's own lock for its times.
        mutex_guard guard(proc_lock);
        for (proc &p : allproc) {
            KASSERT_TEXT((p.p_flag & PK_MARKER) == 0, "(p->p_flag & PK_MARKER) == 0");
            mutex_guard process_guard(*p.p_lock);
            getmicrouptime(&p.p_stats->p_start);
            for (lwp &l : p.p_lwps) {
                lwp_lock(&l);
                // The time run so far is dropped and the current stretch begins now, so nothing
                // from before the clock was set is charged.
                l.l_rtime = 0;
                l.l_stime = cpu_counter32();
                lwp_unlock(&l);
            }
        }
    }
    // inittodr() may have moved time_second far ahead; without this the distance to the old value
    // would look like elapsed time.
    curcpu()->ci_schedstate.spc_lastmod = time_second;
}

static void create_daemon(int priority, void (*function)(void *), const char *name,
                          const char *complaint)
{
    // The name goes through "%s", so a percent sign in it is not taken as a format. A daemon that
    // cannot be created stops the boot.
    if (kthread_create({.function = function, .priority = priority, .flags = KTHREAD_MPSAFE},
                       nullptr, "%s", name))
        panic("%s", complaint);
}

void main()
{
    [[maybe_unused]] cpu_info *ci = &cpu_info_store;
    KASSERT(ci == curcpu());
    // No switch has put thread 0 on the CPU, so the mark that it runs is set by hand.
    lwp0.l_pflag |= LP_RUNNING;

    start_foundations();
    start_processes_and_scheduler();
    start_files_and_drivers();
    start_hardware();
    start_network_and_accounting();

    // Before the remaining modules and the drivers' last steps, so that none of them can take pid
    // 1.
    create_init();
    module_init_class(MODULE_CLASS_ANY);
    module_builtin_require_force();
    config_finalize();
    sysctl_finalize();
    find_root();
    config_create_mountrootthreads();
    yield();
    // Needs the root to be mounted, since rootfstime is what the clock chip's time is compared
    // with. reset_start_times() has to follow, as it stores the corrected time.
    inittodr(rootfstime);
    reset_start_times();

    // Swap is set up before the page daemon starts, which may want to page out to it.
    uvm_swap_init();
    create_daemon(PRI_XCALL - schedppq, uvm_pageout, "pgdaemon", "fork pagedaemon");
    create_daemon(SYNCER_PRIORITY, sched_sync, "ioflush", "fork syncer");
    config_finalize_mountroot();

#ifdef KERNEL_TESTS
    ktest_main();
#endif
    // Root, clock, swap and daemons are in place, so the first program may run. Anything user
    // programs depend on belongs above this call.
    release_init();
    // Thread 0 has finished the boot and goes on in here; no step of the start may be put after
    // it.
    uvm_scheduler();
}
