#include "uvm/page/victim.h"
#include "kern/auth/kauth.h"
#include "kern/base/printf.h"
#include "kern/process/identity/uidinfo.h"
#include "kern/process/life/fork.h"
#include "kern/process/life/pidtable.h"
#include "kern/process/proc.h"
#include "kern/sched/priorities.h"
#include "kern/signal/signal.h"
#include "kern/signal/sigset.h"
#include "kern/sync/sleepq.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/timer/ratecheck.h"
#include "lib/libkern/minmax.h"
#include "uvm/amap/amap.h"
#include "uvm/object/aobj.h"
#include "uvm/pmap/pmap.h"
#include "uvm/uvm.h"

/*
 * In ticks. If whoever has been told to end cannot, it is the turn of another process of his user,
 * and much later of another user.
 */
static constexpr unsigned PATIENCE = 50, PATIENCE_WITH_USER = 500;

/* As urgent as those who were woken with memory for them, but for the kernel's own threads. */
static constexpr int PRIORITY = PRI_KTHREAD - 1;

/* In bytes: the anon's part of its page. What is in swap takes no memory. */
static unsigned memory_of(const vm_anon &anon)
{
    return anon.an_page ? unsigned{PAGE_SIZE} / max(unsigned(anon.an_ref), 1u) : 0;
}

/* How often memory was counted. */
static constinit unsigned counts = 0;

/*
 * In bytes, for one who refers to the amap. There may be thousands, if a mapping was cut into
 * pieces. Whoever has the amap locked may be waiting for memory.
 */
static std::size_t part_of(vm_amap *amap) UNCHECKED_LOCKS
{
    if (amap->am_counted == counts)
        return amap->am_part;

    std::size_t bytes = std::size_t(amap->am_maxslot) * (sizeof(vm_anon *) + 2 * sizeof(int));

    if (const rw_try_guard<RW_READER> guard(*amap->am_lock); guard)
        for (int i = 0; i < amap->am_nused; i++)
            bytes += memory_of(*amap->am_anon[amap->am_usedlist[i]]);
    else
        bytes += ptoa(amap->am_nused);
    amap->am_counted = counts;
    return amap->am_part = bytes / unsigned(max(amap->am_ref, 1));
}

/* In bytes, without files. Of what several share, each has a part. */
static std::size_t memory_of(vm_map *map) REQUIRES_SHARED(map->lock)
{
    std::size_t bytes = 0;

    for (const vm_map_entry *entry = map->header.next; entry != &map->header; entry = entry->next) {
        const uvm_object *uobj = entry->object.uvm_obj;
        if (uobj && uobj->pgops == &aobj_pager)
            bytes += ptoa(uobj->uo_npages) / max(uobj->uo_refs, 1u);
        if (vm_amap *amap = entry->aref.ar_amap)
            bytes += part_of(amap);
    }
    return bytes;
}

/*
 * In pages. Whoever changes a map may be waiting for memory, and what it holds is only guessed. A
 * child that is being made gets as many entries.
 */
static unsigned pages_held(const proc &p) REQUIRES(proc_lock)
{
    /* Each thread has a page in the kernel. */
    std::size_t bytes = memory_of_descriptors(p.p_fd) + ptoa(p.p_nlwps);

    if (has_lent_memory(p))
        return unsigned(atop(bytes));
    vm_map *map = &p.p_vmspace->vm_map_;
    const std::size_t entries = std::size_t(read_unlocked(map->nentries)) * sizeof(vm_map_entry);
    bytes += ptoa(map->pmap->pm_uobject.uo_npages) + (has_unborn_child(&p) ? 2 * entries : entries);

    if (rw_tryenter(&map->lock, RW_READER)) {
        bytes += memory_of(map);
        rw_exit(&map->lock);
    } else {
        bytes += ptoa(pmap_resident_count(map->pmap));
    }
    return unsigned(atop(bytes));
}

