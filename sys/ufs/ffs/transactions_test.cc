/*
 * Programs use a volume whose mount has a journal: a model of one, which checks what it is told. It
 * keeps changed blocks in memory and writes them home when there are many.
 */
#include "kern/auth/cred.h"
#include "kern/base/printf.h"
#include "kern/sync/condvar.h"
#include "kern/test/processes.h"
#include "kern/test/programs.h"
#include "lib/libkern/minmax.h"
#include "ufs/ffs/ffs.h"
#include "ufs/ffs/mount.h"
#include "uvm/pager/buf.h"
#include "vfs/journal/journal.h"
#include "vfs/vnode/vnode_impl.h"
#include <initializer_list>

// Runs programs on a volume whose mount has a model in place of a journal, and checks that changes
// are made within transactions and that these stay small. The test exchanges three functions of
// `ffs_vfsops`, and `start_with_journal` then gives the mount `model_ops`. `begin` and `end` note
// who is inside, `add` gathers changed blocks and `release` the space given up; `flush` waits
// until nobody is inside, frees that space and writes the blocks. All of this is in the one
// `journal`, which the functions use whatever `wapbl` they get.
static constexpr int THREADS = 32, RUNS = 4000;
static constexpr int MOST_BLOCKS = 200; /* before they are written home */
static constexpr int MOST_IN_ONE = 20;  /* that a single transaction may add */
static constexpr int MOST_SPACE =
    200; /* that it may take, in KiB: files are written in such steps */

struct model_journal {
    kmutex lock; /* comes after bufcache_lock */
    kcondvar changed;
    mount *mp;
    // Linked through the buffer itself, which can therefore be in it only once; B_LOCKED tells
    // that it is.
    tailq<buf, &buf::b_journal_link> blocks;
    int count;
    // A null `who` marks a free place.
    struct {
        lwp *who;
        int added;
    } inside[THREADS];
    // Set before the wait for those inside, so that `begin` lets nobody new in and the wait comes
    // to an end.
    lwp *flushing;
    // The block counts in units of 512 bytes, the length in bytes.
    struct {
        daddr_t block;
        long length;
    } released[RUNS];
    int runs;

    std::int64_t free_space; /* of the volume, in KiB */
    int transactions, most_added, most_taken;
};

static constinit model_journal journal = {};
static constinit vfsops usual = {};

// With null it finds a free place, as `begin` does. -1 means that there is none.
static int find(const lwp *who)
{
    for (int i = 0; i < THREADS; i++)
        if (journal.inside[i].who == who)
            return i;
    return -1;
}

// Whole blocks and loose fragments together, in KiB. With 8 fragments of 2048 bytes in a block,
// 100 blocks and 5 fragments are 805 fragments or 1610 KiB. Shifting left first keeps fragments of
// 512 bytes from being lost one by one.
static std::int64_t free_space()
{
    const fs *fs = VFSTOUFS(journal.mp)->um_fs;
    return (ffs_blkstofrags(fs, fs->fs_cstotal.cs_nbfree) + fs->fs_cstotal.cs_nffree)
               << fs->fs_fshift >>
           10;
}

static bool nobody_inside()
{
    for (const auto &entry : journal.inside)
        if (entry.who)
            return false;
    return true;
}

/* Nobody may begin anything while the volume's maps change, and until all is written. */
static int flush(wapbl *, bool)
{
    {
        mutex_guard guard(journal.lock);
        // Who is inside a transaction would wait here for itself.
        KCHECK(find(curlwp) < 0);
        while (journal.flushing)
            cv_wait(&journal.changed, &journal.lock);
        journal.flushing = curlwp;
        while (!nobody_inside())
            cv_wait(&journal.changed, &journal.lock);
    }
    // The space is freed before the blocks are written, as this changes the volume's maps: their
    // blocks come in through `add`, which allows it to the thread in `flushing`, and the loop
    // below writes them too.
    while (journal.runs > 0) {
        const auto &run = journal.released[--journal.runs];
        ffs_free_released(journal.mp, run.block, run.length);
    }
    // What was given up counts as free from now on, so `end` needs a new number to compare with.
    journal.free_space = free_space();
    mutex_enter(&bufcache_lock);
    while (buf *bp = journal.blocks.first()) {
        // If the buffer couldn't be had at once, the list may have changed meanwhile, so its first
        // one is looked up again.
        if (bbusy(bp, false, 0, nullptr) != 0)
            continue;
        bremfree(bp);
        mutex_enter(&journal.lock);
        journal.blocks.remove(bp);
        journal.count--;
        mutex_exit(&journal.lock);
        // From here on `add` may take the buffer again if it is changed once more.
        bp->b_flags &= ~B_LOCKED;
        // When the write is done this function releases the buffer, as nobody here waits for it.
        bp->b_iodone = journal.mp->mnt_wapbl_op->wo_wapbl_biodone;
        mutex_exit(&bufcache_lock);
        bawrite(bp);
        mutex_enter(&bufcache_lock);
    }
    mutex_exit(&bufcache_lock);
    mutex_guard guard(journal.lock);
    journal.flushing = nullptr;
    cv_broadcast(&journal.changed);
    return 0;
}

