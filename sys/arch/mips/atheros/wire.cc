/*
 * Moves packets between the network stack and a port whose memory the processor fills and empties
 * itself, word by word. Outgoing packets wait in the interface's send queue until wire_start()
 * takes one and copies it out; the interrupt handler calls it again while more are waiting.
 * Incoming ones are copied by the handler, filtered if the port is Ethernet, and queued for the
 * input function. Creation asks the port for its kind and attaches either an Ethernet interface or
 * a point-to-point one that carries bare IPv4. Both directions share one buffer in the softc, and
 * a null interrupt handle there keeps wire_start() away from the port.
 */
#include "arch/mips/atheros/wire.h"
#include "abi/errno.h"
#include "abi/sockio.h"
#include "arch/mips/atheros/arbus.h"
#include "arch/mips/atheros/soc.h"
#include "dev/tree/autoconf.h"
#include "io/mbuf/mbuf.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "lib/libkern/string.h"
#include "net/capture/tap.h"
#include "net/ethernet/ether.h"
#include "net/interface/ioctl/clone.h"
#include "net/interface/link_address.h"
#include "net/interface/pktqueue.h"
#include "netinet/ip/ip_var.h"

/* See `board/net/packet_port.h`. */
enum : std::uint32_t {
    PORT_BASE = 0x1e000000,
    PORT_SIZE = 0x4000,
    PORT_COUNT = 2,
    PORT_INTERRUPT = 2, /* of the first one: lines of the CPU */
    // Also the size of the transmit memory, which ends where the receive memory begins: 0x1000 +
    // 4096 = 0x2000.
    PORT_PACKET = 4096,

    PORT_CONTROL = 0x00,
    PORT_STATUS = 0x04,
    PORT_KIND = 0x08,
    PORT_SEND = 0x0c,
    PORT_RECEIVED = 0x10,
    PORT_TRANSMIT_MEMORY = 0x1000,
    PORT_RECEIVE_MEMORY = 0x2000,

    PORT_HAS_RECEIVED = 0x1,
    PORT_CAN_SEND = 0x2,
    PORT_LINK_CHANGED = 0x4,
    PORT_LINK_UP = 0x8,

    PORT_ETHERNET = 1, /* a kind */
};

/* So that the network header behind an Ethernet one is aligned. */
static constexpr int ETHER_ALIGN = 2;
static constexpr int MOST_GROUPS = 64; /* that are told from others */

struct wire_softc {
    ethercom sc_if; /* on a wire that is no Ethernet, only its first part is used */
    std::uint32_t sc_base;
    void *sc_interrupt;                       /* none: the port stays silent */
    bool sc_waiting;                          /* packets are, until the port can send */
    // Sending and receiving both go through it, so they must not interleave. wire_start() raises
    // the level to IPL_VM before it touches it.
    std::uint32_t sc_buffer[PORT_PACKET / 4]; /* the device takes whole words only */
};

static volatile std::uint32_t &reg(const wire_softc *sc, std::uint32_t offset)
{
    return soc_register(sc->sc_base + offset);
}

/* That the port can send is news only while packets wait for it. */
static void wire_interrupts(wire_softc *sc, bool waiting)
{
    // Mirrors the enable bit in the control register, so that wire_start() writes the register
    // only when the answer changes.
    sc->sc_waiting = waiting;
    reg(sc, PORT_CONTROL) =
        PORT_HAS_RECEIVED | PORT_LINK_CHANGED | (waiting ? std::uint32_t{PORT_CAN_SEND} : 0);
}

/* The port says only once that the link has changed. */
static std::uint32_t wire_status(wire_softc *sc)
{
    // Any read may use up the news of a link change, so both wire_start() and the interrupt
    // handler read the register by way of this function.
    const std::uint32_t status = reg(sc, PORT_STATUS);

    if (status & PORT_LINK_CHANGED)
        if_link_state_change(&sc->sc_if, status & PORT_LINK_UP ? IF_LINK_UP : IF_LINK_DOWN);
    return status;
}

