/*
 * Duplicate-address detection: before the host uses a new address, it asks a few times whether
 * somebody else has it. If nobody answers, it tells everybody. An address that somebody else took
 * is tested again after a while; whoever took it may be gone.
 *
 * Each address that is tested has a record on `dadq` with a timer. A record whose `dad_ifa` is null
 * is being destroyed by who waits for its timer.
 */
#include "abi/if_ether.h"
#include "abi/route.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "kern/entropy/cprng.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/clock/timecounter.h"
#include "kern/time/timer/callout.h"
#include "kern/time/timer/ratecheck.h"
#include "net/ethernet/arp_impl.h"
#include "net/interface/address/text.h"
#include "net/route/rtsock.h"
#include "netinet/ip/in.h"
#include "netinet/ip/ip_var.h"

struct dadq_entry {
    list_link<dadq_entry> dad_list;
    in_ifaddr *dad_ifa GUARDED_BY(arp_dad_lock); /* with a reference */
    int dad_count GUARDED_BY(arp_dad_lock);      /* questions to ask */
    int dad_tries GUARDED_BY(arp_dad_lock);      /* in a row, while the interface did not run */
    int dad_probes_sent GUARDED_BY(arp_dad_lock);
    int dad_announces
        GUARDED_BY(arp_dad_lock); /* 0 until it is known that nobody has the address */
    int dad_announces_sent GUARDED_BY(arp_dad_lock);
    /* The address is lost, and not tested before the timer ends. */
    bool dad_waits GUARDED_BY(arp_dad_lock);
    callout dad_timer;
};

static constexpr int most_tries = 16;
static constexpr int announces = 2;
static constexpr int defence_seconds = 10;
static constexpr int lost_seconds = 120;

constinit kmutex arp_dad_lock = {};
static constinit list<dadq_entry, &dadq_entry::dad_list> dadq GUARDED_BY(arp_dad_lock);

static void arp_dad_timer(void *);

static dadq_entry *arp_dad_find(const ifaddr *ifa) REQUIRES(arp_dad_lock)
{
    for (dadq_entry &dp : dadq) {
        if (dp.dad_ifa == ifa)
            return &dp;
    }
    return nullptr;
}

/* The address can be used. */
static void arp_dad_accept(in_ifaddr *ia)
{
    ia->ia_addrflags &= ~IN_ADDRF_TENTATIVE;
    rt_addrmsg(RTM_NEWADDR, ia);
    igmp_report_again(ia->ifa_ifp);
}

/* Give up a record, and with it `arp_dad_lock`. */
static void arp_dad_end(dadq_entry *dp) RELEASES(arp_dad_lock)
{
    in_ifaddr *ia = dp->dad_ifa;

    dadq.remove(dp);
    dp->dad_ifa = nullptr;
    callout_halt(&dp->dad_timer, &arp_dad_lock);
    mutex_exit(&arp_dad_lock);
    callout_destroy(&dp->dad_timer);
    kmem_intr_delete(dp);
    ifafree(ia);
}

/*
 * A new record, whose timer ends after some ticks. An address has one at most, and none once it
 * goes: then nobody stops the timer any more.
 */
static void arp_dad_begin(in_ifaddr *ia, bool waits, int ticks)
{
    const mutex_guard guard(arp_dad_lock);

    if (arp_dad_find(ia) || ifa_is_destroying(ia))
        return;
    auto *dp = kmem_intr_new<dadq_entry>(KM_NOSLEEP);
    if (!dp) {
        log(LOG_ERR, "%s: memory allocation failed for %s(%s)\n", "arp_dad_start",
            in_text(ia->ia_local.sin_addr).text, ia->ifa_ifp->if_name);
        if (!waits)
            arp_dad_accept(ia); /* untested is better than never */
        return;
    }
    ifaref(ia);
    dp->dad_ifa = ia;
    dp->dad_count = ip_dad_count;
    dp->dad_waits = waits;
    callout_init(&dp->dad_timer, CALLOUT_MPSAFE);
    callout_setfunc(&dp->dad_timer, arp_dad_timer, dp);
    dadq.push_front(dp);
    callout_schedule(&dp->dad_timer, ticks);
}

