/*
 * Programs of earlier releases: their system calls, and what they ask of devices and sockets.
 *
 * There is a module for each release that something changed after. It brings packages of calls, and
 * functions for hooks: the subsystem that a request reaches owns the hook, and asks there before it
 * says that it does not know the request. A module requires that of the next release, which
 * converts what has changed since. None of these calls does anything by itself: it converts its
 * records (records.h), calls what serves today's programs, and converts the answer.
 */
#pragma once

#include "kern/hook/module.h"
#include "kern/syscall/sysent.h"

extern const modinfo compat_util_modinfo, compat_sysctl_09_43_modinfo, compat_43_modinfo,
    compat_50_modinfo, compat_60_modinfo, compat_70_modinfo, compat_80_modinfo, compat_90_modinfo;

/* The packages, each with a last row of zeroes. */
extern const syscall_patch kern_exit_43_syscalls[], kern_info_43_syscalls[],
    kern_resource_43_syscalls[], kern_sig_43_syscalls[], uipc_syscalls_43_syscalls[],
    vfs_syscalls_43_syscalls[], vm_43_syscalls[];
extern const syscall_patch kern_50_syscalls[], kern_time_50_syscalls[], kern_select_50_syscalls[],
    vfs_syscalls_50_syscalls[];
extern const syscall_patch compat_60_syscalls[], kern_sa_60_syscalls[];
extern const syscall_patch vfs_syscalls_90_syscalls[];

/* A call that exists only by name. ENOSYS, without a signal. */
sy_call_t compat_missing_call;
