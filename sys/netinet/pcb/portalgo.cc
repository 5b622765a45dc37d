/* Choosing local ports. */
#include "netinet/pcb/portalgo.h"

#include "abi/errno.h"
#include "abi/socket.h"
#include "io/socket/socket.h"
#include "kern/auth/kauth.h"
#include "kern/entropy/cprng.h"
#include "lib/libkern/string.h"
#include "netinet/ip/in.h"
#include "netinet/pcb/in_pcb.h"
#include <utility>

constinit int anonportmin = 49152;
constinit int anonportmax = 65535;
constinit int lowportmin = 600;
constinit int lowportmax = IPPORT_RESERVED - 1;

static constexpr unsigned algorithms = 6;

// An index into algos, at first that of orq. Only writes need the lock, so the sysctl handler
// reads it without.
static constinit int inet4_portalgo WRITES_GUARDED_BY(softnet_lock) = 0;

/* Where each way goes on: for streams and datagrams, ordinary and reserved ports. */
static constinit std::uint16_t
    portalgo_next_ephemeral[2][2][algorithms] GUARDED_BY(softnet_lock) = {};

/* A bit for each port that no socket gets this way. */
static constinit aligned_be32 inet4_reserve[65536 / 32] = {};

/* Where ports are looked for. */
struct port_range {
    std::uint16_t min;
    std::uint16_t max;
    std::uint16_t *next;

    // The operands are promoted to int, so 0 to 65535 gives 65536 and not 0. With min no greater
    // than max the result is at least 1, which the divisions by it rely on.
    unsigned size() const { return max - min + 1; }
};

static int pcb_getports(const inpcb *inp, int algo, port_range *range)
{
    const int type = inp->inp_socket->so_socktype;
    const bool reserved = inp->inp_flags & INP_LOWPORTRANGE;
    int min = reserved ? lowportmin : anonportmin;
    int max = reserved ? lowportmax : anonportmax;

    // Must come before the counters are picked: there, whatever is no datagram socket would count
    // as a stream.
    if (type != SOCK_STREAM && type != SOCK_DGRAM)
        return EPFNOSUPPORT;
    // From 10 to 5, size() would come to -4, as an unsigned number a huge count of tries.
    if (max < min)
        std::swap(min, max);
    *range = {std::uint16_t(min), std::uint16_t(max),
              &portalgo_next_ephemeral[type == SOCK_DGRAM][reserved][algo]};
    return 0;
}

// A refusal by the policy counts like a taken port: the search goes on, and who is refused
// everywhere gets EAGAIN.
static bool check_suitable_port(std::uint16_t port, inpcb *inp, kauth_cred *cred)
    REQUIRES(softnet_lock)
{
    vestige_rec vestige;

    // The word is port / 32 and the bit in it port % 32: for 63001, bit 25 of word 1968.
    if (inet4_reserve[port / 32] >> port % 32 & 1)
        return false;
    // A closed connection that lingers has no control block to be found, but its port is still
    // taken; the vestige tells.
    if (inpcb_lookup_local(inp->inp_table, inp->inp_local_addr(), port, true, &vestige) ||
        vestige.valid)
        return false;

    sockaddr_in sin = in_sockaddr(inp->inp_local_addr(), port);
    int request = inp->inp_flags & INP_LOWPORTRANGE ? KAUTH_REQ_NETWORK_BIND_PRIVPORT
                                                    : KAUTH_REQ_NETWORK_BIND_PORT;
    return kauth_authorize_network(cred, KAUTH_NETWORK_BIND, request, inp->inp_socket, &sin) == 0;
}

/* Try what `candidate` proposes, as often as there are ports. */
template <class Candidate>
static int first_suitable_port(std::uint16_t *port, const port_range &range, inpcb *inp,
                               kauth_cred *cred, Candidate candidate) REQUIRES(softnet_lock)
{
    // A way that goes through the range in order sees each port once in so many tries; random ones
    // may meet some twice and miss others.
    for (unsigned i = 0; i < range.size(); i++) {
        *port = candidate();
        if (check_suitable_port(*port, inp, cred))
            return 0;
    }
    return EAGAIN;
}

