#include "vfs/file/advlock.h"

#include "abi/errno.h"
#include "kern/alloc/pool.h"
#include "kern/auth/cred.h"
#include "kern/base/assert.h"
#include "kern/process/identity/uidinfo.h"
#include "kern/process/limits/limits.h"
#include "kern/process/proc.h"
#include "kern/thread/life.h"
#include "kern/thread/lwp.h"
#include "vfs/vnode/vnode_impl.h"
#include <array>
#include <climits>
#include <new>
#include <utility>

/*
 * A granted lock, or a request that waits. The granted ones of a file are a list, by their first
 * bytes. Those of one owner do not overlap.
 */
struct lockf {
    kcondvar lf_cv;
    std::int16_t lf_flags;
    std::int16_t lf_type;
    off_t lf_start;
    off_t lf_end; /* the last byte; -1: to the end, wherever that will be */
    void *lf_id;
    pid_t lf_pid;    /* who asked for it */
    vnode *lf_vnode; /* by way of which it was asked for */
    lockf **lf_head;
    lockf *lf_next; /* of a request: the lock that it waits for */
    tailq_link<lockf> lf_owned;
    tailq_link<lockf> lf_block;
    tailq<lockf, &lockf::lf_block> lf_blkhd; /* requests that wait for this one */
    uid_t lf_uid;
};

static constexpr char lockstr[] = "lockf";
static constexpr int maxlockdepth = 50;

static constinit pool_cache_of<lockf> *lockf_cache = nullptr;
static constinit kmutex lockf_lock = {}; /* the lists of all files, and what is on them */

/* The granted locks of processes, by the process: they go with it. */
static constinit tailq<lockf, &lockf::lf_owned> owned[32] GUARDED_BY(lockf_lock);

static auto &owned_by(const void *process) REQUIRES(lockf_lock)
{
    return owned[reinterpret_cast<std::uintptr_t>(process) / sizeof(proc) % std::size(owned)];
}

static int lf_ctor(void *, void *object, unsigned)
{
    auto *lock = new (object) lockf{};
    cv_init(&lock->lf_cv, lockstr);
    return 0;
}

static void lf_dtor(void *, void *object)
{
    cv_destroy(&static_cast<lockf *>(object)->lf_cv);
}

void lf_init() HAS_IT_ALONE
{
    lockf_cache = pool_cache_init<lockf>({.name = "lockf", .ctor = lf_ctor, .dtor = lf_dtor});
    mutex_init(&lockf_lock, MUTEX_DEFAULT, IPL_NONE);
    for (auto &list : owned)
        list.init();
}

/* How many locks a user may have: twice or four times as many as files, or any number. */
enum allowance : unsigned { ANY = 0, REQUEST = 2, SPLIT = 4 };

static lockf *lf_alloc(allowance allowed)
{
    uidinfo *user = uid_acting(curlwp->l_cred);
    const bool is_limited = user->ui_uid != 0 && allowed != ANY;
    if (!uid_take(user, &uidinfo::ui_lockcnt, 1, is_limited ? allowed * maxfiles : UINT_MAX))
        return nullptr;
    lockf *lock = pool_cache_get(lockf_cache, PR_WAITOK);
    lock->lf_uid = user->ui_uid;
    return lock;
}

static void lf_free(lockf *lock)
{
    KASSERT(lock->lf_blkhd.empty());
    uid_give(uid_lookup(lock->lf_uid), &uidinfo::ui_lockcnt, 1);
    pool_cache_put(lockf_cache, lock);
}

static void wake_waiters(lockf *lock) REQUIRES(lockf_lock)
{
    while (lockf *waiter = lock->lf_blkhd.pop_front()) {
        waiter->lf_next = nullptr;
        cv_broadcast(&waiter->lf_cv);
    }
}

/* A granted lock gets to its place in the list, which is not before `link`. */
static void enter(lockf **link, lockf *lock) REQUIRES(lockf_lock)
{
    while (*link && (*link)->lf_start < lock->lf_start)
        link = &(*link)->lf_next;
    lock->lf_next = *link;
    *link = lock;
}

