/* Changes of a directory's entries, and reading them. */
#include "ufs/ufs/directory.h"

#include "abi/dirent.h"
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "ufs/ffs/ffs.h"
#include "ufs/ffs/snapshot.h"
#include "ufs/ufs/index.h"
#include "uvm/uio.h"
#include "vfs/file/pages.h"
#include "vfs/journal/journal.h"
#include "vfs/name/namei.h"

// Changes a directory one entry at a time in its buffered block, and reads entries out. The
// changes work at a place that a lookup has found: they alter the block, tell the directory's
// index if there is one, and write the block at once. Since a failed write may still have reached
// the disk, look_again() then decides whether the change counts as done or is taken back. A file's
// link count goes down only after its entry is gone. Reading and the test for emptiness walk the
// entries through ufs_each_entry() and change none.
static bool has_types(const inode *ip)
{
    return ip->fs()->fs_maxsymlinklen > 0;
}

// Without update_flags the new count only goes through ffs_log_update(), as lose_name() wants it.
int ufs_change_links(inode *ip, int by, int update_flags)
{
    ip->i_din.nlink += by;
    ip->i_state |= IN_CTIME_DUE;
    return update_flags ? ffs_update(ITOV(ip), nullptr, nullptr, update_flags)
                        : ffs_log_update(ITOV(ip), 0);
}

void ufs_makedirentry(const inode *ip, const componentname *cnp, direct *entry)
{
    // The name and its final 0 fit, so the zeroed word below stays inside the entry.
    static_assert(sizeof(entry->name) > KERNEL_NAME_MAX);
    // For a name of 5 bytes last_word is 4: bytes 4 to 7 become 0, then the name covers byte 4
    // again. A name of 4 bytes gets a whole word of zeros, and so its end.
    const unsigned length = unsigned(cnp->cn_namelen), last_word = length & ~3u;
    entry->ino = std::uint32_t(ip->i_number);
    // Only the least length; append_chunk() or make_room() sets the one that reaches the next
    // entry.
    entry->reclen = std::uint16_t(ufs_dirsiz(length));
    entry->namlen = std::uint8_t(length);
    // The top four bits of a mode are the DT_ value: 0040000 for a directory becomes 4.
    entry->type = has_types(ip) ? ip->i_din.mode >> 12 : 0;
    memset(entry->name + last_word, 0, 4);
    memcpy(entry->name, cnp->cn_nameptr, length);
}

int ufs_check_unnamed(const vnode *vp, const componentname *cnp)
{
    const mount *mp = vp->v_mount;
    const auto has_room = mp->mnt_wapbl_op->wo_wapbl_has_room_for_inode;
    // An empty directory has two links, its name and its own "."; a file with one name has one.
    const bool keeps_others = VTOI(vp)->i_din.nlink > (vp->v_type == VDIR ? 2 : 1);
    return keeps_others || !namei_others_use(cnp, vp) || has_room(mp->mnt_wapbl, false) ||
                   (ffs_may_use_reserve(cnp->cn_cred) && has_room(mp->mnt_wapbl, true))
               ? 0
               : ENOSPC;
}

/*
 * Once an entry has changed, nothing takes that back. A record that cannot be read for the rest of
 * the change stays in memory as one that is still to be written.
 */

/* The name that led to it is gone. */
static void lose_name(inode *ip)
{
    ufs_change_links(ip, -1, 0);
    // Tests the count that was just lowered, so this has to follow the change.
    if (ip->i_din.flags & SF_SNAPSHOT && ip->i_din.nlink <= 0)
        ffs_snapgone(ip);
}

/*
 * Where the entry at an offset is that stands for an inode, as the disk has it now: a write that
 * failed may have changed it all the same. ENOENT: it is not there.
 */
