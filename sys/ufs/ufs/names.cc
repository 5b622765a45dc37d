/* Files come, get names and lose them. */
#include "abi/dirent.h"
#include "abi/errno.h"
#include "kern/auth/cred.h"
#include "kern/auth/kauth.h"
#include "kern/base/assert.h"
#include "lib/libkern/string.h"
#include "ufs/ffs/ffs.h"
#include "ufs/ufs/directory.h"
#include "ufs/ufs/lifecycle.h"
#include "ufs/ufs/vnops.h"
#include "uvm/uio.h"
#include "vfs/file/access.h"
#include "vfs/file/pages.h"
#include "vfs/journal/journal.h"
#include "vfs/name/namei.h"

/*
 * A new file, locked. `fill` gives it contents, and then it gets its name, all in one transaction.
 * Whatever fails, `take_back` undoes what else was done, and a file without links is left, which
 * goes with its last reference.
 */
template <class Fill, class TakeBack>
static int make_inode(vnode *dvp, vattr *vap, componentname *cnp, vnode **vpp, int links, Fill fill,
                      TakeBack take_back)
{
    *vpp = nullptr;
    vnode *vp;
    if (int error = vcache_new(dvp->v_mount, dvp, vap, cnp->cn_cred, nullptr, &vp))
        return error;
    if (int error = vn_lock(vp, LK_EXCLUSIVE)) {
        vrele(vp);
        return error;
    }
    inode *ip = VTOI(vp);
    int error;
    {
        // The transaction lives in this block alone. On failure the vput below comes after its
        // end, so whatever the last reference sets off does not run inside it.
        journal_transaction transaction(dvp->v_mount);
        error = transaction.error();
        if (error == 0) {
            ufs2_dinode &din = ip->i_din;
            din.nlink = links;
            // The authorization returns an error when the caller may not set this mode for the
            // file's owner and group. Then set-group-ID is dropped and creation goes on, rather
            // than failing.
            if (din.mode & S_ISGID &&
                kauth_authorize_vnode(
                    cnp->cn_cred, KAUTH_VNODE_CHANGE_MODE, vp, nullptr,
                    genfs_can_chmod(vp, cnp->cn_cred, din.uid, din.gid, vap->va_mode)))
                din.mode &= ~S_ISGID;
            if (cnp->cn_flags & ISWHITEOUT)
                din.flags |= UF_OPAQUE;
            // Contents first, then the inode, then the entry: a name is entered only for an inode
            // that has been filled and passed through ffs_update without error.
            error = fill(vp);
            if (error == 0)
                error = ffs_update(vp, nullptr, nullptr, UPD_DIROP);
            if (error == 0) {
                direct entry;
                ufs_makedirentry(ip, cnp, &entry);
                error = ufs_direnter(dvp, VTOI(dvp)->i_lookup, &entry, cnp);
                /* Both have changed at the same time, which is read only once. */
                ffs_stamp(VTOI(dvp), {din.ctime, din.ctimensec}, nullptr, nullptr);
            }
        }
        if (error) {
            // This also runs when the transaction could not be started and fill was never called,
            // so take_back must know by itself whether there is something to undo.
            take_back();
            ip->i_din.nlink = 0;
            ip->i_state |= IN_CTIME_DUE;
            if (!transaction.error())
                ffs_log_update(vp, 0);
        }
    }
    if (error) {
        vput(vp);
        return error;
    }
    cache_enter(dvp, vp, cnp->cn_nameptr, cnp->cn_namelen, cnp->cn_flags);
    if (!(cnp->cn_flags & LOCKLEAF))
        VOP_UNLOCK(vp);
    *vpp = vp;
    return 0;
}

static int make_plain_inode(vnode *dvp, vattr *vap, componentname *cnp, vnode **vpp)
{
    return make_inode(dvp, vap, cnp, vpp, 1, [](vnode *) { return 0; }, [] {});
}

int ufs_create(vop_create_args *ap)
{
    return make_plain_inode(ap->a_dvp, ap->a_vap, ap->a_cnp, ap->a_vpp);
}

int ufs_mknod(vop_mknod_args *ap)
{
    return make_plain_inode(ap->a_dvp, ap->a_vap, ap->a_cnp, ap->a_vpp);
}

