/*
 * Watchdogs. A driver registers its hardware; at most one watchdog is armed at a time. It is
 * tickled by the kernel itself, by a program that keeps the device open, or from elsewhere.
 */
#pragma once

#include "abi/types.h"
#include "lib/libkern/list.h"

/* `smw_mode` */
enum : int {
    WDOG_MODE_DISARMED = 0,
    WDOG_MODE_KTICKLE = 1,
    WDOG_MODE_UTICKLE = 2,
    WDOG_MODE_ETICKLE = 3,
    WDOG_MODE_MASK = 0x3,
    WDOG_FEATURE_ALARM = 0x10,
};
inline constexpr unsigned WDOG_PERIOD_DEFAULT = ~0u; /* the driver says which that is */

struct sysmon_wdog {
    const char *smw_name;
    list_link<sysmon_wdog> smw_list;
    void *smw_cookie;
    int (*smw_setmode)(sysmon_wdog *); /* to `smw_mode` and `smw_period` */
    int (*smw_tickle)(sysmon_wdog *);
    unsigned smw_period; /* seconds */
    int smw_mode;
    unsigned smw_refcnt;
    pid_t smw_tickler; /* the last program; -1: none */
};

extern "C" {
int sysmon_wdog_register(sysmon_wdog *); /* EEXIST: the name is taken */
int sysmon_wdog_unregister(sysmon_wdog *);
}
