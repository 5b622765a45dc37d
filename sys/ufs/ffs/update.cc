/* An inode's record, as it goes back to the disk. */
#include "lib/libkern/string.h"
#include "ufs/ffs/ffs.h"
#include "ufs/ffs/record.h"
#include "vfs/journal/journal.h"
#include "vfs/vnode/vnode_impl.h"

// One reading of the clock goes to ffs_stamp(), so the times that fall back on it agree.
// write_record() calls this before it looks at the dirty bits, because stamping is what turns a
// due time into IN_DIRTY or IN_LAZY_DIRTY.
void ffs_itimes(inode *ip, const timespec *access, const timespec *modification)
{
    if (!(ip->i_state & IN_TIMES_DUE))
        return;
    timespec now;
    vfs_timestamp(&now);
    ffs_stamp(ip, now, access, modification);
}

void ffs_stamp(inode *ip, const timespec &now, const timespec *access, const timespec *modification)
{
    // These bits, as they were on entry, decide every step below; `i_state` is written once, at
    // the end.
    const std::uint32_t state = ip->i_state;
    ufs2_dinode &din = ip->i_din;
    if (state & IN_ATIME_DUE) {
        const timespec &time = access ? *access : now;
        din.atime = time.tv_sec;
        din.atimensec = time.tv_nsec;
    }
    /* Copies come to a snapshot, but it goes on to show the same. */
    if (state & (IN_MTIME_DUE | IN_LAZY_MODIFY) && !(din.flags & SF_SNAPSHOT)) {
        const timespec &time = modification ? *modification : now;
        din.mtime = time.tv_sec;
        din.mtimensec = time.tv_nsec;
        // Counts only where the modification time is stamped: a read alone leaves the revision as
        // it is.
        ip->i_revision++;
    }
    // The caller cannot choose this time: it is `now` even when the other two are given.
    if (state & (IN_CTIME_DUE | IN_LAZY_MODIFY)) {
        din.ctime = now.tv_sec;
        din.ctimensec = now.tv_nsec;
    }
    // A read or a lazy change leaves only IN_LAZY_DIRTY, which waits for UPD_CLOSE; IN_CHANGED
    // gives IN_DIRTY, which any update writes.
    ip->i_state = (state & ~IN_TIMES_DUE) |
                  (state & (IN_ATIME_DUE | IN_LAZY_MODIFY) ? IN_LAZY_DIRTY : 0u) |
                  (state & IN_CHANGED ? IN_DIRTY : 0u);
}

// IN_UNNAMED remembers what the journal was told, so registering and unregistering take turns and
// a call without a change does nothing. It needs a journal: write_record() asks for one first.
void ffs_list_unnamed(inode *ip)
{
    const mount *mp = ITOV(ip)->v_mount;
    const bool is_unnamed = ip->i_din.nlink <= 0;
    if (ip->i_din.mode == 0 || is_unnamed == bool(ip->i_state & IN_UNNAMED))
        return;
    ip->i_state ^= IN_UNNAMED;
    if (is_unnamed)
        mp->mnt_wapbl_op->wo_wapbl_register_inode(mp->mnt_wapbl, ip->i_number, ip->i_din.mode);
    else
        mp->mnt_wapbl_op->wo_wapbl_unregister_inode(mp->mnt_wapbl, ip->i_number);
}

bool ffs_names_more_than_disk(const inode *ip)
{
    const ufsmount *ump = ip->i_ump;
    buf_guard bp;
    // In doubt the answer is yes: the block cannot be read, or without a journal its buffer is
    // still waiting to be written and so is newer than the disk.
    if (bread(ump->um_devvp, ip->i_block, ip->fs()->fs_bsize, 0, bp.out()) != 0 ||
        (bp->b_oflags & BO_DELWRI && !ump->um_mountp->mnt_wapbl))
        return true;
    ufs2_dinode known;
    ffs_load_record(ump, known, bp, ip->i_slot);
    // Fields from `atime` up to `gen` are left out of the comparison.
    constexpr std::size_t times = offsetof(ufs2_dinode, atime), rest = offsetof(ufs2_dinode, gen);
    return memcmp(&known, &ip->i_din, times) != 0 ||
           memcmp(&known.gen, &ip->i_din.gen, sizeof(known) - rest) != 0;
}

[[gnu::noinline]] static int write_record(vnode *vp, const timespec *access,
                                          const timespec *modification, int flags)
{
    inode *ip = VTOI(vp);
    ufsmount *ump = ip->i_ump;
    const mount *mp = vp->v_mount;
    if (ip->i_state & IN_TIMES_DUE)
        ffs_itimes(ip, access, modification);
    if (mp->mnt_wapbl)
        ffs_list_unnamed(ip);
    const std::uint32_t dirty =
        ip->i_state & (flags & UPD_CLOSE ? IN_DIRTY | IN_LAZY_DIRTY : std::uint32_t{IN_DIRTY});
    if (dirty == 0)
        return 0;
    if (mp->mnt_flag & MNT_ASYNC && !mp->mnt_wapbl && !(flags & (UPD_WAIT | UPD_CLOSE))) {
        /* Nobody waits for it: many files change again, or are gone, before a sync. */
        ip->i_state = (ip->i_state & ~IN_DIRTY) | IN_LAZY_DIRTY | IN_RECORD_LATE;
        return 0;
    }

    buf *bp;
    if (int error = bread(ump->um_devvp, ip->i_block, ip->fs()->fs_bsize, B_MODIFY, &bp))
        return error;
    // When bread() fails, the bits are still set. When bwrite() fails, `dirty` brings back those
    // that a later update goes by.
    ip->i_state &= ~(IN_DIRTY | IN_LAZY_DIRTY | IN_NEW_TAIL | IN_STILL_FREE);
    ffs_store_record(ump, ip->i_din, bp, ip->i_slot);
    const bool wait =
        dirty & IN_DIRTY && !(mp->mnt_flag & MNT_ASYNC) && flags & (UPD_WAIT | UPD_DIROP);
    if (!wait) {
        // Without a journal the record now waits in a buffer. The mark goes away here only after a
        // bwrite() that succeeded.
        if (dirty & IN_DIRTY && !mp->mnt_wapbl)
            ip->i_state |= IN_RECORD_LATE;
        bdwrite(bp);
        return 0;
    }
    const int error = bwrite(bp);
    if (error)
        ip->i_state |= dirty;
    else
        ip->i_state &= ~IN_RECORD_LATE;
    return error;
}

int ffs_update(vnode *vp, const timespec *access, const timespec *modification, int flags)
{
    if (!(VTOI(vp)->i_state & IN_TO_WRITE) || vp->v_mount->mnt_flag & MNT_RDONLY)
        return 0;
    return write_record(vp, access, modification, flags);
}
