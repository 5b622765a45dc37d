/*
 * Transactions that change random blocks, until the disk fails or loses its power at one of its
 * writes. What a replay then finds has to be the volume as it was after one of them, and not before
 * the last one that was said to be safe.
 */
#include "abi/errno.h"
#include "abi/stat.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/cred.h"
#include "kern/base/printf.h"
#include "kern/test/ktest.h"
#include "kern/test/memory_disk.h"
#include "kern/test/threads.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "vfs/journal/commit.h"
#include "vfs/journal/io.h"
#include "vfs/journal/journal.h"
#include "vfs/journal/replay.h"
#include "vfs/journal/wapbl.h"
#include "vfs/mount/fstrans.h"

static constexpr int UNIT = 512, BLOCK = 2048, BLOCKS = 150, LOG_BLOCKS = 220;
static constexpr int LOG = BLOCKS * BLOCK / UNIT, SECTORS = LOG + LOG_BLOCKS;
static constexpr int COUNTERS = 16; /* the first blocks: each transaction changes one, in turn */
static constexpr int MOST = 3000, MOST_CHANGES = 5, INODES = 100;

namespace
{

/*
 * A transaction writes its number into blocks, one of the first among them. It may give one up,
 * which gets other data as soon as that is safe; and a file may lose its name, or get one.
 */
struct step {
    std::uint8_t blocks[MOST_CHANGES];
    std::uint8_t released; /* 0: none */
    std::uint8_t inode;
};

struct volume {
    memory_disk *md;
    vnode *vp;
    mount *mp;
    step *steps; /* from 1 on */
    int last, safe;
    int released_by[BLOCKS]; /* this transaction */
    bool has_data[BLOCKS];
    bool unnamed[INODES];

    volume();
    ~volume();
    volume(const volume &) = delete;
    volume &operator=(const volume &) = delete;

    bool has_power() const { return md->writes_left != 0; }
    journal_place place() const { return {vp, LOG, LOG_BLOCKS, UNIT, LOG}; }
    int start();
    void stop();
    int change();
    int flush(bool wait);
    void write_data(int block);
    void live();
    int replay();
    void verify();
};

} // namespace

/* Who has written a block: a transaction, or with `DATA` somebody else. */
static constexpr int DATA = -1;

static void fill(void *data, int block, int writer)
{
    auto *words = static_cast<int *>(data);
    for (int i = 0; i < BLOCK / 4; i += 2) {
        words[i] = block;
        words[i + 1] = writer;
    }
}

static int writer_of(const void *data, int block)
{
    auto *words = static_cast<const int *>(data);
    for (int i = 0; i < BLOCK / 4; i += 2)
        KCHECK(words[i] == block && words[i + 1] == words[1]);
    return words[1];
}

volume::volume() : md(create_memory_disk(SECTORS, UNIT)), mp(kmem_new<mount>()), unnamed{}
{
    KCHECK_EQ(bdevvp(md->number(RAW_PART), &vp), 0);
    vn_lock(vp, LK_EXCLUSIVE | LK_RETRY);
    KCHECK_EQ(VOP_OPEN(vp, FREAD | FWRITE, NOCRED), 0);
    VOP_UNLOCK(vp);
    fstrans_mount(mp);
    spec_node_setmountedfs(vp, mp);
    steps = kmem_alloc_array<step>(MOST + 1);
}

volume::~volume()
{
    spec_node_setmountedfs(vp, nullptr);
    vn_lock(vp, LK_EXCLUSIVE | LK_RETRY);
    VOP_CLOSE(vp, FREAD | FWRITE, NOCRED);
    vput(vp);
    fstrans_unmount(mp); /* and the mount with it */
    kmem_free_array(steps, MOST + 1);
    remove_memory_disk(md);
}

int volume::start()
{
    static constexpr wapbl_user user = {
        .flush = [](mount *, const wapbl_dealloc *) { return 0; },
        .is_short = [](mount *) { return false; },
        /* Blocks, space or a file may be the first of another record. */
        .each = (MOST_CHANGES + 1) * BLOCK + 3 * UNIT,
        .shared = 0,
    };
    last = safe = 0;
    for (int i = 0; i < BLOCKS; i++) {
        fill(md->bytes + i * BLOCK, i, 0);
        released_by[i] = 0;
        has_data[i] = false;
    }
    const journal_place log = place();
    mp->mnt_wapbl_op = &wapbl_journal_ops;
    const int error = wapbl_start(&mp->mnt_wapbl, mp, &log, mp->mnt_wapbl_replay, &user);
    if (wapbl_replay *wr = mp->mnt_wapbl_replay) {
        mp->mnt_wapbl_replay = nullptr;
        wapbl_replay_free(wr);
    }
    return error;
}

