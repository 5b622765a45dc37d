/* Calls that tell and change what is known of a file. */
#include "abi/errno.h"
#include "abi/stat.h"
#include "kern/auth/kauth.h"
#include "kern/process/proc.h"
#include "kern/thread/head.h"
#include "kern/time/clock/timecounter.h"
#include "kern/time/clock/timespec.h"
#include "machine/atomic.h"
#include "machine/copy.h"
#include "uvm/uio.h"
#include "vfs/calls/directory.h"
#include "vfs/calls/syscalls.h"
#include "vfs/file/move.h"
#include "vfs/mount/mount.h"
#include "vfs/name/cwd.h"

// Calls that only look at a file go through with_locked, which keeps the vnode locked while a
// function asks the file system and then drops lock and reference together. Calls that change a
// file go through for_path or with_fd, and change_mode, change_flags, change_owner and
// change_times take the lock themselves, so they must be given an unlocked vnode. A change starts
// with vattr_null, which marks the attributes as not asked for, and then fills in just those to be
// set. Times in microseconds are first turned into nanoseconds, so that change_times has one form
// to deal with.
static namei_simple_flags following(bool follow)
{
    return follow ? NSM_FOLLOW_TRYEMULROOT : NSM_NOFOLLOW_TRYEMULROOT;
}

/* What a path leads to, locked. */
template <class Function>
static int with_locked(int fdat, user_ptr<const char> path, std::uint32_t flags, kauth_cred *cred,
                       Function function)
{
    path_guard copy(path);
    if (copy.error())
        return copy.error();
    const start_directory from(fdat, copy);
    if (from.error())
        return from.error();
    // LOCKLEAF makes namei return the vnode locked. The caller's flags say whether a last symbolic
    // link is followed and whether a shared lock is enough.
    nameidata nd(LOOKUP, flags | LOCKLEAF | TRYEMULROOT, copy, from);
    // With credentials given, the directories on the way are searched with them too, not just the
    // file at the end.
    if (cred)
        nd.ni_cnd.cn_cred = cred;
    if (int error = namei(&nd))
        return error;
    // The function must leave the vnode locked and referenced, as vput gives up both.
    const int error = function(nd.ni_vp);
    vput(nd.ni_vp);
    return error;
}

int do_sys_statat(int fdat, user_ptr<const char> path, std::uint32_t follow, struct stat *sb)
{
    return with_locked(fdat, path, follow, nullptr, [=](vnode *vp) { return vn_stat(vp, sb); });
}

static int stat_for_user(int fdat, user_ptr<const char> path, std::uint32_t follow,
                         user_ptr<struct stat> to)
{
    struct stat sb;
    const int error = do_sys_statat(fdat, path, follow, &sb);
    // The copy to the program is made once the vnode has been released, and nothing is written
    // after an error.
    return error ? error : copyout(sb, to);
}

int sys___stat50(lwp *, const sys___stat50_args *uap, register_t *)
{
    return stat_for_user(AT_FDCWD, uap->path, FOLLOW, uap->ub);
}

int sys___lstat50(lwp *, const sys___stat50_args *uap, register_t *)
{
    return stat_for_user(AT_FDCWD, uap->path, NOFOLLOW, uap->ub);
}

int sys_fstatat(lwp *, const sys_fstatat_args *uap, register_t *)
{
    return stat_for_user(uap->fd, uap->path,
                         uap->flag & AT_SYMLINK_NOFOLLOW ? std::uint32_t{NOFOLLOW} : FOLLOW,
                         uap->buf);
}

static int check_access(vnode *vp, int mode, kauth_cred *cred)
{
    // No rights asked for means only whether the file exists, and the lookup has already answered
    // that.
    if (mode == 0)
        return 0;
    // The program's bits are translated one by one: R_OK | X_OK becomes VREAD | VEXEC.
    const int rights = (mode & R_OK ? int{VREAD} : 0) | (mode & W_OK ? int{VWRITE} : 0) |
                       (mode & X_OK ? int{VEXEC} : 0);
    const int error = VOP_ACCESS(vp, rights, cred);
    // Permission to write is not enough: vn_writechk can still refuse the vnode itself. As & binds
    // tighter than &&, it is asked only when W_OK was wanted and access was granted.
    return error == 0 && mode & W_OK ? vn_writechk(vp) : error;
}

