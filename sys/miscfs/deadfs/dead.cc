/*
 * Gives a vnode whose file is gone a table of operations that fail, do nothing or report an end,
 * so that those who still have it open get an answer. Failing is not enough where an operation
 * takes over locks, references or a buffer: these are given back or completed before the error is
 * returned. The second half is the file system such vnodes belong to, whose one real service is to
 * make anonymous device vnodes. Those start with the operations of devices, not with the dead
 * ones.
 */
#include "vfs/vnode/dead.h"

#include "abi/errno.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "miscfs/genfs/genfs.h"
#include "vfs/file/pages.h"
#include "vfs/vnode/spec.h"

constinit vnodeop_t *dead_vnodeop_p = nullptr;

// The untyped argument lets this stand in for operations with different argument records. It gives
// nothing back, so an operation that must release locks or references needs an entry of its own.
static int dead_default_error(void *)
{
    return EBADF;
}

static int dead_lookup(vop_lookup_args *ap)
{
    *ap->a_vpp = nullptr;
    return ENOENT;
}

static int dead_open(vop_open_args *)
{
    return ENXIO;
}

static int dead_read(vop_read_args *ap)
{
    return ap->a_vp->v_vflag & VV_ISTTY ? 0 : EIO; /* a terminal that hung up has ended */
}

static int dead_write(vop_write_args *)
{
    return EIO;
}

static int dead_poll(vop_poll_args *ap)
{
    return ap->a_events; /* let it find out */
}

static int dead_remove(vop_remove_args *ap)
{
    // The operation consumes the lock and the reference of the file even when it fails. The
    // directory is left as the caller has it.
    vput(ap->a_vp);
    return EIO;
}

static int dead_rmdir(vop_rmdir_args *ap)
{
    vput(ap->a_vp);
    return EIO;
}

static int dead_link(vop_link_args *)
{
    return EIO;
}

static int dead_rename(vop_rename_args *ap)
{
    // All the vnodes are given up here: the source pair has references only, the target directory
    // also a lock, and the target may be null. Where target and directory are the same vnode,
    // there are two references but one lock, so the unlock is skipped and vput() below does it; a
    // second unlock would release a lock no longer held.
    vrele(ap->a_fdvp);
    vrele(ap->a_fvp);
    if (ap->a_tvp && ap->a_tvp != ap->a_tdvp)
        VOP_UNLOCK(ap->a_tvp);
    vput(ap->a_tdvp);
    if (ap->a_tvp)
        vrele(ap->a_tvp);
    return EIO;
}

static int dead_inactive(vop_inactive_args *ap)
{
    *ap->a_recycle = false;
    return 0;
}

static int dead_bmap(vop_bmap_args *)
{
    return EIO;
}

static int dead_strategy(vop_strategy_args *ap)
{
    buf *bp = ap->a_bp;
    bp->b_error = EIO;
    // Nothing was moved, so the whole count remains. Both fields must be set before biodone(),
    // which hands the buffer to whoever waits for it; it must not be touched afterwards.
    bp->b_resid = bp->b_bcount;
    biodone(bp);
    return EIO;
}

static int dead_print(vop_print_args *)
{
    printf("tag VT_NON, dead vnode\n");
    return 0;
}

/* The object is unlocked afterwards, as that of a living vnode would be. */
static int dead_getpages(vop_getpages_args *ap) UNCHECKED_LOCKS
{
    // With PGO_LOCKED the caller keeps the lock across the call.
    if (!(ap->a_flags & PGO_LOCKED))
        rw_exit(ap->a_vp->v_uobj.vmobjlock);
    return EFAULT;
}

static int dead_putpages(vop_putpages_args *ap) RELEASES(ap->a_vp->v_uobj.vmobjlock)
{
    rw_exit(ap->a_vp->v_uobj.vmobjlock);
    return EFAULT;
}