/* The system ends: what is in memory is lost. */
void volume::stop()
{
    if (mp->mnt_wapbl) {
        const bool flushed = wapbl_flush(mp->mnt_wapbl, true) == 0 && has_power();
        safe = flushed ? last : safe;
        KCHECK_EQ(wapbl_stop(mp->mnt_wapbl, true), 0);
    }
    mp->mnt_wapbl = nullptr;
    vn_lock(vp, LK_EXCLUSIVE | LK_RETRY);
    KCHECK_EQ(vinvalbuf(vp, 0, NOCRED, curlwp, false, 0), 0);
    VOP_UNLOCK(vp);
}

static void write_block(vnode *vp, int block, int writer)
{
    buf *bp;
    KCHECK_EQ(bread(vp, block * BLOCK / UNIT, BLOCK, B_MODIFY, &bp), 0);
    fill(bp->b_data, block, writer);
    bdwrite(bp);
}

int volume::change()
{
    journal_transaction transaction(mp);
    if (transaction.error())
        return transaction.error();
    const int number = ++last;
    step &now = steps[number] = {};
    auto random_block = [] { return int(COUNTERS + 1 + ktest_random() % (BLOCKS - COUNTERS - 1)); };
    write_block(vp, 1 + number % COUNTERS, number);
    for (std::uint8_t &changed : now.blocks) {
        const int block = random_block();
        if (released_by[block] || ktest_random() % 3 == 0)
            continue;
        write_block(vp, block, number);
        changed = std::uint8_t(block);
    }
    if (const int block = random_block(); ktest_random() % 8 == 0 && !released_by[block]) {
        binvalbuf(vp, block * BLOCK / UNIT);
        mp->mnt_wapbl_op->wo_wapbl_release(mp->mnt_wapbl, block * BLOCK / UNIT, BLOCK);
        released_by[block] = number;
        now.released = std::uint8_t(block);
    }
    now.inode = std::uint8_t(ktest_random() % INODES);
    bool &is_unnamed = unnamed[now.inode];
    is_unnamed = !is_unnamed;
    if (is_unnamed)
        mp->mnt_wapbl_op->wo_wapbl_register_inode(mp->mnt_wapbl, now.inode, S_IFREG);
    else
        mp->mnt_wapbl_op->wo_wapbl_unregister_inode(mp->mnt_wapbl, now.inode);
    return 0;
}

int volume::flush(bool wait)
{
    const int error = journal_flush(mp, wait);
    if (error == 0 && has_power())
        safe = last;
    return error;
}

/* Nobody in the file system has the block any more, so another file gets it. */
void volume::write_data(int block)
{
    if (released_by[block] == 0 || released_by[block] > safe || has_data[block])
        return;
    auto *data = kmem_alloc_array<std::uint8_t>(BLOCK);
    fill(data, block, DATA);
    const int error = wapbl_write(data, BLOCK, vp, block * BLOCK / UNIT);
    has_data[block] = error == 0 && has_power();
    kmem_free_array(data, BLOCK);
}

void volume::live()
{
    while (last < MOST && has_power()) {
        if (change())
            break;
        if (ktest_random() % 10 == 0 && flush(ktest_random() % 4 == 0))
            break;
        write_data(int(ktest_random() % BLOCKS));
    }
}

int volume::replay()
{
    const journal_place log = place();
    wapbl_replay *wr;
    KCHECK_EQ(wapbl_replay_start(&wr, &log), 0);
    const int error = wapbl_replay_write(wr, vp);
    wapbl_replay_stop(wr);
    if (error || !has_power())
        wapbl_replay_free(wr);
    else
        mp->mnt_wapbl_replay = wr;
    return error;
}

void volume::verify()
{
    int newest = 0;
    for (int i = 1; i <= COUNTERS; i++)
        newest = max(newest, writer_of(md->bytes + i * BLOCK, i));
    KCHECK(newest >= safe && newest <= last);
    int writers[BLOCKS] = {};
    bool released[BLOCKS] = {};
    for (int i = 1; i <= newest; i++) {
        for (int block : steps[i].blocks)
            writers[block] = i;
        released[steps[i].released] = true;
    }
    for (int block = COUNTERS + 1; block < BLOCKS; block++) {
        const int found = writer_of(md->bytes + block * BLOCK, block);
        if (has_data[block])
            KCHECK_EQ(found, DATA);
        else if (!released[block])
            KCHECK_EQ(found, writers[block]);
    }

    for (int i = last; i > newest; i--)
        unnamed[steps[i].inode] = !unnamed[steps[i].inode];
    int count = 0;
    for (bool is_unnamed : unnamed)
        count += is_unnamed;
    const wapbl_replay *wr = mp->mnt_wapbl_replay;
    KCHECK_EQ(wr->wr_inodescnt, count);
    for (int i = 0; i < wr->wr_inodescnt; i++)
        KCHECK(unnamed[wr->wr_inodes[i].wr_inumber]);
}

