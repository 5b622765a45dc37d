/*
 * A sleeping lock that any number of readers or one writer hold.
 *
 * All of it is one word: a writer's address with RW_WRITE_LOCKED, or the number of readers
 * in units of RW_READ_INCR. While a writer waits, new readers wait behind it; a writer that
 * leaves lets the waiting readers in first. So neither side starves the other, and a thread
 * that holds a read lock must not take it a second time.
 *
 * A lock of zeroes is free and needs no rw_init().
 */
#pragma once

#include "kern/base/annotations.h"
#include "machine/curlwp.h"
#include <cstdint>

struct lwp;

struct CAPABILITY("rwlock") krwlock {
    volatile std::uint32_t rw_owner;
};

/* The low bits of the word; above them stands the writer's address or the readers' number. */
enum : std::uint32_t {
    RW_HAS_WAITERS = 0x01,
    RW_WRITE_WANTED = 0x02, /* new readers wait too */
    RW_WRITE_LOCKED = 0x04,
    RW_NODEBUG = 0x10, /* kept by everything */
    RW_FLAGS = 0x1f,
    RW_READ_INCR = 0x20,
    RW_THREAD = ~std::uint32_t{RW_FLAGS},
};

enum krw_t : int {
    RW_READER = 0,
    RW_WRITER = 1,
};

extern "C" {
void rw_init(krwlock *);
void _rw_init(krwlock *, std::uintptr_t return_address);
void rw_destroy(krwlock *);

void rw_enter(krwlock *, krw_t);
/* Signals end this wait. 0: the thread has the lock; EINTR, ERESTART. */
int rw_enter_catching(krwlock *, krw_t);
void rw_enter_writer(krwlock *rw) ACQUIRES(*rw); /* the same as rw_enter(lock, RW_WRITER) */
void rw_exit(krwlock *rw) RELEASES_ANY(*rw);
int rw_tryenter(krwlock *, krw_t); /* 1 when taken */

/*
 * The same three; lock reports show them by these names. The machine's rw_enter() and rw_exit()
 * come here when the lock is not simply free, or not simply the caller's.
 */
void rw_vector_enter(krwlock *, krw_t);
void rw_vector_exit(krwlock *);
int rw_vector_tryenter(krwlock *, krw_t);

void rw_downgrade(krwlock *);
int rw_tryupgrade(krwlock *); /* 1 when the only reader became the writer */

bool rw_read_held(const krwlock *); /* by anybody */
krw_t rw_lock_op(const krwlock *);
lwp *rw_owner(const void *);
bool rw_owner_running(const krwlock *);

/* Locks that several records share. */
void rw_obj_init();
krwlock *rw_obj_alloc();
krwlock *rw_obj_tryalloc();
void rw_obj_hold(krwlock *);
bool rw_obj_free(krwlock *);
unsigned rw_obj_refcnt(krwlock *);
}

/* By anybody, in any way. Inline for the many assertions that ask, as is the next one. */
inline bool rw_lock_held(const krwlock *rw) ASSERTS_HELD_SHARED(*rw)
{
    return rw && (rw->rw_owner & RW_THREAD) != 0;
}

/* By the current thread. */
inline bool rw_write_held(const krwlock *rw) ASSERTS_HELD(*rw)
{
    return rw && (rw->rw_owner & (RW_THREAD | RW_WRITE_LOCKED)) ==
                     (reinterpret_cast<std::uintptr_t>(curlwp) | RW_WRITE_LOCKED);
}

/* Hold a lock for a scope. */
template <krw_t Operation>
class SCOPED_GUARD rw_guard
{
public:
    explicit rw_guard(krwlock &lock)
        requires(Operation == RW_WRITER)
    ACQUIRES(lock) : lock_(lock)
    {
        rw_enter_writer(&lock_);
    }
    explicit rw_guard(krwlock &lock)
        requires(Operation == RW_READER)
    ACQUIRES_SHARED(lock) : lock_(lock)
    {
        rw_enter(&lock_, RW_READER);
    }
    ~rw_guard() RELEASES_ANY() { rw_exit(&lock_); }
    rw_guard(const rw_guard &) = delete;
    rw_guard &operator=(const rw_guard &) = delete;

private:
    krwlock &lock_;
};

/* The same for who must not wait: false if the lock cannot be had at once. */
template <krw_t Operation>
class rw_try_guard
{
public:
    explicit rw_try_guard(krwlock &lock) : lock_(rw_tryenter(&lock, Operation) ? &lock : nullptr) {}
    ~rw_try_guard()
    {
        if (lock_)
            rw_exit(lock_);
    }
    rw_try_guard(const rw_try_guard &) = delete;
    rw_try_guard &operator=(const rw_try_guard &) = delete;

    explicit operator bool() const { return lock_ != nullptr; }

private:
    krwlock *const lock_;
};

using rw_read_guard = rw_guard<RW_READER>;
using rw_write_guard = rw_guard<RW_WRITER>;
