/* The addresses of virtual hosts: which packets stay here, and who answers for them. */
#include "abi/route.h"
#include "net/carp/carp_impl.h"
#include "net/route/route.h"
#include "netinet/ip/in.h"

/* Does this host have the address just now, whichever interface it is on? */
static bool is_ours(in_addr addr)
{
    return in_find_ia(addr, [](const in_ifaddr &ia) {
        return ia.ifa_ifp->if_type != IFT_CARP ||
               carp_softc_of(ia.ifa_ifp)->sc_state == CARP_MASTER;
    });
}

/*
 * Packets to the address itself stay on the host while it is master. As a backup it reaches the
 * master like everybody else.
 */
void carp_setroute(carp_softc *sc, int command)
{
    if_walk_addresses(sc, [command](ifaddr *ifa) {
        KASSERT(mutex_owned(softnet_lock));
        mutex_is_held(*softnet_lock); /* the walk is under it */
        if (ifa->ifa_addr->sa_family != AF_INET)
            return 0;
        const bool ours = is_ours(satocsin(ifa->ifa_addr)->sin_addr);
        if (command == RTM_ADD && ours)
            rt_ifa_addlocal(ifa);
        if (command == RTM_DELETE && !ours)
            rtrequest(RTM_DELETE, ifa->ifa_addr, ifa->ifa_addr, nullptr, RTF_HOST, nullptr);
        return 0;
    });
}

/* How many virtual hosts on the same wire have the address, and take part? */
static int count_running(const ifnet *parent, in_addr addr)
{
    int count = 0;

    in_find_ia(addr, [&](const in_ifaddr &ia) {
        if (ia.ifa_ifp->if_type == IFT_CARP) {
            const auto *sc = carp_softc_of(ia.ifa_ifp);
            count += sc->sc_carpdev == parent && if_is_running(sc);
        }
        return false;
    });
    return count;
}

static std::uint32_t load_le(const std::uint8_t *bytes, unsigned count)
{
    std::uint32_t value = 0;

    while (count-- > 0)
        value = value << 8 | bytes[count];
    return value;
}

/* Who asks always gets the same answer: the mixing step of Bob Jenkins' hash of 1996. */
static std::uint32_t hash_asker(const carp_softc *sc, const std::uint8_t *asker)
    REQUIRES(softnet_lock)
{
    std::uint32_t a = 0x9e3779b9 + load_le(asker, 4);
    std::uint32_t b = sc->sc_hashkey[0] + load_le(asker + 4, 2);
    std::uint32_t c = sc->sc_hashkey[1] + load_le(sc->sc_key, 4);

    a = (a - b - c) ^ (c >> 13);
    b = (b - c - a) ^ (a << 8);
    c = (c - a - b) ^ (b >> 13);
    a = (a - b - c) ^ (c >> 12);
    b = (b - c - a) ^ (a << 16);
    c = (c - a - b) ^ (b >> 5);
    a = (a - b - c) ^ (c >> 3);
    b = (b - c - a) ^ (a << 10);
    c = (c - a - b) ^ (b >> 15);
    return c;
}

bool carp_iamatch(const in_ifaddr *ia, const std::uint8_t *asker, int *count, int number)
{
    const carp_softc *sc = carp_softc_of(ia->ifa_ifp);

    if (sc->sc_state != CARP_MASTER || !carp_arpbalance)
        return sc->sc_state == CARP_MASTER;
    if (*count == 0)
        *count = count_running(sc->sc_carpdev, ia->ia_local.sin_addr);
    return *count != 0 && hash_asker(sc, asker) % unsigned(*count) + 1 == unsigned(number);
}
