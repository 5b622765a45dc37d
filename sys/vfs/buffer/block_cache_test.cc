/* Which blocks stay in memory, and that no change of one is lost. */
#include "abi/errno.h"
#include "io/descriptor/open_flags.h"
#include "kern/test/ktest.h"
#include "kern/test/memory_disk.h"
#include "kern/test/threads.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"
#include "lib/libkern/string.h"
#include "vfs/buffer/buf_impl.h"
#include "vfs/mount/fstrans.h"
#include "vfs/mount/mount.h"
#include "vfs/vnode/losses.h"
#include "vfs/vnode/spec.h"
#include <utility>

// Tests the buffer cache against a memory disk, whose counters and bytes show what really reached
// the device. A test opens the disk as a block device, reads or changes blocks through bread() or
// getblk() and the calls that give them back, and then compares transfers, chain lengths or
// contents. Several shrink the cache through the global water marks, which they must put back for
// the tests that follow. Where delayed writes are left to the close, the disk is looked at only
// after it.
static constexpr int BLOCK = 4096;

static void use_block(vnode *vp, int block)
{
    buf *bp;
    KREQUIRE(bread(vp, block * (BLOCK / DEV_BSIZE), BLOCK, 0, &bp) == 0);
    brelse(bp, 0);
}

KTEST(a_block_in_use_stays_while_others_pass_through)
{
    constexpr int blocks = 64, room = 16;
    memory_disk *md = create_memory_disk(blocks * BLOCK / DEV_BSIZE, DEV_BSIZE);
    vnode *vp;
    KREQUIRE(vn_bdev_open(md->number(RAW_PART), &vp, curlwp) == 0);
    for (int i = 0; i < room; i++)
        use_block(vp, i);

    /* From here on, each block that comes takes the place of another one. */
    const unsigned high = std::exchange(bufmem_hiwater, bufmem);
    const unsigned low = std::exchange(bufmem_lowater, bufmem / 8);
    for (int i = room; i < blocks; i++) {
        const int transfers = md->started;
        // Used again in every round, block 0 must not cost a transfer, while block i, new each
        // time, costs exactly one.
        use_block(vp, 0);
        KCHECK_EQ(md->started, transfers);
        use_block(vp, i);
        KCHECK_EQ(md->started, transfers + 1);
    }
    const int transfers = md->started;
    // Block 1 was used once and then passed by 48 newcomers, so it must be gone and is read again.
    use_block(vp, 1);
    KCHECK_EQ(md->started, transfers + 1);
    bufmem_hiwater = high;
    bufmem_lowater = low;
    KCHECK_EQ(vn_close(vp, FREAD | FWRITE, curlwp->l_cred), 0);
    remove_memory_disk(md);
}

static unsigned blocks_on_chains()
{
    unsigned count = 0;
    for (unsigned i = 0; i < buf_hash_size(); i++)
        count += buf_hash_chain_length(i);
    return count;
}

KTEST(blocks_that_are_gone_are_in_nobody_s_way)
{
    constexpr int blocks = 64;
    memory_disk *md = create_memory_disk(blocks * BLOCK / DEV_BSIZE, DEV_BSIZE);
    vnode *vp;
    KREQUIRE(vn_bdev_open(md->number(RAW_PART), &vp, curlwp) == 0);
    const unsigned before = blocks_on_chains();
    for (int i = 0; i < blocks; i++)
        use_block(vp, i);
    KCHECK(blocks_on_chains() > before);
    for (int i = 0; i < blocks; i++)
        binvalbuf(vp, i * (BLOCK / DEV_BSIZE));
    KCHECK(blocks_on_chains() <= before);
    KCHECK_EQ(vn_close(vp, FREAD | FWRITE, curlwp->l_cred), 0);
    remove_memory_disk(md);
}

static void empty_cache()
{
    // The low mark is out of the way while the loop drains until buf_drain() frees nothing more.
    const unsigned low = std::exchange(bufmem_lowater, 0);
    mutex_guard guard(bufcache_lock);
    while (buf_drain(BLOCK) > 0)
        ;
    bufmem_lowater = low;
}

