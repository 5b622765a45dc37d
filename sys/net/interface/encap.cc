/*
 * Hands an encapsulated IPv4 packet to the tunnel that wants it most. Entries for a pair of
 * addresses are in a map and those with only a function in a list; encap4_input() asks the pairs
 * first, then the functions, and an encap_match keeps the best answer. Lookups run in read
 * sections and hold entries by passive references, while changes need the lock from
 * encap_lock_enter(). To detach an entry is to unlink it, wait for the readers, wait for the
 * references and free it, in that order.
 */
#include "net/interface/encap.h"
#include "abi/errno.h"
#include "abi/socket.h"
#include "io/mbuf/mbuf.h"
#include "kern/alloc/kmem.h"
#include "kern/sync/condvar.h"
#include "kern/sync/mutex.h"
#include "kern/sync/pslist.h"
#include "kern/thread/lwp.h"
#include "lib/container/thmap.h"
#include "lib/libkern/string.h"
#include "machine/ipl.h"
#include "netinet/ip/ip.h"
#include "netinet/ip/raw_ip.h"

/* Entries for the same pair are numbered from 0, without gaps. */
struct encap_key {
    sockaddr_in local;
    sockaddr_in remote;
    // Tells apart entries with equal addresses: the first has 0, the second 1. The map compares
    // the whole key as bytes.
    unsigned seq;
};

struct encaptab {
    pslist_link<encaptab> chain; /* those with a function only */
    int af;
    int proto; /* below 0: all */
    // May be null for a pair of addresses, which then counts ADDRESS_PRIORITY.
    encap_priority_t *func;
    const encapsw *esw;
    void *arg;
    encap_key key;
    unsigned flag;
    psref_target psref;
};

inline constexpr unsigned IP_ENCAP_ADDR_ENABLE = 0x1; /* it is in the map */
inline constexpr int ADDRESS_PRIORITY = 32;

static constinit struct {
    pslist<encaptab, &encaptab::chain> list WRITES_GUARDED_BY(encap_table); /* newest first */
    pserialize *psz;
    psref_class *elem_class;
} encaptab_all = {};

static constinit thmap *encap_map = nullptr;

static constinit struct {
    // The mutex protects only `busy` and is held briefly. The thread named there owns the table,
    // and so can sleep without holding a mutex.
    kmutex lock;
    kcondvar cv;
    lwp *busy GUARDED_BY(lock); /* who changes the table */
} encap_whole = {};

void encapinit()
{
    encaptab_all.psz = pserialize_create();
    encaptab_all.elem_class = psref_class_create("encapelem", IPL_SOFTNET);
    mutex_init(&encap_whole.lock, MUTEX_DEFAULT, IPL_NONE);
    cv_init(&encap_whole.cv, "ip_encap cv");
}

void encap_init()
{
    // Several protocols may call this, and only the first call makes the map. With THMAP_NOCOPY
    // the map refers to the key inside the entry, which must stay in place and unchanged while it
    // is mapped.
    if (!encap_map)
        encap_map = thmap_create(0, nullptr, THMAP_NOCOPY);
}

int encap_lock_enter()
{
    mutex_guard guard(encap_whole.lock);
    // The broadcast wakes all who wait but only one gets the table, so each looks again. After a
    // signal the error is returned and the lock is not held.
    while (encap_whole.busy) {
        if (int error = cv_wait_sig(&encap_whole.cv, &encap_whole.lock))
            return error;
    }
    encap_whole.busy = curlwp;
    return 0;
}

/* `busy` is what the lock consists of. */
void encap_lock_exit() UNCHECKED_LOCKS
{
    mutex_guard guard(encap_whole.lock);
    KASSERT(encap_whole.busy == curlwp);
    encap_whole.busy = nullptr;
    cv_broadcast(&encap_whole.cv);
}

bool encap_lock_held()
{
    return read_unlocked(encap_whole.busy) == curlwp; /* nobody else changes whether */
}

