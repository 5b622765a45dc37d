/*
 * Rules about locks that a tool checks. They stand where a function or a field is declared, and
 * tools/check_locks has clang compare them with the kernel's sources. For gcc they are nothing.
 *
 *     struct lease_desk {
 *         kmutex ld_lock;
 *         int ld_lent GUARDED_BY(ld_lock);
 *     };
 *     void lease_return(lease_desk *desk) EXCLUDES(desk->ld_lock);   takes it
 *     void lease_expire(lease_desk *desk) REQUIRES(desk->ld_lock);   the caller holds it
 *
 * The tool compares names: it does not know that two pointers lead to the same lock.
 */
#pragma once

#ifdef __clang__
#define LOCK_RULE(...) __attribute__((__VA_ARGS__))
#else
#define LOCK_RULE(...)
#endif

/* Of types: a lock, and a guard that holds one for a scope. */
#define CAPABILITY(what) LOCK_RULE(capability(what))
#define SCOPED_GUARD     LOCK_RULE(scoped_lockable)

/* Of fields and globals; the second one is about what a pointer points to. */
#define GUARDED_BY(lock)         LOCK_RULE(guarded_by(lock))
#define POINTEE_GUARDED_BY(lock) LOCK_RULE(pt_guarded_by(lock))

/*
 * Of fields that are written under the lock and that anybody may read, such as words of flags: a
 * reader without the lock bears that the value may change the next moment. `|=` and `++` write,
 * and so does an assignment to a part of the field, or what puts things into a list and takes them
 * out. Of lists, only a `pslist` can be read meanwhile; others want GUARDED_BY. The tool goes by
 * the name of the field, which no other record has.
 *
 *     unsigned ld_flags WRITES_GUARDED_BY(ld_lock);
 */
#define WRITES_GUARDED_BY(lock) GUARDED_BY(lock)

/* Of locks that no field of their record names: what they guard. */
#define GUARDS(what)

/* Of functions: what the caller holds, before and after. */
#define REQUIRES(...) LOCK_RULE(requires_capability(__VA_ARGS__))
#define EXCLUDES(...) LOCK_RULE(locks_excluded(__VA_ARGS__))

/*
 * Held before and after, but given up for a while: what the caller has seen under the lock may be
 * old afterwards.
 */
#define LETS_GO(lock) REQUIRES(lock)

/* Held afterwards but not before, and the other way round. Without a name: what the guard holds. */
#define ACQUIRES(...) LOCK_RULE(acquire_capability(__VA_ARGS__))
#define RELEASES(...) LOCK_RULE(release_capability(__VA_ARGS__))

/* Held afterwards if the function returns `result`: true for anything but 0. */
#define TRY_ACQUIRES(result, ...) LOCK_RULE(try_acquire_capability(result, __VA_ARGS__))

/* A lock that several may hold as readers. `RELEASES_ANY` gives back either. */
#define TRY_ACQUIRES_SHARED(result, ...)                                                           \
    LOCK_RULE(try_acquire_shared_capability(result, __VA_ARGS__))
#define REQUIRES_SHARED(...) LOCK_RULE(requires_shared_capability(__VA_ARGS__))
#define ACQUIRES_SHARED(...) LOCK_RULE(acquire_shared_capability(__VA_ARGS__))
#define RELEASES_SHARED(...) LOCK_RULE(release_shared_capability(__VA_ARGS__))
#define RELEASES_ANY(...)    LOCK_RULE(release_generic_capability(__VA_ARGS__))

/*
 * From then on the tool believes that the lock is held. So it does when asked about a lock of many
 * names, a thread's or a reader/writer lock; about a mutex, only mutex_is_held() makes it.
 */
#define ASSERTS_HELD(...)        LOCK_RULE(assert_capability(__VA_ARGS__))
#define ASSERTS_HELD_SHARED(...) LOCK_RULE(assert_shared_capability(__VA_ARGS__))

/*
 * A name for all locks of a kind, where many pointers lead to each of them: rules that have it are
 * kept if any one of the kind is held. Functions that lead to such a lock RETURNS_LOCK(name).
 */
#define LOCK_KIND(name) extern struct kmutex name

/* The function returns this lock: `REQUIRES(lock_of(thing))` then means the lock itself. */
#define RETURNS_LOCK(lock) LOCK_RULE(lock_returned(lock))

/* For the few functions that take locks in a way that the tool cannot follow: say why. */
#define UNCHECKED_LOCKS LOCK_RULE(no_thread_safety_analysis)

/* Of functions that set a record up or take it apart: nobody else sees it. */
#define HAS_IT_ALONE UNCHECKED_LOCKS

/* Of the debugger's functions: nobody else runs. */
#define SYSTEM_STANDS_STILL UNCHECKED_LOCKS

/*
 * The value that a guarded field has at the moment, for who may do without the lock. A comment
 * beside it says why.
 */
template <class T>
[[gnu::always_inline]] inline T read_unlocked(const T &field) UNCHECKED_LOCKS
{
    return field;
}