/* Or it would wait for itself, and with a signal pending without a pause in which others run. */
KTEST(who_has_all_blocks_of_a_full_cache_gets_another)
{
    constexpr int blocks = 4;
    memory_disk *md = create_memory_disk(blocks * BLOCK / DEV_BSIZE, DEV_BSIZE);
    vnode *vp;
    buf *held[blocks];
    KREQUIRE(vn_bdev_open(md->number(RAW_PART), &vp, curlwp) == 0);
    empty_cache();
    // Marks of 0 make the cache count as full from the first block on, and since the blocks read
    // here stay held, none of them can be given up for the next.
    const unsigned high = std::exchange(bufmem_hiwater, 0);
    const unsigned low = std::exchange(bufmem_lowater, 0);
    for (int i = 0; i < blocks - 1; i++)
        KREQUIRE(bread(vp, i * (BLOCK / DEV_BSIZE), BLOCK, 0, &held[i]) == 0);
    const unsigned start = getticks();
    // With PCATCH below, this stands for the pending signal; getblk() must still return a block,
    // and within a quarter of a second.
    curlwp->l_flag |= LW_CANCELLED;
    held[blocks - 1] = getblk(vp, (blocks - 1) * (BLOCK / DEV_BSIZE), BLOCK, PCATCH, 0);
    KREQUIRE(held[blocks - 1]);
    KCHECK(getticks() - start < unsigned(hz) / 4);
    for (buf *bp : held)
        brelse(bp, 0);
    bufmem_hiwater = high;
    bufmem_lowater = low;
    KCHECK_EQ(vn_close(vp, FREAD | FWRITE, curlwp->l_cred), 0);
    remove_memory_disk(md);
}

/* Its place is wanted, but the disk does not take what has changed. Another block has to go. */
KTEST(a_change_that_fails_to_be_written_stays_in_a_full_cache)
{
    constexpr int blocks = 3;
    memory_disk *md = create_memory_disk(blocks * BLOCK / DEV_BSIZE, DEV_BSIZE);
    vnode *vp;
    buf *bp;
    KREQUIRE(vn_bdev_open(md->number(RAW_PART), &vp, curlwp) == 0);
    empty_cache();
    KREQUIRE(bread(vp, 0, BLOCK, B_MODIFY, &bp) == 0);
    memset(bp->b_data, 7, BLOCK);
    bdwrite(bp);
    // Read after block 0 was changed, so the changed block is the older one and block 1 is the
    // clean one that can go instead.
    use_block(vp, 1);

    const unsigned high = std::exchange(bufmem_hiwater, 0);
    const unsigned low = std::exchange(bufmem_lowater, 0);
    // Only the first sector fails, so block 2 can be read while block 0 cannot be written. At -1
    // no sector fails, and the close writes the sevens.
    md->bad_sector = 0;
    use_block(vp, 2);
    md->bad_sector = -1;
    bufmem_hiwater = high;
    bufmem_lowater = low;
    KCHECK_EQ(vn_close(vp, FREAD | FWRITE, curlwp->l_cred), 0);
    KCHECK_EQ(md->bytes[0], 7);
    remove_memory_disk(md);
}