static void own_file_lock(lockf *lock) REQUIRES(lockf_lock)
{
    if (lock->lf_flags & F_POSIX)
        owned_by(lock->lf_id).push_back(lock);
}

/* The lock is in no list of its file any more. */
static void forget_file_lock(lockf *lock) REQUIRES(lockf_lock)
{
    wake_waiters(lock);
    if (lock->lf_flags & F_POSIX)
        owned_by(lock->lf_id).remove(lock);
    lf_free(lock);
}

static bool ends_before(const lockf &lock, off_t offset)
{
    return lock.lf_end != -1 && lock.lf_end < offset;
}

static bool overlap(const lockf &a, const lockf &b)
{
    return !ends_before(a, b.lf_start) && !ends_before(b, a.lf_start);
}

/* Does `a` reach as far as `b`, or further? */
static bool reaches(const lockf &a, const lockf &b)
{
    return a.lf_end == -1 || (b.lf_end != -1 && a.lf_end >= b.lf_end);
}

/*
 * Somebody else's lock that keeps the request from being granted. A process that takes both kinds
 * of locks on a file would wait for itself.
 */
static lockf *find_blocker(const lockf *request) REQUIRES(lockf_lock)
{
    for (lockf *lock = *request->lf_head; lock && !ends_before(*request, lock->lf_start);
         lock = lock->lf_next)
        if (lock->lf_id != request->lf_id && overlap(*lock, *request) &&
            (lock->lf_type == F_WRLCK || request->lf_type == F_WRLCK) &&
            (lock->lf_pid != request->lf_pid || !((lock->lf_flags ^ request->lf_flags) & F_POSIX)))
            return lock;
    return nullptr;
}

/*
 * The lock that the only thread of a process waits for, when it is a process's; null: the chain
 * ends here.
 */
static lockf *awaited_lock(proc *p) REQUIRES(lockf_lock)
{
    mutex_guard guard(*p->p_lock);
    lwp *l = lwp_find_first(p);
    if (!l || lwp_count(p) > 1)
        return nullptr;
    lwp_lock(l);
    const bool waits = l->l_wchan && l->l_wmesg == lockstr;
    auto *request = waits ? record_of<lockf, &lockf::lf_cv>(
                                static_cast<kcondvar *>(const_cast<void *>(l->l_wchan)))
                          : nullptr;
    lwp_unlock(l);
    lockf *lock = request ? request->lf_next : nullptr;
    return lock && lock->lf_flags & F_POSIX ? lock : nullptr;
}

/* Would the current process wait for somebody who waits for it? */
static bool is_deadlock(const lockf *blocker) REQUIRES(lockf_lock)
{
    for (int depth = 0; depth < maxlockdepth; depth++) {
        blocker = awaited_lock(static_cast<proc *>(blocker->lf_id));
        if (!blocker)
            return false;
        if (blocker->lf_id == curlwp->l_proc)
            return true;
    }
    return true;
}

static void unlock_range(lockf **head, const lockf &range, lockf **spare) REQUIRES(lockf_lock);

/* Whoever sees that no lock keeps the file has its locks taken away later, or not at all. */
static bool has_lost_file(const vnode *vp)
{
    return VNODE_TO_VIMPL(vp)->vi_state >= VS_RECLAIMING;
}

/* Until nobody is in the way. */
static int wait_for_others(lockf *request) LETS_GO(lockf_lock)
{
    while (lockf *blocker = find_blocker(request)) {
        if (!(request->lf_flags & F_WAIT))
            return EAGAIN;
        if (request->lf_flags & F_POSIX && blocker->lf_flags & F_POSIX && is_deadlock(blocker))
            return EDEADLK;
        /* Whoever wants more than the shared lock that he has must not keep others out with it. */
        if (request->lf_flags & F_FLOCK && request->lf_type == F_WRLCK)
            unlock_range(request->lf_head, *request, nullptr);
        blocker = find_blocker(request);
        if (!blocker)
            return 0;
        request->lf_next = blocker;
        blocker->lf_blkhd.push_back(request);
        const int error = cv_wait_sig(&request->lf_cv, &lockf_lock);
        if (lockf *still = std::exchange(request->lf_next, nullptr))
            still->lf_blkhd.remove(request);
        if (error)
            return error;
        if (has_lost_file(request->lf_vnode))
            return EBADF;
    }
    return 0;
}

