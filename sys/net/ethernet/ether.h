/*
 * Ethernet: what all interfaces have in common whose link is one. Such an interface is an ethercom,
 * an ifnet with what Ethernet needs of its own. Its driver calls ether_ifattach() between
 * if_initialize() and if_register(), and ether_ifdetach() before if_detach(), when it has stopped
 * receiving.
 *
 * Frames come in through ether_input(), which finds the protocol, and leave through ether_output(),
 * which asks ARP for the neighbour's address and writes the header. M_LINK0 marks a received frame
 * that still has its check sequence, M_LINK1 one that was sent to somebody else.
 *
 * `ec_lock`, a spin mutex at IPL_VM, guards the lists of multicast ranges and of VLANs. Drivers
 * take it, too, to read the ranges for their filter.
 */
#pragma once

#include "abi/if_ether.h"
#include "net/interface/if.h"
#include "net/interface/pktqueue.h"

struct ethercom;
struct ifmedia;

/* Multicast addresses from `enm_addrlo` to `enm_addrhi`, which somebody wants to receive. */
struct ether_multi {
    std::uint8_t enm_addrlo[ETHER_ADDR_LEN];
    std::uint8_t enm_addrhi[ETHER_ADDR_LEN];
    std::uint32_t enm_refcount;
    list_link<ether_multi> enm_list;
};

struct vlanid_entry {
    std::uint16_t vid;
    tailq_link<vlanid_entry> vid_list;
};

struct ethercom : ifnet {
    /* Newest first. */
    list<ether_multi, &ether_multi::enm_list> ec_multiaddrs GUARDED_BY(ec_lock);
    int ec_multicnt WRITES_GUARDED_BY(ec_lock);
    int ec_capabilities;                               /* ETHERCAP_ that the driver offers */
    int ec_capenable WRITES_GUARDED_BY(if_ioctl_lock); /* ETHERCAP_ in use */
    int ec_nvlans WRITES_GUARDED_BY(ec_lock);
    tailq<vlanid_entry, &vlanid_entry::vid_list> ec_vids GUARDED_BY(ec_lock);
    ifmedia *ec_mii;                  /* the media of the PHYs that the driver found, or null */
    ifmedia *ec_ifmedia;              /* those of a driver without PHYs, or null */
    int (*ec_ifflags_cb)(ethercom *); /* flags changed while it runs. ENETRESET: start again */
    int (*ec_vlan_cb)(ethercom *, std::uint16_t vid, bool attached);
    simplehook *ec_ifdetach_hooks;
    kmutex ec_lock; /* stays valid until nobody has the interface any more */
    int ec_flags WRITES_GUARDED_BY(ec_lock);
};

/* `ec_flags` */
enum : int {
    ETHER_F_ALLMULTI = 0x1, /* the driver receives all multicast frames */
    ETHER_F_DETACHED = 0x2, /* nobody joins groups any more */
};

inline ethercom *ethercom_of(ifnet *ifp)
{
    return static_cast<ethercom *>(ifp);
}

extern "C" {
extern const std::uint8_t etherbroadcastaddr[ETHER_ADDR_LEN];
extern const std::uint8_t ether_ipmulticast_min[ETHER_ADDR_LEN];
extern const std::uint8_t ether_ipmulticast_max[ETHER_ADDR_LEN];
extern const std::uint8_t ethermulticastaddr_slowprotocols[ETHER_ADDR_LEN];
extern pktq_rps_hash_func *ether_pktq_rps_hash_p; /* which CPU gets an IPv4 packet */

void etherinit();

/* The address may be null, for who sets it himself. */
void ether_ifattach(ifnet *, const std::uint8_t *address);
void ether_ifdetach(ifnet *);

/* Functions that are called when the interface goes. Null: it is no Ethernet. */
simplehook_entry *ether_ifdetachhook_establish(ifnet *, int (*)(void *), void *argument);
void ether_ifdetachhook_disestablish(ifnet *, simplehook_entry *, kmutex *); /* null is allowed */

void ether_set_ifflags_cb(ethercom *, int (*)(ethercom *));
void ether_set_vlan_cb(ethercom *, int (*)(ethercom *, std::uint16_t vid, bool attached));

/* The interface's operations. */
int ether_output(ifnet *, mbuf *, const sockaddr *destination, const rtentry *);
void ether_input(ifnet *, mbuf *);
void ether_bpf_mtap(bpf_if *, mbuf *, unsigned direction); /* puts a tag back that hardware took */
int ether_ioctl(ifnet *, unsigned long command, void *data);

/* The range of addresses that a group's frames go to. EAFNOSUPPORT. */
int ether_multiaddr(const sockaddr *, std::uint8_t *low, std::uint8_t *high);
/* 0, or ENETRESET if the driver has to change its filter, or what is wrong. */
int ether_addmulti(const sockaddr *, ethercom *);
int ether_delmulti(const sockaddr *, ethercom *);
/* Null: nobody asked for this very range. */
ether_multi *ether_lookup_multi(const std::uint8_t *low, const std::uint8_t *high, ethercom *ec)
    REQUIRES(ec->ec_lock);

/* VLANs, for their interfaces. -1: the driver does not offer it. */
int ether_enable_vlan_mtu(ifnet *ifp) REQUIRES(ifp->if_ioctl_lock);
int ether_disable_vlan_mtu(ifnet *ifp) REQUIRES(ifp->if_ioctl_lock);
int ether_add_vlantag(ifnet *, std::uint16_t tag, bool *enabled_mtu);
int ether_del_vlantag(ifnet *, std::uint16_t tag);
int ether_inject_vlantag(mbuf **, std::uint16_t type, std::uint16_t tag); /* ENOBUFS */
mbuf *ether_strip_vlantag(mbuf *); /* into the packet header; null: no memory */

/* For the filters of network cards. */
std::uint32_t ether_crc32_le(const std::uint8_t *, std::size_t length);
std::uint32_t ether_crc32_be(const std::uint8_t *, std::size_t length);

char *ether_sprintf(const std::uint8_t *address); /* in a static buffer */
char *ether_snprintf(char *buffer, std::size_t length, const std::uint8_t *address);
int ether_aton_r(std::uint8_t *address, std::size_t length, const char *text);
}

inline bool ether_is_multicast(const std::uint8_t *address)
{
    return address[0] & 1;
}
