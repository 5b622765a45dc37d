/*
 * Takes a path one component at a time: lookup_parsepath() cuts it off and sets its flags,
 * lookup_once() finds it in a directory, and lookup_crossmount() goes on to what is mounted there.
 * The search directory carries its vnode, reference and lock from step to step, and may be another
 * one after each call. A result of 0 with no vnode means that the name is not there but may be
 * made. Union mounts let a search go on in the directory that is covered.
 */
#include "abi/errno.h"
#include "kern/auth/cred.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "kern/process/proc.h"
#include "kern/thread/lwp.h"
#include "kern/time/timer/ratecheck.h"
#include "vfs/mount/mount.h"
#include "vfs/name/crossing.h"
#include "vfs/name/cwd.h"
#include "vfs/name/namecache.h"
#include "vfs/name/namei_impl.h"

// Leaves ni_next at the following component, after any slashes. For "usr//bin" the name is "usr",
// `slashes` is 2 and ni_next points to "bin".
int lookup_parsepath(namei_state &state, vnode *directory)
{
    nameidata *ndp = state.ndp;
    componentname *cnp = state.cnp;
    if (int error = VOP_PARSEPATH(directory, cnp->cn_nameptr, &cnp->cn_namelen))
        return error;
    if (cnp->cn_namelen > KERNEL_NAME_MAX)
        return ENAMETOOLONG;
    ndp->ni_next = cnp->cn_nameptr + cnp->cn_namelen;

    state.slashes = 0;
    while (*ndp->ni_next == '/') {
        ndp->ni_next++;
        state.slashes++;
    }
    // These flags belong to one component; those of the component before must not stay.
    std::uint32_t flags = cnp->cn_flags & ~(REQUIREDIR | MAKEENTRY | ISLASTCN | ISDOTDOT);
    // Also for the last one: "new/" has ISLASTCN and REQUIREDIR together.
    if (state.slashes > 0)
        flags |= REQUIREDIR;
    if (*ndp->ni_next != '\0')
        flags |= MAKEENTRY;
    else
        flags |= ISLASTCN | (state.docache ? int{MAKEENTRY} : 0);
    // `docache` has a say just for the last component; those before it may be cached in any case.
    if (cnp->cn_namelen == 2 && cnp->cn_nameptr[0] == '.' && cnp->cn_nameptr[1] == '.')
        flags |= ISDOTDOT;
    cnp->cn_flags = flags;
    return 0;
}

// A shared lock will do if the mount allows it, unless this is the last component and the caller
// wants to change the directory or get it locked.
static int lock_type(const namei_state &state, const vnode *directory)
{
    const componentname *cnp = state.cnp;
    const bool for_caller =
        cnp->cn_flags & ISLASTCN && (cnp->cn_nameiop != LOOKUP || cnp->cn_flags & LOCKPARENT);
    return directory->v_mount->mnt_iflag & IMNT_SHRLOOKUP && !for_caller ? LK_SHARED : LK_EXCLUSIVE;
}

/* Nothing is above it, also when another volume covers it and has become the root. */
static bool is_top(const vnode *directory)
{
    return directory == rootvnode ||
           (directory->v_vflag & VV_ROOT && !directory->v_mount->mnt_vnodecovered);
}

/*
 * ".." stays inside the root, and leads out of a mounted file system. True: that was all; else
 * the file system is asked, from the directory that is the right one now.
 */
static bool go_up(namei_state &state, search_directory &dir, vnode **found)
{
    nameidata *ndp = state.ndp;
    for (;;) {
        if (dir.vp == ndp->ni_rootdir || is_top(dir.vp)) {
            // The directory is its own parent here. The result needs a second reference, since
            // `dir` keeps its own.
            vref(dir.vp);
            *found = dir.vp;
            if (state.cnp->cn_flags & LOCKPARENT)
                dir.lock_as(lock_type(state, dir.vp));
            return true;
        }
        // Whoever holds a directory outside its root, say one that was open before, could climb
        // past the root without meeting it. Such a process is put back at its root.
        if (ndp->ni_rootdir != rootvnode && !vn_isunder(dir.vp, ndp->ni_rootdir, curlwp)) {
            const proc *p = curlwp->l_proc;
            static constinit message_limit limit = {};
            if (limit.allows())
                log(LOG_WARNING, "chrooted pid %d uid %d (%s) detected outside of its chroot\n",
                    p->p_pid, kauth_cred_geteuid(curlwp->l_cred), p->p_comm);
            // One reference goes to `dir`, the other to the result.
            vref(ndp->ni_rootdir);
            dir.replace(ndp->ni_rootdir);
            vref(ndp->ni_rootdir);
            *found = ndp->ni_rootdir;
            if (state.cnp->cn_flags & LOCKPARENT)
                dir.lock_as(lock_type(state, dir.vp));
            return true;
        }
        vnode *covered = state.cnp->cn_flags & NOCROSSMOUNT ? nullptr : covered_directory(dir.vp);
        if (!covered)
            return false;
        // The covered directory may be the root, or the top of another mounted volume, so all the
        // questions are asked again.
        dir.replace(covered);
    }
}

