/* Taking and leaving a reader/writer lock that nobody else has, for who cannot afford a call. */
#pragma once

#include "kern/sync/rwlock.h"
#include "machine/atomic.h"

/* What the lock's word is while the current thread has it, and nobody waits for it. */
[[gnu::always_inline]] inline std::uint32_t rw_held_alone(krw_t how)
{
    return how == RW_READER ? std::uint32_t{RW_READ_INCR}
                            : reinterpret_cast<std::uintptr_t>(curlwp) | RW_WRITE_LOCKED;
}

/* False: it is a case for rw_enter() or rw_exit(), and nothing has happened. */
[[gnu::always_inline]] inline bool rw_enter_free(krwlock *rw, krw_t how) TRY_ACQUIRES(true, *rw)
{
    const std::uint32_t taken = rw_held_alone(how);
    return atomic_change(&rw->rw_owner, [taken](unsigned old) { return old ? old : taken; }) == 0;
}
[[gnu::always_inline]] inline bool rw_exit_alone(krwlock *rw) RELEASES_ANY(*rw)
    TRY_ACQUIRES(false, *rw)
{
    bool alone;
    atomic_change(&rw->rw_owner, [&alone](unsigned old) {
        alone = old == rw_held_alone(RW_WRITER) || old == rw_held_alone(RW_READER);
        return alone ? 0 : old;
    });
    return alone;
}

/* rw_guard, for a lock that is nearly always free. */
template <krw_t Operation>
class SCOPED_GUARD rw_free_guard
{
public:
    explicit rw_free_guard(krwlock &lock) ACQUIRES_SHARED(lock) : lock_(lock)
    {
        if (!rw_enter_free(&lock_, Operation))
            rw_enter(&lock_, Operation);
    }
    ~rw_free_guard() RELEASES_ANY()
    {
        if (!rw_exit_alone(&lock_))
            rw_exit(&lock_);
    }
    rw_free_guard(const rw_free_guard &) = delete;
    rw_free_guard &operator=(const rw_free_guard &) = delete;

private:
    krwlock &lock_;
};
