/* The multicast addresses that an Ethernet interface receives. */
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/thread/bound.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "net/ethernet/ether_impl.h"
#include "netinet/ip/in.h"

// Keeps the counted list of address ranges that an interface is to receive, and shows it to
// programs. ether_multiaddr() turns a socket address into a range, whose two ends are equal for a
// single group; ether_addmulti() and ether_delmulti() look that range up under ec_lock and return
// ENETRESET only when the list itself changed, so that the driver's filter needs an update. For
// the sysctl, take_snapshot() copies the list into a buffer allocated without the lock, and the
// copy goes out afterwards.
int ether_multiaddr(const sockaddr *sa, std::uint8_t *low, std::uint8_t *high)
{
    switch (sa->sa_family) {
    case AF_UNSPEC:
        memcpy(low, sa->sa_data, ETHER_ADDR_LEN);
        break;
    case AF_INET:
        if (satocsin(sa)->sin_addr == zeroin_addr) { /* all groups */
            memcpy(low, ether_ipmulticast_min, ETHER_ADDR_LEN);
            memcpy(high, ether_ipmulticast_max, ETHER_ADDR_LEN);
            return 0;
        }
        ether_map_ip_multicast(satocsin(sa)->sin_addr, low);
        break;
    default:
        return EAFNOSUPPORT;
    }
    memcpy(high, low, ETHER_ADDR_LEN);
    return 0;
}

ether_multi *ether_lookup_multi(const std::uint8_t *low, const std::uint8_t *high, ethercom *ec)
{
    KASSERT(mutex_owned(&ec->ec_lock));
    // Both ends have to match. A single group inside a wider range on the list is not found, and
    // gets an entry of its own.
    for (ether_multi &enm : ec->ec_multiaddrs) {
        if (memcmp(enm.enm_addrlo, low, ETHER_ADDR_LEN) == 0 &&
            memcmp(enm.enm_addrhi, high, ETHER_ADDR_LEN) == 0)
            return &enm;
    }
    return nullptr;
}

/* True: the spare entry is on the list now. */
static bool add_range(ethercom *ec, ether_multi *spare, int *error)
{
    const mutex_guard guard(ec->ec_lock);

    if (ec->ec_flags & ETHER_F_DETACHED) {
        *error = ENXIO;
        return false;
    }
    // Joined before: the filter already covers the range, so counting is enough and the caller's
    // spare entry is not used.
    if (ether_multi *enm = ether_lookup_multi(spare->enm_addrlo, spare->enm_addrhi, ec)) {
        enm->enm_refcount++;
        *error = 0;
        return false;
    }
    spare->enm_refcount = 1;
    ec->ec_multiaddrs.push_front(spare);
    ec->ec_multicnt++;
    *error = ENETRESET;
    return true;
}

int ether_addmulti(const sockaddr *sa, ethercom *ec)
{
    /* Groups are joined with softnet_lock, for which the clock's soft interrupt waits. */
    auto *spare = kmem_intr_new<ether_multi>(KM_NOSLEEP);
    if (!spare)
        return ENOBUFS;
    int error = ether_multiaddr(sa, spare->enm_addrlo, spare->enm_addrhi);

    // With AF_UNSPEC the caller gives the bytes himself, so a station's address can arrive here;
    // it gets EINVAL.
    if (!error && !(ether_is_multicast(spare->enm_addrlo) && ether_is_multicast(spare->enm_addrhi)))
        error = EINVAL;
    // The spare is also freed when error is 0, because then an existing entry was counted up
    // instead.
    if (error || !add_range(ec, spare, &error))
        kmem_intr_delete(spare);
    return error;
}

int ether_delmulti(const sockaddr *sa, ethercom *ec)
{
    std::uint8_t low[ETHER_ADDR_LEN], high[ETHER_ADDR_LEN];
    ether_multi *enm;

    if (int error = ether_multiaddr(sa, low, high))
        return error;
    {
        const mutex_guard guard(ec->ec_lock);
        enm = ether_lookup_multi(low, high, ec);
        if (!enm)
            return ENXIO;
        // Each join needs its own leave. After three joins, two leaves count 3 down to 2 and 1 and
        // return 0; the third unlinks the entry and returns ENETRESET.
        if (--enm->enm_refcount > 0)
            return 0;
        ec->ec_multiaddrs.remove(enm);
        ec->ec_multicnt--;
    }
    kmem_intr_delete(enm); /* a connection may leave its groups in a soft interrupt */
    return ENETRESET;
}

/* The ranges of an interface, all of one moment. */
struct range_snapshot {
    ether_multi_sysctl *records;
    unsigned room;
    unsigned count;
};

/* False: there are more by now than there is room for. */
static bool copy_ranges(ethercom *ec, range_snapshot *to)
{
    const mutex_guard guard(ec->ec_lock);

    to->count = 0;
    // Count and copy happen under one hold of the lock, so the list cannot outgrow the room in
    // between.
    if (unsigned(ec->ec_multicnt) > to->room)
        return false;
    for (const ether_multi &enm : ec->ec_multiaddrs) {
        ether_multi_sysctl &record = to->records[to->count++];
        record.enm_refcount = enm.enm_refcount;
        memcpy(record.enm_addrlo, enm.enm_addrlo, ETHER_ADDR_LEN);
        memcpy(record.enm_addrhi, enm.enm_addrhi, ETHER_ADDR_LEN);
    }
    return true;
}

/* ENODEV, ENOMEM. The caller frees the records, if there is room for any. */
static int take_snapshot(unsigned index, range_snapshot *result)
{
    const bound_guard bound;
    psref ref;
    int error = 0;

    *result = {};
    ifnet *ifp = if_get_byindex(index, &ref);
    if (!ifp)
        return ENODEV;
    // The first pass has no room, and succeeds only for an empty list. With 3 ranges it fails and
    // room becomes 4: one more join still fits, but with two more the buffer is freed and the next
    // has room for 6. For an interface that is no Ethernet the loop does not run, and the result
    // is empty without an error.
    while (!error && ifp->if_type == IFT_ETHER && !copy_ranges(ethercom_of(ifp), result)) {
        if (result->room)
            kmem_free_array(result->records, result->room);
        result->room = unsigned(ethercom_of(ifp)->ec_multicnt) + 1; /* some may be gone by now */
        result->records = kmem_zalloc_array<ether_multi_sysctl>(result->room, KM_NOSLEEP);
        if (!result->records) {
            // A room of 0 tells that there is nothing to free.
            result->room = 0;
            error = ENOMEM;
        }
    }
    if_put(ifp, &ref);
    return error;
}

/* As many whole records as the program has room for. */
int ether_multicast_sysctl(const sysctl_request *request, const sysctlnode *node)
{
    constexpr std::size_t size = sizeof(ether_multi_sysctl);
    range_snapshot ranges;

    if (request->namelen != 1)
        return EINVAL;
    if (request->name[0] == CTL_QUERY)
        return sysctl_query(request, node);
    int error = take_snapshot(unsigned(request->name[0]), &ranges);
    if (error)
        return error;
    std::size_t length = ranges.count * size;
    // Without a buffer the program learns only the length it needs. Otherwise the length is
    // rounded down to whole records: if one took 16 bytes, a buffer of 40 would get two, 32 bytes.
    if (request->oldp) {
        length = min(length, *request->oldlenp / size * size);
        error = sysctl_copyout(request->l, ranges.records, request->oldp, length);
    }
    if (ranges.room)
        kmem_free_array(ranges.records, ranges.room);
    *request->oldlenp = error ? 0 : length;
    return error;
}
