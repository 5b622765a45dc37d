/* From memory to the log, and from there home. */
#include "vfs/journal/commit.h"
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "kern/sched/switch.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/clock/timecounter.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "vfs/journal/io.h"
#include <utility>

void wapbl_fail(wapbl *wl, int error)
{
    bool first;
    {
        mutex_guard guard(wl->wl_mtx);
        first = wl->wl_error == 0;
        wl->wl_error = EIO;
        cv_broadcast(&wl->wl_changed);
    }
    if (first)
        printf("%s: the journal ends with error %d; nothing changes until the next mount\n",
               wl->wl_mount->mnt_stat.f_mntonname, error);
}

/*
 * --- The records of a commit. ---
 *
 * Nobody is in a transaction, so what there is to log stays as it is, without `wl_mtx`.
 */

/* A log block, empty but for the type. */
template <class Record>
static Record *begin_record(wapbl *wl, std::uint32_t type)
{
    journal_log *jl = &wl->wl_log;
    memset(jl->jl_scratch, 0, log_block_size(jl));
    auto *wc = reinterpret_cast<Record *>(jl->jl_scratch);
    wc->wc_type = type;
    wc->wc_len = std::int32_t(log_block_size(jl));
    return wc;
}

static void end_record(wapbl *wl)
{
    log_put(&wl->wl_log, wl->wl_log.jl_scratch, log_block_size(&wl->wl_log));
}

static void log_blocks(wapbl *wl) UNCHECKED_LOCKS
{
    const int most = journal_blocks_in(int(log_block_size(&wl->wl_log)));
    buf *first = wl->wl_bufs.first();
    for (int left = wl->wl_bufcount; left > 0;) {
        const int count = min(left, most);
        auto *wc = begin_record<journal_blocks>(wl, WAPBL_WC_BLOCKS);
        wc->wc_blkcount = count;
        buf *bp = first;
        for (int i = 0; i < count; i++, bp = wl->wl_bufs.next(bp)) {
            KASSERT(bp->b_blkno > 0);
            KASSERT(bp->b_bcount % int(log_block_size(&wl->wl_log)) == 0);
            wc->wc_blocks[i].wc_daddr = bp->b_blkno;
            wc->wc_blocks[i].wc_dlen = bp->b_bcount;
            wc->wc_len += bp->b_bcount;
        }
        end_record(wl);
        for (int i = 0; i < count; i++, first = wl->wl_bufs.next(first))
            log_put(&wl->wl_log, first->b_data, std::size_t(first->b_bcount));
        left -= count;
    }
}

static void log_revocations(wapbl *wl) UNCHECKED_LOCKS
{
    const int most = journal_blocks_in(int(log_block_size(&wl->wl_log)));
    for (const wapbl_dealloc *wd = wl->wl_dealloclist.first(); wd;) {
        auto *wc = begin_record<journal_blocks>(wl, WAPBL_WC_REVOCATIONS);
        int count = 0;
        for (; wd && count < most; wd = wd->wd_link.next, count++) {
            wc->wc_blocks[count].wc_daddr = wd->wd_blkno;
            wc->wc_blocks[count].wc_dlen = std::int32_t(wd->wd_len);
        }
        wc->wc_blkcount = count;
        end_record(wl);
    }
}

/* The list takes the place of all earlier ones, so there is one even if it is empty. */
static void log_inodes(wapbl *wl) UNCHECKED_LOCKS
{
    const int most = journal_inodes_in(int(log_block_size(&wl->wl_log)));
    auto *wc = begin_record<journal_inodes>(wl, WAPBL_WC_INODES);
    wc->wc_clear = 1;
    int count = 0;
    for (unsigned long i = 0; i <= wl->wl_inohashmask; i++)
        for (const wapbl_ino &wi : wl->wl_inohash[i]) {
            if (count == most) {
                end_record(wl);
                wc = begin_record<journal_inodes>(wl, WAPBL_WC_INODES);
                count = 0;
            }
            wc->wc_inodes[count] = {wi.wi_ino, wi.wi_mode};
            wc->wc_inocnt = ++count;
        }
    end_record(wl);
}