void arp_dad_start(ifaddr *ifa)
{
    auto *ia = static_cast<in_ifaddr *>(ifa);
    const ifnet *ifp = ia->ifa_ifp;
    const in_text address(ia->ia_local.sin_addr);

    if (!(ia->ia_addrflags & IN_ADDRF_TENTATIVE)) {
        log(LOG_DEBUG, "%s: called with non-tentative address %s(%s)\n", "arp_dad_start",
            address.text, ifp->if_name);
        return;
    }
    if (ip_dad_count <= 0) {
        arp_dad_accept(ia);
        arpannounce1(ia);
        return;
    }
    if (!(ifp->if_flags & IFF_UP))
        return;
    if (arp_debug)
        log(LOG_DEBUG, "%s: %s: starting DAD for %s\n", "arp_dad_start", ifp->if_name,
            address.text);
    arp_dad_begin(ia, false, int(cprng_fast32() % hz));
}

void arp_dad_stop(ifaddr *ifa)
{
    mutex_enter(&arp_dad_lock);
    if (dadq_entry *dp = arp_dad_find(ifa))
        arp_dad_end(dp);
    else
        mutex_exit(&arp_dad_lock);
}

/* Ask once more. After the last question there is more time for an answer. */
static void arp_dad_probe(dadq_entry *dp) REQUIRES(arp_dad_lock)
{
    ifnet *ifp = dp->dad_ifa->ifa_ifp;

    dp->dad_tries++;
    if (if_is_running(ifp)) {
        dp->dad_tries = 0;
        dp->dad_probes_sent++;
        arprequest(ifp,
                   {.target = dp->dad_ifa->ia_local.sin_addr, .sender_hardware = own_lladdr(ifp)});
    }
    const bool last = dp->dad_probes_sent == dp->dad_count;
    callout_schedule(&dp->dad_timer, last ? 2 * hz : hz + int(cprng_fast32() % hz));
}

/* Nobody answered. False: everybody has been told by now. */
static bool arp_dad_announce(dadq_entry *dp) REQUIRES(arp_dad_lock)
{
    in_ifaddr *ia = dp->dad_ifa;
    const char *name = ia->ifa_ifp->if_name;
    const in_text address(ia->ia_local.sin_addr);

    if (dp->dad_announces == 0) {
        arp_dad_accept(ia);
        if (arp_debug)
            log(LOG_DEBUG, "%s: %s: DAD complete for %s - no duplicates found\n", "arp_dad_timer",
                name, address.text);
        dp->dad_announces = announces;
    }
    arpannounce1(ia);
    if (++dp->dad_announces_sent < dp->dad_announces) {
        callout_schedule(&dp->dad_timer, 2 * hz);
        return true;
    }
    if (arp_debug)
        log(LOG_DEBUG, "%s: %s: ARP announcement complete for %s\n", "arp_dad_timer", name,
            address.text);
    return false;
}

/* Does the address still want to be tested? Otherwise, somebody forgot to stop this. */
static bool is_under_test(const dadq_entry *dp) REQUIRES(arp_dad_lock)
{
    const in_ifaddr *ia = dp->dad_ifa;
    const char *state = nullptr;

    if (ia->ia_addrflags & IN_ADDRF_DUPLICATED)
        state = "duplicate";
    else if (!(ia->ia_addrflags & IN_ADDRF_TENTATIVE) && dp->dad_announces == 0)
        state = "non-tentative";
    if (state)
        log(LOG_ERR, "%s: called with %s address %s(%s)\n", "arp_dad_timer", state,
            in_text(ia->ia_local.sin_addr).text, ia->ifa_ifp->if_name);
    return !state;
}

