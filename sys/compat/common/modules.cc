/*
 * Switches support for programs of earlier releases on and off, one module per release, by adding
 * system calls and setting hooks. Each modcmd function hands the tables of its release to
 * change_release, which goes to begin_release or end. In both directions the packages of calls go
 * first, because they can fail, and the hooks follow only when all packages have succeeded. A
 * module is thus either wholly there or not at all. All of this runs with kernconfig held.
 */
#include "compat/common/modules.h"
#include "abi/errno.h"
#include "compat/common/hooks.h"
#include "compat/common/routes.h"
#include "dev/clockctl.h"
#include "dev/pty/ptm.h"
#include "dev/random/random.h"
#include "io/socket/local/unpcb.h"
#include "io/socket/old_hooks.h"
#include "io/tty/tty.h"
#include "kern/base/assert.h"
#include "kern/module/module_impl.h"
#include "net/interface/ioctl/old_requests.h"
#include "uvm/swap/hooks.h"
#include <span>

/* A hook with the module's function for it, or whatever else is switched on and off. */
struct compat_hook {
    // These pointer types cannot say that kernconfig must be held. The functions that call through
    // them, begin_release and end, require it instead.
    void (*set)();
    void (*unset)();
};

// Hook and function are template arguments, so the lambdas capture nothing, convert to plain
// pointers and can stand in constant tables.
template <auto &hook, auto function>
constexpr compat_hook hook_for = {[]() REQUIRES(kernconfig) { hook.set(function); },
                                  []() REQUIRES(kernconfig) { hook.unset(); }};

// The spans only refer to the static tables below, so a temporary release is enough for one
// command. Either may be empty, and its loop then does nothing.
struct compat_release {
    std::span<const syscall_patch *const> packages;
    std::span<const compat_hook> hooks;
};

// Adds the packages from the given index to the last. On an error it removes those that this call
// added and leaves the ones below the index alone.
static int add_calls(const compat_release &release, std::size_t from) REQUIRES(kernconfig)
{
    for (std::size_t i = from; i < release.packages.size(); i++)
        if (int error = syscall_establish(nullptr, release.packages[i])) {
            // The package that failed is not removed, as it was never established: a failure at 2,
            // begun from 0, takes away 1 and then 0.
            while (i-- > from)
                syscall_disestablish(nullptr, release.packages[i]);
            return error;
        }
    return 0;
}

static int begin_release(const compat_release &release) REQUIRES(kernconfig)
{
    if (int error = add_calls(release, 0))
        return error;
    // Setting a hook cannot fail, so nothing after this point needs to be undone.
    for (const compat_hook &hook : release.hooks)
        hook.set();
    return 0;
}

/* While a program is in one of the calls, the module stays as it was. */
static int end(const compat_release &release) REQUIRES(kernconfig)
{
    // Packages go in the reverse of the order in which they came.
    for (std::size_t i = release.packages.size(); i-- > 0;)
        if (int error = syscall_disestablish(nullptr, release.packages[i])) {
            // The package that refused is still established, so only those after it come back: if
            // number 1 of four refuses, 3 and 2 are already gone and are added again from 2. Their
            // numbers are expected to be free still, as kernconfig was held throughout.
            const int again [[maybe_unused]] = add_calls(release, i + 1);
            KASSERT(again == 0);
            return error;
        }
    // The hooks go last, so a refused unload has not touched them.
    for (const compat_hook &hook : release.hooks)
        hook.unset();
    return 0;
}

// Commands other than these two get ENOTTY and change nothing.
static int change_release(const compat_release &release, modcmd_t command) REQUIRES(kernconfig)
{
    switch (command) {
    case MODULE_CMD_INIT:
        return begin_release(release);
    case MODULE_CMD_FINI:
        return end(release);
    default:
        return ENOTTY;
    }
}

// The order counts for the test of a failed load, which occupies a number of the last package so
// that the others must be rolled back.
static constexpr const syscall_patch *calls_43[] = {
    kern_exit_43_syscalls, kern_info_43_syscalls,     kern_resource_43_syscalls,
    kern_sig_43_syscalls,  uipc_syscalls_43_syscalls, vfs_syscalls_43_syscalls,
    vm_43_syscalls,
};
static constexpr const syscall_patch *calls_50[] = {
    kern_50_syscalls,
    kern_time_50_syscalls,
    kern_select_50_syscalls,
    vfs_syscalls_50_syscalls,
};
static constexpr const syscall_patch *calls_60[] = {compat_60_syscalls, kern_sa_60_syscalls};
static constexpr const syscall_patch *calls_90[] = {vfs_syscalls_90_syscalls};

