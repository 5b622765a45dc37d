/*
 * What is known of a neighbour, and how long that is trusted.
 *
 * An entry of an interface's table is new (ND_NOSTATE) until there is a packet for the neighbour.
 * Then everybody is asked for its address (ND_INCOMPLETE), a few times; without an answer the entry
 * is deleted after a while (ND_WAITDELETE). Where the neighbour answers, it is ND_REACHABLE for
 * some time, and then ND_STALE: its address is still used, but who uses it wants to know soon
 * (ND_DELAY) whether the neighbour is there, and asks it (ND_PROBE), and at last everybody
 * (ND_UNREACHABLE).
 *
 * A family says how it asks and for how long, in its nd_domain; it takes the answers itself,
 * changes the state and sets the timer. A pending timer holds a reference on its entry. It fires
 * with `softnet_lock`, then the entry's lock.
 */
#pragma once

#include <cstddef>
#include <cstdint>

struct ifnet;
struct llentry;
struct mbuf;
struct rtentry;

/* `ln_state`. Above ND_INCOMPLETE, the link-level address is known. */
enum nd_state : std::int16_t {
    ND_PURGE = -3,
    ND_NOSTATE = -2,    /* new */
    ND_WAITDELETE = -1, /* there was no answer */
    ND_INCOMPLETE = 0,  /* asked for */
    ND_REACHABLE = 1,
    ND_STALE = 2,       /* was not heard of for long, but is used */
    ND_DELAY = 3,       /* and will be asked soon */
    ND_PROBE = 4,       /* is asked at its address */
    ND_UNREACHABLE = 5, /* everybody is asked */
};

enum nd_timer_kind : int {
    ND_TIMER_IMMEDIATE = 0,
    ND_TIMER_TICK = 1, /* the rest of a time that was too long for the timer */
    ND_TIMER_REACHABLE = 2,
    ND_TIMER_RETRANS = 3,
    ND_TIMER_RETRANS_BACKOFF = 4,
    ND_TIMER_EXPIRE = 5, /* at `la_expire` */
    ND_TIMER_DELAY = 6,
    ND_TIMER_GC = 7,
};

/* What a family has to say about it. Addresses are the network's, as in `r_l3addr`. */
struct nd_domain {
    int nd_family;
    int nd_delay;           /* seconds in ND_DELAY */
    int nd_mmaxtries;       /* questions to everybody */
    int nd_umaxtries;       /* questions to the neighbour */
    int nd_retransmultiple; /* by which the pause grows after each */
    int nd_maxretrans;      /* up to so many milliseconds */
    int nd_maxnudhint;      /* hints of protocols that are believed between two answers */
    int nd_maxqueuelen;     /* packets that wait for one neighbour */

    bool (*nd_nud_enabled)(ifnet *); /* are neighbours asked whether they are still there? */
    int (*nd_reachable)(ifnet *);    /* milliseconds */
    int (*nd_retrans)(ifnet *);

    /* The source of a packet that waits, into the buffer; or null. */
    const void *(*nd_holdsrc)(const llentry *, void *buffer);
    /* Ask for the target, at its link-level address if that is given. The source may be null. */
    void (*nd_output)(ifnet *, const void *target, const std::uint8_t *lladdr, const void *source);
    /* There was no answer in this state. Takes the packet, if there is one. */
    void (*nd_missed)(ifnet *, const void *target, std::int16_t state, mbuf *);
    /* Delete an entry that is locked for writing. Was it only old? */
    void (*nd_free)(llentry *, bool collect);
};

extern "C" {
void nd_attach_domain(nd_domain *);

/* These want the entry locked for writing; the last two unlock it. */
void nd_set_timer(llentry *, nd_timer_kind);
/*
 * The neighbour's link-level address for a packet. Otherwise the packet waits, or is lost:
 * EWOULDBLOCK, EHOSTDOWN, EHOSTUNREACH. The route may be null.
 */
int nd_resolve(llentry *, const rtentry *, mbuf *, std::uint8_t *lladdr, std::size_t size);
void nd_nud_hint(llentry *); /* a protocol heard of the neighbour. May be null */
}
