/*
 * Creates interface records, brings them to the registered state and holds the lists, locks and
 * work queues that they share. ifinit1() has to run before the first interface is initialised,
 * because it makes the mutexes, the passive-reference classes and the global filter head used
 * there. if_attach() then chains the steps: if_initialize() gives locks, counters and an index,
 * if_percpuq_create() an input queue, and if_register() the missing operations and a place on both
 * lists. The lists come last, so nobody who walks them meets an interface whose operations are
 * still being filled in.
 */
#include "net/interface/if.h"
#include "abi/route.h"
#include "io/socket/domain.h"
#include "io/socket/socket.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "kern/hook/simplehook.h"
#include "kern/sched/priorities.h"
#include "kern/sync/pserialize.h"
#include "kern/sync/rwlock.h"
#include "kern/sysctl/sysctl.h"
#include "net/interface/encap.h"
#include "net/interface/impl.h"
#include "net/interface/ioctl/clone.h"
#include "net/interface/pfil.h"
#include "net/route/rtsock.h"

constinit tailq<ifnet, &ifnet::if_list_entry> ifnet_list;
constinit pslist<ifnet, &ifnet::if_pslist_entry> ifnet_pslist;
constinit kmutex ifnet_mtx = {};
constinit psref_class *ifnet_psref_class = nullptr;
constinit psref_class *ifa_psref_class = nullptr;
constinit pfil_head *if_pfil = nullptr;
constinit int ifqmaxlen = 256;

constinit pserialize *ifnet_psz = nullptr;
constinit workqueue *iflnkst_wq = nullptr;
constinit workqueue *ifwdog_wq = nullptr;

// Unlike if_index, which a later interface may get again, a number from here is given once; 64
// bits do not wrap in practice.
static constinit std::uint64_t index_gen GUARDED_BY(ifnet_mtx) = 0;

static workqueue *create_queue(const char *name, void (*function)(work *, void *), int ipl)
{
    workqueue *queue;
    [[maybe_unused]] int error = workqueue_create(&queue, {.name = name,
                                                           .function = function,
                                                           .priority = PRI_SOFTNET,
                                                           .ipl = ipl,
                                                           .flags = WQ_MPSAFE});
    KASSERT(error == 0);
    return queue;
}

void ifinit1()
{
    mutex_init(&if_clone_mtx, MUTEX_DEFAULT, IPL_NONE);
    mutex_init(&ifnet_mtx, MUTEX_DEFAULT, IPL_NONE);
    ifnet_psz = pserialize_create();
    ifnet_psref_class = psref_class_create("ifnet", IPL_SOFTNET);
    ifa_psref_class = psref_class_create("ifa", IPL_SOFTNET);
    iflnkst_wq = create_queue("iflnkst", if_link_state_change_work, IPL_VM);
    ifwdog_wq = create_queue("ifwdog", if_slowtimo_work, IPL_SOFTCLOCK);

    // grow_table() doubles this until it exceeds the index, so 0 would loop forever. There is no
    // table yet: the first interface gets index 1 and a table of 8.
    if_indexlim = 8;
    if_pfil = pfil_head_create(PFIL_TYPE_IFNET, nullptr);
    KASSERT(if_pfil != NULL);
}

void ifinit()
{
    encapinit();
    ifioctl = doifioctl;
}

ifnet *if_alloc(std::uint8_t type)
{
    auto ifp = kmem_new<ifnet>();
    ifp->if_type = type;
    return ifp;
}

void if_free(ifnet *ifp)
{
    kmem_delete(ifp);
}

// Has to come before if_initialize() and if_register(), which name the hook list and the sysctl
// nodes after it. A long name is cut to fit.
void if_initname(ifnet *ifp, const char *name, int unit)
{
    snprintf(ifp->if_name, sizeof(ifp->if_name), "%s%d", name, unit);
}

