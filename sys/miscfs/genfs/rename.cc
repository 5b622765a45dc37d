/*
 * Renames files in the way that file systems with Unix-like directories share. genfs_sane_rename()
 * gets two unlocked directories and two names, and a `renaming` locks the directories, looks the
 * names up under those locks, and locks what they stand for. Only then are types, flags and
 * permissions checked, the file system's own function called and the watchers told.
 * genfs_insane_rename() brings the arguments of VOP_RENAME() into that form. The checks at the
 * beginning and the purge at the end are for file systems to use in their operations.
 */
#include "miscfs/genfs/rename.h"

#include "abi/errno.h"
#include "abi/event.h"
#include "abi/stat.h"
#include "kern/auth/cred.h"
#include "kern/auth/kauth.h"
#include "lib/libkern/string.h"
#include "vfs/file/access.h"
#include "vfs/mount/mount.h"
#include "vfs/name/namei.h"
#include "vfs/vnode/vnode_lock.h"
#include <initializer_list>
#include <utility>

int genfs_ufslike_rename_check_possible(unsigned fdflags, unsigned fflags, unsigned tdflags,
                                        unsigned tflags, bool replaces, unsigned immutable,
                                        unsigned append)
{
    const unsigned fixed = immutable | append;
    if ((fdflags | fflags) & fixed)
        return EPERM;
    // A new name may be added to a directory that is append-only, so there only `immutable`
    // counts. Replacing a name also takes one away, and then `append` in the directory or in the
    // old file forbids it as well.
    return (replaces ? (tdflags | tflags) & fixed : tdflags & immutable) ? EPERM : 0;
}

int genfs_ufslike_rename_check_permitted(kauth_cred *cred, vnode *fdvp, mode_t fdmode, uid_t fduid,
                                         vnode *fvp, uid_t fuid, vnode *tdvp, mode_t tdmode,
                                         uid_t tduid, vnode *tvp, uid_t tuid)
{
    if (int error = VOP_ACCESS(fdvp, VWRITE, cred))
        return error;
    if (fdvp != tdvp) {
        if (int error = VOP_ACCESS(tdvp, VWRITE, cred))
            return error;
        if (fvp->v_type == VDIR) /* its ".." changes */
            if (int error = VOP_ACCESS(fvp, VWRITE, cred))
                return error;
    }
    // In a sticky directory write access is not enough to take a name away. The source always
    // loses one, the target directory only if something is replaced.
    if (fdmode & S_ISVTX)
        if (int error = genfs_can_sticky(fvp, cred, fduid, fuid))
            return error;
    return tvp && tdmode & S_ISVTX ? genfs_can_sticky(tvp, cred, tduid, tuid) : 0;
}

int genfs_ufslike_remove_check_possible(unsigned directory_flags, unsigned flags,
                                        unsigned immutable, unsigned append)
{
    return (directory_flags | flags) & (immutable | append) ? EPERM : 0;
}

int genfs_ufslike_remove_check_permitted(kauth_cred *cred, vnode *directory, mode_t directory_mode,
                                         uid_t directory_owner, vnode *vp, uid_t owner)
{
    if (int error = VOP_ACCESS(directory, VWRITE, cred))
        return error;
    const uid_t who = kauth_cred_geteuid(cred);
    // `vp` may be null, and then write access to the directory decides alone. Otherwise, in a
    // sticky directory, one has to own either the directory or the file.
    return vp && directory_mode & S_ISVTX && who != directory_owner && who != owner ? EPERM : 0;
}

int genfs_insane_rename(vop_rename_args *ap, genfs_rename_function *rename)
{
    vnode *fdvp = ap->a_fdvp, *tdvp = ap->a_tdvp;
    VOP_UNLOCK(tdvp);
    // If both are the same vnode it has one lock but two references, so it is unlocked once and
    // released twice.
    if (ap->a_tvp && ap->a_tvp != tdvp)
        VOP_UNLOCK(ap->a_tvp);
    // The files are looked up again once the directories are locked, so only the directories'
    // references are kept until the rename is over.
    vrele(ap->a_fvp);
    if (ap->a_tvp)
        vrele(ap->a_tvp);
    const int error = rename(fdvp, ap->a_fcnp, tdvp, ap->a_tcnp, ap->a_fcnp->cn_cred, false);
    vrele(fdvp);
    vrele(tdvp);
    return error;
}

