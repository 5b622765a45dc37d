/*
 * Words that a thread holds when it ends. The program keeps a list of them in its own memory, so
 * nothing there is to be trusted: what makes no sense is left alone, and the walk has an end.
 */
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "kern/futex/futex.h"
#include "kern/futex/futex_impl.h"
#include "kern/process/proc.h"
#include "kern/sched/switch.h"
#include "kern/thread/lwp.h"
#include "kern/time/timer/ratecheck.h"
#include "machine/copy.h"
#include "uvm/map/map.h"
#include "uvm/uio.h"
#include <utility>

static constexpr int FUTEX_ROBUST_LIST_LIMIT = 2048; /* a list may be a ring */

/*
 * How far the walk along a list has come. While the memory of a process that ends is still to be
 * given back, a walk stops at a page of a file that has to be fetched. The last thread walks on
 * then, also for those that have ended before, with nothing left in the process's memory that is
 * not shared. A list that leads from such a page back into the process's own memory ends there.
 */
struct robust_walk {
    const proc *process;
    lwpid_t owner;
    vaddr_t head;
    bool has_begun; /* the rest is what the head says */
    vaddr_t entry, pending;
    int futex_offset;
    int left;
    int patience; /* in ticks; the page daemon has as much with those whom it ends */
    list_link<robust_walk> link;
};

static constinit struct {
    kmutex lock;
    list<robust_walk, &robust_walk::link> walks;
} unfinished = {};

void futex_robust_init()
{
    mutex_init(&unfinished.lock, MUTEX_DEFAULT, IPL_NONE);
}

/*
 * An access to the program's memory. Who has been killed is not kept waiting for a page, but others
 * who end give theirs back soon.
 */
template <class Access>
static int access_patiently(robust_walk *w, Access access)
{
    int error;

    while ((error = access()) == ENOMEM && w->patience > 0) {
        kpause("robust", false, 1, nullptr);
        w->patience--;
    }
    return error;
}

static int fetch_word(robust_walk *w, vaddr_t address, std::uint32_t *value)
{
    return access_patiently(w, [=] { return ufetch_32(futex_word(address), value); });
}

/* Wake one who waits for the word. Words that outlive their owner are found by all who share it. */
static void wake_next_owner(vaddr_t address)
{
    futex_key key;

    if (key.find(futex_word(address), true) == 0)
        futex_wake_at(key, 1, FUTEX_BITSET_MATCH_ANY);
}

/* Unless the word is another thread's. */
static int mark_owner_died(robust_walk *w, vaddr_t address, std::uint32_t value)
{
    while ((value & FUTEX_TID_MASK) == std::uint32_t(w->owner)) {
        std::uint32_t found;
        const int error = access_patiently(w, [=, &found] {
            return ucas_32(futex_word(address), value, value | FUTEX_OWNER_DIED, &found);
        });
        if (error)
            return error;
        if (found == value) {
            if (value & FUTEX_WAITERS)
                wake_next_owner(address);
            break;
        }
        value = found;
    }
    return 0;
}

static int release_futex(robust_walk *w, vaddr_t entry)
{
    const vaddr_t address = entry + w->futex_offset;
    std::uint32_t value;

    if (int error = fetch_word(w, address, &value))
        return error;
    /* Released already, but perhaps nobody was woken. */
    if (entry == w->pending && (value & ~FUTEX_WAITERS) == 0) {
        wake_next_owner(address);
        return 0;
    }
    return mark_owner_died(w, address, value);
}

static vaddr_t without_mark(std::uint32_t link)
{
    return link & ~std::uint32_t{1};
}

static void complain_of_list(lwpid_t owner, const char *what)
{
    static constexpr timeval interval = {10, 0};
    static constinit timeval last_complaint = {};
    const proc *p = curproc();

    if (!ratecheck(&last_complaint, &interval))
        return;
    printf("WARNING: pid %d (%s) lwp %d: %s\n", p->p_pid, p->p_comm, owner, what);
}

static int read_head(robust_walk *w)
{
    robust_list_head head;
    const int error = access_patiently(
        w, [&] { return copyin(user_ptr<const robust_list_head>(w->head), &head); });

    if (error)
        return error;
    w->entry = without_mark(head.list.next);
    w->pending = without_mark(head.pending_list);
    w->futex_offset = head.futex_offset;
    w->has_begun = true;
    return 0;
}

/* False: not all the way. */
static bool walk_on(robust_walk *w)
{
    if (!w->has_begun)
        if (int error = read_head(w)) {
            if (error != EDEADLK)
                complain_of_list(w->owner, "unmapped robust futex list head");
            return error != EDEADLK;
        }
    for (; w->entry != w->head && w->left > 0; w->left--) {
        /* First: the next owner may take the entry into a list of his own at once. */
        std::uint32_t next;
        const int error = fetch_word(w, w->entry, &next);
        if (error == EDEADLK || (w->entry != w->pending && release_futex(w, w->entry) == EDEADLK))
            return false;
        w->entry = error ? w->head : without_mark(next);
        preempt_point();
    }
    if (w->left == 0)
        complain_of_list(w->owner, "exhausted robust futex limit");
    return !w->pending || release_futex(w, w->pending) != EDEADLK;
}

static void leave_to_last_thread(const robust_walk &w)
{
    robust_walk *rest = kmem_new<robust_walk>(KM_NOSLEEP);

    if (!rest)
        return;
    *rest = w;
    mutex_guard guard(unfinished.lock);
    unfinished.walks.push_front(rest);
}

/* One that another thread of the process has left. */
static robust_walk *take_unfinished(const proc *p)
{
    if (unfinished.walks.empty())
        return nullptr; /* as nearly always; what was left for the caller would be there by now */
    mutex_guard guard(unfinished.lock);
    for (robust_walk &w : unfinished.walks)
        if (w.process == p) {
            unfinished.walks.remove(&w);
            return &w;
        }
    return nullptr;
}

/*
 * By the last thread. A child of vfork may have got the memory since the walk stopped: then that
 * stays, and the page is fetched.
 */
static void walk_to_end(const proc *p, robust_walk *w)
{
    if (walk_on(w))
        return;
    uvmspace_keep_shared(p->p_vmspace);
    walk_on(w);
}

void futex_release_all_lwp(lwp *l)
{
    proc *p = l->l_proc;
    robust_walk own = {.process = p,
                       .owner = l->l_lid,
                       .head = std::exchange(l->l_robust_head, 0),
                       .left = FUTEX_ROBUST_LIST_LIMIT,
                       .patience = 50};
    KASSERT((l->l_lid & FUTEX_TID_MASK) == std::uint32_t(l->l_lid));
    const bool is_left = own.head && !walk_on(&own);

    if (p->p_nlwps > 1) {
        if (is_left)
            leave_to_last_thread(own);
        return;
    }
    if (is_left)
        walk_to_end(p, &own);
    while (robust_walk *other = take_unfinished(p)) {
        walk_to_end(p, other);
        kmem_delete(other);
    }
}
