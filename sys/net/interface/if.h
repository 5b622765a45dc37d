/*
 * Network interfaces. A driver owns the record and gets it with if_alloc(). Then an interface is
 *
 * - initialised (if_initialize): it has its index, its locks and its counters;
 * - registered (if_register): it is on the lists, where everybody finds it, up or down;
 * - deactivated (if_deactivate): its operations refuse, and no lookup finds it any more;
 * - detached (if_detach): nobody refers to it, there is no address, route or packet of it left, and
 *   the driver frees it with if_free().
 *
 * `ifnet_mtx` guards the lists and the table of indexes. Readers walk `ifnet_pslist` in a
 * passive-serialisation read section, and take a passive reference to keep an interface longer:
 * if_get() and its like return one, if_put() gives it back, and the thread stays on its CPU
 * meanwhile (bound_guard).
 *
 * `if_ioctl_lock` is held while an interface is configured: by all ioctls, for addresses, for up
 * and down. `sq_lock` guards the send queue and what is known of the link. In this order:
 * `if_clone_mtx`, `if_ioctl_lock`, `sq_lock`.
 */
#pragma once

#include "abi/if.h"
#include "kern/sync/mutex.h"
#include "kern/thread/workqueue.h"
#include "net/interface/address/ifaddr.h"
#include "net/interface/packet_queue.h"
#include "net/interface/stats.h"

struct bpf_if;
struct if_percpuq;
struct if_deferred_start;
struct if_watchdog_rec;
struct krwlock;
struct lwp;
struct pfil_head;
struct simplehook;
struct simplehook_entry;
struct sysctllog;

/* What a driver does. if_register() fills in what it leaves out. */
struct ifnet_ops {
    /* Send to an address. Takes the packet, also when it fails. */
    int (*output)(ifnet *, mbuf *, const sockaddr *, const rtentry *);
    void (*input)(ifnet *, mbuf *);   /* takes the packet */
    void (*start)(ifnet *);           /* there is something on the send queue */
    int (*transmit)(ifnet *, mbuf *); /* a packet with its link header; if_transmit() queues it */
    /* These three are called with `if_ioctl_lock`, but for IFIOC_ADDMULTI and IFIOC_DELMULTI. */
    int (*ioctl)(ifnet *, unsigned long command, void *data);
    int (*init)(ifnet *);
    void (*stop)(ifnet *, int disable);
    void (*slowtimo)(ifnet *); /* `if_watchdog_timer` ran out */
    void (*drain)(ifnet *);
    void (*tap)(bpf_if *, mbuf *, unsigned direction);
};

struct if_sendq {
    kmutex *sq_lock;
    packet_queue sq_packets GUARDED_BY(sq_lock);
    unsigned sq_altq_flags;
};

/* `sq_altq_flags` */
inline constexpr unsigned ALTQ_ENABLED = 0x2; /* a queueing discipline chooses what goes next */

inline constexpr std::size_t IF_AFDATA_COUNT = 37; /* families, from 0 */