/* Blocks get home a while after their commit, or when the log is full. */
class slow_homes
{
public:
    explicit slow_homes(memory_disk *md) : md_(md)
    {
        md->holds_async = true;
        threads_.start(let_go, this);
    }
    ~slow_homes() { md_->holds_async = false; }

private:
    static void let_go(void *self)
    {
        memory_disk *md = static_cast<slow_homes *>(self)->md_;
        while (md->holds_async) {
            kpause("test", false, int(1 + ktest_random() % 20), nullptr);
            md->let_go();
        }
        kthread_exit(0);
    }

    memory_disk *md_;
    test_threads threads_;
};

/* After each of its writes the disk fails once, or for good; and once more during the replay. */
static void end_everywhere(bool power_fails)
{
    volume volume;
    slow_homes homes(volume.md);
    KREQUIRE(volume.start() == 0);
    for (int writes = 250; writes-- > 0;) {
        volume.md->power_fails = power_fails;
        volume.md->writes_left = writes;
        volume.live();
        volume.stop();
        volume.md->writes_left = int(ktest_random() % 20);
        volume.replay();
        volume.md->writes_left = -1;
        if (!volume.mp->mnt_wapbl_replay)
            KCHECK_EQ(volume.replay(), 0);
        volume.verify();
        KREQUIRE(volume.start() == 0);
    }
    volume.stop();
}

KTEST(a_power_cut_leaves_whole_transactions)
{
    end_everywhere(true);
}

KTEST(a_write_that_fails_ends_the_journal_and_loses_no_commit)
{
    end_everywhere(false);
}

/* What lies together is released as one run, as long as a record can tell its length. */
KTEST(a_replay_knows_how_much_space_was_given_up)
{
    constexpr long length = 1 << 30;
    constexpr int count = 5;
    volume volume;
    KREQUIRE(volume.start() == 0);
    journal_place log = volume.place();
    log.volume_end = SECTORS + count * (length / DEV_BSIZE);
    {
        journal_transaction transaction(volume.mp);
        write_block(volume.vp, 1, 1);
        for (daddr_t block = SECTORS; block < log.volume_end; block += length / DEV_BSIZE)
            volume.mp->mnt_wapbl_op->wo_wapbl_release(volume.mp->mnt_wapbl, block, length);
    }
    KCHECK_EQ(journal_flush(volume.mp, false), 0);
    wapbl_replay *wr = nullptr;
    KCHECK_EQ(wapbl_replay_start(&wr, &log), 0);
    if (wr) {
        wapbl_replay_stop(wr);
        wapbl_replay_free(wr);
    }
    volume.stop();
}

/* Also where there are more of them than there may be: a replay has found them. */
KTEST(files_without_a_name_leave_room_for_changes)
{
    constexpr int many = 3600;
    volume volume;
    KREQUIRE(volume.start() == 0);
    wapbl *wl = volume.mp->mnt_wapbl;
    int count = 0;
    for (; count < many; count++) {
        if (!wapbl_has_room_for_inode(wl, true))
            break;
        wapbl_register_inode(wl, ino_t(INODES + count), S_IFREG);
    }
    KCHECK(count < many && !wapbl_has_room_for_inode(wl, false));
    for (; count < many; count++)
        wapbl_register_inode(wl, ino_t(INODES + count), S_IFREG);
    for (int i = 0; i < 20; i++) {
        KCHECK_EQ(volume.change(), 0);
        KCHECK_EQ(volume.flush(false), 0);
    }
    /* Those that go after a failure do so while a commit may be reading the list. */
    const int listed = wl->wl_inohashcnt;
    wapbl_fail(wl, EIO);
    wapbl_unregister_inode(wl, INODES);
    KCHECK_EQ(wl->wl_inohashcnt, listed);
    /* Nor may anything be written that builds on what is missing on the disk now. */
    static std::uint8_t data[UNIT];
    KCHECK_EQ(wapbl_write(data, UNIT, volume.vp, 0), EIO);
    volume.stop();
}

static int printed_blocks, printed_inodes;

