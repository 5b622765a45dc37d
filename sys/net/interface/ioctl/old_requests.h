/*
 * Requests of older programs. Modules for such programs translate them; without the module, they
 * are unknown commands.
 */
#pragma once

#include "kern/module/hook.h"

struct lwp;
struct socket;

extern "C" {
/* Whole requests; ENOSYS: it is none of these. */
extern module_hook<int(unsigned long command, void *data)> uipc_syscalls_40_hook;
extern module_hook<int(lwp *, unsigned long command, void *data)> uipc_syscalls_50_hook;

/* The command of today that stands for an older one, whose ifreq has 32 bytes. */
extern module_hook<int(unsigned long *command, unsigned long old)> if_cvtcmd_43_hook;
/* A request that the interface did not know. */
extern module_hook<int(socket *, unsigned long old, unsigned long command, void *data, lwp *)>
    if_ifioctl_43_hook;

/*
 * Media words have grown: before the request, and after one for which the first says that the
 * program has room for so many words.
 */
extern module_hook<int(void *data, unsigned long *command, int *room)> ifmedia_80_pre_hook;
extern module_hook<int(void *data, int room)> ifmedia_80_post_hook;
}

inline constexpr std::size_t OLD_IFREQ_SIZE = 32;