int ufs_symlink(vop_symlink_args *ap)
{
    auto fill = [ap](vnode *vp) {
        inode *ip = VTOI(vp);
        const std::size_t length = strlen(ap->a_target);
        // A short target is kept in the inode, in the room of the block pointers, without its
        // final zero byte; the size alone tells where it ends. With a limit of 120, a target of
        // 119 bytes stays here and one of 120 is written as file data.
        if (length < std::size_t(ip->fs()->fs_maxsymlinklen)) {
            memcpy(ip->i_din.db, ap->a_target, length);
            ip->i_din.size = length;
            uvm_vnp_setsize(vp, length);
            return 0;
        }
        buffer_uio uio(UIO_WRITE, const_cast<char *>(ap->a_target), length, 0);
        return ffs_bufwr(vp, &uio, IO_NODELOCKED | IO_JOURNALLOCKED, ap->a_cnp->cn_cred);
    };
    return make_inode(ap->a_dvp, ap->a_vap, ap->a_cnp, ap->a_vpp, 1, fill, [] {});
}

/* "." and "..", which take the whole first chunk. */
static int fill_directory(vnode *vp, inode *parent, kauth_cred *cred)
{
    inode *ip = VTOI(vp);
    buf *bp;
    if (int error = ffs_balloc(vp, 0, UFS_DIRBLKSIZ, cred, BA_CLRBUF, &bp))
        return error;
    ip->i_din.size = UFS_DIRBLKSIZ;
    uvm_vnp_setsize(vp, UFS_DIRBLKSIZ);
    // One string serves for both names: with length 1 it reads ".", with length 2 "..".
    static char dots[] = "..";
    componentname name = {.cn_nameptr = dots, .cn_namelen = 1};
    direct entry;
    ufs_makedirentry(ip, &name, &entry);
    memcpy(bp->b_data, &entry, entry.reclen);
    name.cn_namelen = 2;
    const unsigned first = entry.reclen;
    ufs_makedirentry(parent, &name, &entry);
    // The true size is noted before reclen is stretched to the end of the chunk, since only that
    // much of the entry may be copied. With a chunk of 512 bytes and 12 for ".", the second entry
    // starts at 12 and gets a reclen of 500.
    const unsigned size = entry.reclen;
    entry.reclen = std::uint16_t(UFS_DIRBLKSIZ - first);
    memcpy(static_cast<char *>(bp->b_data) + first, &entry, size);
    return bwrite(bp);
}

int ufs_mkdir(vop_mkdir_args *ap)
{
    inode *dp = VTOI(ap->a_dvp);
    if (dp->i_din.nlink >= UFS_LINK_MAX)
        return EMLINK;
    bool counted = false;
    auto fill = [&](vnode *vp) {
        // Set before the call, because a failed ufs_change_links may already have raised the count
        // in memory; the count is taken back in both cases.
        counted = true;
        if (int failed = ufs_change_links(dp, +1, UPD_DIROP))
            return failed;
        return fill_directory(vp, dp, ap->a_cnp->cn_cred);
    };
    // Two links from the start: the name in the parent and the directory's own ".". The one that
    // fill adds to the parent is for the new "..".
    return make_inode(ap->a_dvp, ap->a_vap, ap->a_cnp, ap->a_vpp, 2, fill, [&] {
        if (counted)
            ufs_change_links(dp, -1, UPD_DIROP);
    });
}

static void let_go_of_both(vnode *dvp, vnode *vp)
{
    // When both are the same node there is one lock, which belongs to the directory; only the
    // second reference is dropped and dvp stays locked.
    if (dvp == vp)
        vrele(vp);
    else
        vput(vp);
}

int ufs_remove(vop_remove_args *ap)
{
    vnode *dvp = ap->a_dvp, *vp = ap->a_vp;
    inode *ip = VTOI(vp);
    int error;
    if (vp->v_type == VDIR || (ip->i_din.flags & (IMMUTABLE | APPEND)) ||
        VTOI(dvp)->i_din.flags & APPEND) {
        error = EPERM;
    } else if ((error = ufs_may_lose_name(vp, ap->a_cnp)) == 0) {
        journal_transaction transaction(dvp->v_mount);
        error = transaction.error();
        if (error == 0)
            error = ufs_remove_name(dvp, ap->a_cnp, ip);
        ap->a_nlink = ip->i_din.nlink;
    }
    let_go_of_both(dvp, vp);
    return error;
}

