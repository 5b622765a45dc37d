/*
 * What ICMP teaches about the way to single hosts: a better gateway, or a smaller MTU. A host that
 * something is known of has a route of its own, for some time.
 */
#include "abi/errno.h"
#include "io/socket/domain.h"
#include "io/socket/socket.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "net/interface/if.h"
#include "net/route/route.h"
#include "netinet/icmp/icmp_impl.h"
#include "netinet/ip/in.h"
#include "netinet/ip/ip_var.h"
#include <climits>

/* The MTUs of common links, RFC 1191, and two more. */
static constexpr unsigned mtu_table[] = {65535, 65280, 32000, 17914, 9180, 8166, 4352,
                                         2002,  1492,  1006,  508,   296,  68,   0};

static constexpr unsigned SMALLEST_MTU = 296; /* who tells of a smaller one is not believed */

/* Null: redirects are for good. */
static constinit rttimer_queue *icmp_redirect_timeout_q GUARDED_BY(softnet_lock) = nullptr;
/* Until there are too many. */
static constinit rttimer_queue *icmp_redirects_for_good GUARDED_BY(softnet_lock) = nullptr;

namespace
{
struct mtudisc_callback {
    list_link<mtudisc_callback> mc_link;
    void (*mc_func)(in_addr);
};
} // namespace
static constinit list<mtudisc_callback, &mtudisc_callback::mc_link> icmp_mtudisc_callbacks;

void icmp_routes_init() HAS_IT_ALONE
{
    icmp_redirect_timeout_q = rt_timer_queue_create(icmp_redirtimeout);
    icmp_redirects_for_good = rt_timer_queue_create(INT_MAX);
}

/* Those that were made when redirects were for good stay for good. */
void icmp_set_redirtimeout(int timeout)
{
    icmp_redirtimeout = timeout;
    if (timeout == 0 && icmp_redirect_timeout_q) {
        rt_timer_queue_destroy(icmp_redirect_timeout_q);
        icmp_redirect_timeout_q = nullptr;
    } else if (timeout != 0 && !icmp_redirect_timeout_q) {
        icmp_redirect_timeout_q = rt_timer_queue_create(timeout);
    } else if (timeout != 0) {
        rt_timer_queue_change(icmp_redirect_timeout_q, timeout);
    }
}

/* Made for one host, because of what ICMP said. */
static bool is_own(const rtentry *rt)
{
    return (rt->rt_flags & (RTF_DYNAMIC | RTF_HOST)) == (RTF_DYNAMIC | RTF_HOST);
}

static void delete_route(const rtentry *rt) REQUIRES(softnet_lock)
{
    rtentry *deleted;

    if (rtrequest(RTM_DELETE, rt_getkey(rt), rt->rt_gateway, rt_mask(rt), rt->rt_flags, &deleted) !=
        0)
        return;
    rt_newmsg_dynamic(RTM_DELETE, deleted);
    rt_free(deleted);
}

/*
 * ENOBUFS: there is no memory for a timer. A route that was made for this, and would stay, is gone.
 */
static int limit_life(rtentry *rt, void (*function)(rtentry *, rttimer *), rttimer_queue *queue)
    REQUIRES(softnet_lock)
{
    int error = queue ? rt_timer_add(rt, function, queue) : ENOBUFS;

    if (error && is_own(rt))
        delete_route(rt);
    return error;
}

static void icmp_redirect_timeout(rtentry *rt, rttimer *) REQUIRES(softnet_lock)
{
    if (is_own(rt))
        delete_route(rt);
    rt_unref(rt);
}

static void icmp_mtudisc_timeout(rtentry *rt, rttimer *) REQUIRES(softnet_lock)
{
    if (is_own(rt))
        delete_route(rt);
    else if (!(rt->rt_rmx.rmx_locks & RTV_MTU))
        rt->rt_rmx.rmx_mtu = 0;
    rt_unref(rt);
}

