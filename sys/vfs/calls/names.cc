/* Calls that make, move and remove names. */
#include "abi/errno.h"
#include "abi/stat.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/kauth.h"
#include "kern/base/assert.h"
#include "kern/process/proc.h"
#include "kern/thread/head.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"
#include "kern/trace/ktrace.h"
#include "lib/libkern/string.h"
#include "vfs/calls/directory.h"
#include "vfs/calls/syscalls.h"
#include "vfs/fileassoc/fileassoc.h"
#include "vfs/mount/mount.h"
#include "vfs/name/cwd.h"
#include "vfs/veriexec/veriexec.h"

namespace
{

/*
 * The last component of a path, with its directory, for an operation that changes the directory.
 * Whatever the operation has not used up is given back.
 */
class name_change
{
public:
    name_change(nameiop operation, std::uint32_t flags, int fdat, user_ptr<const char> path)
        : path_(path), from_(fdat, path_),
          nd_(operation, flags | LOCKPARENT | TRYEMULROOT, path_, from_)
    {
        // Keeps the path as the program wrote it, which path() needs after the lookup; the
        // destructor undoes it.
        if (path_)
            pathbuf_keep(path_);
        // The first failure counts, and namei is not called with a bad path or starting directory.
        error_ = path_.error() ? path_.error() : from_.error() ? from_.error() : namei(&nd_);
        pending_ = error_ == 0;
    }
    ~name_change()
    {
        if (path_)
            pathbuf_unkeep(path_);
        if (!pending_)
            return;
        VOP_ABORTOP(nd_.ni_dvp, &nd_.ni_cnd);
        // For a name such as "." both are one vnode with two references but at most one lock. The
        // first reference goes without unlocking, and the leaf's release below deals with the
        // lock.
        if (nd_.ni_dvp == nd_.ni_vp)
            vrele(nd_.ni_dvp);
        else
            vput(nd_.ni_dvp);
        if (!nd_.ni_vp)
            return;
        if (nd_.ni_cnd.cn_flags & LOCKLEAF)
            vput(nd_.ni_vp);
        else
            vrele(nd_.ni_vp);
    }
    // A copy would give the same references back twice.
    name_change(const name_change &) = delete;
    name_change &operator=(const name_change &) = delete;

    int error() const { return error_; }
    vnode *directory() const { return nd_.ni_dvp; }
    vnode *found() const { return nd_.ni_vp; }
    componentname *component() { return &nd_.ni_cnd; }
    const char *path() const { return pathbuf_as_given(path_); }

    /* An operation was carried out that gives back the vnode, if there was one; `made` is new. */
    int finish(int error, vnode *made = nullptr)
    {
        // The operation has used up the component and the leaf, even if it failed, so the
        // destructor must not abort it. Only the directory is left, locked and referenced.
        pending_ = false;
        // The new vnode is valid only after success; nobody here goes on using it.
        if (error == 0 && made)
            vrele(made);
        vput(nd_.ni_dvp);
        return error;
    }

private:
    // Members are built in this order: the start needs the path, and the lookup needs both.
    path_guard path_;
    start_directory from_;
    nameidata nd_;
    int error_;
    // True while the destructor still has the lookup's vnodes to give back.
    bool pending_ = false;
};

} // namespace

/* What the process lets new files have of a mode. */
static mode_t masked(mode_t mode)
{
    // With a mask of 022, 0666 becomes 0644.
    return mode & ~curproc()->p_cwdi->cwdi_cmask;
}

static vattr attributes(vtype type, mode_t mode)
{
    vattr va;
    // Marks every attribute as not given, so the file system fills in what is not set here.
    vattr_null(&va);
    va.va_type = type;
    va.va_mode = masked(mode);
    return va;
}

static int do_sys_mkfifoat(int fdat, user_ptr<const char> path, mode_t mode)
{
    name_change name(CREATE, 0, fdat, path);
    if (name.error())
        return name.error();
    // Returning early is enough, as the destructor unlocks and releases what the lookup found.
    if (name.found())
        return EEXIST;
    vattr va = attributes(VFIFO, mode & ALLPERMS);
    vnode *made = nullptr;
    const int error = VOP_MKNOD(name.directory(), &made, name.component(), &va);
    return name.finish(error, made);
}

