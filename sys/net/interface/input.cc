/* The way of received packets from a driver to the link layer. */
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "kern/cpu/info.h"
#include "kern/cpu/xcall.h"
#include "kern/sched/softint.h"
#include "kern/sysctl/sysctl.h"
#include "net/capture/tap.h"
#include "net/interface/impl.h"

// A driver's interrupt puts packets in, and a soft interrupt on the same CPU takes them out; so
// the queues need no lock, only a raised level.
struct if_percpuq {
    ifnet *ipq_ifp;
    void *ipq_si;
    percpu *ipq_ifqs; /* a packet_queue for each CPU, which only that CPU touches, at IPL_VM */
};

inline constexpr int PERCPUQ_MAXLEN = 256;
inline constexpr int PERCPUQ_TURN = 32; /* packets; then IP and other interfaces go on */

/* This CPU's queue, for a scope. */
class local_queue
{
public:
    explicit local_queue(percpu *queues)
        : queues_(queues), queue_(static_cast<packet_queue *>(percpu_getref(queues)))
    {
    }
    ~local_queue() { percpu_putref(queues_); }
    local_queue(const local_queue &) = delete;
    local_queue &operator=(const local_queue &) = delete;

    packet_queue *operator->() const { return queue_; }

private:
    // Declared first, so that the level is raised before the CPU's queue is looked up and lowered
    // only after it was given back; in between the thread cannot move to another CPU.
    const spl_guard level_{IPL_VM};
    percpu *queues_;
    packet_queue *queue_;
};

static void input_packet(ifnet *ifp, mbuf *m)
{
    if_count(ifp, IF_STAT_IPACKETS);
    // Capture comes first, because input takes the packet and may free it.
    if (ifp->if_bpf)
        (ifp->if_ops.tap ? ifp->if_ops.tap : bpf_ops->bpf_mtap)(ifp->if_bpf, m, BPF_D_IN);
    ifp->if_ops.input(ifp, m);
}

void if_input(ifnet *ifp, mbuf *m)
{
    KASSERT(ifp->if_percpuq == NULL);
    KASSERT(!cpu_intr_p());
    input_packet(ifp, m);
}

/* Whoever removes the queue waits for one turn only: of an interface that goes, it takes all. */
static void if_percpuq_softint(void *argument)
{
    auto ipq = static_cast<struct if_percpuq *>(argument);

    // 256 packets take eight full turns and a ninth that finds the queue empty. For a deactivated
    // interface there is no limit, so the turn ends with an empty queue and schedules no other.
    for (int count = 0; count < PERCPUQ_TURN || if_is_deactivated(ipq->ipq_ifp); count++) {
        // The temporary queue lives to the end of this statement, so the packet is handed on at
        // the lower level again.
        mbuf *m = local_queue(ipq->ipq_ifqs)->pop_front();
        if (!m)
            return;
        input_packet(ipq->ipq_ifp, m);
    }
    softint_schedule(ipq->ipq_si);
}

void if_percpuq_enqueue(struct if_percpuq *ipq, mbuf *m)
{
    KASSERT(ipq != NULL);
    const local_queue queue(ipq->ipq_ifqs);

    // The newest packet goes when there is no room; those before it keep their place.
    if (queue->full()) {
        queue->sq_drops++;
        m_freem(m);
        return;
    }
    queue->push_back(m);
    softint_schedule(ipq->ipq_si);
}

/* The sum of all CPUs' drops. */
static int sysctl_percpuq_drops_handler(const sysctl_request *r, const sysctlnode *node)
{
    auto ipq = static_cast<struct if_percpuq *>(node->sysctl_data.low);
    std::uint64_t sum = 0;

    // Each CPU adds its own count, as no other may touch its queue.
    percpu_foreach_xcall(
        ipq->ipq_ifqs, XC_HIGHPRI | xc_encode_ipl(IPL_SOFTNET),
        [](void *queue, void *total, cpu_info *) {
            *static_cast<std::uint64_t *>(total) += static_cast<packet_queue *>(queue)->sq_drops;
        },
        &sum);
    return sysctl_lookup_in(r, node, sum);
}

struct if_percpuq *if_percpuq_create(ifnet *ifp)
{
    auto ipq = kmem_new<struct if_percpuq>();
    // Without IFEF_MPSAFE the soft interrupt runs with the big kernel lock.
    const unsigned mpsafe = ifp->if_extflags & IFEF_MPSAFE ? unsigned{SOFTINT_MPSAFE} : 0;

    ipq->ipq_ifp = ifp;
    ipq->ipq_si = softint_establish(SOFTINT_NET | mpsafe, if_percpuq_softint, ipq);
    ipq->ipq_ifqs = percpu_create(
        sizeof(packet_queue),
        [](void *queue, void *, cpu_info *) {
            static_cast<packet_queue *>(queue)->sq_maxlen = PERCPUQ_MAXLEN;
        },
        nullptr, nullptr);

    const sysctl_item drops[] = {{.number = CTL_CREATE,
                                  .name = "drops",
                                  .type = CTLTYPE_QUAD,
                                  .data = ipq,
                                  .handler = sysctl_percpuq_drops_handler}};
    if (if_create_settings(ifp, "rcvq", drops))
        printf("%s: could not attach sysctl nodes\n", ifp->if_name);
    return ipq;
}

void if_percpuq_destroy(struct if_percpuq *ipq)
{
    if (!ipq)
        return;
    // This waits for a turn under way. Only then may one CPU empty the queues of all the others,
    // and the driver must have stopped enqueueing before.
    softint_disestablish(ipq->ipq_si);
    percpu_foreach(
        ipq->ipq_ifqs,
        [](void *queue, void *, cpu_info *) {
            while (mbuf *m = static_cast<packet_queue *>(queue)->pop_front())
                m_freem(m);
        },
        nullptr);
    percpu_free(ipq->ipq_ifqs, sizeof(packet_queue));
    kmem_delete(ipq);
}
