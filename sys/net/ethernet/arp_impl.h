/* What the sources about ARP have in common. */
#pragma once

#include "kern/sync/mutex.h"
#include "net/ethernet/arp.h"
#include "net/ethernet/arp_packet.h"
#include "net/interface/if.h"
#include "net/interface/link_address.h"
#include "netinet/address/in_var.h"

inline constexpr std::uint8_t IFT_IEEE1394 = 144; /* whose messages have another layout */

/* Addresses that are not in use, or not yet. */
inline constexpr std::uint32_t IN_ADDRF_NOTREADY =
    IN_ADDRF_TENTATIVE | IN_ADDRF_DUPLICATED | IN_ADDRF_DETACHED | IN_ADDRF_TRYTENTATIVE;

extern percpu *arpstat_percpu;
extern int log_movements;
extern int log_permanent_modify;
extern int log_wrong_iface;

inline const std::uint8_t *own_lladdr(const ifnet *ifp)
{
    return reinterpret_cast<const std::uint8_t *>(CLLADDR(ifp->if_sadl));
}

/* A message to be sent. Without a target's hardware address, everybody gets it. */
struct arp_message {
    std::uint16_t operation = ARPOP_REQUEST;
    in_addr sender = {};
    in_addr target = {};
    const std::uint8_t *sender_hardware;
    const std::uint8_t *target_hardware = nullptr;
};

void arprequest(ifnet *, const arp_message &);
void arp_send(ifnet *, mbuf *);

llentry *arp_create(ifnet *, in_addr); /* or the entry that there is; locked for writing. Or null */

/* May a message be reported that somebody sent? Whoever sends many shall not fill the log. */
bool arp_may_log();

/* Find a message's interface and whether it is sound. */
void arp_receive(mbuf *, void (*process)(ifnet *, mbuf *)) REQUIRES(softnet_lock);
void in_arpinput(ifnet *, mbuf *) REQUIRES(softnet_lock);
void arpintr(void *);

/* Duplicate-address detection. */
extern kmutex arp_dad_lock;
void arp_dad_start(ifaddr *);
void arp_dad_stop(ifaddr *);
/* Somebody else, at this link-level address, uses an address of the host. */
void arp_dad_conflict(in_ifaddr *, const std::uint8_t *lladdr);

/* How neighbours age. Times are milliseconds. */
extern struct nd_domain arp_nd_domain;
extern int arp_reachable;
extern int arp_retrans;
extern int arp_perform_nud;
