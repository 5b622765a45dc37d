/*
 * Snapshots: files that show a whole volume as it was. They are made on volumes that nobody uses,
 * and stay as they are while everything else changes.
 *
 * Where a snapshot has a pointer of 0 it relies on the volume's own block, which then may not be
 * written over. A file's data go to another block instead, and the snapshot gets the old one, as it
 * does when a file is cut; what is changed in its place, directories, inodes and the like, is
 * copied before. Pointers, inodes and maps change together with what made it necessary, in the same
 * transaction: whenever the system stops, the snapshot has its contents.
 *
 * Lock order: transactions, blocks of files and inodes, `si_snaplock`, blocks of snapshots, groups.
 * The groups' headers and the snapshots' inodes have copies since the snapshot was made.
 */
#pragma once

#include "kern/sched/switch.h"
#include "ufs/ufs/inode.h"

inline constexpr int SNAPSHOTS = 20; /* that a volume can have */

struct snap_info {
    kmutex si_snaplock;
    /* Of the lock, who need not ask before a block changes. */
    lwp *si_owner WRITES_GUARDED_BY(si_snaplock);
    tailq<inode, &inode::i_snaplink> si_snapshots GUARDED_BY(si_snaplock); /* the oldest first */
    std::int64_t si_inode_blocks[SNAPSHOTS]; /* of the volume; they have copies */
};

/* Those of the superblock's list. What is wrong with one is printed. */
void ffs_snapshot_mount(mount *);
void ffs_snapshot_unmount(mount *);

inline bool ffs_is_snapshot(const inode *ip)
{
    return (ip->i_din.flags & (SF_SNAPSHOT | SF_SNAPINVAL)) == SF_SNAPSHOT;
}
/* While files are in use there are only ever fewer: who finds none needs no lock. */
inline bool ffs_has_snapshots(const ufsmount *ump) UNCHECKED_LOCKS
{
    return ump->um_snapinfo && !ump->um_snapinfo->si_snapshots.empty();
}

/* Whether a snapshot relies on the block, so that no file may write over it. */
bool ffs_is_shown(ufsmount *, std::int64_t address);
/* A file gives up a block, or a part of it. True: a snapshot keeps it. */
bool ffs_snapblkfree(ufsmount *, std::int64_t address, int size);

/* Before a file loses its name or an end: ENOSPC if there may be no room for copies. */
int ffs_check_copies(inode *);

int ffs_snapshot_read(vnode *, uio *, int ioflag);
void ffs_snapgone(inode *);  /* it has lost its last name */
int ffs_snapremove(vnode *); /* and becomes a file like others, to be cut. Not in a transaction */

/* Nobody copies or hands over blocks meanwhile. */
class SCOPED_GUARD snapshot_guard
{
public:
    explicit snapshot_guard(snap_info *si) ACQUIRES(si->si_snaplock) : si_(si)
    {
        if (!si_)
            return;
        preempt_point(); /* or who was woken for it waits on, until a whole file has gone */
        mutex_enter(&si_->si_snaplock);
        si_->si_owner = curlwp;
    }
    ~snapshot_guard() RELEASES()
    {
        if (!si_)
            return;
        si_->si_owner = nullptr;
        mutex_exit(&si_->si_snaplock);
    }
    snapshot_guard(const snapshot_guard &) = delete;
    snapshot_guard &operator=(const snapshot_guard &) = delete;

private:
    snap_info *si_; /* or null, on a volume without */
};
