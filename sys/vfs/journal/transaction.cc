/*
 * Transactions, and what they leave for the next commit.
 *
 * Each one may change so much that the log has room for it, whatever it does. So beginning one
 * waits until enough others have ended; and when the log is half full, until there was a commit.
 */
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/sync/wait_watch.h"
#include "lib/libkern/minmax.h"
#include "vfs/journal/commit.h"

static std::size_t records(const wapbl *wl, int entries, int in_one)
{
    return std::size_t((entries + in_one - 1) / in_one) << wl->wl_log.jl_bshift;
}

std::size_t wapbl_inodes_len(const wapbl *wl)
{
    return records(wl, max(wl->wl_inohashcnt, 1), journal_inodes_in(1 << wl->wl_log.jl_bshift));
}

static std::size_t changes_len(const wapbl *wl) REQUIRES(wl->wl_mtx)
{
    const int in_one = journal_blocks_in(1 << wl->wl_log.jl_bshift);
    return wl->wl_bcount + records(wl, wl->wl_bufcount, in_one) +
           records(wl, wl->wl_dealloccnt, in_one);
}

std::size_t wapbl_transaction_len(const wapbl *wl)
{
    return changes_len(wl) + wapbl_inodes_len(wl);
}

/* For another transaction, after those that have begun. */
enum class room { here, after_commit, after_others, after_homecoming, none };

/*
 * The next commit must find room in the log at once: what it waited for could be a block that has
 * changed again, and only that commit can say so. There may be another one before it, with a list
 * of files and the shared changes of its own.
 */
static bool has_room_in_log(wapbl *wl, std::size_t wanted) REQUIRES(wl->wl_mtx)
{
    const std::size_t most = std::size_t(wl->wl_log.jl_circ_size) - wanted;
    if (wl->wl_needed_bytes > most)
        wapbl_forget_old_commits(wl);
    return wl->wl_needed_bytes <= most && wl->wl_reserved_bytes <= most;
}

/*
 * When the log is full, everybody waits until the oldest commit's blocks are at home, so there must
 * not be too many. With far fewer, the same ones would be written again and again.
 */
static constexpr int MOST_BLOCKS = 300;

static room find_room(wapbl *wl) REQUIRES(wl->wl_mtx)
{
    const std::size_t length = changes_len(wl);
    if (wl->wl_bufbytes > wl->wl_bufbytes_max / 4 || wl->wl_dealloccnt >= MOST_DEALLOCATIONS / 2 ||
        (wl->wl_dealloccnt > 0 && wl->wl_user.is_short(wl->wl_mount)) ||
        length > wapbl_capacity(wl) / 2 || wl->wl_bufcount > MOST_BLOCKS)
        return room::after_commit;
    const std::size_t more = (wl->wl_lock_count + 1) * wl->wl_user.each + wl->wl_user.shared;
    /* A commit makes nothing shorter of the list of files without a name. */
    const std::size_t inodes = wapbl_inodes_len(wl), commit = length + inodes + more;
    if (wl->wl_bufbytes + more <= wl->wl_bufbytes_max / 2 && commit <= wapbl_capacity(wl)) {
        if (has_room_in_log(wl, commit + inodes + wl->wl_user.shared))
            return room::here;
        if (wl->wl_homing > 0 || !wl->wl_logged.empty())
            return room::after_homecoming;
    }
    return wl->wl_lock_count > 0 ? room::after_others
           : wl->wl_bufcount > 0 ? room::after_commit
                                 : room::none;
}

int wapbl_begin(wapbl *wl, const char *, int)
{
    const wait_watch watch("a transaction in the journal", wl, nullptr);
    for (;;) {
        unsigned commits;
        {
            mutex_guard guard(wl->wl_mtx);
            room found = find_room(wl);
            for (;
                 !wl->wl_error && (found == room::after_others || found == room::after_homecoming);
                 found = find_room(wl)) {
                if (found == room::after_homecoming)
                    wapbl_call_sender(wl);
                cv_wait(&wl->wl_changed, &wl->wl_mtx);
            }
            if (wl->wl_error)
                return EIO;
            if (found == room::none)
                return ENOSPC; /* files without a name take it all */
            if (found == room::here) {
                wl->wl_lock_count++;
                break;
            }
            commits = wl->wl_commits;
        }
        if (int error = wapbl_commit(wl, commits))
            return error;
    }
    rw_enter(&wl->wl_rwlock, RW_READER);
    if (!wl->wl_error)
        return 0;
    /* It has failed while this thread waited, with space given out twice. */
    wapbl_end(wl);
    return EIO;
}

void wapbl_end(wapbl *wl)
{
    {
        mutex_guard guard(wl->wl_mtx);
        KASSERT_TEXT(wl->wl_error || wapbl_transaction_len(wl) <= wapbl_capacity(wl),
                     "wapbl_end: current transaction too big to flush");
        KASSERT(wl->wl_lock_count > 0);
        wl->wl_lock_count--;
        cv_broadcast(&wl->wl_changed);
    }
    rw_exit(&wl->wl_rwlock);
}

/* --- Blocks that have changed. --- */

/* A locked block either has changed, or belongs to the commit that has its contents. */
static wapbl_entry *entry_of(const buf *bp)
{
    return static_cast<wapbl_entry *>(bp->b_fsprivate);
}