/* By who the process really is, also on the way there. */
static int do_sys_accessat(lwp *l, int fdat, user_ptr<const char> path, int mode, int flags)
{
    if (mode & ~(R_OK | W_OK | X_OK))
        return EINVAL;
    // The ids are changed in a private copy, since other threads may share the credentials of this
    // one.
    cred_guard cred(kauth_cred_dup(cred_of(l)));
    // Without AT_EACCESS the real ids take the place of the effective ones: a program run by user
    // 1000 with effective user 0 is judged as user 1000.
    if (!(flags & AT_EACCESS)) {
        kauth_cred_seteuid(cred, kauth_cred_getuid(cred));
        kauth_cred_setegid(cred, kauth_cred_getgid(cred));
    }
    return with_locked(
        fdat, path, LOCKSHARED | (flags & AT_SYMLINK_NOFOLLOW ? std::uint32_t{NOFOLLOW} : FOLLOW),
        cred, [&](vnode *vp) { return check_access(vp, mode, cred); });
}

int sys_access(lwp *l, const sys_access_args *uap, register_t *)
{
    // The field named flags carries the access mode here. The last argument, 0, asks for real ids
    // and for links to be followed.
    return do_sys_accessat(l, AT_FDCWD, uap->path, uap->flags, 0);
}

int sys_faccessat(lwp *l, const sys_faccessat_args *uap, register_t *)
{
    return do_sys_accessat(l, uap->fd, uap->path, uap->amode, uap->flag);
}

// Takes the vnode lock itself, so the caller must not hold it.
static int set_attributes(vnode *vp, vattr &va)
{
    vnode_lock_guard guard(vp);
    return VOP_SETATTR(vp, &va, cred_of(curlwp));
}

static int change_mode(vnode *vp, mode_t mode)
{
    vattr va;
    vattr_null(&va);
    // Only permission, set-id and sticky bits pass; bits of the file type are cut off, so 0100644
    // becomes 0644.
    va.va_mode = mode & ALLPERMS;
    return set_attributes(vp, va);
}

static int change_flags(vnode *vp, unsigned long flags)
{
    vattr va;
    vattr_null(&va);
    // The given flags replace the whole set and are not merged with those the file has.
    va.va_flags = flags;
    return set_attributes(vp, va);
}

/* May the file keep the right to be run as its owner or group? */
static mode_t retained(vnode *vp, mode_t mode)
{
    static constexpr struct {
        mode_t bit;
        std::uint64_t action;
    } bits[] = {{S_ISUID, KAUTH_VNODE_RETAIN_SUID}, {S_ISGID, KAUTH_VNODE_RETAIN_SGID}};
    // Only a bit that is set is asked about. EPERM is passed as the file system's own answer, so
    // the bit stays only if authorisation grants it all the same. If just the first is refused,
    // 06755 becomes 02755.
    for (const auto &[bit, action] : bits)
        if (mode & bit && kauth_authorize_vnode(cred_of(curlwp), action, vp, nullptr, EPERM))
            mode &= ~bit;
    return mode;
}

static int change_owner(vnode *vp, uid_t uid, gid_t gid, bool posix)
{
    // The lock is held from reading the mode to writing it, so no other change of mode can come
    // between and be undone.
    vnode_lock_guard guard(vp);
    vattr va;
    if (int error = VOP_GETATTR(vp, &va, cred_of(curlwp)))
        return error;
    const mode_t old = va.va_mode;
    mode_t mode = old;
    if (posix) {
        mode = retained(vp, mode);
    } else {
        // An id equal to VNOVAL is to be left alone, and its set-id bit then stays. With a new
        // user and no new group, 06755 becomes 02755.
        if (uid != uid_t(VNOVAL))
            mode &= ~S_ISUID;
        if (gid != gid_t(VNOVAL))
            mode &= ~S_ISGID;
    }
    // The structure still holds everything VOP_GETATTR read. Without this reset those old values
    // would be written back as wanted changes.
    vattr_null(&va);
    va.va_uid = uid;
    va.va_gid = gid;
    // A mode that stays the same is left out, so the request asks for a new mode only when a bit
    // was dropped.
    if (mode != old)
        va.va_mode = mode;
    return VOP_SETATTR(vp, &va, cred_of(curlwp));
}

