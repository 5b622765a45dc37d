/* Finding a name in a directory, or a place for it. */
#include "abi/errno.h"
#include "kern/auth/kauth.h"
#include "kern/sched/switch.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/rounding.h"
#include "lib/libkern/string.h"
#include "ufs/ffs/ffs.h"
#include "ufs/ufs/directory.h"
#include "ufs/ufs/index.h"
#include "ufs/ufs/vnops.h"
#include "vfs/file/access.h"
#include "vfs/name/namecache.h"
#include <utility>

/* Who opens a name from a directory has to stay below it. */
static bool can_be_name(const char *text, int length)
{
    for (int i = 0; i < length; i++)
        if (text[i] == '/' || text[i] == '\0')
            return false;
    return true;
}

// Null means that the entry is sound. The order matters: the record length has to fit into the
// chunk before the name is looked at, and a free entry is done after that, as its name means
// nothing.
const char *ufs_dirbadentry(const direct *entry, int at)
{
    const unsigned left = unsigned(UFS_DIRBLKSIZ - at % UFS_DIRBLKSIZ);
    // Too near the end of the chunk for even a name of one character, the record length is not
    // read at all. It counts as 0, which the next check refuses.
    const unsigned length = left < ufs_dirsiz(1) ? 0 : unsigned{entry->reclen};
    if (length % 4 != 0 || length < ufs_dirsiz(1) || length > left)
        return "bad record length";
    if (entry->ino == 0)
        return nullptr;
    // Once this has passed, the name lies within the record, so the checks below read nothing that
    // belongs to another entry.
    if (entry->namlen == 0 || length < ufs_dirsiz(entry->namlen))
        return "bad name length";
    if (!can_be_name(entry->name, entry->namlen))
        return "slash or NUL in name";
    return entry->name[entry->namlen] != '\0' ? "missing NUL in name" : nullptr;
}

// Gives back whatever ffs_damaged() does. A missing block ends the reading with that; a bad entry
// is only told of, and the scan goes on.
int ufs_dirbad(inode *ip, off_t offset, const char *message)
{
    return ffs_damaged(ip->i_ump, "bad dir ino %llu at offset %lld: %s", ip->i_number, offset,
                       message);
}

/* Directories are shorter than 2 GiB. */
struct directory_block {
    std::uint32_t number;
    // In bytes: a whole block, or for the last one as many fragments as the file needs.
    int size;
};
static inline directory_block block_at(const inode *dp, std::uint32_t offset)
{
    const fs *fs = dp->fs();
    const std::uint32_t size = std::uint32_t(dp->i_din.size), block_size = fs->fs_bsize;
    const std::uint32_t number = offset >> fs->fs_bshift;
    // Only the last block can be short, and only among the direct ones. With blocks of 8192,
    // fragments of 1024 and a size of 9728, offset 8192 is in block 1: 9728 >> 13 is 1, not more,
    // so the tail of 1536 bytes is rounded up to 2048. Block 0 is read whole.
    if (number >= UFS_NDADDR || size >> fs->fs_bshift > number)
        return {number, int(block_size)};
    return {number, int(((size & (block_size - 1)) + fs->fs_fsize - 1) & -fs->fs_fsize)};
}

static inline direct *entry_at(const inode *dp, const buf *bp, off_t offset)
{
    // The buffer must be the one of the block that has `offset`: only the part within the block is
    // used here.
    return reinterpret_cast<direct *>(static_cast<char *>(bp->b_data) +
                                      ffs_blkoff(dp->fs(), offset));
}

/* A directory has no holes: where one is, the directory ends for whoever reads it. */
static int read_block_at(vnode *vp, std::uint32_t offset, int flags, buf **bpp)
{
    inode *dp = VTOI(vp);
    const directory_block block = block_at(dp, offset);
    if (int error = bread(vp, block.number, block.size, flags, bpp))
        return error;
    // A block without a place on the disk has the number -1.
    if ((*bpp)->b_blkno != -1)
        return 0;
    // The buffer of the hole is not left in the cache. The caller's pointer becomes null, so that
    // nobody releases it a second time.
    brelse(std::exchange(*bpp, nullptr), BC_INVAL);
    return ufs_dirbad(dp, offset, "hole");
}

