/*
 * The format of a volume, shared with the host's tools.
 *
 * A volume is addressed in fragments; 1, 2, 4 or 8 of them, aligned, are a block. It consists of
 * cylinder groups of equal size. Each holds a copy of the superblock, a header with the group's
 * counters and maps, its inodes, and data. The summary area, somewhere in the data, repeats the
 * counters of all groups, so that an allocator finds a good group without reading headers.
 *
 * Numbers that hold for the volume's whole life stand in the superblock once, in the form that
 * the arithmetic wants them: sizes, their logarithms, and masks.
 */
#pragma once

#include <cstddef>

#include "ufs/ufs/dinode.h"

inline constexpr std::int32_t FS_UFS1_MAGIC = 0x011954;     /* 128-byte inodes, 32-bit pointers */
inline constexpr std::int32_t FS_UFS2_MAGIC = 0x19540119;   /* 256-byte inodes, 64-bit pointers */
inline constexpr std::int32_t FS_UFS2EA_MAGIC = 0x19012038; /* the same with extended attributes */

inline constexpr int SBLOCKSIZE = 8192; /* a superblock has this much room */
inline constexpr int MINBSIZE = 4096;
inline constexpr int MAXBSIZE = 65536;
inline constexpr int MAXFRAG = 8;

/* Byte offsets of the superblock on the device, in the order in which it is looked for. */
inline constexpr int SBLOCK_UFS1 = 8192;
inline constexpr int SBLOCK_UFS2 = 65536;
inline constexpr int SBLOCK_FLOPPY = 0;
inline constexpr int SBLOCK_PIGGY = 262144;
inline constexpr int sblock_try[] = {SBLOCK_UFS2, SBLOCK_UFS1, SBLOCK_FLOPPY, SBLOCK_PIGGY, -1};

/* fs_clean */
enum : std::uint8_t {
    FS_ISCLEAN = 1,  /* unmounted, or never mounted for writing */
    FS_WASCLEAN = 2, /* mounted for writing, and clean until then */
};

/* fs_optim */
enum : std::int32_t { FS_OPTTIME, FS_OPTSPACE };

/* fs_flags */
enum : std::uint32_t {
    FS_DOSOFTDEP = 0x2,
    FS_POSIX1EACLS = 0x10,
    FS_DOWAPBL = 0x100, /* has a journal, which may have to be replayed */
    FS_DOQUOTA2 = 0x200,
    FS_NFS4ACLS = 0x800,
    FS_INTERNAL = 0x80000000, /* never on the disk */
    FS_KNOWN_FLAGS = FS_DOSOFTDEP | FS_POSIX1EACLS | FS_DOWAPBL | FS_DOQUOTA2 | FS_NFS4ACLS,
};

/* fs_old_flags: the flags, the totals and the 64-bit fields are where newer systems have them. */
inline constexpr std::uint8_t FS_FLAGS_UPDATED = 0x80;

inline constexpr std::int32_t FS_OLDPOSTBLFMT = -1; /* fs_old_postblformat */
inline constexpr std::int32_t FS_OLDINODEFMT = 2;   /* fs_old_inodefmt: below, the first format */

inline constexpr std::uint32_t FS_AVFILESIZE = 16384; /* fs_avgfilesize, fs_avgfpdir if 0 */
inline constexpr std::uint32_t FS_AFPDIR = 64;

/* fs_journal_version, fs_journal_location, fs_journal_flags */
inline constexpr std::uint8_t UFS_WAPBL_VERSION = 1;
enum : std::uint8_t {
    UFS_WAPBL_JOURNALLOC_NONE,
    UFS_WAPBL_JOURNALLOC_END_PARTITION,
    UFS_WAPBL_JOURNALLOC_IN_FILESYSTEM,
};
enum : std::uint32_t {
    UFS_WAPBL_FLAGS_CREATE_LOG = 0x1,
    UFS_WAPBL_FLAGS_CLEAR_LOG = 0x2,
};

/* What a group has; the summary area holds one for each. */
struct csum {
    disk_i32 cs_ndir;
    disk_i32 cs_nbfree; /* free blocks */
    disk_i32 cs_nifree; /* free inodes */
    disk_i32 cs_nffree; /* free fragments outside of free blocks */
};

struct csum_total {
    disk_i64 cs_ndir;
    disk_i64 cs_nbfree;
    disk_i64 cs_nifree;
    disk_i64 cs_nffree;
    disk_i64 cs_numclusters;
    disk_i64 cs_spare[3];
};

/*
 * The superblock. In memory its copy also carries the pointers below; what a disk has in their
 * place means nothing. Fields called `kept` are written as they were read.
 */