// The first entry answers for operations that are not listed, and the empty one ends the table.
// Close, fsync, reclaim and revoke succeed, so that taking leave of a dead vnode does not fail.
static constinit const vnodeopv_entry_desc dead_vnodeop_entries[] = {
    vop_default<dead_default_error>,
    vop_with<vop_bwrite_args, vn_bwrite>,
    vop<genfs_parsepath>,
    vop<dead_lookup>,
    vop<dead_open>,
    vop_with<vop_close_args, genfs_nullop>,
    vop<dead_read>,
    vop<dead_write>,
    vop_with<vop_fallocate_args, genfs_eopnotsupp>,
    vop_with<vop_fdiscard_args, genfs_eopnotsupp>,
    vop_with<vop_fcntl_args, genfs_nullop>,
    vop_with<vop_ioctl_args, dead_default_error>,
    vop<dead_poll>,
    vop<dead_remove>,
    vop<dead_link>,
    vop<dead_rename>,
    vop<dead_rmdir>,
    vop_with<vop_fsync_args, genfs_nullop>,
    vop_with<vop_seek_args, genfs_nullop>,
    vop<dead_inactive>,
    vop_with<vop_reclaim_args, genfs_nullop>,
    vop<genfs_deadlock>,
    vop<genfs_deadunlock>,
    vop<dead_bmap>,
    vop<dead_strategy>,
    vop<dead_print>,
    vop<genfs_islocked>,
    vop_with<vop_revoke_args, genfs_nullop>,
    vop<dead_getpages>,
    vop<dead_putpages>,
    {},
};
constinit const vnodeopv_desc dead_vnodeop_opv_desc = {&dead_vnodeop_p, dead_vnodeop_entries};

/* For an operation that nobody can ask this file system for, whatever its arguments. */
struct dead_panic {
    template <class Result, class... Arguments>
    using entry = Result (*)(Arguments...);

    // Converts to whatever function pointer type a field has, with result and arguments deduced
    // from that field, so one object can fill slots of different signatures. The lambda captures
    // nothing, which is what lets it become a plain pointer.
    template <class Result, class... Arguments>
    constexpr operator entry<Result, Arguments...>() const
    {
        return [](Arguments...) -> Result { panic("dead fs operation used"); };
    }
};

/* An anonymous vnode of a device. */
static int dead_newvnode(mount *mp, vnode *dvp, vnode *vp, vattr *vap, kauth_cred *, void *,
                         std::size_t *key_length, const void **key)
{
    KASSERT(mp == dead_rootmount);
    KASSERT_TEXT(!dvp, "dvp == NULL");
    KASSERT(vap->va_type == VCHR || vap->va_type == VBLK);
    KASSERT_TEXT(vap->va_rdev != dev_t(VNOVAL), "vap->va_rdev != VNOVAL");
    vp->v_tag = VT_NON;
    vp->v_vflag |= VV_MPSAFE;
    vp->v_type = vap->va_type;
    // The pointer is read at run time, so the table of device operations must have been set up
    // before the first vnode is made here.
    vp->v_op = spec_vnodeop_p;
    uvm_vnp_setsize(vp, 0);
    spec_node_init(vp, vap->va_rdev);
    *key_length = 0;
    *key = nullptr;
    return 0;
}

static constinit const vnodeopv_desc *const dead_vnodeopv_descs[] = {&dead_vnodeop_opv_desc,
                                                                     nullptr};

// Calls that may be tried on a file system without knowing its kind answer EOPNOTSUPP; the slots
// with dead_panic() stop the kernel instead.
constinit vfsops dead_vfsops = {
    .vfs_name = "dead",
    .vfs_mount = dead_panic(),
    .vfs_start = dead_panic(),
    .vfs_unmount = dead_panic(),
    .vfs_root = dead_panic(),
    .vfs_quotactl = [](mount *, quotactl_args *) -> int { return EOPNOTSUPP; },
    .vfs_statvfs = [](mount *, statvfs *) -> int { return EOPNOTSUPP; },
    .vfs_sync = dead_panic(),
    .vfs_vget = dead_panic(),
    .vfs_loadvnode = dead_panic(),
    .vfs_newvnode = dead_newvnode,
    .vfs_fhtovp = dead_panic(),
    .vfs_vptofh = [](vnode *, fid *, std::size_t *) -> int { return EOPNOTSUPP; },
    .vfs_init = dead_panic(),
    .vfs_reinit = dead_panic(),
    .vfs_done = dead_panic(),
    .vfs_mountroot = dead_panic(),
    .vfs_snapshot = dead_panic(),
    .vfs_extattrctl = vfs_stdextattrctl,
    .vfs_suspendctl = dead_panic(),
    .vfs_renamelock_enter = dead_panic(),
    .vfs_renamelock_exit = dead_panic(),
    .vfs_fsync = [](vnode *, int) -> int { return EOPNOTSUPP; },
    .vfs_opv_descs = dead_vnodeopv_descs,
};