/* One after the other, downwards. */
static int algo_orq(std::uint16_t *port, const port_range &range, inpcb *inp, kauth_cred *cred)
    REQUIRES(softnet_lock)
{
    return first_suitable_port(port, range, inp, cred, [&] {
        std::uint16_t next = *range.next;
        // Whatever lies outside the range starts again at the top, also a number left from before
        // the range was changed. From 61000 to 61003, 61000 leaves 60999 behind, which turns into
        // 61003.
        std::uint16_t candidate = next >= range.min && next < range.max ? next : range.max;
        *range.next = candidate - 1;
        return candidate;
    });
}

/* Upwards from anywhere. */
static int algo_random_start(std::uint16_t *port, const port_range &range, inpcb *inp,
                             kauth_cred *cred) REQUIRES(softnet_lock)
{
    // With 4 ports and a start of 3 the offsets are 3, 0, 1, 2. Each port is tried exactly once,
    // which makes this way fit to be the last resort of portalgo_randport().
    unsigned next = cprng_fast32() % range.size();

    return first_suitable_port(port, range, inp, cred,
                               [&] { return std::uint16_t(range.min + next++ % range.size()); });
}

// Each draw is independent of those before, so in a nearly full range all tries may hit taken
// ports.
static int algo_random_pick(std::uint16_t *port, const port_range &range, inpcb *inp,
                            kauth_cred *cred) REQUIRES(softnet_lock)
{
    return first_suitable_port(port, range, inp, cred, [&] {
        return std::uint16_t(range.min + cprng_fast32() % range.size());
    });
}

/* Numbers that belong to where a socket goes, and that nobody outside can guess. */
struct peer_hash {
    std::uint16_t offset;
    std::uint16_t counter;
};

// Callers ask port_can_wait() first, so the peer is known here, except for a listening socket,
// whose zeros may be hashed instead.
static peer_hash Fhash(const inpcb *inp)
{
    struct {
        in_addr laddr;
        in_addr faddr;
        aligned_be16 fport;
    } peer = {inp->inp_local_addr(), inp->inp_foreign_addr(), inp->inp_fport};
    static_assert(sizeof(peer) == 12);
    peer_hash hash;

    // The length ends behind fport, at 10 of the 12 bytes. The other two are padding without
    // defined content and could make the same peer hash differently.
    hash_value(&hash, sizeof(hash), &peer, offsetof(decltype(peer), fport) + sizeof(peer.fport));
    return hash;
}

/* As long as it is unknown where the socket goes, it has no port, unless others come to it. */
static bool port_can_wait(std::uint16_t *port, inpcb *inp) REQUIRES(softnet_lock)
{
    // Set anew at each call, so the flag goes away once the peer is known. An address without a
    // port is not enough.
    inp->inp_bind_on_send = !(inp->inp_socket->so_options & SO_ACCEPTCONN) &&
                            (inp->inp_fport == 0 || inp->inp_foreign_addr() == zeroin_addr);
    *port = 0;
    return inp->inp_bind_on_send;
}

/* Upwards from a place of its own for each peer, however many ports others take meanwhile. */
static int algo_hash(std::uint16_t *port, const port_range &range, inpcb *inp, kauth_cred *cred)
    REQUIRES(softnet_lock)
{
    if (port_can_wait(port, inp))
        return 0;
    const unsigned offset = Fhash(inp).offset;
    return first_suitable_port(port, range, inp, cred, [&] {
        // Two 16-bit terms cannot overflow the sum. When the counter wraps during a search, the
        // sequence jumps unless the size divides 65536: with 10 ports and offset 0, 65535 gives 5,
        // and then 0 gives 0 instead of 6.
        return std::uint16_t(range.min + (offset + (*range.next)++) % range.size());
    });
}