struct fs {
    std::uint8_t fs_kept1[8];
    disk_i32 fs_sblkno; /* where a group has its copy of the superblock, its header, ... */
    disk_i32 fs_cblkno;
    disk_i32 fs_iblkno; /* ... its inodes, and the data behind them; in fragments */
    disk_i32 fs_dblkno;
    disk_i32 fs_old_cgoffset;
    disk_i32 fs_old_cgmask;
    disk_i32 fs_old_time;
    disk_i32 fs_old_size;
    disk_i32 fs_old_dsize;
    disk_u32 fs_ncg; /* groups */
    disk_i32 fs_bsize;
    disk_i32 fs_fsize;
    disk_i32 fs_frag;
    disk_i32 fs_minfree; /* percentage that ordinary users may not take */
    std::uint8_t fs_kept3[8];
    disk_i32 fs_bmask; /* -fs_bsize */
    disk_i32 fs_fmask;
    disk_i32 fs_bshift;
    disk_i32 fs_fshift;
    std::uint8_t fs_kept4[4];
    disk_i32 fs_maxbpg; /* blocks that a file may take from one group before it moves on */
    disk_i32 fs_fragshift;
    std::uint8_t fs_kept5[4];
    disk_i32 fs_sbsize; /* of the superblock, as it is written */
    std::uint8_t fs_kept6[8];
    disk_i32 fs_nindir; /* pointers in an indirect block */
    disk_i32 fs_inopb;  /* inodes in a block */
    std::uint8_t fs_kept7[4];
    disk_i32 fs_optim;
    disk_i32 fs_old_npsect;
    disk_i32 fs_old_interleave;
    disk_i32 fs_old_trackskew;
    std::uint8_t fs_kept8[8];
    disk_i32 fs_old_csaddr;
    disk_i32 fs_cssize; /* bytes of the summary area; some tools round them up to fragments */
    disk_i32 fs_cgsize; /* bytes of a group's header with its maps */
    std::uint8_t fs_kept9[4];
    disk_i32 fs_old_nsect;
    disk_i32 fs_old_spc;
    disk_i32 fs_old_ncyl;
    std::uint8_t fs_kept10[4];
    disk_i32 fs_ipg; /* inodes and fragments in a group */
    disk_i32 fs_fpg;
    csum fs_old_cstotal;
    std::uint8_t fs_fmod; /* in memory: changed since it was written */
    std::uint8_t fs_clean;
    std::uint8_t fs_ronly;
    std::uint8_t fs_old_flags;
    char fs_fsmnt[468]; /* where it was last mounted */
    std::uint8_t fs_kept11[48];

    csum *fs_csp;                /* the summary area */
    std::int32_t *fs_maxcluster; /* each group's longest run of free blocks, at most */
    std::uint8_t *fs_contigdirs; /* directories that a group got in a row */
    std::uint8_t *fs_active;     /* groups that a snapshot has copied */
    std::uint8_t fs_room_for_pointers[128 - 4 * sizeof(void *)];

    std::uint8_t fs_kept12[4];
    disk_i32 fs_maxbsize; /* from here to fs_magic, old volumes have tables of disk rotation */
    std::uint8_t fs_journal_version;
    std::uint8_t fs_journal_location;
    std::uint8_t fs_journal_reserved[2];
    disk_u32 fs_journal_flags;
    disk_u64 fs_journallocs[4]; /* first block, their number, their size, inode of the log */
    std::uint8_t fs_kept13[96];
    disk_i64 fs_sblockloc; /* byte offset of this superblock */
    csum_total fs_cstotal;
    disk_i64 fs_time;
    disk_i64 fs_size; /* fragments, and those of them that are for data */
    disk_i64 fs_dsize;
    disk_i64 fs_csaddr;
    disk_i64 fs_pendingblocks; /* being freed, in units of 512 bytes */
    disk_u32 fs_pendinginodes;
    disk_u32 fs_snapinum[20];
    disk_u32 fs_avgfilesize;
    disk_u32 fs_avgfpdir;
    std::uint8_t fs_kept14[108];
    disk_u32 fs_flags;
    disk_i32 fs_contigsumsize; /* length of cg_clustersum(); 0: no maps of free blocks */
    disk_i32 fs_maxsymlinklen; /* longest link kept in its inode; 0: entries have no types either */
    disk_i32 fs_old_inodefmt;
    disk_u64 fs_maxfilesize;
    disk_i64 fs_qbmask; /* fs_bsize - 1 */
    disk_i64 fs_qfmask;
    std::uint8_t fs_kept15[4];
    disk_i32 fs_old_postblformat;
    disk_i32 fs_old_nrpos;
    std::uint8_t fs_kept16[8];
    disk_i32 fs_magic;
};

