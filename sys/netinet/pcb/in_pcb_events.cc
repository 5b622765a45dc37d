/* What control blocks are told: errors, changes of routes, interfaces that go away. */
#include "io/socket/socket.h"
#include "net/interface/if.h"
#include "net/route/rtsock.h"
#include "netinet/address/in_var.h"
#include "netinet/ip/in.h"
#include "netinet/ip/ip_var.h"
#include "netinet/pcb/in_pcb.h"

// Returns how many blocks were told, 0 or 1, because the lookup matches all four numbers and so
// yields one block at most.
int inpcb_notify(inpcbtable *table, in_addr faddr, std::uint16_t fport, in_addr laddr,
                 std::uint16_t lport, int error, inpcb_notify_function notify)
{
    // Zero is what a block without a peer has as its foreign address, so it names no origin of an
    // error.
    if (faddr == zeroin_addr)
        return 0;
    /* No two blocks have the same four numbers. */
    inpcb *inp = inpcb_lookup(table, faddr, fport, laddr, lport, nullptr);
    if (!inp)
        return 0;
    notify(inp, error);
    return 1;
}

void inpcb_notifyall(inpcbtable *table, in_addr faddr, int error, inpcb_notify_function notify)
{
    // Without this test a zero address would match each block that is not connected, and all of
    // them would be told.
    if (faddr == zeroin_addr)
        return;
    inpcb_walk(table, [&](inpcb *inp) {
        if (inp->inp_foreign_addr() == faddr)
            notify(inp, error);
    });
}

// The int is ignored; it gives the function the shape of a notify callback.
void inpcb_rtchange(inpcb *inp, int)
{
    rtcache_free(&inp->inp_rtcache);
}

// Finds the route to the block's peer through the block's own cache. The caller gives it back with
// inpcb_rtentry_unref and the same block.
rtentry *inpcb_rtentry(inpcb *inp)
{
    return ip_find_route(&inp->inp_rtcache, in_sockaddr(inp->inp_foreign_addr()));
}

void inpcb_rtentry_unref(rtentry *rt, inpcb *inp)
{
    rtcache_unref(rt, &inp->inp_rtcache);
}

void inpcb_losing(inpcb *inp)
{
    rtcache *ro = &inp->inp_rtcache;
    rtentry *rt = rtcache_validate(ro);

    if (rt) {
        rt_addrinfo info = {};
        info.rti_info[RTAX_DST] = ro->ro_sa;
        info.rti_info[RTAX_GATEWAY] = rt->rt_gateway;
        info.rti_info[RTAX_NETMASK] = rt_mask(rt);
        // The message is built from fields of rt, so it goes out before the route may be deleted
        // below.
        rt_missmsg(RTM_LOSING, &info, rt->rt_flags, 0);
        /* A router once said that this way is better. */
        if (rt->rt_flags & RTF_DYNAMIC && rtrequest(RTM_DELETE, rt_getkey(rt), rt->rt_gateway,
                                                    rt_mask(rt), rt->rt_flags, nullptr) == 0)
            rt_newmsg_dynamic(RTM_DELETE, rt);
        // The reference goes back while the cache still exists, and after the last use of rt.
        rtcache_unref(rt, ro);
    }
    rtcache_free(ro);
}

/* Leave the groups of an interface, and do not send through it any more. */
static void in_purgeifmcast(ip_moptions *options, const ifnet *ifp) REQUIRES(softnet_lock)
{
    unsigned kept = 0;

    if (options->imo_ifindex == ifp->if_index)
        options->imo_ifindex = 0;
    // Compacts in place: kept is never greater than i, so no entry is overwritten before it is
    // read. With memberships A, B, C where A and C are on the interface, B moves to place 0 and
    // the count becomes 1.
    for (unsigned i = 0; i < options->imo_count; i++) {
        in_multi *inm = options->imo_memberships[i];
        if (inm->inm_ifp == ifp)
            in_delmulti(inm);
        else
            options->imo_memberships[kept++] = inm;
    }
    options->imo_count = kept;
}

void inpcb_purgeif0(inpcbtable *table, ifnet *ifp)
{
    for (inpcb &inp : table->inpt_queue) {
        KASSERT(solocked(inp.inp_socket));
        if (inp.inp_mopts)
            in_purgeifmcast(inp.inp_mopts, ifp);
    }
}

void inpcb_purgeif(inpcbtable *table, ifnet *ifp)
{
    for (inpcb &inp : table->inpt_queue) {
        rtcache *ro = &inp.inp_rtcache;
        rtentry *rt = rtcache_validate(ro);
        // The interface is compared before rtcache_unref, since rt may not be used once its
        // reference is given back.
        const bool lost = rt && rt->rt_ifp == ifp;
        rtcache_unref(rt, ro);
        if (lost)
            rtcache_free(ro);
    }
}
