/* The link-level addresses that interfaces have, and the routes of addresses on them. */
#include "io/socket/domain.h"
#include "io/socket/sockbuf.h"
#include "kern/alloc/kern_malloc.h"
#include "kern/sync/pserialize.h"
#include "kern/thread/bound.h"
#include "lib/libkern/string.h"
#include "net/interface/if.h"
#include "net/interface/link_address.h"
#include "net/route/route.h"

/* One block: the address and the netmask stand behind the record, in equal space. */
ifaddr *if_dl_create(ifnet *ifp, sockaddr_dl **address, int flags)
{
    // The structure describes an address whose name and address lengths vary, so its size is
    // measured from this name and from if_addrlen, which has to be set before the call.
    const std::uint8_t name_length = strlen(ifp->if_name);
    const std::size_t mask_length = sockaddr_dl_measure(name_length, 0);
    // Rounded up to a multiple of four, so that the mask behind the address is aligned as well: a
    // measure of 17 gives (17 + 3) & ~3 = 20.
    const std::size_t space = (sockaddr_dl_measure(name_length, ifp->if_addrlen) + 3) & ~3;

    auto ifa = static_cast<ifaddr *>(kern_malloc(sizeof(ifaddr) + 2 * space, flags | MALLOC_ZERO));
    // On failure *address is left unset.
    if (!ifa)
        return nullptr;
    auto sdl = reinterpret_cast<sockaddr_dl *>(ifa + 1);
    auto mask = reinterpret_cast<sockaddr_dl *>(reinterpret_cast<char *>(sdl) + space);

    sockaddr_dl_init(sdl, space,
                     {.index = ifp->if_index,
                      .type = ifp->if_type,
                      .name = ifp->if_name,
                      .name_length = name_length,
                      .address = nullptr,
                      .address_length = ifp->if_addrlen});
    // Only the name is covered by the mask: its bytes become 0xff, while the rest stays zero from
    // MALLOC_ZERO, so the link-level address does not count in a masked comparison.
    mask->sdl_len = mask_length;
    mask->sdl_family = AF_LINK;
    memset(mask->sdl_data, 0xff, name_length);

    ifa->ifa_addr = reinterpret_cast<sockaddr *>(sdl);
    ifa->ifa_netmask = reinterpret_cast<sockaddr *>(mask);
    ifa->ifa_rtrequest = link_rtrequest;
    ifa_psref_init(ifa);
    *address = sdl;
    return ifa;
}

// The two pointers change together, and if_sadl always points into the record of if_dl. References
// are the business of the callers.
static void use_link_address(ifnet *ifp, ifaddr *ifa)
{
    ifp->if_dl = ifa;
    ifp->if_sadl = ifa ? reinterpret_cast<const sockaddr_dl *>(ifa->ifa_addr) : nullptr;
}

/* An interface that works always has an address, so the old one goes last. */
void if_alloc_sadl(ifnet *ifp) HAS_IT_ALONE
{
    ifaddr *before = ifp->if_dl;
    sockaddr_dl *address;
    ifaddr *ifa = if_dl_create(ifp, &address, 0);

    ifa_insert(ifp, ifa);
    // This reference belongs to if_dl. It is given back by whoever next replaces or clears that
    // pointer.
    ifaref(ifa);
    use_link_address(ifp, ifa);
    if (before) {
        ifa_remove(ifp, before);
        ifafree(before);
    }
}

void if_set_sadl(ifnet *ifp, const void *address, std::uint8_t length, bool factory)
{
    // The length comes first, because if_alloc_sadl() sizes the new block by it; the bytes are
    // then filled in below.
    ifp->if_addrlen = length;
    if_alloc_sadl(ifp);
    auto sdl = reinterpret_cast<sockaddr_dl *>(ifp->if_dl->ifa_addr);
    sockaddr_dl_setaddr(sdl, sockaddr_dl_measure(sdl->sdl_nlen, length), address, length);
    if (!factory)
        return;
    // The factory address is recorded once, with a reference of its own, so it outlives a later
    // change of if_dl.
    KASSERT(ifp->if_hwdl == NULL);
    ifp->if_hwdl = ifp->if_dl;
    ifaref(ifp->if_hwdl);
}

