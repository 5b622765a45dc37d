/* Reports of lock misuse, and what the debugger can tell of a lock. */
#include "kern/sync/lockdebug.h"
#include "kern/base/assert.h"
#include "kern/base/debugger.h"
#include "kern/base/printf.h"
#include "kern/cpu/info.h"
#include "machine/atomic.h"

static constinit volatile unsigned ld_panic = 0; /* errors seen; only the first is reported */

void lockdebug_abort(const char *function, std::size_t line, const volatile void *lock,
                     const lockops *ops, const char *message, const void *caller)
{
    // The atomic count lets just one CPU through, the one that gets 1. Later errors return to
    // their caller without a report, also those raised while the first is being printed.
    if (atomic_inc_uint_nv(&ld_panic) > 1)
        return;

    char symbol[128];
    db_symstr(symbol, sizeof(symbol), reinterpret_cast<std::uintptr_t>(lock), DB_STGY_XTRN);
    int cpu = curcpu()->ci_data.cpu_index;

    printf("%s error: %s,%zu: %s\n\n"
           "lock address : %s\n"
           "current cpu  : %18d\n"
           "current lwp  : %#018lx\n",
           ops->lo_name, function, line, message, symbol, cpu,
           reinterpret_cast<unsigned long>(curlwp));
    // The buffer is used a second time, so the lock's own symbol has to be printed before this.
    db_symstr(symbol, sizeof(symbol), reinterpret_cast<std::uintptr_t>(caller), DB_STGY_XTRN);
    printf("called from  : %s\n", symbol);
    // Each kind of lock brings its own dump; the kernel lock's shows the CPU's holds and who
    // waits.
    ops->lo_dump(lock, printf);
    printf("\n");
    panic("lock error: %s: %s,%zu: %s: lock %p cpu %d lwp %p", ops->lo_name, function, line,
          message, const_cast<void *>(lock), cpu, static_cast<void *>(curlwp));
}

void lockdebug_dismiss()
{
    // Counts as an error already seen, so lockdebug_abort() stays silent from now on.
    atomic_inc_uint(&ld_panic);
}

void lockdebug_lock_print(void *lock, lock_printer print)
{
    auto address = reinterpret_cast<std::uintptr_t>(lock);
    char symbol[128];
    std::uint32_t word;

    print("WARNING: lock print is unreliable without LOCKDEBUG\n");
    db_symstr(symbol, sizeof(symbol), address, DB_STGY_XTRN);
    db_read_bytes(address, sizeof(word), reinterpret_cast<char *>(&word));
    // The low three bits are taken as flags and the rest as the owner's address: 0x80001235 gives
    // owner 0x80001230 and bits 0x5.
    print("%s: possible owner: %p, bits: 0x%x\n", symbol, reinterpret_cast<void *>(word & ~7u),
          word & 7);
}

static void lockdebug_refuse(lock_printer print)
{
    print("Sorry, kernel not built with the LOCKDEBUG option.\n");
}

void lockdebug_show_all_locks(lock_printer print, const char *)
{
    lockdebug_refuse(print);
}

void lockdebug_show_lockstats(lock_printer print, const char *)
{
    lockdebug_refuse(print);
}
