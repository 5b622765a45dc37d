/*
 * The records behind futexes. Lock order: a record's `fx_qlock`, of two the one at the lower
 * address first, then a waiter's `fw_lock`. The table's lock is taken alone.
 */
#pragma once

#include "abi/futex.h"
#include "abi/types.h"
#include "kern/base/user_ptr.h"
#include "kern/sync/condvar.h"
#include "kern/sync/mutex.h"
#include "lib/libkern/list.h"
#include "libc/gen/rb_tree.h"
#include "uvm/object/voaddr.h"

using futex_word = user_ptr<std::uint32_t>;

struct futex;

/*
 * A thread that waits, on its stack. It is queued until somebody wakes it, which takes it off and
 * clears `fw_bitset`, or until it gives up: then it is `fw_aborting`, and nobody else touches it.
 */
struct futex_wait {
    kmutex fw_lock;
    kcondvar fw_cv;
    futex *fw_futex; /* changes when the waiter is moved */
    tailq_link<futex_wait> fw_entry;
    int fw_bitset;
    bool fw_aborting GUARDED_BY(fw_lock);
};

/* Lives as long as it has references: one for each waiter, and those of who works on it. */
struct futex {
    uvm_voaddr fx_place;
    volatile unsigned fx_refcnt;
    rb_node fx_node;
    kmutex fx_qlock;
    /* First come, first served. */
    tailq<futex_wait, &futex_wait::fw_entry> fx_queue GUARDED_BY(fx_qlock);
};

/*
 * Where a word is: in what the memory consists of, which other processes may see elsewhere; or,
 * for a private one or in memory that is not shared, at an address of the current process. What
 * it names is held until the end of the scope, or by a record that takes it over.
 */
class futex_key
{
public:
    futex_key() = default;
    ~futex_key();
    futex_key(const futex_key &) = delete;
    futex_key &operator=(const futex_key &) = delete;

    int find(futex_word, bool shared); /* EINVAL: not aligned; EFAULT */
    const uvm_voaddr &place() const { return place_; }
    uvm_voaddr keep();

private:
    uvm_voaddr place_ = {};
};

/* A reference to a record, for a scope. */
class futex_ref
{
public:
    futex_ref() = default;
    ~futex_ref();
    futex_ref(const futex_ref &) = delete;
    futex_ref &operator=(const futex_ref &) = delete;

    void look_up(const futex_key &); /* null: nobody waits there */
    int create(futex_key *);         /* look up, or make one. ENOMEM */
    futex *keep();                   /* the reference is a waiter's now */

    explicit operator bool() const { return futex_; }
    futex *operator->() const { return futex_; }
    futex *get() const { return futex_; }

private:
    futex *futex_ = nullptr;
};

void futex_rele(futex *);
void futex_robust_init();

/* Wake up to `count` waiters that have one of the bits. How many it were. */
int futex_wake(futex *f, int count, int bitset) REQUIRES(f->fx_qlock);
void futex_requeue(futex *from, futex *to, int count) REQUIRES(from->fx_qlock, to->fx_qlock);

/* The same from the beginning. */
int futex_wake_at(const futex_key &, int count, int bitset);

/* The word has the value. */
bool futex_word_is(futex_word, int value);

/* A time limit, which may be null. `absolute`: a time on the clock. */
struct futex_limit {
    clockid_t clock;
    bool absolute;
    const timespec *time;
};

/* EAGAIN: the word has another value; ETIMEDOUT, EINTR, ERESTART, EINVAL, EFAULT, ENOMEM. */
int futex_func_wait(futex_word, bool shared, int value, int bitset, const futex_limit &);