void if_initialize(ifnet *ifp) HAS_IT_ALONE
{
    KASSERT(if_indexlim > 0);

    ifp->if_addrlist.init();
    ifp->if_sendq.sq_lock = mutex_obj_alloc(MUTEX_DEFAULT, IPL_VM);
    if (ifp->if_sendq.sq_packets.sq_maxlen == 0)
        ifp->if_sendq.sq_packets.sq_maxlen = ifqmaxlen;
    ifp->if_link_state = IF_LINK_UNKNOWN;
    ifp->if_link_queue = IF_LINK_QUEUE_EMPTY;
    ifp->if_capenable = 0;
    ifp->if_csum_flags_tx = 0;
    ifp->if_csum_flags_rx = 0;
    ifp->if_afdata_lock = rw_obj_alloc();
    ifp->if_ioctl_lock = mutex_obj_alloc(MUTEX_DEFAULT, IPL_NONE);
    psref_target_init(&ifp->if_psref, ifnet_psref_class);
    if_stats_init(ifp);

    ifp->if_pfilhead = pfil_head_create(PFIL_TYPE_IFNET, ifp);
    // The hooks see locks and counters, but no index yet, and if_acquire() asserts that there is
    // one.
    pfil_run_ifhooks(if_pfil, PFIL_IFNET_ATTACH, ifp);

    char name[IFNAMSIZ + 8];
    snprintf(name, sizeof(name), "%s-lshk", ifp->if_name);
    ifp->if_linkstate_hooks = simplehook_create(IPL_VM, name);

    // Once the index is assigned, if_byindex() finds the interface, although it is on no list yet;
    // hence this comes after all the rest.
    mutex_guard guard(ifnet_mtx);
    ifp->if_index_gen = index_gen++;
    if_index_assign(ifp);
}

// Goes down from "interfaces" again in each call, one node serving as the parent of the next. All
// are logged in if_sysctl_nodes, so that they can be removed together; after an error those
// already made stay there.
int if_create_settings(ifnet *ifp, const char *group, std::span<const sysctl_item> items)
{
    sysctllog **log = &ifp->if_sysctl_nodes;
    const sysctlnode *node;

    if (int error = sysctl_create_group(
            {.log = log, .created = &node, .path = {CTL_NET, CTL_CREATE}, .name = "interfaces"}))
        return error;
    if (int error = sysctl_create_group({.log = log,
                                         .parent = &node,
                                         .created = &node,
                                         .path = {CTL_CREATE},
                                         .name = ifp->if_name}))
        return error;
    return sysctl_create_group({.log = log, .parent = &node, .path = {CTL_CREATE}, .name = group},
                               items);
}

static void create_sendq_nodes(ifnet *ifp)
{
    packet_queue &queue = ifp->if_sendq.sq_packets;
    const sysctl_item items[] = {
        {.number = CTL_CREATE, .name = "len", .type = CTLTYPE_INT, .data = &queue.sq_len},
        sysctl_number<0>(CTL_CREATE, "maxlen", &queue.sq_maxlen),
        {.number = CTL_CREATE, .name = "drops", .type = CTLTYPE_QUAD, .data = &queue.sq_drops},
    };
    if (if_create_settings(ifp, "sndq", items))
        printf("%s: could not attach sysctl nodes\n", ifp->if_name);
}

void if_register(ifnet *ifp)
{
    if (!ifp->if_ops.ioctl)
        ifp->if_ops.ioctl = ifioctl_common;
    if (!ifp->if_ops.stop)
        ifp->if_ops.stop = if_nullstop;
    if (!ifp->if_ops.transmit || ifp->if_ops.transmit == if_nulltransmit)
        ifp->if_ops.transmit = if_transmit;

    create_sendq_nodes(ifp);
    // No domains: the interface came before the protocols, and if_attachdomain() will catch up.
    if (!domains.empty())
        if_attachdomain1(ifp);
    rt_ifannouncemsg(ifp, IFAN_ARRIVAL);
    if (ifp->if_ops.slowtimo)
        if_slowtimo_start(ifp);

    mutex_guard guard(ifnet_mtx);
    ifnet_list.push_back(ifp);
    ifnet_pslist.push_back(ifp);
}

void if_attach(ifnet *ifp)
{
    if_initialize(ifp);
    // Before if_register(), so that the queue is there when others can find the interface. A
    // driver that calls if_input() must do without this step, as if_input() asserts.
    ifp->if_percpuq = if_percpuq_create(ifp);
    if_register(ifp);
}

void if_attachdomain1(ifnet *ifp)
{
    const spl_guard level(IPL_SOFTNET);

    // A family without dom_ifattach then reads null here and nothing stale.
    for (void *&data : ifp->if_afdata)
        data = nullptr;
    for (domain &family : domains) {
        if (family.dom_ifattach)
            ifp->if_afdata[family.dom_family] = family.dom_ifattach(ifp);
    }
}

/* Interfaces may be older than the protocols. */
void if_attachdomain()
{
    if_walk([](ifnet *ifp) {
        if_attachdomain1(ifp);
        return 0;
    });
}