// On success the caller has the buffer and must release it. `entry` may be null; what it gets
// points into that buffer and is good only as long as the buffer is held.
int ufs_blkatoff(vnode *vp, off_t offset, direct **entry, buf **bpp, int flags)
{
    const inode *dp = VTOI(vp);
    if (int error = read_block_at(vp, std::uint32_t(offset), flags, bpp))
        return error;
    if (entry)
        *entry = entry_at(dp, *bpp, offset);
    return 0;
}

static std::int32_t end_of(const inode *dp)
{
    return std::int32_t(round_up(std::uint64_t{dp->i_din.size}, UFS_DIRBLKSIZ));
}

namespace
{

/* A walk over a directory's entries, block by block. */
class directory_scan
{
public:
    /* `flags` as for bread(). */
    directory_scan(vnode *vp, componentname *cnp, int flags = 0)
        : vp_(vp), ip_(VTOI(vp)), cnp_(cnp), flags_(flags),
          needed_(int(ufs_dirsiz(unsigned(cnp->cn_namelen))))
    {
    }

    // To be called before the scan. Without it `slot_` begins as FOUND, and no entry is examined
    // for room.
    void want_slot() { slot_ = NONE; }
    /* 0: see found(). Or an error */
    int find();
    // Both ends have to be the start of a chunk. Several runs may follow each other: the room
    // found so far is kept from one to the next.
    int run(std::int32_t from, std::int32_t end);

    // Inode 0 marks a free entry, so it can stand for no result here. A whiteout does not count as
    // found, though it sets `reclen_`.
    bool found() const { return number_ != 0; }
    std::uint32_t number() const { return number_; }
    std::int32_t offset() const { return offset_; }
    /* Back to the entry before in the same chunk; 0: it is the first. */
    std::int32_t distance() const { return offset_ % UFS_DIRBLKSIZ == 0 ? 0 : offset_ - previous_; }
    void place(ufs_lookup_results &) const;
    void place_of_entry(ufs_lookup_results &results) const
    {
        // Leaves `ulr_useful_end` as it was: after a scan that stopped at the name, nobody knows
        // what follows.
        results.ulr_offset = offset_;
        results.ulr_count = distance();
        results.ulr_reclen = reclen_;
    }
    /* With B_MODIFY: the block where the scan has ended, which the caller releases. */
    buf *take_block() { return bp_.keep(); }

private:
    /* Room for a new entry: none yet; in several entries, which have to move; in one. */
    enum slot_state { NONE, COMPACT, FOUND };

    int find_marked(const directory_index &, std::int32_t end);
    int find_indexed(directory_index &);
    int next_block(std::int32_t offset, const char **data);
    void look_for_room(std::int32_t offset, int length, int free);

    vnode *const vp_;
    inode *const ip_;
    componentname *const cnp_;
    const int flags_, needed_;
    buf_guard bp_;
    std::uint32_t number_ = 0, reclen_ = 0;
    std::int32_t offset_ = 0, previous_ = 0, useful_ = 0;
    slot_state slot_ = FOUND;
    // An offset of -1 means that no region has begun in this chunk.
    std::int32_t slot_offset_ = -1, slot_size_ = 0, slot_free_ = 0;
};

} // namespace

void directory_scan::look_for_room(std::int32_t offset, int length, int free)
{
    // One entry with enough room ends the search, even after a region of several was found, since
    // nothing has to move then.
    if (free >= needed_) {
        slot_ = FOUND;
        slot_offset_ = offset;
        slot_size_ = length;
    } else if (slot_ == NONE) {
        if (slot_offset_ < 0)
            slot_offset_ = offset;
        slot_free_ += free;
        // If 16 bytes are needed, an entry at 24 with 12 free bytes begins a region. The next at
        // 60, 20 long with 8 free, brings it to 20 bytes: COMPACT, from 24 on, of 60 + 20 - 24 =
        // 56 bytes. Full entries in between are part of the region.
        if (slot_free_ >= needed_) {
            slot_ = COMPACT;
            slot_size_ = offset + length - slot_offset_;
        }
    }
}

int directory_scan::next_block(std::int32_t offset, const char **data)
{
    if (bp_) {
        // The old block goes before the thread may be preempted, so that it is not held meanwhile.
        // Between two blocks is also where a killed process gets out of a long directory.
        bp_.release();
        if (killed_at_preempt_point())
            return EINTR;
    }
    if (int error = read_block_at(vp_, std::uint32_t(offset), flags_, bp_.out()))
        return error;
    *data = bp_.bytes();
    return 0;
}

