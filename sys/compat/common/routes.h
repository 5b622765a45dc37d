/* Sockets that speak about routes as up to release 5.0: a kind of their own. */
#pragma once

#include "net/route/rtsock_impl.h"

extern route_info compat_50_routedomain;

/* For the hooks of the same names; see net/route. */
int compat_50_rt_oifmsg(ifnet *);
int compat_50_iflist(walkarg *, ifnet *, const rt_addrinfo &);
int compat_70_rt_newaddrmsg1(int type, ifaddr *);
int compat_70_iflist_addr(walkarg *, ifaddr *, const rt_addrinfo &);
