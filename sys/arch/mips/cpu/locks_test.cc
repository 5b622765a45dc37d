/*
 * An interrupt at every instruction of every atomic sequence.
 *
 * The test puts a `break` in the place of an instruction. Its own handler puts the instruction
 * back, changes the word that the sequence works on as an interrupt's handler might, and goes
 * on as an interrupt would. Only a sequence that starts again notices the change.
 */
#include "abi/errno.h"
#include "arch/mips/cpu/primitives.h"
#include "arch/mips/cpu/routines.h"
#include "arch/mips/mmu/cache.h"
#include "arch/mips/mmu/user_page.h"
#include "kern/sched/preempt.h"
#include "kern/sync/rwlock.h"
#include "kern/test/ktest.h"
#include "kern/thread/lwp.h"
#include <initializer_list>

namespace
{
constexpr std::uint32_t BREAK = 0x0000000d;
constexpr unsigned KERNEL_BREAK = 9; /* index of the dispatch table */
} // namespace

extern "C" {
extern std::uint32_t mips32r2_excpt_sw[64];
extern char lock_ras_start[];
std::uint32_t _restart_lock_ras(std::uint32_t pc);

void interrupt_here();

struct {
    std::uint32_t *insn;
    std::uint32_t original;
    volatile std::uint32_t *word;
    std::uint32_t value;
} interruption;
}

asm(R"(
    .set push
    .set noreorder
    .set noat
interrupt_here:
    lui     $k0, %hi(interruption)
    lw      $k1, %lo(interruption + 4)($k0)
    lw      $k0, %lo(interruption)($k0)
    sw      $k1, 0($k0)
    synci   0($k0)
    sync
    lui     $k0, %hi(interruption)
    lw      $k1, %lo(interruption + 12)($k0)
    lw      $k0, %lo(interruption + 8)($k0)
    sw      $k1, 0($k0)
    j       kernel_interrupt
    nop
    .set pop
)");

/* Run `sequence` with an interrupt at `insn` that leaves `value` in the word. */
template <class Sequence>
static auto interrupted(std::uint32_t *insn, volatile std::uint32_t *word, std::uint32_t value,
                        Sequence sequence)
{
    std::uint32_t handler = mips32r2_excpt_sw[KERNEL_BREAK];

    interruption = {insn, *insn, word, value};
    mips32r2_excpt_sw[KERNEL_BREAK] = std::uint32_t(interrupt_here);
    *insn = BREAK;
    mips_cache_ops.icache_sync_range(vaddr_t(insn), sizeof(*insn));
    auto result = sequence();
    mips32r2_excpt_sw[KERNEL_BREAK] = handler;
    KCHECK_EQ(*insn, interruption.original);
    return result;
}

/* The routines begin with their load; the window is the four instructions behind it. */
static std::uint32_t *instruction(void *routine, int index)
{
    return static_cast<std::uint32_t *>(routine) + index;
}

KTEST(interrupted_compare_and_swap_sees_the_change)
{
    using cas = std::uint32_t (*)(volatile std::uint32_t *, std::uint32_t, std::uint32_t);

    for (cas routine : {cas(ras_atomic_cas_uint), cas(ras_atomic_cas_ulong)}) {
        for (int i = 0; i <= 4; i++) {
            volatile std::uint32_t word = 1;
            std::uint32_t seen = interrupted(instruction((void *)routine, i), &word, 3,
                                             [&] { return routine(&word, 1, 2); });
            KCHECK_EQ(seen, 3u);
            KCHECK_EQ(word, 3u);
        }
    }
}

/* The interrupt makes it a mutex of the other kind, which only the slow paths can handle. */
KTEST(interrupted_mutex_sequence_looks_again)
{
    for (int i = 0; i <= 4; i++) {
        kmutex mutex;
        mutex_init(&mutex, MUTEX_DEFAULT, IPL_VM);

        mutex.mtx_owner = 0;
        interrupted(instruction((void *)ras_mutex_enter, i), &mutex.mtx_owner, MTX_SPIN, [&] {
            ras_mutex_enter(&mutex);
            return 0;
        });
        KCHECK_EQ(mutex.mtx_owner, MTX_SPIN);
        KCHECK_EQ(mutex.mtx_lock, 1u);

        mutex.mtx_owner = std::uint32_t(curlwp);
        interrupted(instruction((void *)ras_mutex_exit, i), &mutex.mtx_owner, MTX_SPIN, [&] {
            ras_mutex_exit(&mutex);
            return 0;
        });
        KCHECK_EQ(mutex.mtx_owner, MTX_SPIN);
        KCHECK_EQ(mutex.mtx_lock, 0u);
    }
}