namespace
{

/* One of the two names: where it is looked up, and what it stands for. */
struct side {
    vnode *dvp;
    componentname *cnp;
    // Room of the file system for the entry it finds: gro_lookup() gets it, and later gro_rename()
    // or gro_remove().
    void *de;
    // True for the target alone; a source has to exist.
    bool may_be_missing;
    vnode *vp = nullptr; /* with a reference */
    // What let_go() has to unlock. Each is set as soon as the lock is had, before anything else
    // can fail.
    bool directory_locked = false, locked = false;
};

/* Everything that a rename locks and refers to, given back at the end in whatever state it is. */
class renaming
{
public:
    renaming(const genfs_rename_ops *ops, mount *mp, kauth_cred *cred, side from, side to)
        : ops_(ops), mp_(mp), cred_(cred), from_(from), to_(to)
    {
    }
    ~renaming() { let_go(); }
    renaming(const renaming &) = delete;
    renaming &operator=(const renaming &) = delete;

    int lock();
    int run(bool posix_strict);

private:
    void let_go();
    int lock_directory(side &);
    int look_up(side &);
    int lock_node(side &, int flags = 0);
    int lock_folder(side &, int flags = 0);
    int lock_files();
    int lock_in_one_directory();
    int lock_in_order(side &a, side &b, int overlap);
    int check_types() const;
    int remove_source();

    const genfs_rename_ops *ops_;
    mount *mp_;
    kauth_cred *cred_;
    side from_, to_;
    // Lasts over all attempts of one rename, since vn_wait_and_release() gets its address.
    int tries_ = 0;
};

} // namespace

// Each flag and pointer is cleared as it is used, so this can run before another attempt and again
// in the destructor. References go last, when no lock is held any more.
void renaming::let_go()
{
    for (side *s : {&to_, &from_})
        if (std::exchange(s->locked, false))
            VOP_UNLOCK(s->vp);
    for (side *s : {&to_, &from_})
        if (std::exchange(s->directory_locked, false))
            VOP_UNLOCK(s->dvp);
    /* What a long file has takes its time to go. */
    for (side *s : {&to_, &from_})
        if (vnode *vp = std::exchange(s->vp, nullptr))
            vrele(vp);
}

int renaming::lock_directory(side &s)
{
    if (int error = ops_->gro_lock_directory(mp_, s.dvp))
        return error;
    s.directory_locked = true;
    return s.dvp->v_mountedhere ? EBUSY : 0;
}

int renaming::look_up(side &s)
{
    const int error = ops_->gro_lookup(mp_, s.dvp, s.cnp, s.de, &s.vp);
    if (error)
        s.vp = nullptr;
    // A missing target is no error: its `vp` stays null, which the later steps take for nothing to
    // replace.
    return error == ENOENT && s.may_be_missing ? 0 : error;
}

/* EDEADLK: nothing is locked, and it is worth another try. */
int renaming::lock_node(side &s, int flags)
{
    if (vn_lock(s.vp, LK_EXCLUSIVE | LK_RETRY | flags)) {
        // Taken out of the side first, or let_go() would drop the reference that is still needed
        // to wait for the vnode.
        vnode *busy = std::exchange(s.vp, nullptr);
        let_go();
        return vn_wait_and_release(busy, &tries_);
    }
    s.locked = true;
    return s.vp->v_type == VDIR && s.vp->v_mountedhere ? EBUSY : 0;
}

/* If it is one; with two names, on a damaged volume, it is locked already. */
int renaming::lock_folder(side &s, int flags)
{
    const side &other = &s == &from_ ? to_ : from_;
    // Locking the same vnode twice would make the thread wait for itself.
    const bool is_locked = other.locked && other.vp == s.vp;
    return s.vp && s.vp->v_type == VDIR && !is_locked ? lock_node(s, flags) : 0;
}

