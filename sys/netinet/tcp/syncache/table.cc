/* The entries of the SYN cache: where they are, how long, and what happens when there are many. */
#include "io/mbuf/mbuf.h"
#include "io/socket/socket.h"
#include "kern/alloc/pool.h"
#include "kern/entropy/cprng.h"
#include "netinet/tcp/settings.h"
#include "netinet/tcp/syncache/syncache_impl.h"
#include "netinet/tcp/timer.h"

// Keeps unfinished connection requests, each linked both in a hash bucket and in its listener's
// list, until they are removed or time out. A new entry is linked by syn_cache_insert, which may
// evict an older one and starts the timer that repeats the SYN|ACK. Taking an entry out and
// freeing it are separate steps, because its timer handler may already be waiting for
// softnet_lock. So syn_cache_rm unlinks, and syn_cache_discard leaves the freeing to the handler.
static constinit pool_cache_of<syn_cache> *syn_cache_pool = nullptr;
static constinit std::array<syn_cache_bucket, 293> tcp_syn_cache GUARDED_BY(softnet_lock) = {};
static constinit int syn_cache_count GUARDED_BY(softnet_lock) = 0;

/* Nobody can choose addresses that all fall into one bucket. */
static constinit std::uint32_t syn_hash1 = 0;
static constinit std::uint32_t syn_hash2 = 0;

void syn_cache_init()
{
    syn_cache_pool = pool_cache_init<syn_cache>({.name = "synpl", .ipl = IPL_SOFTNET});
}

syn_cache_bucket *syn_cache_bucket_of(const syn_cache_ends &ends)
{
    // Local port 99 and foreign port 1 give 99 * 65536 + 1 = 6488065. The local address is not
    // hashed; the lookup compares it.
    const std::uint32_t ports = std::uint32_t{ends.lport} << 16 | ends.fport;
    const std::uint32_t hash = (ports ^ syn_hash2) * (ends.foreign.s_addr ^ syn_hash1);

    return &tcp_syn_cache[hash % tcp_syn_cache.size()];
}

static void free_entry(syn_cache *sc)
{
    callout_destroy(&sc->sc_timer);
    pool_cache_put(syn_cache_pool, sc);
}

static void give_back(syn_cache *sc)
{
    m_freem(sc->sc_ipopts);
    sc->sc_ipopts = nullptr;
    rtcache_free(&sc->sc_route);
}

static void arm_syncache_timer(syn_cache *sc)
{
    // The wait is in slow ticks of half a second, so with hz at 100, 6 of them become 300 clock
    // ticks. The handler later adds the stored value to the total.
    sc->sc_rexmt_cur = tcp_syn_timeout(sc->sc_rexmt_shift);
    callout_schedule(&sc->sc_timer, sc->sc_rexmt_cur * (hz / 2));
}

/* No answer: ask again, or give up. */
static void syn_cache_timer(void *argument)
{
    auto *sc = static_cast<syn_cache *>(argument);
    const mutex_guard guard(*softnet_lock);

    // This ends the state that callout_invoking() reports. Without it, a later discard would wait
    // for a handler that has already run.
    callout_ack(&sc->sc_timer);
    // Such an entry is in no list and has given back its options and route; only its memory is
    // left.
    if (sc->sc_flags & SCF_DEAD) {
        tcp_statinc(TCP_STAT_SC_FREED_LATE);
        return free_entry(sc);
    }
    sc->sc_rexmt_total += sc->sc_rexmt_cur;
    if (sc->sc_rexmt_shift < TCP_MAXRXTSHIFT &&
        unsigned(sc->sc_rexmt_total) < min(unsigned(tcp_keepinit), tcp_longest_time())) {
        tcp_statinc(TCP_STAT_SC_RESENT);
        // A failed send needs no handling here, as the timer is armed again either way.
        syn_cache_respond(sc);
        sc->sc_rexmt_shift++;
        return arm_syncache_timer(sc);
    }
    tcp_statinc(TCP_STAT_SC_TIMED_OUT);
    syn_cache_rm(sc);
    give_back(sc);
    // This is the handler itself, so the entry can be freed at once.
    free_entry(sc);
}

syn_cache *syn_cache_new()
{
    syn_cache *sc = pool_cache_get(syn_cache_pool, PR_NOWAIT);

    if (!sc)
        return nullptr;
    *sc = {};
    callout_init(&sc->sc_timer, CALLOUT_MPSAFE);
    callout_setfunc(&sc->sc_timer, syn_cache_timer, sc);
    return sc;
}

