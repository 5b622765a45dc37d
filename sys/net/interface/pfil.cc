/*
 * Keeps the hooks of each head in four list sets and runs them for packets and events. A change is
 * made under `pfil_mtx`: prepare_other() waits until nobody uses the spare list and copies the
 * active one into it, and pfil_activate() publishes the result. run_list() finds the active list
 * in a pserialize section and holds a psref while the hooks run, so that they may sleep.
 * pfil_init() must come first, since heads and lists depend on what it creates.
 */
#include "net/interface/pfil.h"
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/cpu/info.h"
#include "kern/sync/mutex.h"
#include "kern/sync/pserialize.h"
#include "kern/thread/bound.h"
#include <initializer_list>

static constinit kmutex pfil_mtx = {}; /* for whoever changes a list */
static constinit pserialize *pfil_psz = nullptr;
static constinit psref_class *pfil_psref_class = nullptr;
static constinit list<pfil_head, &pfil_head::ph_list> pfil_head_list; /* newest first */

static_assert(PFIL_IFADDR == 0x8 && PFIL_IFNET == 0x10);

void pfil_init()
{
    mutex_init(&pfil_mtx, MUTEX_DEFAULT, IPL_NONE);
    pfil_psz = pserialize_create();
    pfil_psref_class = psref_class_create("pfil", IPL_SOFTNET);
}

// `which` is a single flag. Whatever is not one of the first three means PFIL_IFNET, so PFIL_ALL
// must be split into its directions before.
static pfil_listset &list_set(pfil_head *head, int which)
{
    switch (which) {
    case PFIL_IN:
        return head->ph_in;
    case PFIL_OUT:
        return head->ph_out;
    case PFIL_IFADDR:
        return head->ph_ifaddr;
    default:
        return head->ph_ifnet;
    }
}

static constexpr int all_sets[] = {PFIL_IN, PFIL_OUT, PFIL_IFADDR, PFIL_IFNET};

pfil_head *pfil_head_get(int type, void *key)
{
    for (pfil_head &head : pfil_head_list) {
        if (head.ph_type == type && head.ph_key == key)
            return &head;
    }
    return nullptr;
}

pfil_head *pfil_head_create(int type, void *key)
{
    if (pfil_head_get(type, key))
        return nullptr;

    auto head = kmem_new<pfil_head>();
    head->ph_type = type;
    head->ph_key = key;
    for (int which : all_sets) {
        pfil_listset &set = list_set(head, which);
        // Only the first list gets a psref target here. The second has a null class until a change
        // first needs it, which prepare_other() and pfil_head_destroy() test for.
        set.active = &set.lists[0];
        psref_target_init(&set.active->psref, pfil_psref_class);
    }
    pfil_head_list.push_front(head);
    return head;
}

void pfil_head_destroy(pfil_head *head)
{
    pfil_head_list.remove(head);
    // No hook may still run when the memory goes: the same two waits as in prepare_other(), for
    // both lists of each set.
    pserialize_perform(pfil_psz);
    for (int which : all_sets) {
        for (pfil_list &hooks : list_set(head, which).lists) {
            if (hooks.psref.prt_class)
                psref_target_destroy(&hooks.psref, pfil_psref_class);
        }
    }
    kmem_delete(head);
}

/*
 * A copy of the active list, to be changed, in the place of the one that was active before. Readers
 * may still be there.
 */
static pfil_list *prepare_other(pfil_listset &set) REQUIRES(pfil_mtx)
{
    KASSERT(mutex_owned(&pfil_mtx));

    // The comparison is 1 when lists[0] is active and 0 otherwise, which is the index of the idle
    // list.
    pfil_list *other = &set.lists[set.active == &set.lists[0]];
    // Two waits, in this order. A reader may have loaded the pointer to this list before the last
    // switch and not have its psref yet. After pserialize_perform() it has one or is gone, and
    // psref_target_destroy() then waits until it is released.
    pserialize_perform(pfil_psz);
    if (other->psref.prt_class)
        psref_target_destroy(&other->psref, pfil_psref_class);
    *other = *set.active;
    // The copy brought along the psref target of the active list, which must not serve for two.
    other->psref = {};
    psref_target_init(&other->psref, pfil_psref_class);
    return other;
}

static void pfil_activate(pfil_listset &set, pfil_list *hooks)
{
    // Pairs with the acquire in run_list(): who sees the new pointer sees the finished list, too.
    __atomic_store_n(&set.active, hooks, __ATOMIC_RELEASE);
}

/* The hook's place; `nhooks` if it has none. */
static unsigned find_hook(const pfil_list *hooks, const pfil_hook &hook)
{
    unsigned i = 0;
    while (i < hooks->nhooks && (hooks->hooks[i].hook_func != hook.hook_func ||
                                 hooks->hooks[i].hook_arg != hook.hook_arg))
        i++;
    return i;
}