/* What a program waits for with a file locked, all who look for that file in its folder do, too. */
static int settle(wapbl *wl)
{
    {
        mutex_guard guard(*journal.mp->mnt_vnodelock);
        // `rw_write_held` asks about the calling thread, so files that others have locked don't
        // matter.
        for (vnode &vp : journal.mp->mnt_vnodelist)
            KCHECK(!rw_write_held(&VNODE_TO_VIMPL(&vp)->vi_lock));
    }
    return flush(wl, false);
}

static int begin(wapbl *, const char *, int)
{
    // Before a place is taken, since `flush` refuses those who are inside.
    if (journal.count > MOST_BLOCKS)
        flush(nullptr, false);
    mutex_guard guard(journal.lock);
    KCHECK(find(curlwp) < 0); /* the outer one would keep the journal from being written */
    while (journal.flushing)
        cv_wait(&journal.changed, &journal.lock);
    const int free = find(nullptr);
    KCHECK(free >= 0);
    journal.inside[free] = {curlwp, 0};
    journal.transactions++;
    return 0;
}

static void end(wapbl *)
{
    mutex_guard guard(journal.lock);
    const int self = find(curlwp);
    KCHECK(self >= 0);
    journal.most_added = max(journal.most_added, journal.inside[self].added);
    journal.inside[self] = {};
    // The totals are the volume's and not a thread's, so they say something only when nobody is in
    // the middle of a change. If transactions overlap, the space counts for them together: 5000
    // KiB before and 4936 after make 64.
    if (nobody_inside()) {
        const int taken = int(journal.free_space - free_space());
        KCHECK(taken >= 0); /* what is given up is free when that is on the disk */
        journal.most_taken = max(journal.most_taken, taken);
        journal.free_space -= taken;
    }
    cv_broadcast(&journal.changed);
}

static void add(wapbl *, buf *bp)
{
    mutex_guard guard(journal.lock);
    const int self = find(curlwp);
    // A change outside of a transaction is what the test is looking for. Only the thread that
    // flushes may make one, when it frees space.
    KCHECK(self >= 0 || journal.flushing == curlwp);
    // A block that waits to be written already isn't counted again, neither for the journal nor
    // for this transaction.
    if (bp->b_flags & B_LOCKED)
        return;
    bp->b_flags |= B_LOCKED;
    journal.blocks.push_back(bp);
    journal.count++;
    if (self >= 0)
        journal.inside[self].added++;
}

static void remove(wapbl *, buf *bp)
{
    mutex_guard guard(journal.lock);
    bp->b_flags &= ~B_LOCKED;
    journal.blocks.remove(bp);
    journal.count--;
}

/* One run with those that it touches. */
static bool release(wapbl *, daddr_t block, long length)
{
    mutex_guard guard(journal.lock);
    KCHECK(find(curlwp) >= 0);
    if (journal.runs > 0) {
        auto &last = journal.released[journal.runs - 1];
        // `length >> 9` turns bytes into units of 512. If the last run is 1000 with 8192 bytes, it
        // ends at 1016: a run at 1016 goes behind it, and one at 992 with 4096 bytes goes before
        // it, which makes 992 with 12288 bytes. Only the last run is compared.
        const bool behind = last.block + (last.length >> 9) == block;
        if (behind || block + (length >> 9) == last.block) {
            last = {behind ? last.block : block, last.length + length};
            return false;
        }
    }
    KCHECK(journal.runs < RUNS);
    journal.released[journal.runs++] = {block, length};
    // True means a new entry, false that the run was joined to the last one.
    return true;
}

