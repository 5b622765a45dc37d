/* The device "cpuctl". Its other operations do nothing. */
#pragma once

#include "abi/types.h"

struct lwp;

using cpuctl_hook = int(lwp *, unsigned long command, void *data);

extern "C" {
void cpuctlattach(int count);
extern const struct cdevsw cpuctl_cdevsw;
int cpuctl_ioctl(dev_t, unsigned long command, void *data, int flag, lwp *);

/* For requests that the device does not know: those of older programs. ENOSYS without them. */
extern cpuctl_hook *compat_cpuctl_ioctl;
}