KTEST(only_a_change_that_is_given_up_is_told_later)
{
    memory_disk *md = create_memory_disk(BLOCK / DEV_BSIZE, DEV_BSIZE);
    vnode *vp;
    buf *bp;
    KREQUIRE(vn_bdev_open(md->number(RAW_PART), &vp, curlwp) == 0);
    for (int failures = 1; failures <= 4; failures++) {
        KREQUIRE(bread(vp, 0, BLOCK, B_MODIFY, &bp) == 0);
        memset(bp->b_data, failures, BLOCK);
        bdwrite(bp);
        md->bad_sector = 0;
        vn_lock(vp, LK_EXCLUSIVE | LK_RETRY);
        // Each pass makes one write of the block fail. After up to three the change stays in
        // memory; the fourth failure gives it up.
        for (int i = 0; i < failures; i++)
            VOP_FSYNC(vp, curlwp->l_cred, 0, 0, 0);
        md->bad_sector = -1;
        const bool is_lost = failures == 4;
        // Returns 0 even in the fourth round, where nothing is left to write; vn_take_loss()
        // reports the EIO instead, and the disk still has the 3 of the round before.
        KCHECK_EQ(VOP_FSYNC(vp, curlwp->l_cred, FSYNC_WAIT, 0, 0), 0);
        VOP_UNLOCK(vp);
        KCHECK_EQ(vn_take_loss(vp), is_lost ? EIO : 0);
        KCHECK_EQ(md->bytes[0], is_lost ? 3 : failures);
    }
    KCHECK_EQ(vn_close(vp, FREAD | FWRITE, curlwp->l_cred), 0);
    remove_memory_disk(md);
}

namespace
{

/* Counters, one in each block of a disk, and how far they must have come. */
struct counted_blocks {
    static constexpr int BLOCKS = 3, STEPS = 400;
    vnode *vp;
    unsigned expected[BLOCKS];
};

} // namespace

/* A block is changed in one of the ways that there are, some of which let others run. */
static void count_at_random(void *argument)
{
    auto *counted = static_cast<counted_blocks *>(argument);
    for (int i = 0; i < counted_blocks::STEPS; i++) {
        const unsigned block = ktest_random() % counted_blocks::BLOCKS, way = ktest_random() % 16;
        const daddr_t number = block * (BLOCK / DEV_BSIZE);
        buf *bp;
        KREQUIRE(bread(counted->vp, number, BLOCK, B_MODIFY, &bp) == 0);
        // No lock is needed: whoever has the block from bread() is alone with it until it is
        // written or put off.
        counted->expected[block]++;
        // volatile keeps the read before yield() and the write after it. If another thread got the
        // block in between, its step would be overwritten and the final comparison would fail.
        volatile unsigned &counter = *static_cast<unsigned *>(bp->b_data);
        const unsigned before = counter;
        if (way >= 10)
            yield();
        counter = before + 1;
        // Ways 0 and 8 write at once, 10 to 15 have yielded before and put the write off, and the
        // rest put it off without a pause.
        if (way % 8 == 0)
            KCHECK_EQ(bwrite(bp), 0);
        else
            bdwrite(bp);
    }
    kthread_exit(0);
}

KTEST(threads_that_change_the_same_blocks_lose_nothing)
{
    memory_disk *md =
        create_memory_disk(counted_blocks::BLOCKS * BLOCK / DEV_BSIZE, std::uint32_t{DEV_BSIZE});
    counted_blocks counted = {};
    KREQUIRE(vn_bdev_open(md->number(RAW_PART), &counted.vp, curlwp) == 0);
    spec_node_setmountedfs(counted.vp, dead_rootmount);
    {
        test_threads threads;
        for (int i = 0; i < 4; i++)
            threads.start(count_at_random, &counted);
    }
    spec_node_setmountedfs(counted.vp, nullptr);
    KCHECK_EQ(vn_close(counted.vp, FREAD | FWRITE, curlwp->l_cred), 0);
    for (int i = 0; i < counted_blocks::BLOCKS; i++)
        KCHECK_EQ(*reinterpret_cast<unsigned *>(md->bytes + i * BLOCK), counted.expected[i]);
    remove_memory_disk(md);
}

