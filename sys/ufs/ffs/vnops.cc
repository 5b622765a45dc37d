/* The operations of a volume's files, and how a file is written back whole. */
#include "ufs/ufs/vnops.h"
#include "miscfs/specfs/specops.h"
#include "ufs/ffs/ffs.h"
#include "ufs/ffs/mount.h"
#include "ufs/ufs/bmap.h"
#include "ufs/ufs/directory.h"
#include "ufs/ufs/lifecycle.h"
#include "vfs/file/advlock.h"
#include "vfs/journal/io.h"
#include "vfs/journal/journal.h"

/* Whoever wants no more than the data to be safe finds them without the times, too. */
static bool has_record_to_write(const inode *ip, int flags)
{
    // Both conditions must hold: some bit of IN_TO_WRITE is set, and a caller that passed
    // FSYNC_DATAONLY also needs ffs_names_more_than_disk to agree.
    return ip->i_state & IN_TO_WRITE && (!(flags & FSYNC_DATAONLY) || ffs_names_more_than_disk(ip));
}

/*
 * With a journal, the record goes to the disk with all that was changed before; or much later, if
 * nobody waits for it.
 */
static int write_to_journal(vnode *vp, int flags)
{
    mount *mp = vp->v_mount;
    // Success is returned though nothing was written. The bits in i_state stay as they are, so a
    // later call still finds the record.
    if (flags & FSYNC_LAZY)
        return 0;
    if (has_record_to_write(VTOI(vp), flags)) {
        // The transaction ends with this block, before journal_flush or ffs_settle below. If it
        // could not begin, its own error is returned and ffs_update is not tried.
        journal_transaction transaction(mp);
        if (int error = transaction.error() ? transaction.error()
                                            : ffs_update(vp, nullptr, nullptr, UPD_CLOSE))
            return error;
    }
    // A vnode about to be reclaimed needs the flush only while it still has dirty blocks. This
    // path returns without ffs_settle, whether or not FSYNC_NOLOG is set.
    if (flags & FSYNC_RECLAIM)
        return has_dirty_blocks(vp) ? journal_flush(mp, true) : 0;
    return flags & FSYNC_NOLOG ? 0 : ffs_settle(mp, flags);
}

// Both fsync operations end here, once their data has been flushed without error.
static int write_inode(vnode *vp, int flags)
{
    if (vp->v_mount->mnt_wapbl)
        return write_to_journal(vp, flags);
    inode *ip = VTOI(vp);
    /* Nobody waits for the record of a file that only leaves its vnode. */
    const bool wait = flags & FSYNC_WAIT && !(flags & FSYNC_RECLAIM);
    // Must come before has_record_to_write is asked below, so that a waiting caller has the late
    // record considered again.
    if (wait && ip->i_state & IN_RECORD_LATE)
        ip->i_state |= IN_DIRTY;
    int error = 0;
    if (has_record_to_write(ip, flags))
        error = ffs_update(vp, nullptr, nullptr, UPD_CLOSE | (wait ? int{UPD_WAIT} : 0));
    // After a failure, or when nobody waited, the flag stays, and the next fsync with FSYNC_CACHE
    // settles the data once more.
    if (error == 0 && wait)
        ip->i_state &= ~IN_GROWTH_LATE;
    // Groups as (error || NOLOG) ? error : settle, so FSYNC_NOLOG without an error yields 0.
    return error || flags & FSYNC_NOLOG ? error : ffs_settle(vp->v_mount, flags);
}

// The pages are written synchronously first and the disk's cache is flushed after them; the other
// way round, the flush could miss them. With a journal there is nothing to do here.
int ffs_settle_data(vnode *vp)
{
    if (vp->v_mount->mnt_wapbl)
        return 0;
    const int error = ffs_write_pages(vp, 0, 0, PGO_SYNCIO);
    return error ? error : wapbl_cache_sync(VTOI(vp)->i_ump->um_devvp);
}

/* A part of a file goes with all indirect blocks: they are few. */
static int ffs_fsync(vop_fsync_args *ap)
{
    vnode *vp = ap->a_vp;
    // Anything but a regular file ignores the caller's range: a directory synced from 4096 to 8192
    // is flushed with 0, 0, like a request for the whole.
    const bool whole = vp->v_type != VREG;
    // Has to precede write_inode, which clears IN_GROWTH_LATE after a successful wait.
    if (ap->a_flags & FSYNC_CACHE && VTOI(vp)->i_state & IN_GROWTH_LATE)
        if (int error = ffs_settle_data(vp))
            return error;
    // If the data cannot be written, the record is not written either, and the caller gets the
    // error of the data.
    if (int error = vflushbuf(vp, ap->a_flags, whole ? 0 : ap->a_offlo, whole ? 0 : ap->a_offhi))
        return error;
    return write_inode(vp, ap->a_flags);
}

