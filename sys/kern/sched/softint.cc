/*
 * Runs work that interrupts put off, in one thread for each level of each CPU. softint_establish()
 * stores a function in a slot and returns a cookie; softint_schedule() queues that slot on the
 * current CPU and triggers the machine if the level was idle. softint_dispatch() then runs on the
 * level's thread, on top of the interrupted one, and empties the queue through softint_execute().
 * Queues, pending bits and `si_active` are changed at IPL_HIGH on their own CPU, while
 * `softint_lock` guards the use of slots. softint_init() has to come first for each CPU.
 */
#include "kern/sched/softint.h"
#include "kern/alloc/kmem.h"
#include "kern/base/evcnt.h"
#include "kern/base/printf.h"
#include "kern/base/vm_param.h"
#include "kern/cpu/ipi.h"
#include "kern/cpu/xcall.h"
#include "kern/sched/preempt.h"
#include "kern/sched/run_time.h"
#include "kern/sched/sched.h"
#include "kern/sched/switch.h"
#include "kern/thread/kthread.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/rounding.h"
#include "machine/atomic.h"
#include "machine/thread.h"

/* `sh_flags`, beside the ones given by the owner. */
static constexpr unsigned SOFTINT_IMPMASK = 0xf000;
// Set while the slot is in a queue, so that it is never linked twice. It lies within
// SOFTINT_IMPMASK, which owners must leave clear.
static constexpr unsigned SOFTINT_PENDING = 0x1000;

struct softint_level;

// A handler as one CPU has it: the link, the level and the pending bit belong to that CPU.
struct softhand {
    simpleq_link<softhand> sh_q;
    void (*sh_func)(void *); /* null: the slot is free */
    void *sh_arg;
    softint_level *sh_isr;
    unsigned sh_flags;
    unsigned sh_ipi; /* 0: cannot be asked for from other CPUs */
};

// One level of one CPU, with the thread that runs its handlers.
struct softint_level {
    simpleq<softhand, &softhand::sh_q> si_q; /* longest waiting first */
    lwp *si_lwp;
    cpu_info *si_cpu;
    // Filled by softint_init_md() and handed back to softint_trigger().
    std::uintptr_t si_machdep;
    evcnt si_evcnt;
    evcnt si_evcnt_block;
    int si_active; /* the machine was told, and the queue is not empty yet */
    int si_ipl;
    char si_name[8];
    // "net block/" takes 10 characters, which leaves room for three digits and the final null;
    // `si_name` has the same room after "net/".
    char si_name_block[14];
};

/* What a CPU has. A cookie is the offset of a slot in it, the same on every CPU. */
struct softcpu {
    cpu_info *sc_cpu;
    softint_level sc_int[SOFTINT_COUNT];
    softhand sc_hand[1]; /* up to the end of the area; the first is never used */
};

constinit unsigned softint_bytes = 32768;
constinit unsigned softint_max = 0;
constinit int softint_timing = 0;
static constinit kmutex softint_lock = {}; /* held while handlers are established or removed */
// Its slots are the pattern for every CPU that comes later. Null until the first softint_init().
static constinit cpu_info *first_cpu = nullptr;

static constexpr struct {
    unsigned level;
    const char *name;
    int priority;
    int ipl;
} levels[SOFTINT_COUNT] = {
    {SOFTINT_NET, "net", PRI_SOFTNET, IPL_SOFTNET},
    {SOFTINT_BIO, "bio", PRI_SOFTBIO, IPL_SOFTBIO},
    {SOFTINT_CLOCK, "clk", PRI_SOFTCLOCK, IPL_SOFTCLOCK},
    {SOFTINT_SERIAL, "ser", PRI_SOFTSERIAL, IPL_SOFTSERIAL},
};

static inline softcpu *area_of(const cpu_info *ci)
{
    return static_cast<softcpu *>(ci->ci_data.cpu_softcpu);
}

// Offset 0 is the null that softint_establish() returns on failure, so it is refused along with
// anything beyond the area.
static inline softhand *softint_slot_of(const cpu_info *ci, void *cookie)
{
    const auto offset = reinterpret_cast<std::uintptr_t>(cookie);

    KASSERTMSG(offset != 0 && offset < softint_bytes, "%u %u", unsigned(offset), softint_bytes);
    return reinterpret_cast<softhand *>(reinterpret_cast<std::uintptr_t>(area_of(ci)) + offset);
}

