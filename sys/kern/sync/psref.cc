/*
 * Keeps one linked list of references per CPU for each class, so that taking or dropping a
 * reference changes the list of the own CPU alone. psref_acquire() and psref_copy() link the
 * caller's record at the head, and psref_release() unlinks it. psref_target_destroy() marks the
 * target as draining, then asks the CPUs by cross call whether their lists still name it, and
 * sleeps between the rounds until none does. All this rests on a holder staying on its CPU.
 */
#include "kern/sync/psref.h"
#include "kern/alloc/kmem.h"
#include "kern/base/system.h"
#include "kern/cpu/info.h"
#include "kern/cpu/xcall.h"
#include "kern/sched/preempt.h"
#include "kern/sync/condvar.h"
#include "kern/sync/percpu.h"
#include "kern/thread/lwp.h"

struct psref_class {
    kmutex prc_lock;
    kcondvar prc_cv;    /* a reference to a target that drains was dropped */
    percpu *prc_percpu; /* each CPU's list of references */
    // The level that local_refs holds while it has the list, so that an interrupt up to that level
    // cannot find it half changed. prc_xc_flags carries the same level to the cross call.
    int prc_ipl;
    unsigned prc_xc_flags;
};

/* The texts say what the reporting function calls its arguments. */
#define ASSERT_CPU_LOCAL()                                                                         \
    KASSERTMSG_TEXT(                                                                               \
        kpreempt_disabled() || cpu_softintr_p() || (curlwp->l_pflag & LP_BOUND),                   \
        "(kpreempt_disabled() || cpu_softintr_p() || ISSET(curlwp->l_pflag, LP_BOUND))",           \
        "passive references are CPU-local, but preemption is enabled and the caller is not "       \
        "in a softint or CPU-bound LWP")
#define ASSERT_CLASS(target, class, text)                                                          \
    KASSERTMSG_TEXT((target)->prt_class == (class), "(" text "->prt_class == class)",              \
                    "mismatched psref target class: %p (ref) != %p (expected)",                    \
                    (void *)(target)->prt_class, (void *)(class))
#define ASSERT_THREAD(ref, text)                                                                   \
    KASSERTMSG_TEXT((ref)->psref_lwp == curlwp, "(" text "->psref_lwp == curlwp)",                 \
                    "passive reference transferred from lwp %p to lwp %p",                         \
                    (void *)(ref)->psref_lwp, (void *)curlwp)
// psref_release() searches the list of the CPU it runs on, where a record linked on another CPU
// would not be found.
#define ASSERT_CPU(ref, text)                                                                      \
    KASSERTMSG_TEXT((ref)->psref_cpu == curcpu(), "(" text "->psref_cpu == curcpu())",             \
                    "passive reference transferred from CPU %u to CPU %u",                         \
                    (ref)->psref_cpu->ci_data.cpu_index, curcpu()->ci_data.cpu_index)

/* This CPU's list of a class, with everybody kept out who could touch it. */
class local_refs
{
public:
    explicit local_refs(psref_class *prc)
        : level_(prc->prc_ipl), percpu_(prc->prc_percpu),
          head_(static_cast<psref **>(percpu_getref(percpu_)))
    {
    }
    ~local_refs() { percpu_putref(percpu_); }
    local_refs(const local_refs &) = delete;
    local_refs &operator=(const local_refs &) = delete;

    psref **head() { return head_; }

private:
    // Declared first, so that the level is raised before percpu_getref() finds the head and
    // restored after the destructor has given the copy back. percpu_ must also stay before head_,
    // which is initialised from it.
    spl_guard level_;
    percpu *percpu_;
    psref **head_;
};

void psref_init() {}

psref_class *psref_class_create(const char *name, int ipl)
{
    auto prc = kmem_new<psref_class>();

    // The storage comes zeroed, so every CPU starts with a null head, which is an empty list.
    prc->prc_percpu = percpu_alloc(sizeof(psref *));
    mutex_init(&prc->prc_lock, MUTEX_DEFAULT, ipl);
    cv_init(&prc->prc_cv, name);
    prc->prc_ipl = ipl;
    prc->prc_xc_flags = XC_HIGHPRI | xc_encode_ipl(ipl);
    return prc;
}

static void psref_cpu_drained_p(void *head, void *drained, cpu_info *)
{
    // The result starts as true and is only ever cleared, so one list with a record in it decides
    // for all CPUs.
    if (*static_cast<psref **>(head))
        *static_cast<bool *>(drained) = false;
}

static bool psref_class_drained_p(psref_class *prc)
{
    bool drained = true;

    percpu_foreach(prc->prc_percpu, psref_cpu_drained_p, &drained);
    return drained;
}

void psref_class_destroy(psref_class *prc)
{
    KASSERT_TEXT(psref_class_drained_p(prc), "psref_class_drained_p(class)");
    cv_destroy(&prc->prc_cv);
    mutex_destroy(&prc->prc_lock);
    percpu_free(prc->prc_percpu, sizeof(psref *));
    kmem_delete(prc);
}

