/*
 * Renaming, as the generic way of it needs it. Links are counted before the entries that they are
 * for exist, and until after those are gone: at no moment has the disk fewer than there are names.
 */
#include "miscfs/genfs/rename.h"
#include "abi/errno.h"
#include "lib/libkern/string.h"
#include "ufs/ffs/ffs.h"
#include "ufs/ufs/directory.h"
#include "ufs/ufs/lifecycle.h"
#include "ufs/ufs/vnops.h"
#include "vfs/journal/journal.h"
#include "vfs/name/namei.h"

// Renames a file or directory by supplying the callbacks that the generic genfs rename code asks
// for. ufs_rename goes through genfs_insane_rename to ufs_sane_rename, which hands over the
// callback table and two records for the places of the names. ufs_gro_lookup fills these records,
// and ufs_gro_rename passes them to a rename_work, which runs in one transaction: it raises the
// link count, adds or replaces the new name, and then removes the old one. ufs_gro_genealogy walks
// up the tree to find out whether the target directory lies below the source directory.
static int ufs_gro_lock_directory(mount *, vnode *vp)
{
    vn_lock(vp, LK_EXCLUSIVE | LK_RETRY);
    if (!ufs_rmdired_p(vp))
        return 0;
    VOP_UNLOCK(vp);
    return ENOENT;
}

static int ufs_gro_lookup(mount *, vnode *dvp, componentname *cnp, void *de, vnode **vpp)
{
    vnode *vp = nullptr;
    cnp->cn_flags &= ~(LOCKLEAF | LOCKPARENT | TRYEMULROOT | NOCACHE | FOLLOW | EMULROOTSET |
                       LOCKSHARED | NOCHROOT | NONEXCLCREATE);
    cnp->cn_flags |= LOCKPARENT | LOCKLEAF;
    int error = VOP_LOOKUP(dvp, &vp, cnp);
    // EJUSTRETURN without a node means that the name is free. The caller then gets ENOENT, but the
    // place is still copied out, as a new entry will need it.
    if (error && error != EJUSTRETURN)
        return error;
    // i_lookup holds one place per directory. With both names in the same directory the second
    // lookup overwrites the first, hence the copy in the caller's own record.
    error = vp ? ufs_find_place(dvp, cnp) : ENOENT;
    *static_cast<ufs_lookup_results *>(de) = VTOI(dvp)->i_lookup;
    if (vp && error)
        vrele(vp);
    *vpp = error ? nullptr : vp;
    return error;
}

static bool ufs_gro_directory_empty_p(mount *, kauth_cred *, vnode *vp, vnode *dvp)
{
    return ufs_expect_empty(VTOI(vp), VTOI(dvp)->i_number) == 0;
}

static unsigned flags_of(const vnode *vp)
{
    return vp ? std::uint32_t{VTOI(vp)->i_din.flags} : 0;
}
static uid_t owner_of(const vnode *vp)
{
    return vp ? uid_t{VTOI(vp)->i_din.uid} : 0;
}

static int ufs_gro_rename_check_possible(mount *, vnode *fdvp, vnode *fvp, vnode *tdvp, vnode *tvp)
{
    return genfs_ufslike_rename_check_possible(flags_of(fdvp), flags_of(fvp), flags_of(tdvp),
                                               flags_of(tvp), tvp != nullptr, IMMUTABLE, APPEND);
}

static int ufs_gro_rename_check_permitted(mount *, kauth_cred *cred, vnode *fdvp, vnode *fvp,
                                          vnode *tdvp, vnode *tvp)
{
    return genfs_ufslike_rename_check_permitted(cred, fdvp, VTOI(fdvp)->i_din.mode, owner_of(fdvp),
                                                fvp, owner_of(fvp), tdvp, VTOI(tdvp)->i_din.mode,
                                                owner_of(tdvp), tvp, owner_of(tvp));
}

static int ufs_gro_remove_check_possible(mount *, vnode *dvp, vnode *vp)
{
    return genfs_ufslike_remove_check_possible(flags_of(dvp), flags_of(vp), IMMUTABLE, APPEND);
}