static int pfil_list_add(pfil_listset &set, const pfil_hook &hook, bool first)
{
    mutex_guard guard(pfil_mtx);
    const unsigned count = set.active->nhooks;
    if (count == PFIL_MAX_HOOKS)
        return ENOSPC;
    if (find_hook(set.active, hook) < count)
        return EEXIST;

    pfil_list *hooks = prepare_other(set);
    unsigned at = count;
    // With `first`, all hooks move up one place, beginning at the end, and `at` becomes 0: a, b
    // turns into new, a, b. Otherwise `at` stays behind the last.
    for (; first && at > 0; at--)
        hooks->hooks[at] = hooks->hooks[at - 1];
    hooks->hooks[at] = hook;
    hooks->nhooks++;
    pfil_activate(set, hooks);
    return 0;
}

static void pfil_list_remove(pfil_listset &set, const pfil_hook &hook)
{
    mutex_guard guard(pfil_mtx);
    const unsigned at = find_hook(set.active, hook);
    if (at == set.active->nhooks)
        return;

    pfil_list *hooks = prepare_other(set);
    // The last hook fills the gap, so the order is not kept: a, b, c without a becomes c, b.
    hooks->hooks[at] = hooks->hooks[--hooks->nhooks];
    pfil_activate(set, hooks);
}

/* Functions of two types are kept as one, and called as what they are. */
template <class Function>
static pfil_hook make_hook(Function *function, void *argument)
{
    return {reinterpret_cast<void (*)()>(function), argument};
}

int pfil_add_hook(pfil_func *function, void *argument, int flags, pfil_head *head)
{
    KASSERT(function != NULL);
    KASSERT((flags & ~PFIL_ALL) == 0);

    int error = 0;
    for (int direction : {PFIL_IN, PFIL_OUT}) {
        if (!(flags & direction))
            continue;
        // All of `flags` is asked, not `direction`: a hook for both directions goes to the front
        // of the outgoing list, too.
        error = pfil_list_add(list_set(head, direction), make_hook(function, argument),
                              flags & PFIL_IN);
        if (error && error != EEXIST) {
            pfil_remove_hook(function, argument, flags, head);
            return error;
        }
    }
    return error;
}

int pfil_remove_hook(pfil_func *function, void *argument, int flags, pfil_head *head)
{
    KASSERT((flags & ~PFIL_ALL) == 0);

    for (int direction : {PFIL_IN, PFIL_OUT}) {
        if (flags & direction)
            pfil_list_remove(list_set(head, direction), make_hook(function, argument));
    }
    return 0;
}

int pfil_add_ihook(pfil_event_func *function, void *argument, int event, pfil_head *head)
{
    KASSERT(function != NULL);
    KASSERT(event == PFIL_IFADDR || event == PFIL_IFNET);
    return pfil_list_add(list_set(head, event), make_hook(function, argument), false);
}

int pfil_remove_ihook(pfil_event_func *function, void *argument, int event, pfil_head *head)
{
    KASSERT(event == PFIL_IFADDR || event == PFIL_IFNET);
    pfil_list_remove(list_set(head, event), make_hook(function, argument));
    return 0;
}

/* Call `visit` with each hook until it answers false. The hooks may sleep. */
template <class Visit>
static void run_list(pfil_listset &set, Visit visit)
{
    KASSERT(!cpu_intr_p());
    // A psref belongs to the CPU it was taken on, so the thread must not move while hooks sleep.
    const bound_guard bound;
    const pfil_list *hooks;
    psref reference;
    {
        const pserialize_read_guard reading;
        hooks = __atomic_load_n(&set.active, __ATOMIC_ACQUIRE);
        if (hooks->nhooks == 0)
            return;
        psref_acquire(&reference, &hooks->psref, pfil_psref_class);
    }
    for (unsigned i = 0; i < hooks->nhooks && visit(hooks->hooks[i]); i++) {
    }
    psref_release(&reference, &hooks->psref, pfil_psref_class);
}

int pfil_run_filters(pfil_head *head, mbuf **packet, ifnet *ifp, int direction)
{
    KASSERT(direction == PFIL_IN || direction == PFIL_OUT);
    mbuf *m = packet ? *packet : nullptr;
    int error = 0;

    // An error or a missing packet ends the run. A run that starts without a packet therefore ends
    // after the first hook, unless that one supplies one.
    run_list(list_set(head, direction), [&](const pfil_hook &hook) {
        error = reinterpret_cast<pfil_func *>(hook.hook_func)(hook.hook_arg, &m, ifp, direction);
        return error == 0 && m;
    });
    if (packet)
        *packet = m;
    return error;
}

static void pfil_run_arg(pfil_listset &set, unsigned long command, void *object)
{
    run_list(set, [=](const pfil_hook &hook) {
        reinterpret_cast<pfil_event_func *>(hook.hook_func)(hook.hook_arg, command, object);
        return true;
    });
}

void pfil_run_addrhooks(pfil_head *head, unsigned long command, ifaddr *ifa)
{
    pfil_run_arg(head->ph_ifaddr, command, ifa);
}

void pfil_run_ifhooks(pfil_head *head, unsigned long command, ifnet *ifp)
{
    pfil_run_arg(head->ph_ifnet, command, ifp);
}
