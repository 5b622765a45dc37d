/*
 * Whoever has nodes to create when the system starts stands here. The order is the order in
 * which nodes get their numbers where they ask for any.
 */
#include "kern/sysctl/functions.h"

/* clang-format off */
static sysctl_setup_function *const functions[] = {
    sysctl_machdep_setup,
    sysctl_kern_veriexec_setup,
    compat_sysctl_vfs,
    compat_sysctl_time,
    sysctl_kern_crypto_aes_setup,
    sysctl_kern_crypto_chacha_setup,
    sysctl_ddb_setup,
    nfs_sysctl_init,
    ffs_sysctl_setup,
    mfs_sysctl_setup,
    sysctl_uvmmap_setup,
    sysctl_vm_setup,
    sysctl_uvmswap_setup,
    sysctl_hw_misc_setup,
    sysctl_kern_setup,
    sysctl_hwbase_setup,
    sysctl_kernbase_setup,
    sysctl_kern_ntptime_setup,
    sysctl_pmf_setup,
    sysctl_sched_setup,
    selfdebug_crashme,
    sysctl_timecounter_setup,
    sysctl_threadpool_setup,
    sysctl_sched_4orq_setup,
    sysctl_evcnt_setup,
    sysctl_hash_setup,
    sysctl_interrupt_setup,
    sysctl_pool_setup,
    sysctl_aio_init,
    mqueue_sysctl_init,
    sysctl_kern_pipe_setup,
    sysctl_pset_setup,
    sysctl_select_setup,
    wapbl_sysctl_init,
    sysctl_net_bpf_setup,
    sysctl_security_suser_setup,
    sysctl_security_securelevel_setup,
    sysctl_security_extensions_setup,
    sysctl_security_orq44_setup,

    /* These ask for no number that programs know. */
    sysctl_kern_device_setup,
    sysctl_cnmagic_setup,
    sysctl_pty_setup,
    sysctl_hw_devices_setup,
    sysctl_proc_args_setup,
    sysctl_coredump_setup,
};
/* clang-format on */

constinit const std::span<sysctl_setup_function *const> sysctl_setup_functions = functions;
