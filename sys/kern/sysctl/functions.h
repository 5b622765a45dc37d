/* The functions that create the subsystems' nodes when the system starts. */
#pragma once

#include <span>

struct sysctllog;

using sysctl_setup_function = void(sysctllog **);

extern "C" {
sysctl_setup_function sysctl_kern_setup, sysctl_hw_misc_setup, sysctl_coredump_setup,
    sysctl_proc_args_setup;
sysctl_setup_function sysctl_machdep_setup, sysctl_ddb_setup, sysctl_kern_device_setup,
    sysctl_kern_crypto_aes_setup, sysctl_kern_crypto_chacha_setup, sysctl_uvmmap_setup,
    sysctl_vm_setup, sysctl_hwbase_setup, sysctl_kernbase_setup, sysctl_uvmswap_setup,
    sysctl_sched_setup, sysctl_timecounter_setup, sysctl_pmf_setup, sysctl_evcnt_setup,
    sysctl_sched_4orq_setup, sysctl_hash_setup, sysctl_security_suser_setup,
    sysctl_security_orq44_setup, sysctl_select_setup, sysctl_kern_pipe_setup, sysctl_cnmagic_setup,
    sysctl_pty_setup, sysctl_pset_setup, sysctl_hw_devices_setup, sysctl_kern_ntptime_setup,
    sysctl_threadpool_setup, sysctl_interrupt_setup, sysctl_pool_setup,
    sysctl_security_securelevel_setup, sysctl_security_extensions_setup, sysctl_kern_veriexec_setup,
    sysctl_aio_init, mqueue_sysctl_init, selfdebug_crashme, nfs_sysctl_init, compat_sysctl_time,
    compat_sysctl_vfs, sysctl_net_bpf_setup, mfs_sysctl_setup, ffs_sysctl_setup, wapbl_sysctl_init;
}

extern const std::span<sysctl_setup_function *const> sysctl_setup_functions;