static constexpr compat_hook hooks_43[] = {
    hook_for<tty_ttioctl_43_hook, compat_43_ttioctl>,
    hook_for<if_cvtcmd_43_hook, do_compat_cvtcmd>,
    hook_for<if_ifioctl_43_hook, compat_ifioctl>,
};
static constexpr compat_hook hooks_50[] = {
    hook_for<uvm_swap_stats50, compat_uvm_swap_stats50>,
    hook_for<uipc_syscalls_50_hook, compat_ifdatareq>,
    hook_for<clockctl_ioctl_50_hook, compat50_clockctlioctl>,
    hook_for<rnd_ioctl_50_hook, compat_50_rnd_ioctl>,
    hook_for<rtsock_iflist_50_hook, compat_50_iflist>,
    hook_for<rtsock_oifmsg_50_hook, compat_50_rt_oifmsg>,
    hook_for<uipc_socket_50_setopt1_hook, uipc_socket_50_setopt1>,
    hook_for<uipc_socket_50_getopt1_hook, uipc_socket_50_getopt1>,
    hook_for<uipc_socket_50_sbts_hook, uipc_socket_50_sbts>,
};
static constexpr compat_hook hooks_60[] = {
    hook_for<tty_ttioctl_60_hook, compat_60_ttioctl>,
    hook_for<tty_ptmioctl_60_hook, compat_60_ptmioctl>,
};
// The first entry is no hook but a flag, true for as long as the module is in.
static constexpr compat_hook hooks_70[] = {
    {[] { compat70_ocreds_valid = true; }, [] { compat70_ocreds_valid = false; }},
    hook_for<rtsock_newaddr_70_hook, compat_70_rt_newaddrmsg1>,
    hook_for<rtsock_iflist_70_hook, compat_70_iflist_addr>,
    hook_for<uipc_unp_70_hook, compat_70_unp_addsockcred>,
};
static constexpr compat_hook hooks_80[] = {
    hook_for<compat_modstat_80_hook, compat_80_modstat>,
    hook_for<ifmedia_80_pre_hook, compat_ifmediareq_pre>,
    hook_for<ifmedia_80_post_hook, compat_ifmediareq_post>,
};

// Has neither calls nor hooks, so loading and unloading succeed without effect. It exists for
// compat_43 to require by name.
static int compat_util_modcmd(modcmd_t command, void *) REQUIRES(kernconfig)
{
    return change_release({}, command);
}
static int compat_sysctl_09_43_modcmd(modcmd_t command, void *) REQUIRES(kernconfig)
{
    return change_release({}, command);
}
static int compat_43_modcmd(modcmd_t command, void *) REQUIRES(kernconfig)
{
    return change_release({calls_43, hooks_43}, command);
}
static int compat_50_modcmd(modcmd_t command, void *) REQUIRES(kernconfig)
{
    return change_release({calls_50, hooks_50}, command);
}
static int compat_60_modcmd(modcmd_t command, void *) REQUIRES(kernconfig)
{
    return change_release({calls_60, hooks_60}, command);
}
static int compat_70_modcmd(modcmd_t command, void *) REQUIRES(kernconfig)
{
    return change_release({{}, hooks_70}, command);
}
static int compat_80_modcmd(modcmd_t command, void *) REQUIRES(kernconfig)
{
    return change_release({{}, hooks_80}, command);
}
static int compat_90_modcmd(modcmd_t command, void *) REQUIRES(kernconfig)
{
    return change_release({calls_90, {}}, command);
}

#define COMPAT_MODULE(name, class, required)                                                       \
    constinit const modinfo name##_modinfo = {MODULE_VERSION, class, name##_modcmd, #name, required}

COMPAT_MODULE(compat_util, MODULE_CLASS_MISC, nullptr);
COMPAT_MODULE(compat_sysctl_09_43, MODULE_CLASS_EXEC, nullptr);
// Through compat_60 this also requires 70, 80 and 90, one by the other. It does not require
// compat_50, which has its own way to compat_60.
COMPAT_MODULE(compat_43, MODULE_CLASS_EXEC, "compat_sysctl_09_43,compat_util,compat_60");
COMPAT_MODULE(compat_50, MODULE_CLASS_EXEC, "compat_60");
COMPAT_MODULE(compat_60, MODULE_CLASS_EXEC, "compat_70");
COMPAT_MODULE(compat_70, MODULE_CLASS_EXEC, "compat_80");
COMPAT_MODULE(compat_80, MODULE_CLASS_EXEC, "compat_90");
COMPAT_MODULE(compat_90, MODULE_CLASS_EXEC, nullptr);

int compat_missing_call(lwp *, const void *, register_t *)
{
    return ENOSYS;
}
