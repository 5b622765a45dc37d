/* Threads that are suspended and go on, and how many a user may have. */
#include "abi/errno.h"
#include "abi/lwp.h"
#include "kern/process/identity/uidinfo.h"
#include "kern/process/life/pidtable.h"
#include "kern/process/limits/limits.h"
#include "kern/process/syscalls.h"
#include "kern/sched/switch.h"
#include "kern/signal/signal.h"
#include "kern/test/processes.h"
#include "kern/test/threads.h"
#include "kern/thread/life.h"
#include "kern/thread/lwp.h"
#include "uvm/glue.h"
#include <initializer_list>

static constinit volatile unsigned rounds = 0; /* of the idle thread */

/* Sleep where signals and suspensions reach the thread, and do what they ask for. */
static void idle(void *)
{
    for (;;) {
        kpause("idle", true, 0, nullptr);
        lwp_userret(curlwp);
        rounds = rounds + 1;
    }
}

static int suspend(lwp *l)
{
    mutex_guard guard(*l->l_proc->p_lock);
    lwp_lock(l);
    return lwp_suspend(curlwp, l);
}

static void go_on(lwp *l)
{
    mutex_guard guard(*l->l_proc->p_lock);
    lwp_lock(l);
    lwp_continue(l);
}

static void signal_process(proc *p, int sig)
{
    mutex_guard guard(proc_lock);
    psignal(p, sig);
}

static bool reaches(const lwp *l, lwp_state state)
{
    return wait_until([=] { return l->l_stat == state; });
}

static void suspend_and_go_on()
{
    const pid_t pid = start_process(idle);
    mutex_enter(&proc_lock);
    proc *p = proc_find(pid);
    mutex_exit(&proc_lock);
    lwp *l = p->p_lwps.first();

    for (bool stopped : {false, true}) {
        KCHECK(reaches(l, LSSLEEP));
        if (stopped) {
            signal_process(p, SIGSTOP);
            KCHECK(reaches(l, LSSTOP));
        }
        const unsigned before = rounds;
        KCHECK_EQ(suspend(l), 0);
        if (stopped)
            signal_process(p, SIGCONT);
        KCHECK(reaches(l, LSSUSPENDED));
        KCHECK_EQ(suspend(l), 0);
        kpause("test", false, 5, nullptr);
        KCHECK_EQ(rounds, before);
        go_on(l);
        KCHECK(wait_until([before] { return rounds > before; }));
    }
    /* No thread has to go on before the process can be ended. */
    KCHECK(reaches(l, LSSLEEP));
    KCHECK_EQ(suspend(l), 0);
    KCHECK(reaches(l, LSSUSPENDED));
    signal_process(p, SIGKILL);
    KCHECK_EQ(wait_for(P_PID, pid).status, SIGKILL);
}

KTEST(a_suspended_thread_waits_until_it_may_go_on)
{
    run_process(suspend_and_go_on);
}

static int create_idle_thread()
{
    void *uarea = uvm_uarea_alloc();
    lwp *l;

    const int error =
        lwp_create(curlwp, curlwp->l_proc,
                   {.entry = {.function = idle}, .uarea = uarea, .flags = LWP_DETACHED}, &l);
    if (error)
        uvm_uarea_free(uarea);
    else
        lwp_start(l, 0);
    return error;
}

/* The first thread of a process is none of the two. */
static void create_too_many(void *identity)
{
    rlimit limit = {2, 100};
    const auto user = *static_cast<const sys_setuid_args *>(identity);

    KCHECK_EQ(dosetrlimit(curlwp, curlwp->l_proc, RLIMIT_NTHR, &limit), 0);
    KCHECK_EQ(sys_setuid(curlwp, &user, nullptr), 0);
    KCHECK_EQ(create_idle_thread(), 0);
    KCHECK_EQ(create_idle_thread(), 0);
    KCHECK_EQ(create_idle_thread(), user.uid == 0 ? 0 : EAGAIN);
    KCHECK_EQ(chglwpcnt(user.uid, 0), user.uid == 0 ? 3 : 2);
    end_process(0);
}

KTEST(only_the_superuser_has_more_threads_than_the_limit)
{
    run_process([] {
        for (sys_setuid_args user : {sys_setuid_args{1000}, sys_setuid_args{0}})
            KCHECK_EQ(wait_for(P_PID, start_process(create_too_many, &user)).status, 0);
    });
}
