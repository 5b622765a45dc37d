/* The run queue when it is not short, and how a CPU is asked to look at it. */
#include "kern/sched/runq.h"
#include "kern/alloc/kmem.h"
#include "kern/base/system.h"
#include "kern/process/proc.h"
#include "kern/sched/preempt.h"
#include "kern/sched/priorities.h"
#include "kern/time/clock/ticks.h"
#include "machine/thread.h"
#include <bit>

constinit int cacheht_time = 10;
constinit int skim_interval = 10;
constinit int min_catch = 1;
// Above the priorities named in priorities.h, which end at 223, so request_switch does not mark
// threads running at these for kernel preemption until it is lowered.
constinit int sched_kpreempt_pri = 1000;

static constexpr int BITMAP_SHIFT = 5;
static constexpr int BITMAP_BITS = 1 << BITMAP_SHIFT;

/* Threads are linked through their own record, which the CPU's record does not know. */
using run_queue = tailq<lwp, &lwp::l_runq>;
// run_queue_of indexes an array of one type and uses its elements as the other, so the sizes must
// agree.
static_assert(sizeof(run_queue) == sizeof(run_queue_head));

static inline run_queue &run_queue_of(schedstate_percpu *spc, int priority)
{
    return reinterpret_cast<run_queue &>(spc->spc_queue[priority]);
}

/* The most urgent priority of a word is its lowest bit: found by counting leading zeros. */
static inline std::uint32_t bit_of(int priority)
{
    // Priority 37 is bit 5 from the top of word 1: 0x04000000.
    return 0x80000000u >> (priority & (BITMAP_BITS - 1));
}

void runq_init()
{
    cacheht_time = 10;
    min_catch = 1;
    skim_interval = 10;
}

void sched_cpuattach(cpu_info *ci)
{
    schedstate_percpu *spc = &ci->ci_schedstate;

    spc->spc_nextpkg = ci;
    if (!spc->spc_lwplock)
        spc->spc_lwplock = mutex_obj_alloc(MUTEX_DEFAULT, IPL_SCHED);
    if (ci == lwp0.l_cpu)
        lwp0.l_mutex = spc->spc_lwplock;
    // A CPU that has its queue already keeps it; building it again would lose the threads in it.
    if (spc->spc_mutex)
        return;

    spc->spc_queue = kmem_alloc_array<run_queue_head>(PRI_COUNT);
    spc->spc_mutex = mutex_obj_alloc(MUTEX_DEFAULT, IPL_SCHED);
    for (int priority = 0; priority < PRI_COUNT; priority++)
        run_queue_of(spc, priority).init();
}

static bool is_new_process(const lwp *l)
{
    return l->l_rtime == 0 && l->l_class == SCHED_OTHER && l->l_proc->p_nlwps == 1;
}

/* Whoever is preempted keeps the rest of his turn, unless it is less than half a tick. */
static bool keeps_turn(const schedstate_percpu *spc, const lwp *l)
{
    if ((l->l_pflag & LP_PREEMPTING) == 0)
        return false;
    switch (l->l_class) {
    case SCHED_OTHER:
    case SCHED_RR: {
        const unsigned tick = curcpu()->ci_cctr_freq / hz;
        // The subtraction is in 32 bits, so it stays right when the counter's sum passes that
        // range. With a tick of 1000 steps and a turn of 10 ticks, a thread that has used 9400
        // keeps its turn (9900 < 10000), and one that has used 9600 does not.
        return std::uint32_t(l->l_rtime) - l->l_turn + tick / 2 < tick * turn_of(spc, l);
    }
    case SCHED_FIFO:
        return true;
    default:
        panic("sched_enqueue: LWP %p has class %d\n", (const void *)l, l->l_class);
    }
}

/*
 * First, but behind its elder siblings that have hardly run: a pipeline's processes keep their
 * order, and those that a busy server begins for its requests come to an end.
 */