/* In the locked directory; a union mount's root goes on with what it covers. */
static int ask_file_system(namei_state &state, search_directory &dir, vnode **found)
{
    componentname *cnp = state.cnp;
    for (;;) {
        *found = nullptr;
        const int error = VOP_LOOKUP(dir.vp, found, cnp);
        if (error == 0)
            return 0;
        KASSERTMSG(!*found, "leaf `%s' should be empty but is %p", cnp->cn_nameptr,
                   static_cast<void *>(*found));
        // The file system cannot answer under a shared lock. If the upgrade would have to wait,
        // the lock is dropped and taken anew; the directory may have changed, and the lookup is
        // repeated in either case.
        if (error == ENOLCK) {
            KASSERT(dir.lock == LK_SHARED);
            if (vn_lock(dir.vp, LK_UPGRADE | LK_NOWAIT) == 0) {
                dir.lock = LK_EXCLUSIVE;
            } else {
                dir.unlock();
                dir.lock_as(LK_EXCLUSIVE);
            }
            continue;
        }
        if (error == ENOENT && dir.vp->v_vflag & VV_ROOT && dir.vp->v_mount->mnt_flag & MNT_UNION &&
            dir.vp->v_mount->mnt_vnodecovered) {
            // replace() comes between, so the kind of lock is remembered for the directory below.
            const int how = dir.lock;
            vnode *covered = dir.vp->v_mount->mnt_vnodecovered;
            vref(covered);
            dir.replace(covered);
            dir.lock_as(how);
            continue;
        }
        if (error != EJUSTRETURN)
            return error;
        // EJUSTRETURN says that the name could be made here. With a slash after it, this holds
        // just for a directory: creating a plain file "new/" ends with ENOENT.
        if ((cnp->cn_flags & (REQUIREDIR | CREATEDIR)) == REQUIREDIR)
            return ENOENT;
        return state.rdonly ? EROFS : 0;
    }
}

/*
 * The name is to be made in the locked root of a union mount, and is there already, or below. What
 * is on a volume that can only be read is hidden by the new one.
 */
static bool is_in_union(namei_state &state, search_directory &dir, vnode **found)
{
    componentname *cnp = state.cnp;
    vnode *root = dir.vp;
    const int how = dir.lock;
    if (cnp->cn_nameiop != CREATE || (cnp->cn_flags & (ISLASTCN | CREATEABOVE)) != ISLASTCN ||
        !(root->v_vflag & VV_ROOT) || !(root->v_mount->mnt_flag & MNT_UNION))
        return false;
    // ask_file_system() may move `dir` down and release the root, which is still needed for the
    // way back.
    vref(root);
    // The search goes down on ENOENT alone. As a CREATE, a missing name could end it in the top
    // layer with EJUSTRETURN.
    cnp->cn_nameiop = LOOKUP;
    const int error = ask_file_system(state, dir, found);
    cnp->cn_nameiop = CREATE;
    // The name exists on a layer that can be written: `dir` stays there and the extra reference is
    // not needed.
    if (error == 0 && !(dir.vp->v_mount->mnt_flag & MNT_RDONLY)) {
        vrele_async(root);
        return true;
    }
    if (error == 0)
        vrele(std::exchange(*found, nullptr));
    // Back to the top layer, where the name is to be made; `dir` takes over the reference from
    // above.
    dir.replace(root);
    dir.lock_as(how);
    return false;
}

// On success `dir` stays locked if no vnode was found, so that the caller can make the name, or if
// this is the last component and LOCKPARENT asks for it.
int lookup_once(namei_state &state, search_directory &dir, vnode **found)
{
    const std::uint32_t flags = state.cnp->cn_flags;
    *found = nullptr;
    if (flags & ISDOTDOT && go_up(state, dir, found))
        return 0;
    if (int error = dir.lock_unless_killed(lock_type(state, dir.vp)))
        return error;
    if (!is_in_union(state, dir, found))
        if (int error = ask_file_system(state, dir, found))
            return error;
    constexpr std::uint32_t keep_locked = ISLASTCN | LOCKPARENT;
    if (*found && (flags & keep_locked) != keep_locked)
        dir.unlock();
    return 0;
}

// Follows mounts that lie on top of each other until nothing covers the directory. After a
// crossing `dir` is empty, since it is not the parent of the result any more; without one it gets
// its lock back.
int lookup_crossmount(namei_state &state, search_directory &dir, vnode **result)
{
    KASSERT_TEXT((state.cnp->cn_flags & NOCROSSMOUNT) == 0, "(cnp->cn_flags & NOCROSSMOUNT) == 0");
    const int how = dir.lock;
    dir.unlock();
    vnode *found = *result;
    int error = 0;
    while (found->v_type == VDIR && found->v_mountedhere) {
        vnode *root;
        if (!cache_lookup_mount(found, &root))
            error = mounted_root(found, &root);
        // No root and no error: nothing is mounted there any more, and the walk stays where it is.
        if (!error && !root)
            break;
        vrele(found);
        found = root;
        if (error)
            break;
        if (dir.vp)
            dir.replace(nullptr);
    }
    if (!error && dir.vp && how != LK_NONE)
        dir.lock_as(how);
    *result = found;
    return error;
}
