/*
 * Carries packets from whoever received them to a protocol's soft interrupt, through one pcq for
 * each CPU. pktq_enqueue() fills the queue of the CPU that the hash selects and schedules the
 * handler there, which takes the packets out with pktq_dequeue(). pktq_barrier() sends markers
 * down the same queues and waits until `pq_barrier` has counted them. `pq_lock` keeps barriers,
 * flushes and swaps of the queues apart, while enqueueing and dequeueing do without it.
 */
#include "net/interface/pktqueue.h"
#include "abi/errno.h"
#include "io/mbuf/mbuf.h"
#include "kern/alloc/kmem.h"
#include "kern/cpu/cpu.h"
#include "kern/cpu/info.h"
#include "kern/cpu/xcall.h"
#include "kern/sched/preempt.h"
#include "kern/sched/softint.h"
#include "kern/sched/switch.h"
#include "kern/sync/percpu.h"
#include "lib/container/pcq.h"
#include "machine/atomic.h"
#include "machine/cache_line.h"
#include "net/interface/netstat.h"
#include <utility>

/* `pq_counters` */
enum : unsigned {
    PQCNT_ENQUEUE,
    PQCNT_DEQUEUE,
    PQCNT_DROP,
    PQCNT_NCOUNTERS,
};

struct pktqueue {
    kmutex pq_lock;               /* one barrier, flush or change of the length at a time */
    volatile unsigned pq_barrier; /* markers that came out */
    // Starts a new cache line, so that writes to `pq_lock` and `pq_barrier` do not disturb CPUs
    // that read the pointers below.
    alignas(COHERENCY_UNIT) unsigned pq_maxlen;
    percpu *pq_counters;
    void *pq_sih;
    percpu *pq_pcq; /* a pointer to each CPU's pcq */
    list_link<pktqueue> pq_list;
};

static constinit krwlock pktqueue_list_lock = {};
/* Newest first. */
static constinit list<pktqueue, &pktqueue::pq_list> pktqueue_list GUARDED_BY(pktqueue_list_lock);

/* What a barrier puts into a queue. It never is a packet. */
static mbuf *const PKTQ_MARKER = reinterpret_cast<mbuf *>(~std::uintptr_t{0});

/* One place of a pcq always stays free. */
static pcq *create_pcq(unsigned length)
{
    // 256 packets need 257 places. At PCQ_MAXLEN itself no place can be added, so one packet fewer
    // fits.
    return pcq_create(length < PCQ_MAXLEN ? length + 1 : PCQ_MAXLEN, KM_SLEEP);
}

static pcq *queue_of(pktqueue *pq, cpu_info *ci)
{
    const kpreempt_guard on_this_cpu;
    return *static_cast<pcq **>(percpu_getptr_remote(pq->pq_pcq, ci));
}

static void count(pktqueue *pq, unsigned which)
{
    netstat_add(pq->pq_counters, which);
}

static void schedule(pktqueue *pq, cpu_info *ci)
{
    const kpreempt_guard on_this_cpu;
    softint_schedule_cpu(pq->pq_sih, ci);
}

pktqueue *pktq_create(unsigned maximum_length, void (*handler)(void *), void *argument)
{
    auto pq = kmem_new<pktqueue>();
    pq->pq_sih = softint_establish(SOFTINT_NET | SOFTINT_MPSAFE | SOFTINT_RCPU, handler, argument);
    if (!pq->pq_sih) {
        kmem_delete(pq);
        return nullptr;
    }
    // Set before percpu_create(), whose constructor reads the length through the pointer passed to
    // it.
    pq->pq_maxlen = maximum_length;
    pq->pq_counters = percpu_alloc(PQCNT_NCOUNTERS * sizeof(std::uint64_t));
    pq->pq_pcq = percpu_create(
        sizeof(pcq *),
        [](void *slot, void *length, cpu_info *) {
            *static_cast<pcq **>(slot) = create_pcq(*static_cast<unsigned *>(length));
        },
        [](void *slot, void *, cpu_info *) {
            pcq *queue = *static_cast<pcq **>(slot);
            KASSERT(pcq_peek(queue) == NULL);
            pcq_destroy(queue);
        },
        &pq->pq_maxlen);
    mutex_init(&pq->pq_lock, MUTEX_DEFAULT, IPL_NONE);

    rw_write_guard guard(pktqueue_list_lock);
    pktqueue_list.push_front(pq);
    return pq;
}

