/* The device "sysmon": what watches over the machine, a service for each minor number. */
#pragma once

#include "dev/switch/devsw.h"
#include "kern/hook/module.h"

enum sysmon_minor : unsigned {
    SYSMON_MINOR_ENVSYS = 0,
    SYSMON_MINOR_WDOG = 1,
    SYSMON_MINOR_POWER = 2,
    SYSMON_MINORS = 3,
};

struct sysmon_opvec {
    int (*so_open)(dev_t, int flags, int mode, lwp *);
    int (*so_close)(dev_t, int flags, int mode, lwp *);
    int (*so_ioctl)(dev_t, unsigned long command, void *, int flags, lwp *);
    int (*so_read)(dev_t, uio *, int flags);
    int (*so_poll)(dev_t, int events, lwp *);
    int (*so_filter)(dev_t, knote *);
};

extern const cdevsw sysmon_cdevsw;
extern const modinfo sysmon_modinfo, sysmon_wdog_modinfo;

/* A null vector takes the service away. EEXIST, EBUSY. */
extern "C" int sysmon_attach_minor(sysmon_minor, const sysmon_opvec *);
