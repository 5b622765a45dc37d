/*
 * What the modules answer for other subsystems, each through the hook with the release in its name.
 * The header of the subsystem that owns the hook tells what it asks.
 */
#pragma once

#include "abi/types.h"
#include "kern/base/annotations.h"
#include "kern/base/user_ptr.h"

struct lwp;
struct mbuf;
struct socket;
struct sockopt;
struct sys_swapctl_args;
struct tty;

/* Terminals. */
int compat_43_ttioctl(tty *, unsigned long command, void *data, int flags, lwp *);
int compat_60_ttioctl(tty *, unsigned long command, void *data, int flags, lwp *);
int compat_60_ptmioctl(dev_t, unsigned long command, void *data, int flags, lwp *);

/* Interfaces. */
int do_compat_cvtcmd(unsigned long *command, unsigned long old);
int compat_ifioctl(socket *, unsigned long asked, unsigned long command, void *data, lwp *);
int compat_ifdatareq(lwp *, unsigned long command, void *data);
int compat_ifmediareq_pre(void *data, unsigned long *command, int *room);
int compat_ifmediareq_post(void *data, int room);

/* Sockets. */
int uipc_socket_50_setopt1(int name, socket *, sockopt *);
int uipc_socket_50_getopt1(int name, socket *so, sockopt *) REQUIRES(lock_of(so));
int uipc_socket_50_sbts(int options, mbuf ***end);
mbuf *compat_70_unp_addsockcred(lwp *, mbuf *control);

/* Devices, swap and modules. */
int compat50_clockctlioctl(dev_t, unsigned long command, void *data, int flags, lwp *);
int compat_50_rnd_ioctl(unsigned long command, void *data);
int compat_uvm_swap_stats50(const sys_swapctl_args *, register_t *);
int compat_80_modstat(int command, user_ptr<void> argument);