static int look_again(vnode *dvp, off_t offset, std::uint32_t number, ufs_lookup_results *place)
{
    // Offset 1060 is byte 36 of the chunk at 1024. The walk starts at the chunk, as only the
    // lengths before it prove that an entry begins there.
    const int wanted = int(offset % UFS_DIRBLKSIZ);
    direct *first;
    buf_guard bp;
    if (int error = ufs_blkatoff(dvp, offset - wanted, &first, bp.out(), 0))
        return error;
    for (int at = 0, previous = 0; at <= wanted;) {
        const auto *entry = reinterpret_cast<direct *>(reinterpret_cast<char *>(first) + at);
        if (ufs_dirbadentry(entry, at))
            return EIO;
        // The distance to the entry before is 0 for the first of a chunk, which ufs_remove_entry()
        // takes to mean that none is before it. If the walk steps over `wanted`, the place now
        // lies inside another entry, and the answer is ENOENT.
        if (at == wanted && entry->ino == number) {
            *place = {.ulr_offset = std::int32_t(offset),
                      .ulr_count = at - previous,
                      .ulr_reclen = entry->reclen};
            return 0;
        }
        previous = at;
        at += entry->reclen;
    }
    return ENOENT;
}

/* A new chunk at the directory's end, with nothing but this entry. */
static int append_chunk(vnode *dvp, off_t offset, direct *entry, const componentname *cnp)
{
    inode *dp = VTOI(dvp);
    const unsigned size = ufs_dirsiz(entry->namlen);
    if (offset > INT32_MAX - UFS_DIRBLKSIZ) /* nobody could load it any more */
        return EFBIG;
    buf *bp;
    if (int error = ffs_balloc(dvp, offset, UFS_DIRBLKSIZ, cnp->cn_cred, BA_CLRBUF | BA_SYNC, &bp))
        return error;
    // The size grows before the index is held: index_guard drops an index that has no place for
    // the new chunk, so enter() and count_room() stay within its arrays.
    dp->i_din.size = offset + UFS_DIRBLKSIZ;
    dp->i_state |= IN_CHANGED;
    uvm_vnp_setsize(dvp, dp->i_din.size);
    // The only entry covers the whole chunk; what its name does not need is free room.
    entry->reclen = UFS_DIRBLKSIZ;
    char *chunk = static_cast<char *>(bp->b_data) + ffs_blkoff(dp->fs(), offset);
    memcpy(chunk, entry, size);
    index_guard index(dp);
    if (index) {
        index->enter(entry, std::int32_t(offset));
        index->count_room(std::int32_t(offset), chunk);
    }
    int error = bwrite(bp);
    if (error == 0)
        error = ffs_update(dvp, nullptr, nullptr, UPD_DIROP);
    if (error) {
        // The index already knows the new name, so it cannot outlive the failure.
        index.drop();
        ffs_take_back(dvp, offset, IO_SYNC, cnp->cn_cred);
    }
    return error;
}

/*
 * The entries of a region move together, and what is free is all behind them. Returns the place for
 * the new one, whose length it sets; null: the region is not what it was. `place` is the region's
 * offset in the directory.
 */
static direct *make_room(char *region, int place, int size, direct *entry, directory_index *index)
{
    auto at = [region](int offset) { return reinterpret_cast<direct *>(region + offset); };
    const int needed = int(ufs_dirsiz(entry->namlen));
    int end = 0; /* of what has moved */
    for (int from = 0; from < size;) {
        const direct *next = at(from);
        const int offset = place + from;
        if (!ufs_is_whole(next, offset) && ufs_dirbadentry(next, offset))
            return nullptr;
        // Read before anything moves, since an entry that stays where it is gets its shorter
        // length below.
        const int length = next->reclen;
        if (from + length > size)
            return nullptr;
        // A whiteout of the same name gives way to the new entry, and its bytes count as free.
        const bool replaced = next->ino == UFS_WINO && next->namlen == entry->namlen &&
                              memcmp(next->name, entry->name, next->namlen) == 0;
        // The index forgets the old place while the name is still there to be read; entries that
        // stay keep theirs.
        if (index && next->ino && (replaced || end != from))
            index->remove(next, offset);
        if (next->ino && !replaced) {
            const int used = int(ufs_dirsiz(next->namlen));
            direct *to = at(end);
            if (to != next) {
                // `end` is never beyond `from`, so entries move only towards the start, and may
                // overlap their old place. Two of 24 bytes that need 12 and 16 end up at 0 and 12;
                // `end` is 28, and of 48 bytes 20 are left.
                memmove(to, next, used);
                if (index)
                    index->enter(to, place + end);
            }
            to->reclen = std::uint16_t(used);
            end += used;
        }
        from += length;
    }
    if (size - end < needed)
        return nullptr;
    // The new entry takes all that is left, so that the lengths still lead exactly to the region's
    // end.
    entry->reclen = std::uint16_t(size - end);
    return at(end);
}