/* Soft interrupts enter through softint_dispatch(); nobody makes these threads runnable. */
static void softint_thread(void *)
{
    panic("softint_thread");
}

static void init_level(cpu_info *ci, softint_level *si, unsigned level, const char *name,
                       int priority, int ipl)
{
    const unsigned cpu = ci->ci_data.cpu_index;

    si->si_q.init();
    si->si_cpu = ci;
    int error = kthread_create({.function = softint_thread,
                                .argument = si,
                                .priority = priority,
                                .flags = KTHREAD_IDLE | KTHREAD_MPSAFE | KTHREAD_INTR,
                                .cpu = ci},
                               &si->si_lwp, "soft%s/%u", name, cpu);
    if (error)
        panic("softint_init_isr: error %d", error);

    snprintf(si->si_name, sizeof(si->si_name), "%s/%u", name, cpu);
    evcnt_attach_dynamic(&si->si_evcnt, EVCNT_TYPE_MISC, nullptr, "softint", si->si_name);
    snprintf(si->si_name_block, sizeof(si->si_name_block), "%s block/%u", name, cpu);
    evcnt_attach_dynamic(&si->si_evcnt_block, EVCNT_TYPE_MISC, nullptr, "softint",
                         si->si_name_block);
    si->si_ipl = ipl;
    // softint_execute() and softint_block() get from the thread to its level through this.
    si->si_lwp->l_private = si;
    softint_init_md(si->si_lwp, level, &si->si_machdep);
}

/* A CPU that comes later takes over the handlers there are. */
static void copy_handlers(softcpu *sc)
{
    mutex_guard guard(softint_lock);
    const softcpu *first = area_of(first_cpu);

    for (unsigned i = 1; i < softint_max; i++) {
        // The copy still points to a level of the first CPU, so a slot in use is turned to the
        // same level of this one.
        sc->sc_hand[i] = first->sc_hand[i];
        if (sc->sc_hand[i].sh_func)
            sc->sc_hand[i].sh_isr = &sc->sc_int[sc->sc_hand[i].sh_flags & SOFTINT_LVLMASK];
    }
}

void softint_init(cpu_info *ci)
{
    const bool first = first_cpu == nullptr;

    if (first) {
        first_cpu = ci;
        mutex_init(&softint_lock, MUTEX_DEFAULT, IPL_NONE);
        // The sizes are settled once, with the first CPU, because cookies have to fit the areas of
        // all.
        softint_bytes = round_up(softint_bytes, PAGE_SIZE);
        // sizeof(softcpu) already includes slot 0, so every index below `softint_max` lies inside
        // the area.
        softint_max = (softint_bytes - sizeof(softcpu)) / sizeof(softhand);
    }

    auto sc = kmem_new_sized<softcpu>(softint_bytes, KM_NOSLEEP);
    if (!sc)
        panic("softint_init_cpu: cannot allocate memory");
    ci->ci_data.cpu_softcpu = sc;
    ci->ci_softints = 0;
    sc->sc_cpu = ci;
    for (const auto &l : levels)
        init_level(ci, &sc->sc_int[l.level], l.level, l.name, l.priority, l.ipl);
    if (!first)
        copy_handlers(sc);
}

// Null when the table is full. The caller holds `softint_lock` until the slot is filled, or two
// owners could get the same one.
static softhand *softint_free_slot(softcpu *sc)
{
    for (unsigned i = 1; i < softint_max; i++)
        if (!sc->sc_hand[i].sh_func)
            return &sc->sc_hand[i];
    return nullptr;
}