static encaptab *create_entry(const encaptab &values)
{
    auto entry = kmem_new<encaptab>();
    *entry = values;
    // This comes after the assignment, which would overwrite it.
    psref_target_init(&entry->psref, encaptab_all.elem_class);
    return entry;
}

encaptab *encap_attach_func(int family, int protocol, encap_priority_t *function,
                            const encapsw *esw, void *argument)
{
    KASSERT(encap_lock_held());
    KASSERT(function != NULL);
    KASSERT(family == AF_INET);

    encaptab *entry = create_entry(
        {.af = family, .proto = protocol, .func = function, .esw = esw, .arg = argument});
    const spl_guard level(IPL_SOFTNET);
    encaptab_all.list.push_front(entry);
    return entry;
}

// Port and padding go into the key as they are. As consider_pairs() looks up with zeros there,
// they have to be zero here for the entry to be found.
static sockaddr_in address_of(const sockaddr *sa)
{
    KASSERT(sa->sa_family == AF_INET && sa->sa_len == sizeof(sockaddr_in));
    sockaddr_in sin;
    memcpy(&sin, sa, sizeof(sin));
    return sin;
}

encaptab *encap_attach_addr(int family, int protocol, const sockaddr *local, const sockaddr *remote,
                            encap_priority_t *function, const encapsw *esw, void *argument)
{
    KASSERT(encap_lock_held());
    if (family != AF_INET)
        return nullptr;

    encaptab *entry = create_entry({.af = family,
                                    .proto = protocol,
                                    .func = function,
                                    .esw = esw,
                                    .arg = argument,
                                    .key = {address_of(local), address_of(remote), 0},
                                    .flag = IP_ENCAP_ADDR_ENABLE});
    // thmap_put() returns the entry that already has the key, if there is one, so the number rises
    // until it is free: with 0 and 1 taken, the new one gets 2.
    while (thmap_put(encap_map, &entry->key, sizeof(entry->key), entry) != entry)
        entry->key.seq++;
    return entry;
}

/* Those behind the entry move up by one, so that lookups find them all. */
static void close_gap(encap_key key)
{
    // With 0, 1 and 2 in the map and 0 removed, 1 becomes 0, 2 becomes 1, and the search for 3
    // ends the loop.
    for (;;) {
        key.seq++;
        auto next = static_cast<encaptab *>(thmap_del(encap_map, &key, sizeof(key)));
        if (!next)
            return;
        // The number may change only now, while the entry is out of the map.
        next->key.seq--;
        [[maybe_unused]] void *stored = thmap_put(encap_map, &next->key, sizeof(next->key), next);
        KASSERT(stored == next);
    }
}

static int remove_from_map(encaptab *entry)
{
    if (entry->af != AF_INET)
        return EINVAL;
    if (thmap_del(encap_map, &entry->key, sizeof(entry->key)) != entry)
        return ENOENT;
    close_gap(entry->key);
    // What the deletions took out of the map may still be read by lookups. It is staged, and freed
    // only after the read sections of that time have ended.
    void *staged = thmap_stage_gc(encap_map);
    pserialize_perform(encaptab_all.psz);
    thmap_gc(encap_map, staged);
    return 0;
}

static int remove_from_list(encaptab *entry) REQUIRES(encap_table)
{
    if (!encaptab_all.list.linked(entry))
        return ENOENT;
    encaptab_all.list.remove(entry);
    pserialize_perform(encaptab_all.psz);
    return 0;
}

int encap_detach(encaptab *entry)
{
    KASSERT(encap_lock_held());

    int error =
        entry->flag & IP_ENCAP_ADDR_ENABLE ? remove_from_map(entry) : remove_from_list(entry);
    if (error)
        return error;
    // Nobody can find the entry any more, so no new references arise. This waits for those that
    // exist, such as that of an input function still running.
    psref_target_destroy(&entry->psref, encaptab_all.elem_class);
    kmem_delete(entry);
    return 0;
}

/*
 * Who wants a packet most, so far. Candidates are asked outside of read sections: their functions
 * may take their time. The best one is held by a passive reference, and so is the candidate.
 */