struct ifnet {
    void *if_private; /* the driver's */
    tailq_link<ifnet> if_list_entry;
    tailq<ifaddr, &ifaddr::ifa_entry> if_addrlist GUARDED_BY(if_ioctl_lock);
    char if_name[IFNAMSIZ];
    int if_promisc_count WRITES_GUARDED_BY(if_ioctl_lock); /* who wants to see all packets */
    bpf_if *if_bpf;                                        /* null: nobody can capture here */
    std::uint16_t if_index;                                /* from 1 */
    std::int16_t if_watchdog_timer;                        /* seconds; 0: off */
    std::uint16_t if_flags;                                /* IFF_ */
    std::uint16_t if_extflags;                             /* IFEF_ */
    std::uint8_t if_type;                                  /* IFT_ */
    std::uint8_t if_addrlen;                               /* of link-level addresses */
    std::uint8_t if_hdrlen;                                /* of the link-level header */
    int if_link_state WRITES_GUARDED_BY(if_sendq.sq_lock);
    std::uint64_t if_mtu WRITES_GUARDED_BY(if_ioctl_lock);
    std::int64_t if_metric WRITES_GUARDED_BY(if_ioctl_lock);
    std::uint64_t if_baudrate; /* bits a second */
    /*
     * Of IFF_UP, or since when the counters count. CARP stamps it for each message, too. No lock
     * orders these: a time that is wrong by less than a second does no harm.
     */
    timespec if_lastchange;
    percpu *if_stats;
    ifnet_ops if_ops;
    struct if_sendq if_sendq;
    ifaddr *if_dl;
    const sockaddr_dl *if_sadl;
    ifaddr *if_hwdl;
    const std::uint8_t *if_broadcastaddr; /* the link layer's; or null */
    int if_dlt;                           /* what captured packets begin with */
    pfil_head *if_pfilhead;
    std::uint64_t if_capabilities;                               /* IFCAP_ that the driver offers */
    std::uint64_t if_capenable WRITES_GUARDED_BY(if_ioctl_lock); /* IFCAP_ in use */
    unsigned if_carp WRITES_GUARDED_BY(softnet_lock); /* virtual hosts on this interface */
    std::uint32_t if_csum_flags_tx;                   /* M_CSUM_ that the hardware does */
    std::uint32_t if_csum_flags_rx;
    void *if_afdata[IF_AFDATA_COUNT]; /* what each family keeps here */
    std::uint64_t if_index_gen;       /* no other interface ever has the same */
    sysctllog *if_sysctl_nodes;
    int (*if_initaddr)(ifnet *, ifaddr *, bool source); /* in place of IFIOC_INITADDR; or null */
    int (*if_setflags)(ifnet *, std::uint16_t flags);   /* in place of IFIOC_SETFLAGS; or null */
    kmutex *if_ioctl_lock;
    char *if_description GUARDED_BY(if_ioctl_lock); /* IFDESCRSIZE bytes, or null */
    if_watchdog_rec *if_slowtimo_rec;
    krwlock *if_afdata_lock;
    struct if_percpuq *if_percpuq; /* null: the driver calls if_input() */
    work if_link_work;
    std::uint16_t if_link_queue GUARDED_BY(if_sendq.sq_lock);
    bool if_link_scheduled GUARDED_BY(if_sendq.sq_lock);
    bool if_link_detaching GUARDED_BY(if_sendq.sq_lock);
    pslist_link<ifnet> if_pslist_entry;
    psref_target if_psref;
    pslist<ifaddr, &ifaddr::ifa_pslist_entry> if_addr_pslist WRITES_GUARDED_BY(if_ioctl_lock);
    struct if_deferred_start *if_deferred_start;
    simplehook *if_linkstate_hooks;
};

/* `if_extflags` */
inline constexpr std::uint16_t IFEF_MPSAFE = 0x1; /* the driver needs no big kernel lock */

