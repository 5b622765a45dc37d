/* The network interface of a diskless machine, set up by the same commands that programs use. */
#include "abi/if.h"
#include "abi/sockio.h"
#include "io/socket/socket.h"
#include "kern/base/printf.h"
#include "kern/sched/switch.h"
#include "kern/time/clock/ticks.h"
#include "lib/libkern/string.h"
#include "net/interface/if.h"
#include "net/route/route.h"
#include "netinet/address/in_var.h"
#include "netinet/ip/in.h"
#include "nfs/boot/boot.h"

namespace
{
/* A socket for commands, as long as its scope lives. Failures are reported under one name. */
class command_socket
{
public:
    command_socket(const char *operation, lwp *l) : operation_(operation), l_(l)
    {
        error_ = socreate({.domain = AF_INET, .type = SOCK_DGRAM, .l = l}, &so_);
        if (error_)
            printf("%s: socreate, error=%d\n", operation, error_);
    }
    ~command_socket()
    {
        if (so_)
            soclose(so_);
    }
    // A copy would close the socket twice.
    command_socket(const command_socket &) = delete;
    command_socket &operator=(const command_socket &) = delete;

    /* After a failure nothing more is tried. */
    int control(unsigned long command, void *request, const char *name)
    {
        if (error_)
            return error_;
        error_ = ifioctl(so_, command, request, l_);
        // The name follows the operation directly and so brings its own colon, as in "ifupdown:
        // GIFFLAGS", or is empty.
        if (error_)
            printf("%s%s, error=%d\n", operation_, name, error_);
        return error_;
    }

private:
    const char *operation_;
    lwp *l_;
    socket *so_ = nullptr;
    // Keeps the first failure, also that of socreate, so that control never passes on a socket
    // that was not made.
    int error_;
};
} // namespace

static void wait_for_interface(const char *wmesg)
{
    kpause(wmesg, false, 3 * hz, nullptr);
}

// Requests keep the interface name in members of different names, so the caller says which. All
// else is zero, which the callers rely on for what they leave out.
template <class Request>
static Request request_for(const ifnet *ifp, char (Request::*name)[IFNAMSIZ])
{
    Request request = {};

    strlcpy(request.*name, ifp->if_name, IFNAMSIZ);
    return request;
}

void nfs_boot_ifupdown(ifnet *ifp, lwp *l, bool up)
{
    auto request = request_for(ifp, &ifreq::ifr_name);
    command_socket so("ifupdown", l);

    // The flags are read first because they are set as a whole: only IFF_UP may change. If reading
    // fails, nothing is written.
    if (so.control(IFIOC_GETFLAGS, &request, ": GIFFLAGS"))
        return;
    if (up)
        request.ifr_flags |= IFF_UP;
    else
        request.ifr_flags &= ~IFF_UP;
    // The pause of three seconds is for an interface that has just come up; taking one down
    // returns at once.
    if (so.control(IFIOC_SETFLAGS, &request, ": SIFFLAGS") == 0 && up)
        wait_for_interface("nfsbif");
}

int nfs_boot_setaddress(ifnet *ifp, lwp *l, const nfs_boot_address &address)
{
    auto request = request_for(ifp, &in_alias_request::ifra_name);
    command_socket so("setaddress", l);

    request.ifra_addr = in_sockaddr(address.address);
    // Without a netmask or broadcast address the field stays entirely zero, even its family,
    // instead of holding the address 0.0.0.0.
    if (address.netmask.s_addr)
        request.ifra_mask = in_sockaddr(address.netmask);
    // The broadcast address travels in the field for the destination address.
    if (address.broadcast.s_addr)
        request.ifra_dstaddr = in_sockaddr(address.broadcast);
    const int error = so.control(IFIOC_ADDALIAS, &request, "");
    if (!error)
        wait_for_interface("nfsbtd");
    return error;
}

int nfs_boot_deladdress(ifnet *ifp, lwp *l, in_addr address)
{
    auto request = request_for(ifp, &ifreq::ifr_name);
    command_socket so("deladdress", l);

    *satosin(&request.ifr_addr) = in_sockaddr(address);
    return so.control(IFIOC_DELADDR, &request, "");
}

// The read section covers both the lookup and the store, so the address cannot be freed in
// between. If the interface does not have it, nothing happens.
void nfs_boot_keepaddress(ifnet *ifp, in_addr address)
{
    const pserialize_read_guard reading;

    if (in_ifaddr *ia = in_get_ia_on_iface(address, ifp))
        ia->ia_kept = true;
}

void nfs_boot_setmtu(ifnet *ifp, int mtu, lwp *l)
{
    auto request = request_for(ifp, &ifreq::ifr_name);
    command_socket so("setmtu", l);

    // The value read is overwritten below. Reading it only makes sure that the interface answers
    // such commands before one is sent that changes it.
    if (so.control(IFIOC_GETMTU, &request, ": GIFMTU"))
        return;
    request.ifr_mtu = mtu;
    so.control(IFIOC_SETMTU, &request, ": SIFMTU");
}

// Not zero selects a route for deletion: here, one that leaves through the given interface.
static int nfs_boot_delroute_matcher(rtentry *rt, void *ifp)
{
    return rt->rt_ifp == ifp;
}

void nfs_boot_flushrt(ifnet *ifp)
{
    mutex_guard guard(*softnet_lock);
    rt_delete_matched_entries(AF_INET, nfs_boot_delroute_matcher, ifp, false);
}

// Needs bi_ifp and bi_myaddr as the boot set them. The commands go through while the interface is
// still up, and a failure of one step is printed but does not stop the next.
void nfs_boot_cleanup(nfs_bootinfo *info, lwp *l)
{
    nfs_boot_deladdress(info->bi_ifp, l, info->bi_myaddr);
    nfs_boot_ifupdown(info->bi_ifp, l, false);
    nfs_boot_flushrt(info->bi_ifp);
}
