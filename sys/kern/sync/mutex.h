/*
 * The kernel's basic lock. Its level, given once, decides which of two locks it is:
 *
 * - adaptive (below IPL_VM): it has an owner, and who finds it held sleeps on a turnstile,
 *   lending the owner its priority. Never taken by a hardware interrupt's handler.
 * - spin (from IPL_VM): it raises the CPU's level while it is held, so that no handler that
 *   takes it too can run. Holding one, a thread must not sleep. The level falls back when
 *   the CPU's last spin mutex is released, in whatever order.
 *
 * The owner word is 0 while an adaptive mutex is free, else the owner's address, with
 * MTX_WAITERS set while somebody sleeps on it. A spin mutex's owner word always is
 * MTX_SPIN, which sends whoever takes it with mutex_enter() to the slow path.
 *
 * A mutex of zeroes is a free adaptive one, so a static one needs no mutex_init().
 */
#pragma once

#include "kern/base/annotations.h"
#include "machine/curlwp.h"
#include "machine/ipl.h"
#include <cstdint>

struct lwp;

struct CAPABILITY("mutex") kmutex {
    volatile std::uint32_t mtx_owner;
    std::int32_t mtx_ipl;
    volatile std::uint32_t mtx_lock; /* of a spin mutex: 1 while it is held */
};

static_assert(sizeof(kmutex) == 12);

inline constexpr std::uint32_t MTX_SPIN = 0x1;
inline constexpr std::uint32_t MTX_WAITERS = 0x2;
inline constexpr std::uint32_t MTX_THREAD = ~std::uint32_t{0xf};

/* Says what a mutex is for; only the level decides how it works. */
enum kmutex_type : int {
    MUTEX_DEFAULT = 0,
    MUTEX_SPIN = 1,
    MUTEX_ADAPTIVE = 2,
};

extern "C" {
void mutex_init(kmutex *, int type, int ipl);
void _mutex_init(kmutex *, int type, int ipl, std::uintptr_t return_address);
void mutex_destroy(kmutex *);

void mutex_enter(kmutex *mutex) ACQUIRES(*mutex);
void mutex_exit(kmutex *mutex) RELEASES(*mutex);
int mutex_tryenter(kmutex *mutex) /* 1 when it was free and is taken now */
    TRY_ACQUIRES(true, *mutex);

/* Faster, for a mutex that is known to be a spin mutex. */
void mutex_spin_enter(kmutex *mutex) ACQUIRES(*mutex);
void mutex_spin_exit(kmutex *mutex) RELEASES(*mutex);

lwp *mutex_owner(const void *);
bool mutex_owner_running(const kmutex *);
int mutex_ownable(const kmutex *);

/* Where the fast paths go when the mutex is not simply free, or not simply ours. */
void mutex_vector_enter(kmutex *mutex) ACQUIRES(*mutex);
void mutex_vector_exit(kmutex *mutex) RELEASES(*mutex);
void mutex_spin_retry(kmutex *mutex) ACQUIRES(*mutex);

/* Mutexes that several records share; the last mutex_obj_free() gives the memory back. */
void mutex_obj_init();
kmutex *mutex_obj_alloc(int type, int ipl);
kmutex *mutex_obj_tryalloc(int type, int ipl);
void mutex_obj_hold(kmutex *);
bool mutex_obj_free(kmutex *);
unsigned mutex_obj_refcnt(kmutex *);
}

/*
 * By the current thread; of a spin mutex: by this CPU. So many assertions ask that it is inline,
 * with the answer for adaptive ones first.
 */
inline bool mutex_owned(const kmutex *mtx)
{
    if (!mtx)
        return false;
    const std::uint32_t owner = mtx->mtx_owner;
    if ((owner ^ reinterpret_cast<std::uintptr_t>(curlwp)) <= ~MTX_THREAD)
        return true;
    return owner == MTX_SPIN && mtx->mtx_lock != 0;
}

/*
 * To assert that a mutex is held proves nothing to the tool. This does, for the few places where no
 * rule can tell; a comment beside it says how it comes that the mutex is held.
 */
inline void mutex_is_held([[maybe_unused]] const kmutex &mtx) ASSERTS_HELD(mtx) {}

/* Two records may point to the same mutex: tells the tool another name of the one that is held. */
inline void mutex_is_also([[maybe_unused]] const kmutex &held, [[maybe_unused]] const kmutex &name)
    REQUIRES(held) ASSERTS_HELD(name)
{
}

/* Holds a mutex for a scope. */
class SCOPED_GUARD mutex_guard
{
public:
    explicit mutex_guard(kmutex &mutex) ACQUIRES(mutex) : mutex_(mutex) { mutex_enter(&mutex_); }
    ~mutex_guard() RELEASES() { mutex_exit(&mutex_); }
    mutex_guard(const mutex_guard &) = delete;
    mutex_guard &operator=(const mutex_guard &) = delete;

private:
    kmutex &mutex_;
};

class SCOPED_GUARD mutex_spin_guard
{
public:
    explicit mutex_spin_guard(kmutex &mutex) ACQUIRES(mutex) : mutex_(mutex)
    {
        mutex_spin_enter(&mutex_);
    }
    ~mutex_spin_guard() RELEASES() { mutex_spin_exit(&mutex_); }
    mutex_spin_guard(const mutex_spin_guard &) = delete;
    mutex_spin_guard &operator=(const mutex_spin_guard &) = delete;

private:
    kmutex &mutex_;
};
