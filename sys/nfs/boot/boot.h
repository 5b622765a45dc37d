/*
 * Starting without a disk: the network says who this machine is and where its root directory lies.
 *
 * A server that speaks BOOTP gives the interface its address and names the NFS server and a path.
 * That server's mount daemon gives the handle of the directory. All of it ends up in a record from
 * which the root file system is mounted. This happens once, in the thread that starts the system,
 * while no other program runs.
 */
#pragma once

#include "abi/in.h"
#include "abi/nfs.h"

struct ifnet;
struct lwp;
struct mbuf;
struct socket;

struct nfs_bootmount {
    nfs_args bm_args; /* points to the rest */
    sockaddr_in bm_srvaddr;
    char bm_host[90]; /* HOST:PATH */
    std::uint8_t bm_fh[NFS_MAX_HANDLE];
};

struct nfs_bootinfo {
    ifnet *bi_ifp;
    in_addr bi_myaddr;
    in_addr bi_netmask; /* these three: 0 if nobody told */
    in_addr bi_gateway;
    int bi_mtu;
    nfs_bootmount bi_root;
};

/* An address of an interface. Mask and broadcast address may be 0: those of its class. */
struct nfs_boot_address {
    in_addr address;
    in_addr netmask;
    in_addr broadcast;
};

/* Smaller packets than that nobody has to take. */
inline constexpr int NFS_BOOT_MIN_MTU = 576;

/* A request, and how to know its reply. */
struct nfs_boot_exchange {
    socket *so; /* nfs_boot_setrecvtimo() was called for it */
    sockaddr_in to;
    mbuf *request; /* a packet. It stays the caller's */
    void *context; /* for both functions */
    /* Before each time it is sent, that many seconds after the first; or null. */
    int (*before_send)(mbuf *request, void *context, int seconds);
    /* 0: that is the reply. May pull the chain up. */
    int (*check)(mbuf **datagram, void *context);
    lwp *l;
};

extern "C" {
extern int nfs_boot_rfc951; /* use BOOTP */

/* From the interface that the root device is. What fails was reported, and undone. */
int nfs_boot_init(nfs_bootinfo *, lwp *);
void nfs_boot_cleanup(nfs_bootinfo *, lwp *);

/* The steps. BOOTP fills in all but the file handle. */
int nfs_bootdhcp(nfs_bootinfo *, lwp *);

void nfs_boot_ifupdown(ifnet *, lwp *, bool up);
int nfs_boot_setaddress(ifnet *, lwp *, const nfs_boot_address &);
int nfs_boot_deladdress(ifnet *, lwp *, in_addr);
void nfs_boot_keepaddress(ifnet *, in_addr); /* whoever else claims it: the root hangs on it */
void nfs_boot_setmtu(ifnet *, int mtu, lwp *);
void nfs_boot_flushrt(ifnet *);

int nfs_boot_setrecvtimo(socket *);
int nfs_boot_enbroadcast(socket *);
int nfs_boot_sobind_ipport(socket *, std::uint16_t port, lwp *);

/* Send, more and more patiently, until a reply comes. ETIMEDOUT after half a minute. */
int nfs_boot_sendrecv(const nfs_boot_exchange &, mbuf **reply);
}
