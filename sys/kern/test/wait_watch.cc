/*
 * Finds who works for long and lets nobody in between: it looks at all waits several times in each
 * tenth of a second, from a soft interrupt, which comes whatever threads do. What it prints are the
 * calls that the owner is in while others wait.
 */
#include "kern/sync/wait_watch.h"
#include "arch/mips/ddb/machine.h"
#include "kern/base/printf.h"
#include "kern/process/proc.h"
#include "kern/sched/runq.h"
#include "kern/sysctl/sysctl.h"
#include "kern/test/wait_watch.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/timer/callout.h"
#include "machine/interrupts_off.h"
#include "vfs/mount/fstrans.h"
#include <utility>

static constexpr int PERIOD = 2;         /* ticks from look to look */
static constexpr int DETAILED = 4;       /* reports with the calls that led there */
static constexpr int USUAL_LIMIT = 3000; /* creators in one folder wait for a slow disk by turns */

static constinit list<wait_watch, &wait_watch::ww_link> waits;
static constinit callout next_look = {};
static constinit int longest_wait = USUAL_LIMIT;
static constinit int reports = 0;

wait_watch::wait_watch(const char *what, const volatile void *object, find_owner *owner)
    : ww_what(what), ww_object(const_cast<const void *>(object)), ww_owner(owner),
      ww_waiter(curlwp), ww_since(getticks()), ww_told(false)
{
    interrupts_off closed;
    waits.push_front(this);
}

wait_watch::~wait_watch()
{
    interrupts_off closed;
    waits.remove(this);
}

static bool is_too_long(int ticks)
{
    return longest_wait > 0 && ticks * 1000 / hz > longest_wait;
}

static void print_thread(const char *before, const lwp *l)
{
    printf("%s%s (%d.%d)", before, l->l_name ? l->l_name : l->l_proc->p_comm, l->l_proc->p_pid,
           l->l_lid);
}

static void print_calls(const lwp *l)
{
    print_thread("", l);
    printf(": ");
    db_stack_trace_print(reinterpret_cast<std::uint32_t>(l), true, 0, "a", printf);
}

/* Somebody must have it: one of those who are in a file system. */
static void print_suspects(const lwp *waiter) UNCHECKED_LOCKS
{
    for (const lwp &l : alllwp)
        if (&l != waiter && fstrans_has_inside(&l))
            print_calls(&l);
}

static void report(const lwp *waiter, int ticks, const char *what, const void *object,
                   const lwp *owner)
{
    print_thread("long wait: ", waiter);
    printf(" has waited %d ms for %s %p", ticks * 1000 / hz, what, object);
    if (owner)
        print_thread(", which has ", owner);
    printf("\n");
    if (reports++ >= DETAILED)
        return;
    print_calls(waiter);
    if (owner)
        print_calls(owner);
    else
        print_suspects(waiter);
}

/* Of a thread for the processor, while a program has it whose own priority is worse. */
struct processor_wait {
    const lwp *waiter;
    unsigned last_seen;
    int ticks;
};
static processor_wait processor_waits[1024];

/* Without proc_lock, which the interrupted thread may have. */
static void look_at_run_queue(unsigned now) UNCHECKED_LOCKS
{
    static constinit unsigned last_look = 0;
    const lwp *running = curcpu()->ci_data.cpu_onproc;

    if (running == curcpu()->ci_data.cpu_idlelwp)
        last_look = now; /* nobody waits */
    if (running->l_flag & LW_SYSTEM || mutex_owner(&proc_lock) == running)
        return; /* the second one may be about to change the list */
    for (const lwp &l : alllwp) {
        if (l.l_stat != LSRUN || l.l_priority <= running->l_priority)
            continue;
        processor_wait &wait =
            processor_waits[reinterpret_cast<std::uintptr_t>(&l) / LWP_ALIGNMENT % 1024];
        /* One that ran in the tick of the last look may have done so after it. */
        const bool goes_on =
            wait.waiter == &l && wait.last_seen == last_look && int(l.l_rticks - last_look) < 0;
        const int before = goes_on ? wait.ticks : 0;
        wait = {&l, now, goes_on ? before + int(now - last_look) : 0};
        if (is_too_long(wait.ticks) && !is_too_long(before))
            report(&l, wait.ticks, "the processor", curcpu(), running);
    }
    last_look = getticks(); /* who has waited while something was printed begins anew */
}

static void look_at_waits(void *)
{
    const unsigned now = getticks();

    for (wait_watch &wait : waits) {
        const int ticks = int(now - wait.ww_since);
        if (wait.ww_told || !is_too_long(ticks))
            continue;
        wait.ww_told = true;
        report(wait.ww_waiter, ticks, wait.ww_what, wait.ww_object,
               wait.ww_owner ? wait.ww_owner(wait.ww_object) : nullptr);
    }
    /* The console is slow, and nobody can help that. */
    if (const unsigned printed = getticks() - now)
        for (wait_watch &wait : waits)
            wait.ww_since += printed;
    look_at_run_queue(now);
    callout_schedule(&next_look, PERIOD);
}

void start_wait_watch()
{
    [[maybe_unused]] const int error = sysctl_createv({.path = {CTL_DEBUG, CTL_CREATE},
                                                       .name = "longest_wait",
                                                       .type = CTLTYPE_INT,
                                                       .flags = CTLFLAG_READWRITE,
                                                       .data = &longest_wait});
    KASSERT(error == 0);
    callout_init(&next_look, CALLOUT_MPSAFE);
    callout_reset(&next_look, PERIOD, look_at_waits, nullptr);
}

void set_longest_wait(int milliseconds)
{
    longest_wait = milliseconds;
}

bool somebody_waited()
{
    longest_wait = USUAL_LIMIT;
    return std::exchange(reports, 0) != 0;
}
