/* What the sources of ICMP have in common. */
#pragma once

#include "kern/base/annotations.h"
#include "netinet/icmp/icmp_var.h"

extern "C" {
extern int icmpmaskrepl;
extern int icmpreturndatabytes; /* what errors quote of a datagram behind its header */
extern int icmp_rediraccept;
extern int icmp_redirtimeout; /* seconds; 0: for ever */
extern int icmpbmcastecho;

void icmp_input_init();

/* Routes that ICMP makes. */
void icmp_routes_init();
void icmp_set_redirtimeout(int) REQUIRES(softnet_lock);
void icmp_redirect(const icmp_header *, in_addr sender) REQUIRES(softnet_lock);
}