void if_free_sadl(ifnet *ifp, bool factory_too) HAS_IT_ALONE
{
    if (factory_too && ifp->if_hwdl) {
        ifafree(ifp->if_hwdl);
        ifp->if_hwdl = nullptr;
    }

    ifaddr *ifa = ifp->if_dl;
    if (!ifa) {
        KASSERT(ifp->if_sadl == NULL);
        return;
    }
    const spl_guard level(IPL_SOFTNET);
    KASSERT(ifa->ifa_addr->sa_family == AF_LINK);
    // Both pointers are cleared before the record leaves the list and loses its reference, so
    // nobody reaches it through the interface afterwards.
    use_link_address(ifp, nullptr);
    ifa_remove(ifp, ifa);
    ifafree(ifa);
}

void if_activate_sadl(ifnet *ifp, ifaddr *ifa0, const sockaddr_dl *)
{
    const bound_guard bound;
    const spl_guard level(IPL_SOFTNET);

    ifaddr *before = ifp->if_dl;
    // The new reference is taken before the old one is dropped, so activating the address that is
    // already in use only raises its count and lowers it again.
    ifaref(ifa0);
    use_link_address(ifp, ifa0);
    if (before)
        ifafree(before);

    /* Neighbours hear of the new address. */
    if_walk_addresses(ifp, [](ifaddr *ifa) {
        KASSERT(mutex_owned(softnet_lock));
        mutex_is_held(*softnet_lock); /* the walk is under it */
        rtinit(ifa, RTM_LLINFO_UPD, 0);
        return 0;
    });
}

/* A route to a network through an interface uses the interface's best address for it. */
void link_rtrequest(int command, rtentry *rt, const rt_addrinfo *info)
{
    // Only new routes are moved to another address, and not those whose maker asked to keep the
    // one given.
    if (command != RTM_ADD || (info->rti_flags & RTF_DONTCHANGEIFA))
        return;
    const bound_guard bound;
    psref reference;
    ifaddr *ifa = ifaof_ifpforaddr_psref(rt_getkey(rt), rt->rt_ifa->ifa_ifp, &reference);
    if (!ifa)
        return;
    rt_replace_ifa(rt, ifa);
    // The chosen address may have a request function of its own, which then sees the route too.
    // Leaving out link_rtrequest keeps this function from calling itself again.
    if (ifa->ifa_rtrequest && ifa->ifa_rtrequest != link_rtrequest)
        ifa->ifa_rtrequest(command, rt, info);
    ifa_release(ifa, &reference);
}

/* The one of an interface's addresses that is this one. */
static ifaddr *own_address(const ifnet *ifp, const sockaddr *sa)
{
    // The result carries no reference, so a caller has to stay in its read section while using it.
    for (ifaddr &ifa : ifp->if_addr_pslist) {
        if (sockaddr_cmp(ifa.ifa_addr, sa) == 0)
            return &ifa;
    }
    return nullptr;
}

static bool has_family(const ifnet *ifp, int family)
{
    for (const ifaddr &ifa : ifp->if_addr_pslist) {
        if (ifa.ifa_addr->sa_family == family)
            return true;
    }
    return false;
}

/* Packets to the near end of a point-to-point link need not go anywhere. */
void p2p_rtrequest(int command, rtentry *rt, const rt_addrinfo *info)
{
    if (command != RTM_ADD || !(rt->rt_flags & RTF_LOCAL))
        return;
    const pserialize_read_guard reading;
    // The interface is remembered before rt_ifp is overwritten, since its addresses are searched
    // below.
    const ifnet *ifp = rt->rt_ifp;
    rt->rt_ifp = lo0ifp;
    // The flag protects only the route's address; the packets go to the loopback interface in
    // either case.
    if (info->rti_flags & RTF_DONTCHANGEIFA)
        return;
    ifaddr *ifa = own_address(ifp, rt_getkey(rt));
    if (ifa && ifa != rt->rt_ifa && has_family(lo0ifp, ifa->ifa_addr->sa_family))
        rt_replace_ifa(rt, ifa);
}
