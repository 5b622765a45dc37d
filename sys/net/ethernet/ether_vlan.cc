/* Tags of VLANs: in frames, and what their interfaces ask of the driver below them. */
#include "abi/errno.h"
#include "io/mbuf/mbuf.h"
#include "kern/alloc/kmem.h"
#include "lib/libkern/string.h"
#include "net/capture/tap.h"
#include "net/ethernet/ether_impl.h"

static constexpr int address_bytes = 2 * ETHER_ADDR_LEN;
static constexpr int smallest_frame = 64;

/* The tag stands between the addresses and the type, so only the addresses move. */
mbuf *ether_strip_vlantag(mbuf *m)
{
    constexpr int length = sizeof(ether_vlan_header);

    if (m->m_len < length && !(m = m_pullup(m, length)))
        return nullptr;
    if (m_makewritable(&m, 0, length, M_NOSLEEP))
        return m_freem(m);

    const auto *evl = mtod<ether_vlan_header>(m);
    KASSERT(evl->evl_encap_proto == ETHERTYPE_VLAN);
    m->m_pkthdr.vlan_tag = evl->evl_tag;
    m->m_flags |= M_VLANTAG;
    memmove(m->m_data + ETHER_VLAN_ENCAP_LEN, m->m_data, address_bytes);
    m_adj(m, ETHER_VLAN_ENCAP_LEN);
    return m;
}

int ether_inject_vlantag(mbuf **packet, std::uint16_t type, std::uint16_t tag)
{
    static constexpr char padding[smallest_frame] = {};
    constexpr int length = sizeof(ether_vlan_header);
    mbuf *m = m_add_header(*packet, ETHER_VLAN_ENCAP_LEN, 1);

    if (m && m->m_len < length)
        m = m_pullup(m, length);
    *packet = m;
    if (!m)
        return ENOBUFS;

    auto *evl = mtod<ether_vlan_header>(m);
    memmove(evl, m->m_data + ETHER_VLAN_ENCAP_LEN, address_bytes);
    evl->evl_encap_proto = type;
    evl->evl_tag = tag;
    if (m->m_pkthdr.len < smallest_frame)
        m_copyback(m, m->m_pkthdr.len, smallest_frame - m->m_pkthdr.len, padding);
    m->m_flags &= ~M_VLANTAG;
    return 0;
}

/* Whoever captures sees the frame as it was on the wire. */
void ether_bpf_mtap(bpf_if *bp, mbuf *m, unsigned direction)
{
    KASSERT(bp != NULL);
    if (!(m->m_flags & M_VLANTAG))
        return bpf_ops->bpf_mtap(bp, m, direction);

    const auto *eh = mtod<ether_header>(m);
    ether_vlan_header evl;
    memcpy(&evl, eh, address_bytes);
    evl.evl_encap_proto = ETHERTYPE_VLAN;
    evl.evl_tag = m->m_pkthdr.vlan_tag;
    evl.evl_proto = eh->ether_type;

    mbuf rest = {};
    rest.m_next = m->m_next;
    rest.m_type = MT_DATA;
    rest.m_flags = m->m_flags & M_LINK1;
    rest.m_data = m->m_data + sizeof(*eh);
    rest.m_len = m->m_len - int(sizeof(*eh));
    bpf_ops->bpf_mtap2(bp, &evl, sizeof(evl), &rest, direction);
}

/* Change ETHERCAP_VLAN_MTU, and have the driver start again if it runs. */
static int set_vlan_mtu(ifnet *ifp, bool enable) REQUIRES(ifp->if_ioctl_lock)
{
    ethercom *ec = ethercom_of(ifp);
    const int before = ec->ec_capenable;

    ec->ec_capenable = enable ? before | ETHERCAP_VLAN_MTU : before & ~ETHERCAP_VLAN_MTU;
    if (!(ifp->if_flags & IFF_UP))
        return 0;
    int error = if_flags_set(ifp, ifp->if_flags);
    if (error)
        ec->ec_capenable = before;
    return error;
}

int ether_enable_vlan_mtu(ifnet *ifp)
{
    if (!(ethercom_of(ifp)->ec_capabilities & ETHERCAP_VLAN_MTU))
        return -1;
    return set_vlan_mtu(ifp, true);
}

int ether_disable_vlan_mtu(ifnet *ifp)
{
    const ethercom *ec = ethercom_of(ifp);

    if (ec->ec_nvlans > 0)
        return 0;
    if (!(ec->ec_capenable & ETHERCAP_VLAN_MTU))
        return -1;
    return set_vlan_mtu(ifp, false);
}

/* The number of VLANs that are left; -1: this one was not there. */
static int remove_vid(ethercom *ec, std::uint16_t vid)
{
    vlanid_entry *found = nullptr;
    int left;
    {
        const mutex_guard guard(ec->ec_lock);
        for (vlanid_entry &entry : ec->ec_vids) {
            if (entry.vid == vid) {
                found = &entry;
                break;
            }
        }
        if (!found)
            return -1;
        ec->ec_vids.remove(found);
        left = --ec->ec_nvlans;
    }
    kmem_delete(found);
    return left;
}

static int add_vid(ethercom *ec, std::uint16_t vid)
{
    auto *entry = kmem_new<vlanid_entry>();
    const mutex_guard guard(ec->ec_lock);

    entry->vid = vid;
    ec->ec_vids.push_back(entry);
    return ++ec->ec_nvlans;
}

int ether_add_vlantag(ifnet *ifp, std::uint16_t tag, bool *enabled_mtu)
{
    ethercom *ec = ethercom_of(ifp);
    const std::uint16_t vid = tag & VLAN_ID_MASK;
    bool enabled = false;
    int error = 0;

    if (add_vid(ec, vid) == 1) {
        const mutex_guard guard(*ifp->if_ioctl_lock);
        error = ether_enable_vlan_mtu(ifp);
        enabled = error == 0;
    }
    if (error <= 0) /* a driver may do without */
        error = ec->ec_vlan_cb ? ec->ec_vlan_cb(ec, vid, true) : 0;
    if (error) {
        remove_vid(ec, vid);
        if (enabled) {
            const mutex_guard guard(*ifp->if_ioctl_lock);
            ether_disable_vlan_mtu(ifp);
        }
        return error;
    }
    if (enabled_mtu)
        *enabled_mtu = enabled;
    return 0;
}

int ether_del_vlantag(ifnet *ifp, std::uint16_t tag)
{
    ethercom *ec = ethercom_of(ifp);
    const std::uint16_t vid = tag & VLAN_ID_MASK;
    const int left = remove_vid(ec, vid);

    if (left < 0)
        return ENOENT;
    if (ec->ec_vlan_cb)
        ec->ec_vlan_cb(ec, vid, false);
    if (left == 0) {
        const mutex_guard guard(*ifp->if_ioctl_lock);
        ether_disable_vlan_mtu(ifp);
    }
    return 0;
}
