/* The sockets, and how messages get to them. */
#include "io/mbuf/mbuf.h"
#include "io/socket/socket.h"
#include "kern/alloc/kern_malloc.h"
#include "kern/auth/kauth.h"
#include "kern/base/printf.h"
#include "kern/sched/preempt.h"
#include "kern/sched/softint.h"
#include "kern/time/timer/ratecheck.h"
#include "lib/libkern/string.h"
#include "net/route/rtsock_impl.h"

// so_pcb holds a rawcb pointer, as route_attach stored it, so the way back goes through rawcb
// first and only then down to routecb. Valid only between attach and detach; a null so_pcb comes
// out as null.
static routecb *sotoroutecb(const socket *so) REQUIRES(softnet_lock)
{
    return static_cast<routecb *>(static_cast<rawcb *>(so->so_pcb));
}

// Takes over the message: it is either queued for route_intr or freed here, so the caller must not
// touch it afterwards.
void route_enqueue(route_info *info, mbuf *m, int family)
{
    // The family travels in the packet header's interface index, a field borrowed while the
    // message waits. route_intr reads it back as the protocol and clears it.
    m->m_pkthdr.rcvif.index = std::uint16_t(family);
    mutex_enter(&info->ri_lock);
    // Both facts must be read before the push changes the length, and under the same lock. Only
    // the message that finds the queue empty has to schedule the soft interrupt: route_intr keeps
    // popping until nothing is left, so later ones are picked up by the same run.
    bool first = info->ri_intrq.sq_len == 0, full = info->ri_intrq.full();
    if (full)
        info->ri_intrq.sq_drops++;
    else
        info->ri_intrq.push_back(m);
    mutex_exit(&info->ri_lock);

    // Printing, freeing and scheduling happen after ri_lock is released, so that other senders do
    // not wait for them.
    if (full) {
        static constinit message_limit limit = {};
        if (limit.allows())
            printf("%s: queue full, dropped message\n", "route_enqueue");
        m_freem(m);
    } else if (first) {
        // softint_schedule works on the current CPU, so the thread must not move to another one
        // during the call.
        const kpreempt_guard guard;
        softint_schedule(info->ri_sih);
    }
}

// Holds ri_lock for one removal only, so that new messages can be queued while route_intr delivers
// this one. Null ends its loop.
static mbuf *next_message(route_info *info)
{
    mutex_guard guard(info->ri_lock);
    return info->ri_intrq.pop_front();
}

// Runs with softnet_lock held throughout, since that guards the list of sockets that raw_input
// goes through. A message queued with AF_INET goes out with the kind's own family as sp_family and
// AF_INET as sp_protocol.
static void route_intr(void *argument)
{
    auto *info = static_cast<route_info *>(argument);
    mutex_guard guard(*softnet_lock);

    while (mbuf *m = next_message(info)) {
        sockproto proto = {.sp_family = std::uint16_t(info->dom_family),
                           .sp_protocol = m->m_pkthdr.rcvif.index};
        // From here on the field means a receiving interface again, and the family must not be
        // taken for one.
        m->m_pkthdr.rcvif.index = 0;
        raw_input(m, &proto, &info->ri_addr, &info->ri_addr, &info->ri_rawcb);
    }
}

// Must be done before the first route_enqueue of this kind, which needs the lock, the limit and
// the handle. Each kind gets its own soft interrupt, with its route_info as the argument.
void rtsock_init(route_info *info) HAS_IT_ALONE
{
    mutex_init(&info->ri_lock, MUTEX_DEFAULT, IPL_VM);
    // While 256 messages wait, further ones are counted as drops and freed.
    info->ri_intrq.sq_maxlen = 256;
    info->ri_sih = softint_establish(SOFTINT_NET | SOFTINT_MPSAFE, route_intr, info);
}

/* Whoever may look at the routing table may also ask it questions. */
static int route_listener_cb(kauth_cred *, std::uint64_t action, void *, void *, void *message,
                             void *, void *)
{
    // The action is tested first, because only then is the message known to be a routing header
    // that may be read.
    if (action == KAUTH_NETWORK_ROUTE &&
        static_cast<const rt_msghdr *>(message)->rtm_type == RTM_GET)
        return KAUTH_RESULT_ALLOW;
    // Deferring is no refusal: other listeners of the scope decide.
    return KAUTH_RESULT_DEFER;
}

static void route_init()
{
    rt_init();
    kauth_listen_scope("org.quarix.kauth.network", route_listener_cb, nullptr);
    rtsock_init(&routedomain);
    sysctl_net_route_setup(nullptr, &routedomain, "rtable");
}

