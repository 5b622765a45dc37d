/*
 * The steps of start-up, in their order. Each belongs to the subsystem that it sets up, and
 * relies on all that stand before it.
 */
#pragma once

#include "abi/types.h"

struct cpu_info;

extern "C" {
void kernel_lock_init();
void once_init();
void todr_init();
void mi_cpu_init();
void kernconfig_lock_init();
void kthread_sysinit();
void devsw_init();
void evcnt_init();
void uvm_init();
void kcpuset_sysinit();
void prop_kern_init();
void ksyms_init();
void percpu_init();
void mutex_obj_init();
void radix_tree_init();
void pserialize_init();
void extent_init();

void sysctl_init();
void callout_startup();
void kauth_init();
void secmodel_init();
void spec_init();
void bpf_setops();
void ipi_sysinit();
void module_init();
void module_hook_init();

void bufinit();
void soinit();
void rnd_init();
void cprng_init();
void procinit();
void lwpinit();
void psref_init();
void signal_init();
void resource_init();
void proc0_init();
void lwp0_init();
void threadpools_init();
void uid_init();

void turnstile_init();
void sched_init();
void psets_init();
void cpufreq_init();
int mi_cpu_attach(cpu_info *);
void selsysinit(cpu_info *); /* called by it, as the next one */
void cache_cpu_init(cpu_info *);
void time_init();
void mbinit();
void iostat_init();
void module_start_unload_thread();
void config_init_mi();

void fstrans_init();
void vfsinit();
void lf_init();
void fd_sys_init();
void cwd_sys_init();
void kqueue_init();
void inittimecounter();
void ntp_init();
void tty_init();
void ttyldisc_init();
void bufinit2();
void dkwedge_init();
void pfil_init();
void ifinit1();
void soinit1();
void bufq_init();
void config_twiddle_init();
void pmf_init();

void rnd_init_softint();
void cprng_fast_init();
void ubc_init();
void mm_init();
void cpu_topology_init();
void initclocks();
void runq_init();
void synch_init();
void uvm_cpu_attach(cpu_info *);
void uvm_page_rebucket();
void config_twiddle_fn(void *);
void config_create_interruptthreads();
void ipi_percpu_init();
void futex_sys_init();
void vmem_rehash_start();
void exec_init(int first);
void veriexec_init();

void ifinit();
void lltableinit();
void domaininit(bool attach);
void ifinit_post();
void if_attachdomain();
void acct_init();
void pipe_init();
void ktrinit();
void procinit_sysctl();

void module_builtin_require_force();
void config_finalize();
void sysctl_finalize();
void config_create_mountrootthreads();
void inittodr(time_t from_root);

void uvm_swap_init();
void config_finalize_mountroot();

/* And the steps back, in cpu_reboot(). */
void vfs_shutdown();
void resettodr();
void dumpsys();
bool pmf_system_shutdown(int howto);

/* What goes on for ever after it: two threads, and the thread that ran main(). */
void uvm_pageout(void *);
void sched_sync(void *);
[[noreturn]] void uvm_scheduler();
}