static int node_type(mode_t mode, vtype *type)
{
    switch (mode & S_IFMT) {
    case S_IFMT: /* marks blocks that cannot be used */
        *type = VBAD;
        return 0;
    case S_IFCHR:
        *type = VCHR;
        return 0;
    case S_IFBLK:
        *type = VBLK;
        return 0;
    case S_IFREG:
        *type = VREG;
        return 0;
    // Directories, links, sockets and a mode without type bits end here, and so does a FIFO that
    // came with a device number.
    default:
        return EINVAL;
    }
}

static int do_sys_mknodat(lwp *l, int fdat, user_ptr<const char> path, mode_t mode, dev_t dev)
{
    constexpr mode_t whiteout = 0160000;
    // Asked before the lookup, so a caller without the right learns nothing about the path.
    if (int error = kauth_authorize_system(cred_of(l), KAUTH_SYSTEM_MKNOD))
        return error;
    name_change name(CREATE, 0, fdat, path);
    if (name.error())
        return name.error();
    if (name.found())
        return EEXIST;
    if ((mode & S_IFMT) == whiteout) {
        const int error = VOP_WHITEOUT(name.directory(), name.component(), CREATE);
        // VOP_WHITEOUT leaves the vnodes to the caller. After an error the destructor aborts the
        // lookup; after success only the directory is left to release.
        return error ? error : name.finish(0);
    }
    vtype type;
    if (int error = node_type(mode, &type))
        return error;
    vattr va = attributes(type, mode & ALLPERMS);
    vnode *made = nullptr;
    if (type == VREG) {
        // Making a regular file this way has to pass the same check as open with O_CREAT. The
        // device number is ignored.
        if (int error = veriexec_openchk(l, nullptr, name.path(), O_CREAT))
            return error;
        const int error = VOP_CREATE(name.directory(), &made, name.component(), &va);
        return name.finish(error, made);
    }
    // In a vattr this value means that no device was given, so it cannot name one.
    if (dev == dev_t(VNOVAL))
        return EINVAL;
    va.va_rdev = dev;
    const int error = VOP_MKNOD(name.directory(), &made, name.component(), &va);
    return name.finish(error, made);
}

static int do_posix_mknodat(lwp *l, int fdat, user_ptr<const char> path, mode_t mode, dev_t dev)
{
    // A FIFO takes the path that does not ask for the KAUTH_SYSTEM_MKNOD right.
    if (mode & S_IFIFO && dev == 0)
        return do_sys_mkfifoat(fdat, path, mode);
    return do_sys_mknodat(l, fdat, path, mode, dev);
}

// AT_FDCWD makes a relative path start at the current directory; the calls ending in "at" pass the
// program's descriptor instead.
int sys___mknod50(lwp *l, const sys___mknod50_args *uap, register_t *)
{
    return do_posix_mknodat(l, AT_FDCWD, uap->path, uap->mode, uap->dev);
}

int sys_mknodat(lwp *l, const sys_mknodat_args *uap, register_t *)
{
    return do_posix_mknodat(l, uap->fd, uap->path, uap->mode, uap->dev);
}

int sys_mkfifo(lwp *, const sys_mkfifo_args *uap, register_t *)
{
    return do_sys_mkfifoat(AT_FDCWD, uap->path, uap->mode);
}

int sys_mkfifoat(lwp *, const sys_mkfifoat_args *uap, register_t *)
{
    return do_sys_mkfifoat(uap->fd, uap->path, uap->mode);
}

static int do_sys_linkat(int fd1, user_ptr<const char> path, int fd2, user_ptr<const char> link,
                         int flags)
{
    named_vnode source(
        fd1, path, flags & AT_SYMLINK_FOLLOW ? NSM_FOLLOW_TRYEMULROOT : NSM_NOFOLLOW_TRYEMULROOT);
    if (source.error())
        return source.error();
    name_change name(CREATE, 0, fd2, link);
    if (name.error())
        return name.error();
    if (name.found())
        return EEXIST;
    // A second name for a directory could make a loop in the tree.
    if (source->v_type == VDIR)
        return EPERM;
    // An entry can only point to a file in its own file system.
    if (name.directory()->v_mount != source->v_mount)
        return EXDEV;
    return name.finish(VOP_LINK(name.directory(), source, name.component()));
}

int sys_link(lwp *, const sys_link_args *uap, register_t *)
{
    // A symbolic link given as the source is followed here, while linkat follows it only when
    // asked to.
    return do_sys_linkat(AT_FDCWD, uap->path, AT_FDCWD, uap->link, AT_SYMLINK_FOLLOW);
}

