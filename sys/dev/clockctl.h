/* The device through which the time can be set. */
#pragma once

#include "abi/types.h"
#include "kern/module/hook.h"

struct cdevsw;
struct lwp;
struct modinfo;

/* Commands of older programs, for a module that knows them. ENOSYS: it does not. */
extern module_hook<int(dev_t, unsigned long command, void *data, int flags, lwp *)>
    clockctl_ioctl_50_hook;

extern const cdevsw clockctl_cdevsw;
extern const modinfo clockctl_modinfo;
