/*
 * Virtual hosts from inside. Each is an interface, "carp0", of which the softc is the record.
 *
 * A virtual host is CARP_INIT while something is missing: the interface to talk through (its
 * parent), its number, an address. Then it is a backup, which listens; when the master has been
 * silent for three of its intervals, it becomes the master itself. Where two masters hear each
 * other, the one that speaks less often gives up.
 *
 * Timers take `softnet_lock`, and look then whether they still count; ioctls and changes of the
 * parent come with or without it (softnet_guard). What is read without it is read in read sections,
 * by who takes a reference on the interface.
 */
#pragma once

#include "abi/if_carp.h"
#include "io/socket/socket.h"
#include "kern/base/printf.h"
#include "kern/time/timer/callout.h"
#include "libc/hash/sha1.h"
#include "net/carp/carp.h"
#include "net/ethernet/ether.h"
#include "net/interface/pfil.h"
#include "netinet/address/in_var.h"

/* A range that the virtual host receives, and so has to the parent. */
struct carp_mc_entry {
    list_link<carp_mc_entry> mc_entries;
    ether_multi *mc_enm; /* the virtual host's own */
    bool mc_at_parent;   /* which receives it for the virtual host */
    sockaddr_storage mc_addr;
};

struct carp_softc : ethercom {
    pslist_link<carp_softc> sc_list;
    ifnet *sc_carpdev WRITES_GUARDED_BY(softnet_lock);            /* the parent; or null */
    simplehook_entry *sc_linkstate_hook GUARDED_BY(softnet_lock); /* on the parent */
    list<carp_mc_entry, &carp_mc_entry::mc_entries> sc_mc_list GUARDED_BY(softnet_lock);
    /* In the group of all virtual hosts, while there is an address. */
    in_multi *sc_membership GUARDED_BY(softnet_lock);

    carp_state sc_state WRITES_GUARDED_BY(softnet_lock);
    int sc_vhid WRITES_GUARDED_BY(softnet_lock); /* -1: none */
    int sc_advskew GUARDED_BY(softnet_lock);
    int sc_advbase GUARDED_BY(softnet_lock);
    /* The parent is down, which counts in `carp_suppress_preempt`. */
    bool sc_suppress GUARDED_BY(softnet_lock);
    bool sc_bow_out GUARDED_BY(softnet_lock); /* the next message is the last one */
    /* In a row; from 3 on, they count there, too. */
    int sc_sendad_errors GUARDED_BY(softnet_lock);
    int sc_sendad_success GUARDED_BY(softnet_lock);
    callout sc_adv_tmo; /* the master's next message */
    callout sc_md_tmo;  /* when the master has been silent for too long */

    /* From here on: who may speak for the virtual host. Derived from its key and addresses. */
    int sc_naddrs GUARDED_BY(softnet_lock);
    std::uint8_t sc_key[CARP_KEY_LEN] GUARDED_BY(softnet_lock);
    sha1_context sc_sha1 GUARDED_BY(softnet_lock);
    std::uint8_t sc_pad[64] GUARDED_BY(softnet_lock);
    std::uint32_t sc_hashkey[2] GUARDED_BY(softnet_lock);
    std::uint64_t sc_counter GUARDED_BY(softnet_lock);
    bool sc_init_counter GUARDED_BY(softnet_lock); /* nobody has been heard yet */
};

inline carp_softc *carp_softc_of(ifnet *ifp)
{
    return static_cast<carp_softc *>(ifp);
}

/* Messages that could not be sent, in a row, make a host a bad master. */
inline constexpr int CARP_MANY_ERRORS = 3;

/* Microseconds between two messages. */
constexpr std::int64_t carp_interval(int base, int skew)
{
    return std::int64_t{base} * 1000000 + skew * 1000000 / 256;
}