void pktq_destroy(pktqueue *pq)
{
    {
        // Out of the list first, so that pktq_ifdetach() no longer finds it. If that is under way,
        // it holds the lock and is waited for.
        rw_write_guard guard(pktqueue_list_lock);
        pktqueue_list.remove(pq);
    }
    percpu_free(pq->pq_pcq, sizeof(pcq *));
    percpu_free(pq->pq_counters, PQCNT_NCOUNTERS * sizeof(std::uint64_t));
    softint_disestablish(pq->pq_sih);
    mutex_destroy(&pq->pq_lock);
    kmem_delete(pq);
}

bool pktq_enqueue(pktqueue *pq, mbuf *m, unsigned hash)
{
    KASSERT(kpreempt_disabled());

    // The same hash gives the same CPU as long as `ncpu` stays: 10 with 4 CPUs gives CPU 2.
    cpu_info *ci = cpu_lookup(hash % ncpu);
    if (!pcq_put(queue_of(pq, ci), m)) {
        count(pq, PQCNT_DROP);
        return false;
    }
    softint_schedule_cpu(pq->pq_sih, ci);
    count(pq, PQCNT_ENQUEUE);
    return true;
}

/* Two barriers never wait at once, so two markers never follow each other. */
mbuf *pktq_dequeue(pktqueue *pq)
{
    KASSERT(kpreempt_disabled());

    pcq *queue = queue_of(pq, curcpu());
    auto m = static_cast<mbuf *>(pcq_get(queue));
    if (m == PKTQ_MARKER) {
        // Atomic, because handlers on several CPUs may meet their markers at once. The next item
        // is then taken in the marker's place, since a null result would tell the handler that the
        // queue is empty.
        atomic_inc_uint(&pq->pq_barrier);
        m = static_cast<mbuf *>(pcq_get(queue));
        KASSERT(m != PKTQ_MARKER);
    }
    if (m)
        count(pq, PQCNT_DEQUEUE);
    return m;
}

/* Until a consumer has made room. */
static void put_waiting(pktqueue *pq, cpu_info *ci, mbuf *item, const char *wmesg)
{
    // The queue is looked up anew for each try, as pktq_set_maxlen() may have swapped it, and the
    // handler is scheduled to make room.
    while (!pcq_put(queue_of(pq, ci), item)) {
        schedule(pq, ci);
        kpause(wmesg, false, 1, nullptr);
    }
}

/* First in, first out: when a marker comes out, all that was before it has come out, too. */
void pktq_barrier(pktqueue *pq)
{
    mutex_guard guard(pq->pq_lock);
    KASSERT(pq->pq_barrier == 0);

    unsigned pending = 0;
    for (int i = 0; i < ncpu; i++) {
        cpu_info *ci = cpu_lookup(i);
        // An empty queue has nothing to wait for and gets no marker. With packets on 2 of 4 CPUs,
        // `pending` becomes 2.
        if (!pcq_peek(queue_of(pq, ci)))
            continue;
        put_waiting(pq, ci, PKTQ_MARKER, "pktqsync");
        // The handler may have finished just before the marker went in, and the marker would then
        // lie there until the next packet.
        schedule(pq, ci);
        pending++;
    }
    while (pq->pq_barrier != pending)
        kpause("pktqsync", false, 1, nullptr);
    pq->pq_barrier = 0;
}

void pktq_ifdetach()
{
    // Held while the barriers sleep, so that no queue is destroyed meanwhile.
    rw_read_guard guard(pktqueue_list_lock);
    for (pktqueue &pq : pktqueue_list)
        pktq_barrier(&pq);
}

/* Handlers that were running are through before the queues are emptied behind their backs. */
void pktq_flush(pktqueue *pq)
{
    mbuf *all = nullptr;

    xc_barrier(XC_HIGHPRI | xc_encode_ipl(IPL_SOFTNET));
    {
        mutex_guard guard(pq->pq_lock);
        const spl_guard level(IPL_SOFTNET);
        for (int i = 0; i < ncpu; i++) {
            pcq *queue = queue_of(pq, cpu_lookup(i));
            // No marker can turn up here: pktq_barrier() keeps `pq_lock` until all of its markers
            // are out.
            while (auto m = static_cast<mbuf *>(pcq_get(queue))) {
                count(pq, PQCNT_DEQUEUE);
                m->m_nextpkt = all;
                all = m;
            }
        }
    }
    while (mbuf *m = all) {
        all = m->m_nextpkt;
        m->m_nextpkt = nullptr;
        m_freem(m);
    }
}

