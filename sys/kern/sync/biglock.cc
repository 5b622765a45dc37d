/*
 * Guards the whole kernel with one spinning word and keeps two counts of holds beside it, one in
 * the CPU and one in the thread. _kernel_lock() only raises the counts if this CPU has the word
 * already; otherwise it tries once and then spins in wait_and_take(). _kernel_unlock() lowers both
 * counts and clears the word with the CPU's last hold. The counts change at splvm, so that no
 * interrupt handler held off by it finds them half changed.
 */
#include "kern/sync/biglock.h"
#include "kern/cpu/info.h"
#include "kern/sched/preempt.h"
#include "kern/sync/lockdebug.h"
#include "kern/thread/lwp.h"
#include "machine/atomic.h"
#include "machine/cache_line.h"
#include "machine/ipl.h"

// The alignment also pads the struct to a full unit, so CPUs that spin here do not disturb
// unrelated data.
static constinit struct alignas(COHERENCY_UNIT) {
    volatile std::uint32_t held;
} kernel_lock;

void kernel_lock_init()
{
    kernel_lock.held = 0;
}

static void _kernel_lock_dump(const volatile void *, lock_printer print)
{
    const cpu_data &cpu = curcpu()->ci_data;

    print("curcpu holds : %18d wanted by: %#018lx\n", cpu.cpu_biglock_count,
          (unsigned long)(std::uintptr_t)cpu.cpu_biglock_wanted);
}

constinit const lockops _kernel_lock_ops = {"Kernel lock", LOCKOPS_SPIN, _kernel_lock_dump};

static inline bool biglock_take(int holds)
{
    if (atomic_cas_uint(&kernel_lock.held, 0, 1) != 0)
        return false;
    curcpu()->ci_data.cpu_biglock_count = holds;
    curlwp->l_blcnt = std::uint8_t(holds);
    membar_enter();
    return true;
}

/* Another CPU has it: interrupts stay open while this one spins. */
[[gnu::noinline]] static void wait_and_take(int holds, int level, std::uintptr_t caller)
{
    cpu_data &cpu = curcpu()->ci_data;
    // A handler may come in during the spin and wait here too, so each entry puts back what it
    // found.
    lwp *wanted_before = cpu.cpu_biglock_wanted;

    membar_producer();
    cpu.cpu_biglock_wanted = curlwp;
    curlwp->l_ld_wanted = caller;
    do {
        splx(level);
        while (kernel_lock.held) {
        }
        // Closed again before the attempt: a handler that came between winning the word and
        // setting the count would spin on its own CPU's lock for ever.
        splvm();
    } while (!biglock_take(holds));
    splx(level);

    atomic_swap_ptr(&cpu.cpu_biglock_wanted, wanted_before);
    membar_enter();
}

void _kernel_lock(int holds)
{
    const int level = splvm();
    cpu_data &cpu = curcpu()->ci_data;

    if (cpu.cpu_biglock_count != 0) {
        cpu.cpu_biglock_count += holds;
        curlwp->l_blcnt += holds;
        splx(level);
    } else if (biglock_take(holds)) {
        splx(level);
    } else {
        wait_and_take(holds, level, std::uintptr_t(__builtin_return_address(0)));
    }
}

void _kernel_unlock(int holds, int *held)
{
    lwp *l = curlwp;
    const int before = l->l_blcnt;

    if (held)
        *held = before;
    if (before == 0)
        return;
    if (holds == 0)
        holds = before;
    else if (holds == -1)
        holds = 1;

    const int level = splvm();
    cpu_data &cpu = curcpu()->ci_data;
    // Of three holds, an argument of 0 becomes 3 and frees the word; -1 becomes 1 and leaves two.
    const bool last = cpu.cpu_biglock_count == holds;

    cpu.cpu_biglock_count -= holds;
    l->l_blcnt -= holds;
    if (last) {
        membar_exit();
        kernel_lock.held = 0;
    }
    splx(level);
    if (last && l->l_dopreempt)
        kpreempt(0);
}

bool _kernel_locked_p()
{
    return kernel_lock.held != 0;
}