/* What the log has of the block counts until the next commit. */
static void drop_from_transaction(wapbl *wl, buf *bp) REQUIRES(wl->wl_mtx)
{
    if (wapbl_entry *we = entry_of(bp)) {
        we->we_outdated++;
        bp->b_fsprivate = nullptr;
        wl->wl_logged.remove(bp);
        wl->wl_loggedbytes -= std::size_t(bp->b_bufsize);
        return;
    }
    wl->wl_bufs.remove(bp);
    wl->wl_bufcount--;
    wl->wl_bufbytes -= std::size_t(bp->b_bufsize);
    wl->wl_bcount -= std::size_t(bp->b_bcount);
}

static void put_in(wapbl *wl, buf *bp) REQUIRES(wl->wl_mtx)
{
    wl->wl_bufs.push_back(bp);
    wl->wl_bufcount++;
    wl->wl_bufbytes += std::size_t(bp->b_bufsize);
    wl->wl_bcount += std::size_t(bp->b_bcount);
}

void wapbl_add_buf(wapbl *wl, buf *bp)
{
    KASSERT((bp->b_cflags & BC_BUSY) != 0);
    KASSERT(rw_lock_held(&wl->wl_rwlock) || wl->wl_error);
    if (bp->b_flags & B_LOCKED && !entry_of(bp))
        return;
    mutex_guard guard(wl->wl_mtx);
    if (bp->b_flags & B_LOCKED)
        drop_from_transaction(wl, bp);
    bp->b_flags |= B_LOCKED;
    put_in(wl, bp);
}

void wapbl_remove_buf(wapbl *wl, buf *bp)
{
    mutex_guard guard(wl->wl_mtx);
    drop_from_transaction(wl, bp);
    bp->b_flags &= ~B_LOCKED;
}

void wapbl_resize_buf(wapbl *wl, buf *bp, long old_size, long old_count)
{
    if (!(bp->b_flags & B_LOCKED))
        return;
    mutex_guard guard(wl->wl_mtx);
    if (entry_of(bp)) {
        wl->wl_loggedbytes += std::size_t(bp->b_bufsize - old_size);
        return;
    }
    wl->wl_bufbytes += std::size_t(bp->b_bufsize - old_size);
    wl->wl_bcount += std::size_t(bp->b_bcount - old_count);
}

/* --- Space and files that lose their owner. --- */

/* Files are given up from their end on, or from their beginning. */
static bool joins_last(wapbl *wl, daddr_t block, long length) REQUIRES(wl->wl_mtx)
{
    constexpr long longest = 1 << 30; /* the log has 31 bits for it */
    wapbl_dealloc *wd = wl->wl_dealloclist.last();
    if (!wd || length > longest - wd->wd_len)
        return false;
    const bool before = block + length / DEV_BSIZE == wd->wd_blkno;
    if (!before && wd->wd_blkno + wd->wd_len / DEV_BSIZE != block)
        return false;
    wd->wd_blkno = before ? block : wd->wd_blkno;
    wd->wd_len += length;
    return true;
}

bool wapbl_register_deallocation(wapbl *wl, daddr_t block, long length)
{
    KASSERT(rw_lock_held(&wl->wl_rwlock) || wl->wl_error);
    {
        mutex_guard guard(wl->wl_mtx);
        if (joins_last(wl, block, length))
            return false;
    }
    auto *wd = kmem_new<wapbl_dealloc>();
    wd->wd_blkno = block;
    wd->wd_len = length;
    mutex_guard guard(wl->wl_mtx);
    wl->wl_dealloclist.push_back(wd);
    wl->wl_dealloccnt++;
    return true;
}

bool wapbl_has_room_for_inode(const wapbl *wl, bool privileged)
{
    /* Together with what a transaction may change, this always fits. */
    const std::size_t blocks = (wapbl_capacity(wl) / 4) >> wl->wl_log.jl_bshift;
    const std::size_t most = blocks * std::size_t(journal_inodes_in(1 << wl->wl_log.jl_bshift));
    return std::size_t(wl->wl_inohashcnt) < (privileged ? most : most / 2);
}

static wapbl_inodes &inode_bucket(const wapbl *wl, ino_t number) REQUIRES(wl->wl_mtx)
{
    return wl->wl_inohash[std::uint32_t(number) & wl->wl_inohashmask];
}

static wapbl_ino *wapbl_inodetrk_get(const wapbl *wl, ino_t number) REQUIRES(wl->wl_mtx)
{
    for (wapbl_ino &wi : inode_bucket(wl, number))
        if (wi.wi_ino == number)
            return &wi;
    return nullptr;
}

void wapbl_register_inode(wapbl *wl, ino_t number, mode_t mode)
{
    auto *fresh = kmem_new<wapbl_ino>();
    fresh->wi_ino = std::uint32_t(number);
    fresh->wi_mode = mode;
    {
        mutex_guard guard(wl->wl_mtx);
        if (!wapbl_inodetrk_get(wl, number)) {
            inode_bucket(wl, number).push_front(fresh);
            wl->wl_inohashcnt++;
            return;
        }
    }
    kmem_delete(fresh);
}

void wapbl_unregister_inode(wapbl *wl, ino_t number)
{
    wapbl_ino *wi;
    {
        mutex_guard guard(wl->wl_mtx);
        /* Then files go without a transaction, and a commit may still be reading the list. */
        if (wl->wl_error)
            return;
        wi = wapbl_inodetrk_get(wl, number);
        if (!wi)
            return;
        wapbl_inodes::remove(wi);
        wl->wl_inohashcnt--;
    }
    kmem_delete(wi);
}