/* The part of a lock behind a range in its middle becomes a lock of its own, the spare one. */
static void split_behind(lockf *lock, const lockf &range, lockf **spare) REQUIRES(lockf_lock)
{
    lockf *rest = std::exchange(*spare, nullptr);
    KASSERT(rest);
    rest->lf_flags = lock->lf_flags;
    rest->lf_type = lock->lf_type;
    rest->lf_start = range.lf_end + 1;
    rest->lf_end = lock->lf_end;
    rest->lf_id = lock->lf_id;
    rest->lf_pid = lock->lf_pid;
    rest->lf_vnode = lock->lf_vnode;
    rest->lf_head = lock->lf_head;
    own_file_lock(rest);
    enter(&lock->lf_next, rest);
}

/* Take the range out of whatever the owner holds. */
static void unlock_range(lockf **head, const lockf &range, lockf **spare)
{
    for (lockf **link = head; lockf *lock = *link;) {
        if (ends_before(range, lock->lf_start))
            return;
        if (lock->lf_id != range.lf_id || !overlap(*lock, range)) {
            link = &lock->lf_next;
            continue;
        }
        const bool front_stays = lock->lf_start < range.lf_start;
        const bool back_stays = !reaches(range, *lock);
        if (front_stays) {
            wake_waiters(lock);
            if (back_stays)
                split_behind(lock, range, spare);
            lock->lf_end = range.lf_start - 1;
            link = &lock->lf_next;
            continue;
        }
        *link = lock->lf_next;
        if (back_stays) {
            wake_waiters(lock);
            lock->lf_start = range.lf_end + 1;
            enter(link, lock);
        } else {
            forget_file_lock(lock);
        }
    }
}

/* The owner's lock that has the range already, of that type. */
static bool is_held(const lockf *request) REQUIRES(lockf_lock)
{
    for (const lockf *lock = *request->lf_head; lock && lock->lf_start <= request->lf_start;
         lock = lock->lf_next)
        if (lock->lf_id == request->lf_id && lock->lf_type == request->lf_type &&
            reaches(*lock, *request))
            return true;
    return false;
}

/* The request becomes a lock, or is not needed; `*taken` says which. */
static int set_lock(lockf *request, lockf **spare, bool *taken) LETS_GO(lockf_lock)
{
    if (int error = wait_for_others(request))
        return error;
    if (is_held(request))
        return 0;
    unlock_range(request->lf_head, *request, spare);
    own_file_lock(request);
    enter(request->lf_head, request);
    *taken = true;
    return 0;
}

static void describe_blocker(const lockf *request, flock *fl) REQUIRES(lockf_lock)
{
    const lockf *blocker = find_blocker(request);
    if (!blocker) {
        fl->l_type = F_UNLCK;
        return;
    }
    fl->l_type = blocker->lf_type;
    fl->l_whence = SEEK_SET;
    fl->l_start = blocker->lf_start;
    fl->l_len = blocker->lf_end == -1 ? 0 : blocker->lf_end - blocker->lf_start + 1;
    fl->l_pid = blocker->lf_flags & F_POSIX ? static_cast<proc *>(blocker->lf_id)->p_pid : -1;
}

/* From what programs say to the first and the last byte. */
static int convert_range(const flock *fl, off_t size, off_t *start, off_t *end)
{
    *start = fl->l_start;
    if (fl->l_whence == SEEK_END) {
        if (__builtin_add_overflow(size, fl->l_start, start))
            return EINVAL;
    } else if (fl->l_whence != SEEK_SET && fl->l_whence != SEEK_CUR) {
        return EINVAL;
    }
    *end = -1;
    if (fl->l_len > 0) {
        if (__builtin_add_overflow(*start, fl->l_len - 1, end))
            return EINVAL;
        if (*end == INT64_MAX) /* nothing is behind it */
            *end = -1;
    } else if (fl->l_len < 0) {
        if (*start < 0)
            return EINVAL;
        *end = *start - 1;
        *start += fl->l_len;
    }
    return *start < 0 ? EINVAL : 0;
}

