/* Finding control blocks by address and port. */
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "kern/entropy/cprng.h"
#include "netinet/ip/in.h"
#include "netinet/pcb/in_pcb.h"
#include <bit>

// Upper limit for growing. Beyond this many blocks the chains get longer instead.
static constexpr unsigned inpcb_hash_most = 16384; /* heads */

constinit int inpcb_notifymiss = 0;

/* Strangers choose where they come from, but not whom they meet in a chain. */
static constinit std::uint32_t inpcb_hash_secret = 0;

/* Each bit of the key changes low bits of the result, where the chain's number comes from. */
static std::uint32_t mix_pcb_key(std::uint32_t key)
{
    const std::uint64_t product = std::uint64_t{key} * 0x9e3779b1;

    // Multiplication carries changes upwards only, so the low half alone would lose the high bits
    // of the key. For key 1 << 31 the low half is 0x80000000, whose low bits equal those of key 0;
    // folding in the high half 0x4f1bbcd8 sets them apart.
    return std::uint32_t(product >> 32) ^ std::uint32_t(product);
}

static std::uint32_t connected_key(in_addr faddr, std::uint16_t fport, in_addr laddr,
                                   std::uint16_t lport)
{
    // Both ports fit side by side: fport 80 and lport 1000 give 0x005003e8.
    const std::uint32_t ports = std::uint32_t{fport} << 16 | lport;

    return mix_pcb_key(mix_pcb_key(ports ^ inpcb_hash_secret) ^ faddr.s_addr) + laddr.s_addr;
}

static std::uint32_t bound_key(in_addr laddr, std::uint16_t lport)
{
    // A bound block has no peer, so its key leaves out inp_fport, whatever that field holds.
    return connected_key(zeroin_addr, 0, laddr, lport);
}

static std::uint32_t port_key_of(const inpcb *inp)
{
    // Not mixed, because inpcb_lookup_local picks its chain with the bare port too. The two must
    // agree.
    return inp->inp_lport;
}

static std::uint32_t bound_key_of(const inpcb *inp)
{
    return bound_key(inp->inp_local_addr(), inp->inp_lport);
}

static std::uint32_t connected_key_of(const inpcb *inp)
{
    return connected_key(inp->inp_foreign_addr(), inp->inp_fport, inp->inp_local_addr(),
                         inp->inp_lport);
}

/* Give a hash table other heads. False: there is no memory, and nothing changed. */
template <auto Link>
static bool inpcb_hash_resize(inpcb_hash<Link> *hash, unsigned long length,
                              std::uint32_t (*key_of)(const inpcb *))
{
    using chain = list<inpcb, Link>;
    // Zeroed memory serves as empty chains. KM_NOSLEEP makes the allocation fail rather than wait,
    // so callers must cope with false.
    auto *heads = static_cast<chain *>(kmem_intr_zalloc(length * sizeof(chain), KM_NOSLEEP));

    if (!heads)
        return false;
    if (hash->heads) {
        // Two pushes to the front cancel out: a chain A, B becomes B, A here and A, B again in its
        // new place. When the length doubles, each new chain draws from a single old one, so the
        // order holds throughout.
        chain reversed; /* so that the first of those who share a port is the first again */
        for (unsigned long i = 0; i <= hash->mask; i++) {
            while (inpcb *inp = hash->heads[i].pop_front())
                reversed.push_front(inp);
            while (inpcb *inp = reversed.pop_front())
                heads[key_of(inp) & (length - 1)].push_front(inp);
        }
        kmem_intr_free(hash->heads, (hash->mask + 1) * sizeof(chain));
    }
    hash->heads = heads;
    // length must be a power of two, or this mask would leave some heads out of reach.
    hash->mask = length - 1;
    return true;
}

