/*
 * Checks how the answers of listeners combine, which listeners are asked, when a file system's
 * decision stands, how access modes translate, and that a removal waits for requests still inside
 * the listener. Stub listeners return a fixed result and count themselves in `calls`, which tests
 * set to 0 before they look at it. Tests with a scope of their own remove the added listeners
 * before the scope, as kauth_deregister_scope asserts. The last test has threads sleep in one
 * listener while another thread removes it.
 */
#include "abi/errno.h"
#include "kern/auth/kauth.h"
#include "kern/test/ktest.h"
#include "kern/test/threads.h"
#include "kern/thread/lwp.h"

static unsigned calls;
static std::uint64_t last_action;

// One function for each result, because a callback gets the scope's cookie but nothing of its
// listener's own that could tell it what to answer.
template <kauth_result Answer>
static int answer(kauth_cred *, std::uint64_t action, void *, void *, void *, void *, void *)
{
    calls++;
    last_action = action;
    return Answer;
}

static constexpr auto allow = answer<KAUTH_RESULT_ALLOW>;
static constexpr auto deny = answer<KAUTH_RESULT_DENY>;
static constexpr auto defer = answer<KAUTH_RESULT_DEFER>;

KTEST(answers_become_one)
{
    static constexpr char NAME[] = "org.quarix.test.answers";
    static constexpr struct {
        kauth_scope_callback *first, *second;
        int result; /* a security model is loaded, so what nobody decides is refused */
    } cases[] = {
        {allow, deny, EPERM}, {deny, allow, EPERM}, {allow, defer, 0},
        {defer, allow, 0},    {defer, deny, EPERM}, {defer, defer, EPERM},
    };

    for (auto &c : cases) {
        kauth_scope *scope = kauth_register_scope(NAME, c.first, nullptr);
        KREQUIRE(scope != nullptr);
        KCHECK_EQ(kauth_register_scope(NAME, nullptr, nullptr), nullptr);
        kauth_listener *second = kauth_listen_scope(NAME, c.second, nullptr);

        calls = 0;
        KCHECK_EQ(
            kauth_authorize_action(scope, curlwp->l_cred, 1, nullptr, nullptr, nullptr, nullptr),
            c.result);
        // Two even where the first listener denies, since ask_all does not stop at a decision.
        KCHECK_EQ(calls, 2);
        KCHECK_EQ(kauth_authorize_action(scope, NOCRED, 1, nullptr, nullptr, nullptr, nullptr), 0);
        KCHECK_EQ(kauth_authorize_action(scope, FSCRED, 1, nullptr, nullptr, nullptr, nullptr), 0);
        KCHECK_EQ(calls, 2);
        kauth_unlisten_scope(second);
        kauth_deregister_scope(scope);
    }
    KCHECK_EQ(kauth_listen_scope(NAME, allow, nullptr), nullptr);
}

KTEST(listeners_are_asked_about_what_they_listen_for)
{
    static constexpr char NAME[] = "org.quarix.test.actions";
    kauth_scope *scope = kauth_register_scope(NAME, allow, nullptr);
    kauth_listener *picky = kauth_listen_for(NAME, deny, kauth_numbers({1, 40}));

    // 33 and 40 need more than 32 bits: in a set cut to 32, 33 could pass for 1. The scope's own
    // `allow` is called each time, so `picky` turns one call and 0 into two calls and EPERM.
    for (std::uint64_t action : {1, 2, 33, 40}) {
        const bool asked = action == 1 || action == 40;
        calls = 0;
        KCHECK_EQ(kauth_authorize_action(scope, curlwp->l_cred, action, nullptr, nullptr, nullptr,
                                         nullptr),
                  asked ? EPERM : 0);
        KCHECK_EQ(calls, asked ? 2 : 1);
    }
    kauth_unlisten_scope(picky);
    kauth_deregister_scope(scope);
}

