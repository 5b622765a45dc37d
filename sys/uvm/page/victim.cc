#include "uvm/page/victim.h"
#include "kern/auth/kauth.h"
#include "kern/base/printf.h"
#include "kern/process/life/pidtable.h"
#include "kern/process/proc.h"
#include "kern/signal/in_sleep.h"
#include "kern/signal/signal.h"
#include "kern/signal/sigset.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"
#include "lib/libkern/minmax.h"
#include "uvm/amap/amap.h"
#include "uvm/object/aobj.h"
#include "uvm/pmap/pmap.h"

/*
 * In seconds. Before it is another one's turn, whoever has been told to end gets some time; the
 * shorter one passes even if it is gone at once, for what it had to come back.
 */
static constexpr unsigned PATIENCE = 5, RETURN_TIME = 1;

/*
 * In pages. What is in swap counts, too; what several share, for each a part. The amaps are not
 * locked: whoever has one may be waiting for memory.
 */
static unsigned anonymous_pages(vm_map *map) REQUIRES_SHARED(map->lock)
{
    std::size_t bytes = 0;
    unsigned pages = 0;

    for (const vm_map_entry *entry = map->header.next; entry != &map->header; entry = entry->next) {
        const vm_amap *amap = entry->aref.ar_amap;
        const uvm_object *uobj = entry->object.uvm_obj;
        if (uobj && uobj->pgops == &aobj_pager)
            pages += unsigned(uobj->uo_npages) / max(uobj->uo_refs, 1u);
        if (!amap)
            continue;
        const auto share = unsigned(max(amap_refs(amap), 1));
        pages += unsigned(read_unlocked(amap->am_nused)) / share;
        bytes += std::size_t(read_unlocked(amap->am_maxslot)) *
                 (sizeof(vm_anon *) + 2 * sizeof(int)) / share;
    }
    return pages + unsigned(atop(bytes));
}

/* Whoever changes a map may be waiting for memory, and what it holds is then only guessed. */
static unsigned pages_held(const proc &p)
{
    vm_map *map = &p.p_vmspace->vm_map_;
    auto pages = unsigned(pmap_resident_count(map->pmap));

    if (rw_tryenter(&map->lock, RW_READER)) {
        pages = max(pages, anonymous_pages(map));
        rw_exit(&map->lock);
    }
    const std::size_t records = std::size_t(read_unlocked(map->nentries)) * sizeof(vm_map_entry);
    return pages + unsigned(atop(records + memory_of_descriptors(p.p_fd)));
}

static bool may_end(const proc &p)
{
    return !(p.p_flag & (PK_SYSTEM | PK_MARKER)) && p.p_pid > 1 && &p != initproc &&
           (p.p_stat == SACTIVE || p.p_stat == SSTOP) && !(p.p_sflag & PS_WEXIT) &&
           !sigismember(&p.p_sigpend.sp_set, SIGKILL);
}

static proc *find_largest() REQUIRES(proc_lock)
{
    proc *largest = nullptr;
    unsigned most = 0;

    for (proc &p : allproc) {
        if (p.p_flag & PK_MARKER)
            continue;
        mutex_guard guard(*p.p_lock); /* it keeps its memory and descriptors meanwhile */
        if (!may_end(p))
            continue;
        const unsigned pages = pages_held(p);
        if (pages >= most) {
            largest = &p;
            most = pages;
        }
    }
    return largest;
}

void uvm_tell_victim(const lwp *l)
{
    const proc *p = l->l_proc;

    printf("UVM: pid %d.%d (%s), uid %d killed: out of swap\n", p->p_pid, l->l_lid, p->p_comm,
           l->l_cred ? int(kauth_cred_geteuid(l->l_cred)) : -1);
}

/* So many ticks after it was told to end; 0 is nobody. */
static bool is_awaited(pid_t pid, unsigned ticks)
{
    if (pid == 0 || ticks > PATIENCE * unsigned(hz))
        return false;
    const proc *p = proc_find_raw(pid);
    return ticks < RETURN_TIME * unsigned(hz) || (p && p->p_stat != SZOMB && p->p_stat != SDEAD);
}

victim uvm_choose_victim()
{
    static constinit pid_t last = 0;
    static constinit unsigned told = 0;

    /* Its owner may need memory, and never gets it while the page daemon waits here. */
    if (!mutex_tryenter(&proc_lock))
        return victim::another;
    victim result = victim::another;
    if (!is_awaited(last, getticks() - told)) {
        proc *largest = find_largest();
        last = 0;
        if (!largest) {
            result = victim::none;
        } else if (largest == curproc()) {
            result = victim::current;
        } else {
            {
                mutex_guard guard(*largest->p_lock); /* a thread may end meanwhile */
                if (const lwp *l = largest->p_lwps.first())
                    uvm_tell_victim(l);
            }
            psignal(largest, SIGKILL);
        }
        if (largest) {
            last = largest->p_pid;
            told = getticks();
        }
    }
    mutex_exit(&proc_lock);
    return result;
}