int sys_linkat(lwp *, const sys_linkat_args *uap, register_t *)
{
    return do_sys_linkat(uap->fd1, uap->name1, uap->fd2, uap->name2, uap->flags);
}

static int do_sys_symlinkat(user_ptr<const char> target, int fdat, user_ptr<const char> link)
{
    path_guard text(target);
    if (text.error())
        return text.error();
    // The text is stored as it stands and never looked up, so it may name something that does not
    // exist.
    const char *contents = static_cast<pathbuf *>(text)->pb_path;
    if (ktrace_on)
        ktr_kuser("symlink-target", contents, strlen(contents));
    name_change name(CREATE, 0, fdat, link);
    if (name.error())
        return name.error();
    if (name.found())
        return EEXIST;
    // The mask applies here too: with 022 the link gets 0755.
    vattr va = attributes(VLNK, 0777);
    vnode *made = nullptr;
    const int error = VOP_SYMLINK(name.directory(), &made, name.component(), &va, contents);
    return name.finish(error, made);
}

int sys_symlink(lwp *, const sys_symlink_args *uap, register_t *)
{
    return do_sys_symlinkat(uap->path, AT_FDCWD, uap->link);
}

int sys_symlinkat(lwp *, const sys_symlinkat_args *uap, register_t *)
{
    return do_sys_symlinkat(uap->path1, uap->fd, uap->path2);
}

/* Whatever else they say, mounts stay. */
static int check_removable(const name_change &name, int flags)
{
    vnode *vp = name.found();
    // Covers both sides of a mount: the root of the mounted file system and the directory beneath
    // it.
    if (vp->v_vflag & VV_ROOT || (vp->v_type == VDIR && vp->v_mountedhere))
        return EBUSY;
    // The path ended in ".", and a directory cannot be removed through itself.
    if (vp == name.directory())
        return EINVAL;
    // The flag and the type must agree: unlink of a directory gives EPERM, rmdir of anything else
    // ENOTDIR.
    if (vp->v_type == VDIR)
        return flags & AT_REMOVEDIR ? 0 : EPERM;
    return flags & AT_REMOVEDIR ? ENOTDIR : 0;
}

static bool is_nameless(vnode *vp)
{
    vattr va;
    vnode_lock_guard guard(vp);
    // If the attributes cannot be read, the file counts as named and its associations stay.
    return VOP_GETATTR(vp, &va, curlwp->l_cred) == 0 && va.va_nlink == 0;
}

/*
 * What is associated with a file goes with its last name. Takes the caller's reference, which has
 * kept the file, and no lock: whoever forgets the file may have to wait for those who use it.
 */
static void forget_if_nameless(vnode *vp)
{
    // The count is tested first, so that without associations the vnode is not locked at all. The
    // reference goes last because the deletion still needs the vnode.
    if (fileassoc_files != 0 && is_nameless(vp))
        fileassoc_file_delete(vp);
    vrele(vp);
}

/* What such a file has goes when others can use the folders again, and can rename. */
static bool goes_later(const vnode *vp)
{
    // The limit is 1048576 bytes, and a file of exactly that size is still removed at once. With
    // any association in the system, every file goes later.
    return fileassoc_files != 0 || vp->v_size > 1 << 20;
}

static void keep_leaf(vnode *vp, componentname *cnp)
{
    // The operation gives back one reference to the leaf. This second one keeps that from being
    // the last, so the file's blocks are freed when the caller lets go, with the directory
    // unlocked.
    vref(vp);
    cnp->cn_flags |= KEEPSLEAF;
}

[[gnu::noinline]] static int remove_and_keep(name_change &name)
{
    vnode *vp = name.found();
    keep_leaf(vp, name.component());
    // The order matters: finish unlocks the directory, and only then may the slow part begin. If
    // the removal failed, the file still has a name and merely loses the extra reference.
    const int error = name.finish(VOP_REMOVE(name.directory(), vp, name.component()));
    forget_if_nameless(vp);
    return error;
}

/*
 * On a server, a file that was removed while it was in use has a hidden name until an errand has
 * been done. If that may be all that is in the folder, `*busy` becomes its mount, with a reference.
 */
