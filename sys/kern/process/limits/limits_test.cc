/*
 * Tests the limits of processes and the accounting of what users take. Tests that change limits do
 * so inside run_process, so the changes end with that process. Two races are staged rather than
 * left to chance: a kauth listener changes a limit in the middle of a request, and a held lock
 * stops a reader while the record is exchanged under it. The tests of users check exact counts,
 * and that all of it is given back.
 */
#include "kern/auth/cred.h"
#include "kern/auth/kauth.h"
#include "kern/process/identity/uidinfo.h"
#include "kern/process/limits/limits.h"
#include "kern/sysctl/sysctl.h"
#include "kern/test/processes.h"
#include "kern/test/threads.h"
#include "kern/thread/head.h"
#include "lib/libkern/string.h"

static constexpr std::uint64_t MIB = 1 << 20;

static int set(int which, std::uint64_t soft, std::uint64_t hard)
{
    rlimit limit = {soft, hard};
    return dosetrlimit(curlwp, curproc(), which, &limit);
}

// The parent's record is already private and may be changed in place, so a child must not share
// it. `parents` is only compared as an address; the values must be the same.
static void check_own_copy(void *parents)
{
    KCHECK(curproc()->p_limit != parents);
    KCHECK_EQ(curproc()->p_limit->pl_rlimit[RLIMIT_DATA].rlim_cur, 64 * MIB);
    KCHECK_EQ(strcmp(curproc()->p_limit->pl_corename, "/x/core"), 0);
    end_process(0);
}

static void change_limits()
{
    proc *p = curproc();
    // The hard limit of 1024 MiB is cut to maxdmap, 0x20000000 or 512 MiB, and that of processes
    // to maxproc. The refused request for RLIMIT_CORE, soft above hard, must leave both halves
    // unlimited.
    static constexpr struct {
        int which;
        std::uint64_t soft, hard;
        int error;
        std::uint64_t soft_after, hard_after;
    } cases[] = {
        {-1, 0, 0, EINVAL, 0, 0},
        {RLIM_NLIMITS, 0, 0, EINVAL, 0, 0},
        {RLIMIT_CORE, 2, 1, EINVAL, RLIM_INFINITY, RLIM_INFINITY},
        {RLIMIT_DATA, 64 * MIB, 1024 * MIB, 0, 64 * MIB, 512 * MIB},
        {RLIMIT_NPROC, 3, ~0ull, 0, 3, 532},
    };

    KCHECK_EQ(p->p_limit, &limit0);
    for (auto &c : cases) {
        KCHECK_EQ(set(c.which, c.soft, c.hard), c.error);
        // There is no such limit to look at, and reading it would go beyond the array.
        if (unsigned(c.which) >= RLIM_NLIMITS)
            continue;
        KCHECK_EQ(p->p_limit->pl_rlimit[c.which].rlim_cur, c.soft_after);
        KCHECK_EQ(p->p_limit->pl_rlimit[c.which].rlim_max, c.hard_after);
    }
    KCHECK(p->p_limit != &limit0);

    /* By its name in the tree: only what is a core file's name is taken. */
    static constexpr struct {
        const char *name;
        int error;
    } names[] = {{"xcore", EINVAL}, {"core", 0}, {"%n.core", 0}, {"", EINVAL}, {"/x/core", 0}};
    const int corename[] = {CTL_PROC, p->p_pid, 1};
    // The order matters: "/x/core" is the last name to be taken, and check_own_copy expects to
    // inherit it.
    for (auto &n : names) {
        std::size_t length = 0;
        KCHECK_EQ(old_sysctl(corename, 3, nullptr, &length, n.name, strlen(n.name) + 1, nullptr),
                  n.error);
    }
    std::uint64_t soft = 0;
    std::size_t length = sizeof(soft);
    const int data_soft[] = {CTL_PROC, 0x7fffffff, 2, RLIMIT_DATA + 1, 1};
    KCHECK_EQ(old_sysctl(data_soft, 5, &soft, &length, nullptr, 0, nullptr), 0);
    KCHECK_EQ(soft, 64 * MIB);

    start_process(check_own_copy, p->p_limit);
    KCHECK_EQ(wait_for(P_ALL, 0).status, 0);
}

KTEST(limits_are_shared_until_one_changes)
{
    const unsigned references = limit0.pl_refcnt;
    run_process(change_limits);
    // The process's private record held a reference to limit0 through `pl_sv_limit`, so this fails
    // if lim_free does not follow that chain.
    KCHECK_EQ(limit0.pl_refcnt, references);
}

/* Before anybody decides on the first request, another one lowers the limit. */
static int lower_first(kauth_cred *, std::uint64_t, void *, void *, void *request, void *, void *)
{
    static constinit bool lowers = false;

    // The set() below asks kauth again and so comes back here; the flag lets that inner request
    // pass instead of recursing without end.
    if (request != KAUTH_ARG(KAUTH_REQ_PROCESS_RLIMIT_SET) || lowers)
        return KAUTH_RESULT_DEFER;
    KCHECK(!rw_write_held(&sysctl_treelock)); /* to change the stack may take long */
    lowers = true;
    KCHECK_EQ(set(RLIMIT_CORE, 10, 20), 0);
    lowers = false;
    return KAUTH_RESULT_DEFER;
}

