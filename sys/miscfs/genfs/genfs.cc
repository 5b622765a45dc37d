/*
 * Answers vnode and mount operations for file systems that need nothing special there. The
 * plainest functions ignore the operation's record and give a fixed result, while
 * genfs_eopnotsupp() reads the record's description to drop the references handed over with it.
 * genfs_access() and genfs_accessx() lead to each other's operation, so a file system that took
 * both from here would recurse without end. The mount functions fill in statistics, hold the
 * rename lock or move the suspension state.
 */
#include "miscfs/genfs/genfs.h"

#include "abi/errno.h"
#include "abi/pathconf.h"
#include "abi/poll.h"
#include "kern/base/assert.h"
#include "vfs/mount/fstrans.h"
#include "vfs/name/namei.h"
#include "vfs/vnode/vnode_impl.h"

int genfs_badop(void *)
{
    panic("genfs: bad op");
}

int genfs_nullop(void *)
{
    return 0;
}

int genfs_einval(void *)
{
    return EINVAL;
}

int genfs_ebadf(void *)
{
    return EBADF;
}

int genfs_enoioctl(void *)
{
    return EPASSTHROUGH;
}

/* A word of an operation's record, where its description says. */
template <class T>
static T argument(void *record, int offset)
{
    return *reinterpret_cast<T *>(static_cast<char *>(record) + offset);
}

// The record begins with a pointer to its description, whose list of vnode offsets ends with -1.
// VOP_ABORTOP comes before the loop, while the directory is still referenced. Were abortop itself
// answered here, it would call itself.
int genfs_eopnotsupp(void *record)
{
    const vnodeop_desc *desc = *static_cast<const vnodeop_desc **>(record);
    KASSERT_TEXT(desc != &vop_lookup_args::desc, "desc->vdesc_offset != VOP_LOOKUP_DESCOFFSET");
    KASSERT_TEXT(desc != &vop_abortop_args::desc, "desc->vdesc_offset != VOP_ABORTOP_DESCOFFSET");
    const int *offsets = desc->vdesc_vp_offsets;
    if (desc != &vop_rename_args::desc && desc->vdesc_componentname_offset != -1)
        VOP_ABORTOP(argument<vnode *>(record, offsets[0]),
                    argument<componentname *>(record, desc->vdesc_componentname_offset));

    vnode *put = nullptr; /* a directory may be given twice, and is locked once */
    for (int i = 0; offsets[i] != -1; i++) {
        vnode *vp = argument<vnode *>(record, offsets[i]);
        if (!vp || !(desc->vdesc_flags & VDESC_RELEASES << i))
            continue;
        // With one vnode at offsets 0 and 1, both marked for release and unlocking, the first turn
        // unlocks and releases it, and the second only drops the other reference.
        if (desc->vdesc_flags & VDESC_UNLOCKS << i && vp != put) {
            vput(vp);
            put = vp;
        } else {
            vrele(vp);
        }
    }
    return EOPNOTSUPP;
}

int genfs_access(vop_access_args *ap)
{
    KASSERT((ap->a_accmode & ~(VEXEC | VWRITE | VREAD | VADMIN | VAPPEND)) == 0);
    return VOP_ACCESSX(ap->a_vp, ap->a_accmode, ap->a_cred);
}

int genfs_accessx(vop_accessx_args *ap)
{
    int accmode = ap->a_accmode;
    if (int error = vfs_unixify_accmode(&accmode))
        return error;
    // If the conversion leaves no bits, nothing remains to be asked and access is granted.
    return accmode ? VOP_ACCESS(ap->a_vp, accmode, ap->a_cred) : 0;
}

int genfs_abortop(vop_abortop_args *)
{
    return 0;
}

int genfs_erofs_link(vop_link_args *ap)
{
    VOP_ABORTOP(ap->a_dvp, ap->a_cnp);
    return EROFS;
}

int genfs_fcntl(vop_fcntl_args *ap)
{
    return ap->a_command == F_SETFL ? 0 : EOPNOTSUPP;
}

int genfs_mmap(vop_mmap_args *)
{
    return 0;
}

int genfs_null_putpages(vop_putpages_args *ap)
{
    KASSERT_TEXT(ap->a_vp->v_uobj.uo_npages == 0, "vp->v_uobj.uo_npages == 0");
    // The caller comes with the object locked and expects it unlocked, even with nothing to write.
    rw_exit(ap->a_vp->v_uobj.vmobjlock);
    return 0;
}

int genfs_parsepath(vop_parsepath_args *ap)
{
    const char *end = ap->a_name;
    // The name "usr/bin" gives 3; one that begins with a slash gives 0.
    while (*end != '/' && *end != '\0')
        end++;
    *ap->a_retval = end - ap->a_name;
    return 0;
}

int genfs_pathconf(vop_pathconf_args *ap)
{
    switch (ap->a_name) {
    case PC_PATH_MAX:
        *ap->a_retval = MAXPATHLEN;
        return 0;
    case PC_ACL_EXTENDED:
    case PC_ACL_NFS4:
        *ap->a_retval = 0;
        return 0;
    default:
        return EINVAL;
    }
}

int genfs_poll(vop_poll_args *ap)
{
    return ap->a_events & (POLLIN | POLLOUT | POLLRDNORM | POLLWRNORM);
}

int genfs_revoke(vop_revoke_args *ap)
{
    if (!(ap->a_flags & REVOKEALL))
        panic("genfs_revoke: not revokeall");
    return vrevoke(ap->a_vp);
}

int genfs_seek(vop_seek_args *ap)
{
    return ap->a_newoff < 0 ? EINVAL : 0;
}

int genfs_statvfs(mount *mp, statvfs *sbp)
{
    // Two blocks of 512 bytes make 1024 bytes in all, none of them free.
    sbp->f_bsize = sbp->f_frsize = sbp->f_iosize = 512;
    sbp->f_blocks = 2;
    sbp->f_bfree = sbp->f_bresvd = 0;
    sbp->f_bavail = 0;
    sbp->f_files = sbp->f_ffree = sbp->f_favail = sbp->f_fresvd = 0;
    copy_statvfs_info(sbp, mp);
    return 0;
}

int genfs_renamelock_enter(mount *mp)
{
    mutex_enter(mp->mnt_renamelock);
    return 0;
}

void genfs_renamelock_exit(mount *mp)
{
    mutex_exit(mp->mnt_renamelock);
}

int genfs_suspendctl(mount *mp, int command)
{
    switch (command) {
    case SUSPEND_SUSPEND:
        if (int error = fstrans_setstate(mp, FSTRANS_SUSPENDING))
            return error;
        // If this step fails, the state goes back to normal instead of staying at suspending; the
        // caller gets this step's error, whatever going back returns.
        if (int error = fstrans_setstate(mp, FSTRANS_SUSPENDED)) {
            fstrans_setstate(mp, FSTRANS_NORMAL);
            return error;
        }
        return 0;
    case SUSPEND_RESUME: {
        [[maybe_unused]] const int error = fstrans_setstate(mp, FSTRANS_NORMAL);
        KASSERT(error == 0);
        return 0;
    }
    default:
        panic("%s: bogus command %d", "genfs_suspendctl", command);
    }
}