// The block is counted before it hangs in a chain, so a resize moves the others and this one is
// filed once, under the new mask. With 4 heads the fifth block doubles them to 8. If memory was
// lacking, the next insertion tries again while the count is within the limit.
template <auto Link>
static void inpcb_hash_insert(inpcb_hash<Link> *hash, inpcb *inp,
                              std::uint32_t (*key_of)(const inpcb *))
{
    /* As many heads as blocks keep the chains short. Without memory they are longer. */
    if (++hash->count > hash->mask + 1 && hash->count <= inpcb_hash_most)
        inpcb_hash_resize(hash, 2 * (hash->mask + 1), key_of);
    hash->heads[key_of(inp) & hash->mask].push_front(inp);
}

template <auto Link>
static void inpcb_hash_remove(inpcb_hash<Link> *hash, inpcb *inp)
{
    // No key is worked out here, so a block can be taken out even after the addresses or ports it
    // was filed under have changed.
    hash->count--;
    list<inpcb, Link>::remove(inp);
}

void inpcb_hash_init(inpcbtable *table, unsigned bound, unsigned connected)
{
    // Chosen once and shared by all tables. A new value later would send lookups to other chains
    // than those where blocks already hang.
    if (inpcb_hash_secret == 0)
        inpcb_hash_secret = cprng_fast32();
    // Sizes are rounded up to a power of two for the mask: 100 becomes 128. Empty tables have no
    // heads yet, so nothing is moved.
    if (!inpcb_hash_resize(&table->inpt_port, std::bit_ceil(bound), port_key_of) ||
        !inpcb_hash_resize(&table->inpt_bound, std::bit_ceil(bound), bound_key_of) ||
        !inpcb_hash_resize(&table->inpt_connected, std::bit_ceil(connected), connected_key_of))
        panic("no memory for a table of control blocks");
}

// Files the block by the addresses and ports it has at this moment, so they must be set first.
// After a change of them, calling this again with the same state files the block anew. In a state
// other than bound or connected it is in neither of these two hashes.
void inpcb_set_state(inpcb *inp, inpcb_state state)
{
    inpcbtable *table = inp->inp_table;

    if (inp->inp_state == INPCB_ST_BOUND)
        inpcb_hash_remove(&table->inpt_bound, inp);
    else if (inp->inp_state == INPCB_ST_CONNECTED)
        inpcb_hash_remove(&table->inpt_connected, inp);

    inp->inp_state = state;
    if (state == INPCB_ST_BOUND)
        inpcb_hash_insert(&table->inpt_bound, inp, bound_key_of);
    else if (state == INPCB_ST_CONNECTED)
        inpcb_hash_insert(&table->inpt_connected, inp, connected_key_of);
}

// Keeps the rule that a block is in inpt_port exactly while its port is not 0. The bound and
// connected hashes also depend on the port but are not touched here; inpcb_set_state has to follow
// for a block that is in one.
void inpcb_set_port(inpcb *inp, std::uint16_t lport)
{
    auto *hash = &inp->inp_table->inpt_port;

    if (inp->inp_lport != 0)
        inpcb_hash_remove(hash, inp);
    inp->inp_lport = lport;
    if (lport != 0)
        inpcb_hash_insert(hash, inp, port_key_of);
}

inpcb *inpcb_lookup(inpcbtable *table, in_addr faddr, std::uint16_t fport, in_addr laddr,
                    std::uint16_t lport, vestige_rec *vestige)
{
    auto &hash = table->inpt_connected;

    // Cleared first, so that a caller who gets nullptr can tell from valid whether a vestige was
    // found or nobody at all.
    if (vestige)
        vestige->valid = false;
    // The key merely picks the chain. Strangers can share it, hence the comparison of all four
    // numbers.
    for (inpcb &inp : hash.heads[connected_key(faddr, fport, laddr, lport) & hash.mask]) {
        if (inp.inp_fport == fport && inp.inp_lport == lport && inp.inp_foreign_addr() == faddr &&
            inp.inp_local_addr() == laddr)
            return &inp;
    }
    if (vestige && table->inpt_vestige &&
        table->inpt_vestige->lookup(faddr, fport, laddr, lport, vestige))
        return nullptr;

    if (inpcb_notifymiss)
        printf("inpcb_lookup: faddr=%08x fport=%d laddr=%08x lport=%d\n",
               std::uint32_t(faddr.s_addr), fport, std::uint32_t(laddr.s_addr), lport);
    return nullptr;
}