/*
 * A snapshot is a file that shows the whole volume as it was: its block n is the volume's block n.
 * Where the volume has not changed since, the pointer is 0. A block that the volume has given up
 * may belong to the snapshot, and then the pointer is its own address; all others lead to copies,
 * or are one of these marks, which stand for zeros. Behind the volume's last block there is a list
 * of blocks that need no look at the pointers before they change: 64-bit numbers in ascending
 * order, behind the count of them all.
 */
enum : std::int64_t {
    BLK_NOCOPY = 1, /* was free */
    BLK_SNAP = 2,   /* belonged to another snapshot */
};

static_assert(sizeof(csum) == 16 && sizeof(csum_total) == 64 && sizeof(fs) == 1376);
static_assert(offsetof(fs, fs_cblkno) == 12 && offsetof(fs, fs_old_cgoffset) == 24);
static_assert(offsetof(fs, fs_ncg) == 44 && offsetof(fs, fs_minfree) == 60);
static_assert(offsetof(fs, fs_bmask) == 72 && offsetof(fs, fs_maxbpg) == 92);
static_assert(offsetof(fs, fs_sbsize) == 104 && offsetof(fs, fs_nindir) == 116);
static_assert(offsetof(fs, fs_optim) == 128 && offsetof(fs, fs_old_csaddr) == 152);
static_assert(offsetof(fs, fs_cgsize) == 160 && offsetof(fs, fs_old_nsect) == 168);
static_assert(offsetof(fs, fs_ipg) == 184 && offsetof(fs, fs_old_cstotal) == 192);
static_assert(offsetof(fs, fs_fmod) == 208 && offsetof(fs, fs_fsmnt) == 212);
static_assert(offsetof(fs, fs_csp) == 728 && offsetof(fs, fs_maxbsize) == 860);
static_assert(offsetof(fs, fs_journal_flags) == 868 && offsetof(fs, fs_journallocs) == 872);
static_assert(offsetof(fs, fs_sblockloc) == 1000 && offsetof(fs, fs_cstotal) == 1008);
static_assert(offsetof(fs, fs_time) == 1072 && offsetof(fs, fs_pendingblocks) == 1104);
static_assert(offsetof(fs, fs_snapinum) == 1116 && offsetof(fs, fs_avgfpdir) == 1200);
static_assert(offsetof(fs, fs_flags) == 1312 && offsetof(fs, fs_maxsymlinklen) == 1320);
static_assert(offsetof(fs, fs_maxfilesize) == 1328 && offsetof(fs, fs_qfmask) == 1344);
static_assert(offsetof(fs, fs_old_postblformat) == 1356 && offsetof(fs, fs_magic) == 1372);

inline constexpr std::int32_t CG_MAGIC = 0x090255;

/* Of a group. The rotors say where the last searches ended, relative to the group. */
struct cg {
    std::uint8_t cg_kept1[4];
    disk_i32 cg_magic;
    disk_i32 cg_old_time;
    disk_i32 cg_index; /* the group's own number */
    std::uint8_t cg_kept2[8];
    csum cg_cs;
    disk_i32 cg_rotor;
    disk_i32 cg_frotor;
    disk_i32 cg_irotor;
    disk_i32 cg_frsum[MAXFRAG]; /* [k]: runs of exactly k free fragments inside blocks */
    disk_i32 cg_old_btotoff;    /* where in the header the maps are */
    disk_i32 cg_old_boff;
    disk_i32 cg_iusedoff;
    disk_i32 cg_freeoff;
    disk_i32 cg_nextfreeoff;
    disk_i32 cg_clustersumoff;
    disk_i32 cg_clusteroff;
    disk_i32 cg_nclusters; /* blocks in the map of free blocks */
    disk_i32 cg_ninodes;
    disk_i32 cg_initediblk; /* inodes whose blocks were ever written; the second version only */
    std::uint8_t cg_kept3[12];
    disk_i64 cg_time;
    std::uint8_t cg_kept4[24];
    std::uint8_t cg_maps[8]; /* and on, up to fs_cgsize */
};

static_assert(sizeof(cg) == 176 && offsetof(cg, cg_maps) == 168);
static_assert(offsetof(cg, cg_index) == 12 && offsetof(cg, cg_cs) == 24);
static_assert(offsetof(cg, cg_rotor) == 40 && offsetof(cg, cg_frsum) == 52);
static_assert(offsetof(cg, cg_old_btotoff) == 84 && offsetof(cg, cg_iusedoff) == 92);
static_assert(offsetof(cg, cg_clusteroff) == 108 && offsetof(cg, cg_initediblk) == 120);
static_assert(offsetof(cg, cg_time) == 136);