int directory_scan::run(std::int32_t from, std::int32_t end)
{
    const unsigned block_mask = ip_->fs()->fs_bsize - 1;
    const char *const name = cnp_->cn_nameptr;
    const unsigned namlen = unsigned(cnp_->cn_namelen);
    // Set only when a block is read. A run that begins in the middle of a block therefore needs
    // `bp_` to be empty, which is why the callers release it between runs.
    const char *data = nullptr;
    std::int32_t offset = from, previous = from, useful = useful_;
    for (; offset < end;) {
        const unsigned at = offset & block_mask;
        if (!bp_ || at == 0)
            if (int error = next_block(offset, &data))
                return error;
        // An entry cannot cross the end of a chunk, so free bytes of two chunks must not be added
        // up. A region that is already big enough stays.
        if (at % UFS_DIRBLKSIZ == 0 && slot_ == NONE) {
            slot_offset_ = -1;
            slot_free_ = 0;
        }
        const auto *entry = reinterpret_cast<const direct *>(data + at);
        // The quick test comes first; the thorough one runs only when that fails, and has the last
        // word.
        if (!ufs_is_whole(entry, at))
            if (const char *message = ufs_dirbadentry(entry, int(at))) {
                ufs_dirbad(ip_, offset, message);
                // Without a good record length the next entry is unknown, so the scan goes on at
                // the next chunk: with chunks of 512, from 700 to 1024. `useful` moves along, so
                // that the damaged chunk does not count as free space.
                useful = previous = offset = (offset & -UFS_DIRBLKSIZ) + UFS_DIRBLKSIZ;
                continue;
            }
        const int length = entry->reclen;
        const bool used = entry->ino != 0;
        // A used entry has free bytes behind its name: with a record of 40 bytes and 16 needed for
        // the name, 24. A free entry is free as a whole.
        const int free = used ? length - int(ufs_dirsiz(entry->namlen)) : length;
        if (slot_ != FOUND && free > 0)
            look_for_room(offset, length, free);
        if (used && entry->namlen == namlen && entry->name[0] == name[0] &&
            memcmp(entry->name, name, namlen) == 0) {
            // Set for a whiteout, too: the searches through the index stop as soon as this is not
            // 0.
            reclen_ = length;
            if (entry->ino != UFS_WINO) {
                number_ = entry->ino;
                break;
            }
            /* Hidden here; a new entry replaces it. */
            slot_ = FOUND;
            // The whiteout's own record is the place, however little room it has beside its name.
            // As the scan stops here, all up to the end is taken as in use.
            slot_offset_ = offset;
            slot_size_ = length;
            useful = end;
            cnp_->cn_flags |= ISWHITEOUT;
            break;
        }
        previous = offset;
        offset += length;
        if (used)
            useful = offset;
    }
    // A scan that is going to modify keeps the last block for take_block().
    if (!(flags_ & B_MODIFY))
        bp_.release();
    ip_->i_searched += std::uint32_t(offset - from);
    // Reached only without an error: a run that fails leaves the earlier results as they were.
    offset_ = offset;
    previous_ = previous;
    useful_ = useful;
    return 0;
}

int directory_scan::find_marked(const directory_index &index, std::int32_t end)
{
    const std::uint32_t hash = ufs_hash_name(cnp_->cn_nameptr, cnp_->cn_namelen);
    int error = 0;
    for (std::int32_t at = 0; reclen_ == 0 && error == 0 && at < end; at += UFS_DIRBLKSIZ) {
        // Marks only rule chunks out. Other names may share them, so run() still compares the name
        // itself.
        if (!index.marks[at / UFS_DIRBLKSIZ].have(hash))
            continue;
        bp_.release();
        preempt_point(); /* somebody may have chosen names that have the same marks */
        error = run(at, at + UFS_DIRBLKSIZ);
    }
    return error;
}