/* --- Room in the log. --- */

void wapbl_forget_old_commits(wapbl *wl)
{
    while (wapbl_entry *we = wl->wl_entries.first()) {
        if (we->we_bufcount > 0)
            return;
        wl->wl_entries.remove(we);
        wl->wl_needed_bytes -= we->we_reclaimable_bytes;
        wl->wl_reclaimable_bytes += we->we_reclaimable_bytes;
        kmem_delete(we);
    }
}

/* The log's next header. */
struct log_extent {
    off_t head, tail;
};

/* Without the oldest bytes. */
static log_extent without(const wapbl *wl, log_extent log, std::size_t bytes)
{
    const journal_log &jl = wl->wl_log;
    KASSERT(off_t(bytes) <= wapbl_space_used(jl.jl_circ_size, log.head, log.tail));
    log.tail = wapbl_advance(jl.jl_circ_size, jl.jl_circ_off, log.tail, off_t(bytes));
    return log.tail == log.head && bytes > 0 ? log_extent{} : log;
}

static int write_extent(wapbl *wl, log_extent log) REQUIRES(wl->wl_rwlock)
{
    const int error = wapbl_write_commit(&wl->wl_log, log.head, log.tail);
    if (error == 0) {
        wl->wl_head = log.head;
        wl->wl_tail = log.tail;
    }
    return error;
}

/*
 * Mostly the log has lost what is at home with the last commit's header. If not, it gets a header
 * of its own first: a log is never written over while the disk's header still speaks of it.
 */
static int wapbl_truncate(wapbl *wl, std::size_t size) REQUIRES(wl->wl_rwlock)
{
    const journal_log &jl = wl->wl_log;
    const auto free = std::size_t(wapbl_space_free(jl.jl_circ_size, wl->wl_head, wl->wl_tail));
    if (size <= free)
        return 0;
    std::size_t gone;
    {
        mutex_guard guard(wl->wl_mtx);
        /* There is enough, or the transactions would not have begun. */
        for (;;) {
            wapbl_forget_old_commits(wl);
            if (wl->wl_error)
                return EIO;
            if (wl->wl_reclaimable_bytes >= size - free)
                break;
            wapbl_call_sender(wl);
            cv_wait(&wl->wl_changed, &wl->wl_mtx);
        }
        /* The list of files without a name counts until there is a new one. */
        gone = wl->wl_reclaimable_bytes;
        if (wl->wl_entries.empty())
            gone -= wl->wl_reserved_bytes;
        wl->wl_reclaimable_bytes -= gone;
    }
    return write_extent(wl, without(wl, {wl->wl_head, wl->wl_tail}, gone));
}

/* --- The way home. --- */

static void join_logged(wapbl *wl, buf *bp, wapbl_entry *we) REQUIRES(wl->wl_mtx)
{
    bp->b_fsprivate = we;
    wl->wl_logged.push_back(bp);
    wl->wl_loggedbytes += std::size_t(bp->b_bufsize);
}

void wapbl_biodone(buf *bp)
{
    auto *we = static_cast<wapbl_entry *>(bp->b_fsprivate);
    wapbl *wl = we->we_wapbl;
    const int error = bp->b_error;
    if (error) {
        /* The log has what should be there; those who read get it from memory. */
        wapbl_fail(wl, error);
        bp->b_failures = 0;
        bp->b_flags |= B_LOCKED;
        mutex_guard guard(wl->wl_mtx);
        join_logged(wl, bp, we);
    } else {
        bp->b_fsprivate = nullptr;
    }
    brelse(bp, 0);
    mutex_guard guard(wl->wl_mtx);
    we->we_bufcount -= error == 0;
    wl->wl_homing--;
    wl->wl_log.jl_homes.ev_count++;
    cv_broadcast(&wl->wl_changed);
}

