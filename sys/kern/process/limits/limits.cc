/*
 * Shares, copies and changes the records that hold the limits of processes. A change goes through
 * dosetrlimit: it checks the request, asks kauth, gives the process a record of its own, applies
 * side effects such as the protection of the stack, and stores the limit only if the old one still
 * holds; otherwise it starts again. Records are counted, and a private one keeps the record it
 * replaced until it is freed itself, so that readers without a lock never see freed memory.
 */
#include "kern/process/limits/limits.h"
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/alloc/pool.h"
#include "kern/auth/kauth.h"
#include "kern/process/life/fork.h"
#include "kern/process/proc.h"
#include "kern/process/syscalls.h"
#include "kern/thread/head.h"
#include "kern/thread/life.h"
#include "lib/libkern/string.h"
#include "machine/atomic.h"
#include "machine/copy.h"
#include "uvm/map/map.h"
#include <utility>

constinit unsigned maxfiles = 1772;
constinit char defcorename[1024] = "%n.core";

static constinit pool_cache_of<plimit> *plimit_cache = nullptr;

void limits_init()
{
    plimit_cache = pool_cache_init<plimit>({.name = "plimitpl"});
}

// The default name is a static array and must not reach the allocator; null means that no room was
// taken.
static void free_corename(char *name, std::size_t size)
{
    if (name && name != defcorename)
        kmem_free_array(name, size);
}

/* The room is taken without the lock, so the name may have changed its size meanwhile. */
static void copy_corename(plimit *from, plimit *to)
{
    char *room = nullptr;
    std::size_t size = 0;

    mutex_enter(&from->pl_lock);
    // If 7 bytes were allocated and the name has 12 by the time the lock is back, the room is
    // thrown away and 12 are taken. If the name became the default one meanwhile, the loop ends
    // and the unused room is freed at the end.
    while (from->pl_corename != defcorename && from->pl_cnlen != size) {
        const std::size_t wanted = from->pl_cnlen;
        mutex_exit(&from->pl_lock);
        free_corename(room, size);
        room = kmem_alloc_array<char>(wanted);
        size = wanted;
        mutex_enter(&from->pl_lock);
    }
    if (from->pl_corename != defcorename) {
        memcpy(room, from->pl_corename, size);
        to->pl_corename = room;
        to->pl_cnlen = size;
        room = nullptr;
    }
    mutex_exit(&from->pl_lock);
    free_corename(room, size);
}

plimit *lim_copy(plimit *lim)
{
    plimit *copy = pool_cache_get(plimit_cache, PR_WAITOK);

    *copy = {.pl_corename = defcorename, .pl_refcnt = 1};
    mutex_init(&copy->pl_lock, MUTEX_DEFAULT, IPL_NONE);
    // Under the lock the soft and the hard half of each limit are copied as a pair that belongs
    // together.
    mutex_enter(&lim->pl_lock);
    memcpy(copy->pl_rlimit, lim->pl_rlimit, sizeof(copy->pl_rlimit));
    mutex_exit(&lim->pl_lock);
    if (read_unlocked(lim->pl_corename) != defcorename) /* mostly; else it is looked at again */
        copy_corename(lim, copy);
    return copy;
}

void lim_addref(plimit *lim)
{
    atomic_inc_uint(&lim->pl_refcnt);
}

void lim_free(plimit *lim) HAS_IT_ALONE
{
    // A private record owns a reference to the one it replaced, so freeing the first may free the
    // next one in turn.
    while (lim) {
        // What this thread wrote to the record is visible before its reference goes, and whoever
        // drops the last one sees all such writes before freeing.
        membar_release();
        if (atomic_dec_uint_nv(&lim->pl_refcnt) > 0)
            return;
        membar_acquire();
        plimit *replaced = lim->pl_sv_limit;
        free_corename(lim->pl_corename, lim->pl_cnlen);
        mutex_destroy(&lim->pl_lock);
        pool_cache_put(plimit_cache, lim);
        lim = replaced;
    }
}

void lim_privatise(proc *p)
{
    plimit *lim = p->p_limit;

    // A private record never becomes shared again, so this needs no lock. Only the change from
    // shared to private is checked again under p_lock.
    if (lim->pl_writeable)
        return;
    plimit *own = lim_copy(lim);

    mutex_enter(p->p_lock);
    if (p->p_limit->pl_writeable) {
        /* Another thread was faster. */
        mutex_exit(p->p_lock);
        lim_free(own);
        return;
    }
    // The process's reference to the shared record passes to the new one, so the count stays as it
    // is. Somebody who fetched the old pointer without a lock can go on reading.
    own->pl_sv_limit = p->p_limit;
    own->pl_writeable = true;
    // The record must be complete for other processors before they can find it through `p_limit`.
    membar_producer();
    p->p_limit = own;
    mutex_exit(p->p_lock);
}

void lim_setcorename(proc *p, char *name, std::size_t length)
{
    lim_privatise(p);
    plimit *lim = p->p_limit;

    mutex_enter(&lim->pl_lock);
    char *old = std::exchange(lim->pl_corename, name);
    const std::size_t old_length = std::exchange(lim->pl_cnlen, length);
    mutex_exit(&lim->pl_lock);
    free_corename(old, old_length);
}

