/*
 * Raw IP sockets: whole datagrams of one protocol, or of all. `softnet_lock` is held by callers and
 * is the sockets' own lock.
 */
#pragma once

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
void rip_input(mbuf *, int header_length, int protocol);
int rip_output(mbuf *, inpcb *, mbuf *control, lwp *);
int rip_ctloutput(int operation, socket *, sockopt *);
void *rip_ctlinput(int command, const sockaddr *, void *ip_header);
}
