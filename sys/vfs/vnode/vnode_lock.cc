/*
 * Locking vnodes. A lock includes a transaction of the vnode's file system, which VOP_LOCK() begins
 * and VOP_UNLOCK() ends.
 *
 * A file system may have locks of its own, but nearly all use the vnode's: for those the common way
 * is short, and asks nobody. The lock outlives the functions here, and flags say how it is taken,
 * so what they do with it is not checked.
 */
#include "vfs/vnode/vnode_lock.h"
#include "abi/errno.h"
#include "kern/base/assert.h"
#include "kern/sched/switch.h"
#include "kern/signal/in_sleep.h"
#include "kern/sync/rwlock_free.h"
#include "vfs/journal/journal.h"
#include "vfs/mount/fstrans_record.h"
#include "vfs/vnode/vnode_call.h"
#include "vfs/vnode/vnode_impl.h"

[[gnu::noinline]] static int take_lock_by_flags(vnode *vp, int flags)
{
    krwlock *lock = &VNODE_TO_VIMPL(vp)->vi_lock;
    if (flags & (LK_SHARED | LK_EXCLUSIVE)) {
        const krw_t how = flags & LK_EXCLUSIVE ? RW_WRITER : RW_READER;
        if (flags & LK_CATCH && !(vp->v_mount->mnt_flag & MNT_LOCAL)) /* disks answer */
            return rw_enter_catching(lock, how) ? EINTR : 0;
        if (!(flags & LK_NOWAIT))
            rw_enter(lock, how);
        else if (!rw_tryenter(lock, how))
            return EBUSY;
    } else if (flags & LK_DOWNGRADE) {
        rw_downgrade(lock);
    } else if (flags & LK_UPGRADE) {
        KASSERT_TEXT(flags & LK_NOWAIT, "ISSET(flags, LK_NOWAIT)");
        if (!rw_tryupgrade(lock))
            return EBUSY;
    }
    return 0;
}

static inline int take_lock(vnode *vp, int flags) UNCHECKED_LOCKS
{
    if ((flags & ~LK_RETRY) != LK_EXCLUSIVE)
        return take_lock_by_flags(vp, flags);
    rw_enter(&VNODE_TO_VIMPL(vp)->vi_lock, RW_WRITER);
    return 0;
}

/* ERESTART: the vnode was reclaimed while the thread waited, or is on the way there. */
static inline int lock_in_state(vop_lock_args *ap, vnode_state state) UNCHECKED_LOCKS
{
    if (int error = take_lock(ap->a_vp, ap->a_flags))
        return error;
    if (vstate_fits(ap->a_vp, state))
        return 0;
    rw_exit(&VNODE_TO_VIMPL(ap->a_vp)->vi_lock);
    return ERESTART;
}

int genfs_lock(vop_lock_args *ap)
{
    return lock_in_state(ap, VS_ACTIVE);
}

int genfs_unlock(vop_unlock_args *ap) UNCHECKED_LOCKS
{
    rw_exit(&VNODE_TO_VIMPL(ap->a_vp)->vi_lock);
    return 0;
}

static inline int state_of_lock(const vnode *vp)
{
    const krwlock *lock = &VNODE_TO_VIMPL(vp)->vi_lock;
    if (rw_write_held(lock))
        return LK_EXCLUSIVE;
    return rw_read_held(lock) ? int{LK_SHARED} : int{LK_NONE};
}

int genfs_islocked(vop_islocked_args *ap)
{
    return state_of_lock(ap->a_vp);
}

int genfs_deadlock(vop_lock_args *ap)
{
    if (!(ap->a_flags & LK_RETRY))
        return ENOENT;
    return lock_in_state(ap, VS_RECLAIMED);
}

int genfs_deadunlock(vop_unlock_args *ap)
{
    return genfs_unlock(ap);
}

/* The vnode's own lock, as genfs_lock() and its like have it? */
static inline bool has_own_lock(const vnode *vp)
{
    return vp->v_op[VOP_LOCK_SLOT] == vnodeop_thunk<genfs_lock>::call;
}

/*
 * The vnode was reclaimed while the thread waited for it, or is on the way there. Once it is clear
 * what has become of it, the thread enters the mount where it ends up.
 */
[[gnu::noinline]] static int lock_reclaimed(vnode *vp, int flags)
{
    if (flags & LK_NOWAIT)
        return EBUSY;
    mutex_enter(vp->v_interlock);
    vstate_wait_stable(vp);
    mutex_exit(vp->v_interlock);
    return VOP_LOCK(vp, flags);
}

[[gnu::noinline]] int VOP_LOCK(vnode *vp, int flags)
{
    if ((flags & (LK_SHARED | LK_EXCLUSIVE)) == 0)
        return call<vop_lock_args>(vp, flags);
    mount *mp;
    int error = start_transaction(vp, &mp, [flags](mount *it) {
        if (flags & LK_NOWAIT)
            return fstrans_start_nowait(it);
        fstrans_start(it);
        return 0;
    });
    if (error)
        return error;
    error = call<vop_lock_args>(vp, flags);
    if (error)
        fstrans_done(mp);
    return error == ERESTART ? lock_reclaimed(vp, flags) : error;
}

/* Whoever is inside a transaction of the journal must not wait for a vnode. Returns 0. */
[[gnu::noinline]] static int check_journal(const vnode *vp)
{
    const mount *mp = vp->v_mount;
    if (mp->mnt_wapbl && (vp->v_type == VREG || vp->v_type == VDIR))
        mp->mnt_wapbl_op->wo_wapbl_junlock_assert(mp->mnt_wapbl);
    return 0;
}