extern "C" {
extern kmutex ifnet_mtx;
/* Both in the order in which interfaces were registered. */
extern tailq<ifnet, &ifnet::if_list_entry> ifnet_list GUARDED_BY(ifnet_mtx);
extern pslist<ifnet, &ifnet::if_pslist_entry> ifnet_pslist WRITES_GUARDED_BY(ifnet_mtx);
extern psref_class *ifnet_psref_class;
extern unsigned if_indexlim;
extern int ifqmaxlen;      /* packets in a send queue, unless the driver says otherwise */
extern pfil_head *if_pfil; /* told of all interfaces that come and go */
extern ifnet *lo0ifp;

/* Start-up. */
void ifinit1();
void ifinit();
void ifinit_post();
void if_attachdomain();

ifnet *if_alloc(std::uint8_t type);
void if_free(ifnet *);
void if_initname(ifnet *, const char *name, int unit);
void if_initialize(ifnet *);
void if_register(ifnet *);
void if_attach(ifnet *); /* both, with a queue for input from interrupts between them */
void if_deactivate(ifnet *);
bool if_is_deactivated(const ifnet *);
void if_detach(ifnet *);

/* By name or number; null: there is none. These two are for read sections, without a reference. */
ifnet *ifunit(const char *name);
ifnet *if_byindex(unsigned index);
ifnet *_if_byindex(unsigned index); /* also if it is deactivated */
ifnet *if_get(const char *name, psref *);
ifnet *if_get_byindex(unsigned index, psref *);
ifnet *if_get_bylla(const void *address, std::uint8_t length, psref *);
void if_acquire(ifnet *, psref *);
void if_put(ifnet *, psref *); /* null is allowed */
bool if_held(const ifnet *);

/* Configuration. These take the interface's lock. */
void if_up(ifnet *);
void if_down(ifnet *);
int ifpromisc(ifnet *, int on); /* counted */

/* And these want it held. */
void if_up_locked(ifnet *ifp) REQUIRES(ifp->if_ioctl_lock);
void if_down_locked(ifnet *ifp) REQUIRES(ifp->if_ioctl_lock);
int ifpromisc_locked(ifnet *ifp, int on) REQUIRES(ifp->if_ioctl_lock);
int if_flags_set(ifnet *ifp, std::uint16_t flags) REQUIRES(ifp->if_ioctl_lock);
int if_ioctl(ifnet *, unsigned long command, void *data);
int if_init(ifnet *ifp) REQUIRES(ifp->if_ioctl_lock);
void if_stop(ifnet *ifp, int disable) REQUIRES(ifp->if_ioctl_lock);
void ifa_insert(ifnet *ifp, ifaddr *) REQUIRES(ifp->if_ioctl_lock);
void ifa_remove(ifnet *ifp, ifaddr *) REQUIRES(ifp->if_ioctl_lock);
/* Tell the driver of an address; without `source` only the peer's is new. */
int if_addr_init(ifnet *ifp, ifaddr *, bool source) REQUIRES(ifp->if_ioctl_lock);

/* What any interface answers to ioctls, and what a driver passes on to. ENOTTY. */
int ifioctl_common(ifnet *, unsigned long command, void *data);
int doifioctl(socket *, unsigned long command, void *data, lwp *);
int ifreq_setaddr(unsigned long command, ifreq *, const sockaddr *); /* EFBIG */
void if_export_if_data(ifnet *, if_data *, bool zero);

/*
 * Packets that a driver received. From interrupts they go through a queue of the CPU; in threads
 * and soft interrupts if_input() hands them on at once.
 */
struct if_percpuq *if_percpuq_create(ifnet *);
void if_percpuq_destroy(struct if_percpuq *); /* null is allowed */
void if_percpuq_enqueue(struct if_percpuq *, mbuf *);
void if_input(ifnet *, mbuf *);

/* Packets to be sent, with their link-level header. ENOBUFS; the packet is taken in any case. */
int if_transmit(ifnet *, mbuf *);
int if_transmit_lock(ifnet *, mbuf *);
int ifq_enqueue(ifnet *, mbuf *);
/* Into a queue of the driver's own, or, with null, the send queue. Does not start the driver. */
int ifq_enqueue2(ifnet *, packet_queue *, mbuf *);

void if_drain(); /* all drivers free packets that they can do without */

/* For drivers that go on sending in a soft interrupt. Null: call `start`. */
void if_deferred_start_init(ifnet *, void (*)(ifnet *));
void if_schedule_deferred_start(ifnet *);

/* The link came or went; from interrupts, too. Protocols and hooks are told in a thread. */
void if_link_state_change(ifnet *, int state);
void if_domain_link_state_change(ifnet *, int state);
simplehook_entry *if_linkstate_change_establish(ifnet *, int (*)(void *), void *);
void if_linkstate_change_disestablish(ifnet *, simplehook_entry *, kmutex *);

/* For tunnels: EIO once a packet went through more than `limit` of them. */
int if_tunnel_check_nesting(ifnet *, mbuf *, int limit);
percpu *if_tunnel_alloc_ro_percpu();
void if_tunnel_free_ro_percpu(percpu *);
void if_tunnel_ro_percpu_rtcache_free(percpu *);
}

inline bool IFNET_LOCKED(const ifnet *ifp) ASSERTS_HELD(ifp->if_ioctl_lock)
{
    return mutex_owned(ifp->if_ioctl_lock);
}

/* Packets can go in and out. */
inline bool if_is_running(const ifnet *ifp)
{
    constexpr unsigned both = IFF_UP | IFF_RUNNING;

    return (ifp->if_flags & both) == both;
}

/* Count one, or so many; or a packet and its length. */
inline void if_count(ifnet *ifp, if_counter which, std::uint64_t amount = 1)
{
    if_counters(ifp->if_stats)[which] += amount;
}

inline void if_count(ifnet *ifp, if_counter packets, if_counter bytes, unsigned length)
{
    if_counters counters(ifp->if_stats);
    counters[packets]++;
    counters[bytes] += length;
}

/* Visit all live interfaces, each with a passive reference. See pslist_walk(). */
template <class Visit>
int if_walk(Visit visit)
{
    return pslist_walk(
        ifnet_pslist, ifnet_psref_class, [](ifnet *ifp) { return &ifp->if_psref; },
        [](ifnet *ifp) { return !if_is_deactivated(ifp); }, visit);
}

/* And all addresses of an interface. */
template <class Visit>
int if_walk_addresses(const ifnet *ifp, Visit visit)
{
    return pslist_walk(
        ifp->if_addr_pslist, ifa_psref_class, [](ifaddr *ifa) { return &ifa->ifa_psref; },
        [](ifaddr *) { return true; }, visit);
}