/* The interrupt comes in between with a wish to write, which the fast paths do not know. */
KTEST(interrupted_write_lock_sequence_looks_again)
{
    const std::uint32_t held = std::uint32_t(curlwp) | RW_WRITE_LOCKED;
    for (int i = 0; i <= 5; i++) {
        krwlock lock = {};
        interrupted(instruction((void *)rw_enter, 1 + i), &lock.rw_owner, RW_NODEBUG, [&] {
            rw_enter(&lock, RW_WRITER);
            return 0;
        });
        KCHECK_EQ(lock.rw_owner, held | RW_NODEBUG);

        lock.rw_owner = held;
        interrupted(instruction((void *)rw_exit, i), &lock.rw_owner, held | RW_NODEBUG, [&] {
            rw_exit(&lock);
            return 0;
        });
        KCHECK_EQ(lock.rw_owner, RW_NODEBUG);
    }
}

KTEST(interrupted_user_compare_and_swap_sees_the_change)
{
    constexpr vaddr_t UVA = 0x00400000;
    alignas(PAGE_SIZE) static std::uint32_t page[PAGE_SIZE / 4];
    user_page mapping(page, UVA);

    for (int i = 0; i <= 4; i++) {
        std::uint32_t seen;
        page[0] = 1;
        int error = interrupted(instruction(lock_ras_start + 0x4c, i), page, 3, [&] {
            return ras_ucas_32(user_ptr<std::uint32_t>(UVA), 1, 2, &seen);
        });
        KCHECK_EQ(error, 0);
        KCHECK_EQ(seen, 3u);
        KCHECK_EQ(page[0], 3u);
    }
}

/* An interrupt that finds work for the idle CPU keeps it awake, also just before it sleeps. */
KTEST(interrupted_idle_cpu_does_not_sleep)
{
    cpu_info *ci = curcpu();
    const std::uint64_t &ticks = ci->ci_ev_count_compare.ev_count;

    kpreempt_disable();
    for (int i = 0; i <= 4; i++) {
        ci->ci_want_resched = 0;
        mips_wait_idle(); /* until a tick, so that the next is far away */
        std::uint64_t before = ticks;
        interrupted(instruction(lock_ras_start + 0xac, i), &ci->ci_want_resched, 1, [] {
            mips_wait_idle();
            return 0;
        });
        KCHECK_EQ(ticks, before);
    }
    ci->ci_want_resched = 0;
    kpreempt_enable();
}

KTEST(every_window_resumes_at_its_load)
{
    const std::uint32_t start = std::uint32_t(lock_ras_start);
    /* The loads stand four bytes before these. */
    const std::uint32_t windows[] = {0x10, 0x30, 0x50, 0x70, 0x90, 0xb0, 0xd0, 0xf0};

    KCHECK_EQ(start & 0xff, 0u);
    for (std::uint32_t offset = 0; offset < 0x100; offset += 4) {
        std::uint32_t resumed = offset;
        for (std::uint32_t window : windows)
            if (offset >= window && offset < window + 16)
                resumed = window - 4;
        KCHECK_EQ(_restart_lock_ras(start + offset), start + resumed);
    }
}

KTEST(user_compare_and_swap_refuses_kernel_and_unmapped_addresses)
{
    std::uint32_t seen = 77, word = 1;

    KCHECK_EQ(ras_ucas_32(as_user_ptr(&word), 1, 2, &seen), EFAULT);
    KCHECK_EQ(ras_ucas_32(user_ptr<std::uint32_t>(0x1000), 1, 2, &seen), EFAULT);
    KCHECK_EQ(ras_ucas_32(user_ptr<std::uint32_t>(0x1002), 1, 2, &seen), EFAULT);
    KCHECK_EQ(word, 1u);
    KCHECK_EQ(seen, 77u);
    KCHECK_EQ(static_cast<pcb *>(curlwp->l_addr)->pcb_onfault, nullptr);
}

/* The level falls when the last is released, in whatever order. */
KTEST(nested_spin_mutexes_keep_the_level)
{
    kmutex low, high;
    const int before = curcpu()->ci_cpl;

    mutex_init(&low, MUTEX_DEFAULT, IPL_VM);
    mutex_init(&high, MUTEX_DEFAULT, IPL_HIGH);
    mutex_spin_enter(&low);
    KCHECK_EQ(curcpu()->ci_cpl, IPL_VM);
    mutex_spin_enter(&high);
    KCHECK_EQ(curcpu()->ci_cpl, IPL_HIGH);
    mutex_spin_exit(&low);
    KCHECK_EQ(curcpu()->ci_cpl, IPL_HIGH);
    mutex_spin_exit(&high);
    KCHECK_EQ(curcpu()->ci_cpl, before);
    KCHECK_EQ(curcpu()->ci_mtx_count, 0);
}