static void insert_new_process(run_queue &queue, lwp *l)
{
    const unsigned half_slice = curcpu()->ci_cctr_freq / hz * unsigned(sched_rrticks) / 2;
    lwp *elder = nullptr;

    // There is no early exit, as the last sibling that fits is wanted. If A and B are such
    // siblings in the queue A, X, B, Y, the new thread goes between B and Y.
    for (lwp &each : queue)
        if (each.l_rtime < half_slice && each.l_proc->p_nlwps == 1 &&
            each.l_proc->p_ppid == l->l_proc->p_ppid)
            elder = &each;
    if (elder)
        queue.insert_after(elder, l);
    else
        queue.push_front(l);
}

// Keeps the rule that a priority's bit is set exactly while its list has threads. spc_count is not
// raised here, though runq_unlink lowers it.
static void runq_link(schedstate_percpu *spc, lwp *l, int priority) REQUIRES(spc->spc_mutex)
{
    run_queue &queue = run_queue_of(spc, priority);
    std::uint32_t &word = spc->spc_bitmap[priority >> BITMAP_SHIFT];

    if (queue.empty()) {
        KASSERT((word & bit_of(priority)) == 0);
        word |= bit_of(priority);
    }
    if (is_new_process(l)) {
        insert_new_process(queue, l);
    } else if (keeps_turn(spc, l)) {
        queue.push_front(l);
    } else {
        queue.push_back(l);
        // At the tail a new turn begins, and keeps_turn measures from here.
        l->l_turn = l->l_rtime;
    }
    if (priority > spc->spc_maxpriority)
        spc->spc_maxpriority = priority;
}

// A lone thread is in no list and has no bit; its priority is spc_maxpriority. It is linked first,
// before the newcomer can raise that value.
void runq_put_listed(schedstate_percpu *spc, lwp *l, int priority)
{
    if (lwp *lone = spc->spc_lone) {
        spc->spc_lone = nullptr;
        runq_link(spc, lone, spc->spc_maxpriority);
    }
    runq_link(spc, l, priority);
}

/* The best priority that has anybody, from the word of the last best one downwards. */
static int best_priority(const schedstate_percpu *spc, int last)
{
    for (int i = last >> BITMAP_SHIFT; i >= 0; i--) {
        // word & -word keeps the lowest bit, the most urgent one. With 35 and 40 queued, word 1 is
        // 0x10800000, the bit kept is 0x00800000 with 8 leading zeros, and the result is 32 + 8 =
        // 40.
        if (std::uint32_t word = spc->spc_bitmap[i])
            return i * BITMAP_BITS + std::countl_zero(word & -word);
    }
    return 0;
}

static void runq_unlink(schedstate_percpu *spc, lwp *l, int priority) REQUIRES(spc->spc_mutex)
{
    run_queue &queue = run_queue_of(spc, priority);

    queue.remove(l);
    spc->spc_count--;
    if (!queue.empty())
        return;
    spc->spc_bitmap[priority >> BITMAP_SHIFT] &= ~bit_of(priority);
    // Only after the bit is cleared, or the search would find the emptied list again.
    if (priority == spc->spc_maxpriority)
        spc->spc_maxpriority = best_priority(spc, priority);
}

lwp *runq_take_listed(schedstate_percpu *spc)
{
    const int priority = spc->spc_maxpriority;
    lwp *l = run_queue_of(spc, priority).first();

    KASSERT(l != NULL);
    runq_unlink(spc, l, priority);
    return l;
}

std::uint32_t runq_bitmap(const schedstate_percpu *spc, int word)
{
    const int best = spc->spc_maxpriority;

    // The lone thread has no bit in the stored words, so its word is made up here.
    return spc->spc_lone && best >> BITMAP_SHIFT == word ? bit_of(best) : spc->spc_bitmap[word];
}

void sched_enqueue(lwp *l)
{
    schedstate_percpu *spc = &l->l_cpu->ci_schedstate;

    KASSERT(lwp_locked(l, spc->spc_mutex));
    runq_put(spc, l, lwp_eprio(l));
    sched_newts(l);
}