static void count_printed(const char *format, ...)
{
    printed_blocks += strncmp(format, " %p", 3) == 0;
    printed_inodes += strncmp(format, " %llu/", 6) == 0;
}

KTEST(the_debugger_sees_what_the_next_commit_has)
{
    volume volume;
    KREQUIRE(volume.start() == 0);
    KCHECK_EQ(volume.change(), 0);
    const wapbl *wl = volume.mp->mnt_wapbl;
    printed_blocks = printed_inodes = 0;
    wapbl_print(volume.mp->mnt_wapbl, 1, count_printed);
    KCHECK_EQ(printed_blocks, wl->wl_bufcount + wl->wl_log.jl_count);
    KCHECK_EQ(printed_inodes, wl->wl_inohashcnt);
    volume.stop();
}

/* Those who wait while the disk is busy with a commit have one in common afterwards. */
KTEST(waiting_threads_share_a_commit)
{
    constexpr int THREADS = 4; /* whose changes fit into one */
    volume volume;
    KREQUIRE(volume.start() == 0);
    const journal_log &log = volume.mp->mnt_wapbl->wl_log;
    const std::uint64_t commits = log.jl_commits.ev_count, syncs = log.jl_syncs.ev_count;
    volume.md->holds = true;
    {
        test_threads threads;
        for (int i = 0; i < THREADS; i++)
            threads.start(
                [](void *argument) {
                    auto *volume = static_cast<struct volume *>(argument);
                    KCHECK_EQ(volume->change(), 0);
                    KCHECK_EQ(journal_flush(volume->mp, false), 0);
                    kthread_exit(0);
                },
                &volume);
        KCHECK(wait_until([&] { return !volume.md->held.empty(); }));
        for (int i = 0; i < 20; i++)
            kpause("test", false, 1, nullptr);
        volume.md->holds = false;
        volume.md->let_go();
    }
    KCHECK_EQ(volume.last, THREADS);
    KCHECK(log.jl_commits.ev_count - commits <= 2);
    KCHECK_EQ(log.jl_syncs.ev_count - syncs, 2 * (log.jl_commits.ev_count - commits));
    volume.stop();
}

/* By then the disk's cache may have been emptied for the last time. */
KTEST(a_commit_that_runs_already_is_not_enough_for_new_data)
{
    volume volume;
    KREQUIRE(volume.start() == 0);
    KCHECK_EQ(volume.change(), 0);
    memory_disk *md = volume.md;
    const int last = md->held_flush = md->flushed + 2;
    {
        test_threads threads;
        threads.start(
            [](void *journal) {
                KCHECK_EQ(wapbl_flush(static_cast<wapbl *>(journal), false), 0);
                kthread_exit(0);
            },
            volume.mp->mnt_wapbl);
        KCHECK(wait_until([=] { return md->flushed == last; }));
        threads.start(
            [](void *journal) {
                KCHECK_EQ(wapbl_settle(static_cast<wapbl *>(journal)), 0);
                kthread_exit(0);
            },
            volume.mp->mnt_wapbl);
        kpause("test", false, 2, nullptr);
        md->held_flush = 0;
    }
    KCHECK_EQ(md->flushed, last + 1);
    volume.stop();
}

/* Nor for changes that were made when it had just ended, before those who waited for it knew. */
KTEST(a_change_right_after_a_commit_is_in_the_next_one)
{
    volume volume;
    KREQUIRE(volume.start() == 0);
    KCHECK_EQ(volume.change(), 0);
    volume.md->holds = true;
    {
        test_threads threads;
        threads.start(
            [](void *journal) {
                KCHECK_EQ(wapbl_flush(static_cast<wapbl *>(journal), false), 0);
                kthread_exit(0);
            },
            volume.mp->mnt_wapbl);
        KCHECK(wait_until([&] { return !volume.md->held.empty(); }));
        mutex_held_elsewhere news(volume.mp->mnt_wapbl->wl_rounds.ro_lock);
        threads.start(
            [](void *argument) {
                auto *volume = static_cast<struct volume *>(argument);
                const journal_log &log = volume->mp->mnt_wapbl->wl_log;
                KCHECK_EQ(volume->change(), 0);
                const std::uint64_t commits = log.jl_commits.ev_count;
                KCHECK_EQ(wapbl_settle(volume->mp->mnt_wapbl), 0);
                KCHECK(log.jl_commits.ev_count > commits);
                kthread_exit(0);
            },
            &volume, PRI_KTHREAD + 1);
        kpause("test", false, 2, nullptr);
        volume.md->holds = false;
        volume.md->let_go();
        kpause("test", false, 2, nullptr);
        news.release();
    }
    volume.stop();
}
