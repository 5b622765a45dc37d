/*
 * The replacement policy: a clock with two queues.
 *
 * New and used pages are on the active queue. The page daemon moves pages from its head to
 * the inactive queue, and forgets that they were referenced; from the head of that one it
 * takes its victims, but a page that was referenced meanwhile becomes active again. So do
 * pages of a kind, anonymous memory, files or program text, that has become scarce.
 *
 * `lock` guards the queues. A page's `pqflags` are guarded by its interlock, which is taken
 * after `lock`. An owner's lock is never waited for with `lock` held: a scan drops `lock`,
 * and a marker in the queue keeps its place.
 */
#include "abi/errno.h"
#include "kern/base/assert.h"
#include "kern/base/evcnt.h"
#include "kern/cpu/cpu.h"
#include "kern/sched/preempt.h"
#include "kern/time/clock/ticks.h"
#include "uvm/object/aobj.h"
#include "uvm/page/page.h"
#include "uvm/page/pdaemon.h"
#include "uvm/page/pdpolicy.h"
#include "uvm/pager/swap.h"
#include "uvm/pager/vnode.h"
#include "uvm/pctparam.h"
#include "uvm/pmap/pmap.h"
#include "uvm/stat.h"
#include "uvm/uvm.h"

/* Which queue a page is on. */
static constexpr unsigned PQ_INACTIVE = PQ_PRIVATE1;
static constexpr unsigned PQ_ACTIVE = PQ_PRIVATE2;

/* What is asked for, beside PQ_INTENT_SET. */
enum : unsigned {
    PQ_INTENT_A = 0, /* activate */
    PQ_INTENT_I = 1, /* deactivate */
    PQ_INTENT_E = 2, /* enqueue */
    PQ_INTENT_D = 3, /* dequeue */
};

static constexpr int MINIMUMS_MAX = 95; /* percent of memory that may be set aside */

using page_queue = tailq<vm_page, &vm_page::pdqueue>;

static constinit struct {
    kmutex lock;
    page_queue active GUARDED_BY(lock);
    page_queue inactive GUARDED_BY(lock);
    int s_active GUARDED_BY(lock); /* lengths */
    int s_inactive GUARDED_BY(lock);
    int s_inactarg; /* wanted length of the inactive queue */
    uvm_pctparam anonmin;
    uvm_pctparam filemin;
    uvm_pctparam execmin;
    uvm_pctparam anonmax;
    uvm_pctparam filemax;
    uvm_pctparam execmax;
    uvm_pctparam inactivepct;
    evcnt reactanon;
    evcnt reactfile;
    evcnt reactexec;
} pdpol_state = {};

/* One sweep over the inactive queue. */
static constinit struct {
    bool anonreact; /* kinds that are scarce, and stay */
    bool filereact;
    bool execreact;
    unsigned victims;
    vm_page marker;
} pdpol_scanstate = {};

/* The queues; the policy's lock and the page's interlock are held. */

static void dequeue_locked(vm_page *pg) REQUIRES(pg->interlock, pdpol_state.lock)
{
    if (pg->pqflags & PQ_ACTIVE) {
        KASSERT(pdpol_state.s_active > 0);
        pdpol_state.active.remove(pg);
        pdpol_state.s_active--;
    } else if (pg->pqflags & PQ_INACTIVE) {
        KASSERT(pdpol_state.s_inactive > 0);
        pdpol_state.inactive.remove(pg);
        pdpol_state.s_inactive--;
    }
    pg->pqflags &= ~(PQ_ACTIVE | PQ_INACTIVE | PQ_INTENT_SET);
}

static void activate_locked(vm_page *pg) REQUIRES(pg->interlock, pdpol_state.lock)
{
    dequeue_locked(pg);
    pdpol_state.active.push_back(pg);
    pdpol_state.s_active++;
    pg->pqflags |= PQ_ACTIVE;
}

static void deactivate_locked(vm_page *pg) REQUIRES(pg->interlock, pdpol_state.lock)
{
    if (!(pg->pqflags & PQ_INACTIVE)) {
        KASSERT(pg->wire_count == 0);
        dequeue_locked(pg);
        pdpol_state.inactive.push_back(pg);
        pdpol_state.s_inactive++;
        pg->pqflags |= PQ_INACTIVE;
    }
    pg->pqflags &= ~PQ_INTENT_SET;
}

/* Do what was asked for; false if nothing was. */
static bool realize_locked(vm_page *pg) REQUIRES(pg->interlock, pdpol_state.lock)
{
    if (!(pg->pqflags & PQ_INTENT_SET))
        return false;
    switch (pg->pqflags & PQ_INTENT_MASK) {
    case PQ_INTENT_A:
    case PQ_INTENT_E:
        activate_locked(pg);
        break;
    case PQ_INTENT_I:
        deactivate_locked(pg);
        break;
    case PQ_INTENT_D:
        dequeue_locked(pg);
        break;
    }
    return true;
}

