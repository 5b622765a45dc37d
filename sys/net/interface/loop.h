/* The loopback interface: what is sent there has been received. `lo0ifp` always exists. */
#pragma once

struct ifnet;
struct mbuf;
struct rtentry;
struct sockaddr;

extern "C" {
void loopattach(int);
int looutput(ifnet *, mbuf *, const sockaddr *, const rtentry *);
}
