/* The host's addresses: finding them, and what they tell of others. */
#include "netinet/address/in_impl.h"
#include "netinet/address/in_var.h"
#include "netinet/ip/in.h"
#include "netinet/ip/ip.h"
#include <array>

// It is laid out and aligned as the sockaddr_in that its length and family promise. The address in
// it is zero.
alignas(sockaddr_in) constinit const sockaddr in_any = {.sa_len = sizeof(sockaddr_in),
                                                        .sa_family = AF_INET};

constinit pslist<in_ifaddr, &in_ifaddr::ia_list_entry> in_ifaddrhead;
constinit kmutex in_ifaddr_lock = {};

constinit int subnetsarelocal = 1;
constinit int hostzeroisbroadcast = 0;

constinit std::array<pslist<in_ifaddr, &in_ifaddr::ia_hash_entry>, 256> in_ifaddrhashtbl = {};
constinit std::array<pslist<in_everybody, &in_everybody::ie_hash_entry>, 256> in_everybodyhashtbl =
    {};

static auto &chain_of(in_addr addr)
{
    return in_ifaddrhashtbl[in_hash(addr) % in_ifaddrhashtbl.size()];
}

static auto &chain_of(const in_everybody &all)
{
    return in_everybodyhashtbl[in_hash(all.ie_addr) % in_everybodyhashtbl.size()];
}

void in_addrhash_insert(in_ifaddr *ia)
{
    mutex_guard guard(in_ifaddr_lock);

    chain_of(ia->ia_local.sin_addr).push_front(ia);
    // Each entry keeps a copy of its address. Whoever changes one of these four has to remove the
    // entries first and insert them again, as set_broadcast does.
    ia->ia_everybody = {{{ia->ia_dest.sin_addr, ia, {}},
                         {ia->ia_class_broadcast, ia, {}},
                         {ia->ia_subnet_net, ia, {}},
                         {ia->ia_class_net, ia, {}}}};
    for (in_everybody &all : ia->ia_everybody)
        chain_of(all).push_front(&all);
}

bool in_addrhash_remove(in_ifaddr *ia)
{
    mutex_guard guard(in_ifaddr_lock);
    auto &chain = chain_of(ia->ia_local.sin_addr);

    // False tells the caller that the address was not in the table, so that it does not insert it
    // afterwards. The chain is found by the present address, which must therefore not change
    // before the removal.
    if (!chain.linked(ia))
        return false;
    chain.remove(ia);
    for (in_everybody &all : ia->ia_everybody)
        chain_of(all).remove(&all);
    return true;
}

// Interfaces may share an address, and then the first match in the chain is returned.
in_ifaddr *in_get_ia(in_addr addr)
{
    for (in_ifaddr &ia : chain_of(addr)) {
        if (ia.ia_local.sin_addr == addr)
            return &ia;
    }
    return nullptr;
}

in_ifaddr *in_get_ia_on_iface(in_addr addr, const ifnet *ifp)
{
    for (in_ifaddr &ia : chain_of(addr)) {
        if (ia.ia_local.sin_addr == addr && ia.ifa_ifp == ifp)
            return &ia;
    }
    return nullptr;
}

in_ifaddr *in_get_ia_from_ifp(const ifnet *ifp)
{
    for (ifaddr &ifa : ifp->if_addr_pslist) {
        // An address of this family is embedded in an in_ifaddr, which is what allows the cast.
        if (ifa.ifa_addr->sa_family == AF_INET)
            return static_cast<in_ifaddr *>(&ifa);
    }
    return nullptr;
}

static bool is_broadcast_of(in_addr addr, const in_ifaddr &ia)
{
    // This comes first because the host's own address may equal one of the others: in a network of
    // two hosts, one of them has the network's number.
    if (addr == ia.ia_local.sin_addr)
        return false;
    if (addr == ia.ia_dest.sin_addr || addr == ia.ia_class_broadcast)
        return true;
    /* Very old hosts use zeroes. A network of two hosts has no address to spare for that. */
    return hostzeroisbroadcast && ia.ia_subnet_mask.s_addr != 0xfffffffe &&
           (addr == ia.ia_subnet_net || addr == ia.ia_class_net);
}

bool in_broadcast(in_addr addr, const ifnet *ifp)
{
    // These two count on any interface, even one that cannot broadcast.
    if (addr.s_addr == INADDR_BROADCAST || addr == zeroin_addr)
        return true;
    if (!(ifp->if_flags & IFF_BROADCAST))
        return false;
    return in_find_ia_of_everybody(addr, ifp,
                                   [=](const in_ifaddr &ia) { return is_broadcast_of(addr, ia); });
}

bool in_canforward(in_addr addr)
{
    const unsigned network = addr.s_addr >> 24;

    // Refused are network 0, loopback, and all from 224 up, which takes in multicast and the
    // limited broadcast address.
    return network != 0 && network != 127 && network < 224;
}

static bool is_local_to(in_addr addr, const in_ifaddr &ia)
{
    if (subnetsarelocal)
        return (addr & ia.ia_class_mask) == ia.ia_class_net;
    return (addr & ia.ia_subnet_mask) == ia.ia_subnet_net;
}

bool in_localaddr(in_addr addr)
{
    pserialize_read_guard guard;

    for (const in_ifaddr &ia : in_ifaddrhead) {
        if (is_local_to(addr, ia))
            return true;
    }
    return false;
}

bool in_direct(in_addr addr, const ifnet *ifp)
{
    // Unlike in_localaddr, this goes by the subnet alone, whatever `subnetsarelocal` says.
    return in_find_ia_on(
        ifp, [=](const in_ifaddr &ia) { return (addr & ia.ia_subnet_mask) == ia.ia_subnet_net; });
}

static bool is_broadcast_anywhere(in_addr addr)
{
    pserialize_read_guard guard;

    for (const in_ifaddr &ia : in_ifaddrhead) {
        if (ia.ifa_ifp->if_flags & IFF_BROADCAST && addr == ia.ia_dest.sin_addr)
            return true;
    }
    return false;
}

int in_tunnel_validate(const ip_header *header, in_addr local, in_addr remote)
{
    const unsigned network = remote.s_addr >> 24;

    // The packet has to come from the far end and be meant for the near one. Zero is a refusal.
    if (header->ip_dst != local || header->ip_src != remote)
        return 0;
    // No single host at the far end can have such an address.
    if (in_multicast(remote) || network == 0 || network == 127 || network == 255)
        return 0;
    return is_broadcast_anywhere(remote) ? 0 : 8;
}