[[gnu::noinline]] static int vn_lock_in_full(vnode *vp, int flags)
{
    KASSERT((flags & ~(LK_SHARED | LK_EXCLUSIVE | LK_NOWAIT | LK_RETRY | LK_CATCH | LK_UPGRADE |
                       LK_DOWNGRADE)) == 0);
    check_journal(vp);
    const int error = VOP_LOCK(vp, flags);
    KASSERT(error == 0 || (error == ENOENT && !(flags & LK_RETRY)) ||
            (error == EBUSY && flags & LK_NOWAIT) || (error == EINTR && flags & LK_CATCH));
    return error;
}

/* The vnode has lost its file, or is losing it, or has moved to another mount. */
[[gnu::noinline]] static int lock_again(vnode *vp, mount *mp, int flags) UNCHECKED_LOCKS
{
    rw_exit(&VNODE_TO_VIMPL(vp)->vi_lock);
    fstrans_done(mp);
    return vn_lock_in_full(vp, flags);
}

/* Once it is locked. */
static inline bool is_in_place(const vnode *vp, const mount *mp)
{
    const vnode_state state = VNODE_TO_VIMPL(vp)->vi_state;
    return (state == VS_LOADED || state == VS_BLOCKED) && vp->v_mount == mp;
}

/* With its transaction begun. EBUSY: it may not wait; EINTR. */
[[gnu::noinline]] static int wait_for_lock(vnode *vp, mount *mp, int flags)
{
    check_journal(vp);
    if (int error = take_lock_by_flags(vp, flags)) {
        fstrans_done(mp);
        return error;
    }
    return is_in_place(vp, mp) ? 0 : lock_again(vp, mp, flags);
}

/* Nearly always the lock is free, and the vnode has a file: then nothing is called. */
int vn_lock(vnode *vp, int flags) UNCHECKED_LOCKS
{
    KASSERT(vrefcnt(vp) > 0);
    KASSERT(vp->v_interlock->mtx_owner == 0 || flags & LK_NOWAIT || !mutex_owned(vp->v_interlock));
    mount *mp = vp->v_mount;
    const int how = flags & ~(LK_RETRY | LK_NOWAIT | LK_CATCH);
    if ((how != LK_EXCLUSIVE && how != LK_SHARED) || !has_own_lock(vp) || !fstrans_try_enter(mp))
        return vn_lock_in_full(vp, flags);
    if (!rw_enter_free(&VNODE_TO_VIMPL(vp)->vi_lock, how == LK_SHARED ? RW_READER : RW_WRITER))
        return wait_for_lock(vp, mp, flags);
    if (!is_in_place(vp, mp))
        return lock_again(vp, mp, flags);
    return mp->mnt_wapbl ? check_journal(vp) : 0;
}

[[gnu::noinline]] static int unlock_in_full(vnode *vp)
{
    mount *mp = vp->v_mount;
    const int error = call<vop_unlock_args>(vp);
    fstrans_done(mp);
    return error;
}

[[gnu::noinline]] static int finish_transaction(mount *mp)
{
    fstrans_finish(mp);
    return 0;
}

int VOP_UNLOCK(vnode *vp) UNCHECKED_LOCKS
{
    mount *mp = vp->v_mount;
    if (!has_own_lock(vp) || !rw_exit_alone(&VNODE_TO_VIMPL(vp)->vi_lock))
        return unlock_in_full(vp);
    return fstrans_try_leave(mp) ? 0 : finish_transaction(mp);
}

int vn_let_others_in(vnode *vp)
{
    const vnode_impl *vip = VNODE_TO_VIMPL(vp);
    if (vip->vi_state == VS_RECLAIMING) /* by the caller, and nobody gets it any more */
        return 0;
    VOP_UNLOCK(vp);
    preempt_point();
    vn_lock(vp, LK_EXCLUSIVE | LK_RETRY);
    return vip->vi_state == VS_RECLAIMED ? int{ENOENT} : 0;
}

int vn_lock_after_signal(vnode *vp, int how)
{
    /* Others wait for who renames: he must not stop here. */
    if (mutex_owned(vp->v_mount->mnt_renamelock))
        return is_killed(curlwp) ? int{EINTR} : vn_lock(vp, how | LK_RETRY);

    struct wanted {
        vnode *vp;
        int flags;
    } it = {vp, how | LK_RETRY | LK_CATCH};
    return try_unless_killed(
        [](void *argument) {
            const auto *it = static_cast<const wanted *>(argument);
            return vn_lock(it->vp, it->flags);
        },
        &it);
}

int vn_lock_below(vnode *vp, int flags)
{
    const bool may_be_folder = vp->v_type == VDIR || vp->v_type == VNON;
    return vn_lock(vp, may_be_folder ? flags | LK_NOWAIT : flags);
}

int vn_wait_and_release(vnode *vp, int *tries)
{
    constexpr int MOST_TRIES = 1000;

    if (vn_lock_unless_killed(vp, LK_EXCLUSIVE) == 0)
        VOP_UNLOCK(vp);
    vrele(vp);
    if (killed_at_preempt_point())
        return EINTR;
    return ++*tries == MOST_TRIES ? EBUSY : EDEADLK;
}

[[gnu::noinline]] static int ask_state_of_lock(vnode *vp)
{
    return has_own_lock(vp) ? state_of_lock(vp) : call<vop_islocked_args>(vp);
}

int VOP_ISLOCKED(vnode *vp)
{
    return rw_write_held(&VNODE_TO_VIMPL(vp)->vi_lock) ? int{LK_EXCLUSIVE} : ask_state_of_lock(vp);
}