static bool is_program(const proc &p)
{
    return !(p.p_flag & (PK_SYSTEM | PK_MARKER)) && &p != initproc && p.p_stat != SIDL;
}

/* The process still has all that it had, also if it was stopped on its way out. */
static bool is_whole(const proc &p)
{
    return p.p_stat == SSTOP || (p.p_stat == SACTIVE && !(p.p_sflag & PS_WEXIT));
}

static bool may_end(const proc &p)
{
    return is_whole(p) && !sigismember(&p.p_sigpend.sp_set, SIGKILL);
}

static uidinfo *owner_of(const proc &p)
{
    return uid_lookup(kauth_cred_getuid(p.p_cred));
}

/* Notes what each process holds, or held when it began to end, and each user by his. */
static void count_memory() REQUIRES(proc_lock)
{
    counts++;
    for (const proc &p : allproc)
        if (is_program(p))
            owner_of(p)->ui_pages = 0;
    for (proc &p : allproc) {
        if (!is_program(p))
            continue;
        mutex_guard guard(*p.p_lock); /* it keeps its memory and descriptors meanwhile */
        if (is_whole(p))
            p.p_pages = pages_held(p);
        owner_of(p)->ui_pages += p.p_pages;
    }
}

/* The superuser's programs belong to nobody else's work: each counts alone. */
static unsigned pages_of_owner(const proc &p) REQUIRES(proc_lock)
{
    const uidinfo *owner = owner_of(p);
    return owner->ui_uid == 0 ? p.p_pages : owner->ui_pages;
}

/* Others wait for whoever serves a volume: he comes last. */
static bool is_before(const proc &p, const proc &other) REQUIRES(proc_lock)
{
    if ((p.p_flag ^ other.p_flag) & PK_SERVES)
        return other.p_flag & PK_SERVES;
    const unsigned pages = pages_of_owner(p), others = pages_of_owner(other);
    if (pages != others)
        return pages > others;
    return may_end(p) != may_end(other) ? may_end(p) : p.p_pages > other.p_pages;
}

/* Who holds most, if that is an ordinary user. */
static constinit const uidinfo *greediest = nullptr;

/* By the thread's own credentials: another one may just be replacing those of the process. */
bool uvm_holds_most()
{
    return greediest && !(curlwp->l_flag & LW_SYSTEM) &&
           uid_lookup(kauth_cred_getuid(curlwp->l_cred)) == greediest;
}

/* As counted last. With `patience` it may be one that is about to end, if its user has no other. */
static proc *find_largest(bool patience) REQUIRES(proc_lock)
{
    proc *largest = nullptr;

    for (proc &p : allproc)
        if (is_program(p) && (patience || may_end(p)) && (!largest || is_before(p, *largest)))
            largest = &p;
    return largest;
}

static proc *count_and_find(bool patience) REQUIRES(proc_lock)
{
    count_memory();
    proc *largest = find_largest(patience);
    greediest = largest && owner_of(*largest)->ui_uid != 0 ? owner_of(*largest) : nullptr;
    return largest;
}

void uvm_find_greediest()
{
    static constinit unsigned found = 0, took = 0;
    const unsigned start = getticks();

    if (start - found < unsigned(hz) / 10 + 30 * took || !mutex_tryenter(&proc_lock))
        return;
    count_and_find(true);
    found = getticks();
    took = found - start;
    mutex_exit(&proc_lock);
}

void uvm_tell_victim(const lwp *l)
{
    static constinit message_limit limit = {};
    const proc *p = l->l_proc;

    if (!limit.allows())
        return;
    printf("UVM: pid %d.%d (%s), uid %d killed: out of swap\n", p->p_pid, l->l_lid, p->p_comm,
           l->l_cred ? int(kauth_cred_geteuid(l->l_cred)) : -1);
}

/*
 * All of its threads have to run for its memory to come back. The scheduler's next ticks take their
 * priority away again: by then others may have memory, but no processor.
 */