// The function gets a vnode that it may lock itself. A call that is not to follow links changes
// the link and not its target.
template <class Function>
static int for_path(int fdat, user_ptr<const char> path, bool follow, Function function)
{
    return with_named(fdat, path, following(follow), function);
}

int sys_chmod(lwp *, const sys_chmod_args *uap, register_t *)
{
    return for_path(AT_FDCWD, uap->path, true,
                    [=](vnode *vp) { return change_mode(vp, uap->mode); });
}

int sys_lchmod(lwp *, const sys_chmod_args *uap, register_t *)
{
    return for_path(AT_FDCWD, uap->path, false,
                    [=](vnode *vp) { return change_mode(vp, uap->mode); });
}

int sys_fchmod(lwp *, const sys_fchmod_args *uap, register_t *)
{
    return with_fd(uap->fd, [=](vnode *vp) { return change_mode(vp, uap->mode); });
}

int sys_fchmodat(lwp *, const sys_fchmodat_args *uap, register_t *)
{
    return for_path(uap->fd, uap->path, !(uap->flag & AT_SYMLINK_NOFOLLOW),
                    [=](vnode *vp) { return change_mode(vp, uap->mode); });
}

// The four chown calls by plain path differ in two choices: whether a last link is followed, and
// whether authorisation may let the set-id bits stay (posix) or a new id clears them outright.
static int chown_path(const sys_chown_args *uap, bool follow, bool posix)
{
    return for_path(AT_FDCWD, uap->path, follow,
                    [=](vnode *vp) { return change_owner(vp, uap->uid, uap->gid, posix); });
}

int sys_chown(lwp *, const sys_chown_args *uap, register_t *)
{
    return chown_path(uap, true, false);
}

int sys_lchown(lwp *, const sys_chown_args *uap, register_t *)
{
    return chown_path(uap, false, false);
}

int sys___posix_chown(lwp *, const sys_chown_args *uap, register_t *)
{
    return chown_path(uap, true, true);
}

int sys___posix_lchown(lwp *, const sys_chown_args *uap, register_t *)
{
    return chown_path(uap, false, true);
}

int sys_fchown(lwp *, const sys_fchown_args *uap, register_t *)
{
    return with_fd(uap->fd, [=](vnode *vp) { return change_owner(vp, uap->uid, uap->gid, false); });
}

int sys___posix_fchown(lwp *, const sys_fchown_args *uap, register_t *)
{
    return with_fd(uap->fd, [=](vnode *vp) { return change_owner(vp, uap->uid, uap->gid, true); });
}

int sys_fchownat(lwp *, const sys_fchownat_args *uap, register_t *)
{
    return for_path(uap->fd, uap->path, !(uap->flag & AT_SYMLINK_NOFOLLOW),
                    [=](vnode *vp) { return change_owner(vp, uap->owner, uap->group, false); });
}

int sys_chflags(lwp *, const sys_chflags_args *uap, register_t *)
{
    return for_path(AT_FDCWD, uap->path, true,
                    [=](vnode *vp) { return change_flags(vp, uap->flags); });
}

int sys_lchflags(lwp *, const sys_chflags_args *uap, register_t *)
{
    return for_path(AT_FDCWD, uap->path, false,
                    [=](vnode *vp) { return change_flags(vp, uap->flags); });
}

int sys_fchflags(lwp *, const sys_fchflags_args *uap, register_t *)
{
    return with_fd(uap->fd, [=](vnode *vp) { return change_flags(vp, uap->flags); });
}

/* Whose nanoseconds may also be one of these. */
static bool is_request(std::int32_t fraction)
{
    return fraction == UTIME_NOW || fraction == UTIME_OMIT;
}

