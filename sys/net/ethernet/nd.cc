#include "net/ethernet/nd.h"
#include "abi/errno.h"
#include "io/mbuf/mbuf.h"
#include "io/socket/socket.h"
#include "kern/thread/bound.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/clock/timecounter.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "net/ethernet/lltable.h"
#include "net/interface/if.h"
#include "net/route/route.h"
#include <limits>

static constinit nd_domain *nd_domains[IF_AFDATA_COUNT] = {};

static constexpr std::int64_t gc_seconds = 24 * 60 * 60;

static void nd_timer(void *);

void nd_attach_domain(nd_domain *nd)
{
    KASSERT(unsigned(nd->nd_family) < IF_AFDATA_COUNT);
    nd_domains[nd->nd_family] = nd;
}

static const nd_domain *domain_of(const llentry *lle)
{
    const unsigned af = lle->lle_tbl->llt_af;

    KASSERT_TEXT(af < IF_AFDATA_COUNT && nd_domains[af],
                 "af < __arraycount(nd_domains) && nd_domains[af] != NULL");
    return nd_domains[af];
}

static bool is_permanent(const llentry *lle)
{
    return lle->la_expire == 0 && lle->ln_state > ND_INCOMPLETE;
}

static std::int64_t ticks_of(std::int64_t milliseconds)
{
    return max(milliseconds, std::int64_t{0}) * hz / 1000;
}

/* The pause grows with each question that nobody answered. */
static std::int64_t backoff(const nd_domain *nd, const llentry *lle, ifnet *ifp)
{
    const std::int64_t first = nd->nd_retrans(ifp);
    std::int64_t pause = first;

    for (int asked = nd->nd_mmaxtries; asked < lle->la_asked; asked++) {
        pause *= nd->nd_retransmultiple;
        if (pause > nd->nd_maxretrans || pause < first)
            return nd->nd_maxretrans;
    }
    return pause;
}

static std::int64_t nd_delay_ticks(const llentry *lle, nd_timer_kind kind)
{
    const nd_domain *nd = domain_of(lle);
    ifnet *ifp = lle->lle_tbl->llt_ifp;

    switch (kind) {
    case ND_TIMER_IMMEDIATE:
        return 0;
    case ND_TIMER_TICK:
        return lle->ln_ntick;
    case ND_TIMER_REACHABLE:
        return ticks_of(nd->nd_reachable(ifp));
    case ND_TIMER_RETRANS:
        return ticks_of(nd->nd_retrans(ifp));
    case ND_TIMER_RETRANS_BACKOFF:
        return ticks_of(backoff(nd, lle, ifp));
    case ND_TIMER_EXPIRE:
        return (lle->la_expire > time_uptime ? lle->la_expire - time_uptime : gc_seconds) * hz;
    case ND_TIMER_DELAY:
        return std::int64_t{nd->nd_delay} * hz;
    case ND_TIMER_GC:
        return gc_seconds * hz;
    }
    panic("%s: invalid timer type\n", "nd_set_timer");
}

void nd_set_timer(llentry *lle, nd_timer_kind kind)
{
    constexpr std::int64_t longest = std::numeric_limits<int>::max();
    const std::int64_t ticks = max(nd_delay_ticks(lle, kind), std::int64_t{0});

    KASSERT(rw_write_held(&lle->lle_lock));
    if (callout_pending(&lle->lle_timer) && !callout_stop(&lle->lle_timer))
        lle_remref(lle);
    lle->la_expire = time_uptime + ticks / hz;
    lle->ln_ntick = max(ticks - longest, std::int64_t{0});
    lle_addref(lle);
    callout_reset(&lle->lle_timer, int(min(ticks, longest)), nd_timer, lle);
}

namespace
{
/* A question about a neighbour, which is sent when its entry is unlocked again. */
struct nd_question {
    explicit nd_question(const llentry *lle);
    void send(ifnet *ifp) const { nd->nd_output(ifp, target, known ? lladdr : nullptr, source); }

