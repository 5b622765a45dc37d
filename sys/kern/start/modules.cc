/* The modules of this kernel, in the order in which those of one class are initialised. */
#include "kern/module/module_impl.h"

#include "compat/common/modules.h"
#include "crypto/aes/aes.h"
#include "crypto/aes/aes_ccm.h"
#include "crypto/blake2/blake2s.h"
#include "crypto/chacha/chacha.h"
#include "dev/clockctl.h"
#include "dev/console/consdev.h"
#include "dev/disk/driver.h"
#include "dev/pci/pci.h"
#include "dev/scsi/bus.h"
#include "dev/sysmon/sysmon.h"
#include "io/aio/aio.h"
#include "io/ipc/ksem.h"
#include "io/ipc/mqueue.h"
#include "kern/exec/core/core.h"
#include "kern/exec/exec.h"
#include "kern/trace/ptrace/ptrace.h"
#include "net/capture/capture.h"
#include "net/capture/filter.h"
#include "net/interface/loop.h"
#include "nfs/mount.h"
#include "secmodel/extensions/extensions.h"
#include "secmodel/orq44/orq44.h"
#include "secmodel/securelevel/securelevel.h"
#include "secmodel/suser/suser.h"
#include "ufs/ffs/mount.h"
#include "ufs/mfs/mfs.h"
#include "ufs/ufs/lifecycle.h"
#include "vfs/buffer/bufq.h"
#include "vfs/journal/wapbl.h"

// An entry's place matters only against others of its own class: moving a line past a module of
// another class changes nothing, while swapping two of one class swaps their initialisation. The
// table holds addresses, so every module named here must be linked into the kernel, and a name
// without a definition fails at link time. Being constinit, the list is complete before any code
// runs and needs no constructor.
static constinit const modinfo *const modules[] = {
    /* clang-format off */
    &cons_modinfo,
    &scsi_subr_modinfo,
    &pci_modinfo,
    &compat_util_modinfo,
    &compat_43_modinfo,
    &compat_sysctl_09_43_modinfo,
    &compat_50_modinfo,
    &compat_60_modinfo,
    &compat_70_modinfo,
    &compat_80_modinfo,
    &compat_90_modinfo,
    &aes_ccm_modinfo,
    &aes_modinfo,
    &chacha_modinfo,
    &blake2s_modinfo,
    &sysmon_modinfo,
    &sysmon_wdog_modinfo,
    &nfs_modinfo,
    &ffs_modinfo,
    &mfs_modinfo,
    &ufs_modinfo,
    &bufq_disksort_modinfo,
    &bufq_fcfs_modinfo,
    &bufq_priocscan_modinfo,
    &exec_elf32_modinfo,
    &exec_script_modinfo,
    &coredump_modinfo,
    &aio_modinfo,
    &mqueue_modinfo,
    &ptrace_modinfo,
    &ptrace_common_modinfo,
    &ksem_modinfo,
    &wapbl_modinfo,
    &clockctl_modinfo,
    &dk_subr_modinfo,
    &bpf_modinfo,
    &bpf_filter_modinfo,
    &if_loop_modinfo,
    &suser_modinfo,
    &securelevel_modinfo,
    &extensions_modinfo,
    &secmodel_orq44_modinfo,
    /* clang-format on */
};

// The array is static, so other files reach the list through this span. Its length comes from the
// array type, so adding or removing a line above needs no count to be kept in step.
constinit const std::span<const modinfo *const> builtin_modules = modules;
