/*
 * Answers requests about processors: how many there are, what state one is in, and whether it
 * should be in service. All requests run under cpu_lock, and every number from a program goes
 * through cpuctl_find() before a processor is touched. Commands not known here go to a replaceable
 * function.
 */
#include "dev/cpuctl.h"
#include "abi/cpuctl.h"
#include "abi/errno.h"
#include "dev/switch/devsw.h"
#include "kern/auth/kauth.h"
#include "kern/cpu/cpu.h"
#include "kern/thread/head.h"

static int no_older_requests(lwp *, unsigned long, void *)
{
    return ENOSYS;
}

// It starts with a function and not with null, so the caller needs no test.
constinit cpuctl_hook *compat_cpuctl_ioctl = no_older_requests;

void cpuctlattach(int)
{
    KASSERT_TEXT(cpu_lookup(0), "cpu_infos != NULL");
}

/* The index comes from a program. */
static cpu_info *cpuctl_find(unsigned index)
{
    // A negative number from map_id() arrives as a very large unsigned one and fails the same
    // comparison.
    return index < maxcpus ? cpu_lookup(index) : nullptr;
}

static int set_state(lwp *l, cpustate *state) REQUIRES(cpu_lock)
{
    // Permission is asked before the number is looked up, so a caller without it does not learn
    // from ESRCH which processors exist.
    if (int error = kauth_authorize_system(cred_of(l), KAUTH_SYSTEM_CPU,
                                           KAUTH_REQ_SYSTEM_CPU_SETSTATE, state))
        return error;
    cpu_info *ci = cpuctl_find(state->cs_id);
    return ci ? cpu_setstate(ci, state->cs_online != 0) : ESRCH;
}

static int get_state(cpustate *state)
{
    *state = {.cs_id = state->cs_id};
    // Everything but the number has been cleared above, so even a failed lookup leaves none of the
    // caller's old values in the structure.
    cpu_info *ci = cpuctl_find(state->cs_id);
    if (!ci)
        return ESRCH;

    const schedstate_percpu &spc = ci->ci_schedstate;
    state->cs_online = (spc.spc_flags & SPCF_OFFLINE) == 0;
    state->cs_intr = (spc.spc_flags & SPCF_NOINTR) == 0;
    // The time is split into 32-bit halves: 0x100000005 gives 5 here and 1 in cs_lastmodhi.
    state->cs_lastmod = std::int32_t(spc.spc_lastmod);
    state->cs_lastmodhi = std::int32_t(spc.spc_lastmod >> 32);
    state->cs_intrcnt = cpu_intr_count(ci) + 1;
    state->cs_hwid = ci->ci_data.cpu_id;
    return 0;
}

static int map_id(int *number)
{
    cpu_info *ci = cpuctl_find(*number);
    if (!ci)
        return ESRCH;
    *number = ci->ci_data.cpu_index;
    return 0;
}

int cpuctl_ioctl(dev_t, unsigned long command, void *data, int, lwp *l)
{
    // The lock is also held during the call of compat_cpuctl_ioctl, which therefore must not take
    // it again.
    mutex_guard guard(cpu_lock);

    switch (command) {
    case IOC_CPU_SETSTATE:
        return set_state(l, static_cast<cpustate *>(data));
    case IOC_CPU_GETSTATE:
        return get_state(static_cast<cpustate *>(data));
    case IOC_CPU_GETCOUNT:
        *static_cast<int *>(data) = ncpu;
        return 0;
    case IOC_CPU_MAPID:
        return map_id(static_cast<int *>(data));
    default:
        return compat_cpuctl_ioctl(l, command, data);
    }
}

constinit const cdevsw cpuctl_cdevsw = {
    .d_open = null_entry,
    .d_close = null_entry,
    .d_read = null_entry,
    .d_write = null_entry,
    .d_ioctl = cpuctl_ioctl,
    .d_stop = nostop,
    .d_poll = seltrue,
    .d_mmap = nommap,
    .d_kqfilter = seltrue_kqfilter,
    .d_discard = no_entry,
    .d_flag = D_OTHER | D_MPSAFE,
};
