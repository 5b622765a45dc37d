/*
 * What finished code calls and nobody has built yet. Each function refuses honestly:
 * with an error number where its callers can live with one, with a panic that names it
 * where they cannot. This file only ever shrinks.
 */
#include "abi/errno.h"
#include "arch/mips/atheros/platform.h"
#include "arch/mips/mips/intr.h"
#include "arch/mips/mips/trap.h"
#include "ddb/ddb.h"
#include "kern/alloc/kmem.h"
#include "kern/alloc/pool.h"
#include "kern/alloc/vmem.h"
#include "kern/alloc/vmem_impl.h"
#include "kern/auth/kauth.h"
#include "kern/buffer/buf.h"
#include "kern/descriptor/filedesc.h"
#include "kern/descriptor/proc_events.h"
#include "kern/device/device.h"
#include "kern/device/evcnt.h"
#include "kern/entropy/cprng.h"
#include "kern/entropy/rndsource.h"
#include "kern/exec/emul.h"
#include "kern/ipc/futex.h"
#include "kern/ksyms/ksyms.h"
#include "kern/module/module.h"
#include "kern/print/printf.h"
#include "kern/process/accounting.h"
#include "kern/process/exec.h"
#include "kern/process/exit.h"
#include "kern/process/fork.h"
#include "kern/process/kthread.h"
#include "kern/process/lwpctl.h"
#include "kern/sched/cpu.h"
#include "kern/sched/ipi.h"
#include "kern/sched/pcu.h"
#include "kern/sched/preempt.h"
#include "kern/sched/sched.h"
#include "kern/sched/softint.h"
#include "kern/sched/switch.h"
#include "kern/sched/xcall.h"
#include "kern/signal/signal.h"
#include "kern/start/assert.h"
#include "kern/start/start.h"
#include "kern/start/steps.h"
#include "kern/sync/sleepq.h"
#include "kern/time/ntp.h"
#include "kern/time/profclock.h"
#include "kern/time/ptimer.h"
#include "kern/time/ratecheck.h"
#include "kern/time/tc.h"
#include "kern/time/ticks.h"
#include "kern/time/timecounter.h"
#include "kern/trace/ktrace.h"
#include "kern/tty/tty.h"
#include "kern/vfs/cwd.h"
#include "kern/vfs/fstrans.h"
#include "kern/vfs/mountroot.h"
#include "kern/vfs/namei.h"
#include "kern/vfs/vnode.h"
#include "lib/libkern/humanize.h"
#include "libprop/prop.h"
#include "machine/cache_line.h"
#include "machine/direct_map.h"
#include "machine/ipl.h"
#include "machine/machdep.h"
#include "machine/thread.h"
#include "secmodel/orq44/orq44.h"
#include "secmodel/suser/suser.h"
#include "uvm/pmap/pmap.h"
#include "uvm/uvm_anon.h"
#include "uvm/uvm_aobj.h"
#include "uvm/uvm_device.h"
#include "uvm/uvm_fault.h"
#include "uvm/uvm_glue.h"
#include "uvm/uvm_km.h"
#include "uvm/uvm_loan.h"
#include "uvm/uvm_map.h"
#include "uvm/uvm_page.h"
#include "uvm/uvm_pdaemon.h"
#include "uvm/uvm_readahead.h"
#include "uvm/uvm_swap.h"
#include "uvm/uvm_ubc.h"
#include "uvm/uvm_vnode.h"
#include <bit>

/* clang-format off */

/*
 * Steps of main() whose subsystem is missing: there is nothing to set up. Whoever builds a
 * step deletes its line.
 */

/* Locks, threads and time. */
void todr_init() {}
void resettodr() {}
void threadpools_init() {}
void sched_init() {}
void psets_init() {}
void cpufreq_init() {}
void time_init() {}
void ntp_init() {}
void inittodr(time_t) {}

/* The kernel library. */
void prop_kern_init() {}
void ksyms_init() {}
void module_init() {}
void module_hook_init() {}
void module_start_unload_thread() {}
void module_builtin_require_force() {}

/* Memory. */
void ubc_init() {}
constinit int ubc_nwins = 0;
constinit int ubc_winshift = 0;
unsigned long buf_memcalc() { return 0; }
int buf_setvalimit(vsize_t) { return 0; }
void uvm_swap_init() {}

/* Processes, signals, descriptors. */
void signal_init() {}
void kqueue_init() {}
void futex_sys_init() {}
void acct_init() {}
void pipe_init() {}
void ktrinit() {}
void exec_init(int) {}

/* Security and randomness. */
void rnd_init() {}
void cprng_init() {}
void rnd_init_softint() {}
void cprng_fast_init() {}
void veriexec_init() {}