/* Requests. */

static void set_intent(vm_page *pg, unsigned intent) REQUIRES(pg->interlock)
{
    KASSERT(mutex_owned(&pg->interlock));
    pg->pqflags = (pg->pqflags & ~PQ_INTENT_MASK) | PQ_INTENT_SET | intent;
}

void uvmpdpol_pageactivate(vm_page *pg)
{
    set_intent(pg, PQ_INTENT_A);
}

void uvmpdpol_pagedeactivate(vm_page *pg)
{
    pmap_clear_reference(pg);
    set_intent(pg, PQ_INTENT_I);
}

void uvmpdpol_pageenqueue(vm_page *pg)
{
    set_intent(pg, PQ_INTENT_E);
}

void uvmpdpol_pagedequeue(vm_page *pg)
{
    set_intent(pg, PQ_INTENT_D);
}

bool uvmpdpol_pageisqueued_p(vm_page *pg)
{
    unsigned pqflags = *const_cast<volatile unsigned *>(&pg->pqflags);
    if (pqflags & PQ_INTENT_SET)
        return (pqflags & PQ_INTENT_MASK) != PQ_INTENT_D;
    return (pqflags & (PQ_ACTIVE | PQ_INACTIVE)) != 0;
}

bool uvmpdpol_pageisunused_p(vm_page *pg)
{
    const unsigned pqflags = *const_cast<volatile unsigned *>(&pg->pqflags);
    const bool inactive = pqflags & PQ_INTENT_SET ? (pqflags & PQ_INTENT_MASK) == PQ_INTENT_I
                                                  : (pqflags & PQ_INACTIVE) != 0;
    return inactive && !pmap_is_referenced(pg);
}

bool uvmpdpol_pageactivate_p(vm_page *pg)
{
    unsigned pqflags = *const_cast<volatile unsigned *>(&pg->pqflags);
    unsigned intent = pqflags & PQ_INTENT_MASK;
    return !(pqflags & PQ_INTENT_SET) || (intent != PQ_INTENT_A && intent != PQ_INTENT_E);
}

void uvmpdpol_anfree(vm_anon *) {}

/*
 * Carry out all requests of this CPU. A page leaves the queue before its interlock is waited
 * for: meanwhile other threads of this CPU may add more.
 */
static void pdpol_drain(uvm_cpu *ucpu)
{
    mutex_guard guard(pdpol_state.lock);
    while (ucpu->pdqcount > 0) {
        vm_page *pg = ucpu->pdq[--ucpu->pdqcount];
        mutex_guard page_guard(pg->interlock);
        pg->pqflags &= ~PQ_INTENT_QUEUED;
        realize_locked(pg);
    }
}

void uvmpdpol_pagerealize(vm_page *pg)
{
    kpreempt_disable();
    uvm_cpu *ucpu = curcpu()->ci_data.cpu_uvm;
    while (ucpu->pdqcount == PDQ_SIZE)
        pdpol_drain(ucpu);
    ucpu->pdq[ucpu->pdqcount++] = pg;
    kpreempt_enable();
}

void uvmpdpol_idle(uvm_cpu *ucpu)
{
    if (ucpu->pdqcount == 0) {
        ucpu->pdqtime = getticks();
        return;
    }
    /* Leave a busy CPU's requests alone: one drain of many is cheaper. */
    if (getticks() - ucpu->pdqtime < unsigned(hz) / 8 || !mutex_tryenter(&pdpol_state.lock))
        return;
    while (ucpu->pdqcount > 0) {
        vm_page *pg = ucpu->pdq[ucpu->pdqcount - 1];
        if (!mutex_tryenter(&pg->interlock))
            break;
        ucpu->pdqcount--;
        pg->pqflags &= ~PQ_INTENT_QUEUED;
        realize_locked(pg);
        mutex_exit(&pg->interlock);
        if (curcpu()->ci_want_resched)
            break;
    }
    if (ucpu->pdqcount == 0)
        ucpu->pdqtime = getticks();
    mutex_exit(&pdpol_state.lock);
}

/* Scans by the page daemon. */

/* These two read lengths without the lock: an estimate is all that is asked for. */
void uvmpdpol_estimatepageable(int *active, int *inactive)
{
    if (active)
        *active = read_unlocked(pdpol_state.s_active);
    if (inactive)
        *inactive = read_unlocked(pdpol_state.s_inactive);
}

