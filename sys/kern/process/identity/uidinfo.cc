/*
 * Keeps a record for each user with counts of what the user has in use, found by uid in a hash
 * table that is read without a lock. That works because a record is complete before it is linked
 * in, and none is taken out again. uid_find makes a missing record, while the counting functions
 * expect one to be there. Counts change by atomic operations: the chg functions add a difference
 * and assert that the result is not negative, and uid_take refuses what would pass a limit.
 * uid_init must come before the rest, as it makes the table.
 */
#include "kern/process/identity/uidinfo.h"
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/cred.h"
#include "kern/auth/kauth.h"
#include "kern/base/assert.h"
#include "kern/cpu/cpu.h"
#include "kern/sysctl/hashstat.h"
#include "kern/sysctl/sysctl.h"
#include "kern/thread/head.h"
#include "lib/container/hash_table.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "machine/atomic.h"
#include <climits>

static constinit uidinfo **uihashtbl = nullptr;
// A mask, one less than the number of chains: with 64 chains, uid 1000 is in chain 1000 & 63 = 40.
static constinit unsigned long uihash = 0;

static uidinfo *uidinfo_search(uidinfo *chain, uid_t uid)
{
    while (chain && chain->ui_uid != uid)
        chain = chain->ui_hash;
    return chain;
}

/* Chains only grow, at their head: who loses the race looks at what the winner has put there. */
[[gnu::noinline]] static uidinfo *insert_uidinfo(uidinfo **chain, uid_t uid)
{
    auto *fresh = kmem_new<uidinfo>();

    fresh->ui_uid = uid;
    for (;;) {
        // Read anew in each round, as a failed swap means that another record has become the head.
        uidinfo *head = *const_cast<uidinfo *volatile *>(chain);
        if (uidinfo *found = uidinfo_search(head, uid)) {
            kmem_delete(fresh);
            return found;
        }
        fresh->ui_hash = head;
        // A reader takes no lock, so uid and link must be visible before the record is.
        membar_producer();
        if (atomic_cas_ptr(chain, head, fresh) == head)
            return fresh;
    }
}

// May allocate; change_ids leaves its critical part before it calls this.
uidinfo *uid_find(uid_t uid)
{
    uidinfo **chain = &uihashtbl[uid & uihash];
    uidinfo *found = uidinfo_search(*chain, uid);

    return found ? found : insert_uidinfo(chain, uid);
}

uidinfo *uid_lookup(uid_t uid)
{
    return uidinfo_search(uihashtbl[uid & uihash], uid);
}

uidinfo *uid_acting(const kauth_cred *cred)
{
    uidinfo *user = uid_lookup(kauth_cred_geteuid(cred));

    // Whoever sets an effective id sees to the record first, as change_ids does.
    KASSERT(user);
    return user;
}

static long uidinfo_change(uid_t uid, volatile unsigned uidinfo::*counter, int difference)
{
    uidinfo *user = uid_lookup(uid);

    KASSERT(user);
    // The new count is read as signed, so taking 1 from 0 gives -1, which the callers' assertions
    // catch. A difference of 0 just reads.
    return int(atomic_add_int_nv(&(user->*counter), difference));
}

int chgproccnt(uid_t uid, int diff)
{
    const long proccnt = uidinfo_change(uid, &uidinfo::ui_proccnt, diff);
    KASSERTMSG(proccnt >= 0, "uid=%d diff=%d proccnt=%ld", int(uid), diff, proccnt);
    return proccnt;
}

int chglwpcnt(uid_t uid, int diff)
{
    const long lwpcnt = uidinfo_change(uid, &uidinfo::ui_lwpcnt, diff);
    KASSERTMSG(lwpcnt >= 0, "uid=%d diff=%d lwpcnt=%ld", int(uid), diff, lwpcnt);
    return lwpcnt;
}

int chgsemcnt(uid_t uid, int diff)
{
    const long semcnt = uidinfo_change(uid, &uidinfo::ui_semcnt, diff);
    KASSERTMSG(semcnt >= 0, "uid=%d diff=%d semcnt=%ld", int(uid), diff, semcnt);
    return semcnt;
}

bool uid_take(uidinfo *user, volatile unsigned uidinfo::*count, std::uint64_t amount,
              std::uint64_t most)
{
    // The counter has the width of an unsigned, so a higher limit could let it wrap.
    most = min(most, std::uint64_t{UINT_MAX});
    if (amount > most)
        return false;
    for (;;) {
        const unsigned before = user->*count;
        // Written as a subtraction, because a sum might overflow; the test above keeps it from
        // going below 0. With 2 in use, a limit of 5 and 4 wanted, 2 > 1 refuses.
        if (before > most - amount)
            return false;
        // Fails if the count has changed since it was read; the limit is then checked again with
        // the new value.
        if (atomic_cas_uint(&(user->*count), before, before + unsigned(amount)) == before)
            return true;
    }
}

