/* The processes that there are, for programs to see: kern.proc2, and kern.proc for older ones. */
#include "abi/errno.h"
#include "abi/procinfo.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/cred.h"
#include "kern/auth/kauth.h"
#include "kern/process/identity/pgrp.h"
#include "kern/process/life/hold.h"
#include "kern/process/report/describe.h"
#include "kern/sched/switch.h"
#include "kern/sysctl/sysctl.h"
#include "kern/time/clock/ticks.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include <climits>

namespace
{

// Space for either kind of record, so that one allocation serves both listings.
union process_record {
    kproc old;
    kproc2 usual;
};

/* A listing on its way out. */
struct process_listing {
    // The request stays the caller's. The fields from `count` on change while the walk goes on:
    // `to`, `room` and `count` with each record copied, `needed` with each process that matches.
    const sysctl_request *request;
    bool old;
    int what, which;
    std::size_t element; /* what the caller wants for each: more than the record, or less */
    int count;           /* records that the caller wants */
    bool expose;         /* kernel addresses */
    user_ptr<char> to;
    std::size_t room;
    std::size_t needed; /* for all that there are */
    process_record *record;
    unsigned since = getticks();
};

} // namespace

// Any value but 0 stops the walk, so this one must differ from the error numbers. sysctl_doeproc()
// turns it back into success.
static constexpr int LAST = -1; /* ends a walk that has found what it looks for */

// Expects a process in a session; list_process() has tested the group before.
static bool is_on_terminal(const proc *p, int which)
{
    const session *s = p->p_pgrp->pg_session;

    if (which == KERN_PROC_TTY_NONE)
        return !has_controlling_terminal(p);
    // The session still has its terminal but no vnode for it any more.
    if (which == KERN_PROC_TTY_REVOKED)
        return has_controlling_terminal(p) && !s->s_ttyvp;
    return has_controlling_terminal(p) &&
           session_terminal.describe(s->s_ttyp).device == dev_t(which);
}

// KERN_PROC_ALL has no case of its own and reaches the last line, which accepts the process.
static bool is_wanted(const process_listing &ls, const proc *p)
{
    const int which = ls.which;

    switch (ls.what) {
    case KERN_PROC_PID:
        return p->p_pid == which;
    case KERN_PROC_PGRP:
        return p->p_pgrp->pg_id == which;
    case KERN_PROC_SESSION:
        return p->p_pgrp->pg_session->s_sid == which;
    case KERN_PROC_TTY:
        return is_on_terminal(p, which);
    case KERN_PROC_UID:
        return kauth_cred_geteuid(p->p_cred) == uid_t(which);
    case KERN_PROC_RUID:
        return kauth_cred_getuid(p->p_cred) == uid_t(which);
    case KERN_PROC_GID:
        return kauth_cred_getegid(p->p_cred) == gid_t(which);
    case KERN_PROC_RGID:
        return kauth_cred_getgid(p->p_cred) == gid_t(which);
    }
    return true;
}

static void fill_record(const process_listing &ls, proc *p, bool ending)
    REQUIRES(p->p_lock, proc_lock)
{
    // The same record is used for one process after another, and the functions that fill it leave
    // fields out. Without this, data of the previous process or old kernel memory would reach the
    // caller.
    memset(ls.record, 0, sizeof(*ls.record));
    if (!ls.old) {
        fill_kproc2(p, &ls.record->usual, ending, ls.expose);
        return;
    }
    fill_proc_image(p, &ls.record->old.kp_proc, ls.expose);
    fill_eproc(p, &ls.record->old.kp_eproc, ending, ls.expose);
}

/*
 * Nothing keeps the process while its record is copied out: it need not wait for whoever looks at
 * it.
 */