/* After the folders. Both may have names elsewhere, so that others lock them, too. */
int renaming::lock_files()
{
    // Two files have no order by place, so the address decides: with the source at 0x2000 and the
    // target at 0x1000, the target comes first. Another rename of the same two in the opposite
    // direction then takes them in the same order. If both are one file the source comes first,
    // and the loop passes over the second.
    const bool is_first = !to_.vp || from_.vp <= to_.vp;
    for (side *s : {is_first ? &from_ : &to_, is_first ? &to_ : &from_})
        if (s->vp && s->vp->v_type != VDIR && (s->vp != from_.vp || !from_.locked))
            if (int error = lock_node(*s))
                return error;
    return 0;
}

/* Folders are moved, or on a damaged volume have the directory in them. */
int renaming::lock_in_one_directory()
{
    if (int error = lock_directory(from_))
        return error;
    if (int error = look_up(from_))
        return error;
    if (from_.vp == from_.dvp)
        return EINVAL;
    if (int error = look_up(to_))
        return error;
    if (to_.vp == to_.dvp)
        return EISDIR;
    for (side *s : {&from_, &to_})
        if (int error = lock_folder(*s, LK_NOWAIT))
            return error;
    return lock_files();
}

/* `a` is not below `b`. Whatever is above is locked before what is below it. */
int renaming::lock_in_order(side &a, side &b, int overlap)
{
    if (int error = lock_directory(a))
        return error;
    if (int error = look_up(a))
        return error;
    if (a.vp == a.dvp)
        return EISDIR;
    // This must be found before the folder is locked, as it would be locked again as the directory
    // of `b`. With the source as `a` it would be moved into itself, hence EINVAL; with the target
    // as `a` it has the source in it, hence ENOTEMPTY.
    if (a.vp == b.dvp)
        return overlap;
    if (int error = lock_folder(a))
        return error;
    if (int error = lock_directory(b))
        return error;
    if (int error = look_up(b))
        return error;
    if (b.vp == b.dvp)
        return EINVAL;
    if (b.vp == a.dvp)
        return EIO; /* a directory with two names */
    if (int error = lock_folder(b))
        return error;
    return lock_files();
}

int renaming::lock()
{
    if (from_.dvp == to_.dvp) {
        int error;
        while ((error = lock_in_one_directory()) == EDEADLK)
            continue;
        return error;
    }
    vnode *intermediate;
    // If the source's directory is above the target's, `intermediate` is the folder in it that
    // leads down there. From /x/a to /x/b/c/d that is /x/b, and the source's side is locked first.
    // Without one, the target's directory is above or unrelated, and its side comes first.
    if (int error = ops_->gro_genealogy(mp_, cred_, from_.dvp, to_.dvp, &intermediate))
        return error;
    int error =
        intermediate ? lock_in_order(from_, to_, EINVAL) : lock_in_order(to_, from_, ENOTEMPTY);
    if (intermediate) {
        // Moving /x/b to /x/b/c/d ends here. lock_in_order() finds only the case where the source
        // is itself the target's directory, such as /x/b to /x/b/d.
        if (error == 0 && from_.vp == intermediate)
            error = EINVAL; /* into itself */
        // Kept until now, so that the address compared above still means the same vnode.
        vrele(intermediate);
    }
    return error;
}

int renaming::check_types() const
{
    if (!to_.vp)
        return 0;
    const bool directory = from_.vp->v_type == VDIR;
    // A folder can replace only a folder: over a file it gives ENOTDIR, and a file over a folder
    // EISDIR.
    if (directory != (to_.vp->v_type == VDIR))
        return directory ? ENOTDIR : EISDIR;
    return directory && !ops_->gro_directory_empty_p(mp_, cred_, to_.vp, to_.dvp) ? ENOTEMPTY : 0;
}

/* Two names of one file: the first one goes. */
int renaming::remove_source()
{
    vnode *dvp = from_.dvp, *vp = from_.vp;
    if (int error = ops_->gro_remove_check_possible(mp_, dvp, vp))
        return error;
    // Not returned at once: kauth gets it as the file system's opinion and has the last word.
    const int decision = ops_->gro_remove_check_permitted(mp_, cred_, dvp, vp);
    if (int error = kauth_authorize_vnode(cred_, KAUTH_VNODE_DELETE, vp, dvp, decision))
        return error;
    int nlink = 0;
    if (int error = ops_->gro_remove(mp_, cred_, dvp, from_.cnp, from_.de, vp, &nlink))
        return error;
    vn_knote_post(dvp, NOTE_WRITE);
    vn_knote_post(vp, nlink == 0 ? long{NOTE_DELETE} : long{NOTE_LINK});
    return 0;
}