/* The oldest block that the log has, if it belongs to that commit or an earlier one. */
static buf *first_logged(wapbl *wl, unsigned until) REQUIRES(wl->wl_mtx)
{
    buf *bp = wl->wl_error ? nullptr : wl->wl_logged.first();
    return bp && int(static_cast<wapbl_entry *>(bp->b_fsprivate)->we_commit - until) <= 0 ? bp
                                                                                          : nullptr;
}

/*
 * The next block that is to go home, or null. Whoever changes a block has it busy until it belongs
 * to the next commit: one that is not busy is as the log has it.
 */
static buf *take_logged(wapbl *wl)
{
    mutex_guard cache_guard(bufcache_lock);
    for (;;) {
        buf *bp;
        {
            mutex_guard guard(wl->wl_mtx);
            bp = first_logged(wl, wl->wl_home_until);
        }
        if (!bp)
            return nullptr;
        if (bbusy(bp, false, 0, nullptr) != 0)
            continue;
        bremfree(bp);
        mutex_guard guard(wl->wl_mtx);
        wl->wl_logged.remove(bp);
        wl->wl_loggedbytes -= std::size_t(bp->b_bufsize);
        wl->wl_homing++;
        return bp;
    }
}

/*
 * The log gets room back when all blocks of the oldest commit are at home, and everybody may be
 * waiting for that. Given thousands at once, the disk would write these among the last.
 */
static void send_home(wapbl *wl)
{
    constexpr int most = 64;
    while (buf *bp = take_logged(wl)) {
        bp->b_flags &= ~B_LOCKED;
        bp->b_flags |= B_ASYNC;
        bp->b_iodone = wapbl_biodone;
        bwrite(bp); /* whoever has the file system suspended may wait for it */
        mutex_guard guard(wl->wl_mtx);
        while (wl->wl_homing >= most)
            cv_wait(&wl->wl_changed, &wl->wl_mtx);
    }
}

void wapbl_homeward(work *, void *journal)
{
    auto *wl = static_cast<wapbl *>(journal);
    {
        mutex_guard guard(wl->wl_mtx);
        wl->wl_sender_called = false;
    }
    send_home(wl);
}

void wapbl_call_sender(wapbl *wl)
{
    wl->wl_home_until = wl->wl_commits;
    if (!std::exchange(wl->wl_sender_called, true))
        workqueue_enqueue(wl->wl_sender, &wl->wl_sending, nullptr);
}

/* --- The commit. --- */

/* What the transactions have left is in the log. */
static void finish_commit(wapbl *wl, std::size_t size)
{
    auto *we = kmem_new<wapbl_entry>();
    we->we_wapbl = wl;
    we->we_reclaimable_bytes = size;
    mutex_guard guard(wl->wl_mtx);
    while (wapbl_dealloc *wd = wl->wl_dealloclist.pop_front())
        kmem_delete(wd);
    we->we_commit = ++wl->wl_commits;
    for (wapbl_entry &earlier : wl->wl_entries)
        earlier.we_bufcount -= std::exchange(earlier.we_outdated, 0);
    wapbl_forget_old_commits(wl);
    wl->wl_needed_bytes += size;
    we->we_bufcount = wl->wl_bufcount;
    wl->wl_entries.push_back(we);
    while (buf *bp = wl->wl_bufs.pop_front())
        join_logged(wl, bp, we);
    wl->wl_bufcount = wl->wl_dealloccnt = 0;
    wl->wl_bufbytes = wl->wl_bcount = 0;
    wl->wl_reserved_bytes = wl->wl_inohashcnt > 0 ? wapbl_inodes_len(wl) : 0;
    wl->wl_is_flushing = false;
    if (wl->wl_lock_count > 1)
        wl->wl_kept_others = getticks();
}

static int write_records(wapbl *wl) REQUIRES(wl->wl_rwlock)
{
    journal_log *jl = &wl->wl_log;
    log_seek(jl, wl->wl_head);
    log_blocks(wl);
    log_revocations(wl);
    log_inodes(wl);
    return log_finish(jl);
}