static inpcb *lookup_bound_to(inpcbtable *table, in_addr laddr, std::uint16_t lport)
    REQUIRES(softnet_lock)
{
    auto &hash = table->inpt_bound;

    for (inpcb &inp : hash.heads[bound_key(laddr, lport) & hash.mask]) {
        if (inp.inp_lport == lport && inp.inp_local_addr() == laddr)
            return &inp;
    }
    return nullptr;
}

inpcb *inpcb_lookup_bound(inpcbtable *table, in_addr laddr, std::uint16_t lport)
{
    /* Blocks that will choose a port later are bound to port 0. */
    if (lport != 0) {
        // A block bound to this very address goes before one that takes any address.
        if (inpcb *inp = lookup_bound_to(table, laddr, lport))
            return inp;
        if (inpcb *inp = lookup_bound_to(table, zeroin_addr, lport))
            return inp;
    }
    if (inpcb_notifymiss)
        printf("inpcb_lookup_bound: laddr=%08x lport=%d\n", std::uint32_t(laddr.s_addr), lport);
    return nullptr;
}

/*
 * How far is somebody with the address `owned`, connected or not, from exactly `wanted`? 0: that
 * is it; `unrelated`: they do not meet.
 */
static constexpr int unrelated = 3;

static int distance_of(in_addr owned, in_addr faddr, in_addr wanted)
{
    // A peer adds 1, and an address that fits only because one side is zero adds another 1. A
    // connected owner of some address is thus at distance 2 when the zero address is wanted.
    int distance = faddr == zeroin_addr ? 0 : 1;

    if (owned == wanted)
        return distance;
    return owned == zeroin_addr || wanted == zeroin_addr ? distance + 1 : unrelated;
}

// Who holds a local port, in whatever state? Without wildcard only distance 0 counts; with it the
// nearest one wins. A live block is returned, while a vestige is reported through the record
// together with nullptr.
inpcb *inpcb_lookup_local(inpcbtable *table, in_addr laddr, std::uint16_t lport, bool wildcard,
                          vestige_rec *vestige)
{
    auto &hash = table->inpt_port;
    inpcb *nearest = nullptr;
    int shortest = unrelated;

    if (vestige)
        vestige->valid = false;
    for (inpcb &inp : hash.heads[lport & hash.mask]) {
        // Ports with equal low bits share a chain: with 4 heads, 53 and 57 are both in chain 1.
        if (inp.inp_lport != lport)
            continue;
        int distance = distance_of(inp.inp_local_addr(), inp.inp_foreign_addr(), laddr);
        if (distance == 0)
            return &inp;
        // Strictly less, so among equally near blocks the first in the chain stays.
        if (wildcard && distance < shortest) {
            nearest = &inp;
            shortest = distance;
        }
    }
    if (!vestige || !table->inpt_vestige)
        return nearest;

    vestige_rec candidate;
    void *iterator = table->inpt_vestige->init_ports(laddr, lport, wildcard);
    while (table->inpt_vestige->next_port(iterator, &candidate)) {
        if (candidate.lport != lport)
            continue;
        int distance = distance_of(candidate.laddr, candidate.faddr, laddr);
        // shortest still holds the distance of the nearest live block, so with wildcard a vestige
        // must be strictly nearer to win. An exact one wins at once.
        if (distance == 0 || (wildcard && distance < shortest)) {
            *vestige = candidate;
            shortest = distance;
        }
        if (distance == 0)
            break;
    }
    return vestige->valid ? nullptr : nearest;
}
