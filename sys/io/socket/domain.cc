/* Attaching the protocol families, finding their protocols, and running their timers. */
#include "io/socket/domain.h"
#include "io/mbuf/mbuf.h"
#include "io/socket/local/unpcb.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/timer/callout.h"
#include "lib/libkern/minmax.h"
#include <span>

static constexpr int SMALLEST_LINKHDR = 16;

constinit simpleq<domain, &domain::dom_link> domains;
// A short cut for pffinddomain(). Families from AF_MAX up have no place here and are found through
// the list alone.
static constinit domain *domain_array[AF_MAX] = {}; /* by family */

constinit int max_linkhdr = 0;
constinit int max_protohdr = 0;
constinit int max_hdr = 0;
constinit int max_datalen = 0;

static constinit callout pffasttimo_ch = {};
static constinit callout pfslowtimo_ch = {};
constinit unsigned pffasttimo_now = 0;
constinit unsigned pfslowtimo_now = 0;

static std::span<const protosw> protocols_of(const domain &dom)
{
    return {dom.dom_protosw, dom.dom_protosw_end};
}

/* A function that entries of the protocols' tables may have. */
static void call_protocols(void (*protosw::*function)())
{
    for (const domain &dom : domains)
        for (const protosw &pr : protocols_of(dom))
            if (pr.*function)
                (pr.*function)();
}

// The next run is scheduled only after the protocols are done, so each period is hz / 5 ticks plus
// the time they took. With hz at 100 that is 20 ticks.
static void pffasttimo(void *)
{
    pffasttimo_now++;
    call_protocols(&protosw::pr_fasttimo);
    callout_schedule(&pffasttimo_ch, hz / 5);
}

static void pfslowtimo(void *)
{
    pfslowtimo_now++;
    call_protocols(&protosw::pr_slowtimo);
    callout_schedule(&pfslowtimo_ch, hz / 2);
}

void domain_drain()
{
    call_protocols(&protosw::pr_drain);
}

void domaininit_post()
{
    callout_init(&pffasttimo_ch, CALLOUT_MPSAFE);
    callout_init(&pfslowtimo_ch, CALLOUT_MPSAFE);
    callout_reset(&pffasttimo_ch, 1, pffasttimo, nullptr);
    callout_reset(&pfslowtimo_ch, 1, pfslowtimo, nullptr);
}

// Without `attach` only the local nodes are made: no domain is attached here and no timer starts.
void domaininit(bool attach)
{
    local_create_nodes();
    if (!attach)
        return;
    for (domain *const *dom = all_domains; *dom; dom++)
        domain_attach(*dom);
    domaininit_post();
}

// The order matters: the domain can be found before its functions run, and its own start comes
// before that of its protocols. It is linked through its one `dom_link`, so it must not be
// attached twice.
void domain_attach(domain *dom)
{
    domains.push_back(dom);
    if (dom->dom_family < AF_MAX)
        domain_array[dom->dom_family] = dom;
    if (dom->dom_init)
        dom->dom_init();
    for (const protosw &pr : protocols_of(*dom))
        if (pr.pr_init)
            pr.pr_init();

    // This comes after the start functions, which may have raised `max_linkhdr` or `max_protohdr`,
    // and is done again for each domain. With 16 and 40, for example, `max_hdr` becomes 56, and
    // `max_datalen` is what MHLEN leaves beyond that.
    max_linkhdr = max(max_linkhdr, SMALLEST_LINKHDR);
    max_hdr = max_linkhdr + max_protohdr;
    max_datalen = MHLEN - max_hdr;
}

domain *pffinddomain(int family)
{
    // As an unsigned number a negative family is very large, so one comparison guards both ends of
    // the array.
    if (unsigned(family) < AF_MAX && domain_array[family])
        return domain_array[family];
    for (domain &dom : domains)
        if (dom.dom_family == family)
            return &dom;
    return nullptr;
}

const protosw *pffindtype(int family, int type)
{
    const domain *dom = pffinddomain(family);
    // Type 0 marks entries that have no sockets. A search for it would hand out one of those.
    if (!dom || type == 0)
        return nullptr;
    for (const protosw &pr : protocols_of(*dom))
        if (pr.pr_type == type)
            return &pr;
    return nullptr;
}

// An exact match wins wherever it stands in the table. For raw sockets the first entry with
// protocol 0 is kept meanwhile and serves if the loop ends without a match; other types get null
// then.
const protosw *pffindproto(int family, int protocol, int type)
{
    const domain *dom = family != AF_UNSPEC ? pffinddomain(family) : nullptr;
    if (!dom)
        return nullptr;
    const protosw *wildcard = nullptr;
    for (const protosw &pr : protocols_of(*dom)) {
        if (pr.pr_type != type)
            continue;
        if (pr.pr_protocol == protocol)
            return &pr;
        if (type == SOCK_RAW && pr.pr_protocol == 0 && !wildcard)
            wildcard = &pr;
    }
    return wildcard;
}

int pr_sendoob_unsupported(socket *, mbuf *m, mbuf *control)
{
    // Who sends gives both chains away, even on failure. The plain pr_unsupported() would leak
    // them.
    m_freem(m);
    m_freem(control);
    return EOPNOTSUPP;
}

static void tell_protocols(const domain &dom, int event, const sockaddr *address, void *argument)
{
    for (const protosw &pr : protocols_of(dom))
        if (pr.pr_ctlinput)
            pr.pr_ctlinput(event, address, argument);
}

void pfctlinput(int event, const sockaddr *address)
{
    for (const domain &dom : domains)
        tell_protocols(dom, event, address, nullptr);
}

void pfctlinput2(int event, const sockaddr *address, void *argument)
{
    if (!address)
        return;
    // This walks the list instead of asking pffinddomain(), so several domains of one family would
    // all be told.
    for (const domain &dom : domains)
        if (dom.dom_family == address->sa_family)
            tell_protocols(dom, event, address, argument);
}