bool uvmpdpol_needsscan_p()
{
    return read_unlocked(pdpol_state.s_inactive) < pdpol_state.s_inactarg;
}

void uvmpdpol_tune()
{
    mutex_guard guard(pdpol_state.lock);
    int queued = pdpol_state.s_active + pdpol_state.s_inactive;
    int target = UVM_PCTPARAM_APPLY(&pdpol_state.inactivepct, queued);
    pdpol_state.s_inactarg = target > uvmexp.free_target ? target : uvmexp.free_target + 1;
}

static void find_kinds_that_stay()
{
    cpu_count_sync(false);
    const uvm_page_kinds pages = uvm_count_kinds();
    const int free = uvm_availmem(true);

    mutex_guard guard(pdpol_state.lock);
    const int total = pdpol_state.s_active + pdpol_state.s_inactive + free;
    auto under = [total](std::int64_t count, const uvm_pctparam &minimum) {
        return count <= UVM_PCTPARAM_APPLY(&minimum, total);
    };
    auto over = [total](std::int64_t count, const uvm_pctparam &maximum) {
        return count > UVM_PCTPARAM_APPLY(&maximum, total);
    };
    bool anonover = over(pages.anon, pdpol_state.anonmax);
    bool fileover = over(pages.file, pdpol_state.filemax);
    bool execover = over(pages.exec, pdpol_state.execmax);

    /* A kind stays when it is scarce, or when another one has too much and it has not. */
    bool anonreact =
        under(pages.anon, pdpol_state.anonmin) || (!anonover && (fileover || execover));
    bool filereact =
        under(pages.file, pdpol_state.filemin) || (!fileover && (anonover || execover));
    bool execreact =
        under(pages.exec, pdpol_state.execmin) || (!execover && (anonover || fileover));

    /* If everything were to stay, nothing would be found. */
    if (filereact && execreact && (anonreact || uvm_swapisfull()))
        anonreact = filereact = execreact = false;
    /*
     * Where no page can go, all that a look at it does is to take its mappings away. And when
     * hardly any are left, those who still run need them.
     */
    if (uvm_swapisfull() || !uvm_reclaimable())
        anonreact = true;

    pdpol_scanstate.anonreact = anonreact;
    pdpol_scanstate.filereact = filereact;
    pdpol_scanstate.execreact = execreact;
}

void uvmpdpol_scaninit()
{
    mutex_guard guard(pdpol_state.lock);
    pdpol_scanstate.victims = 0;
    pdpol_scanstate.marker = {};
    pdpol_scanstate.marker.flags = PG_MARKER;
    pdpol_state.inactive.push_front(&pdpol_scanstate.marker);
}

void uvmpdpol_scanfini()
{
    mutex_guard guard(pdpol_state.lock);
    pdpol_state.inactive.remove(&pdpol_scanstate.marker);
}

/* The counter of what is kept when the page is of a kind that stays; else null. */
static evcnt *protected_kind(const vm_page *pg)
{
    uvm_object *uobj = pg->uobject;

    if (uobj && uobj->pgops == &uvm_vnodeops) {
        if (uvn_text_p(uobj))
            return pdpol_scanstate.execreact ? &pdpol_state.reactexec : nullptr;
        return pdpol_scanstate.filereact ? &pdpol_state.reactfile : nullptr;
    }
    if (pg->uanon || (uobj && uobj->pgops == &aobj_pager))
        return pdpol_scanstate.anonreact ? &pdpol_state.reactanon : nullptr;
    return nullptr;
}

/*
 * Move the marker past the next page of the queue, and lock that page. Pages with a request come
 * first to where they belong. False at the end.
 */
static bool advance_marker(page_queue &queue, vm_page *marker, vm_page **next)
    REQUIRES(pdpol_state.lock) TRY_ACQUIRES(true, (*next)->interlock)
{
    while (vm_page *pg = page_queue::next(marker)) {
        KASSERT((pg->flags & PG_MARKER) == 0);
        mutex_enter(&pg->interlock);
        if (!realize_locked(pg)) {
            queue.remove(marker);
            queue.insert_after(pg, marker);
            *next = pg;
            return true;
        }
        mutex_exit(&pg->interlock);
    }
    return false;
}

/*
 * Lock the owner of a page, instead of the page. Null: the page may have left the queues meanwhile.
 */
static krwlock *lock_owner(vm_page *pg) LETS_GO(pdpol_state.lock) RELEASES(pg->interlock)
{
    mutex_exit(&pdpol_state.lock);
    krwlock *lock = uvmpd_trylockowner(pg);
    mutex_enter(&pdpol_state.lock);
    if (lock && (pg->wire_count != 0 || !uvmpdpol_pageisqueued_p(pg))) {
        uvmpd_unlockowner(lock);
        return nullptr;
    }
    return lock;
}