/* Whoever has a file locked may be waiting for the journal. */
static void may_lock_file(wapbl *)
{
    // Otherwise two could wait for each other: the file's owner for the flush to end, and the
    // flush for this transaction.
    mutex_guard guard(journal.lock);
    KCHECK(find(curlwp) < 0);
}

// Sizes of buffers and room for inodes play no part, as the model counts blocks and is never full.
static constinit const wapbl_ops model_ops = {
    .wo_wapbl_add_buf = add,
    .wo_wapbl_remove_buf = remove,
    .wo_wapbl_resize_buf = [](wapbl *, buf *, long, long) {},
    .wo_wapbl_begin = begin,
    .wo_wapbl_end = end,
    .wo_wapbl_junlock_assert = may_lock_file,
    .wo_wapbl_biodone = [](buf *bp) { brelse(bp, 0); },
    .wo_wapbl_flush = flush,
    .wo_wapbl_settle = settle,
    .wo_wapbl_release = release,
    .wo_wapbl_register_inode = [](wapbl *, ino_t, mode_t) {},
    .wo_wapbl_unregister_inode = [](wapbl *, ino_t) {},
    .wo_wapbl_has_room_for_inode = [](const wapbl *, bool) { return true; },
    .wo_wapbl_has_failed = [](wapbl *) { return false; },
};

static int mount_for_journal(mount *mp, user_ptr<const char> path, void *data, std::size_t *length)
{
    mp->mnt_flag &= ~MNT_LOG; /* it has this one */
    return usual.vfs_mount(mp, path, data, length);
}

static int start_with_journal(mount *mp, int)
{
    // What the mount has changed so far belongs to no transaction, and `add` would stop at it. It
    // goes to the disk while there is no journal yet.
    VFS_SYNC(mp, MNT_WAIT, FSCRED);
    journal.mp = mp;
    journal.free_space = free_space();
    mp->mnt_wapbl_op = &model_ops;
    // The model's address only serves to be not null, by which the file system knows that it has a
    // journal.
    mp->mnt_wapbl = reinterpret_cast<wapbl *>(&journal);
    return 0;
}

static int unmount_without_journal(mount *mp, int flags)
{
    // This flushes the journal as well, hence the two checks. The pointer must be null before the
    // usual unmount, as `ffs_write_clean` insists on a mount without a journal.
    VFS_SYNC(mp, MNT_WAIT, FSCRED);
    KCHECK_EQ(journal.count, 0);
    KCHECK_EQ(journal.runs, 0);
    mp->mnt_wapbl = nullptr;
    return usual.vfs_unmount(mp, flags);
}

KTEST(each_change_of_a_volume_belongs_to_a_transaction)
{
    journal.blocks.init();
    cv_init(&journal.changed, "journal");
    // The copy has to be made before the functions are exchanged: the model's own ones call the
    // usual ones through it, and the end of the test restores them from it.
    usual = ffs_vfsops;
    ffs_vfsops.vfs_mount = mount_for_journal;
    ffs_vfsops.vfs_start = start_with_journal;
    ffs_vfsops.vfs_unmount = unmount_without_journal;
    run_process([] {
        for (const char *name :
             {"files_on_disk", "data_on_disk", "overwriting_on_disk", "mapped_files_on_disk"}) {
            // `arguments + 3` points to the null at the end, which gives the program an empty
            // environment.
            const char *const arguments[] = {name, "1", "two words", nullptr};
            KCHECK_EQ(run_program(find_program(name), arguments, arguments + 3), 0);
            // Processes left behind could still change the volume, so all are waited for, until
            // there are none, before the numbers are looked at and set back.
            while (wait_for(P_ALL, 0).error == 0) {
            } /* what has lost its parent */
            printf("%s: %d transactions, at most %d blocks and %d KiB in one\n", name,
                   journal.transactions, journal.most_added, journal.most_taken);
            KCHECK(journal.transactions > 0);
            KCHECK(journal.most_added < MOST_IN_ONE && journal.most_taken < MOST_SPACE);
            journal.transactions = journal.most_added = journal.most_taken = 0;
        }
    });
    ffs_vfsops.vfs_mount = usual.vfs_mount;
    ffs_vfsops.vfs_start = usual.vfs_start;
    ffs_vfsops.vfs_unmount = usual.vfs_unmount;
}
