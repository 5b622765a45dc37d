/*
 * Keeps a list of address ranges for each process and tells where a thread interrupted inside one
 * has to resume. sys_rasctl() adds and removes ranges, ras_fork() copies them to a child, and
 * ras_lookup() searches them without the lock. Hence an entry is filled in before it is linked,
 * and freed only after ras_sync().
 */
#include "kern/thread/ras.h"
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/base/vm_param.h"
#include "kern/cpu/cpu.h"
#include "kern/cpu/xcall.h"
#include "kern/process/proc.h"
#include "kern/sched/preempt.h"
#include "kern/thread/head.h"
#include "kern/thread/syscalls.h"
#include "machine/atomic.h"
#include <utility>

struct ras {
    ras *ras_next;
    vaddr_t ras_startaddr;
    vaddr_t ras_endaddr;
};

static constexpr unsigned ras_per_proc = 16;

vaddr_t ras_lookup(proc *p, vaddr_t address)
{
    vaddr_t start = RAS_NOWHERE;

    kpreempt_disable();
    for (const ras *rp = p->p_raslist; rp; rp = rp->ras_next) {
        // An address at the start needs no change, and the end lies outside. For 0x1000 to 0x1008,
        // 0x1004 gives 0x1000, while 0x1000 and 0x1008 give RAS_NOWHERE.
        if (rp->ras_startaddr < address && address < rp->ras_endaddr) {
            start = rp->ras_startaddr;
            break;
        }
    }
    kpreempt_enable();
    return start;
}

/* Wait until nobody can be looking at the list as it was. */
static void ras_sync()
{
    // With one thread or one CPU, nobody else can be in the middle of a lookup.
    if (curproc()->p_nlwps > 1 && ncpu > 1)
        xc_barrier(0);
}

int ras_fork(proc *parent, proc *child)
{
    if (!parent->p_raslist)
        return 0;

    mutex_guard guard(parent->p_auxlock);
    // The copy comes out in reverse order, which does not matter as ranges do not overlap.
    for (const ras *rp = parent->p_raslist; rp; rp = rp->ras_next) {
        auto *copy = kmem_new<ras>();
        *copy = {child->p_raslist, rp->ras_startaddr, rp->ras_endaddr};
        child->p_raslist = copy;
    }
    return 0;
}

int ras_purgeall()
{
    proc *p = curproc();

    if (!p->p_raslist)
        return 0;
    mutex_guard guard(p->p_auxlock);
    ras *rp = std::exchange(p->p_raslist, nullptr);
    ras_sync();
    // The next pointer is read before its entry is deleted.
    while (rp)
        kmem_delete(std::exchange(rp, rp->ras_next));
    return 0;
}

static int check_room(const proc *p, const ras &wanted) REQUIRES(p->p_auxlock)
{
    unsigned count = 0;

    // The sixteenth entry found means that the list is full. Ranges that merely touch, such as one
    // ending and one starting at 0x1008, do not overlap.
    for (const ras *rp = p->p_raslist; rp; rp = rp->ras_next) {
        if (++count >= ras_per_proc)
            return EINVAL;
        if (wanted.ras_startaddr < rp->ras_endaddr && rp->ras_startaddr < wanted.ras_endaddr)
            return EEXIST;
    }
    return 0;
}

static int ras_install(proc *p, vaddr_t address, vsize_t length)
{
    // Written as a subtraction because address + length could wrap round; the test before it keeps
    // the difference from doing so.
    if (length == 0 || address > VM_MAXUSER_ADDRESS || length > VM_MAXUSER_ADDRESS - address)
        return EINVAL;

    auto *fresh = kmem_new<ras>();
    *fresh = {nullptr, address, address + length};

    mutex_enter(&p->p_auxlock);
    const int error = check_room(p, *fresh);
    if (error == 0) {
        fresh->ras_next = p->p_raslist;
        // A lookup on another CPU must not see the pointer before the fields of the entry.
        membar_producer();
        p->p_raslist = fresh;
    }
    mutex_exit(&p->p_auxlock);
    if (error)
        kmem_delete(fresh);
    return error;
}

static int ras_purge(proc *p, vaddr_t address, vsize_t length)
{
    mutex_guard guard(p->p_auxlock);

    // Only an exact match is removed. The entry keeps its own ras_next, so a lookup standing on it
    // can still go on.
    for (ras **link = &p->p_raslist; ras *rp = *link; link = &rp->ras_next) {
        if (rp->ras_startaddr != address || rp->ras_endaddr != address + length)
            continue;
        *link = rp->ras_next;
        ras_sync();
        kmem_delete(rp);
        return 0;
    }
    return ESRCH;
}

int sys_rasctl(lwp *l, const sys_rasctl_args *uap, register_t *)
{
    switch (uap->op) {
    case RAS_INSTALL:
        return ras_install(proc_of(l), uap->addr.address(), uap->len);
    case RAS_PURGE:
        return ras_purge(proc_of(l), uap->addr.address(), uap->len);
    case RAS_PURGE_ALL:
        return ras_purgeall();
    default:
        return EINVAL;
    }
}