static void wire_send_packet(wire_softc *sc, mbuf *m)
{
    ifnet *ifp = &sc->sc_if;
    const int length = m->m_pkthdr.len;
    volatile std::uint32_t *memory = &reg(sc, PORT_TRANSMIT_MEMORY);

    if (ifp->if_bpf)
        bpf_ops->bpf_mtap(ifp->if_bpf, m, BPF_D_OUT);
    // Joins the pieces of the chain, which may have any length, so that the loop below can copy
    // whole words.
    m_copydata(m, 0, length, sc->sc_buffer);
    m_freem(m);
    // Rounds up: 61 bytes take 16 words, the last with 3 bytes of no meaning. The length written
    // below tells the port where the packet ends.
    for (int i = 0; i < (length + 3) / 4; i++)
        memory[i] = sc->sc_buffer[i];
    // Written last, when the whole packet lies in the port's memory.
    reg(sc, PORT_SEND) = length;
    if_count(ifp, IF_STAT_OPACKETS);
}

// Sends one packet at most. If others remain, it asks for an interrupt when the port can send, and
// wire_interrupt() comes back here for the next.
static void wire_start(ifnet *ifp)
{
    const spl_guard level(IPL_VM);
    auto sc = static_cast<wire_softc *>(ifp->if_private);
    // Not fully made yet, or being destroyed: packets stay in the queue.
    if (!sc->sc_interrupt)
        return;
    const bool can_send = wire_status(sc) & PORT_CAN_SEND;
    mbuf *m;
    bool more;
    {
        // One hold of the lock covers both taking the packet and looking for another, so that the
        // two agree. The slow copy is done outside it.
        mutex_guard guard(*ifp->if_sendq.sq_lock);
        m = can_send ? ifp->if_sendq.sq_packets.pop_front() : nullptr;
        more = ifp->if_sendq.sq_packets.sq_head;
    }
    if (m)
        wire_send_packet(sc, m);
    // With two packets queued and the port free, the first goes out and the interrupt is turned
    // on; the call for the second finds the queue empty and turns it off.
    if (more != sc->sc_waiting)
        wire_interrupts(sc, more);
}

/*
 * Like the filter of a network card: frames for this station, for everybody, and for its groups.
 * When these are many, it takes those for all groups.
 */
static bool wire_wants(ethercom *ec, const ether_header *eh)
{
    // The sign matters as well as equality: memcmp() orders addresses by their bytes, which the
    // ranges of groups below rely on.
    auto compare = [=](const std::uint8_t *address) {
        return memcmp(eh->ether_dhost, address, ETHER_ADDR_LEN);
    };

    if (ec->if_flags & IFF_PROMISC || compare(etherbroadcastaddr) == 0)
        return true;
    if (!ether_is_multicast(eh->ether_dhost))
        return compare(reinterpret_cast<const std::uint8_t *>(CLLADDR(ec->if_sadl))) == 0;
    const mutex_guard guard(ec->ec_lock);
    // With 64 groups the list is still searched; from 65 on, every group frame passes.
    if (ec->ec_multicnt > MOST_GROUPS)
        return true;
    for (const ether_multi &enm : ec->ec_multiaddrs) {
        // Both ends belong to the range. A single group has the same address at both.
        if (compare(enm.enm_addrlo) >= 0 && compare(enm.enm_addrhi) <= 0)
            return true;
    }
    return false;
}

static mbuf *wire_take_packet(wire_softc *sc, int length)
{
    const bool ethernet = sc->sc_if.if_type == IFT_ETHER;
    const volatile std::uint32_t *memory = &reg(sc, PORT_RECEIVE_MEMORY);
    for (int i = 0; i < (length + 3) / 4; i++)
        sc->sc_buffer[i] = memory[i];
    // Gives the memory back to the port, so it must follow the copy. It also comes before the
    // filter may return, or the loop in wire_interrupt() would meet the same packet again.
    reg(sc, PORT_RECEIVED) = 0;

    if (ethernet && !wire_wants(&sc->sc_if, reinterpret_cast<ether_header *>(sc->sc_buffer)))
        return nullptr;
    mbuf *m = m_gethdr(M_NOSLEEP, MT_DATA);
    if (m) {
        m->m_pkthdr.rcvif.index = sc->sc_if.if_index;
        // The Ethernet header has 14 bytes; begun at offset 2 it ends at 16, on a word boundary.
        m->m_data += ethernet ? ETHER_ALIGN : 0;
        m_copyback(m, 0, length, sc->sc_buffer);
        // m_copyback() reports no failure when it runs out of mbufs. A packet shorter than asked
        // for is the only sign.
        if (m->m_pkthdr.len == length)
            return m;
    }
    // Counts packets lost for want of memory, not frames that the filter refused.
    if_count(&sc->sc_if, IF_STAT_IQDROPS);
    return m_freem(m);
}