int ufs_direnter(vnode *dvp, const ufs_lookup_results &place, direct *entry,
                 const componentname *cnp)
{
    inode *dp = VTOI(dvp);
    // A count of 0 means that no region has room; otherwise it is the region's length in bytes.
    if (place.ulr_count == 0)
        return append_chunk(dvp, place.ulr_offset, entry, cnp);
    direct *first;
    buf_guard bp;
    if (int error = ufs_blkatoff(dvp, place.ulr_offset, &first, bp.out(), B_MODIFY))
        return error;
    const unsigned size = ufs_dirsiz(entry->namlen);
    char *region = reinterpret_cast<char *>(first);
    index_guard index(dp);
    direct *to = make_room(region, place.ulr_offset, place.ulr_count, entry, index);
    if (!to) {
        // Some entries may have moved already, in the buffer and in the index: both are given up,
        // and nothing of it is written.
        index.drop();
        bp.release(BC_INVAL);
        return ufs_dirbad(dp, place.ulr_offset, "no room where there was some");
    }
    memcpy(to, entry, size);
    dp->i_state |= IN_LAZY_MODIFY;
    const off_t offset = place.ulr_offset + (reinterpret_cast<char *>(to) - region);
    if (index) {
        index->enter(to, std::int32_t(offset));
        // Comes after the copy, as it counts the whole chunk anew, and with marks sets them from
        // the names it finds. A region at 1060 lies 36 bytes into its chunk.
        index->count_room(place.ulr_offset, region - place.ulr_offset % UFS_DIRBLKSIZ);
    }
    if (int error = bwrite(bp.keep())) {
        index.drop();
        ufs_lookup_results written;
        // If the entry reached the disk all the same, it is removed again, without a loser, so no
        // link count changes here. The caller gets the first error either way.
        if (look_again(dvp, offset, entry->ino, &written) == 0)
            ufs_dirremove(dvp, written, nullptr, 0);
        return error;
    }
    // Shortens the directory where its end is of no use. The entry is written by now, so a failure
    // here does not fail the call.
    if (place.ulr_useful_end > 0 && std::uint64_t(place.ulr_useful_end) < dp->i_din.size)
        ffs_truncate(dvp, ffs_next_cut(dvp, place.ulr_useful_end), IO_SYNC, cnp->cn_cred);
    ffs_log_update(dvp, UPD_DIROP);
    return 0;
}

int ufs_dirremove(vnode *dvp, const ufs_lookup_results &place, inode *loser,
                  std::uint32_t name_flags)
{
    inode *dp = VTOI(dvp);
    direct *entry;
    buf *bp;
    const bool hide = name_flags & DOWHITEOUT;
    // To remove an entry is to change the one before it, `ulr_count` bytes back; to hide it
    // changes the entry itself.
    const off_t offset = hide ? place.ulr_offset : place.ulr_offset - place.ulr_count;
    if (int error = ufs_blkatoff(dvp, offset, &entry, &bp, B_MODIFY))
        return error;
    return ufs_remove_entry(dp, bp, place, loser, hide);
}