void uid_give(uidinfo *user, volatile unsigned uidinfo::*count, std::uint64_t amount)
{
    KASSERT(user->*count >= amount);
    // Unsigned arithmetic makes this come out right for large amounts too: giving back 0xffffffff
    // adds 1, and that count wraps to 0.
    atomic_add_int(&(user->*count), -int(amount));
}

uidinfo *uid_take_place(const kauth_cred *cred, volatile unsigned uidinfo::*count,
                        volatile unsigned *taken, unsigned all)
{
    uidinfo *user = uid_acting(cred);

    // The user's own limit comes first, then the one for all users together. If the second is
    // passed, both places are given back.
    if (!uid_take(user, count, 1, places_for_one(cred, all)))
        return nullptr;
    if (atomic_inc_uint_nv(taken) <= places_for(cred, all))
        return user;
    uid_give_place(user, count, taken);
    return nullptr;
}

void uid_give_place(uidinfo *user, volatile unsigned uidinfo::*count, volatile unsigned *taken)
{
    atomic_dec_uint(taken);
    uid_give(user, count, 1);
}

int chgsbsize(uidinfo *user, unsigned long *high_water, unsigned long to, std::uint64_t limit)
{
    // high_water is what the user is charged for at present. Going from 100 to 300 takes 200, and
    // from 300 to 50 gives back 250. Giving back cannot be refused; a refused rise leaves both
    // numbers as they were.
    if (to <= *high_water)
        uid_give(user, &uidinfo::ui_sbsize, *high_water - to);
    else if (!uid_take(user, &uidinfo::ui_sbsize, to - *high_water, limit))
        return 0;
    *high_water = to;
    return 1;
}

static constexpr struct {
    const char *name;
    volatile unsigned uidinfo::*counter;
} leaves[] = {
    {"proccnt", &uidinfo::ui_proccnt}, {"lwpcnt", &uidinfo::ui_lwpcnt},
    {"lockcnt", &uidinfo::ui_lockcnt}, {"semcnt", &uidinfo::ui_semcnt},
    {"sbsize", &uidinfo::ui_sbsize},
};

static int sysctl_kern_uidinfo_cnt(const sysctl_request *r, const sysctlnode *node)
{
    // The leaves share this handler, so the name of the node tells which counter is meant.
    for (auto &leaf : leaves) {
        if (strcmp(leaf.name, node->sysctl_name) != 0)
            continue;
        // A 64-bit copy, as the leaves are of type CTLTYPE_QUAD, and of the reader's own effective
        // user.
        std::uint64_t count = uid_acting(cred_of(curlwp))->*leaf.counter;
        return sysctl_lookup_in(r, node, count);
    }
    return EINVAL;
}

static int uid_stats(hashstat_record *record, bool fill)
{
    strlcpy(record->hash_name, "uihash", sizeof(record->hash_name));
    strlcpy(record->hash_desc, "user info (uid->used proc) hash", sizeof(record->hash_desc));
    // Without fill, the names are all that is wanted.
    if (!fill)
        return 0;

    record->hash_size = uihash + 1;
    for (unsigned i = 0; i <= uihash; i++) {
        std::uint64_t length = 0;
        for (const uidinfo *user = uihashtbl[i]; user; user = user->ui_hash)
            length++;
        // Adds to what is in the record, so the caller has to hand it over with zeros.
        record->hash_used += length > 0;
        record->hash_items += length;
        if (length > record->hash_maxchain)
            record->hash_maxchain = length;
    }
    return 0;
}

void uid_init()
{
    const unsigned chains = ncpu < 2 ? 64 : 1024;

    uihashtbl = hashinit<uidinfo *>(chains, HASH_SLIST, true, &uihash);
    // User 0 gets its record at once, since counting a process for it asserts that there is one.
    uid_find(0);

    const sysctlnode *parent = nullptr;
    sysctl_createv({.created = &parent,
                    .path = {CTL_KERN, CTL_CREATE},
                    .name = "uidinfo",
                    .description = "Resource usage per uid",
                    .type = CTLTYPE_NODE,
                    .flags = CTLFLAG_PERMANENT});
    // Comes after the node above, which has set parent.
    for (auto &leaf : leaves)
        sysctl_createv({.parent = &parent,
                        .path = {CTL_CREATE},
                        .name = leaf.name,
                        .type = CTLTYPE_QUAD,
                        .flags = CTLFLAG_PERMANENT,
                        .handler = sysctl_kern_uidinfo_cnt});
    hashstat_register("uihash", uid_stats);
}
