#include "kern/signal/in_sleep.h"
#include "abi/errno.h"
#include "kern/signal/signal.h"
#include "kern/signal/signal_impl.h"
#include "kern/thread/in_hand.h"
#include "kern/thread/life.h"

/* Whether a system call that this signal interrupts is run again. */
static int interruption(const proc *p, int sig)
{
    return action_of(p, sig).sd_sigact.sa_flags & SA_RESTART ? ERESTART : EINTR;
}

bool must_stop_later(const lwp *l)
{
    return is_stopping(l->l_proc) && has_something_in_hand(l);
}

/* Without stopping here: what would do that is seen to on the way to user mode. */
static int signal_with_something_in_hand(lwp *l) REQUIRES(l->l_proc->p_lock)
{
    const proc *p = l->l_proc;

    if (is_stopping(p))
        return ERESTART;
    const int sig = sigispending(l, 0);
    if (p->p_slflag & PSL_TRACED)
        return sig != 0 || p->p_xsig != 0 ? ERESTART : 0;
    if (sig == 0)
        return 0;
    if ((sigprop[sig] & SIGP_STOP) && !sigismember(&p->p_sigctx.ps_sigcatch, sig))
        return ERESTART;
    return interruption(p, sig);
}

int signal_in_sleep(lwp *l)
{
    KASSERT(mutex_owned(l->l_proc->p_lock));
    if (has_something_in_hand(l))
        return signal_with_something_in_hand(l);
    int sig = sigispending(l, 0);
    if (sig == 0 || (sigprop[sig] & SIGP_STOP))
        sig = issignal(l);
    return sig == 0 ? 0 : interruption(l->l_proc, sig);
}

bool is_killed(lwp *l)
{
    constexpr unsigned KILLED = LW_WEXIT | LW_WCORE;
    const unsigned flags = l->l_flag;
    return (flags & KILLED) || ((flags & LW_PENDSIG) && sigispending(l, SIGKILL));
}

/* For a scope, all signals but SIGKILL wait. */
namespace
{

class deaf_thread
{
public:
    deaf_thread()
    {
        sigset_t all = {{~0u, ~0u, ~0u, ~0u}};
        sigdelset(&all, SIGKILL);
        mutex_guard guard(*l_->l_proc->p_lock);
        before_ = l_->l_sigmask;
        l_->l_sigmask = all;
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

    if (cv_wait_sig(cv, mtx) == 0)
        return true;
    if (is_killed(l))
        return false;
    /* Some other signal, which stays pending and would end each further sleep at once. */
    deaf_thread guard;
    return cv_wait_sig(cv, mtx) == 0 || !is_killed(l);
}
