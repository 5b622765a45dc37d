/*
 * Reports of lock misuse. Each kind of lock describes itself with a `lockops`; the report
 * names the lock, its holder and the place, and panics.
 */
#pragma once

#include <cstddef>
#include <cstdint>

enum lock_kind : int {
    LOCKOPS_SLEEP = 0,
    LOCKOPS_SPIN = 1,
};

using lock_printer = void (*)(const char *format, ...);

struct lockops {
    const char *lo_name;
    lock_kind lo_type;
    void (*lo_dump)(const volatile void *lock, lock_printer);
};

extern "C" {
/*
 * `caller` is the address that the function was called from. Returns only when an earlier lock
 * error was reported already.
 */
void lockdebug_abort(const char *function, std::size_t line, const volatile void *lock,
                     const lockops *, const char *message, const void *caller)
    __attribute__((cold));
void lockdebug_lock_print(void *lock, lock_printer);
void lockdebug_show_all_locks(lock_printer, const char *modifiers);
void lockdebug_show_lockstats(lock_printer, const char *modifiers);
void lockdebug_dismiss();
}