/* Devices, disks and terminals. */
void devsw_init() {}
void evcnt_init() {}
void iostat_init() {}
void config_init_mi() {}
void tty_init() { mutex_init(&tty_lock, MUTEX_DEFAULT, IPL_VM); }
void ttyldisc_init() {}
void dkwedge_init() {}
void config_twiddle_init() {}
void pmf_init() {}
bool pmf_system_shutdown(int) { return true; }
void cpu_dumpconf() {}
void dumpsys() {}
void mm_init() {}
void config_create_interruptthreads() {}
void config_finalize() {}
void config_create_mountrootthreads() {}
void config_finalize_mountroot() {}
void config_twiddle_fn(void *) {}

/* File systems. */
void spec_init() {}
void bufinit() {}
void fstrans_init() {}
void vfsinit() {}
void lf_init() {}
void cwd_sys_init() {}
void bufinit2() {}
void bufq_init() {}
void vfs_shutdown() {}

/* The network. */
void bpf_setops() {}
void soinit() {}
void mbinit() {}
void pfil_init() {}
void ifinit1() {}
void soinit1() {}
void ifinit() {}
void lltableinit() {}
void ifinit_post() {}
void if_attachdomain() {}
void domaininit(bool) {}

/* clang-format on */

/* Without a framework for modules, the models that no system can do without start by themselves. */
void module_init_class(modclass modules)
{
    if (modules != MODULE_CLASS_SECMODEL)
        return;
    suser_modinfo.mi_modcmd(MODULE_CMD_INIT, nullptr);
    secmodel_orq44_modinfo.mi_modcmd(MODULE_CMD_INIT, nullptr);
}

/* Start-up goes on without a root file system. */
int vfs_mountroot()
{
    return 0;
}

/* Nothing is paged out or written back, so the daemons for it end at once. */
void uvm_pageout(void *)
{
    kthread_exit(0);
}

void sched_sync(void *)
{
    kthread_exit(0);
}

void uvm_scheduler()
{
    printf("No program to run.\n");
    kern_reboot(HOWTO_HALT, nullptr);
}

constinit device *root_device = nullptr;
constinit dev_t rootdev = NODEV;
constinit time_t rootfstime = 0;

void setroot(device *, int) {}

const char *device_xname(device *)
{
    panic("device_xname");
}

bool device_is_a(device *, const char *)
{
    return false;
}

device *device_parent(device *)
{
    panic("device_parent");
}

prop_dictionary *device_properties(device *)
{
    panic("device_properties");
}

prop_number *prop_number_create_unsigned(std::uint64_t)
{
    return nullptr;
}

bool prop_dictionary_get_bool(prop_dictionary *, const char *, bool *)
{
    return false;
}

bool prop_dictionary_set(prop_dictionary *, const char *, void *)
{
    return false;
}

void prop_object_release(void *)
{
    panic("prop_object_release");
}

/* Nobody can list the counters; their owners count all the same. */
void evcnt_attach_dynamic(evcnt *, int, evcnt *, const char *, const char *) {}
void evcnt_attach_dynamic_nozero(evcnt *, int, evcnt *, const char *, const char *) {}

/* The early console stays. */
int com_arbus_cnattach(std::uint64_t, std::uint32_t)
{
    return ENXIO;
}

/* Any device tree will do while no driver exists. */
device *config_rootfound(const char *, void *)
{
    static char nothing;
    return reinterpret_cast<device *>(&nothing);
}

/* Nothing runs but the kernel. */
constinit krwlock exec_lock = {};
constinit const emul emul_quarix = {.e_name = "quarix"};

int acct_process(lwp *)
{
    return 0;
}

void md_child_return(lwp *)
{
    panic("md_child_return");
}

int cpu_lwp_setprivate(lwp *, void *)
{
    panic("cpu_lwp_setprivate");
}

/* clang-format off */
constinit int ktrace_on = 0;
constinit kmutex ktrace_lock = {};
void ktradref(proc *) { panic("ktradref"); }
void ktrderef(proc *) { panic("ktrderef"); }
void ktr_sysret(int, int, const std::int32_t *) {}
bool trace_is_enabled(const proc *) { return false; }

void ktr_csw(bool, bool, const syncobj *) { panic("ktr_csw"); }
int issignal(lwp *) { panic("issignal"); }
void postsig(int) { panic("postsig"); }
void signotify(lwp *) { panic("signotify"); }
void sigpend_discard(sigpend *) {}
void siginit(proc *) {}
sigacts *sigactsinit(proc *, int) { return nullptr; }
void sigactsfree(sigacts *) {}
void sigclearall(proc *, const sigset_t *, ksiginfo_queue *) {}
void ksiginfo_queue_drain(ksiginfo_queue *) {}
constinit sigset_t contsigmask = {};
void eventswitch(int, int, int) { panic("eventswitch"); }
void eventswitchchild(proc *, int, int) { panic("eventswitchchild"); }