static int list_process(process_listing &ls, proc *p, bool zombie) LETS_GO(proc_lock)
{
    const std::size_t size = ls.old ? sizeof(kproc) : sizeof(kproc2);
    // If a record does not fit, the walk goes on and just counts, so that `needed` comes out
    // right.
    const bool fits = ls.room >= ls.element && ls.count > 0;
    {
        mutex_guard guard(*p->p_lock);
        // A process that the caller may not see is passed over before it is counted, so the size
        // does not tell of it either.
        if (kauth_authorize_process(cred_of(curlwp), KAUTH_PROCESS_SEE, p,
                                    KAUTH_ARG(KAUTH_REQ_PROCESS_SEE_RECORD)) != 0)
            return 0;
        if (p->p_stat == SIDL || !p->p_pgrp || !is_wanted(ls, p))
            return 0;
        if (fits) {
            process_hold held;
            // A zombie is not held at all. If the hold on another process fails, that process is
            // ending, and its record is made without memory and threads.
            fill_record(ls, p, zombie || !held.take(p));
        }
    }
    ls.needed += ls.element;
    if (fits) {
        // Copying to user memory can fault and sleep, so the lock is let go. It is taken again
        // before any return, because the walk expects it held.
        mutex_exit(&proc_lock);
        // Copies the smaller of the two sizes but moves on by the caller's. With a record of 500
        // bytes and elements of 600, 500 are written and 100 are left untouched; with elements of
        // 300 the record is cut off.
        const int error = sysctl_copyout(ls.request->l, ls.record, ls.to, min(ls.element, size));
        preempt_after_tick(&ls.since);
        mutex_enter(&proc_lock);
        if (error)
            return error;
        ls.to += ls.element;
        ls.room -= ls.element;
        ls.count--;
    }
    // A pid belongs to one process, so the walk can end here.
    return ls.what == KERN_PROC_PID ? LAST : 0;
}

/* Zombies first: a process that ends meanwhile is in the listing only once. */
static int list_processes(process_listing &ls)
{
    const int error = proclist_foreach_call(
        &zombproc,
        [](proc *p, void *ls) LETS_GO(proc_lock) {
            return list_process(*static_cast<process_listing *>(ls), p, true);
        },
        &ls);
    // This also passes on LAST: a zombie found by its pid makes the second walk needless.
    if (error)
        return error;
    return proclist_foreach_call(
        &allproc,
        [](proc *p, void *ls) LETS_GO(proc_lock) {
            return list_process(*static_cast<process_listing *>(ls), p, false);
        },
        &ls);
}

/* What is asked for. EINVAL. */
static int read_name(const sysctl_request *r, process_listing *ls)
{
    const int *name = r->name;

    // The range test relies on KERN_PROC_ALL being the lowest and KERN_PROC_RGID the highest of
    // these numbers.
    if (r->namelen == 0 || name[0] < KERN_PROC_ALL || name[0] > KERN_PROC_RGID)
        return EINVAL;
    ls->what = name[0];
    if (r->namelen > 1)
        ls->which = name[1];
    // The older form has just the kind and, except for KERN_PROC_ALL, the value to match. Size and
    // count keep their defaults.
    if (ls->old)
        return r->namelen == (ls->what == KERN_PROC_ALL ? 1 : 2) ? 0 : EINVAL;
    // The newer form has four numbers: kind, value, size of an element and count. The size must be
    // positive, but a count of 0 is accepted and copies nothing.
    if (r->namelen != 4 || name[2] <= 0 || name[3] < 0)
        return EINVAL;
    ls->element = std::size_t(name[2]);
    ls->count = name[3];
    return 0;
}

int sysctl_doeproc(const sysctl_request *r, const sysctlnode *node)
{
    if (r->namelen == 1 && r->name[0] == CTL_QUERY)
        return sysctl_query(r, node);

    // Without a buffer the room is 0, so no record fits and the walk only adds up the size.
    const std::size_t size = r->oldp ? *r->oldlenp : 0;
    process_listing ls = {
        .request = r,
        .old = node->sysctl_num == KERN_PROC,
        .what = 0,
        .which = 0,
        .element = sizeof(kproc),
        .count = INT_MAX,
        .expose = get_expose_address(curproc()) != 0,
        .to = r->oldp,
        .room = size,
        .needed = 0,
        .record = nullptr,
    };
    if (int error = read_name(r, &ls))
        return error;
    const tree_unlocked open;
    ls.record = kmem_new<process_record>();
    const int error = list_processes(ls);
    // Freed before the error is looked at, so that no return leaks it.
    kmem_delete(ls.record);
    if (error && error != LAST)
        return error;

    if (!r->oldp) {
        *r->oldlenp = ls.needed + 5 * sizeof(kproc); /* some more may be started meanwhile */
        return 0;
    }
    *r->oldlenp = size - ls.room;
    // What fitted has been copied and its length reported even on ENOMEM. Three processes of 100
    // bytes with a buffer of 250 give a length of 200, and ENOMEM because 300 were needed. A count
    // that is too small has the same effect.
    return *r->oldlenp < ls.needed ? ENOMEM : 0;
}
