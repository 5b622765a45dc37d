/*
 * Where a program spends its time: at each tick its program counter is looked up in an array of
 * counters, which the program has given. The tick itself cannot touch the program's memory; it
 * leaves the address behind, and the thread counts it on its way back to user mode.
 */
#include "abi/errno.h"
#include "kern/process/limits/pstats.h"
#include "kern/process/proc.h"
#include "kern/thread/lwp.h"
#include "kern/time/timer/profclock.h"
#include "kern/trace/syscalls.h"
#include "machine/copy.h"
#include "machine/thread.h"
#include <utility>

using profile = decltype(pstats::p_prof);
using profile_counter = std::uint16_t;

static constexpr std::uint32_t LARGEST_SCALE = 0x10000; /* a counter for every two bytes */

/* Where in the array the counter of an address is. False: it has none. */
static bool find_counter(const profile &prof, vaddr_t pc, std::uint32_t *index)
{
    if (pc < prof.pr_off)
        return false;
    const std::uint64_t place = (std::uint64_t{pc - prof.pr_off} * prof.pr_scale >> 16) & ~1ull;
    *index = std::uint32_t(place);
    return place + sizeof(profile_counter) <= prof.pr_size;
}

void addupc_intr(lwp *l, vaddr_t pc)
{
    profile &prof = l->l_proc->p_stats->p_prof;
    std::uint32_t index;

    KASSERT(mutex_owned(&l->l_proc->p_stmutex));
    if (!find_counter(prof, pc, &index))
        return;
    prof.pr_addr = pc;
    prof.pr_ticks++;
    cpu_need_proftick(l);
}

static int add_to_counter(user_ptr<profile_counter> counter, unsigned ticks)
{
    profile_counter value;
    if (int error = copyin(counter, &value))
        return error;
    value += ticks;
    return copyout(value, counter);
}

void addupc_task(lwp *l)
{
    proc *p = l->l_proc;
    profile &prof = p->p_stats->p_prof;
    vaddr_t counter;
    unsigned ticks;
    {
        mutex_spin_guard guard(p->p_stmutex);
        std::uint32_t index;
        ticks = std::exchange(prof.pr_ticks, 0);
        if (ticks == 0 || !(p->p_stflag & PST_PROFIL) || !find_counter(prof, prof.pr_addr, &index))
            return;
        counter = prof.pr_base + index;
    }
    if (add_to_counter(user_ptr<profile_counter>(counter), ticks) != 0) {
        mutex_spin_guard guard(p->p_stmutex);
        stopprofclock(p);
    }
}

int sys_profil(lwp *l, const sys_profil_args *uap, register_t *)
{
    proc *p = l->l_proc;

    if (uap->scale > LARGEST_SCALE)
        return EINVAL;
    mutex_spin_guard guard(p->p_stmutex);
    if (uap->scale == 0) {
        stopprofclock(p);
        return 0;
    }
    p->p_stats->p_prof = {.pr_base = uap->samples.address(),
                          .pr_size = uap->size,
                          .pr_off = uap->offset,
                          .pr_scale = uap->scale};
    startprofclock(p);
    return 0;
}
