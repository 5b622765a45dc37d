/*
 * Waiting for children. `p_nstopchild` counts those that have something to tell, so the list of
 * children is only searched for one when there is one; they stand first in it after their exit.
 */
#include "abi/wait.h"
#include "abi/errno.h"
#include "abi/signal.h"
#include "kern/auth/kauth.h"
#include "kern/process/life/exit.h"
#include "kern/process/life/pidtable.h"
#include "kern/process/limits/pstats.h"
#include "kern/process/proc.h"
#include "kern/process/syscalls.h"
#include "kern/sync/condvar.h"
#include "kern/thread/head.h"
#include "lib/libkern/list.h"
#include "lib/libkern/string.h"
#include "machine/copy.h"
#include <initializer_list>

static constexpr int WSTATES = WEXITED | WSTOPPED | WCONTINUED | WTRAPPED;
static constexpr int WOPTIONS = WNOHANG | WALTSIG | WALLSIG | WSTATES | WNOWAIT | WNOZOMBIE;

// What is asked for, once do_sys_waitid has turned an id of 0 into the caller's own process group.
struct wait_request {
    int idtype;
    int id;
    int options;
};

enum class match { no, yes, only }; /* `only`: no other child can match */

static match wait_matches(const proc *p, const wait_request &r) REQUIRES(proc_lock)
{
    bool same;

    switch (r.idtype) {
    case P_ALL:
        same = true;
        break;
    case P_PID:
        return p->p_pid == r.id ? match::only : match::no;
    case P_PGID:
        same = p->p_pgrp->pg_id == r.id;
        break;
    case P_SID:
        same = p->p_pgrp->pg_session->s_sid == r.id;
        break;
    case P_UID:
        same = kauth_cred_geteuid(p->p_cred) == uid_t(r.id);
        break;
    case P_GID:
        same = kauth_cred_getegid(p->p_cred) == gid_t(r.id);
        break;
    // An unknown idtype is no error of its own: it matches no child, so the wait ends with ECHILD.
    default:
        same = false;
    }
    return same ? match::yes : match::no;
}

/* Children that do not end with SIGCHLD are asked for separately. */
static bool wants_exit_signal(const proc *p, int options)
{
    if (options & WALLSIG)
        return true;
    // A traced child counts as usual whatever its exit signal is, as its debugger is told with
    // SIGCHLD. WALTSIG turns the test round: an untraced child with exit signal 0 is found with
    // WALTSIG or WALLSIG, but not without them.
    const bool usual = (p->p_slflag & PSL_TRACED) || p->p_exitsig == SIGCHLD;
    return usual == ((options & WALTSIG) == 0);
}

// A stopped child is counted only while `p_waited` is 0, so the mark and the count must change
// together under proc_lock. proc_reparent relies on that when it moves the count to another
// parent.
static void count_as_told(proc *parent, proc *child) REQUIRES(proc_lock)
{
    child->p_waited = 1;
    KASSERT(parent->p_nstopchild > 0);
    parent->p_nstopchild--;
}

/* The news of a child that the options ask for: a code, or 0. */
static int news_of(proc *parent, proc *child, int options) REQUIRES(proc_lock)
{
    const bool keep = options & WNOWAIT;

    // CLD_EXITED stands for any end here, also one by a signal or with a core dump; status_of and
    // describe_exit find out which it was.
    if (child->p_stat == SZOMB)
        return (options & WEXITED) && !(options & WNOZOMBIE) ? int{CLD_EXITED} : 0;

    // PS_CONTINUED is cleared when this is told, so a continued child is reported once, unless
    // WNOWAIT leaves the news for a later call.
    if ((options & WCONTINUED) && child->p_xsig == SIGCONT && (child->p_sflag & PS_CONTINUED)) {
        if (!keep) {
            mutex_guard guard(*child->p_lock);
            child->p_sflag &= ~PS_CONTINUED;
        }
        return CLD_CONTINUED;
    }
    if (child->p_stat != SSTOP || child->p_waited)
        return 0;
    // A stopped child that is traced is reported for WTRAPPED or WSTOPPED, any other only for
    // WSTOPPED.
    const bool traced = child->p_slflag & PSL_TRACED;
    if (!(traced && (options & WTRAPPED)) && !(options & WSTOPPED))
        return 0;
    if (!keep)
        count_as_told(parent, child);
    return traced ? CLD_TRAPPED : CLD_STOPPED;
}

struct found_child {
    proc *child;
    int code;   /* what it tells */
    bool exist; /* there are such children, if only silent ones */
    bool dying; /* one of them will be a zombie in a moment */
};

