/*
 * Scopes, their listeners, and how their answers become one.
 *
 * A request walks the listeners without a lock, and all of them may sleep, some only for a lock:
 * kauth.h says which. So each walk is counted, on one of two sides: who removes a listener turns
 * new walks to the other side, waits until the old one is empty, and does that again for the
 * other. After that no walk can have seen the listener.
 */
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/kauth.h"
#include "kern/base/assert.h"
#include "kern/sched/switch.h"
#include "kern/sync/rwlock.h"
#include "lib/libkern/list.h"
#include "lib/libkern/string.h"
#include "machine/atomic.h"

// An entry in a scope's singly linked list: either the one embedded in kauth_scope, or one
// allocated by kauth_listen_for. Requests follow `next` without the lock, so an allocated entry
// may be freed only after wait_for_walks.
struct kauth_listener {
    kauth_scope_callback *callback;
    kauth_scope *scope;
    kauth_listener *volatile next;
    std::uint64_t may_deny; /* actions of the vnode scope */
    std::uint64_t actions;  /* of any other scope, by number: it is asked about these */
};

static constexpr std::uint64_t ANYTHING = ~std::uint64_t{0};

struct kauth_scope {
    const char *identifier;
    void *cookie;
    kauth_listener *volatile first;
    kauth_listener own; /* the listener given when the scope was registered */
    tailq_link<kauth_scope> link;
    // Index in `walks` of the counter that new requests take; wait_for_walks turns it.
    volatile unsigned side;
    volatile unsigned walks[2];
    // Read without the lock. A bit too many costs a needless question; a bit too few would let a
    // vnode request skip a listener that denies.
    volatile std::uint64_t deniable; /* what any of the listeners may deny */
};

static constinit krwlock kauth_lock = {}; /* also for the lists of the listeners */
static constinit tailq<kauth_scope, &kauth_scope::link> scope_list GUARDED_BY(kauth_lock) = {};

constinit volatile unsigned kauth_nsecmodels = 0;

constinit kauth_scope *kauth_builtin_scope_generic = nullptr;
constinit kauth_scope *kauth_builtin_scope_system = nullptr;
constinit kauth_scope *kauth_builtin_scope_process = nullptr;
constinit kauth_scope *kauth_builtin_scope_network = nullptr;
constinit kauth_scope *kauth_builtin_scope_machdep = nullptr;
constinit kauth_scope *kauth_builtin_scope_device = nullptr;
constinit kauth_scope *kauth_builtin_scope_cred = nullptr;
constinit kauth_scope *kauth_builtin_scope_vnode = nullptr;

void kauth_init() HAS_IT_ALONE
{
    static constexpr struct {
        const char *identifier;
        kauth_scope **scope;
    } scopes[] = {
        {"org.quarix.kauth.cred", &kauth_builtin_scope_cred},
        {"org.quarix.kauth.generic", &kauth_builtin_scope_generic},
        {"org.quarix.kauth.system", &kauth_builtin_scope_system},
        {"org.quarix.kauth.process", &kauth_builtin_scope_process},
        {"org.quarix.kauth.network", &kauth_builtin_scope_network},
        {"org.quarix.kauth.machdep", &kauth_builtin_scope_machdep},
        {"org.quarix.kauth.device", &kauth_builtin_scope_device},
        {"org.quarix.kauth.vnode", &kauth_builtin_scope_vnode},
    };

    // Lock and list have to be ready before the first kauth_register_scope, which uses both.
    rw_init(&kauth_lock);
    scope_list.init();
    kauth_cred_init();
    for (auto &s : scopes)
        *s.scope = kauth_register_scope(s.identifier, nullptr, nullptr);
}

static kauth_scope *kauth_ifindscope(const char *identifier) REQUIRES_SHARED(kauth_lock)
{
    KASSERT(rw_lock_held(&kauth_lock));
    for (kauth_scope &scope : scope_list) {
        if (strcmp(scope.identifier, identifier) == 0)
            return &scope;
    }
    return nullptr;
}

kauth_scope *kauth_register_scope(const char *identifier, kauth_scope_callback *callback,
                                  void *cookie)
{
    if (!identifier)
        return nullptr;

    auto scope = kmem_new<kauth_scope>();
    scope->identifier = identifier;
    scope->cookie = cookie;
    // Without a callback, `first` and `deniable` stay as kmem_new made them; an empty list needs
    // them null and 0.
    if (callback) {
        scope->own = {.callback = callback,
                      .scope = scope,
                      .next = nullptr,
                      .may_deny = ANYTHING,
                      .actions = ANYTHING};
        scope->first = &scope->own;
        scope->deniable = ANYTHING;
    }

    // The name is looked up and the scope added under one hold of the lock, so two registrations
    // of one name cannot both succeed.
    rw_enter(&kauth_lock, RW_WRITER);
    const bool taken = kauth_ifindscope(identifier) != nullptr;
    if (!taken)
        scope_list.push_back(scope);
    rw_exit(&kauth_lock);

    if (taken) {
        kmem_delete(scope);
        return nullptr;
    }
    return scope;
}