static int route_attach(socket *so, int protocol) HAS_IT_ALONE
{
    auto *info = static_cast<route_info *>(so->so_proto->pr_domain);

    KASSERT_TEXT(!so->so_pcb, "sotorawcb(so) == NULL");
    auto *rp = kmem_new<routecb>();
    // The size of the whole routecb, which code that sees only a rawcb could not work out.
    rp->rcb_size = sizeof(*rp);
    // Set before raw_attach, which is handed the socket and not the control block. On failure the
    // pointer is cleared again before the memory goes, and ri_sockets has not been counted up yet.
    so->so_pcb = static_cast<rawcb *>(rp);
    if (int error = raw_attach(so, protocol, &info->ri_rawcb)) {
        so->so_pcb = nullptr;
        kmem_delete(rp);
        return error;
    }
    // The same address that route_intr gives as source and destination of what it delivers.
    rp->rcb_laddr = rp->rcb_faddr = &info->ri_addr;
    rp->rcb_filter = route_filter;
    rp->rocb_info = info;
    info->ri_sockets++;
    // Connected from the start, since pr_connect is unsupported for these sockets.
    soisconnected(so);
    so->so_options |= SO_LOOPBACKCOPY;
    return 0;
}

// The filter and the socket count are dealt with first, because they are reached through rp, which
// is given up to raw_detach at the end.
static void route_detach(socket *so) LETS_GO(softnet_lock)
{
    routecb *rp = sotoroutecb(so);

    KASSERT_TEXT(rp, "rp != NULL");
    KASSERT(solocked(so));
    if (rp->rocb_missfilter)
        kern_free(rp->rocb_missfilter);
    rp->rocb_info->ri_sockets--;
    raw_detach(so);
}

static int route_disconnect(socket *so) LETS_GO(softnet_lock)
{
    KASSERT(solocked(so));
    soisdisconnected(so);
    raw_disconnect(sotoroutecb(so));
    return 0;
}

// Only sending ends; messages can still arrive.
static int route_shutdown(socket *so) REQUIRES(softnet_lock)
{
    KASSERT(solocked(so));
    socantsendmore(so);
    return 0;
}

// Succeeds without writing to the stat buffer.
static int route_stat(socket *, struct stat *)
{
    return 0;
}

static int route_peeraddr(socket *so, sockaddr *address) REQUIRES(softnet_lock)
{
    KASSERT(solocked(so));
    raw_setpeeraddr(sotoroutecb(so), address);
    return 0;
}

static int route_sockaddr(socket *so, sockaddr *address) REQUIRES(softnet_lock)
{
    KASSERT(solocked(so));
    raw_setsockaddr(sotoroutecb(so), address);
    return 0;
}

static int route_send(socket *so, mbuf *m, const sockaddr *address, mbuf *control, lwp *l)
    LETS_GO(softnet_lock)
{
    KASSERT(solocked(so));
    return raw_send(so, m, address, control, l, route_output);
}

// Cannot be reached by way of listening, which route_usrreqs does not support.
static int route_accept(socket *, sockaddr *)
{
    panic("route_accept");
}

static int route_abort(socket *)
{
    panic("route_abort");
}

constinit const pr_usrreqs route_usrreqs = {
    .pr_attach = route_attach,
    .pr_detach = route_detach,
    .pr_accept = route_accept,
    .pr_connect = pr_unsupported,
    .pr_connect2 = pr_unsupported,
    .pr_bind = pr_unsupported,
    .pr_listen = pr_unsupported,
    .pr_disconnect = route_disconnect,
    .pr_shutdown = route_shutdown,
    .pr_abort = route_abort,
    .pr_ioctl = pr_unsupported,
    .pr_stat = route_stat,
    .pr_peeraddr = route_peeraddr,
    .pr_sockaddr = route_sockaddr,
    .pr_rcvd = pr_unsupported,
    .pr_recvoob = pr_unsupported,
    .pr_send = route_send,
    .pr_sendoob = pr_sendoob_unsupported,
};

static constinit const protosw route_protosw[] = {{
    .pr_type = SOCK_RAW,
    .pr_domain = &routedomain,
    .pr_flags = PR_RECORDS | PR_WITHADDR,
    .pr_ctlinput = raw_ctlinput,
    .pr_ctloutput = route_ctloutput,
    .pr_usrreqs = &route_usrreqs,
}};

/* Today's messages have the headers that the kernel itself works with. */
static constexpr rtsock_layout layout = {
    .version = RTM_VERSION,
    .align = 8,
    .header = sizeof(rt_msghdr),
    .read_header = [](rt_msghdr *rtm, const void *from) { memcpy(rtm, from, sizeof(*rtm)); },
    .write_header = [](const rt_msghdr *rtm, void *to) { memcpy(to, rtm, sizeof(*rtm)); },
};

// The address is just its length and family bytes, hence a length of 2. The end pointer is one
// past the last protocol and must move if route_protosw gets another entry.
constinit route_info routedomain = {
    {
        .dom_family = AF_ROUTE,
        .dom_name = "route",
        .dom_init = route_init,
        .dom_protosw = route_protosw,
        .dom_protosw_end = route_protosw + 1,
    },
    layout,
    {.sa_len = 2, .sa_family = AF_ROUTE},
};