static found_child look_at_child(proc *parent, proc *child, const wait_request &r)
    REQUIRES(proc_lock)
{
    const match how = wait_matches(child, r);

    if (how == match::no || !wants_exit_signal(child, r.options))
        return {};
    // For a caller that does not ask for exits, a child that has ended does not exist. Otherwise
    // one who waits for stops and has only zombies left would sleep for good instead of getting
    // ECHILD.
    if (P_ZOMBIE(child) && (r.options & WEXITED) == 0)
        return {};
    // Continued children are not in `p_nstopchild`, so with WCONTINUED the child is looked at even
    // when the count is 0.
    const int code = parent->p_nstopchild != 0 || (r.options & WCONTINUED)
                         ? news_of(parent, child, r.options)
                         : 0;
    return {code ? child : nullptr, code, true, child->p_stat == SDEAD};
}

/* Is a child of ours that a debugger has taken among those that are asked for? */
static bool is_lent(const proc *parent, const wait_request &r) REQUIRES(proc_lock)
{
    // A lent child hangs in the debugger's list of children, and only `p_opptr` still names the
    // real parent. So all processes are searched, the ended ones too.
    for (auto *processes : {&allproc, &zombproc})
        for (const proc &p : *processes)
            if (p.p_opptr == parent && p.p_stat != SIDL && (p.p_flag & PK_MARKER) == 0 &&
                wait_matches(&p, r) != match::no)
                return true;
    return false;
}

static found_child wait_search_children(proc *parent, const wait_request &r) REQUIRES(proc_lock)
{
    found_child result = {};

    if (r.idtype == P_PID) {
        // The table finds processes of any parent, hence the comparison. A child that a debugger
        // has taken fails it as well, and is left to is_lent below.
        proc *child = proc_find_raw(r.id);
        if (child && child->p_stat != SIDL && child->p_pptr == parent)
            result = look_at_child(parent, child, r);
    } else {
        for (proc &child : parent->p_children) {
            const found_child found = look_at_child(parent, &child, r);
            if (found.child)
                return found;
            result.exist |= found.exist;
            result.dying |= found.dying;
            /* No child has news: that one exists is enough to know. */
            if (result.exist && parent->p_nstopchild == 0 && (r.options & WCONTINUED) == 0)
                break;
        }
    }
    // PSL_CHTRACED is set by mark_parent_of_traced, and spares parents that never lent a child the
    // walk through all processes. A lent child only makes the caller wait; its news goes to the
    // debugger.
    if (!result.exist && (parent->p_slflag & PSL_CHTRACED))
        result.exist = is_lent(parent, r);
    return result;
}

/* No error and no child: WNOHANG. */
static int wait_find_child(proc *parent, const wait_request &r, found_child *found)
    LETS_GO(proc_lock)
{
    // proc_lock is released during the sleep, so children may have come, gone or changed parents.
    // Nothing found earlier is kept: each wakeup starts a new search, which also gives ECHILD to a
    // waiter whose last child was disowned.
    for (;;) {
        *found = wait_search_children(parent, r);
        if (found->child)
            return 0;
        if (!found->exist)
            return ECHILD;
        // A child in SDEAD is already counted but cannot be collected yet. Even WNOHANG sleeps for
        // it, as otherwise the caller would hear that nothing has happened although the child has
        // ended.
        if ((r.options & WNOHANG) && !found->dying)
            return 0;
        if (int error = cv_wait_sig(&parent->p_waitcv, &proc_lock))
            return error;
    }
}

static void fill_siginfo(proc *p, int code, siginfo_data *info)
{
    auto &child = info->_reason._child;
    timeval user, system;

    if (code == CLD_EXITED) {
        describe_exit(p, info);
    } else {
        info->_signo = SIGCHLD;
        info->_code = code;
        child._status = p->p_xsig;
    }
    // calcru is called with p_lock held, here and in fill_usage; proc_lock, which the caller
    // holds, is taken before it.
    mutex_guard guard(*p->p_lock);
    calcru(p, &user, &system, nullptr, nullptr);
    child._pid = p->p_pid;
    child._uid = kauth_cred_geteuid(p->p_cred);
    child._utime = user.tv_sec;
    child._stime = system.tv_sec;
}

static void fill_usage(proc *p, wrusage *wru)
{
    mutex_guard guard(*p->p_lock);

    wru->wru_self = p->p_stats->p_ru;
    calcru(p, &wru->wru_self.ru_utime, &wru->wru_self.ru_stime, nullptr, nullptr);
    rulwps(p, &wru->wru_self);
    wru->wru_children = p->p_stats->p_cru;
}

