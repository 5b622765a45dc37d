/*
 * Raw IP sockets: whole datagrams of one protocol, or of all. `softnet_lock` is held by callers and
 * is the sockets' own lock.
 */
#pragma once

#include "kern/base/annotations.h"

struct inpcb;
struct inpcbtable;
struct lwp;
struct mbuf;
struct pr_usrreqs;
struct sockaddr;
struct socket;
struct sockopt;

extern "C" {
extern const pr_usrreqs rip_usrreqs;
extern inpcbtable rawcbtable;

void rip_init();
/* For every socket that wants the datagram. Where nobody else does either, its sender is told. */
void rip_input(mbuf *, int header_length, int protocol) REQUIRES(softnet_lock);
int rip_output(mbuf *, inpcb *, mbuf *control, lwp *) REQUIRES(softnet_lock);
int rip_ctloutput(int operation, socket *, sockopt *) REQUIRES(softnet_lock);
void *rip_ctlinput(int command, const sockaddr *, void *ip_header) REQUIRES(softnet_lock);
}