/* The same on the oldest volumes. Up to cg_frsum nothing differs but the place of the magic. */
struct ocg {
    std::uint8_t cg_as_above[84];
    disk_i32 cg_btot[32]; /* free blocks of each cylinder */
    disk_i16 cg_b[32][8]; /* free blocks of each rotational position of a cylinder */
    std::uint8_t cg_iused[256];
    disk_i32 cg_magic;
    std::uint8_t cg_free[8]; /* and on */
};

static_assert(offsetof(ocg, cg_b) == 212 && offsetof(ocg, cg_iused) == 724);
static_assert(offsetof(ocg, cg_magic) == 980 && offsetof(ocg, cg_free) == 984);

inline bool cg_is_old(const cg *cgp)
{
    return cgp->cg_magic != CG_MAGIC;
}
inline bool cg_chkmagic(const cg *cgp)
{
    return !cg_is_old(cgp) || reinterpret_cast<const ocg *>(cgp)->cg_magic == CG_MAGIC;
}

/* The maps: one bit for each inode in use, each free fragment, each free block. */
inline std::uint8_t *cg_inosused(cg *cgp)
{
    return cg_is_old(cgp) ? reinterpret_cast<ocg *>(cgp)->cg_iused
                          : reinterpret_cast<std::uint8_t *>(cgp) + cgp->cg_iusedoff;
}
inline std::uint8_t *cg_blksfree(cg *cgp)
{
    return cg_is_old(cgp) ? reinterpret_cast<ocg *>(cgp)->cg_free
                          : reinterpret_cast<std::uint8_t *>(cgp) + cgp->cg_freeoff;
}
inline std::uint8_t *cg_clustersfree(cg *cgp)
{
    return reinterpret_cast<std::uint8_t *>(cgp) + cgp->cg_clusteroff;
}
/* [k]: runs of exactly k free blocks, k from 1 to fs_contigsumsize; the last counts longer ones. */
inline disk_i32 *cg_clustersum(cg *cgp)
{
    return reinterpret_cast<disk_i32 *>(reinterpret_cast<std::uint8_t *>(cgp) +
                                        cgp->cg_clustersumoff);
}

/*
 * Arithmetic. `frag` is a fragment's address on the volume, `lbn` the number of a block in its
 * file, `db` a device's block of 512 bytes.
 */
constexpr std::int64_t ffs_fragtodb(const fs *fs, std::int64_t frag)
{
    return frag * (static_cast<std::uint32_t>(fs->fs_fsize) >> 9);
}
constexpr std::int64_t ffs_dbtofrag(const fs *fs, std::int64_t db)
{
    return db >> (fs->fs_fshift - 9);
}
constexpr std::int64_t ffs_btodb(std::int64_t bytes)
{
    return bytes >> 9;
}

/* Division of 64 bits is slow, and hardly a volume needs it. */
constexpr std::uint32_t ffs_dtog(const fs *fs, std::int64_t frag)
{
    std::uint32_t fpg = static_cast<std::uint32_t>(fs->fs_fpg),
                  low = static_cast<std::uint32_t>(frag);
    return low == frag ? low / fpg : static_cast<std::uint32_t>(frag / fpg);
}
constexpr std::int32_t ffs_dtogd(const fs *fs, std::int64_t frag)
{
    std::uint32_t fpg = static_cast<std::uint32_t>(fs->fs_fpg),
                  low = static_cast<std::uint32_t>(frag);
    return static_cast<std::int32_t>(low == frag ? low % fpg : frag % fpg);
}

constexpr std::int64_t ffs_cgbase(const fs *fs, std::uint32_t group)
{
    const std::uint64_t fpg = static_cast<std::uint32_t>(fs->fs_fpg);
    return static_cast<std::int64_t>(fpg * group);
}
/* Where the group's own records begin: on old volumes not all on the same platter. */
constexpr std::int64_t ffs_cgstart(const fs *fs, std::uint32_t group)
{
    std::int64_t base = ffs_cgbase(fs, group);
    if (fs->fs_magic != FS_UFS1_MAGIC)
        return base;
    return base + std::int64_t{fs->fs_old_cgoffset} *
                      (group & ~static_cast<std::uint32_t>(std::int32_t{fs->fs_old_cgmask}));
}
constexpr std::int64_t ffs_cgtod(const fs *fs, std::uint32_t group)
{
    return ffs_cgstart(fs, group) + fs->fs_cblkno;
}
constexpr std::int64_t ffs_cgimin(const fs *fs, std::uint32_t group)
{
    return ffs_cgstart(fs, group) + fs->fs_iblkno;
}

