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

static int create_thread(void (*function)(void *), lwp **l)
{
    void *uarea = uvm_uarea_alloc();

    const int error =
        lwp_create(curlwp, curlwp->l_proc,
                   {.entry = {.function = function}, .uarea = uarea, .flags = LWP_DETACHED}, l);
    if (error)
        uvm_uarea_free(uarea);
    return error;
}

static int create_idle_thread()
{
    lwp *l;

    const int error = create_thread(idle, &l);
    if (error == 0)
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
    lwp *gone;
    KREQUIRE(create_thread([](void *) { lwp_exit(curlwp); }, &gone) == 0);
    lwp_start(gone, 0);
    KCHECK(reaches(gone, LSZOMB)); /* and leaves its place */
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

static void change_real_user(uid_t uid)
{
    KCHECK_EQ(do_setresuid(curlwp, uid, uid_t(-1), uid_t(-1), 0), 0);
}

/* As sched_setparam() does, for all threads that there are. */
static void change_class(const proc *p, int sched_class) REQUIRES(p->p_lock)
{
    for (lwp &l : p->p_lwps) {
        lwp_lock(&l);
        l.l_class = sched_class;
        lwp_unlock(&l);
    }
}

static void create_and_look(void *)
{
    const proc *p = curproc();
    lwp *l;

    KREQUIRE(create_thread(idle, &l) == 0);
    {
        mutex_guard guard(*p->p_lock);
        KCHECK(l->l_cred == p->p_cred || (l->l_prflag & LPR_CRMOD));
        KCHECK_EQ(l->l_class, SCHED_FIFO);
    }
    lwp_exit(l); /* which never ran */
    lwp_exit(curlwp);
}

/*
 * The creator has to wait for each lock that it takes on its way. It gets one only when the next
 * is taken, so that the process can change in between.
 */
static void change_process_while_thread_is_created()
{
    proc *p = curproc();
    lwp *creator;

    KREQUIRE(create_thread(create_and_look, &creator) == 0);
    mutex_enter(&proc_lock);
    lwp_start(creator, 0);
    KCHECK(wait_until_asleep_on(creator, &proc_lock));
    change_real_user(1000);
    mutex_enter(p->p_lock);
    mutex_exit(&proc_lock);
    KCHECK(wait_until_asleep_on(creator, p->p_lock));
    change_class(p, SCHED_FIFO);
    const bool is_between = mutex_tryenter(&proc_lock); /* or the creator has both already */
    mutex_exit(p->p_lock);
    if (is_between) {
        KCHECK(wait_until_asleep_on(creator, &proc_lock));
        change_real_user(0);
        mutex_exit(&proc_lock);
    }
    KCHECK(wait_until([=] { return p->p_nlwps - p->p_nzlwps == 1; }));
    change_real_user(0);
    KCHECK_EQ(chglwpcnt(0, 0), p->p_nlwps - 1); /* the last zombie counts, too */
    KCHECK_EQ(chglwpcnt(1000, 0), 0);
}

KTEST(a_new_thread_is_like_the_others_of_its_process)
{
    run_process(change_process_while_thread_is_created);
}