    const nd_domain *nd;
    alignas(4) std::uint8_t target[sizeof(llentry::r_l3addr)];
    std::uint8_t lladdr[sizeof(llentry::ll_addr)];
    bool known;
    const void *source;
    alignas(4) std::uint8_t source_buffer[sizeof(llentry::r_l3addr)];
};

/* What follows when an entry's timer has fired. */
struct nd_outcome {
    enum { nothing, ask, collect, give_up } next = nothing; /* the last two delete the entry */
    std::int16_t missed = ND_NOSTATE; /* in which state there was no answer, if that is news */
    mbuf *packet = nullptr;           /* the oldest that waited for it */
};
} // namespace

nd_question::nd_question(const llentry *lle)
    : nd(domain_of(lle)), known(lle->ln_state > ND_INCOMPLETE && lle->la_flags & LLE_VALID),
      source(nd->nd_holdsrc(lle, source_buffer))
{
    memcpy(target, lle->r_l3addr, sizeof(target));
    memcpy(lladdr, lle->ll_addr, sizeof(lladdr));
}

static nd_outcome nd_change_state(llentry *lle, nd_state state, nd_timer_kind timer,
                                  const nd_outcome &outcome)
{
    lle->ln_state = state;
    nd_set_timer(lle, timer);
    return outcome;
}

/* One of the packets is enough to tell what could not be sent. */
static mbuf *take_oldest_held(llentry *lle)
{
    KASSERT(rw_write_held(&lle->lle_lock));
    mbuf *oldest = lle->la_hold;
    if (!oldest)
        return nullptr;
    lle->la_hold = oldest->m_nextpkt;
    oldest->m_nextpkt = nullptr;
    lltable_drop_entry_queue(lle);
    return oldest;
}

/* Nobody answered the last question. */
static nd_outcome nd_after_silence(llentry *lle, const nd_domain *nd)
{
    const std::int16_t state = lle->ln_state;
    const int most = state == ND_PROBE ? nd->nd_umaxtries : nd->nd_mmaxtries;

    if (lle->la_asked++ < most) {
        nd_set_timer(lle, ND_TIMER_RETRANS);
        return {.next = nd_outcome::ask};
    }
    if (state == ND_PROBE) {
        lle->la_asked = 1;
        return nd_change_state(lle, ND_UNREACHABLE, ND_TIMER_RETRANS,
                               {.next = nd_outcome::ask, .missed = state});
    }
    lle->la_flags &= ~LLE_VALID;
    mbuf *packet = take_oldest_held(lle);
    return nd_change_state(lle, ND_WAITDELETE, ND_TIMER_RETRANS_BACKOFF,
                           {.next = nd_outcome::ask, .missed = state, .packet = packet});
}

static nd_outcome nd_advance(llentry *lle)
{
    const nd_domain *nd = domain_of(lle);

    switch (lle->ln_state) {
    case ND_PURGE:
    case ND_STALE:
        return {.next = is_permanent(lle) ? nd_outcome::nothing : nd_outcome::collect};
    case ND_WAITDELETE:
        return {.next = nd_outcome::give_up};
    case ND_INCOMPLETE:
    case ND_PROBE:
    case ND_UNREACHABLE:
        return nd_after_silence(lle, nd);
    case ND_REACHABLE:
        return is_permanent(lle) ? nd_outcome{} : nd_change_state(lle, ND_STALE, ND_TIMER_GC, {});
    case ND_DELAY:
        if (!nd->nd_nud_enabled(lle->lle_tbl->llt_ifp))
            return nd_change_state(lle, ND_STALE, ND_TIMER_GC, {});
        lle->la_asked = 1;
        return nd_change_state(lle, ND_PROBE, ND_TIMER_RETRANS, {.next = nd_outcome::ask});
    default:
        return {};
    }
}

/* The entry is locked, and `softnet_lock` held, which this gives back. */
static void nd_timer_fired(llentry *lle) RELEASES(softnet_lock)
{
    ifnet *ifp = lle->lle_tbl->llt_ifp;
    psref ref;

    if_acquire(ifp, &ref);
    const nd_outcome outcome = nd_advance(lle);
    const nd_question question(lle);
    if (outcome.next == nd_outcome::collect || outcome.next == nd_outcome::give_up) {
        lle_remref(lle);
        question.nd->nd_free(lle, outcome.next == nd_outcome::collect);
    } else {
        lle_free_locked(lle);
    }
    if (outcome.next == nd_outcome::ask)
        question.send(ifp);
    mutex_exit(softnet_lock);
    if (outcome.missed != ND_NOSTATE)
        question.nd->nd_missed(ifp, question.target, outcome.missed, outcome.packet);
    if_put(ifp, &ref);
}