void psref_target_init(psref_target *target, psref_class *prc)
{
    target->prt_class = prc;
    target->prt_draining = false;
}

// The record stays the caller's memory and must not move or go away before psref_release(),
// because the list points straight at it.
static void link_here(psref *ref, const psref_target *target, psref_class *prc)
{
    {
        local_refs refs(prc);
        *ref = {
            .psref_next = *refs.head(),
            .psref_unused = nullptr,
            .psref_target = target,
            .psref_lwp = curlwp,
            .psref_cpu = curcpu(),
        };
        *refs.head() = ref;
    }
    curlwp->l_psrefs++;
}

void psref_acquire(psref *ref, const psref_target *target, psref_class *prc)
{
    ASSERT_CPU_LOCAL();
    KASSERTMSG(!target->prt_draining, "psref target already destroyed: %p", (const void *)target);
    ASSERT_CLASS(target, prc, "target");
    link_here(ref, target, prc);
}

void psref_release(psref *ref, const psref_target *target, psref_class *prc)
{
    ASSERT_CPU_LOCAL();
    ASSERT_CLASS(target, prc, "target");
    KASSERTMSG_TEXT(ref->psref_target == target, "(psref->psref_target == target)",
                    "passive reference target mismatch: %p (ref) != %p (expected)",
                    (const void *)ref->psref_target, (const void *)target);
    ASSERT_THREAD(ref, "psref");
    ASSERT_CPU(ref, "psref");

    {
        /* The lists are short: a thread holds a reference or two at a time. */
        local_refs refs(prc);
        // Walks the pointers to records, not the records, so the head needs no case of its own.
        // With A, B, C on the list and B to go, link ends at A's psref_next, which then gets C.
        psref **link = refs.head();
        while (*link != ref) {
            KASSERT(*link != NULL);
            link = &(*link)->psref_next;
        }
        *link = ref->psref_next;
    }
    KASSERT(curlwp->l_psrefs > 0);
    curlwp->l_psrefs--;

    /* Without the lock this may come too early for the one who waits; he looks every tick. */
    if (target->prt_draining)
        cv_broadcast(&prc->prc_cv);
}

void psref_copy(psref *to, const psref *from, psref_class *prc)
{
    ASSERT_CPU_LOCAL();
    KASSERTMSG_TEXT(to != from, "(pto != pfrom)", "can't copy passive reference to itself: %p",
                    (void *)to);
    ASSERT_THREAD(from, "pfrom");
    ASSERT_CPU(from, "pfrom");
    ASSERT_CLASS(from->psref_target, prc, "pfrom->psref_target");
    // Draining is not checked here: the reference in from already keeps psref_target_destroy()
    // waiting, so another one may still join it.
    link_here(to, from->psref_target, prc);
}

// The first record of the target decides. A caller that does not allow a mismatch trips the
// assertion if that record is another thread's. The cross call allows it, since it does not run in
// the thread that holds the reference.
static bool _psref_held(const psref_target *target, psref_class *prc, bool lwp_mismatch_ok)
{
    ASSERT_CPU_LOCAL();
    ASSERT_CLASS(target, prc, "target");

    local_refs refs(prc);
    for (psref *ref = *refs.head(); ref; ref = ref->psref_next) {
        ASSERT_CPU(ref, "psref");
        if (ref->psref_target != target)
            continue;
        if (!lwp_mismatch_ok)
            ASSERT_THREAD(ref, "lwp_mismatch_ok || psref");
        return true;
    }
    return false;
}

bool psref_held(const psref_target *target, psref_class *prc)
{
    return _psref_held(target, prc, false);
}

struct psreffed {
    psref_class *prc;
    const psref_target *target;
    volatile bool held;
};

static void psreffed_p_xc(void *record, void *)
{
    auto question = static_cast<psreffed *>(record);

    /* Only ever set, so it does not matter which CPU answers last. */
    if (_psref_held(question->target, question->prc, true))
        question->held = true;
}

static bool psreffed_p(const psref_target *target, psref_class *prc)
{
    // Other CPUs write to this record on the stack, so the function must not return before
    // xc_wait() has seen the call finish.
    psreffed question = {prc, target, false};

    if (mp_online)
        xc_wait(xc_broadcast(prc->prc_xc_flags, psreffed_p_xc, &question, nullptr));
    else
        psreffed_p_xc(&question, nullptr);
    return question.held;
}

void psref_target_destroy(psref_target *target, psref_class *prc)
{
    KASSERTMSG(!target->prt_draining, "psref target already destroyed: %p", (void *)target);
    ASSERT_CLASS(target, prc, "target");

    // Set before the first question, so that psref_acquire() asserts against newcomers and only
    // existing references and their copies are left to wait for.
    target->prt_draining = true;
    while (psreffed_p(target, prc)) {
        mutex_guard guard(prc->prc_lock);
        // All targets of the class share the condition variable, so a wakeup may be about another
        // target. It means no more than to ask again.
        cv_timedwait(&prc->prc_cv, &prc->prc_lock, 1);
    }

    /* A thread that acquires the target now fails the check of its class. */
    target->prt_class = nullptr;
}
