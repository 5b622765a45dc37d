/* The master's messages, by which the others know that it is there. */
#include "abi/errno.h"
#include "io/mbuf/mbuf.h"
#include "kern/entropy/cprng.h"
#include "kern/time/clock/timecounter.h"
#include "net/carp/carp_impl.h"
#include "net/carp/carp_packet.h"
#include "netinet/ip/checksum.h"
#include "netinet/ip/in.h"
#include "netinet/ip/ip_var.h"
#include <limits>

static constexpr int enough_successes = 3;
static constexpr int last_words = 255; /* both numbers of a master that goes */

static in_addr source_address(const ifnet *parent)
{
    const pserialize_read_guard reading;
    const in_ifaddr *ia = in_get_ia_from_ifp(parent);

    return ia ? ia->ia_local.sin_addr : zeroin_addr;
}

struct carp_message {
    ip_header ip;
    carp_header carp;
};
static_assert(sizeof(carp_message) == 56);

static mbuf *build_message(carp_softc *sc, int base, int skew) REQUIRES(softnet_lock)
{
    mbuf *m = m_gethdr(M_NOSLEEP, MT_HEADER);
    if (!m)
        return nullptr;
    m->m_len = m->m_pkthdr.len = sizeof(carp_message);
    m_align(m, m->m_len);
    m->m_flags |= M_MCAST;

    auto *message = mtod<carp_message>(m);
    *message = {};
    message->ip.set_header_length(sizeof(ip_header));
    message->ip.ip_tos = 0x10; /* low delay */
    message->ip.ip_len = sizeof(carp_message);
    message->ip.ip_off = IP_DF;
    message->ip.ip_ttl = CARP_DFLTTL;
    message->ip.ip_p = IPPROTO_CARP;
    message->ip.ip_src = source_address(sc->sc_carpdev);
    message->ip.ip_dst = {INADDR_CARP_GROUP};

    carp_header &carp = message->carp;
    carp.carp_vertype = CARP_VERSION << 4 | CARP_ADVERTISEMENT;
    carp.carp_vhid = std::uint8_t(sc->sc_vhid);
    carp.carp_advskew = std::uint8_t(skew);
    carp.carp_authlen = CARP_AUTHLEN;
    carp.carp_advbase = std::uint8_t(base);
    sc->sc_counter = sc->sc_init_counter ? cprng_fast64() : sc->sc_counter + 1;
    carp.carp_counter = sc->sc_counter;
    carp_hmac_generate(sc, sc->sc_counter, carp.carp_md);
    carp.carp_cksum = std::uint16_t(~in_cksum_sum(&carp, sizeof(carp)));
    return m;
}

/* A host that cannot send is no good master, until it could a few times. */
static void note_success(carp_softc *sc) REQUIRES(softnet_lock)
{
    if (sc->sc_sendad_errors >= CARP_MANY_ERRORS) {
        if (++sc->sc_sendad_success < enough_successes)
            return;
        carp_suppress_preempt--;
    }
    sc->sc_sendad_errors = 0;
}

static void note_failure(carp_softc *sc, int error) REQUIRES(softnet_lock)
{
    if (error == ENOBUFS)
        carp_count(CARP_STAT_NOMEMOUT);
    else
        carp_log(sc, "ip_output failed: %d", error);
    if_count(sc, IF_STAT_OERRORS);
    sc->sc_sendad_success = 0;
    if (sc->sc_sendad_errors == std::numeric_limits<int>::max())
        return;
    if (++sc->sc_sendad_errors == CARP_MANY_ERRORS && ++carp_suppress_preempt == 1)
        carp_send_ad_all();
}

static void send_message(carp_softc *sc, int base, int skew) REQUIRES(softnet_lock)
{
    mbuf *m = build_message(sc, base, skew);

    if (!m) {
        if_count(sc, IF_STAT_OERRORS);
        carp_count(CARP_STAT_NOMEMOUT);
        return;
    }
    nanotime(&sc->if_lastchange);
    if_count(sc, IF_STAT_OPACKETS, IF_STAT_OBYTES, m->m_pkthdr.len);
    carp_count(CARP_STAT_OUT);

    ip_moptions options = {};
    options.imo_ifindex = sc->if_index;
    options.imo_ttl = CARP_DFLTTL;
    options.imo_loop = 0;
    if (int error = ip_output(m, {.flags = IP_RAWOUTPUT, .multicast = &options}))
        note_failure(sc, error);
    else
        note_success(sc);
}

void carp_send_ad(carp_softc *sc)
{
    const bool last = sc->sc_bow_out;
    const int base = last ? last_words : sc->sc_advbase;
    const int skew = last ? last_words : carp_skew(sc);

    KASSERT(mutex_owned(softnet_lock));
    sc->sc_bow_out = false;
    if (!sc->sc_carpdev)
        if_count(sc, IF_STAT_OERRORS);
    else if (sc->sc_naddrs > 0)
        send_message(sc, base, skew);
    if (!last)
        carp_schedule(&sc->sc_adv_tmo, base, skew);
}

void carp_send_ad_all()
{
    for (carp_softc &sc : carp_list) {
        if (if_is_running(&sc) && sc.sc_state == CARP_MASTER)
            carp_send_ad(&sc);
    }
}