vm_page *uvmpdpol_selectvictim(krwlock **owner_lock)
{
    vm_page *pg;

    /* A sweep lasts as long as others take what it frees, and meanwhile another kind may grow. */
    if (pdpol_scanstate.victims++ % 16 == 0)
        find_kinds_that_stay();
    mutex_guard guard(pdpol_state.lock);
    while (advance_marker(pdpol_state.inactive, &pdpol_scanstate.marker, &pg)) {
        uvmexp.scans++;
        if (evcnt *kept = protected_kind(pg)) {
            activate_locked(pg);
            mutex_exit(&pg->interlock);
            kept->ev_count++;
            continue;
        }
        krwlock *lock = lock_owner(pg);
        if (!lock)
            continue;
        if (!pmap_is_referenced(pg)) {
            *owner_lock = lock;
            return pg;
        }
        /* Used since it was deactivated: a second chance. */
        mutex_enter(&pg->interlock);
        activate_locked(pg);
        mutex_exit(&pg->interlock);
        uvmexp.reactivate++;
        uvmpd_unlockowner(lock);
    }
    return nullptr;
}

void uvmpdpol_balancequeue(int swap_shortage)
{
    vm_page marker = {};
    marker.flags = PG_MARKER;

    mutex_guard guard(pdpol_state.lock);
    pdpol_state.active.push_front(&marker);
    for (;;) {
        int inactive_shortage = pdpol_state.s_inactarg - pdpol_state.s_inactive;
        if (inactive_shortage <= 0 && swap_shortage <= 0)
            break;
        vm_page *pg;
        if (!advance_marker(pdpol_state.active, &marker, &pg))
            break;
        krwlock *lock = lock_owner(pg);
        if (!lock)
            continue;

        /* What is in memory and in use can do without its copy in swap. */
        if (swap_shortage > 0 && (pg->flags & (PG_ANON | PG_AOBJ)) && !(pg->flags & PG_BUSY) &&
            uvmpd_dropswap(pg))
            swap_shortage--;
        if (inactive_shortage > 0) {
            pmap_clear_reference(pg);
            mutex_enter(&pg->interlock);
            deactivate_locked(pg);
            mutex_exit(&pg->interlock);
            uvmexp.deactivate++;
        }
        uvmpd_unlockowner(lock);
    }
    pdpol_state.active.remove(&marker);
}

/* Start-up and tuning. */

static int check_minimum(uvm_pctparam *changed, int value)
{
    int sum = pdpol_state.anonmin.pct + pdpol_state.filemin.pct + pdpol_state.execmin.pct;
    return sum - changed->pct + value > MINIMUMS_MAX ? EINVAL : 0;
}

void uvmpdpol_init()
{
    uvm_pctparam_init(&pdpol_state.anonmin, 10, check_minimum);
    uvm_pctparam_init(&pdpol_state.filemin, 10, check_minimum);
    uvm_pctparam_init(&pdpol_state.execmin, 5, check_minimum);
    uvm_pctparam_init(&pdpol_state.anonmax, 80, nullptr);
    uvm_pctparam_init(&pdpol_state.filemax, 50, nullptr);
    uvm_pctparam_init(&pdpol_state.execmax, 30, nullptr);
    uvm_pctparam_init(&pdpol_state.inactivepct, 33, nullptr);

    auto attach = [](evcnt *counter, const char *name) {
        evcnt_attach_dynamic(counter, EVCNT_TYPE_MISC, nullptr, "pdpolicy", name);
    };
    attach(&pdpol_state.reactanon, "reactanon");
    attach(&pdpol_state.reactfile, "reactfile");
    attach(&pdpol_state.reactexec, "reactexec");
}

void uvmpdpol_init_cpu(uvm_cpu *ucpu)
{
    ucpu->pdqtime = getticks();
}

void uvmpdpol_reinit() {}

void uvmpdpol_sysctlsetup()
{
    uvm_pctparam_createsysctlnode(&pdpol_state.anonmin, "anonmin", nullptr);
    uvm_pctparam_createsysctlnode(&pdpol_state.filemin, "filemin", nullptr);
    uvm_pctparam_createsysctlnode(&pdpol_state.execmin, "execmin", nullptr);
    uvm_pctparam_createsysctlnode(&pdpol_state.anonmax, "anonmax", nullptr);
    uvm_pctparam_createsysctlnode(&pdpol_state.filemax, "filemax", nullptr);
    uvm_pctparam_createsysctlnode(&pdpol_state.execmax, "execmax", nullptr);
    uvm_pctparam_createsysctlnode(&pdpol_state.inactivepct, "inactivepct", nullptr);
}