/* The access and the modification time, as asked for; null: both are now. */
static int change_times(vnode *vp, const timespec *times)
{
    // A null pointer becomes two requests for the present time, so the rest has one case to
    // handle.
    timespec now, ts[2] = {{0, UTIME_NOW}, {0, UTIME_NOW}};
    if (times) {
        ts[0] = times[0];
        ts[1] = times[1];
    }
    // This must be found out before the loop, which replaces the requests by the clock's time. It
    // also holds when the program asked for UTIME_NOW twice itself.
    const bool both_now = ts[0].tv_nsec == UTIME_NOW && ts[1].tv_nsec == UTIME_NOW;
    // The clock is read once, so two times that are both now come out equal.
    nanotime(&now);
    for (timespec &t : ts) {
        // The special values are no valid fractions and must be let through before the range is
        // checked. 999999999 passes and 1000000000 does not. UTIME_OMIT stays in place for the
        // tests below.
        if (!is_request(t.tv_nsec) && (t.tv_nsec < 0 || t.tv_nsec >= NS_PER_SECOND))
            return EINVAL;
        if (t.tv_nsec == UTIME_NOW)
            t = now;
    }

    vnode_lock_guard guard(vp);
    vattr va, change;
    vattr_null(&change);
    if (ts[0].tv_nsec != UTIME_OMIT)
        change.va_atime = ts[0];
    // A modification time before the file's birth moves the birth back too: born at 500 and set to
    // 300, the file gets 300 for both. If the attributes can't be read, only the birth time is
    // left alone.
    if (ts[1].tv_nsec != UTIME_OMIT) {
        change.va_mtime = ts[1];
        /* Nothing was changed before there was anything. */
        if (VOP_GETATTR(vp, &va, cred_of(curlwp)) == 0 && ts[1] < va.va_birthtime)
            change.va_birthtime = ts[1];
    }
    // Tells the file system that both times are the present, which utimes also allows to one who
    // may write the file without owning it.
    if (both_now)
        change.va_vaflags |= VA_UTIMES_NULL;
    return VOP_SETATTR(vp, &change, cred_of(curlwp));
}

/* In microseconds; null: both are now. */
template <class For>
static int set_utimes(const timeval *times, For for_vnode)
{
    timespec ts[2];
    // With a null pointer the loop does not run, and ts stays unset and unused.
    for (int i = 0; times && i < 2; i++) {
        const std::int32_t usec = times[i].tv_usec;
        if (!is_request(usec) && (usec < 0 || usec > 999999))
            return EINVAL;
        // A request must pass as it is, since multiplying would destroy its meaning. A real
        // fraction of 999999 becomes 999999000, which still fits in 32 bits.
        ts[i] = {times[i].tv_sec, is_request(usec) ? usec : usec * 1000};
    }
    // The caller supplies for_vnode, which finds the vnode by path or descriptor and runs the
    // given function on it. That has to happen before this returns, as the function refers to ts
    // on this stack.
    return for_vnode([&](vnode *vp) { return change_times(vp, times ? ts : nullptr); });
}

// The times are already in kernel memory here; with_timevals brings them in for the system calls.
int do_sys_utimes(user_ptr<const char> path, bool follow, const timeval *times)
{
    return set_utimes(times, [=](auto change) { return for_path(AT_FDCWD, path, follow, change); });
}

int do_sys_futimes(int fd, const timeval *times)
{
    return set_utimes(times, [=](auto change) { return with_fd(fd, change); });
}

/* With both times from the program, which may leave them out. */
template <class Set>
static int with_timevals(user_ptr<const timeval> from, Set set)
{
    timeval times[2];
    if (from)
        if (int error = copyin(from, times, sizeof(times)))
            return error;
    // A null pointer from the program stays null, so that it still means the present time further
    // down.
    return set(from ? times : nullptr);
}

int sys___utimes50(lwp *, const sys___utimes50_args *uap, register_t *)
{
    return with_timevals(
        uap->tptr, [=](const timeval *times) { return do_sys_utimes(uap->path, true, times); });
}