void *softint_establish(unsigned flags, void (*function)(void *), void *argument)
{
    const unsigned level = flags & SOFTINT_LVLMASK;
    softcpu *sc = area_of(curcpu());

    KASSERT(level < SOFTINT_COUNT);
    KASSERT((flags & SOFTINT_IMPMASK) == 0);

    mutex_guard guard(softint_lock);
    softhand *sh = softint_free_slot(sc);
    if (!sh) {
        printf("WARNING: softint_establish: table full, increase softint_bytes\n");
        return nullptr;
    }
    // The distance from the start of the area. As slot 0 is never given out, it cannot be null.
    auto cookie = reinterpret_cast<void *>(reinterpret_cast<std::uintptr_t>(sh) -
                                           reinterpret_cast<std::uintptr_t>(sc));
    unsigned ipi = 0;
    // Other CPUs ask through an IPI, whose handler is softint_schedule() with this cookie. If none
    // is left, the slot has not been filled yet and stays free.
    if ((flags & SOFTINT_RCPU) && (ipi = ipi_register(softint_schedule, cookie)) == 0)
        return nullptr;
    *sh = {
        .sh_q = {},
        .sh_func = function,
        .sh_arg = argument,
        .sh_isr = &sc->sc_int[level],
        .sh_flags = flags,
        .sh_ipi = ipi,
    };
    return cookie;
}

// The owner must have stopped scheduling the handler: one queued after the barrier would be called
// through a null pointer. It may sleep in the barrier, which is passed before `softint_lock` is
// taken.
void softint_disestablish(void *cookie)
{
    softhand *sh = softint_slot_of(curcpu(), cookie);

    // First of all, so that no further request comes from another CPU while earlier runs are
    // waited for.
    if (sh->sh_ipi)
        ipi_unregister(sh->sh_ipi);

    /* The barrier runs in the thread of the same level: earlier runs are over when it does. */
    xc_barrier(XC_HIGHPRI | xc_encode_softint(sh->sh_flags & SOFTINT_LVLMASK));

    mutex_guard guard(softint_lock);
    KASSERT(sh->sh_func != NULL);
    sh->sh_func = nullptr;
}

// Asking again before the handler has started has no effect: it runs once for all of these
// requests. Preemption is off so that the thread stays on the CPU whose slot it has looked up.
void softint_schedule(void *cookie)
{
    softhand *sh = softint_slot_of(curcpu(), cookie);

    KASSERT(kpreempt_disabled());
    if (sh->sh_flags & SOFTINT_PENDING)
        return;

    spl_guard guard(IPL_HIGH);
    // Asked again, since an interrupt may have queued the slot between the first test and
    // IPL_HIGH.
    if (sh->sh_flags & SOFTINT_PENDING)
        return;
    softint_level *si = sh->sh_isr;
    sh->sh_flags |= SOFTINT_PENDING;
    si->si_q.push_back(sh);
    // Later slots need no trigger: the loop in softint_execute() finds them.
    if (!si->si_active) {
        si->si_active = 1;
        softint_trigger(si->si_machdep);
    }
}

void softint_schedule_cpu(void *cookie, cpu_info *ci)
{
    KASSERT(kpreempt_disabled());
    // Another CPU is sent an IPI and queues the slot itself, so that raising the level locally is
    // enough to guard a queue.
    if (ci == curcpu()) {
        softint_schedule(cookie);
        return;
    }
    const softhand *sh = softint_slot_of(ci, cookie);
    KASSERT((sh->sh_flags & SOFTINT_RCPU) != 0);
    ipi_trigger(sh->sh_ipi, ci);
}

// Counts a handler that has to sleep. `l` must be a soft interrupt thread, as only there is
// `l_private` a level.
void softint_block(lwp *l)
{
    KASSERT((l->l_pflag & LP_INTR) != 0);
    static_cast<softint_level *>(l->l_private)->si_evcnt_block.ev_count++;
}

/* What a handler must not leave behind. */
static inline void check_handler(const lwp *l, void (*function)(void *))
{
    const cpu_info *ci = l->l_cpu;

    KASSERTMSG(ci->ci_mtx_count == 0, "%s: ci_mtx_count (%d) != 0, sh_func %p\n", "softint_execute",
               ci->ci_mtx_count, (void *)function);
    KASSERTMSG(l->l_psrefs == 0, "%s: l_psrefs=%d, sh_func=%p\n", "softint_execute", l->l_psrefs,
               (void *)function);
    KASSERTMSG(l->l_blcnt == 0, "%s: sh_func=%p leaked %d biglocks", "softint_execute",
               (void *)function, l->l_blcnt);
}

