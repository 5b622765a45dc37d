/*
 * Files of a volume while they are in memory.
 *
 * An inode's record is kept in the form of the format's second version, whatever the volume has;
 * `i_din` is what the file is, and there is no other copy of its size, mode or links.
 *
 * The vnode's lock guards an inode. Its times are only marked as due when something happens, and
 * stamped when somebody asks for them or the inode is written.
 */
#pragma once

#include "abi/stat.h"
#include "kern/base/annotations.h"
#include "kern/sync/condvar.h"
#include "kern/time/timer/ratecheck.h"
#include "lib/libkern/list.h"
#include "miscfs/genfs/node.h"
#include "ufs/ffs/fs.h"
#include "vfs/mount/mount.h"

struct directory_index;
struct discard_state;
struct inode;
struct old_superblock_parts;
struct snap_info;
struct ufsmount;

/* `i_state` */
enum : std::uint32_t {
    IN_ATIME_DUE = 0x1,
    IN_CTIME_DUE = 0x2,
    IN_MTIME_DUE = 0x4,
    IN_DIRTY = 0x8,
    IN_LAZY_DIRTY = 0x10,    /* can wait until a sync, or until the vnode goes, as times can */
    IN_END_CLEAN = 0x20,     /* no block lies behind the end of the file: it may grow */
    IN_UNNAMED = 0x40,       /* no name leads to it, and the journal knows that */
    IN_NEW_TAIL = 0x80,      /* the disk has neither the last fragments' data nor their record */
    IN_RECORD_LATE = 0x100,  /* without a journal: nobody has waited for the record */
    IN_GROWTH_LATE = 0x200,  /* nobody has waited for all that leads to the data */
    IN_STILL_FREE = 0x400,   /* the disk knows no more of the file than its generation */
    IN_LAZY_MODIFY = 0x2000, /* a directory, a device, a FIFO: both, for a lazy write */

    IN_CHANGED = IN_CTIME_DUE | IN_MTIME_DUE,
    IN_TIMES_DUE = IN_ATIME_DUE | IN_CHANGED | IN_LAZY_MODIFY,
    IN_TO_WRITE = IN_TIMES_DUE | IN_DIRTY | IN_LAZY_DIRTY,
};

/*
 * Where the last lookup in a directory found a name or room for one. The change that follows uses
 * it; the directory stays locked in between.
 */
struct ufs_lookup_results {
    std::int32_t ulr_offset; /* of the entry, or of the free region */
    std::int32_t
        ulr_count; /* size of the region, 0: append; or back to the entry before, 0: none */
    std::uint32_t ulr_reclen;    /* of the entry */
    std::int32_t ulr_useful_end; /* nothing but free space from here on; 0: not known */
    std::int32_t ulr_start_hint; /* chunk of the last name that was found, for the next one */
};

/* A part of a file whose blocks are new, see ufs/ffs/fresh.cc. */
struct fresh_part {
    tailq_link<fresh_part> fp_link;
    inode *fp_inode; /* null: it is not in use */
    off_t fp_from, fp_to;
    bool fp_is_line; /* was added to blocks that the file had already */
};

/* Those who wait to add some have numbers: whose turn it is, and which is given out next. */
struct fresh_line {
    unsigned fl_now, fl_next;
};

struct inode {
    genfs_node i_genfs; /* first: the generic page I/O looks for it there */
    vnode *i_vnode;
    ufsmount *i_ump;
    ino_t i_number;
    daddr_t i_block; /* of the device, which has the inode's record */
    int i_slot;      /* of the block */
    std::uint32_t i_state;
    mode_t i_freed_mode;      /* of a removed file whose inode is not free yet */
    std::uint64_t i_revision; /* grows with every modification */
    ufs_lookup_results i_lookup;
    directory_index *i_index;      /* null: it has none */
    std::uint32_t i_searched;      /* bytes of entries read in search of names without an index */
    fresh_part i_first_fresh;      /* in the volume's list, while the file has any new blocks */
    std::int64_t i_first_data_blk; /* of a file that must be in one piece, as its indirect blocks */
    std::int64_t i_first_indir_blk;
    tailq_link<inode> i_snaplink; /* of a snapshot, see ufs/ffs/snapshot.h */
    disk_i64 *i_snapblocks;       /* of a snapshot: blocks that need no copy, or null */
    int i_ea_opens;               /* changes of attributes that belong together */
    int i_ea_error;               /* the error of the first of these that failed */
    int i_fresh_parts;            /* parts in the volume's list, or just being written */
    ufs2_dinode i_din;            /* last: what is before it begins as zeros */

