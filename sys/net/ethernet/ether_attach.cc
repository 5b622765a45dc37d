/* How an interface becomes an Ethernet, and how that ends. */
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "kern/hook/simplehook.h"
#include "net/capture/tap.h"
#include "net/ethernet/ether_impl.h"

// Makes an ifnet into an Ethernet interface and takes that back. ether_ifattach() fills in link
// type, header length, MTU and operations, then creates the lock, the packet capture attachment
// and the list of detach hooks. ether_ifdetach() cuts off ioctls, runs and destroys the hooks, and
// empties the multicast list. Hooks can be established only between the two, while their list
// exists.
constinit const std::uint8_t etherbroadcastaddr[] = {0xff, 0xff, 0xff, 0xff, 0xff, 0xff};
constinit const std::uint8_t ether_ipmulticast_min[] = {0x01, 0x00, 0x5e, 0x00, 0x00, 0x00};
constinit const std::uint8_t ether_ipmulticast_max[] = {0x01, 0x00, 0x5e, 0x7f, 0xff, 0xff};
constinit const std::uint8_t ethermulticastaddr_slowprotocols[] = {0x01, 0x80, 0xc2,
                                                                   0x00, 0x00, 0x02};

static constexpr unsigned usual_baudrate = 10000000;
static constexpr std::uint8_t locally_administered = 0x2; /* in the first byte of an address */

void ether_ifattach(ifnet *ifp, const std::uint8_t *address)
{
    ethercom *ec = ethercom_of(ifp);

    ifp->if_type = IFT_ETHER;
    ifp->if_hdrlen = sizeof(ether_header);
    ifp->if_dlt = DLT_EN10MB;
    ifp->if_mtu = ETHERMTU;
    ifp->if_ops.output = ether_output;
    ifp->if_ops.input = ether_input;
    // The choice is made once, here, so the driver has to fill in ec_capabilities before it
    // attaches.
    if (ec->ec_capabilities & ETHERCAP_VLAN_HWTAGGING)
        ifp->if_ops.tap = ether_bpf_mtap;
    if (ifp->if_baudrate == 0)
        ifp->if_baudrate = usual_baudrate;
    // An address that starts with 0x00 passes true as the last argument, one that starts with 0x02
    // passes false.
    if (address)
        if_set_sadl(ifp, address, ETHER_ADDR_LEN, !(address[0] & locally_administered));

    mutex_init(&ec->ec_lock, MUTEX_DEFAULT, IPL_VM);
    ec->ec_flags = 0;
    ifp->if_broadcastaddr = etherbroadcastaddr;
    bpf_attach(ifp, DLT_EN10MB, sizeof(ether_header));

    char name[sizeof(simplehook::hl_name)];
    snprintf(name, sizeof(name), "%s-ether_ifdetachhooks", ifp->if_name);
    ec->ec_ifdetach_hooks = simplehook_create(IPL_VM, name);
}

static int ether_nullioctl(ifnet *, unsigned long, void *)
{
    return ENXIO;
}

void ether_ifdetach(ifnet *ifp)
{
    ethercom *ec = ethercom_of(ifp);

    // Replaced before the hooks run, so that requests arriving through if_ops from here on get
    // ENXIO.
    ifp->if_ops.ioctl = ether_nullioctl;
    simplehook_dohooks(ec->ec_ifdetach_hooks);
    // Each hook has to disestablish its own entry by the time it returns; one left over would
    // point into a destroyed list.
    KASSERT(!simplehook_has_hooks(ec->ec_ifdetach_hooks));
    simplehook_destroy(ec->ec_ifdetach_hooks);
    bpf_detach(ifp);

    {
        // add_range() tests the flag under this same lock. A join therefore either is on the list
        // before the flag is set, and is freed below, or fails with ENXIO.
        const mutex_guard guard(ec->ec_lock);
        KASSERT(ec->ec_nvlans == 0);
        ec->ec_flags |= ETHER_F_DETACHED;
    }
    /* Nobody adds to the list any more. */
    while (ether_multi *enm = ec->ec_multiaddrs.pop_front()) {
        ec->ec_multicnt--;
        kmem_intr_delete(enm);
    }
}

simplehook_entry *ether_ifdetachhook_establish(ifnet *ifp, int (*function)(void *), void *argument)
{
    // Only an Ethernet interface may be cast to ethercom; with another type the hook list would be
    // read from memory that is not one.
    if (ifp->if_type != IFT_ETHER)
        return nullptr;
    return simplehook_establish(ethercom_of(ifp)->ec_ifdetach_hooks, function, argument);
}

void ether_ifdetachhook_disestablish(ifnet *ifp, simplehook_entry *hook, kmutex *lock)
{
    if (hook)
        simplehook_disestablish(ethercom_of(ifp)->ec_ifdetach_hooks, hook, lock);
}

void ether_set_ifflags_cb(ethercom *ec, int (*callback)(ethercom *))
{
    ec->ec_ifflags_cb = callback;
}

void ether_set_vlan_cb(ethercom *ec, int (*callback)(ethercom *, std::uint16_t, bool))
{
    ec->ec_vlan_cb = callback;
}