static int ufs_gro_remove_check_permitted(mount *, kauth_cred *cred, vnode *dvp, vnode *vp)
{
    return genfs_ufslike_remove_check_permitted(cred, dvp, VTOI(dvp)->i_din.mode, owner_of(dvp), vp,
                                                owner_of(vp));
}

/* Where a directory's ".." leads. */
static int parent_of(vnode *vp, std::uint32_t *number)
{
    direct *entry;
    buf_guard bp;
    if (int error = ufs_blkatoff(vp, ufs_dirsiz(1), &entry, bp.out(), 0))
        return error;
    const bool good = !ufs_dirbadentry(entry, int(ufs_dirsiz(1))) && entry->namlen == 2 &&
                      entry->name[0] == '.' && entry->name[1] == '.';
    *number = entry->ino;
    return good ? 0 : ENOTDIR;
}

// Follows ".." from tdvp up to the root. If fdvp is met, *intermediate is the directory just below
// it on that path, referenced but unlocked; if the root is reached first, it stays null and the
// result is 0 as well.
static int ufs_gro_genealogy(mount *mp, kauth_cred *, vnode *fdvp, vnode *tdvp,
                             vnode **intermediate)
{
    const fs *fs = VFSTOUFS(mp)->um_fs;
    *intermediate = nullptr;
    if (int error = ufs_gro_lock_directory(mp, tdvp))
        return error;
    // Each round gives up the reference to the directory it leaves; this one is for the first
    // round, so the caller's own stays.
    vref(tdvp);
    vnode *vp = tdvp;
    ino_t passed = 0; /* again: on a damaged volume, directories may go round in a circle */
    for (unsigned steps = 0; VTOI(vp)->i_number != UFS_ROOTINO; steps++) {
        std::uint32_t number = 0;
        int error = VTOI(vp)->i_number == passed ? int{EIO} : parent_of(vp, &number);
        // The number is noted at steps 0, 1, 2, 4, 8 and so on, so the distance grows until it
        // spans the circle. In a circle of A, B and C, step 4 notes B and step 7 meets B again,
        // which gives EIO.
        if ((steps & (steps - 1)) == 0)
            passed = VTOI(vp)->i_number;
        if (error == 0 && number == VTOI(fdvp)->i_number) {
            VOP_UNLOCK(vp);
            *intermediate = vp;
            return 0;
        }
        if (error == 0 && !ffs_has_inode(fs, number))
            error = ENOTDIR;
        // The child is let go before the parent is locked. Holding it while waiting could deadlock
        // with one who locks from the parent down.
        vput(vp);
        if (error)
            return error;
        const ino_t key = number;
        if ((error = vcache_get(mp, &key, sizeof(key), &vp)))
            return error;
        if ((error = vn_lock(vp, LK_EXCLUSIVE))) {
            vrele(vp);
            return error;
        }
        // Nothing was locked for a moment, so the parent may have been removed since its number
        // was read.
        if (vp->v_type != VDIR || ufs_rmdired_p(vp)) {
            error = vp->v_type != VDIR ? ENOTDIR : ENOENT;
            vput(vp);
            return error;
        }
    }
    vput(vp);
    return 0;
}

/*
 * A new entry in the same directory may have moved the old one down within its chunk. Where it is
 * now; or an error, before a wrong one is removed.
 */
static int find_again(vnode *dvp, const componentname *cnp, const inode *ip,
                      ufs_lookup_results *place)
{
    // Entries do not cross chunks, so one chunk is enough. With chunks of 512 bytes, offset 1100
    // gives 1024.
    const int chunk = place->ulr_offset & -UFS_DIRBLKSIZ;
    direct *first;
    buf_guard bp;
    if (int error = ufs_blkatoff(dvp, chunk, &first, bp.out(), 0))
        return error;
    for (int at = 0, previous = 0; at < UFS_DIRBLKSIZ;) {
        auto *entry = reinterpret_cast<direct *>(reinterpret_cast<char *>(first) + at);
        if (ufs_dirbadentry(entry, at))
            break;
        if (entry->ino == ip->i_number && entry->namlen == cnp->cn_namelen &&
            memcmp(entry->name, cnp->cn_nameptr, entry->namlen) == 0) {
            // ulr_count is the distance to the entry before, or 0 for the first in the chunk: with
            // entries at 0, 12 and 40, the last gets 28.
            place->ulr_offset = chunk + at;
            place->ulr_reclen = entry->reclen;
            place->ulr_count = at - previous;
            return 0;
        }
        previous = at;
        at += entry->reclen;
    }
    return EIO;
}

