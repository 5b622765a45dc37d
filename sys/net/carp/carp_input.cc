/* Messages of masters: is it one of ours, and who is the better one? */
#include "io/mbuf/mbuf.h"
#include "kern/thread/bound.h"
#include "kern/time/clock/timecounter.h"
#include "lib/libkern/bytes.h"
#include "net/carp/carp_impl.h"
#include "net/carp/carp_packet.h"
#include "netinet/ip/checksum.h"
#include "netinet/ip/in.h"
#include "netinet/ip/ip.h"

// Takes in the messages by which masters announce themselves and lets them move a virtual host
// between master and backup. carp_process() runs under `softnet_lock`: it finds the receiving
// interface, has carp_check() test the packet's form, and passes what is left to carp_receive().
// That looks up the virtual host by parent and number, checks the digest, and only then lets
// carp_compare() weigh the sender's interval against its own.
static mbuf *carp_reject(mbuf *m, carp_stat reason)
{
    carp_count(reason);
    return m_freem(m);
}

/* The message with both headers in one piece; or null. */
static mbuf *carp_check(const ifnet *ifp, mbuf *m)
{
    const auto *ip = mtod<ip_header>(m);
    const int header = int(ip->header_length());
    const int length = header + int(sizeof(carp_header));

    if (ifp->if_type != IFT_CARP) {
        carp_log_packet(nullptr, "packet received on non-carp interface: %s", ifp->if_name);
        return carp_reject(m, CARP_STAT_NOTCARPIF);
    }
    if (ip->ip_ttl != CARP_DFLTTL) {
        carp_log_packet(ifp, "received ttl %d != %d on %s", ip->ip_ttl, CARP_DFLTTL, ifp->if_name);
        return carp_reject(m, CARP_STAT_BADTTL);
    }
    if (m->m_pkthdr.len < length) {
        carp_log_packet(ifp, "packet too short %d on %s", m->m_pkthdr.len, ifp->if_name);
        return carp_reject(m, CARP_STAT_TOOSHORT);
    }
    if (m->m_len < length && !(m = m_pullup(m, length))) {
        carp_count(CARP_STAT_NOMEM);
        return nullptr;
    }
    // The sum includes the stored checksum, so an intact message adds up to all ones.
    if (in_cksum_sum(m->m_data + header, sizeof(carp_header)) != 0xffff) {
        carp_log_packet(ifp, "checksum failed on %s", ifp->if_name);
        return carp_reject(m, CARP_STAT_BADSUM);
    }
    return m;
}

/* On some wires the host hears itself. */
static bool is_own_message(const ifnet *parent, in_addr source)
{
    const pserialize_read_guard reading;

    // A simplex interface does not hear its own frames, so the address lookup is needed only
    // without that flag.
    return !(parent->if_flags & IFF_SIMPLEX) && in_get_ia_on_iface(source, parent);
}

/* Does the sender know the pass phrase, and mean the same addresses? */
static bool is_authentic(carp_softc *sc, const carp_header *carp, in_addr source)
    REQUIRES(softnet_lock)
{
    std::uint8_t digest[sizeof(carp->carp_md)];

    if (carp->carp_vertype >> 4 != CARP_VERSION) {
        carp_count(CARP_STAT_BADVERSION);
        if_count(sc, IF_STAT_IERRORS);
        carp_log_packet(sc, "invalid version %d != %d", carp->carp_vertype >> 4, CARP_VERSION);
        return false;
    }
    // The digest is made from this host's own key, number and addresses, with only the counter
    // taken from the message. A differing address list fails just like a wrong pass phrase.
    carp_hmac_generate(sc, carp->carp_counter, digest);
    if (consttime_memequal(digest, carp->carp_md, sizeof(digest)))
        return true;
    carp_count(CARP_STAT_BADAUTH);
    if_count(sc, IF_STAT_IERRORS);
    carp_log_packet(sc, "incorrect hash from %s", in_text(source).text);
    return false;
}

/* Another master speaks this often. */
static void carp_compare(carp_softc *sc, std::int64_t theirs) REQUIRES(softnet_lock)
{
    const int skew = carp_skew(sc);
    // With base 1 and skew 100 this is 1000000 + 390625 = 1390625 microseconds. A master with that
    // interval yields to one that sends base 1, skew 0, which is 1000000.
    const std::int64_t ours = carp_interval(sc->sc_advbase, skew);

    if (sc->sc_state == CARP_MASTER && theirs <= ours) {
        carp_log(sc, "MASTER -> BACKUP (more frequent advertisement received)");
        carp_step_back(sc);
    } else if (sc->sc_state == CARP_BACKUP) {
        if (carp_preempt && ours < theirs) {
            carp_log(sc, "BACKUP -> MASTER (preempting a slower master)");
            // For base 1 and skew 100 the limit is 3390625 microseconds: a master with base 4
            // announces 4000000 and is replaced even without carp_preempt.
            carp_master_down(sc);
        } else if (carp_interval(3 * sc->sc_advbase, skew) < theirs) {
            carp_log(sc, "BACKUP -> MASTER (master timed out)");
            carp_master_down(sc);
        } else {
            carp_setrun(sc);
        }
    }
}

static void carp_receive(ifnet *ifp, mbuf *m) REQUIRES(softnet_lock)
{
    const auto *ip = mtod<ip_header>(m);
    const auto *carp = reinterpret_cast<const carp_header *>(m->m_data + ip->header_length());
    const ifnet *parent = carp_softc_of(ifp)->sc_carpdev;
    carp_softc *sc = parent ? carp_find(parent, carp->carp_vhid) : nullptr;

    if (!sc || !if_is_running(sc)) {
        carp_count(CARP_STAT_BADVHID);
        return;
    }
    if (is_own_message(parent, ip->ip_src))
        return;
    nanotime(&sc->if_lastchange);
    if_count(sc, IF_STAT_IPACKETS, IF_STAT_IBYTES, m->m_pkthdr.len);
    if (!is_authentic(sc, carp, ip->ip_src))
        return;
    // Reached only after the digest matched, so a message that fails it leaves the counter alone.
    sc->sc_init_counter = false;
    sc->sc_counter = carp->carp_counter;
    carp_compare(sc, carp_interval(carp->carp_advbase, carp->carp_advskew));
}

void carp_process(mbuf *m, int, int)
{
    const bound_guard bound;
    psref ref;

    carp_count(CARP_STAT_IN);
    ifnet *ifp = carp_allow ? if_get_byindex(m->m_pkthdr.rcvif.index, &ref) : nullptr;
    if (ifp)
        m = carp_check(ifp, m);
    if (ifp && m)
        carp_receive(ifp, m);
    // carp_receive() does not free the packet, and carp_check() returns null for one it has freed,
    // so this is the one release for what remains.
    m_freem(m);
    if_put(ifp, &ref);
}