int ufs_remove_entry(inode *dp, buf *bp, const ufs_lookup_results &place, inode *loser, bool hide)
{
    vnode *dvp = ITOV(dp);
    const int at = ffs_blkoff(dp->fs(), place.ulr_offset) - (hide ? 0 : place.ulr_count);
    char *block = static_cast<char *>(bp->b_data);
    auto *entry = reinterpret_cast<direct *>(block + at);
    const std::uint32_t number = loser ? std::uint32_t(loser->i_number) : 0;
    index_guard index(dp);
    // Has to come before the entry is altered. A hidden name keeps its entry and its place, so the
    // index keeps it too.
    if (index && !hide)
        index->remove(reinterpret_cast<direct *>(block + ffs_blkoff(dp->fs(), place.ulr_offset)),
                      place.ulr_offset);
    if (hide) {
        entry->ino = UFS_WINO;
        entry->type = DT_WHT;
    } else if (place.ulr_count == 0) {
        // The first entry of a chunk has none before it to take its room; it stays as a free one,
        // and its length still leads on.
        entry->ino = 0;
    } else {
        // An entry of 24 bytes before a removed one of 16 becomes 40 long and leads past it.
        entry->reclen += std::uint16_t(place.ulr_reclen);
    }
    // Needs the block, which bwrite() gives away. Rounding down finds the chunk: 1036 becomes
    // 1024.
    if (index)
        index->count_room(place.ulr_offset, block + (at & -UFS_DIRBLKSIZ));
    dp->i_state |= IN_LAZY_MODIFY;
    int error = bwrite(bp);
    if (error)
        index.drop();
    ufs_lookup_results left;
    // After a failed write the removal counts as done only if the disk surely lacks the entry. If
    // that cannot be told, the link stays, as a name may still lead to the file.
    if (error && (!loser || look_again(dvp, place.ulr_offset, number, &left) != ENOENT))
        return error;
    if (loser)
        lose_name(loser);
    ffs_log_update(dvp, 0);
    return 0;
}

int ufs_dirrewrite(inode *dp, off_t offset, inode *loser, std::uint32_t number, std::uint8_t type,
                   std::uint32_t state)
{
    vnode *dvp = ITOV(dp);
    direct *entry;
    buf *bp;
    if (int error = ufs_blkatoff(dvp, offset, &entry, &bp, B_MODIFY))
        return error;
    // Name and length stay as they are, so the index has nothing to learn.
    entry->ino = number;
    if (has_types(dp))
        entry->type = type;
    dp->i_state |= state;
    const int error = bwrite(bp);
    ufs_lookup_results written;
    // Here the new number must be found on the disk for a failed write to count as done; only then
    // does the old file lose its link.
    if (error && look_again(dvp, offset, number, &written))
        return error;
    lose_name(loser);
    ffs_log_update(dvp, UPD_DIROP);
    return 0;
}

int ufs_expect_empty(inode *ip, ino_t parent)
{
    bool empty = true;
    const int error = ufs_each_entry(ip, 0, [&](const direct &entry, off_t) {
        if (entry.ino == 0 || entry.ino == UFS_WINO)
            return true;
        // "." and ".." count as such only with the right inode numbers; with others they make the
        // directory not empty.
        const bool itself = entry.namlen == 1 && entry.name[0] == '.' && entry.ino == ip->i_number;
        const bool above = entry.namlen == 2 && entry.name[0] == '.' && entry.name[1] == '.' &&
                           entry.ino == parent;
        return empty = itself || above;
    });
    // A visit that stops early gives no error, so `empty` tells the two apart; a read error goes
    // first.
    return error || empty ? error : ENOTEMPTY;
}

static std::size_t fill_dirent(dirent *out, const direct &entry)
{
    const std::size_t length = DIRENT_SIZE(entry.namlen);
    // The records' memory comes uncleared, and the padding goes out to the caller too.
    memset(out, 0, length);
    out->d_fileno = entry.ino;
    out->d_reclen = std::uint16_t(length);
    out->d_namlen = entry.namlen;
    out->d_type = entry.type;
    memcpy(out->d_name, entry.name, entry.namlen);
    return length;
}