// The device's own blocks go first, then the inode of its node, which lies on this volume and not
// on the device.
static int ffs_spec_fsync(vop_fsync_args *ap)
{
    if (int error = spec_fsync(ap))
        return error;
    return write_inode(ap->a_vp, ap->a_flags);
}

// Null at the start. The descriptors at the end hold the addresses of these pointers, through
// which the finished vectors are stored.
constinit vnodeop_t *ffs_vnodeop_p = nullptr, *ffs_specop_p = nullptr, *ffs_fifoop_p = nullptr;

/* Of all of them, whatever they are. */
static constexpr vnodeopv_entry_desc common_entries[] = {
    vop<genfs_access>,
    vop<ufs_accessx>,
    vop<ufs_getattr>,
    vop<ufs_setattr>,
    vop<genfs_fcntl>,
    vop<ufs_inactive>,
    vop<ffs_reclaim>,
    vop<genfs_lock>,
    vop<genfs_unlock>,
    vop<genfs_islocked>,
    vop<ufs_print>,
    vop_with<vop_bwrite_args, vn_bwrite>,
    {},
};

/* Of all but devices, whose operations have no way to the volume's disk. */
static constexpr vnodeopv_entry_desc attribute_entries[] = {
    vop<ffs_openextattr>,
    vop<ffs_closeextattr>,
    vop<ffs_getextattr>,
    vop<ffs_setextattr>,
    vop<ffs_listextattr>,
    vop<ffs_deleteextattr>,
    {},
};

// The default entry answers for operations not listed in the joined table.
static constexpr vnodeopv_entry_desc file_entries[] = {
    vop_default<vn_default_error>,
    vop<genfs_parsepath>,
    vop<ufs_lookup>,
    vop<ufs_create>,
    vop<ufs_whiteout>,
    vop<ufs_mknod>,
    vop<ufs_open>,
    vop<ufs_close>,
    vop<ffs_read>,
    vop<ffs_write>,
    vop_with<vop_fallocate_args, genfs_eopnotsupp>,
    vop_with<vop_fdiscard_args, genfs_eopnotsupp>,
    vop_with<vop_ioctl_args, genfs_enoioctl>,
    vop<genfs_poll>,
    vop<genfs_kqfilter>,
    vop<genfs_revoke>,
    vop<ufs_mmap>,
    vop<ffs_fsync>,
    vop<genfs_seek>,
    vop<ufs_remove>,
    vop<ufs_link>,
    vop<ufs_rename>,
    vop<ufs_mkdir>,
    vop<ufs_rmdir>,
    vop<ufs_symlink>,
    vop<ufs_readdir>,
    vop<ufs_readlink>,
    vop<genfs_abortop>,
    vop<ufs_bmap>,
    vop<ufs_strategy>,
    vop<ufs_pathconf>,
    vop<vn_advlock>,
    vop<genfs_getpages>,
    vop<genfs_putpages>,
    {},
};

// Merged with specop_entries below, so only what differs for a device node on this volume stands
// here.
static constexpr vnodeopv_entry_desc device_entries[] = {
    vop<ufsspec_close>, vop<ufsspec_read>, vop<ufsspec_write>, vop<ffs_spec_fsync>, {},
};

// Operations without an entry go to vn_fifo_bypass. ffs_fsync is shared with regular files and
// treats a fifo as whole, since its type is not VREG.
static constexpr vnodeopv_entry_desc fifo_entries[] = {
    vop_default<vn_fifo_bypass>, vop<genfs_null_putpages>,
    vop<ufsfifo_close>,          vop<ufsfifo_read>,
    vop<ufsfifo_write>,          vop<ufs_bmap>,
    vop<ufs_pathconf>,           vop<ffs_fsync>,
    vop<ffsext_strategy>,        {},
};

// Shared by files and fifos; device nodes join common_entries directly and so get no attribute
// operations.
static constexpr auto entries_with_attributes = vop_join(attribute_entries, common_entries);
static constinit const auto ffs_vnodeop_entries =
    vop_join(file_entries, entries_with_attributes.list);
static constexpr auto device_node_entries = vop_join(device_entries, common_entries);
static constinit const auto ffs_specop_entries = vop_join(specop_entries, device_node_entries.list);
static constinit const auto ffs_fifoop_entries =
    vop_join(fifo_entries, entries_with_attributes.list);

static constinit const vnodeopv_desc ffs_vnodeop_opv_desc = {&ffs_vnodeop_p,
                                                             ffs_vnodeop_entries.list};
static constinit const vnodeopv_desc ffs_specop_opv_desc = {&ffs_specop_p, ffs_specop_entries.list};
static constinit const vnodeopv_desc ffs_fifoop_opv_desc = {&ffs_fifoop_p, ffs_fifoop_entries.list};
// The null pointer ends the list; a new descriptor must go before it.
constinit const vnodeopv_desc *const ffs_vnodeopv_descs[] = {
    &ffs_vnodeop_opv_desc, &ffs_specop_opv_desc, &ffs_fifoop_opv_desc, nullptr};
