/* Those who wait, and waking them. */
#include "io/descriptor/select.h"

#include "io/descriptor/scan.h"
#include "kern/alloc/kmem.h"
#include "kern/sysctl/functions.h"
#include "kern/sysctl/sysctl.h"
#include "kern/thread/lwp.h"
#include <climits>

static constexpr unsigned SELCLUSTERS = 64; /* bits of `sel_collision` */

static constinit selcluster *selclusters[SELCLUSTERS] = {};
constinit int direct_select = 0;

void selsysinit(cpu_info *ci)
{
    // More than 64 CPUs share clusters, as a collision mask has only 64 bits: CPU 70 joins cluster
    // 6, which CPU 6 uses too. The first CPU of a cluster creates it.
    const unsigned index = ci->ci_data.cpu_index % SELCLUSTERS;
    selcluster *&sc = selclusters[index];

    if (!sc) {
        sc = kmem_new<selcluster>();
        sc->sc_lock = mutex_obj_alloc(MUTEX_DEFAULT, IPL_SCHED);
        sleepq_init(&sc->sc_sleepq);
        sc->sc_mask = std::uint64_t{1} << index;
    }
    ci->ci_data.cpu_selcluster = sc;
}

void sysctl_select_setup(sysctllog **)
{
    static constexpr sysctl_item items[] = {
        sysctl_switch(CTL_CREATE, "direct_select", &direct_select),
    };
    sysctl_create_items(CTL_KERN, items);
}

void selinit(selinfo *sip)
{
    *sip = {};
}

void seldestroy(selinfo *sip)
{
    klist_fini(&sip->sel_klist);

    // Read without the lock, since nearly always nobody is named. The waiter may take its name off
    // in selclear() at the same time, so the test is repeated once the lock is held.
    lwp *l = sip->sel_lwp;
    if (!l)
        return;
    mutex_spin_guard guard(*sip->sel_cluster->sc_lock);
    if (sip->sel_lwp) { /* it may have left meanwhile */
        KASSERT(sip->sel_lwp == l);
        l->l_selwait.remove(sip);
        sip->sel_lwp = nullptr;
    }
}

// The first waiter is named in the record. A different one only leaves the bit of its cluster, and
// the same thread asking again changes nothing.
void selrecord(lwp *selector, selinfo *sip)
{
    KASSERT(selector == curlwp);

    if (selector->l_selflag == SEL_RESET)
        return;
    lwp *other = sip->sel_lwp;
    if (!other) {
        /* Another record can be destroyed meanwhile, which is on the same list. */
        mutex_spin_guard guard(*selector->l_selcluster->sc_lock);
        membar_enter(); /* its last waiter is done with the record */
        sip->sel_fdinfo = selector->l_selrec;
        sip->sel_cluster = selector->l_selcluster;
        selector->l_selwait.push_front(sip);
        membar_exit();
        // Written last, behind the barrier: others test this field without the cluster's lock and
        // then follow `sel_cluster` to find that lock.
        sip->sel_lwp = selector;
    } else if (other != selector) {
        sip->sel_collision |= selector->l_selcluster->sc_mask;
    }
}

void selclear()
{
    lwp *l = curlwp;
    // No lock is needed for this test. Only the thread itself adds to its list; others can only
    // remove from it, so an empty list stays empty.
    if (l->l_selwait.empty())
        return;

    selcluster *sc = l->l_selcluster;
    mutex_spin_guard guard(*sc->sc_lock);
    for (selinfo &sip : l->l_selwait) {
        KASSERT(sip.sel_lwp == l);
        KASSERT(sip.sel_cluster == sc);
        membar_exit();
        sip.sel_lwp = nullptr; /* from now on it is another's */
    }
    l->l_selwait = {};
}

