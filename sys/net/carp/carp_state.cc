/* Who is master? The states of a virtual host, and what moves it from one to the other. */
#include "abi/route.h"
#include "kern/time/timer/timeout.h"
#include "net/carp/carp_impl.h"
#include "net/ethernet/arp.h"
#include "net/interface/link_address.h"
#include "net/route/rtsock.h"

static const char *const carp_states[] = {"INIT", "BACKUP", "MASTER"};

void carp_set_state(carp_softc *sc, carp_state state)
{
    if (sc->sc_state == state)
        return;
    carp_log(sc, "state transition from: %s -> to: %s", carp_states[sc->sc_state],
             carp_states[state]);
    sc->sc_state = state;
    if_link_state_change(sc, state == CARP_MASTER ? IF_LINK_UP : IF_LINK_DOWN);
}

void carp_stop_timers(carp_softc *sc)
{
    callout_stop(&sc->sc_adv_tmo);
    callout_stop(&sc->sc_md_tmo);
}

int carp_skew(const carp_softc *sc)
{
    constexpr int demoted = 240;

    return carp_suppress_preempt != 0 && sc->sc_advskew < demoted ? demoted : sc->sc_advskew;
}

void carp_schedule(callout *timer, int base, int skew)
{
    const timeval interval = {.tv_sec = base, .tv_usec = skew * 1000000 / 256};

    callout_schedule(timer, tvtohz(&interval));
}

/* What is missing? Then the virtual host does not take part; otherwise it waits, or speaks. */
void carp_setrun(carp_softc *sc)
{
    const bool complete =
        sc->if_flags & IFF_UP && sc->sc_vhid > 0 && sc->sc_naddrs > 0 && !sc->sc_suppress;

    if (!sc->sc_carpdev || !complete) {
        sc->if_flags &= ~IFF_RUNNING;
        if (!sc->sc_carpdev)
            carp_set_state(sc, CARP_INIT);
        else
            carp_setroute(sc, RTM_DELETE);
        return;
    }
    sc->if_flags |= IFF_RUNNING;
    if (sc->sc_state == CARP_INIT) {
        carp_set_state(sc, CARP_BACKUP);
        carp_setroute(sc, RTM_DELETE);
    }
    if (sc->sc_state == CARP_BACKUP) {
        callout_stop(&sc->sc_adv_tmo);
        carp_schedule(&sc->sc_md_tmo, 3 * sc->sc_advbase, sc->sc_advskew);
    } else {
        carp_schedule(&sc->sc_adv_tmo, sc->sc_advbase, sc->sc_advskew);
    }
}

void carp_step_back(carp_softc *sc)
{
    callout_stop(&sc->sc_adv_tmo);
    carp_set_state(sc, CARP_BACKUP);
    carp_setrun(sc);
    carp_setroute(sc, RTM_DELETE);
}

/* Protocols hear later that the link is there, but from now on the addresses are in use. */
static void take_addresses(carp_softc *sc)
{
    if_walk_addresses(sc, [](ifaddr *ifa) {
        if (ifa->ifa_addr->sa_family == AF_INET) {
            static_cast<in_ifaddr *>(ifa)->ia_addrflags &= ~IN_ADDRF_DETACHED;
            rt_addrmsg(RTM_NEWADDR, ifa);
        }
        return 0;
    });
}

/* Neighbours learn the way to the new master. */
static void announce_addresses(carp_softc *sc)
{
    const auto *lladdr = reinterpret_cast<const std::uint8_t *>(CLLADDR(sc->if_sadl));

    if_walk_addresses(sc, [=](ifaddr *ifa) {
        if (ifa->ifa_addr->sa_family == AF_INET)
            arpannounce(sc->sc_carpdev, ifa, lladdr);
        return 0;
    });
}

void carp_master_down(carp_softc *sc)
{
    if (sc->sc_state == CARP_INIT)
        printf("%s: master_down event in INIT state\n", sc->if_name);
    if (sc->sc_state != CARP_BACKUP)
        return;
    carp_log(sc, "INIT -> MASTER (preempting)");
    callout_stop(&sc->sc_md_tmo);
    carp_set_state(sc, CARP_MASTER);
    take_addresses(sc);
    carp_send_ad(sc);
    announce_addresses(sc);
    carp_setrun(sc);
    carp_setroute(sc, RTM_ADD);
}

/* A timer may have been stopped or set again while its handler waited for the lock. */
void carp_adv_timer(void *softc)
{
    auto *sc = static_cast<carp_softc *>(softc);
    const mutex_guard guard(*softnet_lock);

    if (callout_expired(&sc->sc_adv_tmo))
        carp_send_ad(sc);
}

void carp_md_timer(void *softc)
{
    auto *sc = static_cast<carp_softc *>(softc);
    const mutex_guard guard(*softnet_lock);

    if (callout_expired(&sc->sc_md_tmo))
        carp_master_down(sc);
}

static void carp_down(carp_softc *sc) REQUIRES(softnet_lock)
{
    sc->if_flags &= ~IFF_RUNNING;
    carp_stop_timers(sc);
    carp_set_state(sc, CARP_INIT);
    const bool news = !sc->sc_suppress;
    sc->sc_suppress = true;
    carp_setrun(sc);
    if (news && ++carp_suppress_preempt == 1)
        carp_send_ad_all();
}

static void carp_up(carp_softc *sc) REQUIRES(softnet_lock)
{
    carp_set_state(sc, CARP_INIT);
    if (sc->sc_suppress)
        carp_suppress_preempt--;
    sc->sc_suppress = false;
    carp_setrun(sc);
}

/* Who takes part already hears of it again and again, and goes on. */
void carp_carpdev_state(ifnet *parent)
{
    const softnet_guard guard;

    for (carp_softc &sc : carp_list) {
        if (sc.sc_carpdev != parent)
            continue;
        if (parent->if_link_state == IF_LINK_DOWN || !(parent->if_flags & IFF_UP))
            carp_down(&sc);
        else if (sc.sc_suppress || sc.sc_state == CARP_INIT)
            carp_up(&sc);
    }
}
