/* The loopback interface: what is sent there has been received. `lo0ifp` always exists. */
#pragma once

struct ifnet;
struct mbuf;
struct modinfo;
struct rtentry;
struct sockaddr;

extern const modinfo if_loop_modinfo;

extern "C" {
void loopattach(int);
int looutput(ifnet *, mbuf *, const sockaddr *, const rtentry *);
}
