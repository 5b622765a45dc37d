#include "kern/thread/kthread.h"
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "kern/cpu/info.h"
#include "kern/process/proc.h"
#include "kern/sched/switch.h"
#include "kern/thread/life.h"
#include "kern/thread/lwp.h"
#include "uvm/glue.h"

static constinit kmutex kthread_lock = {};
static constinit kcondvar kthread_cv = {};       /* joins wait here */
static constinit lwp *kthread_jtarget = nullptr; /* the thread that is being joined */
static constinit unsigned kthread_joined = 0;    /* how often that was done */

void kthread_sysinit()
{
    mutex_init(&kthread_lock, MUTEX_DEFAULT, IPL_NONE);
    cv_init(&kthread_cv, "kthrwait");
    kthread_jtarget = nullptr;
}

/* To its own CPU for good. */
static void kthread_bind(lwp *l, cpu_info *ci) LETS_GO(l)
{
    if (ci != l->l_cpu) {
        lwp_unlock_to(l, ci->ci_schedstate.spc_lwplock);
        lwp_lock(l);
    }
    l->l_pflag |= LP_BOUND;
    l->l_cpu = ci;
}

int kthread_create(const kthread_setup &setup, lwp **created, const char *name, ...)
{
    const int flags = setup.flags;
    cpu_info *ci = setup.cpu;
    const bool time_sharing = flags & KTHREAD_TS;
    lwp *l;

    KASSERT_TEXT((flags & KTHREAD_INTR) == 0 || (flags & KTHREAD_MPSAFE) != 0,
                 "(flag & KTHREAD_INTR) == 0 || (flag & KTHREAD_MPSAFE) != 0");

    const bool from_cpu = (flags & (KTHREAD_IDLE | KTHREAD_INTR)) == KTHREAD_IDLE;
    void *uarea = uvm_uarea_system_alloc(from_cpu ? ci : nullptr);
    if (!uarea)
        return ENOMEM;
    int error = lwp_create(&lwp0, &proc0,
                           {.entry = {setup.function, setup.argument},
                            .uarea = uarea,
                            .flags = LWP_DETACHED,
                            .sched_class = time_sharing ? SCHED_OTHER : SCHED_RR},
                           &l);
    if (error) {
        uvm_uarea_system_free(uarea);
        return error;
    }
    if (name) {
        l->l_name = kmem_alloc_array<char>(LWP_NAME_SIZE);
        va_list arguments;
        va_start(arguments, name);
        vsnprintf(l->l_name, LWP_NAME_SIZE, name, arguments);
        va_end(arguments);
    }
    int priority = setup.priority;
    if (priority == PRI_NONE)
        priority = time_sharing ? PRI_USER_BEST : PRI_KTHREAD;

    mutex_guard guard(*proc0.p_lock);
    lwp_lock(l);
    if (priority != l->l_priority)
        l->l_syncobj->sobj_changepri(l, priority);
    if (ci)
        kthread_bind(l, ci);
    if (flags & KTHREAD_MUSTJOIN) {
        KASSERT(created);
        l->l_pflag |= LP_MUSTJOIN;
    }
    if (flags & KTHREAD_INTR)
        l->l_pflag |= LP_INTR;
    if ((flags & KTHREAD_MPSAFE) == 0)
        l->l_pflag &= ~LP_MPSAFE;

    /* Known to its creator before it can run. */
    if (created)
        *created = l;
    KASSERT(l->l_stat == LSIDL);
    if (flags & KTHREAD_IDLE)
        lwp_unlock(l);
    else
        setrunnable(l); /* unlocks it */
    return 0;
}

void kthread_exit(int code)
{
    lwp *l = curlwp;

    if (code != 0)
        printf("WARNING: kthread `%s' (%d) exits with status %d\n",
               l->l_name ? l->l_name : "unnamed", l->l_lid, code);

    if (l->l_pflag & LP_MUSTJOIN) {
        mutex_guard guard(kthread_lock);
        /* A wait channel a thread, or a crowd that ends would wake up as a whole for every join. */
        cv_init(&l->l_waitcv, "kthrwait");
        while (kthread_jtarget != l)
            cv_wait(&l->l_waitcv, &kthread_lock);
        kthread_jtarget = nullptr;
        kthread_joined++;
        cv_broadcast(&kthread_cv);
    }
    lwp_exit(l);
    panic("kthread_exit");
}

int kthread_join(lwp *l)
{
    KASSERT((l->l_flag & LW_SYSTEM) != 0);
    KASSERT((l->l_pflag & LP_MUSTJOIN) != 0);

    mutex_guard guard(kthread_lock);
    while (kthread_jtarget) {
        KASSERT(kthread_jtarget != curlwp);
        cv_wait(&kthread_cv, &kthread_lock);
    }
    kthread_jtarget = l;
    cv_signal(&l->l_waitcv);
    /* Another thread may get the same record, and be waited for, before this one here wakes. */
    for (const unsigned before = kthread_joined; kthread_joined == before;)
        cv_wait(&kthread_cv, &kthread_lock);
    return 0;
}

/* The unit itself is switched on by the first instruction that uses it. */
static unsigned set_fpu_use(unsigned use)
{
    lwp *l = curlwp;

    KASSERTMSG(!cpu_intr_p() && !cpu_softintr_p(), "%s is not allowed in interrupt context",
               "kthread_fpu");
    KASSERTMSG((l->l_flag & LW_SYSTEM) != 0, "%s is allowed only in kthreads", "kthread_fpu");
    lwp_lock(l);
    const unsigned before = l->l_flag & LW_SYSTEM_FPU;
    l->l_flag = (l->l_flag & ~LW_SYSTEM_FPU) | use;
    lwp_unlock(l);
    return before;
}

unsigned kthread_fpu_enter()
{
    return set_fpu_use(LW_SYSTEM_FPU);
}

void kthread_fpu_exit(unsigned before)
{
    KASSERT(before == 0 || before == LW_SYSTEM_FPU);
    [[maybe_unused]] const unsigned now = set_fpu_use(before);
    KASSERT(now != 0);
}
