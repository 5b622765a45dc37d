/* The slow paths of mutexes; the common ones are the processor's own short sequences. */
#include "kern/sync/mutex.h"
#include "kern/base/system.h"
#include "kern/cpu/info.h"
#include "kern/sched/preempt.h"
#include "kern/sync/lockdebug.h"
#include "kern/sync/turnstile.h"
#include "kern/sync/wait_watch.h"
#include "machine/atomic.h"

/* The owner word of a destroyed mutex: looks held, by nobody. */
static constexpr std::uint32_t MTX_DESTROYED = 0xfffffff0;

/* The slow halves report under the name of the operation that jumps to them. */
#define MUTEX_ABORT_IN(operation, mutex, message)                                                  \
    mutex_abort(operation, __LINE__, mutex, message, __builtin_return_address(0))
#define MUTEX_ASSERT_IN(operation, mutex, condition, text)                                         \
    ((condition) ? (void)0 : MUTEX_ABORT_IN(operation, mutex, "assertion failed: " text))
#define MUTEX_ASSERT(mutex, condition, text) MUTEX_ASSERT_IN(__func__, mutex, condition, text)

static inline bool is_spin(const kmutex *mtx)
{
    return mtx->mtx_owner & MTX_SPIN;
}

static inline lwp *mutex_word_owner(std::uint32_t word)
{
    return reinterpret_cast<lwp *>(word & MTX_THREAD);
}

static inline std::uint32_t mutex_word_of(const lwp *l)
{
    return reinterpret_cast<std::uint32_t>(l);
}

static void mutex_dump(const volatile void *lock, lock_printer print)
{
    auto word = static_cast<const volatile kmutex *>(lock)->mtx_owner;

    print("owner field  : %#018lx wait/spin: %16d/%d\n", (unsigned long)(word & MTX_THREAD),
          int((word & MTX_WAITERS) != 0), int((word & MTX_SPIN) != 0));
}

constinit const lockops mutex_adaptive_lockops = {"Mutex", LOCKOPS_SLEEP, mutex_dump};
constinit const lockops mutex_spin_lockops = {"Mutex", LOCKOPS_SPIN, mutex_dump};

constinit const syncobj mutex_syncobj = {
    .sobj_flag = SOBJ_SLEEPQ_SORTED,
    .sobj_unsleep = turnstile_unsleep,
    .sobj_changepri = turnstile_changepri,
    .sobj_lendpri = sleepq_lendpri,
    .sobj_owner = mutex_owner,
};

[[gnu::cold, gnu::noinline]] static void mutex_abort(const char *function, std::size_t line,
                                                     const kmutex *mtx, const char *message,
                                                     const void *caller)
{
    /* Whatever the thread that panicked was doing, it may still write a dump. */
    if (!panicstr)
        lockdebug_abort(function, line, mtx,
                        is_spin(mtx) ? &mutex_spin_lockops : &mutex_adaptive_lockops, message,
                        caller);
}

void _mutex_init(kmutex *mtx, int, int ipl, std::uintptr_t)
{
    bool spin = unsigned(ipl) >= IPL_VM;

    mtx->mtx_owner = spin ? MTX_SPIN : 0;
    mtx->mtx_ipl = spin ? ipl : 0;
    mtx->mtx_lock = 0;
}

void mutex_init(kmutex *mtx, int type, int ipl)
{
    _mutex_init(mtx, type, ipl, 0);
}

void mutex_destroy(kmutex *mtx)
{
    if (is_spin(mtx)) {
        MUTEX_ASSERT(mtx, !mtx->mtx_lock, "!MUTEX_SPINBIT_LOCKED_P(mtx)");
    } else {
        MUTEX_ASSERT(mtx, !mutex_word_owner(mtx->mtx_owner), "!MUTEX_OWNED(owner)");
        MUTEX_ASSERT(mtx, !(mtx->mtx_owner & MTX_WAITERS), "!MUTEX_HAS_WAITERS(mtx)");
    }
    mtx->mtx_owner = MTX_DESTROYED;
}

/* The first spin mutex that a CPU takes remembers the level for the last one it releases. */
static inline void spin_raise(const kmutex *mtx)
{
    int before = splraise(mtx->mtx_ipl);
    cpu_info *ci = curcpu();

    if (ci->ci_mtx_count-- == 0) {
        ci->ci_mtx_oldspl = before;
        ci->ci_mtx_first = mtx;
    }
}

static inline void spin_lower()
{
    cpu_info *ci = curcpu();
    int before = ci->ci_mtx_oldspl;

    if (++ci->ci_mtx_count == 0)
        splx(before);
}