static void nd_timer(void *argument)
{
    auto *lle = static_cast<llentry *>(argument);

    mutex_enter(softnet_lock);
    llentry_lock(lle, RW_WRITER);
    /* Who had the locks may have deleted the entry, or set the timer again. */
    if (lle->la_flags & LLE_LINKED && !callout_pending(&lle->lle_timer)) {
        if (lle->ln_ntick == 0)
            return nd_timer_fired(lle);
        nd_set_timer(lle, ND_TIMER_TICK);
    }
    lle_free_locked(lle);
    mutex_exit(softnet_lock);
}

/* Keep the packet until the neighbour answers. The oldest make room. */
static void hold_packet(llentry *lle, mbuf *m, int most)
{
    KASSERT(rw_write_held(&lle->lle_lock));
    mbuf **end = &lle->la_hold;
    while (*end)
        end = &(*end)->m_nextpkt;
    *end = m;
    lle->la_numheld++;
    while (lle->la_numheld > most && lle->la_hold) {
        mbuf *oldest = lle->la_hold;
        lle->la_hold = oldest->m_nextpkt;
        lle->la_numheld--;
        oldest->m_nextpkt = nullptr;
        m_freem(oldest);
    }
}

/* The first question goes out at once, and the timer sees to the others. Unlocks the entry. */
static void ask_first(llentry *lle)
{
    const bound_guard bound;
    ifnet *ifp = lle->lle_tbl->llt_ifp;
    psref ref;

    lle->la_asked = 1;
    nd_set_timer(lle, ND_TIMER_RETRANS);
    const nd_question question(lle);
    if_acquire(ifp, &ref);
    llentry_unlock(lle);
    question.send(ifp);
    if_put(ifp, &ref);
}

int nd_resolve(llentry *lle, const rtentry *rt, mbuf *m, std::uint8_t *lladdr, std::size_t size)
{
    const nd_domain *nd = domain_of(lle);
    const ifnet *ifp = lle->lle_tbl->llt_ifp;

    /* There is only one station that the packet can get to. */
    if (ifp->if_flags & IFF_PTP && lle->ln_state <= ND_INCOMPLETE) {
        lle->la_flags |= LLE_VALID;
        nd_change_state(lle, ND_STALE, ND_TIMER_GC, {});
    }
    if (lle->ln_state == ND_STALE) {
        lle->la_asked = 0;
        nd_change_state(lle, ND_DELAY, ND_TIMER_DELAY, {});
    }
    if (lle->ln_state > ND_INCOMPLETE) {
        KASSERT((lle->la_flags & LLE_VALID) != 0);
        memcpy(lladdr, lle->ll_addr, min(size, std::size_t{ifp->if_addrlen}));
        llentry_unlock(lle);
        return 0;
    }

    lle->ln_state = ND_INCOMPLETE;
    hold_packet(lle, m, nd->nd_maxqueuelen);
    int error = EWOULDBLOCK;
    if (lle->la_asked >= nd->nd_mmaxtries)
        error = rt && rt->rt_flags & RTF_GATEWAY ? EHOSTUNREACH : EHOSTDOWN;
    if (lle->la_asked == 0)
        ask_first(lle);
    else
        llentry_unlock(lle);
    return error;
}

void nd_nud_hint(llentry *lle)
{
    if (!lle)
        return;
    if (lle->ln_state > ND_INCOMPLETE && ++lle->ln_byhint <= domain_of(lle)->nd_maxnudhint) {
        if (is_permanent(lle))
            lle->ln_state = ND_REACHABLE;
        else
            nd_change_state(lle, ND_REACHABLE, ND_TIMER_REACHABLE, {});
    }
    llentry_unlock(lle);
}
