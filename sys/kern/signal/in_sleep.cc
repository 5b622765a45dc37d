#include "kern/signal/in_sleep.h"
#include "abi/errno.h"
#include "kern/signal/fate.h"
#include "kern/signal/signal.h"
#include "kern/signal/signal_impl.h"

/* Whether a system call that this signal interrupts is run again. */
static int interruption(const proc *p, int sig)
{
    return action_of(p, sig).sd_sigact.sa_flags & SA_RESTART ? ERESTART : EINTR;
}

/* A look without `p_lock`: the thread is locked, so what comes later finds it asleep. */
bool must_not_sleep(const lwp *l) UNCHECKED_LOCKS
{
    return next_fate(l) != fate::go_on;
}

static bool has_handler(const proc *p, int sig)
{
    return sigismember(&p->p_sigctx.ps_sigcatch, sig);
}

/* Which signal ends a sleep; 0: none, though there may be something to stop for. */
static int find_signal(lwp *l) REQUIRES(l->l_proc->p_lock)
{
    const int sig = sigispending(l, 0);
    return (sigprop[sig] & SIGP_STOP) && !has_handler(l->l_proc, sig) ? 0 : sig;
}

int signal_in_sleep(lwp *l)
{
    KASSERT(mutex_owned(l->l_proc->p_lock));
    const fate next = next_fate(l);
    if (next == fate::go_on)
        return 0;
    if (is_last(next))
        return EINTR;
    const int sig = find_signal(l);
    return sig == 0 ? ERESTART : interruption(l->l_proc, sig);
}

bool only_has_to_stop()
{
    lwp *l = curlwp;
    const mutex_guard guard(*l->l_proc->p_lock);
    return !is_last(next_fate(l)) && find_signal(l) == 0;
}

/* There may be no mutex. */
int stop_or_take_signal(kmutex *mtx) UNCHECKED_LOCKS
{
    lwp *l = curlwp;
    const proc *p = l->l_proc;

    if (mtx)
        mutex_exit(mtx);
    mutex_enter(p->p_lock);
    const int sig = issignal(l);
    const int error = is_last(next_fate(l)) ? EINTR : sig == 0 ? 0 : interruption(p, sig);
    mutex_exit(p->p_lock);
    if (mtx)
        mutex_enter(mtx);
    return error;
}

bool is_killed(lwp *l)
{
    constexpr unsigned KILLED = LW_WEXIT | LW_WCORE;
    const unsigned flags = l->l_flag;
    return (flags & KILLED) || ((flags & LW_PENDSIG) && sigispending(l, SIGKILL));
}

bool ends_at_once(const proc *p)
{
    return p->p_stat == SDYING &&
           (p->p_xsig == SIGKILL || sigismember(&p->p_sigpend.sp_set, SIGKILL));
}

/* For a scope, all signals wait but SIGKILL and those that stop the process. */
namespace
{

class deaf_thread
{
public:
    deaf_thread()
    {
        mutex_guard guard(*l_->l_proc->p_lock);
        before_ = l_->l_sigmask;

        sigset_t stops = stopsigmask, all = {{~0u, ~0u, ~0u, ~0u}};
        sigminusset(&before_, &stops);
        sigminusset(&l_->l_proc->p_sigctx.ps_sigcatch, &stops);
        sigminusset(&stops, &all);
        sigdelset(&all, SIGKILL);
        l_->l_sigmask = all;
        offer_to_other_threads(l_);
    }
    ~deaf_thread()
    {
        mutex_guard guard(*l_->l_proc->p_lock);
        l_->l_sigmask = before_;
        lwp_lock(l_);
        signotify(l_);
        lwp_unlock(l_);
    }
    deaf_thread(const deaf_thread &) = delete;
    deaf_thread &operator=(const deaf_thread &) = delete;

private:
    lwp *const l_ = curlwp;
    sigset_t before_;
};

} // namespace

bool cv_wait_unless_killed(kcondvar *cv, kmutex *mtx)
{
    lwp *l = curlwp;

    if (sigispending(l, 0) == 0)
        return stop_here(cv_wait_sig(cv, mtx), mtx) == 0 || !is_killed(l);
    if (is_killed(l))
        return false;
    /* A signal that stays pending would end each sleep at once. */
    deaf_thread guard;
    return stop_here(cv_wait_sig(cv, mtx), mtx) == 0 || !is_killed(l);
}

int try_unless_killed(int (*attempt)(void *argument), void *argument)
{
    deaf_thread guard;
    for (;;) {
        const int error = attempt(argument);
        if (error != EINTR || (stop_here(ERESTART) != 0 && is_killed(curlwp)))
            return error;
    }
}