/* In those chunks that may have the name, and then in one that has room for it. */
int directory_scan::find_indexed(directory_index &index)
{
    constexpr unsigned MOST_CANDIDATES = 8;
    const std::int32_t end = end_of(ip_);
    unsigned candidates = 0;
    int error = index.marks ? find_marked(index, end) : 0;
    // Each call goes on from the name before, null being the start, through all that have this
    // hash.
    for (dirhash_entry *name = nullptr;
         reclen_ == 0 && error == 0 &&
         dirhash_lookup(index.names, cnp_->cn_nameptr, cnp_->cn_namelen, &name);) {
        bp_.release();
        /* More names get the same hash only on purpose. To read every chunk once is faster then. */
        if (++candidates > MOST_CANDIDATES) {
            error = run(0, end);
            break;
        }
        // Back to the start of the chunk, because the entry before is needed for distance().
        const std::int32_t chunk = std::int32_t(name->offset) & -UFS_DIRBLKSIZ;
        error = run(chunk, chunk + UFS_DIRBLKSIZ);
    }
    // Asked only when a slot is wanted and the chunks read so far had none. If the index knows no
    // room either, `slot_` stays NONE and the directory grows.
    if (error == 0 && reclen_ == 0 && slot_ == NONE)
        if (const std::int32_t chunk = index.find_room(end, needed_); chunk >= 0)
            error = run(chunk, chunk + UFS_DIRBLKSIZ);
    // The runs have seen only some chunks, so their own value says nothing about the whole
    // directory. The index knows; if the scan stopped at an entry, nothing is taken as free.
    useful_ = reclen_ == 0 ? index.useful_end(end) : end;
    return error;
}

int directory_scan::find()
{
    if (ufs_has_index(ip_))
        if (index_guard index(ip_); index) {
            // An index that cannot be had is no error: the plain scan below does the work. It is
            // dropped here only if a slot was wanted and none found, so a mere search keeps it.
            const int error = find_indexed(*index);
            /* A new chunk will be too much for it; and that takes too long in a transaction. */
            if (slot_ == NONE && reclen_ == 0 && end_of(ip_) / UFS_DIRBLKSIZ + 1u >= index->chunks)
                index.drop();
            return error;
        }
    return run(0, end_of(ip_));
}

void directory_scan::place(ufs_lookup_results &results) const
{
    auto whole_chunks = [](std::int32_t size) { return round_up(size, UFS_DIRBLKSIZ); };
    std::int32_t useful = useful_;
    // No room: the new entry goes behind the last chunk, and a count of 0 says so.
    if (slot_ == NONE) {
        results.ulr_offset = useful = whole_chunks(std::int32_t(ip_->i_din.size));
        results.ulr_count = 0;
    } else if (cnp_->cn_nameiop == DELETE) {
        // A removal gets here only for a whiteout, see not_found(). It needs the way back to the
        // entry before rather than the size of a region.
        results.ulr_offset = slot_offset_;
        results.ulr_count = distance();
        results.ulr_reclen = reclen_;
    } else {
        results.ulr_offset = slot_offset_;
        results.ulr_count = slot_size_;
        // The region will be in use soon and must not be counted as free space behind the end.
        useful = max(useful, slot_offset_ + slot_size_);
    }
    results.ulr_useful_end = whole_chunks(useful);
}

/* `known` is what the name cache had for the name, if anything: nearly always the right one. */
static int get_vnode(vnode *dvp, std::uint32_t number, vnode **known, vnode **vpp)
{
    const inode *dp = VTOI(dvp);
    // The reference moves to the caller. `known` becomes null, so that ufs_lookup() does not
    // release it.
    if (*known && VTOI(*known)->i_number == number) {
        *vpp = std::exchange(*known, nullptr);
        return 0;
    }
    if (number == dp->i_number) {
        vref(dvp);
        *vpp = dvp;
        return 0;
    }
    const fs *fs = dp->fs();
    // The number comes from the disk. Checked here, the complaint can name the directory that has
    // it.
    if (!ffs_has_inode(fs, number))
        return ffs_damaged(dp->i_ump, "directory %llu names inode %u", dp->i_number, number);
    // The key has to be as wide as an `ino_t`, which ffs_loadvnode() asserts; the entry has only
    // 32 bits.
    const ino_t key = number;
    return vcache_get(dvp->v_mount, &key, sizeof(key), vpp);
}

/* What it takes to make, remove or replace the name. */
static int rights_to_change(const componentname *cnp)
{
    return cnp->cn_flags & WILLBEDIR && cnp->cn_nameiop != DELETE ? VWRITE | VAPPEND : int{VWRITE};
}

/*
 * May the directory be searched? Who is going to change it will have to ask for that, too, and
 * mostly may do both: then one question is enough.
 */
static int may_search(vnode *dvp, const componentname *cnp, bool *may_change)
{
    *may_change = cnp->cn_flags & ISLASTCN && cnp->cn_nameiop != LOOKUP &&
                  ufs_access(dvp, VEXEC | rights_to_change(cnp), cnp->cn_cred) == 0;
    // After a refusal the question is put again for searching alone. Whether the change is allowed
    // is asked once more when it is known what the name is, and that gives the error.
    return *may_change ? 0 : ufs_access(dvp, VEXEC, cnp->cn_cred);
}