static int wire_interrupt(void *argument)
{
    auto sc = static_cast<wire_softc *>(argument);
    ifnet *ifp = &sc->sc_if;
    const std::uint32_t status = wire_status(sc);

    // Empties the port, as several packets may have come by the time of one interrupt. A length of
    // 0 ends it.
    while (const int length = int(reg(sc, PORT_RECEIVED))) {
        if (mbuf *m = wire_take_packet(sc, length))
            if_percpuq_enqueue(ifp->if_percpuq, m);
    }
    if (sc->sc_waiting && status & PORT_CAN_SEND)
        wire_start(ifp);
    return 1;
}

// For the point-to-point kind only. There is no link header to look at, so everything goes to the
// IPv4 queue; what is refused, or comes while the interface is down, is freed here.
static void wire_input(ifnet *ifp, mbuf *m)
{
    // Counted first, because the queue owns the packet once it is accepted.
    if_count(ifp, IF_STAT_IBYTES, m->m_pkthdr.len);
    if (!(ifp->if_flags & IFF_UP) || !pktq_enqueue(ip_pktq, m, 0))
        m_freem(m);
}

// Takes over the packet even when it fails, so the caller must not free it again.
static int wire_output(ifnet *ifp, mbuf *m, const sockaddr *to, const rtentry *)
{
    if (to->sa_family != AF_INET || m->m_pkthdr.len > int{PORT_PACKET}) {
        m_freem(m);
        return to->sa_family != AF_INET ? EAFNOSUPPORT : EMSGSIZE;
    }
    return ifq_enqueue(ifp, m);
}

static int wire_ioctl(ifnet *ifp, unsigned long command, void *data)
{
    auto request = static_cast<const ifreq *>(data);

    switch (command) {
    case IFIOC_INITADDR:
        // Giving the interface an address also brings it up.
        ifp->if_flags |= IFF_UP;
        static_cast<ifaddr *>(data)->ifa_rtrequest = p2p_rtrequest;
        return 0;
    case IFIOC_ADDMULTI:
    case IFIOC_DELMULTI:
        return request->ifr_addr.sa_family == AF_INET ? 0 : EAFNOSUPPORT;
    case IFIOC_SETMTU:
        // 68 is the smallest MTU that IPv4 allows; the upper limit is what the port's memory
        // holds.
        if (request->ifr_mtu < 68 || request->ifr_mtu > int{PORT_PACKET})
            return EINVAL;
        break;
    }
    const int error = ifioctl_common(ifp, command, data);
    // ENETRESET asks for the hardware to be set up again. Nothing in the port depends on these
    // settings, so it counts as success.
    return error == ENETRESET ? 0 : error;
}

static void wire_attach_network(ifnet *ifp) HAS_IT_ALONE
{
    ifp->if_mtu = 1500;
    ifp->if_flags = IFF_PTP | IFF_MULTICAST | IFF_RUNNING;
    ifp->if_dlt = DLT_RAW;
    ifp->if_ops.output = wire_output;
    ifp->if_ops.input = wire_input;
    ifp->if_ops.ioctl = wire_ioctl;
    if_alloc_sadl(ifp);
    bpf_attach(ifp, DLT_RAW, 0);
}

static int wire_ether_init(ifnet *ifp)
{
    ifp->if_flags |= IFF_RUNNING;
    return 0;
}

static void wire_ether_stop(ifnet *ifp, int)
{
    ifp->if_flags &= ~IFF_RUNNING;
}

/* The filter looks at the groups itself, so there is nothing to do when they change. */
static int wire_ether_ioctl(ifnet *ifp, unsigned long command, void *data)
{
    int error = ether_ioctl(ifp, command, data);

    return error == ENETRESET ? 0 : error;
}

static void wire_attach_ethernet(ifnet *ifp, int unit)
{
    // The 2 marks an address as locally administered and not a group. The unit in the fifth byte
    // keeps the two ports apart.
    const std::uint8_t address[ETHER_ADDR_LEN] = {2, 0, 0, 0, std::uint8_t(unit), 1};

    ifp->if_flags = IFF_BROADCAST | IFF_SIMPLEX | IFF_MULTICAST;
    ifp->if_ops.init = wire_ether_init;
    ifp->if_ops.stop = wire_ether_stop;
    ifp->if_ops.ioctl = wire_ether_ioctl;
    ether_ifattach(ifp, address);
}