int ufs_readdir(vop_readdir_args *ap)
{
    inode *dp = VTOI(ap->a_vp);
    uio *uio = ap->a_uio;
    const off_t start = uio->uio_offset;
    const std::size_t room = min(uio->uio_resid, std::size_t{MAXBSIZE});
    if (room < DIRENT_SIZE(1) || start < 0)
        return EINVAL;
    // No more records fit than of one-byte names, so `count` stays within the array.
    const std::size_t most_cookies = ap->a_ncookies ? room / DIRENT_SIZE(1) : 0;
    off_t *cookies = most_cookies ? kmem_alloc_array<off_t>(most_cookies) : nullptr;
    char *records = static_cast<char *>(kmem_alloc(room, KM_SLEEP));

    /* An entry is only known to begin somewhere when its chunk is read from the start. */
    std::size_t filled = 0;
    int count = 0;
    off_t next = start;
    bool inside = false;
    /* A new name moves the others of its chunk, so a call ends between two chunks if it can. */
    std::size_t filled_before = 0;
    int count_before = 0;
    int error =
        ufs_each_entry(dp, start & -off_t{UFS_DIRBLKSIZ}, [&](const direct &entry, off_t offset) {
            if (offset < start) {
                // With a start of 1060, an entry at 1048 of 24 bytes reaches 1072: the start is in
                // its middle, and the call ends with EINVAL. One that ends at 1060 is just
                // skipped.
                inside = offset + entry.reclen > start;
                return !inside;
            }
            if (offset % UFS_DIRBLKSIZ == 0) {
                filled_before = filled;
                count_before = count;
            }
            if (entry.ino) {
                if (filled + DIRENT_SIZE(entry.namlen) > room) {
                    // If 3900 bytes were filled before the chunk at 2048, the call hands out those
                    // and goes on at 2048 next time. With nothing before this chunk it ends inside
                    // it, or it would get nowhere.
                    if (filled_before > 0) {
                        filled = filled_before;
                        count = count_before;
                        next = offset & -off_t{UFS_DIRBLKSIZ};
                    }
                    return false;
                }
                filled += fill_dirent(reinterpret_cast<dirent *>(records + filled), entry);
                if (cookies)
                    cookies[count] = offset + entry.reclen;
                count++;
            }
            // Free entries move the position on too, though they give no record.
            next = offset + entry.reclen;
            return true;
        });
    if (filled > 0) /* the next call begins at what cannot be read, and tells the error */
        error = 0;
    // Nothing filled before the end means that the next record is too long for the caller's room;
    // no bytes and no error would look like the end.
    if (error == 0 && (inside || (filled == 0 && next < off_t(dp->i_din.size))))
        error = EINVAL;
    if (error == 0)
        error = uiomove_under_lock(records, filled, uio);
    kmem_free(records, room);
    if (error == 0) {
        // The position is one in the directory, not the count of bytes copied, as records differ
        // in length from entries.
        uio->uio_offset = next;
        dp->i_state |= ap->a_vp->v_mount->mnt_flag & (MNT_NOATIME | MNT_RDONLY)
                           ? 0u
                           : std::uint32_t{IN_ATIME_DUE};
        if (ap->a_eofflag)
            *ap->a_eofflag = next >= off_t(dp->i_din.size);
    }
    if (ap->a_ncookies) {
        off_t *handed = nullptr;
        if (error == 0 && count > 0) {
            // kmem wants the size back when memory is freed, and the caller only learns `count`,
            // so it gets an array of just that length.
            handed = kmem_alloc_array<off_t>(count);
            memcpy(handed, cookies, count * sizeof(off_t));
        }
        kmem_free_array(cookies, most_cookies);
        *ap->a_cookies = handed;
        *ap->a_ncookies = error ? 0 : count;
    }
    return error;
}