/*
 * Inode numbers fit in 32 bits, since directories have no more for them. Nobody has the first two.
 */
constexpr bool ffs_has_inode(const fs *fs, std::uint64_t number)
{
    return number >= UFS_ROOTINO && number < std::uint64_t{fs->fs_ncg} * fs->fs_ipg;
}
constexpr std::uint32_t ffs_ino_to_cg(const fs *fs, std::uint32_t ino)
{
    return ino / static_cast<std::uint32_t>(fs->fs_ipg);
}
/* The block that holds an inode, and the inode's place in it. */
constexpr std::int64_t ffs_ino_to_fsba(const fs *fs, std::uint32_t ino)
{
    std::uint32_t in_group = ino % static_cast<std::uint32_t>(fs->fs_ipg);
    return ffs_cgimin(fs, ffs_ino_to_cg(fs, ino)) +
           (in_group / static_cast<std::uint32_t>(fs->fs_inopb) << fs->fs_fragshift);
}
constexpr std::uint32_t ffs_ino_to_fsbo(const fs *fs, std::uint32_t ino)
{
    return ino % static_cast<std::uint32_t>(fs->fs_inopb);
}

constexpr std::int64_t ffs_lblkno(const fs *fs, std::int64_t offset)
{
    return offset >> fs->fs_bshift;
}
constexpr std::int32_t ffs_blkoff(const fs *fs, std::int64_t offset)
{
    return static_cast<std::int32_t>(offset & fs->fs_qbmask);
}
constexpr std::int64_t ffs_lblktosize(const fs *fs, std::int64_t lbn)
{
    return lbn << fs->fs_bshift;
}
constexpr std::int64_t ffs_numfrags(const fs *fs, std::int64_t bytes)
{
    return bytes >> fs->fs_fshift;
}
constexpr std::int32_t ffs_fragoff(const fs *fs, std::int64_t offset)
{
    return static_cast<std::int32_t>(offset & fs->fs_qfmask);
}
constexpr std::int64_t ffs_fragroundup(const fs *fs, std::int64_t bytes)
{
    return (bytes + fs->fs_qfmask) & fs->fs_fmask;
}
constexpr std::int64_t ffs_blkroundup(const fs *fs, std::int64_t bytes)
{
    return (bytes + fs->fs_qbmask) & fs->fs_bmask;
}
constexpr std::int64_t ffs_fragstoblks(const fs *fs, std::int64_t frags)
{
    return frags >> fs->fs_fragshift;
}
constexpr std::int64_t ffs_blkstofrags(const fs *fs, std::int64_t blocks)
{
    return blocks << fs->fs_fragshift;
}
/* A fragment's place in its block, and the block's address. */
constexpr std::int32_t ffs_fragnum(const fs *fs, std::int64_t frag)
{
    return static_cast<std::int32_t>(frag & (fs->fs_frag - 1));
}
constexpr std::int64_t ffs_blknum(const fs *fs, std::int64_t frag)
{
    return frag & ~std::int64_t{fs->fs_frag - 1};
}

/* The blocks that a snapshot shows, and whether one of its pointers is a mark. */
constexpr std::int64_t ffs_blocks_shown(const fs *fs)
{
    return ffs_fragstoblks(fs, fs->fs_size + fs->fs_frag - 1);
}
constexpr bool ffs_is_mark(const fs *fs, std::int64_t pointer)
{
    return pointer > 0 && (pointer <= BLK_SNAP || pointer < fs->fs_frag);
}

/* The bytes that a file of this size holds on disk for one of its blocks. */
constexpr std::int32_t ffs_blksize(const fs *fs, std::uint64_t size, std::int64_t lbn)
{
    if (lbn >= UFS_NDADDR || size >= static_cast<std::uint64_t>((lbn + 1) << fs->fs_bshift))
        return fs->fs_bsize;
    return static_cast<std::int32_t>(
        ffs_fragroundup(fs, ffs_blkoff(fs, static_cast<std::int64_t>(size))));
}

/* What an area of extended attributes adds to a file's `blocks`. */
constexpr std::uint64_t ffs_units_of_attributes(const fs *fs, std::uint32_t size)
{
    return static_cast<std::uint64_t>(ffs_btodb(ffs_fragroundup(fs, size)));
}