void sched_dequeue(lwp *l)
{
    schedstate_percpu *spc = &l->l_cpu->ci_schedstate;
    // Must be the priority it was queued with, as it selects the list and the bit. Hence
    // runq_reprioritise dequeues first and changes the priority afterwards.
    const int priority = lwp_eprio(l);

    KASSERT(lwp_locked(l, spc->spc_mutex));
    KASSERT(priority <= spc->spc_maxpriority);
    KASSERT(spc->spc_count > 0);

    if (spc->spc_migrating == l)
        spc->spc_migrating = nullptr;
    if (l == spc->spc_lone)
        runq_take(spc);
    else
        runq_unlink(spc, l, priority);
}

// Preemption is off so that the thread stays on the CPU whose count it reads. No lock is taken, so
// the answer may be out of date at once.
bool sched_curcpu_runnable_p()
{
    kpreempt_disable();
    bool runnable = *const_cast<volatile unsigned *>(&curcpu()->ci_schedstate.spc_count) != 0;
    kpreempt_enable();
    return runnable;
}

/* With the run queue locked: no interrupt changes what is read and written here. */
static inline void request_switch(cpu_info *ci, int priority)
{
    constexpr unsigned PREEMPT = RESCHED_UPREEMPT | RESCHED_KPREEMPT;

    lwp *l = ci->ci_data.cpu_onproc;
    unsigned request = RESCHED_UPREEMPT;
    // The idle thread is not marked for kernel preemption; kpreempt asserts that it never meets
    // one.
    if (l == ci->ci_data.cpu_idlelwp)
        request |= RESCHED_IDLE;
    else if (priority >= sched_kpreempt_pri && (l->l_pflag & LP_INTR) == 0)
        l->l_dopreempt = l->l_dopreempt | DOPREEMPT_ACTIVE;
    if (ci != curcpu())
        request |= RESCHED_REMOTE;

    // If as strong a request is pending, the CPU is not prodded a second time.
    const unsigned before = ci->ci_want_resched;
    if ((before & PREEMPT) >= (request & PREEMPT))
        return;
    ci->ci_want_resched = before | request;
    // A thread that asks on its own behalf, outside an interrupt, needs no prodding:
    // preempt_needed finds the flag.
    if (l != curlwp || cpu_intr_p())
        cpu_need_resched(ci, l, request);
}

static inline void resched_for(cpu_info *ci, int priority)
{
    // An equal priority does not displace the running thread: against 63, 64 does but 63 waits.
    if (priority > ci->ci_schedstate.spc_curpriority && mp_online)
        request_switch(ci, priority);
}

/* The caller says whether the queue stays locked. */
void sched_resched_cpu(cpu_info *ci, int priority, bool unlock) UNCHECKED_LOCKS
{
    resched_for(ci, priority);
    if (unlock)
        mutex_spin_exit(ci->ci_schedstate.spc_mutex);
}

void sched_resched_lwp(lwp *l, bool unlock)
{
    KASSERT(lwp_locked(l, l->l_cpu->ci_schedstate.spc_mutex));
    KASSERT(l->l_stat == LSRUN);
    sched_resched_cpu(l->l_cpu, lwp_eprio(l), unlock);
}

// The caller holds the thread's old lock and must have noted it, as l_mutex is replaced here;
// wake_and_unlock shows how.
void sched_wake(lwp *l)
{
    cpu_info *ci = l->l_cpu = sched_takecpu(l);
    schedstate_percpu *spc = &ci->ci_schedstate;

    runq_lock(spc);
    l->l_mutex = spc->spc_mutex;
    // Has to come before l_slptime is cleared, and before the effective priority is read for the
    // queue.
    if (l->l_slptime > 1)
        sched_setrunnable(l);
    l->l_stat = LSRUN;
    l->l_slptime = 0;
    l->l_turn = l->l_rtime;
    const int priority = lwp_eprio(l);
    runq_put(spc, l, priority);
    sched_newts(l);
    resched_for(ci, priority);
    runq_unlock(spc);
}
