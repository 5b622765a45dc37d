/* Which CPU gets a packet: the functions that can be chosen, and the choice. */
#include "abi/errno.h"
#include "io/mbuf/mbuf.h"
#include "kern/cpu/cpu.h"
#include "kern/cpu/info.h"
#include "lib/libkern/string.h"
#include "net/interface/pktqueue.h"
#include "net/interface/rss.h"

// With one hash for all packets, none are spread.
static std::uint32_t pktq_rps_hash_zero(const mbuf *)
{
    return 0;
}

static std::uint32_t pktq_rps_hash_curcpu(const mbuf *)
{
    return curcpu()->ci_data.cpu_index;
}

// Returns 0 for what it cannot hash: no packet header, an empty first mbuf, another version, or an
// IP header that is not wholly in the first mbuf. The minimum lengths of 20 and 40 are those the
// two hash functions assert.
static std::uint32_t pktq_rps_hash_toeplitz(const mbuf *m)
{
    if (!(m->m_flags & M_PKTHDR) || m->m_len == 0)
        return 0;
    const unsigned version = *mtod<std::uint8_t>(m) >> 4;
    if (version == 4 && m->m_len >= 20)
        return rss_toeplitz_hash_from_mbuf_ipv4(m, RSS_TOEPLITZ_TCP);
    if (version == 6 && m->m_len >= 40)
        return rss_toeplitz_hash_from_mbuf_ipv6(m, RSS_TOEPLITZ_TCP);
    return 0;
}

/* For a CPU that is busy with receiving. */
static std::uint32_t pktq_rps_hash_toeplitz_othercpus(const mbuf *m)
{
    // The modulus below would be 0.
    if (ncpu == 1)
        return 0;
    // The remainder numbers the other CPUs, and those from the current one upwards move up by one.
    // With four CPUs and the current one 1, the remainders 0, 1 and 2 become 0, 2 and 3.
    const std::uint32_t hash = pktq_rps_hash_toeplitz(m) % (ncpu - 1);
    return hash >= curcpu()->ci_data.cpu_index ? hash + 1 : hash;
}

struct rps_hash {
    const char *name;
    pktq_rps_hash_func *function;
};

static constexpr rps_hash pktq_rps_hash_tab[] = {
    {"zero", pktq_rps_hash_zero},
    {"curcpu", pktq_rps_hash_curcpu},
    {"toeplitz", pktq_rps_hash_toeplitz},
    {"toeplitz-othercpus", pktq_rps_hash_toeplitz_othercpus},
};

constinit pktq_rps_hash_func *const pktq_rps_hash_default = pktq_rps_hash_zero;

std::uint32_t pktq_rps_hash(pktq_rps_hash_func *const *chosen, const mbuf *m)
{
    // The sysctl handler may change the choice meanwhile. One atomic load makes the check and the
    // call use the same function.
    pktq_rps_hash_func *function = __atomic_load_n(chosen, __ATOMIC_RELAXED);
    KASSERT(function != NULL);
    return function(m);
}

int sysctl_pktq_rps_hash_handler(const sysctl_request *r, const sysctlnode *node)
{
    auto chosen = static_cast<pktq_rps_hash_func **>(node->sysctl_data.low);
    // A function that is not in the table reads as an empty name.
    const char *current = "";
    for (const rps_hash &hash : pktq_rps_hash_tab) {
        if (hash.function == *chosen)
            current = hash.name;
    }

    char name[32];
    strlcpy(name, current, sizeof(name));
    int error = sysctl_lookup_in(r, node, name);
    // A mere read, or writing the name already in force, ends here.
    if (error || !r->newp || strcmp(name, current) == 0)
        return error;
    for (const rps_hash &hash : pktq_rps_hash_tab) {
        if (strcmp(hash.name, name) == 0) {
            __atomic_store_n(chosen, hash.function, __ATOMIC_RELAXED);
            return 0;
        }
    }
    // An unknown name leaves the choice as it was.
    return ENOENT;
}