/* Nobody handles signals, and the default for this one is to ignore it. */
void kpsignal(proc *, ksiginfo *ksi, void *)
{
    if (ksi->ksi_info._signo != SIGCHLD)
        panic("kpsignal");
}
void pgsignal(pgrp *, int, int) { panic("pgsignal"); }
void kpgsignal(pgrp *, ksiginfo *, void *, int) { panic("kpgsignal"); }
void killproc(proc *, const char *) { panic("killproc"); }
bool sig_restarts(proc *, int) { panic("sig_restarts"); }
int sigispending(lwp *, int) { panic("sigispending"); }

/* There are no units with registers to save, so all of them are always off. */
static void no_unit_save(lwp *) { panic("pcu_state_save"); }
static void no_unit_load(lwp *, unsigned) { panic("pcu_state_load"); }
static void no_unit_release(lwp *) {}
static constexpr pcu_ops no_fpu = {0, no_unit_save, no_unit_load, no_unit_release};
static constexpr pcu_ops no_dsp = {1, no_unit_save, no_unit_load, no_unit_release};
constinit const pcu_ops *const pcu_ops_md_defs[PCU_UNIT_COUNT] = {&no_fpu, &no_dsp};

/* Processes have no directory and no timers. */
cwdinfo *cwdinit() { return nullptr; }
void cwdshare(proc *) {}
void cwdfree(cwdinfo *) {}
void ptimers_free(proc *, int) { panic("ptimers_free"); }
void knote_proc_fork(proc *, proc *) { panic("knote_proc_fork"); }
void knote_proc_exit(proc *) { panic("knote_proc_exit"); }
void selsysinit(cpu_info *) {}
void cache_cpu_init(cpu_info *) {}
void fstrans_lwp_dtor(lwp *) {}
void futex_release_all_lwp(lwp *) { panic("futex_release_all_lwp"); }
/* clang-format on */

/* No program runs, so nothing comes from user mode. */
void trap_from_user(std::uint32_t status, std::uint32_t cause, vaddr_t vaddr, vaddr_t pc,
                    trapframe *tf)
{
    trap_fatal(status, cause, vaddr, pc, tf);
}

void ast()
{
    panic("ast");
}

int user_page_fault(vaddr_t, vm_prot_t)
{
    return EFAULT;
}

/* Virtual memory: nothing is mapped. */
constinit vmem *kmem_arena = nullptr;

/* No file and no device can be mapped: these pagers have no objects. */
constinit const uvm_pagerops uvm_vnodeops = {};
constinit const uvm_pagerops uvm_deviceops = {};
constinit const uvm_pagerops ubc_pager = {};

bool uvn_text_p(uvm_object *)
{
    panic("uvn_text_p");
}

void uvn_has_pages(uvm_object *, bool)
{
    panic("uvn_has_pages");
}

void uvn_markexec(uvm_object *)
{
    panic("uvn_markexec");
}

bool uvn_noexec_p(uvm_object *)
{
    panic("uvn_noexec_p");
}

void uvn_describe(uvm_object *, lwp *, kinfo_vmentry *)
{
    panic("uvn_describe");
}

int uvm_readahead(uvm_object *, voff_t, std::size_t)
{
    return 0;
}

int uvm_swap_get(vm_page *, int, int)
{
    return EIO;
}

void uvm_swap_free(int, int)
{
    panic("uvm_swap_free");
}

void uvm_swap_markbad(int, int)
{
    panic("uvm_swap_markbad");
}

void uvm_swap_undo_encryption(int, vaddr_t, int)
{
    panic("uvm_swap_undo_encryption");
}

void putiobuf(buf *)
{
    panic("putiobuf");
}

void vwakeup(buf *)
{
    panic("vwakeup");
}

void ubc_purge(uvm_object *)
{
    panic("ubc_purge");
}

vm_page *uvm_loanbreak(vm_page *)
{
    panic("uvm_loanbreak");
}

int uvm_loanbreak_anon(vm_anon *, uvm_object *)
{
    panic("uvm_loanbreak_anon");
}

bool uvm_swapisfull()
{
    return true;
}

/* No terminal takes output, and no process has one. */
constinit kmutex tty_lock = {};

int ttywait(tty *)
{
    panic("ttywait");
}

int tputchar(int, int, tty *)
{
    return -1;
}

int ttycheckoutq(tty *, int)
{
    return 0;
}

/* Panics go on without a debugger. */
constinit int db_active = 0;

/* Panics go on without a debugger. */
constinit int db_fromconsole = 0;
constinit int db_tee_msgbuf = 0;

void db_panic() {}

void db_putchar(int)
{
    panic("db_putchar");
}

void db_read_bytes(std::uintptr_t, std::size_t, char *)
{
    panic("db_read_bytes");
}