static int remove_folder(name_change &name, mount **busy)
{
    vnode *vp = name.found();
    // Worked out before VOP_RMDIR, which gives back `vp`. A null `busy` means that the caller will
    // not try again.
    mount *mp = busy && is_on_server(vp) && errands_are_due(vp->v_mount) ? vp->v_mount : nullptr;
    if (mp)
        vfs_ref(mp);
    const int error = name.finish(VOP_RMDIR(name.directory(), vp, name.component()));
    // Only ENOTEMPTY can be cured by waiting; after any other outcome the reference is returned
    // here.
    if (mp && error == ENOTEMPTY)
        *busy = mp;
    else if (mp)
        vfs_rele(mp);
    return error;
}

static int remove_name(lwp *l, int fdat, user_ptr<const char> path, int flags, mount **busy)
{
    // The leaf is locked as well, so its type and mount state hold still between the checks and
    // the removal.
    name_change name(DELETE, LOCKLEAF, fdat, path);
    if (name.error())
        return name.error();
    if (int error = check_removable(name, flags))
        return error;
    vnode *vp = name.found();
    if (vp->v_type == VDIR)
        return remove_folder(name, busy);
    if (int error = veriexec_removechk(l, vp, name.path()))
        return error;
    if (goes_later(vp))
        return remove_and_keep(name);
    return name.finish(VOP_REMOVE(name.directory(), vp, name.component()));
}

static int do_sys_unlinkat(lwp *l, int fdat, user_ptr<const char> path, int flags)
{
    mount *busy = nullptr;
    const int error = remove_name(l, fdat, path, flags, &busy);
    if (!busy)
        return error;
    // Waits up to five seconds. remove_name has returned, so no directory is locked meanwhile.
    errands_await(busy, 5 * hz);
    vfs_rele(busy);
    // The path is looked up afresh, as the folder may have changed. Passing null makes this the
    // last attempt.
    return remove_name(l, fdat, path, flags, nullptr);
}

int sys_unlink(lwp *l, const sys_unlink_args *uap, register_t *)
{
    return do_sys_unlinkat(l, AT_FDCWD, uap->path, 0);
}

int sys_unlinkat(lwp *l, const sys_unlinkat_args *uap, register_t *)
{
    return do_sys_unlinkat(l, uap->fd, uap->path, uap->flag);
}

int sys_rmdir(lwp *l, const sys_unlink_args *uap, register_t *)
{
    return do_sys_unlinkat(l, AT_FDCWD, uap->path, AT_REMOVEDIR);
}

static int do_sys_mkdirat(int fdat, user_ptr<const char> path, mode_t mode)
{
    // CREATEDIR lets the new name end in a slash.
    name_change name(CREATE, CREATEDIR, fdat, path);
    if (name.error())
        return name.error();
    if (name.found())
        return EEXIST;
    // Set-id and sticky bits are dropped: 01777 with a mask of 022 gives 0755.
    vattr va = attributes(VDIR, mode & 0777);
    name.component()->cn_flags |= WILLBEDIR;
    vnode *made = nullptr;
    const int error = VOP_MKDIR(name.directory(), &made, name.component(), &va);
    return name.finish(error, made);
}

int sys_mkdir(lwp *, const sys_mkfifo_args *uap, register_t *)
{
    return do_sys_mkdirat(AT_FDCWD, uap->path, uap->mode);
}

int sys_mkdirat(lwp *, const sys_mkfifoat_args *uap, register_t *)
{
    return do_sys_mkdirat(uap->fd, uap->path, uap->mode);
}

int sys_undelete(lwp *, const sys_unlink_args *uap, register_t *)
{
    name_change name(DELETE, DOWHITEOUT, AT_FDCWD, uap->path);
    if (name.error())
        return name.error();
    // Only a name that is hidden by a whiteout and has no file can be brought back; DOWHITEOUT
    // makes the lookup report one.
    if (name.found() || !(name.component()->cn_flags & ISWHITEOUT))
        return EEXIST;
    const int error = VOP_WHITEOUT(name.directory(), name.component(), DELETE);
    return error ? error : name.finish(0);
}

namespace
{

/* One side of a rename: a name, with its directory and what it means, unlocked. */
struct renamed {
    nameidata nd;
    // True while this side has references of its own to give back: from a successful lookup until
    // VOP_RENAME takes them.
    bool held = false;
    vnode *replaced = nullptr; /* with a reference, if it goes later */