/* The whole region was mapped when the program started; its limit is how much of it is usable. */
static int set_stack_limit(proc *p, const rlimit &old, rlimit *wanted)
{
    vmspace *vm = p->p_vmspace;

    wanted->rlim_cur = round_page(wanted->rlim_cur);
    wanted->rlim_max = round_page(wanted->rlim_max);
    // The stack cannot be made smaller than the pages it already has.
    if (atop(wanted->rlim_cur) < vm->vm_stackpages)
        return EINVAL;
    // An unlimited old value counts as maxsmap, as no more than that was ever made usable.
    const vsize_t before = old.rlim_cur < maxsmap ? old.rlim_cur : maxsmap;
    const vsize_t now = wanted->rlim_cur;
    const vaddr_t top = vm->vm_stacktop;
    if (now == before)
        return 0;
    {
        const mutex_guard guard(proc_lock);
        if (has_lent_memory(*p))
            return 0; /* the stack is the parent's, and the limit for the next program */
    }
    // The stack grows down from `top`. Going from 2 MiB to 4 MiB opens the range from top - 4 MiB
    // to top - 2 MiB; going back closes the same range.
    if (now > before)
        return uvm_map_protect(&vm->vm_map_, top - now, top - before, VM_PROT_READ | VM_PROT_WRITE,
                               false);
    return uvm_map_protect(&vm->vm_map_, top - before, top - now, VM_PROT_NONE, false);
}

// Asking for too much is no error: RLIM_INFINITY becomes the maximum. A soft limit that was not
// above the hard one is not above it afterwards either.
static void clamp(rlimit *wanted, std::uint64_t maximum)
{
    if (wanted->rlim_cur > maximum)
        wanted->rlim_cur = maximum;
    if (wanted->rlim_max > maximum)
        wanted->rlim_max = maximum;
}

/* What the limit means for the process, before it holds. */
static int prepare_limit(proc *p, int which, const rlimit &old, rlimit *wanted)
{
    switch (which) {
    case RLIMIT_CPU: {
        mutex_guard guard(*p->p_lock);
        p->p_xcputime = 0; /* the warnings start again */
        break;
    }
    case RLIMIT_DATA:
        clamp(wanted, maxdmap);
        break;
    case RLIMIT_STACK:
        clamp(wanted, maxsmap);
        return set_stack_limit(p, old, wanted);
    case RLIMIT_NPROC:
        clamp(wanted, maxproc);
        break;
    case RLIMIT_NOFILE:
        // With 1772 files in all, one process may have 1772 - 221 = 1551.
        clamp(wanted, most_open_files());
        break;
    case RLIMIT_NTHR:
        clamp(wanted, maxlwp);
        break;
    }
    return 0;
}

static bool is_same(const rlimit &a, const rlimit &b)
{
    return a.rlim_cur == b.rlim_cur && a.rlim_max == b.rlim_max;
}

/* False: somebody else was faster, and `*old` is what holds now. */
static bool replace_limit(plimit *lim, int which, rlimit *old, const rlimit &wanted)
{
    mutex_guard guard(lim->pl_lock);
    rlimit &limit = lim->pl_rlimit[which];

    if (!is_same(limit, *old)) {
        *old = limit;
        return false;
    }
    limit = wanted;
    return true;
}

int dosetrlimit(lwp *l, proc *p, int which, rlimit *wanted, limit_half half)
{
    // As unsigned, a negative number is too large as well.
    if (unsigned(which) >= RLIM_NLIMITS)
        return EINVAL;
    rlimit old = p->p_limit->pl_rlimit[which];
    for (;;) {
        // The half that is not asked for is filled in on each pass, as `old` may have changed. A
        // soft limit of 50 that was fine under a hard one of 1000 fails once that has become 20.
        if (half == limit_half::soft)
            wanted->rlim_max = old.rlim_max;
        if (half == limit_half::hard)
            wanted->rlim_cur = old.rlim_cur;
        if (wanted->rlim_cur > wanted->rlim_max)
            return EINVAL;
        if (is_same(*wanted, old))
            return 0;
        int error = kauth_authorize_process(cred_of(l), KAUTH_PROCESS_RLIMIT, p,
                                            KAUTH_ARG(KAUTH_REQ_PROCESS_RLIMIT_SET), wanted,
                                            KAUTH_ARG(which));
        // After an error the old value is written over itself below, which only tests whether it
        // still holds. If it does not, the refusal was based on a limit that is gone, and all is
        // decided again.
        if (error == 0) {
            lim_privatise(p);
            error = prepare_limit(p, which, old, wanted);
        }
        /* What was decided against the old limit may not be right against another. */
        if (replace_limit(p->p_limit, which, &old, error ? old : *wanted))
            return error;
    }
}

int sys_getrlimit(lwp *l, const sys_getrlimit_args *uap, register_t *)
{
    proc *p = proc_of(l);

    if (unsigned(uap->which) >= RLIM_NLIMITS)
        return EINVAL;
    // The limit is copied out of the record first, so that p_lock is not held while user memory is
    // touched.
    mutex_enter(p->p_lock);
    const rlimit limit = p->p_limit->pl_rlimit[uap->which];
    mutex_exit(p->p_lock);
    return copyout(limit, uap->rlp);
}

int sys_setrlimit(lwp *l, const sys_setrlimit_args *uap, register_t *)
{
    rlimit limit;

    if (int error = copyin(uap->rlp, &limit))
        return error;
    return dosetrlimit(l, proc_of(l), uap->which, &limit);
}
