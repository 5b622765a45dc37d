/*
 * The link of an interface comes and goes. Drivers tell it from wherever they are; a thread passes
 * it on to hooks, protocols and routing sockets, one change after the other.
 *
 * `if_link_queue` has the changes that wait, two bits each, the oldest in the lowest ones.
 */
#include "io/socket/domain.h"
#include "kern/base/printf.h"
#include "kern/cpu/info.h"
#include "kern/hook/simplehook.h"
#include "net/interface/impl.h"
#include "net/route/rtsock.h"

inline constexpr unsigned SLOTS = 8;
inline constexpr unsigned IF_LINK_QEMPTY = 3; /* in a slot */

static unsigned slot(unsigned queue, unsigned i)
{
    return queue >> 2 * i & 3;
}

static unsigned with_slot(unsigned queue, unsigned i, unsigned state)
{
    return (queue & ~(3u << 2 * i)) | state << 2 * i;
}

/* Without the oldest change. */
static unsigned shifted(unsigned queue)
{
    return with_slot(queue >> 2, SLOTS - 1, IF_LINK_QEMPTY);
}

static unsigned used_slots(unsigned queue)
{
    unsigned i = 0;
    while (i < SLOTS && slot(queue, i) != IF_LINK_QEMPTY)
        i++;
    return i;
}

/* One change has to go. That the link was down once is what nobody should miss. */
static unsigned drop_one(unsigned queue, unsigned *lost)
{
    const unsigned oldest = slot(queue, 0);
    *lost = oldest == IF_LINK_DOWN ? slot(queue, 1) : oldest;
    queue = shifted(queue);
    return oldest == IF_LINK_DOWN ? with_slot(queue, 0, IF_LINK_DOWN) : queue;
}

/* What was lost, or IF_LINK_QEMPTY. */
static unsigned queue_change(ifnet *ifp, unsigned state)
{
    mutex_guard guard(*ifp->if_sendq.sq_lock);
    unsigned queue = ifp->if_link_queue;
    unsigned lost = IF_LINK_QEMPTY;
    unsigned used = used_slots(queue);
    const unsigned newest = used ? slot(queue, used - 1) : unsigned(ifp->if_link_state);

    if (ifp->if_link_detaching || newest == state)
        return lost;
    if (used == SLOTS) {
        queue = drop_one(queue, &lost);
        used--;
    }
    ifp->if_link_queue = with_slot(queue, used, state);
    if (!ifp->if_link_scheduled) {
        ifp->if_link_scheduled = true;
        workqueue_enqueue(iflnkst_wq, &ifp->if_link_work, nullptr);
    }
    return lost;
}

void if_link_state_change(ifnet *ifp, int state)
{
    static const char *const names[] = {"UNKNOWN", "DOWN", "UP"};

    if (state < IF_LINK_UNKNOWN || state > IF_LINK_UP)
        return;
    const unsigned lost = queue_change(ifp, state);
    if (lost != IF_LINK_QEMPTY)
        printf("%s: lost link state change %s\n", ifp->if_name, names[lost]);
}

/* The oldest change that waits becomes the state. False: it is none. */
static bool take_change(ifnet *ifp, int *before)
{
    mutex_guard guard(*ifp->if_sendq.sq_lock);
    const unsigned state = slot(ifp->if_link_queue, 0);

    if (state == IF_LINK_QEMPTY)
        return false;
    ifp->if_link_queue = shifted(ifp->if_link_queue);
    *before = ifp->if_link_state;
    ifp->if_link_state = state;
    return *before != int(state);
}

/* In the order in which protocols can follow: never from unknown to up. */
static void tell_change(ifnet *ifp, int before)
{
    if (before == IF_LINK_UNKNOWN && ifp->if_link_state == IF_LINK_UP)
        if_domain_link_state_change(ifp, IF_LINK_DOWN);
    rt_ifmsg(ifp);
    simplehook_dohooks(ifp->if_linkstate_hooks);
    if_domain_link_state_change(ifp, ifp->if_link_state);
}

void if_link_state_change_work(work *wk, void *)
{
    ifnet *ifp = record_of<ifnet, &ifnet::if_link_work>(wk);
    int before;

    KASSERT(!cpu_intr_p());
    if (take_change(ifp, &before))
        tell_change(ifp, before);

    mutex_guard guard(*ifp->if_sendq.sq_lock);
    ifp->if_link_scheduled = used_slots(ifp->if_link_queue) > 0;
    if (ifp->if_link_scheduled)
        workqueue_enqueue(iflnkst_wq, wk, nullptr);
}

void if_link_detach(ifnet *ifp)
{
    {
        mutex_guard guard(*ifp->if_sendq.sq_lock);
        ifp->if_link_detaching = true;
        ifp->if_link_queue = IF_LINK_QUEUE_EMPTY;
    }
    workqueue_wait(iflnkst_wq, &ifp->if_link_work);
}

void if_domain_link_state_change(ifnet *ifp, int state)
{
    const spl_guard level(IPL_VM);

    for (const domain &family : domains) {
        if (family.dom_if_link_state_change)
            family.dom_if_link_state_change(ifp, state);
    }
}

simplehook_entry *if_linkstate_change_establish(ifnet *ifp, int (*function)(void *), void *argument)
{
    return simplehook_establish(ifp->if_linkstate_hooks, function, argument);
}

void if_linkstate_change_disestablish(ifnet *ifp, simplehook_entry *hook, kmutex *lock)
{
    simplehook_disestablish(ifp->if_linkstate_hooks, hook, lock);
}
