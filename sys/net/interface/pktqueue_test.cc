/*
 * Fills a packet queue while its handler is held up by a mutex, then lets it drain, and checks
 * length, drops and order. put() writes a running number into each packet's length field, and
 * handle() compares it with its own count, so a lost, repeated or swapped packet counts as
 * disorder. The numbers run on through both rounds, so the test's counter and `expected` have to
 * meet after the barriers.
 */
#include "abi/errno.h"
#include "io/mbuf/mbuf.h"
#include "kern/sched/preempt.h"
#include "kern/sync/mutex.h"
#include "kern/test/ktest.h"
#include "kern/test/sysctl_path.h"
#include "kern/test/threads.h"
#include "net/interface/pktqueue.h"

/* A protocol that expects packets in the order of their numbers, and can be held up. */
static kmutex gate;
static int expected;
static unsigned disorder;

static void handle(void *queue)
{
    // Whoever holds the gate keeps the handler from taking out even one packet.
    mutex_guard guard(gate);
    while (mbuf *m = pktq_dequeue(*static_cast<pktqueue **>(queue))) {
        disorder += m->m_pkthdr.len != expected++;
        m_freem(m);
    }
}

static bool put(pktqueue *pq, int number)
{
    mbuf *m = m_gethdr(M_MAYSLEEP, MT_DATA);
    m->m_pkthdr.len = number;
    const kpreempt_guard on_this_cpu;
    if (pktq_enqueue(pq, m, 0))
        return true;
    // A refused packet still belongs to the caller.
    m_freem(m);
    return false;
}

static std::uint64_t node_value(const char *name)
{
    // The last component stays 0 until the first two are known, as the lookup of `name` starts
    // from them.
    int path[] = {CTL_DEBUG, sysctl_child_number((const int[]){CTL_DEBUG}, 1, "ifq"), 0};
    path[2] = sysctl_child_number(path, 2, name);
    std::uint64_t value = 0;
    std::size_t size = sizeof(value);
    KCHECK_EQ(old_sysctl(path, 3, &value, &size, nullptr, 0, nullptr), 0);
    return value;
}

static void shorten(void *queue)
{
    KCHECK_EQ(pktq_set_maxlen(static_cast<pktqueue *>(queue), 3), 0);
    kthread_exit(0);
}

KTEST(full_queue_refuses_and_keeps_order)
{
    static pktqueue *pq;
    constexpr int length = 16;
    sysctllog *log = nullptr;
    const sysctlnode *parent = nullptr;

    mutex_init(&gate, MUTEX_DEFAULT, IPL_SOFTNET);
    expected = 0;
    disorder = 0;
    // The handler gets the address of `pq`, which has no value yet at this point. It is static and
    // is read only when a packet is handled.
    pq = pktq_create(length, handle, &pq);
    KREQUIRE(pq);
    sysctl_createv({.log = &log,
                    .created = &parent,
                    .path = {CTL_DEBUG},
                    .name = "debug",
                    .type = CTLTYPE_NODE});
    pktq_sysctl_setup(pq, &log, parent, CTL_CREATE);

    int number = 0;
    {
        mutex_held_elsewhere closed(gate);
        // Packets 0 to 15 go in. Number 16 is refused and not counted, so the second round begins
        // with 16.
        while (put(pq, number))
            number++;
        KCHECK_EQ(number, length);
        KCHECK_EQ(node_value("len"), length);
        KCHECK_EQ(node_value("drops"), 1);
    }
    pktq_barrier(pq);
    KCHECK_EQ(expected, length);
    KCHECK_EQ(node_value("len"), 0);
    pktq_barrier(pq); /* of an empty one */

    /* What a shorter queue has no room for waits until there is some. */
    KCHECK_EQ(pktq_set_maxlen(pq, 0), EINVAL);
    KCHECK_EQ(pktq_set_maxlen(pq, 65536), EINVAL);
    {
        test_threads threads;
        mutex_held_elsewhere closed(gate);
        for (int i = 0; i < length; i++)
            KCHECK(put(pq, number++));
        // The thread asks for a maximum of 3 while 16 packets are queued. This one must stay free
        // to open the gate.
        threads.start(shorten, pq);
        kpause("test", false, 3, nullptr);
        closed.release();
    }
    pktq_barrier(pq);
    KCHECK_EQ(expected, number);
    KCHECK_EQ(disorder, 0);

    sysctl_teardown(&log);
    pktq_destroy(pq);
}