/* One packet after the other, so that none is lost where the new queue is shorter. */
static void move_packets(pktqueue *pq, cpu_info *ci, pcq *old)
{
    // Not by pktq_dequeue(): these packets were counted when they were enqueued and stay queued,
    // so neither counter may change.
    while (auto m = static_cast<mbuf *>(pcq_get(old)))
        put_waiting(pq, ci, m, "pktqrenq");
    schedule(pq, ci);
    pcq_destroy(old);
}

static void pktq_set_maxlen_cpu(void *slot, void *queues, cpu_info *ci)
{
    // Keeps interrupts on this CPU from enqueueing while its pointer is exchanged. The old queue
    // comes back in `queues`.
    const spl_guard level(IPL_VM);
    std::swap(*static_cast<pcq **>(slot), static_cast<pcq **>(queues)[ci->ci_data.cpu_index]);
}

int pktq_set_maxlen(pktqueue *pq, unsigned length)
{
    if (length == 0 || length > PCQ_MAXLEN)
        return EINVAL;
    if (length == pq->pq_maxlen)
        return 0;

    const int cpus = ncpu;
    auto queues = kmem_alloc_array<pcq *>(cpus);
    for (int i = 0; i < cpus; i++)
        queues[i] = create_pcq(length);
    {
        mutex_guard guard(pq->pq_lock);
        percpu_foreach_xcall(pq->pq_pcq, XC_HIGHPRI, pktq_set_maxlen_cpu, queues);
        pq->pq_maxlen = length;
    }
    // Only after the lock is released, because pktq_barrier() takes it itself.
    pktq_barrier(pq);
    for (int i = 0; i < cpus; i++)
        move_packets(pq, cpu_lookup(i), queues[i]);
    kmem_free_array(queues, cpus);
    return 0;
}

static pktqueue *queue_of_node(const sysctlnode *node)
{
    return static_cast<pktqueue *>(node->sysctl_data.low);
}

static int show_counter(const sysctl_request *r, const sysctlnode *node, std::uint64_t value)
{
    return sysctl_lookup_in(r, node, value);
}

static int sysctl_pktq_nitems(const sysctl_request *r, const sysctlnode *node)
{
    std::uint64_t sums[PQCNT_NCOUNTERS];
    netstat_sum(queue_of_node(node)->pq_counters, sums);
    // A refused packet is in neither counter: 10 put in and 7 taken out leave 3, however many were
    // dropped.
    return show_counter(r, node, sums[PQCNT_ENQUEUE] - sums[PQCNT_DEQUEUE]);
}

static int sysctl_pktq_drops(const sysctl_request *r, const sysctlnode *node)
{
    std::uint64_t sums[PQCNT_NCOUNTERS];
    netstat_sum(queue_of_node(node)->pq_counters, sums);
    return show_counter(r, node, sums[PQCNT_DROP]);
}

static int sysctl_pktq_maxlen(const sysctl_request *r, const sysctlnode *node)
{
    pktqueue *pq = queue_of_node(node);
    int length = int(pq->pq_maxlen), error;
    if (!sysctl_new_int(r, node, &length, &error))
        return error;
    // The change sleeps until handlers have run, and the sysctl tree should not stay locked so
    // long. A negative length becomes a huge unsigned one in the call and gets EINVAL.
    const tree_unlocked open;
    return pktq_set_maxlen(pq, length);
}

void pktq_sysctl_setup(pktqueue *pq, sysctllog **log, const sysctlnode *parent, int number)
{
    // Each item carries `pq` as its data, from which queue_of_node() gets it back.
    const sysctl_item items[] = {
        {1, "len", CTLTYPE_QUAD, CTLFLAG_READONLY, 0, pq, 0, sysctl_pktq_nitems},
        {2, "maxlen", CTLTYPE_INT, CTLFLAG_READWRITE, 0, pq, 0, sysctl_pktq_maxlen},
        {4, "drops", CTLTYPE_QUAD, CTLFLAG_READONLY, 0, pq, 0, sysctl_pktq_drops},
    };

    KASSERT(pq != NULL && parent != NULL);
    KASSERT(number == CTL_CREATE || number >= 0);
    sysctl_create_group({.log = log, .parent = &parent, .path = {number}, .name = "ifq"}, items);
}