/* Counters of net.inet.carp.stats. */
enum carp_stat : unsigned {
    CARP_STAT_IN = 0,
    CARP_STAT_IN6 = 1,
    CARP_STAT_NOTCARPIF = 2,
    CARP_STAT_BADTTL = 3,
    CARP_STAT_NOMEM = 4,
    CARP_STAT_BADSUM = 5,
    CARP_STAT_BADVERSION = 6,
    CARP_STAT_TOOSHORT = 7,
    CARP_STAT_BADAUTH = 8,
    CARP_STAT_BADVHID = 9,
    CARP_STAT_SPARE10 = 10,
    CARP_STAT_OUT = 11,
    CARP_STAT_OUT6 = 12,
    CARP_STAT_NOMEMOUT = 13,
    CARP_STAT_SPARE14 = 14,
    CARP_STAT_SPARE15 = 15,
    CARP_NSTATS = 16,
};

/* `softnet_lock` for a scope, wherever the caller comes from. */
class SCOPED_GUARD softnet_guard
{
public:
    softnet_guard() ACQUIRES(*softnet_lock) : taken_(!mutex_owned(softnet_lock))
    {
        if (taken_)
            mutex_enter(softnet_lock);
    }
    ~softnet_guard() RELEASES()
    {
        if (taken_)
            mutex_exit(softnet_lock);
    }
    softnet_guard(const softnet_guard &) = delete;
    softnet_guard &operator=(const softnet_guard &) = delete;

private:
    const bool taken_;
};

extern pslist<carp_softc, &carp_softc::sc_list> carp_list WRITES_GUARDED_BY(softnet_lock);
extern percpu *carpstat_percpu;

/* The settings net.inet.carp. */
extern int carp_allow;
extern int carp_preempt; /* be master where that is better than the present one */
extern int carp_logging;
extern int carp_arpbalance; /* the masters of one address share its questions */

/* How many reasons this host has not to be master: then others, which have none, shall be. */
extern int carp_suppress_preempt GUARDED_BY(softnet_lock);

void carp_count(carp_stat);
/* "carp0: ", the message and a newline, if anybody wants to know. The interface may be null. */
void carp_log(const ifnet *, const char *format, ...) PRINTF_LIKE(2, 3);
/* The same for what is wrong with packets, of which anybody can send as many as he likes. */
void carp_log_packet(const ifnet *, const char *format, ...) PRINTF_LIKE(2, 3);

/* Who speaks for the virtual host, and the digest by which others believe it. */
void carp_identity_changed(carp_softc *) REQUIRES(softnet_lock);
void carp_hmac_generate(const carp_softc *, std::uint64_t counter, std::uint8_t digest[20])
    REQUIRES(softnet_lock);

/* States. */
void carp_set_state(carp_softc *, carp_state) REQUIRES(softnet_lock);
void carp_setrun(carp_softc *) REQUIRES(softnet_lock);
void carp_master_down(carp_softc *) REQUIRES(softnet_lock);
void carp_step_back(carp_softc *) REQUIRES(softnet_lock); /* from master to backup */
void carp_stop_timers(carp_softc *) REQUIRES(softnet_lock);
void carp_adv_timer(void *softc);
void carp_md_timer(void *softc);
void carp_schedule(callout *, int base, int skew);
/* Larger than configured while there are reasons. */
int carp_skew(const carp_softc *) REQUIRES(softnet_lock);

/* The master's messages. */
void carp_send_ad(carp_softc *) REQUIRES(softnet_lock);
void carp_send_ad_all() REQUIRES(softnet_lock);
/* One that came in. */
void carp_process(mbuf *, int offset, int protocol) REQUIRES(softnet_lock);

/* Routes and addresses. */
void carp_setroute(carp_softc *, int command) REQUIRES(softnet_lock);

/* The parent. */
carp_softc *carp_find(const ifnet *parent, int vhid) REQUIRES(softnet_lock);
int carp_set_ifp(carp_softc *, ifnet *parent) /* to which the caller has a reference */
    LETS_GO(softnet_lock);
void carpdetach(carp_softc *) LETS_GO(softnet_lock);
void carp_set_enaddr(carp_softc *);
int carp_addmulti(carp_softc *, const sockaddr *group) REQUIRES(softnet_lock);
int carp_delmulti(carp_softc *, const sockaddr *group) REQUIRES(softnet_lock);
int carp_ioctl(ifnet *, unsigned long command, void *data);
pfil_event_func carp_address_event; /* an address came or went, on any interface */
void carp_leave(carp_softc *) REQUIRES(softnet_lock); /* the group of all virtual hosts */