/* The same with several counters, so that one peer learns less of what goes to others. */
static int algo_doublehash(std::uint16_t *port, const port_range &range, inpcb *inp,
                           kauth_cred *cred) REQUIRES(softnet_lock)
{
    static constinit std::uint16_t dhtable[8] = {};

    // Zero in the first entry stands for a table not yet filled. Should that counter come round to
    // zero, all are drawn again, which merely moves the places where searches begin.
    if (dhtable[0] == 0)
        cprng_fast(dhtable, sizeof(dhtable));
    if (port_can_wait(port, inp))
        return 0;
    const peer_hash hash = Fhash(inp);
    // A reference, so that the steps of this search stay in the table for the next one.
    std::uint16_t &counter = dhtable[hash.counter % std::size(dhtable)];
    return first_suitable_port(port, range, inp, cred, [&] {
        return std::uint16_t(range.min + (unsigned(hash.offset) + counter++) % range.size());
    });
}

/* Upwards in steps that nobody can guess. */
static int algo_randinc(std::uint16_t *port, const port_range &range, inpcb *inp, kauth_cred *cred)
    REQUIRES(softnet_lock)
{
    if (*range.next == 0)
        *range.next = std::uint16_t(cprng_fast32());
    // Steps are 1 to 500 long, modulo the size, and can lead back to a refused port: among 8
    // ports, a step of 8 stays in place.
    return first_suitable_port(port, range, inp, cred, [&] {
        *range.next += cprng_fast32() % 500 + 1;
        return std::uint16_t(range.min + *range.next % range.size());
    });
}

struct port_algorithm {
    const char *name;
    int (*choose)(std::uint16_t *port, const port_range &, inpcb *, kauth_cred *);
};

// The position is the number by which sockets and inet4_portalgo choose, and also the last index
// of the counters, so the order must stay.
static constexpr port_algorithm algos[] = {
    {"orq", algo_orq},   {"random_start", algo_random_start}, {"random_pick", algo_random_pick},
    {"hash", algo_hash}, {"doublehash", algo_doublehash},     {"randinc", algo_randinc},
};
static_assert(std::size(algos) == algorithms);

int portalgo_randport(std::uint16_t *port, inpcb *inp, kauth_cred *cred)
{
    // PORTALGO_DEFAULT is no index and has to be replaced before anything is looked up with it.
    const int algo = inp->inp_algo == PORTALGO_DEFAULT ? inet4_portalgo : inp->inp_algo;
    port_range range;

    if (int error = pcb_getports(inp, algo, &range))
        return error;
    // Zero is also the answer when the choice was put off; searching on would then assign a port
    // too early.
    if (algos[algo].choose(port, range, inp, cred) == 0)
        return 0;
    /* Guesses may have missed the last free ones. */
    return algo_random_start(port, range, inp, cred);
}

int portalgo_algo_index_select(inpcb *inp, int algo)
{
    // As unsigned numbers, negative ones become large and are refused too.
    if (algo != PORTALGO_DEFAULT && unsigned(algo) >= algorithms)
        return EINVAL;
    inp->inp_algo = algo;
    return 0;
}

int sysctl_portalgo_available(const sysctl_request *request, const sysctlnode *node)
{
    // The six names, the spaces between them and the end take 53 bytes.
    char names[96] = "";

    for (const port_algorithm &algo : algos) {
        if (names[0])
            strlcat(names, " ", sizeof(names));
        strlcat(names, algo.name, sizeof(names));
    }
    return sysctl_report_text(request, node, names);
}

int sysctl_portalgo_selected4(const sysctl_request *request, const sysctlnode *node)
{
    char name[16];

    // A copy, because a new name is written over the old one in this buffer.
    strlcpy(name, algos[inet4_portalgo].name, sizeof(name));
    if (int error = sysctl_lookup_in(request, node, name); error || !request->newp)
        return error;

    mutex_guard guard(*softnet_lock);
    for (unsigned i = 0; i < algorithms; i++) {
        if (strcmp(name, algos[i].name) == 0) {
            inet4_portalgo = int(i);
            return 0;
        }
    }
    return EINVAL;
}

int sysctl_portalgo_reserve4(const sysctl_request *request, const sysctlnode *node)
{
    // The map has 8192 bytes. Its bits are looked at only when a port is chosen, so sockets keep
    // the ports they have.
    return sysctl_lookup_in(request, node, inet4_reserve);
}
