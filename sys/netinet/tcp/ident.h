/* The settings "ident", which tells whose a connection is, and "drop", which ends one. */
#pragma once

#include "kern/sysctl/sysctl.h"

extern "C" {
sysctl_handler sysctl_net_inet_tcp_ident;
sysctl_handler sysctl_net_inet_tcp_drop;
}