void syn_cache_discard(syn_cache *sc)
{
    give_back(sc);
    sc->sc_flags |= SCF_DEAD;
    /* A handler that waits for the lock finds this, and frees the entry. */
    if (!callout_invoking(&sc->sc_timer))
        callout_schedule(&sc->sc_timer, 1);
}

// The entry must be linked. callout_stop() does not wait for a running handler, so callers outside
// the timer must discard the entry, not free it.
void syn_cache_rm(syn_cache *sc)
{
    sc->sc_bucket->entries.remove(sc);
    sc->sc_bucket->count--;
    syn_cache_count--;
    sc->sc_tp->t_syn_cache_list.remove(sc);
    sc->sc_tp = nullptr;
    callout_stop(&sc->sc_timer);
}

static void evict_oldest(syn_cache_bucket *bucket, tcp_stat reason) REQUIRES(softnet_lock)
{
    syn_cache *oldest = bucket->entries.first();

    tcp_statinc(reason);
    syn_cache_rm(oldest);
    syn_cache_discard(oldest);
}

/* From this bucket, or the next one that has anything. */
static void evict_from(syn_cache_bucket *bucket) REQUIRES(softnet_lock)
{
    while (bucket->count == 0) {
        if (++bucket == tcp_syn_cache.end())
            bucket = tcp_syn_cache.begin();
    }
    evict_oldest(bucket, TCP_STAT_SC_OVERFLOWED);
}

void syn_cache_insert(syn_cache *sc, tcpcb *tp)
{
    // New keys are taken only while the table is empty: with others, entries already there would
    // be looked for in the wrong buckets.
    if (syn_cache_count == 0) {
        syn_hash1 = cprng_fast32();
        syn_hash2 = cprng_fast32();
    }
    syn_cache_bucket *bucket = syn_cache_bucket_of(sc->sc_ends);
    // One eviction is enough for either limit, and it comes before linking, so the new entry is
    // never the victim. With a limit of 500, the 501st request brings the count to 499 and then
    // back to 500.
    if (bucket->count >= tcp_syn_bucket_limit)
        evict_oldest(bucket, TCP_STAT_SC_BUCKET_OVERFLOWED);
    else if (syn_cache_count >= tcp_syn_cache_limit)
        evict_from(bucket);

    sc->sc_tp = tp;
    sc->sc_bucket = bucket;
    bucket->entries.push_back(sc);
    bucket->count++;
    syn_cache_count++;
    tp->t_syn_cache_list.push_front(sc);
    arm_syncache_timer(sc);
    tcp_statinc(TCP_STAT_SC_ADDED);
}

void syn_cache_cleanup(tcpcb *tp)
{
    while (syn_cache *sc = tp->t_syn_cache_list.first()) {
        syn_cache_rm(sc);
        syn_cache_discard(sc);
    }
}

void syn_cache_reset(const tcp_segment *seg)
{
    syn_cache *sc = syn_cache_lookup(ends_of(*seg), [seg](const syn_cache &asked) {
        // After a SYN numbered 1000, only a reset numbered 1000 or 1001 counts.
        return seg->seq == asked.sc_irs || seg->seq == asked.sc_irs + 1u;
    });

    if (!sc)
        return;
    syn_cache_rm(sc);
    tcp_statinc(TCP_STAT_SC_RESET);
    syn_cache_discard(sc);
}

void syn_cache_unreach(in_addr foreign, std::uint16_t fport, in_addr local, std::uint16_t lport,
                       tcp_seq seq)
{
    syn_cache *sc = syn_cache_lookup({foreign, local, fport, lport},
                                     [seq](const syn_cache &asked) { return seq == asked.sc_iss; });

    if (!sc)
        return;
    /* Once may be a mistake. */
    if (!(sc->sc_flags & SCF_UNREACHABLE) || sc->sc_rexmt_shift < 3) {
        // Reports after 0, 2 and 4 repeats set the flag, change nothing, and remove the entry.
        sc->sc_flags |= SCF_UNREACHABLE;
        return;
    }
    syn_cache_rm(sc);
    tcp_statinc(TCP_STAT_SC_UNREACHABLE);
    syn_cache_discard(sc);
}
