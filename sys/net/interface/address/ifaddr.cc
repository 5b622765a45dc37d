#include "net/interface/address/ifaddr.h"
#include "abi/errno.h"
#include "abi/sockio.h"
#include "kern/alloc/kern_malloc.h"
#include "kern/sync/pserialize.h"
#include "machine/atomic.h"
#include "net/interface/impl.h"

void ifaref(ifaddr *ifa)
{
    atomic_inc_uint(&ifa->ifa_refcnt);
}

void ifafree(ifaddr *ifa)
{
    KASSERT(ifa != NULL);
    KASSERTMSG(ifa->ifa_refcnt > 0, "ifa_refcnt=%d", int(ifa->ifa_refcnt));

    membar_release();
    if (atomic_dec_uint_nv(&ifa->ifa_refcnt) != 0)
        return;
    membar_acquire();
    kern_free(ifa);
}

void ifa_psref_init(ifaddr *ifa)
{
    psref_target_init(&ifa->ifa_psref, ifa_psref_class);
}

void ifa_acquire(ifaddr *ifa, psref *reference)
{
    psref_acquire(reference, &ifa->ifa_psref, ifa_psref_class);
}

void ifa_release(ifaddr *ifa, psref *reference)
{
    if (ifa)
        psref_release(reference, &ifa->ifa_psref, ifa_psref_class);
}

bool ifa_held(const ifaddr *ifa)
{
    return psref_held(&ifa->ifa_psref, ifa_psref_class);
}

/* What drivers with locks of their own can rely on. */
static bool may_change(const ifnet *ifp)
{
    const bool strict = (ifp->if_extflags & IFEF_MPSAFE) && (ifp->if_flags & IFF_RUNNING);
    return !strict || IFNET_LOCKED(ifp);
}

void ifa_insert(ifnet *ifp, ifaddr *ifa)
{
    KASSERT(may_change(ifp));

    ifa->ifa_ifp = ifp;
    ifaref(ifa);
    ifp->if_addrlist.push_back(ifa);
    ifp->if_addr_pslist.push_back(ifa);
}

void ifa_remove(ifnet *ifp, ifaddr *ifa)
{
    KASSERT(ifa->ifa_ifp == ifp);
    KASSERT(if_is_deactivated(ifp) || may_change(ifp));

    ifp->if_addrlist.remove(ifa);
    ifp->if_addr_pslist.remove(ifa);
    pserialize_perform(ifnet_psz);
    psref_target_destroy(&ifa->ifa_psref, ifa_psref_class);
    ifafree(ifa);
}

static ifaddr *first_of(const ifnet *ifp, int family) HAS_IT_ALONE
{
    for (ifaddr &ifa : ifp->if_addrlist) {
        if (ifa.ifa_addr->sa_family == family)
            return &ifa;
    }
    return nullptr;
}

/* Each is gone before the next one is looked for. */
void if_purgeaddrs(ifnet *ifp, int family, void (*purge)(ifaddr *))
{
    while (ifaddr *ifa = first_of(ifp, family))
        purge(ifa);
}

int if_addr_init(ifnet *ifp, ifaddr *ifa, bool source)
{
    KASSERT(IFNET_LOCKED(ifp));
    if (ifp->if_initaddr)
        return ifp->if_initaddr(ifp, ifa, source);
    if (!source) {
        int error = if_ioctl(ifp, IFIOC_SETDSTADDR, ifa);
        if (error != ENOTTY)
            return error;
    }
    return if_ioctl(ifp, IFIOC_INITADDR, ifa);
}

int if_mcast_op(ifnet *ifp, unsigned long command, const sockaddr *group)
{
    if (command != IFIOC_ADDMULTI && command != IFIOC_DELMULTI)
        panic("invalid ifnet multicast command: 0x%lx", command);

    ifreq request = {};
    if (int error = ifreq_setaddr(command, &request, group))
        return error;
    return if_ioctl(ifp, command, &request);
}

/* It takes in packets to addresses that are not its own, to translate them. */
inline constexpr std::uint8_t TRANSLATOR = 242;

bool if_do_dad(const ifnet *ifp)
{
    if ((ifp->if_flags & IFF_LOOPBACK) || ifp->if_type == TRANSLATOR)
        return false;
    return if_is_running(ifp);
}