    /* After a lookup with the directory locked. */
    void unlock()
    {
        held = true;
        // When the name is its own directory, as with ".", nothing is unlocked here.
        if (nd.ni_dvp != nd.ni_vp)
            VOP_UNLOCK(nd.ni_dvp);
    }
    bool is(const char *name) const
    {
        // The component is not terminated, since the rest of the path follows it, so the length is
        // compared first: ".x" has 2 characters and is not ".".
        return nd.ni_cnd.cn_namelen == strlen(name) &&
               memcmp(nd.ni_cnd.cn_nameptr, name, nd.ni_cnd.cn_namelen) == 0;
    }
    void abort()
    {
        // Nothing was found, or VOP_RENAME has taken it all; either way nothing is owed.
        if (!held)
            return;
        VOP_ABORTOP(nd.ni_dvp, &nd.ni_cnd);
        vrele(nd.ni_dvp);
        if (nd.ni_vp)
            vrele(nd.ni_vp);
    }
};

} // namespace

static int find_side(renamed &side, int fdat)
{
    const start_directory from(fdat, side.nd.ni_pathbuf);
    if (from.error())
        return from.error();
    // The start is needed only during namei and goes when this function returns.
    side.nd.ni_atdir = from;
    // On failure `held` stays false, so a later abort does nothing.
    if (int error = namei(&side.nd))
        return error;
    KASSERT_TEXT(side.nd.ni_dvp, "dvp != NULL");
    side.unlock();
    return 0;
}

static int ask_veriexec(lwp *l, const renamed &from, const renamed &to)
{
    // The check wants terminated strings, hence copies with one byte more: "ab" takes 3 bytes, and
    // the same size is given when freeing.
    char *names[2];
    const componentname *components[2] = {&from.nd.ni_cnd, &to.nd.ni_cnd};
    for (int i = 0; i < 2; i++) {
        const std::size_t length = components[i]->cn_namelen;
        names[i] = kmem_alloc_array<char>(length + 1);
        memcpy(names[i], components[i]->cn_nameptr, length);
        names[i][length] = '\0';
    }
    const int error = veriexec_renamechk(l, from.nd.ni_vp, names[0], to.nd.ni_vp, names[1]);
    for (int i = 0; i < 2; i++)
        kmem_free_array(names[i], components[i]->cn_namelen + 1);
    return error;
}

/* With the target and its directory locked. EJUSTRETURN: the two are one file already. */
static int check_rename(lwp *l, const renamed &from, const renamed &to, bool retain)
{
    const vnode *fvp = from.nd.ni_vp, *tvp = to.nd.ni_vp;
    if (tvp && fvp->v_type == VDIR && tvp->v_type != VDIR)
        return ENOTDIR;
    if (tvp && fvp->v_type != VDIR && tvp->v_type == VDIR)
        return EISDIR;
    // A directory cannot move into itself. Only the direct case is seen here, not a target deeper
    // down.
    if (fvp == to.nd.ni_dvp)
        return EINVAL;
    if (fvp == tvp) {
        const componentname &a = from.nd.ni_cnd, &b = to.nd.ni_cnd;
        const bool same_entry = from.nd.ni_dvp == to.nd.ni_dvp && a.cn_namelen == b.cn_namelen &&
                                memcmp(a.cn_nameptr, b.cn_nameptr, a.cn_namelen) == 0;
        // Take "a" and "b" as two names of one file. With `retain` both stay and the call
        // succeeds; without it the rename goes on and "a" disappears. Renaming "a" to "a" does
        // nothing either way.
        if (retain || same_entry)
            return EJUSTRETURN;
    }
    return ask_veriexec(l, from, to);
}

/* The target is looked up once more, now that nobody else renames in this file system. */
static int rename_locked(lwp *l, renamed &from, renamed &to, bool retain)
{
    vnode *tdvp = to.nd.ni_dvp, *tvp;
    vn_lock(tdvp, LK_EXCLUSIVE | LK_RETRY);
    // The directory was unlocked after the first lookup, so the name may by now mean another file
    // or none.
    int error = relookup(tdvp, &tvp, &to.nd.ni_cnd, 0);
    if (error) {
        VOP_UNLOCK(tdvp);
        return error;
    }
    // The reference from the first lookup is replaced by the new one. After a failed relookup the
    // old one stays, for abort to release.
    if (to.nd.ni_vp)
        vrele(to.nd.ni_vp);
    to.nd.ni_vp = tvp;
    if ((error = check_rename(l, from, to, retain))) {
        // If the target is its own directory there is one lock, and it is released once. The
        // references stay with `to` for abort.
        if (tvp && tvp != tdvp)
            VOP_UNLOCK(tvp);
        VOP_UNLOCK(tdvp);
        return error;
    }
    // VOP_RENAME takes the locks and references of both sides even when it fails, so abort must
    // find nothing to do.
    from.held = to.held = false;
    if (tvp && goes_later(tvp)) {
        keep_leaf(tvp, &to.nd.ni_cnd);
        to.replaced = tvp;
    }
    return VOP_RENAME(from.nd.ni_dvp, from.nd.ni_vp, &from.nd.ni_cnd, tdvp, tvp, &to.nd.ni_cnd);
}