int renaming::run(bool posix_strict)
{
    vnode *fvp = from_.vp, *tvp = to_.vp;
    if (fvp == tvp) {
        if (fvp->v_type == VDIR)
            return EINVAL;
        const componentname *f = from_.cnp, *t = to_.cnp;
        // The same name in the same directory must be left alone, or the removal would take away
        // the only name that was meant. With two different names of one file, strict POSIX
        // behaviour keeps both, and otherwise the source is removed.
        const bool same_name = from_.dvp == to_.dvp && f->cn_namelen == t->cn_namelen &&
                               memcmp(f->cn_nameptr, t->cn_nameptr, f->cn_namelen) == 0;
        return posix_strict || same_name ? 0 : remove_source();
    }
    if (int error = check_types())
        return error;
    if (int error = ops_->gro_rename_check_possible(mp_, from_.dvp, fvp, to_.dvp, tvp))
        return error;
    int decision = ops_->gro_rename_check_permitted(mp_, cred_, from_.dvp, fvp, to_.dvp, tvp);
    // The outcome for the source goes into the question about the target, so that both are asked
    // before anything changes. `tvp` is null here if nothing is replaced.
    decision = kauth_authorize_vnode(cred_, KAUTH_VNODE_DELETE, fvp, from_.dvp, decision);
    if (int error = kauth_authorize_vnode(cred_, KAUTH_VNODE_RENAME, tvp, to_.dvp, decision))
        return error;
    int nlink = 0;
    if (int error = ops_->gro_rename(mp_, cred_, from_.dvp, from_.cnp, from_.de, fvp, to_.dvp,
                                     to_.cnp, to_.de, tvp, &nlink))
        return error;
    genfs_rename_knote(from_.dvp, fvp, to_.dvp, tvp, nlink);
    return 0;
}

int genfs_sane_rename(const genfs_rename_ops *ops, vnode *fdvp, componentname *fcnp, void *fde,
                      vnode *tdvp, componentname *tcnp, void *tde, kauth_cred *cred,
                      bool posix_strict)
{
    // The file behind ".." is above the directory it is looked up in, against the order in which
    // lock_in_order() takes its locks.
    if ((fcnp->cn_flags | tcnp->cn_flags) & ISDOTDOT)
        return EINVAL;
    renaming work(ops, fdvp->v_mount, cred, {fdvp, fcnp, fde, false}, {tdvp, tcnp, tde, true});
    if (int error = work.lock())
        return error;
    return work.run(posix_strict);
}

void genfs_rename_knote(vnode *fdvp, vnode *fvp, vnode *tdvp, vnode *tvp, int nlink)
{
    const bool moved = fdvp != tdvp;
    // A folder's ".." counts as a link to its directory, so moving it elsewhere changes the link
    // counts of directories.
    const long directory_moved = moved && fvp->v_type == VDIR ? long{NOTE_LINK} : 0;
    vn_knote_post(fdvp, NOTE_WRITE | directory_moved);
    vn_knote_post(fvp, NOTE_RENAME);
    if (moved)
        vn_knote_post(tdvp, NOTE_WRITE | (tvp ? 0 : NOTE_EXTEND | directory_moved));
    if (tvp)
        vn_knote_post(tvp, nlink == 0 ? long{NOTE_DELETE} : long{NOTE_LINK});
}

// Names of plain files are cached under their directories, which are purged here. A folder is
// purged itself, too, because names are looked up in it, such as "..".
void genfs_rename_cache_purge(vnode *fdvp, vnode *fvp, vnode *tdvp, vnode *tvp)
{
    cache_purge(fdvp);
    if (fvp->v_type == VDIR)
        cache_purge(fvp);
    if (tdvp != fdvp)
        cache_purge(tdvp);
    if (tvp && tvp->v_type == VDIR)
        cache_purge(tvp);
}