/* The name is not there. EJUSTRETURN: whoever asks may make it. */
static int not_found(vnode *dvp, componentname *cnp, const directory_scan &scan, bool may_change)
{
    inode *dp = VTOI(dvp);
    const bool last = cnp->cn_flags & ISLASTCN;
    const std::uint32_t whiteout = DOWHITEOUT | ISWHITEOUT;
    const bool will_come = cnp->cn_nameiop == CREATE || cnp->cn_nameiop == RENAME ||
                           (cnp->cn_nameiop == DELETE && (cnp->cn_flags & whiteout) == whiteout);
    // A directory that has been removed itself gets no new names: there it is plain ENOENT.
    if (will_come && last && dp->i_din.nlink > 0) {
        if (!may_change)
            if (int error = ufs_access(dvp, rights_to_change(cnp), cnp->cn_cred))
                return error;
        scan.place(dp->i_lookup);
        return EJUSTRETURN;
    }
    // The cache remembers that there is no such name, except when somebody is about to create it.
    if (cnp->cn_nameiop != CREATE)
        cache_enter(dvp, nullptr, cnp->cn_nameptr, cnp->cn_namelen, cnp->cn_flags);
    return ENOENT;
}

/* In a sticky directory, everybody has to leave the files of others alone. */
static int may_delete(vnode *dvp, vnode *vp, kauth_cred *cred)
{
    const inode *dp = VTOI(dvp);
    if (!(dp->i_din.mode & S_ISVTX))
        return 0;
    const int decision = genfs_can_sticky(vp, cred, dp->i_din.uid, VTOI(vp)->i_din.uid);
    return kauth_authorize_vnode(cred, KAUTH_VNODE_DELETE, vp, dvp, decision) ? EPERM : 0;
}

/* The directory has the name, for something that is going to be removed or replaced. */
static int found_for_change(vnode *dvp, componentname *cnp, std::uint32_t number, bool may_change,
                            vnode **known, vnode **vpp)
{
    if (!may_change)
        if (int error = ufs_access(dvp, rights_to_change(cnp), cnp->cn_cred))
            return error;
    // A directory cannot be replaced through its own entry.
    if (cnp->cn_nameiop == RENAME && number == VTOI(dvp)->i_number)
        return EISDIR;
    if (int error = get_vnode(dvp, number, known, vpp))
        return error;
    // This needs the owner of the file, so it comes after the vnode; on refusal the reference is
    // given back.
    const int error = cnp->cn_nameiop == DELETE ? may_delete(dvp, *vpp, cnp->cn_cred) : 0;
    if (error)
        vrele(std::exchange(*vpp, nullptr));
    return error;
}

/* The entry has not been looked for. */
static constexpr std::int32_t NO_PLACE_YET = -1;

// Makes up for the search that search_directory() has put off. Does nothing if the place is known
// already.
int ufs_find_place(vnode *dvp, componentname *cnp)
{
    inode *dp = VTOI(dvp);
    if (dp->i_lookup.ulr_offset != NO_PLACE_YET)
        return 0;
    directory_scan scan(dvp, cnp);
    if (int error = scan.find())
        return error;
    if (!scan.found())
        return ENOENT;
    scan.place_of_entry(dp->i_lookup);
    return 0;
}

int ufs_remove_name(vnode *dvp, componentname *cnp, inode *loser)
{
    inode *dp = VTOI(dvp);
    if (dp->i_lookup.ulr_offset != NO_PLACE_YET)
        return ufs_dirremove(dvp, dp->i_lookup, loser, cnp->cn_flags);
    // Finds and removes in one go: the block is read for modification and handed on, so it need
    // not be read twice.
    directory_scan scan(dvp, cnp, B_MODIFY);
    if (int error = scan.find())
        return error;
    // The name may lead to nothing, or to another file than the one the caller has. Neither is
    // removed.
    if (scan.number() != loser->i_number)
        return ENOENT;
    scan.place_of_entry(dp->i_lookup);
    return ufs_remove_entry(dp, scan.take_block(), dp->i_lookup, loser, cnp->cn_flags & DOWHITEOUT);
}

