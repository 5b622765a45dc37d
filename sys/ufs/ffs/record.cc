/*
 * Inode records are converted between a slot of a disk block's buffer and ufs2_dinode, the one
 * form used in memory. um_ufs1 tells which of two layouts the buffer is an array of; the second
 * version is copied as it is, the first field by field. Both directions ask ufs_is_short_link()
 * whether the pointers' place holds numbers or text, so mode, size and blocks must be known before
 * it is touched. Nothing here reads or writes the disk: the caller brings the buffer and writes it
 * afterwards.
 */
#include "ufs/ffs/record.h"

#include "lib/libkern/string.h"

// With fs_maxsymlinklen 60, a link of 59 bytes has its text in the record and one of 60 has it in
// a block. If the limit is 0, no size is below it, and the block count decides: no blocks but
// those of the attributes means that the text is here.
bool ufs_is_short_link(const ufsmount *ump, const ufs2_dinode &din)
{
    const fs *fs = ump->um_fs;
    const std::int32_t longest = fs->fs_maxsymlinklen;
    return (din.mode & S_IFMT) == S_IFLNK &&
           (din.size < std::uint64_t(longest) ||
            (longest <= 0 && din.blocks == ffs_units_of_attributes(fs, din.extsize)));
}

/* A device's number has the whole first pointer, and text stays as it is. */
static bool has_pointers(const ufsmount *ump, const ufs2_dinode &din)
{
    return !ufs_is_short_link(ump, din);
}

static void load_first_version(const ufsmount *ump, ufs2_dinode &din, const ufs1_dinode &disk)
{
    // What the first version lacks has to be zero, such as extsize, on which ufs_is_short_link()
    // relies below.
    din = {};
    din.mode = disk.mode;
    din.nlink = disk.nlink;
    const bool old = ump->um_fs->fs_old_inodefmt < FS_OLDINODEFMT;
    din.uid = old ? std::uint32_t{disk.old_uid} : std::uint32_t{disk.uid};
    din.gid = old ? std::uint32_t{disk.old_gid} : std::uint32_t{disk.gid};
    din.size = disk.size;
    din.blocks = disk.blocks;
    din.atime = disk.atime;
    din.atimensec = disk.atimensec;
    din.mtime = disk.mtime;
    din.mtimensec = disk.mtimensec;
    din.ctime = disk.ctime;
    din.ctimensec = disk.ctimensec;
    din.gen = disk.gen;
    din.flags = disk.flags;
    if (has_pointers(ump, din)) {
        for (int i = 0; i < UFS_NDADDR; i++)
            din.db[i] = disk.db[i];
        for (int i = 0; i < UFS_NIADDR; i++)
            din.ib[i] = disk.ib[i];
    } else {
        // The text fills the direct pointers on the disk and runs on into the indirect ones. In
        // memory the wider db has room for it, and it must not be widened pointer by pointer,
        // which would tear it apart.
        memcpy(din.db, disk.db, UFS1_MAXSYMLINKLEN);
    }
    memcpy(din.kept3, disk.kept, sizeof(disk.kept));
}

static void store_first_version(const ufsmount *ump, const ufs2_dinode &din, ufs1_dinode &disk)
{
    disk.mode = din.mode;
    disk.nlink = din.nlink;
    // The old format is read back from these fields, which have 16 bits: an owner 65537 becomes 1
    // here, but stays whole in uid.
    if (ump->um_fs->fs_old_inodefmt < FS_OLDINODEFMT) {
        disk.old_uid = std::uint16_t(din.uid);
        disk.old_gid = std::uint16_t(din.gid);
    }
    disk.uid = din.uid;
    disk.gid = din.gid;
    disk.size = din.size;
    disk.blocks = std::uint32_t(din.blocks);
    disk.atime = std::int32_t(din.atime);
    disk.atimensec = din.atimensec;
    disk.mtime = std::int32_t(din.mtime);
    disk.mtimensec = din.mtimensec;
    disk.ctime = std::int32_t(din.ctime);
    disk.ctimensec = din.ctimensec;
    disk.gen = din.gen;
    disk.flags = din.flags;
    if (has_pointers(ump, din)) {
        for (int i = 0; i < UFS_NDADDR; i++)
            disk.db[i] = std::int32_t(din.db[i]);
        for (int i = 0; i < UFS_NIADDR; i++)
            disk.ib[i] = std::int32_t(din.ib[i]);
    } else {
        memcpy(disk.db, din.db, UFS1_MAXSYMLINKLEN);
    }
    memcpy(disk.kept, din.kept3, sizeof(disk.kept));
}

void ffs_load_record(const ufsmount *ump, ufs2_dinode &din, const buf *bp, int slot)
{
    if (ump->um_ufs1)
        load_first_version(ump, din, static_cast<const ufs1_dinode *>(bp->b_data)[slot]);
    else
        din = static_cast<const ufs2_dinode *>(bp->b_data)[slot];
}

template <class Dinode>
static ffs_old_record look_at_dinode(const Dinode &din)
{
    // A size without blocks counts as well, so a leftover of either kind is noticed.
    return {din.mode, din.size != 0 || din.blocks != 0, din.gen};
}

ffs_old_record ffs_look_at_record(const ufsmount *ump, const buf *bp, int slot)
{
    return ump->um_ufs1 ? look_at_dinode(static_cast<const ufs1_dinode *>(bp->b_data)[slot])
                        : look_at_dinode(static_cast<const ufs2_dinode *>(bp->b_data)[slot]);
}

void ffs_store_generation(const ufsmount *ump, std::uint32_t generation, buf *bp, int slot)
{
    if (ump->um_ufs1)
        static_cast<ufs1_dinode *>(bp->b_data)[slot].gen = generation;
    else
        static_cast<ufs2_dinode *>(bp->b_data)[slot].gen = generation;
}

/* Nothing but the generation matters to the next file, and no check of the volume finds a trace. */
template <class Dinode>
static inline void store_free(const ufs2_dinode &din, Dinode &disk)
{
    // What is not set here, such as owner and times, stays as the buffer has it.
    disk.mode = 0;
    disk.nlink = 0;
    disk.size = 0;
    disk.blocks = 0;
    disk.gen = din.gen;
#pragma GCC unroll 16
    for (auto &block : disk.db)
        block = 0;
#pragma GCC unroll 16
    for (auto &block : disk.ib)
        block = 0;
}

static void store_free_record(const ufsmount *ump, const ufs2_dinode &din, buf *bp, int slot)
{
    if (ump->um_ufs1) {
        store_free(din, static_cast<ufs1_dinode *>(bp->b_data)[slot]);
        return;
    }
    ufs2_dinode &disk = static_cast<ufs2_dinode *>(bp->b_data)[slot];
    store_free(din, disk);
    disk.extsize = 0;
    for (disk_i64 &block : disk.extblk)
        block = 0;
}

void ffs_store_record(const ufsmount *ump, const ufs2_dinode &din, buf *bp, int slot)
{
    // Mode 0 means a free record, whatever else din still holds.
    if (din.mode == 0)
        store_free_record(ump, din, bp, slot);
    else if (ump->um_ufs1)
        store_first_version(ump, din, static_cast<ufs1_dinode *>(bp->b_data)[slot]);
    else
        static_cast<ufs2_dinode *>(bp->b_data)[slot] = din;
}