    inline ::fs *fs() const;
    std::uint32_t group() const { return ffs_ino_to_cg(fs(), std::uint32_t(i_number)); }
};

struct ufsmount {
    mount *um_mountp;
    vnode *um_devvp;
    unsigned um_losses; /* that this had when it was mounted */
    dev_t um_dev;
    fs *um_fs;
    kmutex um_lock; /* the counters of the superblock and the summary */
    bool um_ufs1;   /* the format's first version */
    bool um_ea;     /* the second one, with extended attributes */
    int um_lognindir;
    std::uint64_t um_maxfilesize;
    old_superblock_parts *um_oldfscompat; /* what the oldest volumes have in their superblock */
    discard_state *um_discarddata;        /* null: the disk is not told of free blocks */
    snap_info *um_snapinfo;               /* null: the superblock lists no snapshots */
    timeval um_last_complaint;            /* that there is no space */
    message_limit um_damages;             /* told of */
    unsigned um_lost_inodes WRITES_GUARDED_BY(um_lock); /* not written when their vnodes went */

    /* With a journal: */
    int um_most_released;   /* blocks that a single transaction may give up */
    kmutex um_fresh_lock;   /* guards the parts of files that got blocks since the last commit */
    kcondvar um_fresh_done; /* one part is written, or a turn over */
    int um_fresh_writers GUARDED_BY(um_fresh_lock);      /* of a part each */
    fresh_line um_fresh_small GUARDED_BY(um_fresh_lock); /* of those who add little */
    fresh_line um_fresh_large GUARDED_BY(um_fresh_lock); /* of those who copy */
    unsigned um_transfer_time GUARDED_BY(um_fresh_lock); /* of the disk for MAXPHYS, in ticks */
    /* How long it takes to write all parts but for lines, in bytes of one transfer. */
    off_t um_fresh_bytes GUARDED_BY(um_fresh_lock);
    /* All of it went with its files, and there has not been too much since. */
    bool um_fresh_is_temporary GUARDED_BY(um_fresh_lock);
    tailq<fresh_part, &fresh_part::fp_link> um_fresh GUARDED_BY(um_fresh_lock);
};

inline fs *inode::fs() const
{
    return i_ump->um_fs;
}
inline inode *VTOI(const vnode *vp)
{
    return static_cast<inode *>(vp->v_data);
}
inline vnode *ITOV(inode *ip)
{
    return ip->i_vnode;
}
inline ufsmount *VFSTOUFS(const mount *mp)
{
    return static_cast<ufsmount *>(mp->mnt_data);
}

/* ffs_update() */
enum : int {
    UPD_WAIT = 0x1,
    UPD_DIROP = 0x2, /* a name will point to it: write it before that */
    UPD_CLOSE = 0x4, /* also what can wait */
};

/* ffs_balloc(), and all allocation of blocks */
enum : int {
    BA_CLRBUF = 0x1, /* the caller needs what is in the block */
    BA_SYNC = 0x2,   /* write changed indirect blocks at once */
    BA_CONTIG = 0x8, /* at the place that the inode says, or nowhere */
};

/* A directory's inode: what may be done with its entries and itself. */
inline constexpr std::uint32_t IMMUTABLE = UF_IMMUTABLE | SF_IMMUTABLE;
inline constexpr std::uint32_t APPEND = UF_APPEND | SF_APPEND;
inline constexpr int UFS_LINK_MAX = 32767;