/* Without symbol tables an address is a number. */
void db_symstr(char *buffer, std::size_t size, std::uintptr_t address, int)
{
    snprintf(buffer, size, "%#zx", address);
}

int kdb_trap(unsigned, trapframe *)
{
    return 0;
}

void stacktrace_subr(std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t,
                     std::uint32_t, std::uint32_t, std::uint32_t, void (*print)(const char *, ...))
{
    print("no stack trace\n");
}

void cpu_Debugger()
{
    panic("cpu_Debugger");
}

int namei_simple_kernel(const char *, namei_simple_flags, vnode **)
{
    return ENOENT;
}

void vref(vnode *)
{
    panic("vref");
}

void vrele(vnode *)
{
    panic("vrele");
}

int VOP_REVOKE(vnode *, int)
{
    panic("VOP_REVOKE");
}

/* No disk can be opened, so nobody gets a vnode to use these on. */
vnode *opendisk(device *)
{
    return nullptr;
}

int vn_lock(vnode *, int)
{
    panic("vn_lock");
}

void vput(vnode *)
{
    panic("vput");
}

int VOP_IOCTL(vnode *, unsigned long, void *, int, kauth_cred *)
{
    return ENODEV;
}

int VOP_CLOSE(vnode *, int, kauth_cred *)
{
    return ENODEV;
}

void VOP_UNLOCK(vnode *)
{
    panic("VOP_UNLOCK");
}

/* No file is one of a file system. */
int VOP_ADVLOCK(vnode *, void *, int, flock *, int)
{
    return EOPNOTSUPP;
}

bool vn_is_revoked(const vnode *)
{
    panic("vn_is_revoked");
}

void vn_describe(const vnode *, bool, kinfo_file *)
{
    panic("vn_describe");
}

void knote_fdclose(unsigned)
{
    panic("knote_fdclose");
}

device *dkwedge_find_partition(device *, daddr_t, std::uint64_t)
{
    return nullptr;
}

int sys_execve(lwp *, const sys_execve_args *, register_t *)
{
    return ENOSYS;
}

void psignal(proc *, int)
{
    panic("psignal");
}

constinit unsigned coherency_unit = 32;

/* Nobody adds up what the pools hold. */
unsigned pool_totalpages()
{
    return 0;
}

unsigned pool_totalpages_locked()
{
    return 0;
}

constinit volatile unsigned uvm_extrapages = 0;

void uvm_kick_pdaemon() {}

void uvm_wait(const char *)
{
    panic("out of memory before the pagedaemon thread exists");
}

bool uvm_reclaimable()
{
    return false;
}

void uvm_pageout_done(int)
{
    panic("uvm_pageout_done");
}

krwlock *uvmpd_trylockowner(vm_page *)
{
    panic("uvmpd_trylockowner");
}

bool uvmpd_dropswap(vm_page *)
{
    panic("uvmpd_dropswap");
}

/* Numbers that only look random: nothing feeds them yet, and every start repeats them. */
constinit cprng_strong_t *kern_cprng = nullptr;

std::size_t cprng_fast(void *to, std::size_t length)
{
    static constinit std::uint32_t state = 1;
    for (std::size_t i = 0; i < length; i++) {
        state = state * 1664525 + 1013904223;
        static_cast<std::uint8_t *>(to)[i] = state >> 24;
    }
    return length;
}

std::size_t cprng_strong(cprng_strong_t *, void *to, std::size_t length, int)
{
    return cprng_fast(to, length);
}

int ksyms_getval(const char *, const char *, unsigned long *, int)
{
    return ENOENT;
}

/* Nobody traces. */
void ktr_mib(const int *, unsigned) {}
void ktr_mibio(int, int, const void *, std::size_t, int) {}
bool ktr_point(unsigned)
{
    return false;
}
void ktr_genio(int, int, const void *, std::size_t, int) {}
void ktr_geniov(int, int, const iovec *, std::size_t, int) {}

void rnd_add_data(rndsource *, const void *, std::uint32_t, std::uint32_t) {}
void rnd_add_uint32(rndsource *, std::uint32_t) {}
void rnd_attach_source(rndsource *, const char *, std::uint32_t, std::uint32_t) {}
void rndsource_setcb(rndsource *, void (*)(std::size_t, void *), void *) {}

/* The clock runs as fast as its counter says, and no program has timers or a profile. */
constinit std::int64_t time_adjtime = 0;
void itimers_realtime_changed() {}
void ntp_update_second(std::int64_t *, time_t *) {}
void ptimer_tick(lwp *, bool) {}

void addupc_intr(lwp *, vaddr_t)
{
    panic("addupc_intr");
}

int proc_find_locked(lwp *, proc **, pid_t)
{
    return ESRCH;
}