/* Of a changed block, nothing is lost when somebody asks for less of it. */
KTEST(a_changed_block_keeps_its_end)
{
    memory_disk *md = create_memory_disk(BLOCK / DEV_BSIZE, std::uint32_t{DEV_BSIZE});
    vnode *vp;
    buf *bp;
    KREQUIRE(vn_bdev_open(md->number(RAW_PART), &vp, curlwp) == 0);
    for (const int size : {BLOCK, BLOCK / 2}) {
        KREQUIRE(bread(vp, 0, size, B_MODIFY, &bp) == 0);
        // First 4 in all 4096 bytes, then 2 in the first 2048, when the first change may still be
        // only in memory. So byte 0 must be 2 and the last byte 4.
        memset(bp->b_data, size / 1024, size);
        bdwrite(bp);
    }
    KREQUIRE(bread(vp, 0, BLOCK, 0, &bp) == 0);
    KCHECK_EQ(static_cast<char *>(bp->b_data)[0], BLOCK / 2 / 1024);
    KCHECK_EQ(static_cast<char *>(bp->b_data)[BLOCK - 1], BLOCK / 1024);
    brelse(bp, 0);

    /* And who has it written out knows that it is on the disk, not in a cache there. */
    const int flushed = md->flushed;
    KCHECK_EQ(VOP_FSYNC(vp, curlwp->l_cred, FSYNC_WAIT | FSYNC_CACHE, 0, 0), 0);
    KCHECK(md->bytes[0] == BLOCK / 2 / 1024 && md->flushed > flushed);
    KCHECK_EQ(vn_close(vp, FREAD | FWRITE, curlwp->l_cred), 0);
    remove_memory_disk(md);
}

static constinit int turns = 0;

/* At every moment, one of the blocks is in use. */
static void use_in_turn(void *device)
{
    auto *vp = static_cast<vnode *>(device);
    buf *held, *next;
    KREQUIRE(bread(vp, 0, BLOCK, 0, &held) == 0);
    for (turns = 1; turns < 100; turns++) {
        // The next block is taken before the last is let go. turns % 3 gives 1, 2, 0, 1 and so on,
        // never the one in hand, so the thread does not wait for itself.
        KREQUIRE(bread(vp, turns % 3 * (BLOCK / DEV_BSIZE), BLOCK, 0, &next) == 0);
        brelse(std::exchange(held, next), 0);
        kpause("use", false, 1, nullptr);
    }
    brelse(held, 0);
    kthread_exit(0);
}

KTEST(who_waits_for_all_blocks_waits_for_each_once)
{
    memory_disk *md = create_memory_disk(3 * BLOCK / DEV_BSIZE, std::uint32_t{DEV_BSIZE});
    vnode *vp;
    KREQUIRE(vn_bdev_open(md->number(RAW_PART), &vp, curlwp) == 0);
    turns = 0;
    {
        test_threads threads;
        threads.start(use_in_turn, vp);
        KCHECK(wait_until([] { return turns > 0; }));
        vn_wait_for_blocks(vp);
        // A wait until no block is in use would last to the end, at 100 turns.
        KCHECK(turns < 20);
    }
    KCHECK_EQ(vn_close(vp, FREAD | FWRITE, curlwp->l_cred), 0);
    remove_memory_disk(md);
}

static constinit volatile bool written = false;

static void write_block(void *block)
{
    bawrite(static_cast<buf *>(block));
    // Set after bawrite() returns, so the test sees whether the call got through while the file
    // system was suspended.
    written = true;
    kthread_exit(0);
}

/* Whoever takes a device away suspends that file system, and waits for what is being written. */
KTEST(a_device_is_written_while_the_file_system_of_its_node_stands_still)
{
    memory_disk *md = create_memory_disk(BLOCK / DEV_BSIZE, std::uint32_t{DEV_BSIZE});
    mount *const root = rootvnode->v_mount;
    vnode *vp;
    KREQUIRE(vn_bdev_open(md->number(RAW_PART), &vp, curlwp) == 0);
    mount *const none = std::exchange(vp->v_mount, root);
    buf *bp = getblk(vp, 0, BLOCK, 0, 0);
    memset(bp->b_data, 7, BLOCK);
    {
        test_threads threads;
        KREQUIRE(vfs_suspend_surely(root) == 0);
        threads.start(write_block, bp);
        KCHECK(wait_until([] { return written; }));
        vfs_resume(root);
    }
    vp->v_mount = none;
    KCHECK_EQ(vn_close(vp, FREAD | FWRITE, curlwp->l_cred), 0);
    KCHECK_EQ(md->bytes[BLOCK - 1], 7);
    remove_memory_disk(md);
}
