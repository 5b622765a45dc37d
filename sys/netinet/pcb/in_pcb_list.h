/* The setting `pcblist` of a protocol, whose node's data is the protocol's table. */
#pragma once

#include "kern/sysctl/sysctl.h"

extern "C" sysctl_handler sysctl_inpcblist;