static int commit(wapbl *wl) REQUIRES(wl->wl_rwlock)
{
    const journal_log &jl = wl->wl_log;
    const wapbl_dealloc *given_up;
    {
        mutex_guard guard(wl->wl_mtx);
        given_up = wl->wl_dealloclist.first();
    }
    if (int error = wl->wl_user.flush(wl->wl_mount, given_up))
        return error;
    std::size_t size;
    {
        mutex_guard guard(wl->wl_mtx);
        size = wapbl_transaction_len(wl);
    }
    if (size > wapbl_capacity(wl))
        panic("wapbl_flush: current transaction too big to flush");
    if (wapbl_verbose_commit >= 1) {
        timespec now;
        getnanotime(&now);
        printf("%s: %lld.%09d this transaction = %zu bytes\n", "wapbl_flush", now.tv_sec,
               int(now.tv_nsec), size);
    }
    if (int error = wapbl_truncate(wl, size))
        return error;
    if (int error = write_records(wl))
        return error;
    std::size_t gone;
    {
        mutex_guard guard(wl->wl_mtx);
        wapbl_forget_old_commits(wl);
        gone = std::exchange(wl->wl_reclaimable_bytes, 0);
        wl->wl_is_flushing = true;
    }
    const log_extent log = {
        wapbl_advance(jl.jl_circ_size, jl.jl_circ_off, wl->wl_head, off_t(size)),
        wl->wl_tail ? wl->wl_tail : jl.jl_circ_off};
    KASSERT(log.head == jl.jl_at);
    if (int error = write_extent(wl, without(wl, log, gone)))
        return error;
    finish_commit(wl, size);
    return 0;
}

/* Many blocks change in every commit: the later they go home, the less often. */
static bool must_go_home(const wapbl *wl) REQUIRES(wl->wl_mtx)
{
    return wl->wl_needed_bytes > wapbl_capacity(wl) || wl->wl_loggedbytes > wl->wl_bufbytes_max / 2;
}

static int commit_alone(wapbl *wl)
{
    /*
     * Where commits follow each other, those who wait would begin one transaction between two of
     * them. So they get a little time, unless it was only one: he may want nothing but this commit.
     */
    if (getticks() - wl->wl_kept_others < 2)
        kpause("commit", false, 1, nullptr);
    rw_write_guard guard(wl->wl_rwlock);
    if (wl->wl_error)
        return EIO;
    if (wl->wl_bufcount == 0)
        return 0;
    if (int error = commit(wl)) {
        wapbl_fail(wl, error);
        return EIO;
    }
    mutex_guard sender_guard(wl->wl_mtx);
    if (must_go_home(wl))
        wapbl_call_sender(wl);
    return 0;
}

/*
 * Nobody is in a transaction while a commit runs: that one has all changes, too. But it has let
 * transactions in again when its round is not quite over.
 */
int wapbl_commit(wapbl *wl, unsigned commits)
{
    int error = 0;
    while (error == 0 && wl->wl_commits == commits && wl->wl_bufcount > 0)
        error = take_part(&wl->wl_rounds, which_round::current, [wl] { return commit_alone(wl); });
    return error;
}

int wapbl_flush(wapbl *wl, bool wait)
{
    if (int error = wapbl_commit(wl, wl->wl_commits))
        return error;
    mutex_guard guard(wl->wl_mtx);
    if (!wait || wl->wl_error)
        return wl->wl_error;
    wapbl_call_sender(wl);
    const unsigned commits = wl->wl_home_until;
    while (first_logged(wl, commits) || wl->wl_homing > 0)
        cv_wait(&wl->wl_changed, &wl->wl_mtx);
    return wl->wl_error;
}

int wapbl_settle(wapbl *wl)
{
    unsigned commits;
    bool is_late;
    {
        mutex_guard guard(wl->wl_mtx);
        if (wl->wl_error)
            return EIO;
        commits = wl->wl_commits;
        is_late = wl->wl_is_flushing;
    }
    if (int error = wapbl_commit(wl, commits))
        return error;
    /* A commit that has emptied the disk's cache since then has seen to the data, too. */
    return is_late || wl->wl_commits == commits ? wapbl_cache_sync(wl->wl_log.jl_devvp) : 0;
}
