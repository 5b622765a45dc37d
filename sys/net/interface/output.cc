/* The way of packets to a driver. */
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/sched/preempt.h"
#include "kern/sched/softint.h"
#include "kern/thread/bound.h"
#include "net/interface/impl.h"

struct if_deferred_start {
    ifnet *ds_ifp;
    void (*ds_func)(ifnet *);
    void *ds_si;
};

/* The interface's drops count whichever of its queues was full. */
static int drop_packet(ifnet *ifp, mbuf *m) REQUIRES(ifp->if_sendq.sq_lock)
{
    ifp->if_sendq.sq_packets.sq_drops++;
    m_freem(m);
    return ENOBUFS;
}

static int append_to_sendq(ifnet *ifp, mbuf *m)
{
    mutex_guard guard(*ifp->if_sendq.sq_lock);
    packet_queue &queue = ifp->if_sendq.sq_packets;
    if (queue.full())
        return drop_packet(ifp, m);
    queue.push_back(m);
    return 0;
}

/* The driver guards the queue. */
static int append_to_own_queue(ifnet *ifp, packet_queue *queue, mbuf *m)
{
    if (queue->full()) {
        mutex_guard guard(*ifp->if_sendq.sq_lock);
        return drop_packet(ifp, m);
    }
    queue->push_back(m);
    return 0;
}

/* Memory is short. In an interrupt the list cannot be walked. */
void if_drain()
{
    if (cpu_intr_p())
        return;
    const bound_guard bound;
    if_walk([](ifnet *ifp) {
        if (ifp->if_ops.drain)
            ifp->if_ops.drain(ifp);
        return 0;
    });
}

/* Drivers count the packets when they have sent them. */
int if_transmit(ifnet *ifp, mbuf *m)
{
    const int flags = m->m_flags;
    const int length = m->m_pkthdr.len;

    if (int error = append_to_sendq(ifp, m))
        return error;
    if_count(ifp, IF_STAT_OBYTES, length);
    if (flags & M_MCAST)
        if_count(ifp, IF_STAT_OMCASTS);
    if (!(ifp->if_flags & IFF_TXBUSY))
        ifp->if_ops.start(ifp);
    return 0;
}

int if_transmit_lock(ifnet *ifp, mbuf *m)
{
    return ifp->if_ops.transmit(ifp, m);
}

int ifq_enqueue(ifnet *ifp, mbuf *m)
{
    return ifp->if_ops.transmit(ifp, m);
}

int ifq_enqueue2(ifnet *ifp, packet_queue *queue, mbuf *m)
{
    int error = queue ? append_to_own_queue(ifp, queue, m) : append_to_sendq(ifp, m);
    if (error)
        if_count(ifp, IF_STAT_OERRORS);
    return error;
}

/*
 * Deferred start: a driver's interrupt handler asks for the soft interrupt, which goes on sending.
 */
static void if_deferred_start_softint(void *argument)
{
    auto ds = static_cast<struct if_deferred_start *>(argument);
    ds->ds_func(ds->ds_ifp);
}

static void if_deferred_start_common(ifnet *ifp)
{
    const spl_guard level(IPL_VM);
    ifp->if_ops.start(ifp);
}

void if_deferred_start_init(ifnet *ifp, void (*function)(ifnet *))
{
    auto ds = kmem_new<struct if_deferred_start>();
    const unsigned mpsafe = ifp->if_extflags & IFEF_MPSAFE ? unsigned{SOFTINT_MPSAFE} : 0;

    ds->ds_ifp = ifp;
    ds->ds_func = function ? function : if_deferred_start_common;
    ds->ds_si = softint_establish(SOFTINT_NET | mpsafe, if_deferred_start_softint, ds);
    ifp->if_deferred_start = ds;
}

void if_deferred_start_fini(ifnet *ifp)
{
    struct if_deferred_start *ds = ifp->if_deferred_start;
    if (!ds)
        return;
    softint_disestablish(ds->ds_si);
    kmem_delete(ds);
    ifp->if_deferred_start = nullptr;
}

/* A driver with a `transmit` of its own has queues of its own, too. */
static bool may_have_packets(const ifnet *ifp)
{
    const auto transmit = ifp->if_ops.transmit;
    const bool own = transmit && transmit != if_transmit && transmit != if_nulltransmit;
    return (own && !(ifp->if_sendq.sq_altq_flags & ALTQ_ENABLED)) ||
           read_unlocked(ifp->if_sendq.sq_packets.sq_head);
}

void if_schedule_deferred_start(ifnet *ifp)
{
    KASSERT(ifp->if_deferred_start != NULL);

    if (!may_have_packets(ifp))
        return;
    const kpreempt_guard on_this_cpu;
    softint_schedule(ifp->if_deferred_start->ds_si);
}