/* Through the entries, with the directory locked exclusively. */
static int search_directory(vnode *dvp, componentname *cnp, bool may_change, vnode **known,
                            vnode **vpp)
{
    inode *dp = VTOI(dvp);
    const std::uint32_t operation = cnp->cn_nameiop;
    const bool last = cnp->cn_flags & ISLASTCN;
    // The cache has told which file it is, so the entry is not searched for yet. ufs_find_place()
    // or ufs_remove_name() does that later, and the mark keeps them from using the place of an
    // earlier lookup.
    if (last && operation == DELETE && *known && (*known)->v_type != VDIR) {
        dp->i_lookup.ulr_offset = NO_PLACE_YET;
        return found_for_change(dvp, cnp, std::uint32_t(VTOI(*known)->i_number), may_change, known,
                                vpp);
    }

    /* Whoever looks up one name after another finds the next one near the last. */
    directory_scan scan(dvp, cnp);
    if (last && (operation == CREATE || operation == RENAME))
        scan.want_slot();
    const std::int32_t end = end_of(dp);
    // The directory may have become shorter since the hint was taken.
    const bool near_last = operation == LOOKUP && dp->i_lookup.ulr_start_hint < end;
    const std::int32_t hint =
        near_last && !ufs_has_index(dp) ? std::int32_t{dp->i_lookup.ulr_start_hint} : 0;
    if (int error = hint > 0 ? scan.run(hint, end) : scan.find())
        return error;
    if (hint > 0) {
        namecache_count_2passes();
        // The first pass went from the hint to the end, this one covers what lies before. With a
        // hint of 1024 in 4096 bytes: 1024 to 4096, then 0 to 1024.
        if (!scan.found() && !(cnp->cn_flags & ISWHITEOUT)) {
            if (int error = scan.run(0, hint))
                return error;
            if (scan.found())
                namecache_count_pass2();
        }
    }
    if (!scan.found())
        return not_found(dvp, cnp, scan, may_change);
    if (last && (operation == DELETE || operation == RENAME)) {
        scan.place_of_entry(dp->i_lookup);
        return found_for_change(dvp, cnp, scan.number(), may_change, known, vpp);
    }
    // The start of the chunk, where an entry is sure to begin: with chunks of 512, 1300 gives
    // 1024.
    if (last && operation == LOOKUP)
        dp->i_lookup.ulr_start_hint = scan.offset() & -UFS_DIRBLKSIZ;
    if (int error = get_vnode(dvp, scan.number(), known, vpp))
        return error;
    // Names that are about to be removed or replaced have left above and are not entered.
    cache_enter(dvp, *vpp, cnp->cn_nameptr, cnp->cn_namelen, cnp->cn_flags);
    return 0;
}

// Asks for the rights first, then the name cache, and reads the directory only if that has no
// answer. EJUSTRETURN means that the name is not there but may be made, at the place noted in the
// inode.
int ufs_lookup(vop_lookup_args *ap)
{
    vnode *dvp = ap->a_dvp;
    componentname *cnp = ap->a_cnp;
    const std::uint32_t operation = cnp->cn_nameiop;
    const bool last = cnp->cn_flags & ISLASTCN;
    *ap->a_vpp = nullptr;
    bool may_change;
    if (int error = may_search(dvp, cnp, &may_change))
        return error;
    if (last && dvp->v_mount->mnt_flag & MNT_RDONLY && (operation == DELETE || operation == RENAME))
        return EROFS;

    vnode *known = nullptr;
    // Without MAKEENTRY the name must not stay in the cache. It is taken out, and the vnode it had
    // may save a search.
    if (!(cnp->cn_flags & MAKEENTRY)) {
        known = cache_withdraw(dvp, cnp->cn_nameptr, cnp->cn_namelen);
    } else {
        int is_whiteout = 0;
        const bool hit = cache_lookup(dvp, cnp->cn_nameptr, cnp->cn_namelen, operation,
                                      cnp->cn_flags, &is_whiteout, ap->a_vpp);
        if (is_whiteout)
            cnp->cn_flags |= ISWHITEOUT;
        // A hit without a vnode is the knowledge that the name does not exist.
        if (hit)
            return *ap->a_vpp ? 0 : ENOENT;
    }
    // The search writes its results into the inode, so a shared lock is not enough. ENOLCK says
    // that only the cache could be asked.
    const int error = VOP_ISLOCKED(dvp) != LK_EXCLUSIVE
                          ? ENOLCK
                          : search_directory(dvp, cnp, may_change, &known, ap->a_vpp);
    // Still set only if get_vnode() has not passed it on.
    if (known)
        vrele(known);
    return error;
}
