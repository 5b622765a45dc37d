/* The table of interfaces by index, and how interfaces are found. */
#include "kern/alloc/kmem.h"
#include "kern/sync/pserialize.h"
#include "lib/libkern/string.h"
#include "net/interface/impl.h"
#include "net/interface/link_address.h"

// choose_index() gives out 1 to 65534; in name_is_index() 65535 stands for any number too large,
// and no interface has it.
inline constexpr unsigned IF_INDEX_MAX = 65535;

constinit ifnet **ifindex2ifnet WRITES_GUARDED_BY(ifnet_mtx) = nullptr;
constinit unsigned if_indexlim = 0;
/* Where the next search begins. */
static constinit unsigned if_index GUARDED_BY(ifnet_mtx) = 1;

static void grow_table(unsigned index) REQUIRES(ifnet_mtx)
{
    // Index 8 in a table of 8 makes it 16.
    unsigned limit = if_indexlim;
    while (limit <= index)
        limit *= 2;

    ifnet **old = ifindex2ifnet;
    const unsigned old_limit = if_indexlim;
    auto table = kmem_zalloc_array<ifnet *>(limit);
    if (old)
        memcpy(table, old, old_limit * sizeof(*old));
    /* A reader looks at the limit first, so it never looks beyond the table that it finds. */
    __atomic_store_n(&ifindex2ifnet, table, __ATOMIC_RELEASE);
    __atomic_store_n(&if_indexlim, limit, __ATOMIC_RELEASE);
    if (old) {
        // A reader may still be using the old table; it can be freed only once all read sections
        // that began before have ended.
        pserialize_perform(ifnet_psz);
        kmem_free_array(old, old_limit);
    }
}

// Takes the first free slot from the last index on. An index at the limit counts as free and makes
// the caller grow the table: with 1 to 7 in use and a limit of 8 the answer is 8. Only at 65535
// does the search go back to 1; getting there twice means that all are taken.
static unsigned choose_index() REQUIRES(ifnet_mtx)
{
    unsigned index = if_index;
    bool wrapped = false;
    while (ifindex2ifnet && index < if_indexlim && ifindex2ifnet[index] &&
           !if_is_deactivated(ifindex2ifnet[index])) {
        if (++index < IF_INDEX_MAX)
            continue;
        if (wrapped)
            panic("too many interfaces");
        wrapped = true;
        index = 1;
    }
    return index;
}

/*
 * The search begins at the index given last, so that one that was freed rests for a while. The
 * slot of a deactivated interface may be taken.
 */
void if_index_assign(ifnet *ifp)
{
    KASSERT(mutex_owned(&ifnet_mtx));

    const unsigned index = choose_index();
    if (!ifindex2ifnet || index >= if_indexlim)
        grow_table(index);
    if_index = index;
    ifp->if_index = index;
    __atomic_store_n(&ifindex2ifnet[index], ifp, __ATOMIC_RELEASE);
}

void if_index_release(ifnet *ifp)
{
    KASSERT(mutex_owned(&ifnet_mtx));

    // A newer interface may have taken the slot since this one was deactivated; then it stays.
    if (ifindex2ifnet[ifp->if_index] == ifp)
        ifindex2ifnet[ifp->if_index] = nullptr;
}

ifnet *_if_byindex(unsigned index)
{
    // If the limit is the new one, so is the table. The other way round does no harm: a limit of 8
    // with a table of 16 only hides the upper half for a moment.
    if (index >= __atomic_load_n(&if_indexlim, __ATOMIC_ACQUIRE))
        return nullptr;
    ifnet **table = __atomic_load_n(&ifindex2ifnet, __ATOMIC_ACQUIRE);
    // Before the first interface the limit is 8 already, but there is no table.
    return table ? __atomic_load_n(&table[index], __ATOMIC_RELAXED) : nullptr;
}

ifnet *if_byindex(unsigned index)
{
    ifnet *ifp = _if_byindex(index);
    return ifp && !if_is_deactivated(ifp) ? ifp : nullptr;
}

/* A name that is all digits is an index. */
static bool name_is_index(const char *name, unsigned *index)
{
    std::uint64_t number = 0;
    unsigned i;
    // Sixteen digits fit in 64 bits, so the number cannot overflow. "0" gives slot 0, which nobody
    // gets; an empty name or "12a" is no index.
    for (i = 0; i < IFNAMSIZ && name[i] >= '0' && name[i] <= '9'; i++)
        number = number * 10 + (name[i] - '0');
    *index = number < IF_INDEX_MAX ? number : IF_INDEX_MAX;
    return i == IFNAMSIZ || (i > 0 && name[i] == '\0');
}

ifnet *ifunit(const char *name)
{
    unsigned index;
    if (name_is_index(name, &index))
        return if_byindex(index);
    for (ifnet &ifp : ifnet_pslist) {
        if (!if_is_deactivated(&ifp) && strncmp(ifp.if_name, name, IFNAMSIZ) == 0)
            return &ifp;
    }
    return nullptr;
}

/* What a lookup found, kept beyond its read section. */
template <class Lookup>
static ifnet *hold_interface(Lookup lookup, psref *reference)
{
    // Search and reference share one read section: between two, the interface could be detached
    // and freed.
    const pserialize_read_guard reading;
    ifnet *ifp = lookup();
    if (ifp)
        if_acquire(ifp, reference);
    return ifp;
}

ifnet *if_get(const char *name, psref *reference)
{
    return hold_interface([=] { return ifunit(name); }, reference);
}

ifnet *if_get_byindex(unsigned index, psref *reference)
{
    return hold_interface([=] { return if_byindex(index); }, reference);
}

ifnet *if_get_bylla(const void *address, std::uint8_t length, psref *reference)
{
    return hold_interface(
        [=]() -> ifnet * {
            for (ifnet &ifp : ifnet_pslist) {
                if (!if_is_deactivated(&ifp) && ifp.if_addrlen == length && ifp.if_sadl &&
                    memcmp(CLLADDR(ifp.if_sadl), address, length) == 0)
                    return &ifp;
            }
            return nullptr;
        },
        reference);
}

void if_acquire(ifnet *ifp, psref *reference)
{
    // Indexes begin at 1, so 0 shows an interface that has not been given one.
    KASSERT(ifp->if_index != 0);
    psref_acquire(reference, &ifp->if_psref, ifnet_psref_class);
}

void if_put(ifnet *ifp, psref *reference)
{
    if (ifp)
        psref_release(reference, &ifp->if_psref, ifnet_psref_class);
}

bool if_held(const ifnet *ifp)
{
    return psref_held(&ifp->if_psref, ifnet_psref_class);
}