KTEST(file_systems_decide_what_nobody_else_does)
{
    kauth_cred *user = kauth_cred_alloc();
    kauth_cred_seteuid(user, 1000);
    constexpr std::uint64_t action = std::uint64_t{1} << 33; /* no model has an opinion on it */
    auto ask = [=](int decision) {
        return kauth_authorize_vnode(user, action, nullptr, nullptr, decision);
    };

    KCHECK_EQ(ask(0), 0);
    KCHECK_EQ(ask(EROFS), EROFS);
    KCHECK_EQ(ask(-1), 0);
    kauth_listener *listener = kauth_listen_scope("org.quarix.kauth.vnode", deny, nullptr);
    // A new listener counts as one that may deny anything, so a decision of 0 no longer skips the
    // question.
    KCHECK_EQ(ask(0), EACCES);
    KCHECK_EQ(last_action, action);
    kauth_unlisten_scope(listener);

    /* One that never denies this has a say only where the file system refuses. */
    listener = kauth_listen_scope("org.quarix.kauth.vnode", allow, nullptr);
    kauth_denies_only(listener, KAUTH_VNODE_READ_DATA);
    calls = 0;
    // Bit 33 is outside the promise, so the request returns before any walk. This needs the other
    // listeners of the vnode scope to have ruled out denying that bit too.
    KCHECK_EQ(ask(0), 0);
    KCHECK_EQ(calls, 0);
    KCHECK_EQ(ask(EROFS), 0);
    KCHECK_EQ(calls, 1);
    kauth_unlisten_scope(listener);
    kauth_cred_free(user);
}

KTEST(access_modes)
{
    // The last row expects bit 31 alone; a result sign-extended to 64 bits would not match.
    static constexpr struct {
        unsigned accmode;
        std::uint64_t action;
    } cases[] = {
        {0x140, 0x5}, {0x80 | 0x40, 0x6}, {0x1000000, 0x2}, {0x80000, 0x1}, {0x2000, 0x80000000}};

    for (auto &c : cases)
        KCHECK_EQ(kauth_accmode_to_action(c.accmode), c.action);
    KCHECK_EQ(kauth_extattr_action(0x180), 0x60000);
}

/* A listener in which requests sleep until they are let go on. */
static struct {
    kmutex lock;
    kcondvar open;
    bool is_open;
    unsigned inside;
    bool removed;
} gate;

static int sleep_in_gate(kauth_cred *, std::uint64_t, void *, void *, void *, void *, void *)
{
    mutex_guard guard(gate.lock);
    gate.inside++;
    while (!gate.is_open)
        cv_wait(&gate.open, &gate.lock);
    // The removal must not have returned while a request is still in here.
    KCHECK(!gate.removed);
    gate.inside--;
    return KAUTH_RESULT_ALLOW;
}

static void ask(void *scope)
{
    kauth_authorize_action(static_cast<kauth_scope *>(scope), curlwp->l_cred, 1, nullptr, nullptr,
                           nullptr, nullptr);
    kthread_exit(0);
}

static void remove_gate(void *listener)
{
    kauth_unlisten_scope(static_cast<kauth_listener *>(listener));
    // Set only once kauth_unlisten_scope has returned, so it shows that the wait is over.
    gate.removed = true;
    kthread_exit(0);
}

KTEST(a_listener_stays_until_the_last_request_has_left_it)
{
    static constexpr char NAME[] = "org.quarix.test.gate";
    kauth_scope *scope = kauth_register_scope(NAME, nullptr, nullptr);
    kauth_listener *listener = kauth_listen_scope(NAME, sleep_in_gate, nullptr);
    kauth_listener *behind = kauth_listen_scope(NAME, allow, nullptr);
    {
        test_threads threads;
        cv_init(&gate.open, "gate");
        for (int i = 0; i < 3; i++)
            threads.start(ask, scope);
        // All three have to be inside before the removal starts; a later one would pass the
        // listener by.
        KREQUIRE(wait_until([] { return gate.inside == 3; }));
        threads.start(remove_gate, listener);
        // Gives the remover time to unlink the listener and turn `side`; by then it should be
        // waiting for the three.
        kpause("test", false, 5, nullptr);
        KCHECK(!gate.removed);

        /* New requests pass it by and do not hold the removal up. */
        calls = 0;
        KCHECK_EQ(
            kauth_authorize_action(scope, curlwp->l_cred, 1, nullptr, nullptr, nullptr, nullptr),
            0);
        KCHECK_EQ(calls, 1);
        KCHECK_EQ(gate.inside, 3);

        mutex_enter(&gate.lock);
        // Changed under the lock with which the sleepers check it, so none of them misses the
        // broadcast.
        gate.is_open = true;
        cv_broadcast(&gate.open);
        mutex_exit(&gate.lock);
    }
    KCHECK(gate.removed);
    // One call from the request above and three from the threads.
    KCHECK_EQ(calls, 4); /* the three went on to the listener behind it */
    kauth_unlisten_scope(behind);
    kauth_deregister_scope(scope);
}
