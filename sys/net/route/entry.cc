/* An entry's life, and what hangs on it. */
#include "abi/errno.h"
#include "io/mbuf/mbuf.h"
#include "kern/alloc/pool.h"
#include "kern/base/assert.h"
#include "kern/cpu/info.h"
#include "kern/sched/priorities.h"
#include "lib/libkern/member.h"
#include "machine/atomic.h"
#include "net/interface/if.h"
#include "net/route/route_impl.h"
#include "net/route/table.h"

constinit int rttrash = 0;

static constinit pool_of<rtentry> rtentry_pool = {};
static constinit workqueue *rt_free_queue = nullptr;

void rt_destroy(rtentry *rt)
{
    rt_assert_inactive(rt);
    if (rt->rt_ifa)
        ifafree(rt->rt_ifa);
    sockaddr_free(rt->_rt_key);
    sockaddr_free(rt->rt_gateway);
    sockaddr_free(rt->rt_tag);
    pool_put(&rtentry_pool, rt);
}

static void rt_free_work(work *item, void *)
{
    rt_destroy(record_of<rtentry, &rtentry::rt_free_work>(item));
    rttrash--;
}

void rt_entry_init()
{
    if (int error = workqueue_create(&rt_free_queue, {.name = "rt_free",
                                                      .function = rt_free_work,
                                                      .priority = PRI_SOFTNET,
                                                      .ipl = IPL_SOFTNET,
                                                      .flags = WQ_MPSAFE}))
        panic("%s: workqueue_create failed (%d)\n", "rt_init", error);
    pool_init(&rtentry_pool, {.name = "rtentpl", .ipl = IPL_SOFTNET});
}

/* With its destination, gateway and tag. Null: no memory. */
rtentry *rt_new(const rt_addrinfo *info, const sockaddr *netmask)
{
    const sockaddr *destination = info->rti_info[RTAX_DST];
    const sockaddr *tag = info->rti_info[RTAX_TAG];
    sockaddr_buffer masked;

    rtentry *rt = pool_get(&rtentry_pool, PR_NOWAIT | PR_ZERO);
    if (!rt)
        return nullptr;
    if (netmask) {
        rt_maskedcopy(destination, &masked.sa, netmask);
        destination = &masked.sa;
    }
    rt->rt_flags = (info->rti_flags & ~RTF_DONTCHANGEIFA) | RTF_UP;
    rt->_rt_key = sockaddr_dup(destination, M_NOSLEEP);
    if (rt->_rt_key && rt_setgate(rt, info->rti_info[RTAX_GATEWAY]) == 0 &&
        (!tag || rt_settag(rt, tag)))
        return rt;
    rt_destroy(rt);
    return nullptr;
}

void rt_ref(rtentry *rt)
{
    atomic_inc_uint(&rt->rt_refcnt);
}

void rt_unref(rtentry *rt)
{
    spl_guard softnet(IPL_SOFTNET);

    KASSERT_TEXT(rt, "rt != NULL");
    KASSERTMSG(rt->rt_refcnt > 0, "refcnt=%d", int(rt->rt_refcnt));
    if (atomic_dec_uint_nv(&rt->rt_refcnt) == 0 && !(rt->rt_flags & RTF_UP))
        workqueue_enqueue(rt_free_queue, &rt->rt_free_work, nullptr);
}

void rt_free(rtentry *rt)
{
    KASSERT(!cpu_intr_p());
    KASSERT(!(rt->rt_flags & RTF_UP));
    rt_unref(rt);
}

/* A gateway's own route may have a smaller MTU; 0 means that a route has none of its own. */
static void limit_mtu(rtentry *rt)
{
    rtentry *gateway = rtalloc1(rt->rt_gateway, 1);
    if (!gateway)
        return;

    rt_metrics &metrics = rt->rt_rmx;
    const std::uint64_t limit = gateway->rt_rmx.rmx_mtu;
    if (!(metrics.rmx_locks & RTV_MTU) && limit != 0 && metrics.rmx_mtu > limit)
        metrics.rmx_mtu = limit;
    rt_unref(gateway);
}

int rt_setgate(rtentry *rt, const sockaddr *gateway)
{
    sockaddr *copy = sockaddr_dup(gateway, M_NOSLEEP);
    if (!copy)
        return ENOMEM;

    sockaddr_free(rt->rt_gateway);
    rt->rt_gateway = copy;
    if (rt->rt_flags & RTF_GATEWAY)
        limit_mtu(rt);
    return 0;
}

const sockaddr *rt_gettag(const rtentry *rt)
{
    return rt->rt_tag;
}

const sockaddr *rt_settag(rtentry *rt, const sockaddr *tag)
{
    if (rt->rt_tag == tag)
        return tag;
    sockaddr *copy = sockaddr_dup(tag, M_NOSLEEP);
    if (!copy)
        return nullptr;
    sockaddr_free(rt->rt_tag);
    return rt->rt_tag = copy;
}

void rt_maskedcopy(const sockaddr *from, sockaddr *to, const sockaddr *mask)
{
    auto *source = reinterpret_cast<const std::uint8_t *>(from);
    auto *bits = reinterpret_cast<const std::uint8_t *>(mask);
    auto *result = reinterpret_cast<std::uint8_t *>(to);

    to->sa_len = from->sa_len;
    to->sa_family = from->sa_family;
    for (int i = 2; i < from->sa_len; i++)
        result[i] = i < mask->sa_len ? source[i] & bits[i] : 0;
}
