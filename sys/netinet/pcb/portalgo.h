/*
 * Which local port a socket gets when its program does not say. There are several ways to choose
 * one; the setting net.inet.ip.anonportalgo.selected names the one that sockets use which did not
 * ask for another by IP_PORTALGO.
 */
#pragma once

#include "kern/base/annotations.h"
#include "kern/sysctl/sysctl.h"
#include <cstdint>

struct inpcb;
struct kauth_cred;

inline constexpr int PORTALGO_DEFAULT = 0xffff;

extern "C" {
/* The ranges; both ends belong to them. */
extern int anonportmin;
extern int anonportmax;
extern int lowportmin; /* the superuser's */
extern int lowportmax;

/* EAGAIN: all are taken. Port 0: it is chosen when the foreign address is known. */
int portalgo_randport(std::uint16_t *port, inpcb *, kauth_cred *) REQUIRES(softnet_lock);
int portalgo_algo_index_select(inpcb *, int algo) REQUIRES(softnet_lock); /* EINVAL */

/* Below net.inet.ip.anonportalgo. */
sysctl_handler sysctl_portalgo_available;
sysctl_handler sysctl_portalgo_selected4;
sysctl_handler sysctl_portalgo_reserve4; /* a bit for each port that no socket gets this way */
}