namespace
{

/* The steps of one rename, and how they are taken back. */
struct rename_work {
    vnode *fdvp, *fvp, *tdvp, *tvp;
    componentname *fcnp, *tcnp;
    ufs_lookup_results *from, *to;

    bool is_directory() const { return fvp->v_type == VDIR; }
    bool moves() const { return fdvp != tdvp; }
    int add_name();
    int replace_name();
    int remove_old_name();
    void remove_new_name(bool has_new_parent);
    int run();
};

} // namespace

// A directory that changes parents brings a ".." with it, so the new parent's count is raised
// before the entry is made, and lowered again if either step fails.
int rename_work::add_name()
{
    inode *tdp = VTOI(tdvp);
    const bool new_parent = is_directory() && moves();
    if (new_parent) {
        if (tdp->i_din.nlink >= UFS_LINK_MAX)
            return EMLINK;
        if (int error = ufs_change_links(tdp, +1, UPD_DIROP)) {
            ufs_change_links(tdp, -1, 0);
            return error;
        }
    }
    direct entry;
    ufs_makedirentry(VTOI(fvp), tcnp, &entry);
    const int error = ufs_direnter(tdvp, *to, &entry, tcnp);
    if (error && new_parent)
        ufs_change_links(tdp, -1, UPD_WAIT | UPD_DIROP);
    return error;
}

int rename_work::replace_name()
{
    inode *ip = VTOI(fvp), *gone = VTOI(tvp);
    if (is_directory())
        cache_purge(tdvp);
    // The target's entry is kept and only led to another inode, so nothing moves within the chunk.
    // The type is the upper part of the mode: octal 040000 for a directory, shifted by 12, is 4.
    if (int error = ufs_dirrewrite(VTOI(tdvp), to->ulr_offset, gone, std::uint32_t(ip->i_number),
                                   ip->i_din.mode >> 12, IN_CHANGED))
        return error;
    if (!is_directory())
        return 0;
    // With a move, the ".." lost with the replaced directory and the one that arrives cancel out
    // in tdvp, so its count stays.
    if (!moves())
        ufs_change_links(VTOI(fdvp), -1, 0); /* the ".." of the replaced one */
    if (gone->i_din.nlink != 1)
        ufs_dirbad(gone, 0, "hard-linked directory");
    gone->i_din.nlink = 0;
    gone->i_state |= IN_CHANGED;
    ffs_log_update(tvp, 0);
    return 0;
}

int rename_work::remove_old_name()
{
    inode *ip = VTOI(fvp);
    int error = 0;
    bool has_new_parent = false;
    if (is_directory() && moves()) {
        error = ufs_dirrewrite(ip, ufs_dirsiz(1), VTOI(fdvp), std::uint32_t(VTOI(tdvp)->i_number),
                               S_IFDIR >> 12, IN_CTIME_DUE);
        has_new_parent = error == 0;
        cache_purge(fdvp);
    }
    // Only a new entry in the same directory can have shifted the old one; a replaced target was
    // rewritten in place.
    if (error == 0 && !moves() && !tvp)
        error = find_again(fdvp, fcnp, ip, from);
    if (error == 0)
        error = ufs_dirremove(fdvp, *from, ip, fcnp->cn_flags);
    // The new name is taken away only if the old one is still found, or the directory could lose
    // both. After a replacement there is no way back, since the old target has already lost its
    // entry.
    if (error && is_directory() && !tvp && find_again(fdvp, fcnp, ip, from) == 0)
        remove_new_name(has_new_parent);
    return error;
}