class encap_match
{
public:
    encap_match(mbuf *m, int offset, int protocol) : m_(m), offset_(offset), protocol_(protocol) {}
    // The winner is held until here, so it cannot be freed while encap4_input() is in its input
    // function.
    ~encap_match()
    {
        if (best_)
            psref_release(&references_[turn_], &best_->psref, encaptab_all.elem_class);
    }
    encap_match(const encap_match &) = delete;
    encap_match &operator=(const encap_match &) = delete;

    bool wants(const encaptab *entry) const
    {
        return entry->proto < 0 || entry->proto == protocol_;
    }

    /* In a read section: keep the candidate until consider(). */
    void hold(encaptab *entry)
    {
        // The slot that turn_ names belongs to the best entry, the other one to the candidate. At
        // first turn_ is 0, so the first candidate uses slot 1.
        psref_acquire(&references_[turn_ ^ 1], &entry->psref, encaptab_all.elem_class);
    }
    void consider(encaptab *entry)
    {
        const int priority =
            entry->func ? entry->func(m_, offset_, protocol_, entry->arg) : ADDRESS_PRIORITY;
        // A tie goes to the one asked earlier: a function that answers 32 does not displace a pair
        // that counts 32.
        if (priority <= 0 || priority <= priority_) {
            psref_release(&references_[turn_ ^ 1], &entry->psref, encaptab_all.elem_class);
            return;
        }
        if (best_)
            psref_release(&references_[turn_], &best_->psref, encaptab_all.elem_class);
        best_ = entry;
        priority_ = priority;
        // The candidate's slot becomes that of the best entry, and the old one is free for the
        // next candidate. The reference itself does not move.
        turn_ ^= 1;
    }

    const encaptab *best() const { return best_; }

private:
    mbuf *m_;
    int offset_;
    int protocol_;
    encaptab *best_ = nullptr;
    int priority_ = 0;
    unsigned turn_ = 0;
    psref references_[2];
};

static void consider_pairs(encap_match &match, const ip_header *ip)
{
    encap_key key = {};
    // The packet is coming in, so its destination is the tunnel's local address and its source the
    // remote one.
    key.local = {.sin_len = sizeof(sockaddr_in), .sin_family = AF_INET, .sin_addr = ip->ip_dst};
    key.remote = {.sin_len = sizeof(sockaddr_in), .sin_family = AF_INET, .sin_addr = ip->ip_src};

    for (;; key.seq++) {
        encaptab *entry;
        {
            const pserialize_read_guard reading;
            entry = static_cast<encaptab *>(thmap_get(encap_map, &key, sizeof(key)));
            // Numbers have no gaps, so the first one missing ends the search.
            if (!entry)
                return;
            if (!match.wants(entry))
                continue;
            // The reference has to be taken inside the read section; after it, the entry could be
            // freed at any moment.
            match.hold(entry);
        }
        match.consider(entry);
    }
}

static void consider_functions(encap_match &match)
{
    pslist_walk(
        encaptab_all.list, encaptab_all.elem_class, [](encaptab *entry) { return &entry->psref; },
        [&match](const encaptab *entry) { return match.wants(entry); },
        [&match](encaptab *entry) {
            // The match takes a reference of its own, because the best entry has to outlast the
            // walk.
            match.hold(entry);
            match.consider(entry);
            return 0;
        });
}

void encap4_input(mbuf *m, int offset, int protocol)
{
    // The header is read in place, so it has to lie whole in the first mbuf.
    KASSERT(std::size_t(m->m_len) >= sizeof(ip_header));

    // Declared before the match and so destroyed after it: passive references must be released on
    // the CPU where they were taken.
    const bound_guard bound;
    encap_match match(m, offset, protocol);
    consider_pairs(match, mtod<ip_header>(m));
    consider_functions(match);
    if (!match.best())
        rip_input(m, offset, protocol);
    else if (auto input = match.best()->esw->en_input)
        input(m, offset, protocol, match.best()->arg);
    else
        m_freem(m);
}
