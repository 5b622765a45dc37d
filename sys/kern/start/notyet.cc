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
#include "kern/auth/kauth.h"
#include "kern/device/device.h"
#include "kern/device/evcnt.h"
#include "kern/entropy/cprng.h"
#include "kern/entropy/rndsource.h"
#include "kern/ksyms/ksyms.h"
#include "kern/module/module.h"
#include "kern/print/printf.h"
#include "kern/process/exec.h"
#include "kern/process/fork.h"
#include "kern/process/kthread.h"
#include "kern/sched/cpu.h"
#include "kern/sched/preempt.h"
#include "kern/sched/sched.h"
#include "kern/sched/switch.h"
#include "kern/sched/xcall.h"
#include "kern/signal/signal.h"
#include "kern/start/assert.h"
#include "kern/start/start.h"
#include "kern/start/steps.h"
#include "kern/sync/sleepq.h"
#include "kern/time/tc.h"
#include "kern/time/ticks.h"
#include "kern/time/timecounter.h"
#include "kern/trace/ktrace.h"
#include "kern/tty/tty.h"
#include "kern/vfs/mountroot.h"
#include "kern/vfs/namei.h"
#include "kern/vfs/vnode.h"
#include "lib/libkern/humanize.h"
#include "libprop/prop.h"
#include "machine/cache_line.h"
#include "machine/ipl.h"
#include "machine/machdep.h"
#include "uvm/pmap/pmap.h"
#include "uvm/uvm_aobj.h"
#include "uvm/uvm_fault.h"
#include "uvm/uvm_km.h"
#include "uvm/uvm_loan.h"
#include "uvm/uvm_map.h"
#include "uvm/uvm_page.h"
#include "uvm/uvm_pdaemon.h"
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
void mi_cpu_init() {}
void kthread_sysinit() {}
void callout_startup() {}
void ipi_sysinit() {}
void threadpools_init() {}
void sched_rqinit() {}
void sched_init() {}
void psets_init() {}
void cpufreq_init() {}
void time_init() {}
void inittimecounter() {}
void ntp_init() {}
void cpu_topology_init() {}
void runq_init() {}
void synch_init() {}
void ipi_percpu_init() {}
int mi_cpu_attach(cpu_info *) { return 0; }
void inittodr(time_t) {}
void yield() {}

/* The kernel library. */
void prop_kern_init() {}
void ksyms_init() {}
void module_init() {}
void module_hook_init() {}
void module_start_unload_thread() {}
void module_builtin_require_force() {}
void module_init_class(modclass) {}

/* Memory. */
void extent_init() {}
void ubc_init() {}
void pmap_bootstrap() {}
void uvm_page_rebucket() {}
void vmem_rehash_start() {}
void uvm_swap_init() {}

/* Processes, signals, descriptors. */
void procinit() {}
void lwpinit() {}
void signal_init() {}
void resource_init() {}
void proc0_init() {}
void lwp0_init() {}
void uid_init() {}
void fd_sys_init() {}
void kqueue_init() {}
void futex_sys_init() {}
void acct_init() {}
void pipe_init() {}
void ktrinit() {}
void procinit_sysctl() {}
void exec_init(int) {}
int chgproccnt(uid_t, int) { return 0; }

/* Security and randomness. */
void kauth_init() {}
void secmodel_init() {}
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
void tty_init() {}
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

/* Start-up goes on without a first process and a root file system. */
int fork1(lwp *, int, int, void *, std::size_t, void (*)(void *), void *, register_t *)
{
    return 0;
}

proc *proc_find_raw(pid_t)
{
    return nullptr;
}

int vfs_mountroot()
{
    return 0;
}

/* The daemons that start-up creates are missing themselves; nobody else gets a thread. */
int kthread_create(int, int, cpu_info *, void (*function)(void *), void *, lwp **, const char *,
                   ...)
{
    return function == uvm_pageout || function == sched_sync ? 0 : ENOMEM;
}

void kthread_exit(int)
{
    panic("kthread_exit");
}

int kthread_join(lwp *)
{
    panic("kthread_join");
}

void uvm_pageout(void *)
{
    panic("uvm_pageout");
}