void icmp_redirect(const icmp_header *icmp, in_addr sender)
{
    const sockaddr_in destination = in_sockaddr(icmp->quoted()->ip_dst);
    const sockaddr_in gateway = in_sockaddr(icmp->icmp_gateway);
    const sockaddr_in source = in_sockaddr(sender);
    rtentry *rt = nullptr;

    rtredirect(sintocsa(&destination), sintocsa(&gateway), nullptr, RTF_GATEWAY | RTF_HOST,
               sintocsa(&source), &rt);
    if (rt) {
        if (int error = limit_life(rt, icmp_redirect_timeout,
                                   icmp_redirect_timeout_q ? icmp_redirect_timeout_q
                                                           : icmp_redirects_for_good))
            log(LOG_ERR, "ICMP:  redirect failed to register timeout for route to %s, code %d\n",
                in_text(destination.sin_addr).text, error);
        rt_unref(rt);
    }
    pfctlinput(PRC_REDIRECT_HOST, sintocsa(&destination));
}

unsigned ip_next_mtu(unsigned mtu, int direction)
{
    const unsigned *at = mtu_table;

    while (*at > mtu)
        at++;
    if (*at == 0)
        return 0;
    if (direction < 0)
        return at == mtu_table ? 0 : at[-1];
    return *at == mtu ? at[1] : *at;
}

/* The router does not say what would fit, but the next smaller usual MTU may. */
static unsigned guess_mtu(const rtentry *rt, const ip_header *quoted)
{
    const auto known = unsigned(rt->rt_rmx.rmx_mtu);
    unsigned tried = quoted->ip_len;

    if (known && known < tried)
        tried -= quoted->header_length(); /* some routers count it twice */
    if (tried == 0)
        tried = known ? known : unsigned(rt->rt_ifp->if_mtu);
    return ip_next_mtu(tried, 0);
}

/* The route to one host, which is made if there was a wider one. Null: there is none. */
static rtentry *host_route(in_addr host) REQUIRES(softnet_lock)
{
    const sockaddr_in sin = in_sockaddr(host);
    rtentry *rt = rtalloc1(sintocsa(&sin), 1);
    rtentry *made = nullptr;

    if (!rt || rt->rt_flags & RTF_HOST)
        return rt;
    /* On the link, the host is its own gateway. */
    const sockaddr *gateway = rt->rt_flags & RTF_GATEWAY ? rt->rt_gateway : sintocsa(&sin);
    if (rtrequest(RTM_ADD, sintocsa(&sin), gateway, nullptr, RTF_GATEWAY | RTF_HOST | RTF_DYNAMIC,
                  &made) == 0) {
        made->rt_rmx = rt->rt_rmx;
        rt_newmsg_dynamic(RTM_ADD, made);
    }
    rt_unref(rt);
    return made;
}

static void lower_mtu(rtentry *rt, unsigned mtu)
{
    rt_metrics &metrics = rt->rt_rmx;

    if (metrics.rmx_locks & RTV_MTU)
        return;
    if (mtu < SMALLEST_MTU || mtu > rt->rt_ifp->if_mtu) {
        metrics.rmx_locks |= RTV_MTU;
    } else if (metrics.rmx_mtu == 0 || metrics.rmx_mtu > mtu) {
        metrics.rmx_mtu = mtu;
        icmp_statinc(ICMP_STAT_PMTUCHG);
    }
}

void icmp_mtudisc(const icmp_header *icmp, in_addr foreign)
{
    rtentry *rt = host_route(icmp->quoted()->ip_dst);
    if (!rt)
        return;

    const bool timed = limit_life(rt, icmp_mtudisc_timeout, ip_mtudisc_timeout_q) == 0;
    if (timed) {
        const unsigned told = icmp->icmp_pmtu.nextmtu;
        lower_mtu(rt, told ? told : guess_mtu(rt, icmp->quoted()));
    }
    rt_unref(rt);
    if (!timed)
        return;
    for (const mtudisc_callback &callback : icmp_mtudisc_callbacks)
        callback.mc_func(foreign);
}

void icmp_mtudisc_callback_register(void (*function)(in_addr))
{
    for (const mtudisc_callback &callback : icmp_mtudisc_callbacks) {
        if (callback.mc_func == function)
            return;
    }
    auto *callback = kmem_new<mtudisc_callback>();
    callback->mc_func = function;
    icmp_mtudisc_callbacks.push_front(callback);
}