static int status_of(const proc *p, int code)
{
    // An exit with 3 gives W_EXITCODE(3, 0). After a death by signal 9 the second argument is 9,
    // and W_CORE is added if a core was dumped.
    if (code == CLD_EXITED)
        return W_EXITCODE(p->p_xexit, p->p_xsig) | (p->p_sflag & PS_COREDUMP ? W_CORE : 0);
    return code == CLD_CONTINUED ? W_CONTINUED : W_STOPCODE(p->p_xsig);
}

int do_sys_waitid(int idtype, int id, int *pid, int *status, int options, wrusage *wru,
                  siginfo_t *si)
{
    // The results are cleared before anything can fail, so callers may use them after an error
    // too; a pid of 0 tells them that there is no child.
    proc *parent = curproc();
    found_child found;

    *pid = 0;
    *status = 0;
    if (wru)
        memset(wru, 0, sizeof(*wru));
    if (si)
        memset(si, 0, sizeof(*si));
    if ((options & ~WOPTIONS) || (options & WSTATES) == 0)
        return EINVAL;

    mutex_enter(&proc_lock);
    // The group is read under proc_lock, which is then held until the child's news has been
    // copied.
    if (id == 0 && (idtype == P_PID || idtype == P_PGID)) {
        idtype = P_PGID;
        id = parent->p_pgrp->pg_id;
    }
    const int error = wait_find_child(parent, {idtype, id, options}, &found);
    proc *child = found.child;
    // Either an error, or WNOHANG found children without news; then the error is 0.
    if (!child) {
        mutex_exit(&proc_lock);
        return error;
    }

    *pid = child->p_pid;
    *status = status_of(child, found.code);
    if (si)
        fill_siginfo(child, found.code, &si->_info);
    // Collecting comes last, because the status and the siginfo are read from the child and it is
    // gone afterwards. With WNOWAIT it stays a zombie that can be waited for again.
    if (found.code == CLD_EXITED && (options & WNOWAIT) == 0) {
        proc_free(child, wru); /* releases the lock */
        return 0;
    }
    if (wru)
        fill_usage(child, wru);
    mutex_exit(&proc_lock);
    return 0;
}

int do_sys_wait(int *pid, int *status, int options, rusage *ru)
{
    wrusage wru;
    int idtype = P_PID, id = *pid;

    // -1 means any child and -7 those of group 7. An id of 0 goes on as P_PID and becomes the
    // caller's own group in do_sys_waitid.
    if (id == -1) {
        idtype = P_ALL;
        id = 0;
    } else if (id < 0) {
        idtype = P_PGID;
        id = -unsigned(id); /* the lowest number stays what it is: no group */
    }
    const int error = do_sys_waitid(idtype, id, pid, status, options | WEXITED | WTRAPPED,
                                    ru ? &wru : nullptr, nullptr);
    // Without a child, `wru` is all zeros, so this is good after an error as well. The caller gets
    // the sum of what the child and the child's own children used.
    if (ru) {
        *ru = wru.wru_self;
        ruadd(ru, &wru.wru_children);
    }
    return error;
}

int sys___wait450(lwp *, const sys___wait450_args *uap, register_t *retval)
{
    int status, pid = uap->pid;
    rusage ru = {};
    int error = do_sys_wait(&pid, &status, uap->options, uap->rusage ? &ru : nullptr);

    *retval = pid;
    // An error, or WNOHANG without news: the caller's memory is left as it was.
    if (pid == 0)
        return error;
    if (uap->status)
        error = copyout(status, uap->status);
    if (uap->rusage && error == 0)
        error = copyout(ru, uap->rusage);
    return error;
}

int sys_wait6(lwp *, const sys_wait6_args *uap, register_t *retval)
{
    int status, pid;
    wrusage wru;
    siginfo_t si;
    int error = do_sys_waitid(uap->idtype, uap->id, &pid, &status, uap->options,
                              uap->wru ? &wru : nullptr, uap->info ? &si : nullptr);

    *retval = pid;
    // Unlike in sys___wait450, a WNOHANG call that finds no news copies its results too; they are
    // zeros then.
    if (uap->status && error == 0)
        error = copyout(status, uap->status);
    if (uap->wru && error == 0)
        error = copyout(wru, uap->wru);
    if (uap->info && error == 0)
        error = copyout(si, uap->info);
    return error;
}