/* A file may keep both names when the old one cannot be removed, but not a directory. */
void rename_work::remove_new_name(bool has_new_parent)
{
    inode *ip = VTOI(fvp), *fdp = VTOI(fdvp), *tdp = VTOI(tdvp);
    ufs_lookup_results place = *to;
    if (find_again(tdvp, tcnp, ip, &place) || ufs_dirremove(tdvp, place, ip, 0)) {
        ffs_damaged(ip->i_ump, "directory %llu keeps two names", ip->i_number);
        return;
    }
    cache_purge(tdvp);
    if (!moves())
        return;
    // If ".." was not yet changed, only the count from add_name has to go. Otherwise ".." is led
    // back first, and the old parent gets its link again only if that worked.
    if (!has_new_parent)
        ufs_change_links(tdp, -1, 0);
    else if (ufs_dirrewrite(ip, ufs_dirsiz(1), tdp, std::uint32_t(fdp->i_number), S_IFDIR >> 12,
                            IN_CTIME_DUE) == 0)
        ufs_change_links(fdp, +1, 0);
}

int rename_work::run()
{
    inode *ip = VTOI(fvp);
    if (ip->i_din.nlink >= UFS_LINK_MAX)
        return EMLINK;
    // A file with one link counts two while both names exist, and ufs_dirremove brings it back to
    // one.
    int error = ufs_change_links(ip, +1, UPD_DIROP);
    if (error == 0)
        error = tvp ? replace_name() : add_name();
    if (error) {
        ufs_change_links(ip, -1, 0);
        return error;
    }
    /* From here on the new name stands, and the links count both. */
    return remove_old_name();
}

static int rename_in_transaction(mount *mp, rename_work work)
{
    journal_transaction transaction(mp);
    return transaction.error() ? transaction.error() : work.run();
}

static int ufs_gro_rename(mount *mp, kauth_cred *cred, vnode *fdvp, componentname *fcnp, void *fde,
                          vnode *fvp, vnode *tdvp, componentname *tcnp, void *tde, vnode *tvp,
                          int *nlink)
{
    if (tvp)
        if (int error = ufs_may_lose_name(tvp, tcnp))
            return error;
    const int error = rename_in_transaction(mp, {fdvp, fvp, tdvp, tvp, fcnp, tcnp,
                                                 static_cast<ufs_lookup_results *>(fde),
                                                 static_cast<ufs_lookup_results *>(tde)});
    *nlink = tvp ? VTOI(tvp)->i_din.nlink : 0;
    // Decided by the link count and not by the error: a replaced directory is gone even if the old
    // name could not be removed afterwards.
    if (tvp && tvp->v_type == VDIR && *nlink == 0)
        ufs_truncate_retry(tvp, IO_SYNC, 0, cred);
    return error;
}

static int ufs_gro_remove(mount *mp, kauth_cred *, vnode *dvp, componentname *cnp, void *de,
                          vnode *vp, int *nlink)
{
    journal_transaction transaction(mp);
    if (transaction.error())
        return transaction.error();
    const int error =
        ufs_dirremove(dvp, *static_cast<ufs_lookup_results *>(de), VTOI(vp), cnp->cn_flags);
    *nlink = VTOI(vp)->i_din.nlink;
    return error;
}

static constinit const genfs_rename_ops ufs_genfs_rename_ops = {
    .gro_directory_empty_p = ufs_gro_directory_empty_p,
    .gro_rename_check_possible = ufs_gro_rename_check_possible,
    .gro_rename_check_permitted = ufs_gro_rename_check_permitted,
    .gro_remove_check_possible = ufs_gro_remove_check_possible,
    .gro_remove_check_permitted = ufs_gro_remove_check_permitted,
    .gro_rename = ufs_gro_rename,
    .gro_remove = ufs_gro_remove,
    .gro_lookup = ufs_gro_lookup,
    .gro_genealogy = ufs_gro_genealogy,
    .gro_lock_directory = ufs_gro_lock_directory,
};

static int ufs_sane_rename(vnode *fdvp, componentname *fcnp, vnode *tdvp, componentname *tcnp,
                           kauth_cred *cred, bool posix_strict)
{
    ufs_lookup_results from, to;
    return genfs_sane_rename(&ufs_genfs_rename_ops, fdvp, fcnp, &from, tdvp, tcnp, &to, cred,
                             posix_strict);
}

int ufs_rename(vop_rename_args *ap)
{
    return genfs_insane_rename(ap, ufs_sane_rename);
}