static void hurry_victim(proc *p)
{
    mutex_guard guard(*p->p_lock);

    for (lwp &l : p->p_lwps) {
        lwp_lock(&l);
        if (l.l_priority < PRIORITY)
            l.l_syncobj->sobj_changepri(&l, PRIORITY);
        lwp_unlock(&l);
    }
}

/*
 * With those who share its memory, which only comes back from the last one. But a server's child
 * may belong to a user before it has a program of its own: the server does not end for him.
 */
static void end_victim(const proc *p) REQUIRES(proc_lock)
{
    {
        mutex_guard guard(*p->p_lock); /* a thread may end meanwhile */
        if (const lwp *l = p->p_lwps.first())
            uvm_tell_victim(l);
    }
    for (proc &other : allproc)
        if (is_program(other) && other.p_vmspace == p->p_vmspace &&
            owner_of(other) == owner_of(*p)) {
            psignal(&other, SIGKILL);
            hurry_victim(&other);
        }
}

/* What comes back has to be worth the wait, so it may take several of a user; gives the last. */
static proc *end_enough(proc *largest) REQUIRES(proc_lock)
{
    const uidinfo *owner = owner_of(*largest);
    int pages = 0;

    for (proc *next = largest; next && owner_of(*next) == owner; next = find_largest(false)) {
        end_victim(next);
        largest = next;
        pages += int(next->p_pages);
        if (pages >= 4 * uvmexp.free_target || owner->ui_uid == 0)
            break;
    }
    return largest;
}

static bool is_copy(const proc &p, const proc &original) REQUIRES(proc_lock)
{
    return p.p_pptr == &original && owner_of(p) == owner_of(original) && !(p.p_flag & PK_SERVES) &&
           4 * p.p_pages >= 3 * original.p_pages;
}

/*
 * A database that saves itself by way of a copy goes on, and the copy ends. But if memory is short
 * again within a second, the original ends: it may always have other copies, which share all of it.
 */
static proc *copy_or_original(proc *original) REQUIRES(proc_lock)
{
    static constinit unsigned spared = 0;

    if (getticks() - spared < unsigned(hz))
        return original;
    for (proc &p : allproc)
        if (is_program(p) && may_end(p) && is_copy(p, *original)) {
            spared = getticks();
            return &p;
        }
    return original;
}

/* Some process is about to give back what it has, whoever ends it, though not for long yet. */
static bool memory_is_coming() REQUIRES(proc_lock)
{
    static constinit unsigned quiet = 0; /* when nobody was ending last */

    for (const proc &p : allproc)
        if (is_program(p) && !may_end(p))
            return getticks() - quiet < PATIENCE;
    quiet = getticks();
    return false;
}

/*
 * What the last user had may still get into pools, and out of them. So before it is another one's
 * turn, the page daemon looks a few times more.
 */
static bool is_turn_of(const uidinfo *owner)
{
    constexpr int LOOKS = 4;
    static constinit const uidinfo *last = nullptr;
    static constinit int looks = 0;

    if (owner != last && ++looks < LOOKS)
        return false;
    looks = 0;
    last = owner;
    return true;
}

bool uvm_choose_victim()
{
    static constinit pid_t last = 0;
    static constinit unsigned told = 0;

    /* Its owner may need memory, and never gets it while the page daemon waits here. */
    if (!mutex_tryenter(&proc_lock))
        return true;
    bool any = true;
    const unsigned ticks = getticks() - told;
    if (last != 0 && ticks < PATIENCE) {
        proc *p = proc_find_raw(last);
        if (p && p->p_stat != SZOMB && p->p_stat != SDEAD)
            hurry_victim(p);
        else
            last = 0; /* what it had may be in pools, which are drained until the next time */
    } else if (!memory_is_coming()) {
        proc *largest = count_and_find(ticks < PATIENCE_WITH_USER);
        any = largest;
        if (largest && may_end(*largest) && is_turn_of(owner_of(*largest))) {
            last = end_enough(copy_or_original(largest))->p_pid;
            told = getticks();
        }
    }
    mutex_exit(&proc_lock);
    return any;
}