int lf_advlock(vop_advlock_args *ap, lockf **head, off_t size)
{
    flock *fl = ap->a_fl;
    off_t start, end;
    KASSERTMSG(size >= 0, "size=%lld", size);
    if (int error = convert_range(fl, size, &start, &end))
        return error;
    if (ap->a_op != F_SETLK && ap->a_op != F_UNLCK && ap->a_op != F_GETLK)
        return EINVAL;

    /* Memory before the lock: the request itself, and what a lock cut in two takes. */
    const bool may_split = ap->a_op != F_GETLK && !(ap->a_flags & F_FLOCK);
    const bool at_an_end = start == 0 || end == -1;
    lockf *request = lf_alloc(ap->a_op == F_SETLK                 ? REQUEST
                              : ap->a_op == F_UNLCK && !at_an_end ? SPLIT
                                                                  : ANY);
    if (!request)
        return ENOMEM;
    lockf *spare = may_split ? lf_alloc(ANY) : nullptr;
    request->lf_flags = ap->a_flags;
    request->lf_type = fl->l_type;
    request->lf_start = start;
    request->lf_end = end;
    request->lf_id = ap->a_id;
    request->lf_pid = curlwp->l_proc->p_pid;
    request->lf_vnode = ap->a_vp;
    request->lf_head = head;
    request->lf_next = nullptr;
    if (ap->a_flags & F_POSIX)
        KASSERT_TEXT(curlwp->l_proc == ap->a_id, "curproc == (struct proc *)ap->a_id");

    int error = 0;
    bool taken = false;
    {
        mutex_guard guard(lockf_lock);
        if (has_lost_file(ap->a_vp))
            error = EBADF;
        else if (ap->a_op == F_SETLK)
            error = set_lock(request, &spare, &taken);
        else if (ap->a_op == F_UNLCK)
            unlock_range(head, *request, &spare);
        else
            describe_blocker(request, fl);
    }
    if (!taken)
        lf_free(request);
    if (spare)
        lf_free(spare);
    return error;
}

int vn_advlock(vop_advlock_args *ap)
{
    vnode *vp = ap->a_vp;
    return lf_advlock(ap, &VNODE_TO_VIMPL(vp)->vi_locks, vp->v_type == VREG ? vp->v_size : 0);
}

/* The requests that wait for the file of this vnode find out. */
static void refuse_waiters(lockf *lock, const vnode *vp) REQUIRES(lockf_lock)
{
    for (lockf &waiter : lock->lf_blkhd)
        if (waiter.lf_vnode == vp)
            cv_broadcast(&waiter.lf_cv);
}

void lf_purge(lockf **head, const vnode *vp)
{
    KASSERT(VNODE_TO_VIMPL(vp)->vi_state == VS_RECLAIMING);
    mutex_guard guard(lockf_lock);
    for (lockf **link = head; lockf *lock = *link;) {
        refuse_waiters(lock, vp);
        if (lock->lf_vnode == vp) {
            *link = lock->lf_next;
            forget_file_lock(lock);
        } else {
            link = &lock->lf_next;
        }
    }
}

/* All in one file: there may be many. */
static void drop_locks_of(const proc *p, lockf **link) REQUIRES(lockf_lock)
{
    while (lockf *lock = *link) {
        if (lock->lf_id == p) {
            *link = lock->lf_next;
            forget_file_lock(lock);
        } else {
            link = &lock->lf_next;
        }
    }
}

void lf_process_exit(proc *p)
{
    if (!(p->p_flag & PK_ADVLOCK))
        return;
    mutex_guard guard(lockf_lock);
    auto &locks = owned_by(p);
    lockf *others = nullptr; /* the last one that stays */
    while (lockf *lock = others ? locks.next(others) : locks.first()) {
        if (lock->lf_id == p)
            drop_locks_of(p, lock->lf_head);
        else
            others = lock;
    }
}
