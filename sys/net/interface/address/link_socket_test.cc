/* The link-level addresses of an interface, as programs manage them by ioctl(). */
#include "abi/errno.h"
#include "abi/sockio.h"
#include "io/socket/socket.h"
#include "kern/test/ktest.h"
#include "kern/test/threads.h"
#include "lib/libkern/string.h"
#include "net/interface/if.h"
#include "net/interface/link_address.h"
#include "net/route/route.h"
#include "netinet/ip/in.h"

static constexpr char FIRST[] = "\2\0\0\0\0\1", OTHER[] = "\2\0\0\0\0\2";

static int inits;

class link_interface
{
public:
    link_interface() : ifp_(if_alloc(IFT_ETHER))
    {
        if_initname(ifp_, "link", 0);
        ifp_->if_flags = IFF_RUNNING;
        ifp_->if_ops.init = [](ifnet *) { return inits++, 0; };
        if_attach(ifp_);
        if_set_sadl(ifp_, FIRST, 6, true);
        KCHECK_EQ(socreate({.domain = AF_LINK, .type = SOCK_DGRAM}, &so_), 0);
    }
    ~link_interface()
    {
        soclose(so_);
        if_detach(ifp_);
        if_free(ifp_);
    }

    /* The name in the address is the program's own, and says nothing. */
    int ask(unsigned long command, const char *address, std::uint32_t flags,
            if_prefixaddr_request *request) const
    {
        *request = {.iflr_name = "link0", .iflr_flags = flags, .iflr_prefixlen = 48};
        sockaddr_dl_init(reinterpret_cast<sockaddr_dl *>(&request->iflr_addr), 128,
                         {.name = "xy", .name_length = 2, .address = address, .address_length = 6});
        return doifioctl(so_, command, request, curlwp);
    }
    int ask(unsigned long command, const char *address, std::uint32_t flags = 0) const
    {
        if_prefixaddr_request request;
        return ask(command, address, flags, &request);
    }
    socket *so() const { return so_; }

private:
    ifnet *ifp_;
    socket *so_;
};

static bool is(const if_prefixaddr_request &request, const char *address)
{
    auto sdl = reinterpret_cast<const sockaddr_dl *>(&request.iflr_addr);
    return sdl->sdl_alen == 6 && sdl->sdl_nlen == 5 && memcmp(CLLADDR(sdl), address, 6) == 0;
}

KTEST(link_addresses_come_and_go)
{
    const link_interface interface;
    if_prefixaddr_request request;
    inits = 0;

    KCHECK_EQ(interface.ask(IFIOC_GETLADDR, OTHER, IFLR_PREFIX), EADDRNOTAVAIL);
    KCHECK_EQ(interface.ask(IFIOC_DELLADDR, OTHER), EADDRNOTAVAIL);
    KCHECK_EQ(interface.ask(IFIOC_DELLADDR, FIRST), EBUSY);

    KCHECK_EQ(interface.ask(IFIOC_ADDLADDR, OTHER), 0);
    KCHECK_EQ(interface.ask(IFIOC_GETLADDR, OTHER, IFLR_PREFIX, &request), 0);
    KCHECK(is(request, OTHER) && request.iflr_flags == 0);
    KCHECK_EQ(interface.ask(IFIOC_GETLADDR, OTHER, 0, &request), 0);
    KCHECK(is(request, FIRST) && request.iflr_flags == (IFLR_ACTIVE | IFLR_FACTORY));

    KCHECK_EQ(interface.ask(IFIOC_ADDLADDR, OTHER, IFLR_ACTIVE), 0);
    KCHECK_EQ(inits, 1);
    KCHECK_EQ(interface.ask(IFIOC_DELLADDR, OTHER), EBUSY);
    KCHECK_EQ(interface.ask(IFIOC_DELLADDR, FIRST), EBUSY); /* the hardware's own */
    KCHECK_EQ(interface.ask(IFIOC_ADDLADDR, FIRST, IFLR_ACTIVE), 0);
    KCHECK_EQ(interface.ask(IFIOC_DELLADDR, OTHER), 0);
}

/* The interface has no other address when the route is made. */
KTEST(a_link_address_stays_as_long_as_a_route_uses_it)
{
    const link_interface interface;
    const sockaddr_in network = in_sockaddr({0x0b000000}), mask = in_sockaddr({0xff000000});

    KCHECK_EQ(interface.ask(IFIOC_ADDLADDR, OTHER, IFLR_ACTIVE), 0);
    {
        const mutex_guard guard(*softnet_lock);
        const ifnet *ifp = ifunit("link0");
        KCHECK_EQ(rtrequest(RTM_ADD, sintocsa(&network), ifp->if_dl->ifa_addr, sintocsa(&mask), 0,
                            nullptr),
                  0);
    }
    KCHECK_EQ(interface.ask(IFIOC_ADDLADDR, FIRST, IFLR_ACTIVE), 0);
    KCHECK_EQ(interface.ask(IFIOC_DELLADDR, OTHER), EBUSY);
    {
        const mutex_guard guard(*softnet_lock);
        KCHECK_EQ(rtrequest(RTM_DELETE, sintocsa(&network), nullptr, sintocsa(&mask), 0, nullptr),
                  0);
    }
    KCHECK(wait_until([&] { return interface.ask(IFIOC_DELLADDR, OTHER) == 0; }));
}

KTEST(link_addresses_of_wrong_lengths_are_refused)
{
    static constexpr struct {
        std::uint8_t length, name, address;
    } cases[] = {{15, 2, 6}, {255, 250, 6}, {16, 2, 5}, {0, 0, 6}};
    const link_interface interface;
    for (const auto &c : cases) {
        if_prefixaddr_request request = {.iflr_name = "link0"};
        auto sdl = reinterpret_cast<sockaddr_dl *>(&request.iflr_addr);
        *sdl = {
            .sdl_len = c.length, .sdl_family = AF_LINK, .sdl_nlen = c.name, .sdl_alen = c.address};
        KCHECK_EQ(doifioctl(interface.so(), IFIOC_ADDLADDR, &request, curlwp), EINVAL);
    }
    KCHECK_EQ(interface.ask(IFIOC_GETALIAS, FIRST), ENOTTY);
}
