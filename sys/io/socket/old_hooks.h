/* What programs of older releases ask of sockets: functions of their modules. */
#pragma once

#include "kern/module/hook.h"

struct lwp;
struct mbuf;
struct socket;
struct sockopt;

/* A time stamp of theirs at the end of a chain, if the options ask for one. 0: it is all done. */
extern module_hook<int(int so_options, mbuf ***end)> uipc_socket_50_sbts_hook;

/*
 * Options of the socket layer by their old numbers. Setting one returns with the socket locked.
 * EPASSTHROUGH, ENOSYS: it is none.
 */
extern module_hook<int(int name, socket *, sockopt *)> uipc_socket_50_setopt1_hook;
extern module_hook<int(int name, socket *, sockopt *)> uipc_socket_50_getopt1_hook;

/* Adds their credentials of a sender to the end of a chain, and returns that. */
extern module_hook<mbuf *(lwp *, mbuf *control)> uipc_unp_70_hook;