/* Write what has become ready where the waiter would have found it. False: nothing of interest. */
static bool deliver_poll(lwp *l, std::uintptr_t where, int events)
{
    // No bits means poll, and `where` is the address of the entry. Errors and hangups count even
    // if they were not asked for.
    if (!l->l_selbits) {
        auto entry = reinterpret_cast<pollfd *>(where);
        const int ready = (entry->events | POLLERR | POLLHUP) & events;
        if (ready == 0)
            return false;
        // The result of poll counts entries, not events, so an entry is counted by whoever fills
        // it first.
        if (entry->revents == 0)
            l->l_selret++;
        entry->revents |= ready;
        // If the scan had already filled this entry and no other was counted here, the answer is
        // false. SEL_EVENT therefore implies a count above zero, which sel_do_scan() asserts.
        return l->l_selret > 0;
    }

    // For select, `where` is the descriptor. With sets of 2 words, descriptor 37 in set 1 is bit 5
    // of result word 1 * 2 + 1 = 3, and its question lies 6 words before that.
    const unsigned words = l->l_selni / sizeof(std::uint32_t);
    const std::uint32_t bit = 1u << where % 32;
    int count = 0;
    for (unsigned set = 0; set < SEL_SETS; set++) {
        std::uint32_t *output = l->l_selbits + set * words + where / 32;
        const std::uint32_t *input = output - SEL_SETS * words;
        // Only if it was asked for and is not yet reported, so that no bit is counted twice.
        if ((*input & ~*output & bit) && (sel_flag[set] & events)) {
            *output |= bit;
            count++;
        }
    }
    l->l_selret += count;
    return count > 0;
}

/* The rare half: somebody waits here. */
[[gnu::noinline]] static void wake_named(selinfo *sip, int events)
{
    kmutex *lock = sip->sel_cluster->sc_lock;
    mutex_spin_guard guard(*lock);

    lwp *l = sip->sel_lwp;
    if (!l)
        return;
    // A thread that must look again stays so: a result written now would not make up for what it
    // missed. It must also look again if the events are unknown. Events that it did not ask for
    // leave it asleep.
    const int before = l->l_selflag;
    if (!direct_select || events == 0 || before == SEL_RESET)
        l->l_selflag = SEL_RESET;
    else if (deliver_poll(l, sip->sel_fdinfo, events))
        l->l_selflag = SEL_EVENT;
    else
        return;

    /* It may be on its way out already: then its lock is another one. */
    if (before == SEL_BLOCKING && l->l_mutex == lock) {
        KASSERT(l->l_wchan == sip->sel_cluster);
        sleepq_unsleep(l, false);
    }
}

[[gnu::noinline]] static void wake_clusters(std::uint64_t clusters)
{
    for (unsigned i = 0; clusters != 0; i++, clusters >>= 1) {
        if ((clusters & 1) == 0)
            continue;
        selcluster *sc = selclusters[i];
        mutex_spin_enter(sc->sc_lock);
        // Raised with the lock held and before the wakeup, so that a waiter between looking and
        // sleeping sees a number other than the one it remembered. The lock goes to sleepq_wake()
        // and is not released in this loop.
        sc->sc_ncoll = sc->sc_ncoll + 1;
        sleepq_wake(&sc->sc_sleepq, sc, UINT_MAX, sc->sc_lock);
    }
}

void selnotify(selinfo *sip, int events, long hint)
{
    if (!sip->sel_klist.empty())
        knote_post(&sip->sel_klist, hint);
    if (sip->sel_lwp)
        wake_named(sip, events);
    if (sip->sel_collision != 0) {
        const std::uint64_t clusters = sip->sel_collision;
        // Cleared before the wakeup: those who look again and still have to wait leave their bit
        // anew.
        sip->sel_collision = 0;
        wake_clusters(clusters);
    }
}

int selrecord_knote(selinfo *sip, knote *kn)
{
    return klist_insert(&sip->sel_klist, kn);
}

bool selremove_knote(selinfo *sip, knote *kn)
{
    sip->sel_klist.remove(kn);
    // Tells the caller whether that was the last note on the object.
    return sip->sel_klist.empty();
}