/* This may take as long as a silent server likes, so nothing is busy meanwhile. */
static int find_target(const renamed &from, renamed &to, int tofd)
{
    // These names belong to the directory's structure and cannot be moved.
    if (from.is(".") || from.is(".."))
        return EINVAL;
    // Set before the lookup, so that the new name of a directory may end in a slash.
    if (from.nd.ni_vp->v_type == VDIR)
        to.nd.ni_cnd.cn_flags |= CREATEDIR;
    if (int error = find_side(to, tofd))
        return error;
    if (from.nd.ni_vp->v_type == VDIR)
        to.nd.ni_cnd.cn_flags |= WILLBEDIR;
    // `to` is held by now, so these errors rely on the caller's abort.
    if (to.is("."))
        return EISDIR;
    return to.is("..") ? EINVAL : 0;
}

/* With the mount of the old name busy. */
static int rename_within(mount *mp, lwp *l, renamed &from, renamed &to, bool retain)
{
    KASSERT_TEXT(mp, "mp != NULL");
    /* They may have been revoked since they were found. */
    if (mp == dead_rootmount || from.nd.ni_vp->v_mount != mp ||
        to.nd.ni_dvp->v_mount == dead_rootmount)
        return ENOENT;
    if (to.nd.ni_dvp->v_mount != mp)
        return EXDEV;
    // Taken before any vnode lock. Otherwise two renames of directories could wait for each other
    // or, together, cut a loop off from the tree.
    if (int error = mp->mnt_op->vfs_renamelock_enter(mp))
        return error;
    const int error = rename_locked(l, from, to, retain);
    mp->mnt_op->vfs_renamelock_exit(mp);
    return error;
}

static int do_sys_renameat(lwp *l, int fromfd, user_ptr<const char> from_path, int tofd,
                           user_ptr<const char> to_path, bool retain)
{
    // Both paths are copied in first, so a bad pointer fails before anything is looked up.
    path_guard from_copy(from_path), to_copy(to_path);
    if (from_copy.error() || to_copy.error())
        return from_copy.error() ? from_copy.error() : to_copy.error();
    renamed from = {nameidata(DELETE, LOCKPARENT | TRYEMULROOT, from_copy)};
    renamed to = {nameidata(RENAME, LOCKPARENT | NOCACHE | TRYEMULROOT, to_copy)};
    // A plain return will do, as neither side holds anything yet.
    if (int error = find_side(from, fromfd))
        return error;
    int error = find_target(from, to, tofd);
    if (error == 0) {
        mount *mp = vfs_busy_mount_of(from.nd.ni_dvp);
        error = rename_within(mp, l, from, to, retain);
        vfs_unbusy(mp);
    }
    // After VOP_RENAME both calls do nothing; after an earlier error they release what the lookups
    // found.
    to.abort();
    from.abort();
    // The last reference to a replaced file goes here, with no lock held and the mount no longer
    // busy.
    if (to.replaced)
        forget_if_nameless(to.replaced);
    // Two names for one file count as success.
    return error == EJUSTRETURN ? 0 : error;
}

int sys_rename(lwp *l, const sys_rename_args *uap, register_t *)
{
    return do_sys_renameat(l, AT_FDCWD, uap->from, AT_FDCWD, uap->to, false);
}

int sys___posix_rename(lwp *l, const sys_rename_args *uap, register_t *)
{
    return do_sys_renameat(l, AT_FDCWD, uap->from, AT_FDCWD, uap->to, true);
}

int sys_renameat(lwp *l, const sys_renameat_args *uap, register_t *)
{
    // Like the POSIX call, this keeps both names when they already mean one file.
    return do_sys_renameat(l, uap->fromfd, uap->from, uap->tofd, uap->to, true);
}