void kauth_deregister_scope(kauth_scope *scope)
{
    if (!scope)
        return;
    {
        rw_write_guard guard(kauth_lock);
        // Only the embedded listener may be left, as it is freed with the scope. Those from
        // kauth_listen_for have to be removed first. Nothing waits for walks here, so the caller
        // has to see that no request is under way.
        KASSERT(!scope->first || (scope->first == &scope->own && !scope->own.next));
        scope_list.remove(scope);
    }
    kmem_delete(scope);
}

/* The word that points to the listener; with null, the one at the end of the list. */
static kauth_listener *volatile *find_link(kauth_scope *scope, const kauth_listener *listener)
    REQUIRES(kauth_lock)
{
    // Finding the word instead of the entry before it lets the first entry be unlinked like the
    // others, and an empty list be appended to.
    kauth_listener *volatile *link = &scope->first;
    while (*link != listener) {
        KASSERT(*link != NULL);
        link = &(*link)->next;
    }
    return link;
}

kauth_listener *kauth_listen_scope(const char *identifier, kauth_scope_callback *callback, void *)
{
    return kauth_listen_for(identifier, callback, ANYTHING);
}

kauth_listener *kauth_listen_for(const char *identifier, kauth_scope_callback *callback,
                                 std::uint64_t actions)
{
    auto listener = kmem_new<kauth_listener>();

    rw_enter(&kauth_lock, RW_WRITER);
    kauth_scope *scope = kauth_ifindscope(identifier);
    if (scope) {
        *listener = {.callback = callback,
                     .scope = scope,
                     .next = nullptr,
                     .may_deny = ANYTHING,
                     .actions = actions};
        // The wider set and the listener's fields are stored before the link through which a walk
        // can reach it, hence the barrier.
        scope->deniable = ANYTHING;
        membar_producer();
        *find_link(scope, nullptr) = listener;
    }
    rw_exit(&kauth_lock);

    if (!scope) {
        kmem_delete(listener);
        return nullptr;
    }
    return listener;
}

/* After a listener has gone or promised something. */
static void find_deniable(kauth_scope *scope) REQUIRES(kauth_lock)
{
    // Summed in a local, since requests read the field without the lock and must not see it start
    // again from 0. Promises of 0x1 and 0x6 give 0x7.
    std::uint64_t deniable = 0;
    for (const kauth_listener *l = scope->first; l; l = l->next)
        deniable |= l->may_deny;
    scope->deniable = deniable;
}

void kauth_denies_only(kauth_listener *listener, std::uint64_t actions)
{
    rw_write_guard guard(kauth_lock);
    listener->may_deny = actions;
    find_deniable(listener->scope);
}

static void wait_for_walks(kauth_scope *scope) REQUIRES(kauth_lock)
{
    // With `side` 0, the first turn sends new requests to walks[1] and drains walks[0]; the second
    // sends them back and drains walks[1]. One turn is not enough: a request may have read `side`
    // before an earlier removal turned it, and counted itself on that other side only later. The
    // writer lock keeps two removals from turning `side` at once.
    for (int turn = 0; turn < 2; turn++) {
        const unsigned old = scope->side;
        scope->side = !old;
        // Puts the unlinking and the turn before the reading of the count. With the barrier in
        // ask_listeners, either the count shows a request, or that request sees the list without
        // the listener.
        membar_sync();
        while (scope->walks[old] != 0)
            kpause("kauthdrn", false, 1, nullptr);
    }
}

void kauth_unlisten_scope(kauth_listener *listener)
{
    if (!listener)
        return;
    {
        rw_write_guard guard(kauth_lock);
        /* The listener keeps its own link: walks that stand on it go on from there. */
        *find_link(listener->scope, listener) = listener->next;
        // Comes after the unlinking, or new walks could still find the listener, and before the
        // freeing, as a request may be asleep in its callback.
        wait_for_walks(listener->scope);
        find_deniable(listener->scope);
    }
    kmem_delete(listener);
}

