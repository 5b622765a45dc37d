#include "kern/sync/pserialize.h"
#include "kern/test/ktest.h"
#include "kern/thread/bound.h"
#include "lib/libkern/string.h"
#include "net/interface/link_address.h"
#include "netinet/address/in_test_link.h"

static constexpr std::uint32_t ip(unsigned a, unsigned b, unsigned c, unsigned d)
{
    return a << 24 | b << 16 | c << 8 | d;
}

/* The address that a lookup finds, as a number; 0: none. */
static std::uint32_t found(ifaddr *(*lookup)(const sockaddr *), std::uint32_t address)
{
    const sockaddr_in sin = in_sockaddr({address});
    const pserialize_read_guard reading;
    const ifaddr *ifa = lookup(reinterpret_cast<const sockaddr *>(&sin));
    if (!ifa)
        return 0;
    return reinterpret_cast<const sockaddr_in *>(ifa->ifa_addr)->sin_addr.s_addr;
}

static constinit ifnet *only_on = nullptr;

KTEST(addresses_are_found_by_what_they_serve)
{
    test_link wide(0, IFF_BROADCAST), narrow(1, IFF_BROADCAST), point(2, IFF_PTP);
    const std::uint32_t in_wide = ip(10, 0, 0, 1), in_narrow = ip(10, 1, 0, 1),
                        near = ip(192, 0, 2, 1), far = ip(192, 0, 2, 2);
    KREQUIRE(wide.add(in_wide, 0xff000000) == 0);
    KREQUIRE(narrow.add(in_narrow, 0xffff0000) == 0);
    KREQUIRE(point.add(near, 0xffffffff, far) == 0);

    KCHECK_EQ(found(ifa_ifwithaddr, in_wide), in_wide);
    KCHECK_EQ(found(ifa_ifwithaddr, ip(10, 0, 0, 2)), 0);
    KCHECK_EQ(found(ifa_ifwithaddr, ip(10, 255, 255, 255)), in_wide);
    KCHECK_EQ(found(ifa_ifwithaddr, far), 0);
    KCHECK_EQ(found(ifa_ifwithdstaddr, far), near);
    KCHECK_EQ(found(ifa_ifwithdstaddr, ip(10, 255, 255, 255)), 0);

    /* The longest netmask wins, wherever it stands. */
    KCHECK_EQ(found(ifa_ifwithnet, ip(10, 1, 2, 3)), in_narrow);
    KCHECK_EQ(found(ifa_ifwithnet, ip(10, 2, 3, 4)), in_wide);
    KCHECK_EQ(found(ifa_ifwithnet, ip(11, 0, 0, 1)), 0);
    KCHECK_EQ(found(ifa_ifwithladdr, far), near);

    /* Of one interface: what is best, or at least its last one. */
    only_on = wide;
    auto of_wide = [](const sockaddr *sa) { return ifaof_ifpforaddr(sa, only_on); };
    const std::uint32_t last = ip(172, 16, 0, 1);
    KREQUIRE(wide.add(last, 0xffff0000) == 0);
    KCHECK_EQ(found(of_wide, ip(10, 9, 9, 9)), in_wide);
    KCHECK_EQ(found(of_wide, ip(8, 8, 8, 8)), last);

    if_deactivate(narrow);
    KCHECK_EQ(found(ifa_ifwithnet, ip(10, 1, 2, 3)), in_wide);

    /* A link-level address names its interface. */
    sockaddr_dl link = {.sdl_len = 8, .sdl_family = AF_LINK, .sdl_index = point->if_index};
    const pserialize_read_guard reading;
    KCHECK_EQ(ifa_ifwithnet(reinterpret_cast<const sockaddr *>(&link)), point->if_dl);
}

KTEST(factory_address_stays_when_another_is_used)
{
    static constexpr std::uint8_t factory[] = {0, 0x1a, 0x2b, 0x3c, 0x4d, 0x5e};
    test_link link(0, IFF_BROADCAST);
    sockaddr_dl *other;

    if_set_sadl(link, factory, sizeof(factory), true);
    KCHECK_EQ(link->if_dl, link->if_hwdl);
    KCHECK_EQ(link->if_dl->ifa_refcnt, 3);
    KCHECK_EQ(memcmp(CLLADDR(link->if_sadl), factory, sizeof(factory)), 0);

    ifaddr *ifa = if_dl_create(link, &other, 0);
    sockaddr_dl_setaddr(other, sockaddr_dl_measure(other->sdl_nlen, 6), "\2\0\0\0\0\1", 6);
    {
        mutex_guard guard(*link->if_ioctl_lock);
        mutex_guard network(*softnet_lock);
        ifa_insert(link, ifa);
        if_activate_sadl(link, ifa, other);
    }
    KCHECK_EQ(link->if_sadl, other);
    KCHECK_EQ(memcmp(link->if_hwdl->ifa_addr, other, 8), 0); /* the same name */
    KCHECK(link->if_hwdl != ifa);

    const bound_guard bound;
    psref reference;
    ifnet *ifp = if_get_bylla("\2\0\0\0\0\1", 6, &reference);
    KCHECK_EQ(ifp, link.get());
    if_put(ifp, &reference);
    KCHECK_EQ(if_get_bylla(factory, 6, &reference), nullptr);
}