void sched_sync(void *)
{
    panic("sched_sync");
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

/* Processes and threads: there is one of each. */
constinit proc proc0 = {};
alignas(LWP_ALIGNMENT) constinit lwp lwp0 = {.l_cpu = &cpu_info_store, .l_proc = &proc0};
constinit kmutex proc_lock = {};
constinit krwlock exec_lock = {};
constinit list<proc, &proc::p_list> allproc;

extern "C" {
void lwp_startup(lwp *, lwp *);
vaddr_t ras_lookup(proc *, vaddr_t);
void softint_dispatch(lwp *, int);
}

void lwp_startup(lwp *, lwp *)
{
    panic("lwp_startup");
}

vaddr_t ras_lookup(proc *, vaddr_t)
{
    panic("ras_lookup");
}

void softint_dispatch(lwp *, int)
{
    panic("softint_dispatch");
}

/* One thread never waits, and nothing preempts it. */
/* clang-format off */
constinit const syncobj sched_syncobj = {};
constinit kcondvar lbolt = {{}, "lbolt"};
constinit int ktrace_on = 0;

bool kpreempt(std::uintptr_t) { return true; }
bool kpreempt_disabled() { return true; }
bool cpu_softintr_p() { return false; }
std::uint64_t lwp_pctr() { return 0; }
unsigned getticks() { return 0; }
void mi_switch(lwp *) { panic("mi_switch"); }
int mtsleep(const void *, int, const char *, int, kmutex *) { panic("mtsleep"); }
void wakeup(const void *) {}
int kpause(const char *, bool, int, kmutex *) { panic("kpause"); }
void lwp_lock(lwp *) { panic("lwp_lock"); }
bool lwp_trylock(lwp *) { panic("lwp_trylock"); }
bool lwp_locked(lwp *, kmutex *) { panic("lwp_locked"); }
kmutex *lwp_setlock(lwp *, kmutex *) { panic("lwp_setlock"); }
void lwp_unlock_to(lwp *, kmutex *) { panic("lwp_unlock_to"); }
void lwp_unsleep(lwp *, bool) { panic("lwp_unsleep"); }
int lwp_eprio(lwp *) { panic("lwp_eprio"); }
void sched_enqueue(lwp *) { panic("sched_enqueue"); }
void sched_resched_lwp(lwp *, bool) { panic("sched_resched_lwp"); }
void sched_setrunnable(lwp *) { panic("sched_setrunnable"); }
void sched_slept(lwp *) { panic("sched_slept"); }
void sched_wakeup(lwp *) { panic("sched_wakeup"); }
cpu_info *sched_takecpu(lwp *) { panic("sched_takecpu"); }
void callout_schedule(callout *, int) { panic("callout_schedule"); }
bool callout_halt(callout *, kmutex *) { panic("callout_halt"); }
void ktr_csw(bool, bool, const syncobj *) { panic("ktr_csw"); }
int issignal(lwp *) { panic("issignal"); }
bool sig_restarts(proc *, int) { panic("sig_restarts"); }
int sigispending(lwp *, int) { panic("sigispending"); }
xcall_ticket xc_broadcast(unsigned, xcfunc_t, void *, void *) { panic("xc_broadcast"); }
xcall_ticket xc_unicast(unsigned, xcfunc_t, void *, void *, cpu_info *) { panic("xc_unicast"); }
void xc_wait(xcall_ticket) { panic("xc_wait"); }
void xc_barrier(unsigned) { panic("xc_barrier"); }
unsigned xc_encode_ipl(int) { panic("xc_encode_ipl"); }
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
constinit vm_map *kernel_map = nullptr;
alignas(512) constinit pmap_segtab pmap_kern_segtab = {};

int uvm_fault_internal(vm_map *, vaddr_t, vm_prot_t, int)
{
    return EFAULT;
}

pt_entry_t *pmap_pte_lookup(pmap *, vaddr_t)
{
    return nullptr;
}

constinit pmap kernel_pmap_store = {};

/* No file, no anonymous memory and no swap: these pagers have no objects. */
constinit const uvm_pagerops uvm_vnodeops = {};
constinit const uvm_pagerops aobj_pager = {};

bool uvn_text_p(uvm_object *)
{
    panic("uvn_text_p");
}

void uvn_has_pages(uvm_object *, bool)
{
    panic("uvn_has_pages");
}

void uao_dropswap(uvm_object *, std::uint64_t)
{
    panic("uao_dropswap");
}

void ubc_purge(uvm_object *)
{
    panic("ubc_purge");
}

vm_page *uvm_loanbreak(vm_page *)
{
    panic("uvm_loanbreak");
}

bool uvm_swapisfull()
{
    return true;
}

/* Nobody gets memory back from its users: what is gone is gone until it is freed. */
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

/* Pages are not mapped, so nobody uses them through a mapping. */
bool pmap_clear_modify(vm_page *)
{
    return false;
}

bool pmap_clear_reference(vm_page *)
{
    return false;
}

bool pmap_is_referenced(vm_page *)
{
    return false;
}

void pmap_zero_page(uvm_paddr_t)
{
    panic("pmap_zero_page");
}

void pmap_copy_page(uvm_paddr_t, uvm_paddr_t)
{
    panic("pmap_copy_page");
}

vaddr_t pmap_map_poolpage(uvm_paddr_t)
{
    panic("pmap_map_poolpage");
}

uvm_paddr_t pmap_unmap_poolpage(vaddr_t)
{
    panic("pmap_unmap_poolpage");
}

bool emulate_dirty_bit(vaddr_t, bool)
{
    return false;
}

vm_map *uvm_km_suballoc(vm_map *, vaddr_t *, vaddr_t *, vsize_t, int, bool, vm_map *)
{
    return nullptr;
}

int uvm_map(vm_map *, vaddr_t *, vsize_t, uvm_object *, voff_t, vsize_t, uvm_flag_t)
{
    return ENOMEM;
}

vmem *vmem_xcreate(const char *, vmem_addr_t, vmem_size_t, vmem_size_t, vmem_ximport_t *,
                   vmem_release_t *, vmem *, vmem_size_t, unsigned, int)
{
    return nullptr; /* vmem_alloc() then has nothing to give */
}

int vmem_alloc(vmem *, vmem_size_t, unsigned, vmem_addr_t *)
{
    return ENOMEM;
}

void vmem_free(vmem *, vmem_addr_t, vmem_size_t)
{
    panic("vmem_free");
}

vmem_size_t vmem_size(vmem *, int)
{
    return 0;
}

/* The clock ticks, and nobody counts. */

void initclocks()
{
    cpu_initclocks();
}

void hardclock(clockframe *) {}
void tc_init(timecounter *) {}

/* Time stands still. */
constinit int hz = 100;

constinit volatile time_t time_second = 0;

void binuptime(bintime *now)
{
    *now = {};
}

void getnanouptime(timespec *now)
{
    *now = {};
}

void getnanotime(timespec *now)
{
    *now = {};
}

/* No terminal takes output. */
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

void vrele(vnode *)
{
    panic("vrele");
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

void proc_sesshold(session *)
{
    panic("proc_sesshold");
}

void proc_sessrele(session *)
{
    panic("proc_sessrele");
}

constinit unsigned coherency_unit = 32;

/*
 * The first allocator: blocks of powers of two, aligned to their size, from one static
 * arena. A returned block serves the next request for its size.
 */
static constexpr unsigned FIRST_ORDERS = 23;
alignas(8192) static char first_arena[4 << 20];
static constinit std::size_t first_arena_used = 0;
static constinit void *first_free[FIRST_ORDERS] = {};

static unsigned first_order(std::size_t size)
{
    return std::bit_width((size < 8 ? 8 : size) - 1);
}

static void *first_alloc(std::size_t size, unsigned flags)
{
    unsigned order = first_order(size);
    spl_guard guard(IPL_HIGH);

    if (order < FIRST_ORDERS) {
        if (void *p = first_free[order]) {
            first_free[order] = *static_cast<void **>(p);
            return p;
        }
        std::size_t block = std::size_t{1} << order;
        std::size_t start = (first_arena_used + block - 1) & -block;
        if (start + block <= sizeof(first_arena)) {
            first_arena_used = start + block;
            return first_arena + start;
        }
    }
    if (!(flags & KM_NOSLEEP))
        panic("first_alloc: no memory for %zu bytes", size);
    return nullptr;
}

void *kmem_intr_alloc(std::size_t size, unsigned flags)
{
    KASSERT(size > 0);
    return first_alloc(size, flags);
}

void *kmem_intr_zalloc(std::size_t size, unsigned flags)
{
    void *p = kmem_intr_alloc(size, flags);
    return p ? __builtin_memset(p, 0, size) : nullptr;
}

void kmem_intr_free(void *p, std::size_t size)
{
    unsigned order = first_order(size);
    spl_guard guard(IPL_HIGH);
    *static_cast<void **>(p) = first_free[order];
    first_free[order] = p;
}

void *kmem_alloc(std::size_t size, unsigned flags)
{
    return kmem_intr_alloc(size, flags);
}

void *kmem_zalloc(std::size_t size, unsigned flags)
{
    return kmem_intr_zalloc(size, flags);
}

void kmem_free(void *p, std::size_t size)
{
    kmem_intr_free(p, size);
}

/* Pools on it keep nothing back: every object is constructed anew. */
void pool_init(pool *pp, std::size_t size, unsigned align, unsigned, unsigned, const char *wchan,
               pool_allocator *, int)
{
    *pp = {};
    pp->pr_size = size > align ? size : align;
    pp->pr_wchan = wchan;
}

void *pool_get(pool *pp, unsigned flags)
{
    void *item = first_alloc(pp->pr_size, flags);
    return item && (flags & PR_ZERO) ? __builtin_memset(item, 0, pp->pr_size) : item;
}

void pool_put(pool *pp, void *item)
{
    kmem_intr_free(item, pp->pr_size);
}

struct pool_cache {
    pool pc_pool;
    int (*pc_ctor)(void *, void *, unsigned);
    void (*pc_dtor)(void *, void *);
    void *pc_arg;
};

pool_cache *pool_cache_init(std::size_t size, unsigned align, unsigned, unsigned flags,
                            const char *wchan, pool_allocator *allocator, int ipl,
                            int (*ctor)(void *, void *, unsigned), void (*dtor)(void *, void *),
                            void *argument)
{
    auto *cache = static_cast<pool_cache *>(first_alloc(sizeof(pool_cache), KM_SLEEP));
    pool_init(&cache->pc_pool, size, align, 0, flags, wchan, allocator, ipl);
    cache->pc_ctor = ctor;
    cache->pc_dtor = dtor;
    cache->pc_arg = argument;
    return cache;
}

void pool_cache_destroy(pool_cache *cache)
{
    kmem_intr_free(cache, sizeof(pool_cache));
}

void *pool_cache_get_paddr(pool_cache *cache, unsigned flags, std::uint64_t *)
{
    void *object = pool_get(&cache->pc_pool, flags);
    if (object && cache->pc_ctor && cache->pc_ctor(cache->pc_arg, object, flags)) {
        pool_put(&cache->pc_pool, object);
        return nullptr;
    }
    return object;
}

void pool_cache_put_paddr(pool_cache *cache, void *object, std::uint64_t)
{
    if (cache->pc_dtor)
        cache->pc_dtor(cache->pc_arg, object);
    pool_put(&cache->pc_pool, object);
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

constinit int ncpu = 1;
constinit int ncpuonline = 1;
constinit std::int64_t cpu_counts[CPU_COUNT_MAX] = {};

void cpu_count(unsigned counter, std::int64_t delta)
{
    curcpu()->ci_data.cpu_counts[counter] += delta;
}

void cpu_count_sync(bool)
{
    __builtin_memcpy(cpu_counts, curcpu()->ci_data.cpu_counts, sizeof(cpu_counts));
}

int ksyms_getval(const char *, const char *, unsigned long *, int)
{
    return ENOENT;
}

/* Nobody traces, and there are no credentials: only the kernel itself may do what is asked. */
void ktr_mib(const int *, unsigned) {}
void ktr_mibio(int, int, const void *, std::size_t, int) {}

int kauth_authorize_system(kauth_cred *, int, int, void *, void *, void *)
{
    return EPERM;
}

void rnd_add_data(rndsource *, const void *, std::uint32_t, std::uint32_t) {}
void rnd_add_uint32(rndsource *, std::uint32_t) {}
void rnd_attach_source(rndsource *, const char *, std::uint32_t, std::uint32_t) {}