int ufs_rmdir(vop_rmdir_args *ap)
{
    vnode *dvp = ap->a_dvp, *vp = ap->a_vp;
    inode *dp = VTOI(dvp), *ip = VTOI(vp);
    int error;
    // An empty directory has exactly two links, its name and its "."; each subdirectory adds one
    // with its "..". So a count of 3 is ENOTEMPTY without reading the directory.
    if (dvp == vp || vp->v_mountedhere)
        error = EINVAL;
    else
        error = ip->i_din.nlink != 2 ? int{ENOTEMPTY} : ufs_expect_empty(ip, dp->i_number);
    if (error == 0 && (dp->i_din.flags & APPEND || ip->i_din.flags & (IMMUTABLE | APPEND)))
        error = EPERM;
    if (error == 0)
        error = ufs_may_lose_name(vp, ap->a_cnp);
    if (error == 0) {
        journal_transaction transaction(dvp->v_mount);
        error = transaction.error();
        if (error == 0)
            error = ufs_dirremove(dvp, dp->i_lookup, ip, ap->a_cnp->cn_flags);
        if (error == 0) {
            cache_purge(dvp);
            // The parent loses the link of the removed "..", the directory that of its own ".".
            ufs_change_links(dp, -1, 0);
            ufs_change_links(ip, -1, 0);
            cache_purge(vp);
        }
    }
    // Emptying the directory comes after the transaction is over. Its result is ignored, as the
    // name is already gone.
    if (error == 0)
        ufs_truncate_retry(vp, IO_SYNC, 0, ap->a_cnp->cn_cred);
    let_go_of_both(dvp, vp);
    return error;
}

int ufs_link(vop_link_args *ap)
{
    vnode *dvp = ap->a_dvp, *vp = ap->a_vp;
    componentname *cnp = ap->a_cnp;
    inode *ip = VTOI(vp);
    int error = vn_lock(vp, LK_EXCLUSIVE);
    if (error) {
        VOP_ABORTOP(dvp, cnp);
        return error;
    }
    // A file whose last name is gone may still be open, but it gets no new name: ENOENT, even if
    // its flags alone would have given EPERM.
    if (ip->i_din.nlink >= UFS_LINK_MAX)
        error = EMLINK;
    else if (ip->i_din.flags & (IMMUTABLE | APPEND) || ip->i_din.nlink <= 0)
        error = ip->i_din.nlink <= 0 ? ENOENT : EPERM;
    else
        error = kauth_authorize_vnode(cnp->cn_cred, KAUTH_VNODE_ADD_LINK, vp, dvp, 0);
    if (error) {
        VOP_UNLOCK(vp);
        VOP_ABORTOP(dvp, cnp);
        return error;
    }
    journal_transaction transaction(dvp->v_mount);
    error = transaction.error();
    if (error == 0) {
        error = ufs_change_links(ip, +1, UPD_DIROP);
        if (error == 0) {
            direct entry;
            ufs_makedirentry(ip, cnp, &entry);
            error = ufs_direnter(dvp, VTOI(dvp)->i_lookup, &entry, cnp);
        }
        if (error)
            ufs_change_links(ip, -1, 0);
    }
    VOP_UNLOCK(vp);
    return error;
}

int ufs_whiteout(vop_whiteout_args *ap)
{
    vnode *dvp = ap->a_dvp;
    inode *dp = VTOI(dvp);
    componentname *cnp = ap->a_cnp;
    if (dp->fs()->fs_maxsymlinklen <= 0)
        return EOPNOTSUPP;
    if (ap->a_flags == int{LOOKUP})
        return 0;
    journal_transaction transaction(dvp->v_mount);
    if (transaction.error())
        return transaction.error();
    if (ap->a_flags == int{DELETE}) {
        // With this flag left on, the removal of a whiteout could leave a whiteout in its place.
        cnp->cn_flags &= ~DOWHITEOUT;
        return ufs_dirremove(dvp, dp->i_lookup, nullptr, cnp->cn_flags);
    }
    KASSERT(ap->a_flags == int{CREATE});
    direct entry;
    // dp only serves to have the entry built; its number and type are overwritten, and just the
    // name and the lengths remain.
    ufs_makedirentry(dp, cnp, &entry);
    entry.ino = UFS_WINO;
    entry.type = DT_WHT;
    return ufs_direnter(dvp, dp->i_lookup, &entry, cnp);
}