/* With one CPU, only the caller itself can hold the spin mutex that it finds held. */
void mutex_spin_retry(kmutex *mtx) UNCHECKED_LOCKS
{
    MUTEX_ABORT_IN(__func__, mtx, "locking against myself");
}

static void wait_and_take(kmutex *mtx, const void *caller)
{
    const std::uint32_t self = mutex_word_of(curlwp);
    std::uint32_t word = mtx->mtx_owner;

    for (;;) {
        if (word == 0) {
            word = atomic_cas_uint(&mtx->mtx_owner, 0, self);
            membar_enter();
            if (word == 0)
                return;
            continue;
        }
        if (nobody_else_runs())
            return; /* without the mutex, which its owner never releases */
        if ((word & MTX_THREAD) == self) {
            mutex_abort("mutex_vector_enter", __LINE__, mtx, "locking against myself", caller);
            return;
        }
        if (word == MTX_DESTROYED) {
            mutex_abort("mutex_vector_enter", __LINE__, mtx, "locking a destroyed mutex", caller);
            return;
        }

        /*
         * The owner clears the word before it looks for sleepers under the chain lock, so
         * it either sees this thread there or makes the compare fail.
         */
        turnstile *ts = turnstile_lookup(mtx);
        std::uint32_t found = atomic_cas_uint(&mtx->mtx_owner, word, word | MTX_WAITERS);
        membar_enter();
        if (found == word)
            turnstile_block(ts, TS_WRITER_Q, mtx, &mutex_syncobj, false);
        else
            turnstile_exit(mtx);
        word = mtx->mtx_owner;
    }
}

[[gnu::noinline]] static void enter_adaptive(kmutex *mtx)
{
    MUTEX_ASSERT_IN("mutex_vector_enter", mtx, curlwp, "curthread != 0");
    MUTEX_ASSERT_IN("mutex_vector_enter", mtx, !cpu_intr_p(), "!cpu_intr_p()");

    const wait_watch watch("the mutex", mtx, mutex_owner);
    kpreempt_disable();
    wait_and_take(mtx, __builtin_return_address(0));
    kpreempt_enable();
}

/* Most that come here have a spin mutex and do not know it. */
void mutex_vector_enter(kmutex *mtx) UNCHECKED_LOCKS
{
    if (is_spin(mtx))
        mutex_spin_enter(mtx);
    else
        enter_adaptive(mtx);
}

[[gnu::noinline]] static void exit_adaptive(kmutex *mtx)
{
    MUTEX_ASSERT_IN("mutex_vector_exit", mtx, mutex_word_owner(mtx->mtx_owner) == curlwp,
                    "MUTEX_OWNER(mtx->mtx_owner) == curthread");
    if (panicstr && mutex_word_owner(mtx->mtx_owner) != curlwp)
        return;

    turnstile *ts = turnstile_lookup(mtx);
    membar_exit();
    mtx->mtx_owner = 0;
    if (ts)
        turnstile_wakeup(ts, TS_WRITER_Q, TS_WAITERS(ts, TS_WRITER_Q), nullptr);
    else
        turnstile_exit(mtx);
}

[[gnu::cold, gnu::noinline]] static void exit_unheld(kmutex *mtx)
{
    MUTEX_ABORT_IN("mutex_vector_exit", mtx, "exiting unheld spin mutex");
    spin_lower();
}

/* Here, a spin mutex may turn out to be free. */
void mutex_vector_exit(kmutex *mtx) UNCHECKED_LOCKS
{
    if (!is_spin(mtx))
        exit_adaptive(mtx);
    else if (mtx->mtx_lock)
        mutex_spin_exit(mtx);
    else
        exit_unheld(mtx);
}

int mutex_tryenter(kmutex *mtx)
{
    if (is_spin(mtx)) {
        spin_raise(mtx);
        if (atomic_cas_uint(&mtx->mtx_lock, 0, 1) != 0) {
            spin_lower();
            return 0;
        }
    } else {
        MUTEX_ASSERT(mtx, curlwp, "curthread != 0");
        if (atomic_cas_uint(&mtx->mtx_owner, 0, mutex_word_of(curlwp)) != 0)
            return 0;
    }
    membar_enter();
    return 1;
}

lwp *mutex_owner(const void *lock)
{
    auto mtx = static_cast<const kmutex *>(lock);

    MUTEX_ASSERT(mtx, !is_spin(mtx), "MUTEX_ADAPTIVE_P(mtx->mtx_owner)");
    return mutex_word_owner(mtx->mtx_owner);
}

bool mutex_owner_running(const kmutex *mtx)
{
    return mutex_owner(mtx) == curlwp;
}

int mutex_ownable(const kmutex *)
{
    return 1;
}