/* Run the level's handlers until none is left; in and out at IPL_HIGH. */
static void softint_execute(lwp *l, int ipl)
{
    auto si = static_cast<softint_level *>(l->l_private);

    KASSERT(si->si_lwp == l);
    KASSERT(si->si_cpu == l->l_cpu);
    KASSERT(!l->l_wchan);
    KASSERT(si->si_active);

    while (softhand *sh = si->si_q.pop_front()) {
        KASSERT((sh->sh_flags & SOFTINT_PENDING) != 0);
        // Cleared before the call, so that a request made while the handler runs queues it again
        // instead of being lost.
        sh->sh_flags &= ~SOFTINT_PENDING;
        // Function and argument are read before interrupts are let in.
        void (*const function)(void *) = sh->sh_func;
        void *const argument = sh->sh_arg;

        splx(ipl);
        function(argument);
        check_handler(l, function);
        // Back to IPL_HIGH before the queue is looked at again, since interrupts add to it.
        splhigh();
    }
    // Counts rounds, not handlers: three handlers run in one go add 1.
    l->l_cpu->ci_data.cpu_nsoft++;
    si->si_evcnt.ev_count++;
    // Still at IPL_HIGH since the queue was found empty. No request can slip in between, and the
    // next one triggers the machine again.
    si->si_active = 0;
}

[[gnu::cold, gnu::noinline, noreturn]] static void softint_screwup(const lwp *interrupted, int ipl)
{
    // splhigh() returns the level from before, which is printed as `curspl`.
    const int level = splhigh();
    const lwp *onproc = curcpu()->ci_data.cpu_onproc;
    const lwp *l = curlwp;

    printf("curcpu=%d, spl=%d curspl=%d\n"
           "onproc=%p => l_stat=%d l_flag=%08x l_cpu=%d\n"
           "curlwp=%p => l_stat=%d l_flag=%08x l_cpu=%d\n"
           "pinned=%p => l_stat=%d l_flag=%08x l_cpu=%d\n",
           curcpu()->ci_data.cpu_index, ipl, level, (const void *)onproc, onproc->l_stat,
           onproc->l_flag, onproc->l_cpu->ci_data.cpu_index, (const void *)l, l->l_stat, l->l_flag,
           l->l_cpu->ci_data.cpu_index, (const void *)interrupted, interrupted->l_stat,
           interrupted->l_flag, interrupted->l_cpu->ci_data.cpu_index);
    panic("softint screwup");
}

/* The level's thread has no lock to take: it idles, and interrupts stay out but in handlers. */
void softint_dispatch(lwp *interrupted, int ipl) UNCHECKED_LOCKS
{
    lwp *l = curlwp;
    // Read once, so that beginning and end agree even if the setting changes while a handler runs.
    const bool timing = softint_timing;

    // The interrupted thread must have been running, and the level's own must be idle: it cannot
    // be entered a second time.
    if ((interrupted->l_pflag & LP_RUNNING) == 0 || l->l_stat != LSIDL)
        softint_screwup(interrupted, ipl);

    l->l_switchto = interrupted; /* where mi_switch() goes when a handler sleeps */
    l->l_stat = LSONPROC;
    if (timing) {
        l->l_stime = cpu_counter32();
        // Whoever sees LP_TIMEINTR must also see the start time stored before it.
        membar_producer();
        l->l_pflag |= LP_TIMEINTR;
    }
    l->l_pflag |= LP_RUNNING;
    softint_execute(l, ipl);
    if (timing) {
        updatertime(l, cpu_counter32()); /* mi_switch() may account the rest */
        l->l_pflag &= ~LP_TIMEINTR;
    }
    // Idle again before any way out, as the next entry insists on it.
    l->l_stat = LSIDL;

    /* A handler slept, so the interrupted thread has long gone on: leave like any other thread. */
    if (!l->l_switchto)
        switch_away(l);
    // No handler slept: the thread steps aside and the interrupted one goes on.
    l->l_switchto = nullptr;
    l->l_pflag &= ~LP_RUNNING;
}
