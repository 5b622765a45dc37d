/* Devices as programs ask for them by sysctl; also for the machine's own nodes. */
#pragma once

#include "kern/sysctl/sysctl.h"

extern "C" {
sysctl_handler sysctl_consdev;     /* the console's number, in 8 bytes or in 4 */
sysctl_handler sysctl_root_device; /* its name; empty: there is none yet */
}