int sys___lutimes50(lwp *, const sys___utimes50_args *uap, register_t *)
{
    return with_timevals(
        uap->tptr, [=](const timeval *times) { return do_sys_utimes(uap->path, false, times); });
}

int sys___futimes50(lwp *, const sys___futimes50_args *uap, register_t *)
{
    return with_timevals(uap->tptr,
                         [=](const timeval *times) { return do_sys_futimes(uap->fd, times); });
}

// These times are in nanoseconds already, so they are only copied in, and change_times checks
// their range.
template <class For>
static int do_sys_utimens(user_ptr<const timespec> times, For for_vnode)
{
    timespec ts[2];
    if (times)
        if (int error = copyin(times, ts, sizeof(ts)))
            return error;
    return for_vnode([&](vnode *vp) { return change_times(vp, times ? ts : nullptr); });
}

int sys_utimensat(lwp *, const sys_utimensat_args *uap, register_t *)
{
    return do_sys_utimens(uap->tptr, [=](auto change) {
        return for_path(uap->fd, uap->path, !(uap->flag & AT_SYMLINK_NOFOLLOW), change);
    });
}

int sys_futimens(lwp *, const sys_futimens_args *uap, register_t *)
{
    return do_sys_utimens(uap->tptr, [=](auto change) { return with_fd(uap->fd, change); });
}

static int do_sys_readlinkat(lwp *l, int fdat, user_ptr<const char> path, user_ptr<char> to,
                             std::size_t count, register_t *retval)
{
    // What the link does not fill stays in uio_resid: with room for 100 bytes and a text of 7, 93
    // remain and 7 is returned. The text gets no zero byte at its end.
    buffer_uio uio(UIO_READ, to.pointer(), count, 0);
    uio.uio_vmspace = proc_of(l)->p_vmspace;
    const int error = vn_move(&uio, in_parts::no, [=](::uio *text) {
        // FOLLOW is not among the flags, so the lookup ends at the link itself. A shared lock is
        // enough for reading it.
        return with_locked(fdat, path, LOCKSHARED, nullptr, [=](vnode *vp) -> int {
            if (vp->v_type != VLNK)
                return EINVAL;
            // The permissions of a link count only on a mount with this flag; elsewhere it may be
            // read by whoever can reach it.
            if (vp->v_mount->mnt_flag & MNT_SYMPERM)
                if (int error = VOP_ACCESS(vp, VREAD, cred_of(l)))
                    return error;
            return VOP_READLINK(vp, text, cred_of(l));
        });
    });
    *retval = count - uio.uio_resid;
    return error;
}

int sys_readlink(lwp *l, const sys_readlink_args *uap, register_t *retval)
{
    return do_sys_readlinkat(l, AT_FDCWD, uap->path, uap->buf, uap->count, retval);
}

int sys_readlinkat(lwp *l, const sys_readlinkat_args *uap, register_t *retval)
{
    return do_sys_readlinkat(l, uap->fd, uap->path, uap->buf, uap->bufsize, retval);
}

// The file system writes its answer straight to retval while the vnode is locked.
static int kern_pathconf(const sys_pathconf_args *uap, std::uint32_t follow, register_t *retval)
{
    return with_locked(AT_FDCWD, uap->path, follow, nullptr,
                       [=](vnode *vp) { return VOP_PATHCONF(vp, uap->name, retval); });
}

int sys_pathconf(lwp *, const sys_pathconf_args *uap, register_t *retval)
{
    return kern_pathconf(uap, FOLLOW, retval);
}

int sys_lpathconf(lwp *, const sys_pathconf_args *uap, register_t *retval)
{
    return kern_pathconf(uap, NOFOLLOW, retval);
}

// Old and new mask are exchanged in one atomic step, so of two threads that set it at once each
// gets back the value it replaced. Bits outside ALLPERMS are dropped.
int sys_umask(lwp *l, const sys_umask_args *uap, register_t *retval)
{
    *retval = atomic_swap_uint(&proc_of(l)->p_cwdi->cwdi_cmask, uap->newmask & ALLPERMS);
    return 0;
}
