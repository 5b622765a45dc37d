/* Sending ARP messages, and resolving the address of a neighbour for a packet. */
#include "abi/errno.h"
#include "abi/if_ether.h"
#include "io/mbuf/mbuf.h"
#include "kern/base/printf.h"
#include "lib/libkern/string.h"
#include "net/ethernet/arp_impl.h"
#include "net/ethernet/lltable.h"
#include "net/ethernet/nd.h"
#include "net/route/route.h"
#include "netinet/ip/in.h"

// The family tells the interface's output function that the packet is an ARP message; length and
// family, two bytes, are all that this address has. The packet is handed over.
void arp_send(ifnet *ifp, mbuf *m)
{
    static constexpr sockaddr to = {.sa_len = 2, .sa_family = AF_ARP, .sa_data = {}};

    arp_stat_add(ARP_STAT_SENT, 1);
    ifp->if_ops.output(ifp, m, &to, nullptr);
}

void arprequest(ifnet *ifp, const arp_message &message)
{
    KASSERT_TEXT(message.sender_hardware, "saddr != NULL");
    mbuf *m = m_gethdr(M_NOSLEEP, MT_DATA);
    if (!m)
        return;

    // Filled in on the stack first, since length() and the places of the addresses depend on the
    // type and lengths: 8 + 2 * 6 + 2 * 4 = 28 bytes on Ethernet.
    arp_header header = {};
    if (ifp->if_type == IFT_IEEE1394)
        header.ar_hrd = ARPHRD_IEEE1394;
    header.ar_pro = ETHERTYPE_IP;
    header.ar_hln = ifp->if_addrlen;
    header.ar_pln = sizeof(in_addr);
    header.ar_op = message.operation;
    m->m_len = m->m_pkthdr.len = header.length();
    m_align(m, m->m_len);

    auto *ah = mtod<arp_header>(m);
    // Clears what the buffer held before, so that an unknown target hardware address goes out as
    // zeros.
    memset(ah, 0, m->m_len);
    *ah = header;
    memcpy(ah->sender_hardware(), message.sender_hardware, ah->ar_hln);
    // IEEE 1394 messages have no such field, and target_hardware() is null for them.
    if (message.target_hardware && ah->target_hardware())
        memcpy(ah->target_hardware(), message.target_hardware, ah->ar_hln);
    arp_set_address(ah->sender_protocol(), message.sender);
    arp_set_address(ah->target_protocol(), message.target);
    /* Who does not know its own address does not know whom to ask, either. */
    if (!message.target_hardware || message.operation == ARPOP_REVREQUEST)
        m->m_flags |= M_BCAST;
    arp_stat_add(ARP_STAT_SNDREQUEST, 1);
    arp_send(ifp, m);
}

void arpannounce(ifnet *ifp, ifaddr *ifa, const std::uint8_t *lladdr)
{
    const auto *ia = static_cast<const in_ifaddr *>(ifa);
    const in_addr address = ia->ia_local.sin_addr;

    // To announce an address that is not ready would claim it before that is settled.
    if (ia->ia_addrflags & IN_ADDRF_NOTREADY) {
        if (arp_debug)
            log(LOG_DEBUG, "%s: %s not ready\n", "arpannounce", in_text(address).text);
        return;
    }
    arprequest(ifp, {.sender = address, .target = address, .sender_hardware = lladdr});
}

void arpannounce1(ifaddr *ifa)
{
    arpannounce(ifa->ifa_ifp, ifa, own_lladdr(ifa->ifa_ifp));
}

// The entry comes back locked, exclusively or shared, and the caller must unlock it; the table's
// lock is released by then. Null: no table or no such entry.
llentry *arplookup(const ifnet *ifp, in_addr addr, bool for_writing)
{
    const sockaddr_in sin = in_sockaddr(addr);
    const rw_read_guard guard(*ifp->if_afdata_lock);
    lltable *table = in_lltable(ifp);

    return table ? table->llt_lookup(table, for_writing ? LLE_EXCLUSIVE : 0, sintocsa(&sin))
                 : nullptr;
}

llentry *arp_create(ifnet *ifp, in_addr addr)
{
    const sockaddr_in sin = in_sockaddr(addr);
    // The route is looked up before the table is locked, and may be null. The new entry is
    // returned locked for writing.
    rtentry *rt = rtalloc1(sintocsa(&sin), 0);
    llentry *lle = nullptr;
    {
        const rw_write_guard guard(*ifp->if_afdata_lock);
        if (lltable *table = in_lltable(ifp))
            lle = table->llt_create(table, LLE_EXCLUSIVE, sintocsa(&sin), rt);
    }
    if (rt)
        rt_unref(rt);
    return lle;
}

void arp_nud_hint(const rtentry *rt)
{
    if (rt)
        nd_nud_hint(arplookup(rt->rt_ifp, satocsin(rt_getkey(rt))->sin_addr, true));
}

// Takes over the packet: it is freed on the errors here, or handed to nd_resolve() together with
// the locked entry. lladdr needs room for six bytes.
int arpresolve(ifnet *ifp, const rtentry *rt, mbuf *m, const sockaddr *to, std::uint8_t *lladdr)
{
    constexpr int destlen = ETHER_ADDR_LEN;
    const in_addr addr = satocsin(to)->sin_addr;

    KASSERT(destlen >= ifp->if_addrlen);
    llentry *lle = arplookup(ifp, addr, true);
    // Without resolution only a neighbour that is already reachable will do. An entry that was
    // found must be unlocked before leaving.
    if (ifp->if_flags & IFF_NORESOLVE && !(lle && lle->ln_state == ND_REACHABLE)) {
        if (lle)
            llentry_unlock(lle);
        m_freem(m);
        return ENOTSUP;
    }
    if (!lle && !(lle = arp_create(ifp, addr))) {
        arp_stat_add(ARP_STAT_ALLOCFAIL, 1);
        if (arp_may_log())
            log(LOG_DEBUG, "%s: failed to %s llentry for %s on %s\n", "arpresolve", "create",
                in_text(addr).text, ifp->if_name);
        m_freem(m);
        return EINVAL;
    }
    return nd_resolve(lle, rt, m, lladdr, destlen);
}
