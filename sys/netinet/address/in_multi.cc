/* Multicast groups that the host is in. */
#include "abi/errno.h"
#include "abi/sockio.h"
#include "kern/alloc/kmem.h"
#include "kern/alloc/pool.h"
#include "kern/thread/bound.h"
#include "lib/libkern/minmax.h"
#include "net/interface/if.h"
#include "netinet/address/in_impl.h"
#include "netinet/ip/in.h"
#include "netinet/ip/ip_var.h"

// Keeps one counted record for each pair of group and interface, in a hash table that in_multilock
// guards. in_addmulti raises the count of a record it finds or makes a new one, which goes to the
// driver and to IGMP before it enters the table; in_delmulti undoes this when the count falls to
// zero. A lookup needs the lock at least shared, and the pointer it returns is good only while the
// lock or a counted membership keeps the record. The sysctl handler copies the records out in two
// passes, one to count and one to fill.
constinit krwlock in_multilock = {};
constinit std::array<in_multi_list, 256> in_multihashtbl = {};

static constinit pool_of<in_multi> inmulti_pool = {};

void in_multi_init()
{
    pool_init(&inmulti_pool, {.name = "inmltpl", .ipl = IPL_SOFTNET});
}

static in_multi_list &chain_of(in_addr group, const ifnet *ifp) REQUIRES_SHARED(in_multilock)
{
    // The interface's index is mixed in so that one group on several interfaces spreads over the
    // chains: a hash of 0x1234 and index 3 give 0x1237 % 256, chain 0x37.
    return in_multihashtbl[(in_hash(group) ^ ifp->if_index) % in_multihashtbl.size()];
}

in_multi *in_lookup_multi(in_addr group, const ifnet *ifp)
{
    for (in_multi &inm : chain_of(group, ifp)) {
        if (inm.inm_addr == group && inm.inm_ifp == ifp)
            return &inm;
    }
    return nullptr;
}

bool in_multi_group(in_addr group, const ifnet *ifp, int flags)
{
    // A caller that already holds in_multilock has to say so with this flag, since taking the lock
    // again here could deadlock.
    if (flags & IP_MCASTLOCKED) {
        KASSERT(rw_lock_held(&in_multilock));
        return in_lookup_multi(group, ifp);
    }
    rw_read_guard guard(in_multilock);
    return in_lookup_multi(group, ifp);
}

/* Have the interface receive the group, or no longer. */
static int set_filter(unsigned long command, const in_multi *inm)
{
    const sockaddr_in group = in_sockaddr(inm->inm_addr);

    return if_mcast_op(inm->inm_ifp, command, sintocsa(&group));
}

static in_multi *new_membership(in_addr group, ifnet *ifp) REQUIRES(softnet_lock, in_multilock)
{
    in_multi *inm = pool_get(&inmulti_pool, PR_NOWAIT | PR_ZERO);

    if (!inm)
        return nullptr;
    inm->inm_addr = group;
    inm->inm_ifp = ifp;
    inm->inm_refcount = 1;
    // The record enters the table last, so a failure leaves nothing to unlink. If the driver
    // accepts the group but IGMP fails, the filter is taken back before the record returns to the
    // pool; if the driver refuses, there is nothing to take back.
    if (set_filter(IFIOC_ADDMULTI, inm) == 0) {
        if (igmp_joingroup(inm) == 0) {
            chain_of(group, ifp).push_front(inm);
            return inm;
        }
        set_filter(IFIOC_DELMULTI, inm);
    }
    pool_put(&inmulti_pool, inm);
    return nullptr;
}

in_multi *in_addmulti(in_addr group, ifnet *ifp)
{
    rw_write_guard guard(in_multilock);
    in_multi *inm = in_lookup_multi(group, ifp);

    if (!inm)
        return new_membership(group, ifp);
    inm->inm_refcount++;
    return inm;
}

void in_delmulti(in_multi *inm)
{
    rw_write_guard guard(in_multilock);

    // With a count of 2 the first call only lowers it to 1, and the second takes the membership
    // down.
    if (--inm->inm_refcount > 0)
        return;
    igmp_leavegroup(inm);
    set_filter(IFIOC_DELMULTI, inm);
    in_multi_list::remove(inm);
    pool_put(&inmulti_pool, inm);
}

static in_addr first_address_of(const ifnet *ifp)
{
    pserialize_read_guard guard;
    const in_ifaddr *ia = in_get_ia_from_ifp(ifp);

    return ia ? ia->ia_local.sin_addr : zeroin_addr;
}

/* As many of the interface's memberships as there is room for. Returns how many there are. */
static unsigned list_memberships(const ifnet *ifp, std::span<in_multicast_record> room)
{
    const in_addr address = first_address_of(ifp);
    rw_read_guard guard(in_multilock);
    unsigned count = 0;

    in_multi_foreach([&](const in_multi &inm) {
        if (inm.inm_ifp != ifp)
            return;
        if (count < room.size())
            room[count] = {address, inm.inm_addr, inm.inm_refcount};
        // Counts beyond the room too: with 5 memberships and room for 3, three records are filled
        // and 5 is returned.
        count++;
    });
    return count;
}

/* ENODEV. Up to `*count` records, or with null only their number. */
static int copy_memberships(unsigned index, in_multicast_record *records, std::size_t *count)
{
    const bound_guard bound;
    psref ref;

    ifnet *ifp = if_get_byindex(index, &ref);
    if (!ifp)
        return ENODEV;
    // A null array makes an empty span, so `*count` is not read then and may be uninitialized.
    const std::size_t there = list_memberships(ifp, {records, records ? *count : 0});
    *count = records ? min(*count, there) : there;
    if_put(ifp, &ref);
    return 0;
}

int in_multicast_sysctl(const sysctl_request *request, const sysctlnode *node)
{
    constexpr std::size_t record = sizeof(in_multicast_record);
    std::size_t count;

    if (request->namelen != 1)
        return EINVAL;
    if (request->name[0] == CTL_QUERY)
        return sysctl_query(request, node);
    const auto index = unsigned(request->name[0]);
    if (int error = copy_memberships(index, nullptr, &count))
        return error;
    if (!request->oldp) {
        *request->oldlenp = count * record;
        return 0;
    }

    /* The interface may go while the program's memory is brought in. */
    const std::size_t room = min(count, *request->oldlenp / record);
    auto *records = room ? kmem_zalloc_array<in_multicast_record>(room, KM_NOSLEEP) : nullptr;
    if (room && !records)
        return ENOMEM;
    count = room;
    // The second pass looks the interface up anew. Fewer memberships than before lower the count,
    // and more are cut off at the room.
    int error = room ? copy_memberships(index, records, &count) : 0;
    if (!error)
        error = sysctl_copyout(request->l, records, request->oldp, count * record);
    if (room)
        kmem_free_array(records, room);
    *request->oldlenp = error ? 0 : count * record;
    return error;
}