/* Every listener that may have an opinion is asked, whatever the others say. */
[[gnu::noinline]] static kauth_result ask_all(const kauth_scope *scope, kauth_cred *cred,
                                              std::uint64_t action, void *arg0, void *arg1,
                                              void *arg2, void *arg3)
{
    bool allowed = false;
    bool denied = false;
    // The action is taken modulo 64, so 40 tests bit 40. Actions of the vnode scope are bit sets:
    // 1 << 33 would test bit 0, which is why their listeners need ANYTHING in `actions`.
    const std::uint64_t number = std::uint64_t{1} << action % 64;

    for (const kauth_listener *l = scope->first; l; l = l->next) {
        if (!(l->actions & number))
            continue;
        const int answer = l->callback(cred, action, scope->cookie, arg0, arg1, arg2, arg3);
        // An answer that is neither allow nor deny counts as deferring.
        allowed |= answer == KAUTH_RESULT_ALLOW;
        denied |= answer == KAUTH_RESULT_DENY;
    }
    return denied ? KAUTH_RESULT_DENY : allowed ? KAUTH_RESULT_ALLOW : KAUTH_RESULT_DEFER;
}

/* Part of its callers, who know most arguments. */
[[gnu::always_inline]] static inline kauth_result ask_listeners(kauth_scope *scope,
                                                                kauth_cred *cred,
                                                                std::uint64_t action, void *arg0,
                                                                void *arg1, void *arg2, void *arg3)
{
    // The address is kept because `side` may turn while a listener sleeps; the count has to come
    // off the same word that it was put on.
    volatile unsigned *walks = &scope->walks[scope->side];

    atomic_inc_uint(walks);
    membar_enter();
    const kauth_result answer = ask_all(scope, cred, action, arg0, arg1, arg2, arg3);
    // The walk is done with the listeners before the count falls, as a removal may free one right
    // after that.
    membar_exit();
    atomic_dec_uint(walks);
    return answer;
}

[[gnu::always_inline]] static inline kauth_result scope_decide(kauth_scope *scope, kauth_cred *cred,
                                                               std::uint64_t action, void *arg0,
                                                               void *arg1, void *arg2, void *arg3)
{
    KASSERT(cred != NULL);
    KASSERT(action != 0);
    // These two credentials pass before the scope is looked at, so no listener can refuse them.
    if (cred == NOCRED || cred == FSCRED)
        return KAUTH_RESULT_ALLOW;
    KASSERT(scope != NULL);
    return ask_listeners(scope, cred, action, arg0, arg1, arg2, arg3);
}

int kauth_authorize_action(kauth_scope *scope, kauth_cred *cred, std::uint64_t action, void *arg0,
                           void *arg1, void *arg2, void *arg3)
{
    switch (scope_decide(scope, cred, action, arg0, arg1, arg2, arg3)) {
    case KAUTH_RESULT_ALLOW:
        return 0;
    case KAUTH_RESULT_DENY:
        return EPERM;
    default:
        return kauth_nsecmodels == 0 ? 0 : EPERM;
    }
}

bool kauth_vnode_has_deniers()
{
    constexpr std::uint64_t access =
        KAUTH_VNODE_READ_DATA | KAUTH_VNODE_WRITE_DATA | KAUTH_VNODE_EXECUTE | KAUTH_VNODE_ACCESS;
    // One common bit is enough. False says nothing about vnode actions outside `access`.
    return (kauth_builtin_scope_vnode->deniable & access) != 0;
}

[[gnu::noinline]] static int ask_about_vnode(kauth_cred *cred, std::uint64_t action, vnode *vp,
                                             vnode *directory, int fs_decision)
{
    switch (
        scope_decide(kauth_builtin_scope_vnode, cred, action, vp, directory, nullptr, nullptr)) {
    case KAUTH_RESULT_ALLOW:
        return 0;
    case KAUTH_RESULT_DENY:
        return EACCES;
    default:
        // EROFS stays EROFS, while 0 and -1 both end as 0. Unlike in kauth_authorize_action, the
        // number of security models plays no part.
        return fs_decision == -1 ? 0 : fs_decision;
    }
}

int kauth_authorize_vnode(kauth_cred *cred, std::uint64_t action, vnode *vp, vnode *directory,
                          int fs_decision)
{
    /* What the file system allows already, only a listener that denies could change. */
    if (fs_decision <= 0 && (kauth_builtin_scope_vnode->deniable & action) == 0)
        return 0;
    // A positive decision is a refusal that a listener may still overturn by allowing, so it is
    // asked about whatever `deniable` holds.
    return ask_about_vnode(cred, action, vp, directory, fs_decision);
}

void kauth_cred_hook(kauth_cred *cred, kauth_cred_event event, void *arg0, void *arg1)
{
    // More than a shortcut: with a security model loaded, an empty scope would defer, which
    // becomes EPERM and trips the assertion below. For the same reason it is not enough then that
    // all listeners defer; one has to allow.
    if (!kauth_builtin_scope_cred->first)
        return;
    int r =
        kauth_authorize_action(kauth_builtin_scope_cred, cred, event, arg0, arg1, nullptr, nullptr);
    KASSERT(r == 0);
}