/* False: the detection is over. */
static bool arp_dad_step(dadq_entry *dp) REQUIRES(arp_dad_lock)
{
    if (dp->dad_waits) {
        in_ifaddr *ia = dp->dad_ifa;

        dp->dad_waits = false;
        ia->ia_addrflags &= ~IN_ADDRF_DUPLICATED;
        if (!ia->ia_dad_start) { /* a virtual host's, which is never tested */
            arp_dad_accept(ia);
            return false;
        }
        ia->ia_addrflags |= IN_ADDRF_TENTATIVE;
    }
    if (!is_under_test(dp))
        return false;
    if (dp->dad_tries >= most_tries) {
        if (arp_debug)
            log(LOG_INFO, "%s: %s: could not run DAD, driver problem?\n", "arp_dad_timer",
                dp->dad_ifa->ifa_ifp->if_name);
        return false;
    }
    if (dp->dad_probes_sent >= dp->dad_count)
        return arp_dad_announce(dp);
    arp_dad_probe(dp);
    return true;
}

static void arp_dad_timer(void *argument)
{
    auto *dp = static_cast<dadq_entry *>(argument);

    mutex_enter(&arp_dad_lock);
    if (dp->dad_ifa && !arp_dad_step(dp))
        arp_dad_end(dp);
    else
        mutex_exit(&arp_dad_lock);
}

static bool was_defended_lately(const in_ifaddr *ia)
{
    return ia->ia_dad_defended != 0 && ia->ia_dad_defended >= time_uptime - defence_seconds;
}

/* True: that is enough of a defence. False: the other one can have the address. */
static bool arp_dad_defend(in_ifaddr *ia, const char *name, const char *address, const char *lladdr)
{
    static constinit message_limit limit = {};

    if (ia->ia_addrflags & (IN_ADDRF_TENTATIVE | IN_ADDRF_DUPLICATED) && !ia->ia_kept) {
        if (limit.allows())
            log(LOG_ERR, "%s: DAD duplicate address %s from %s\n", name, address, lladdr);
        return false;
    }
    if (was_defended_lately(ia)) {
        /* Without its router, a network would have nothing. */
        const bool ignored = ip_dad_count <= 0 || ia->ia_kept || ipforwarding;
        if (limit.allows())
            log(LOG_ERR, "%s: DAD %s %s from %s\n", name,
                ignored ? "ignoring duplicate address" : "defence failed for", address, lladdr);
        return ignored;
    }
    ia->ia_dad_defended = time_uptime;
    arpannounce1(ia);
    log(LOG_ERR, "%s: DAD defended address %s from %s\n", name, address, lladdr);
    return true;
}

void arp_dad_conflict(in_ifaddr *ia, const std::uint8_t *lladdr)
{
    const ifnet *ifp = ia->ifa_ifp;
    char text[3 * ETHER_ADDR_LEN];

    lla_snprintf(text, sizeof(text), lladdr, ifp->if_addrlen);
    if (arp_dad_defend(ia, ifp->if_name, in_text(ia->ia_local.sin_addr).text, text) ||
        ia->ia_addrflags & IN_ADDRF_DUPLICATED)
        return;
    arp_dad_stop(ia);
    ia->ia_addrflags &= ~IN_ADDRF_TENTATIVE;
    ia->ia_addrflags |= IN_ADDRF_DUPLICATED;
    ia->ia_dad_stop = arp_dad_stop; /* which a virtual host's address has no other use for */
    arp_dad_begin(ia, true, lost_seconds * hz);
    sockaddr_dl source;
    sockaddr_dl_init(&source, sizeof(source),
                     {.index = ifp->if_index,
                      .type = ifp->if_type,
                      .address = lladdr,
                      .address_length = ifp->if_addrlen});
    rt_addrmsg_src(RTM_NEWADDR, ia, reinterpret_cast<const sockaddr *>(&source));
}