static void write_limits_while_they_change()
{
    // Each case starts at 4/1000, and the listener puts 10/20 in between. A soft 5 is first
    // 5/1000, then 5/20 on the second pass. A soft 50 fits under 1000 but not under 20. A hard 5
    // is above the soft 4 but not above 10. On that second pass the listener's own request finds
    // 10/20 already there and changes nothing, so the loop ends.
    static constexpr struct {
        int half;
        std::uint64_t value;
        int error;
        std::uint64_t soft_after, hard_after;
    } cases[] = {
        {1, 5, 0, 5, 20},
        {1, 50, EINVAL, 10, 20},
        {2, 500, 0, 10, 500},
        {2, 5, EINVAL, 10, 20},
    };

    for (const auto &c : cases) {
        const int path[] = {CTL_PROC, 0x7fffffff, 2, RLIMIT_CORE + 1, c.half};
        KCHECK_EQ(set(RLIMIT_CORE, 4, 1000), 0);
        // Listening starts only after the limit was set to 4/1000, or that call would be
        // interfered with already.
        kauth_listener *listener = kauth_listen_for("org.quarix.kauth.process", lower_first,
                                                    kauth_numbers({KAUTH_PROCESS_RLIMIT}));
        KCHECK_EQ(old_sysctl(path, 5, nullptr, nullptr, &c.value, sizeof(c.value), nullptr),
                  c.error);
        kauth_unlisten_scope(listener);
        const rlimit &limit = curproc()->p_limit->pl_rlimit[RLIMIT_CORE];
        KCHECK_EQ(limit.rlim_cur, c.soft_after);
        KCHECK_EQ(limit.rlim_max, c.hard_after);
    }
}

KTEST(a_limit_that_is_lowered_meanwhile_does_not_come_back)
{
    run_process(write_limits_while_they_change);
}

KTEST(limits_may_be_replaced_while_a_core_name_is_read)
{
    plimit *const shared = proc0.p_limit;
    plimit *const own = lim_copy(shared);
    {
        test_threads threads;
        // Declared after `threads` and so destroyed before it: the lock is released first, and the
        // reader can go on.
        const mutex_held_elsewhere held(shared->pl_lock);
        const lwp *reader = threads.start(
            [](void *) {
                static constexpr int path[] = {CTL_PROC, 0x7fffffff, 1};
                std::size_t length = 0;
                KCHECK_EQ(old_sysctl(path, 3, nullptr, &length, nullptr, 0, nullptr), 0);
                kthread_exit(0);
            },
            nullptr);
        // Only when the reader sleeps on the old record's lock is the record exchanged, so it
        // surely wakes up with another one in `p_limit`. It has to unlock the one it locked.
        KCHECK(wait_until_asleep_on(reader, &shared->pl_lock));
        proc0.p_limit = own;
    }
    proc0.p_limit = shared;
    lim_free(own);
}

KTEST(socket_buffers_of_a_user_have_a_limit)
{
    uidinfo *user = uid_find(4711);
    unsigned long first = 0, second = 0;

    KCHECK_EQ(uid_find(4711), user);
    KCHECK_EQ(chgsbsize(user, &first, 600, 1000), 1);
    // 600 + 401 would be 1001, one too many, and the refused size must stay 0. 400 reaches the
    // limit of 1000 exactly and is allowed.
    KCHECK_EQ(chgsbsize(user, &second, 401, 1000), 0);
    KCHECK_EQ(second, 0u);
    KCHECK_EQ(chgsbsize(user, &second, 400, 1000), 1);
    KCHECK_EQ(chgsbsize(user, &first, 500, 10), 1); /* less is always good */
    KCHECK_EQ(user->ui_sbsize, 900u);
    chgsbsize(user, &first, 0, 0);
    chgsbsize(user, &second, 0, 0);
    KCHECK_EQ(user->ui_sbsize, 0u);
}

/* And whoever is refused is charged for nothing. */
KTEST(places_are_shared_by_users)
{
    static constexpr unsigned ALL = 32;
    // Of 32 places the first user gets 21 and the second 9. With 30 taken, 4713 gets none although
    // two are free; uid 0 takes those, and 4713 is refused again.
    static constexpr struct {
        uid_t uid;
        unsigned gets;
    } cases[] = {{4711, 21}, {4712, 9}, {4713, 0}, {0, 2}, {4713, 0}};
    volatile unsigned uidinfo::*count = &uidinfo::ui_semnamecnt;
    volatile unsigned taken = 0;
    kauth_cred *cred = kauth_cred_alloc();

    for (auto &c : cases) {
        const uidinfo *user = uid_find(c.uid);
        kauth_cred_seteuid(cred, c.uid);
        // Takes places until one is refused; each that is granted must be charged to the user
        // whose uid the credentials carry.
        while (uidinfo *owner = uid_take_place(cred, count, &taken, ALL))
            KCHECK_EQ(owner, user);
        KCHECK_EQ(user->*count, c.gets);
    }
    KCHECK_EQ(taken, ALL);
    for (auto &c : cases)
        for (unsigned i = 0; i < c.gets; i++)
            uid_give_place(uid_find(c.uid), count, &taken);
    // Just as many places were given back as were granted, so a refusal that had been charged
    // would show up here.
    KCHECK_EQ(taken, 0u);
    KCHECK_EQ(uid_find(4711)->*count, 0u);
    kauth_cred_free(cred);
}