static int wire_clone_create(if_clone *cloner, int unit)
{
    if (unit >= int{PORT_COUNT})
        return ENXIO;
    auto sc = kmem_new<wire_softc>();
    ifnet *ifp = &sc->sc_if;
    void *interrupt = arbus_intr_establish(PORT_INTERRUPT + unit, -1, wire_interrupt, sc);
    if (!interrupt) {
        kmem_delete(sc);
        return ENOMEM;
    }

    sc->sc_base = PORT_BASE + unit * PORT_SIZE;
    if_initname(ifp, cloner->ifc_name, unit);
    ifp->if_private = sc;
    // ether_ifattach() changes it to IFT_ETHER. Receiving and destroying tell the two kinds of
    // port apart by that.
    ifp->if_type = IFT_OTHER;
    ifp->if_baudrate = 100000000;
    ifp->if_capabilities = IFCAP_TSO4; /* IP cuts the segments */
    ifp->if_ops.start = wire_start;
    if_initialize(ifp);
    ifp->if_percpuq = if_percpuq_create(ifp);
    if (reg(sc, PORT_KIND) == PORT_ETHERNET)
        wire_attach_ethernet(ifp, unit);
    else
        wire_attach_network(ifp);
    if_register(ifp);

    if_link_state_change(ifp, reg(sc, PORT_STATUS) & PORT_LINK_UP ? IF_LINK_UP : IF_LINK_DOWN);
    const spl_guard level(IPL_VM);
    // From here on wire_start() may use the port. Packets queued earlier were left alone, so the
    // next line asks for an interrupt to send them; if there are none, wire_start() turns it off
    // again.
    sc->sc_interrupt = interrupt;
    wire_interrupts(sc, true); /* for packets that came before */
    return 0;
}

static int wire_clone_destroy(ifnet *ifp)
{
    auto sc = static_cast<wire_softc *>(ifp->if_private);

    ifp->if_flags &= ~IFF_RUNNING;
    // Kept aside, since the field is cleared before the handler is removed.
    void *interrupt = sc->sc_interrupt;
    {
        const spl_guard level(IPL_VM);
        // The port is silenced and the handle cleared at one raised level, so no wire_start() can
        // come between and turn interrupts on again.
        reg(sc, PORT_CONTROL) = 0;
        sc->sc_interrupt = nullptr;
    }
    // Must precede freeing the softc, which is the handler's argument.
    arbus_intr_disestablish(interrupt);
    if (ifp->if_type == IFT_ETHER)
        ether_ifdetach(ifp);
    else
        bpf_detach(ifp);
    if_detach(ifp);
    kmem_delete(sc);
    return 0;
}

static constinit if_clone wire_cloner = {
    .ifc_list = {},
    .ifc_name = "wire",
    .ifc_namelen = 4,
    .ifc_create = wire_clone_create,
    .ifc_destroy = wire_clone_destroy,
};

void wire_init()
{
    if_clone_attach(&wire_cloner);
}

static int wire_match(device *, cfdata *, void *)
{
    return 1;
}

static void wire_attach(device *, device *self, void *)
{
    // Creation is called directly here, not by way of the interface cloner, so its lock is taken
    // here.
    const mutex_guard guard(if_clone_mtx);

    aprint_normal("%s: packet port\n", device_xname(self));
    if (wire_clone_create(&wire_cloner, device_unit(self)) != 0)
        config_attach_failed(self);
}

static constinit cfdriver wire_cd = {.cd_name = "wire", .cd_class = DV_IFNET};
// Has no size for a softc: wire_clone_create() allocates that itself, with or without a device.
static constinit cfattach wire_ca = {
    .ca_name = "wire",
    .ca_flags = DVF_PRIV_ALLOC,
    .ca_match = wire_match,
    .ca_attach = wire_attach,
};

void wire_attach_devices()
{
    // The star lets one entry attach repeatedly, with a new unit each time.
    static constinit cfdata entry = {"wire", "wire", 0, FSTATE_STAR, nullptr, 0, nullptr};

    // Driver and attachment are entered first, because attaching looks them up by name.
    config_cfdriver_attach(&wire_cd);
    config_cfattach_attach("wire", &wire_ca);
    for (int unit = 0; unit < int{PORT_COUNT}; unit++)
        config_attach_pseudo(&entry);
}
