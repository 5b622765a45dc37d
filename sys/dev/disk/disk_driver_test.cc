/*
 * Runs the common disk code against a disk kept in memory and checks how transfers are cut at the
 * end of a partition, the protection of the label, the order of the queue, completions that send
 * more, and the size of swap space. Each test makes its own disk, opens all of it to get a label
 * into memory, writes partitions straight into that label, and closes the disk before it is
 * removed.
 */
#include "abi/errno.h"
#include "abi/stat.h"
#include "dev/switch/devsw.h"
#include "dev/tree/iostat.h"
#include "io/descriptor/open_flags.h"
#include "kern/base/system.h"
#include "kern/test/ktest.h"
#include "kern/test/memory_disk.h"
#include "lib/libkern/string.h"
#include <initializer_list>

static constexpr int BLOCK = 512;

// The first open reads the label and would overwrite an entry made earlier. The raw partition then
// stays open, so that no last close drops the label; the entry is in memory only.
static void open_with_partition(memory_disk *md, std::uint32_t offset, std::uint32_t size)
{
    KCHECK_EQ(bdev_open(md->number(RAW_PART), FREAD | FWRITE, S_IFBLK, curlwp), 0);
    md->dk.sc_dkdev.dk_label->d_partitions[0] = {
        .p_size = size, .p_offset = offset, .p_fstype = FS_FFS};
}

static void close_and_remove(memory_disk *md)
{
    KCHECK_EQ(bdev_close(md->number(RAW_PART), FREAD | FWRITE, S_IFBLK, curlwp), 0);
    remove_memory_disk(md);
}

/* Every transfer of a partition: all of it, a part at the end, nothing, or an error. */
KTEST(transfers_stay_in_their_partition)
{
    static std::uint8_t data[24 * BLOCK];
    for (const std::uint32_t secsize : {256u, 512u, 4096u}) {
        memory_disk *md = create_memory_disk(100, secsize);
        const int unit = int(secsize) < BLOCK ? 1 : int(secsize) / BLOCK; /* blocks in a sector */
        const auto blocks = [&](int sectors) { return sectors * int(secsize) / BLOCK; };
        open_with_partition(md, 20, 30);
        if (secsize < 512) {
            /* Such disks have no labels. */
            KCHECK_EQ(transfer(md, 0, B_READ, 0, data, BLOCK), -EINVAL);
            // 100 sectors of 256 bytes are 50 blocks, so block 49 is the last: of two blocks asked
            // for, one is read.
            KCHECK_EQ(transfer(md, RAW_PART, B_READ, 49, data, 2 * BLOCK), BLOCK);
            close_and_remove(md);
            continue;
        }
        for (int round = 0; round < 400; round++) {
            // Whole sectors, from 2 before the partition to 7 beyond its 30. With sectors of 4096
            // bytes, unit is 8 and start runs from -16 to 296.
            const int start = int(ktest_random() % 40) * unit - 2 * unit;
            const int count = int(ktest_random() % unsigned(24 / unit + 1)) * unit;
            const int rest = blocks(30) - start;
            // With 512-byte sectors, start 28 and count 5 leave a rest of 2, so 1024 bytes are
            // done. At start 30 the rest is 0: nothing is done, without an error. From 31 on, a
            // count above 0 is an error.
            const int wanted = start < 0 || (count > 0 && rest < 0) ? -EINVAL
                               : count < rest                       ? count * BLOCK
                                                                    : rest * BLOCK;
            const auto value = std::uint8_t(ktest_random());
            memset(data, value, sizeof(data));
            // No byte of the disk equals value before the write, so a block that begins with it
            // afterwards was written.
            memset(md->bytes, ~value, md->size);
            const int done = transfer(md, 0, 0, start, data, count * BLOCK);
            // An empty transfer beyond the end is no error, though wanted is negative there.
            KCHECK_EQ(done, count == 0 && start >= 0 ? 0 : wanted);
            int changed = 0;
            for (std::size_t i = 0; i < md->size; i += BLOCK)
                changed += md->bytes[i] == value;
            KCHECK_EQ(changed * BLOCK, done > 0 ? done : 0);
            if (done > 0)
                KCHECK_EQ(md->bytes[std::size_t(blocks(20) + start) * BLOCK], value);
        }
        if (unit > 1) {
            KCHECK_EQ(transfer(md, RAW_PART, B_READ, 0, data, BLOCK), -EINVAL);
            KCHECK_EQ(transfer(md, RAW_PART, 0, 1, data, int(secsize)), -EINVAL);
        }
        close_and_remove(md);
    }
}

KTEST(the_label_is_protected)
{
    static std::uint8_t data[2 * BLOCK];
    memory_disk *md = create_memory_disk(100, 512);
    open_with_partition(md, 0, 100);
    int on = 1;
    // Two blocks from 0 are refused, while block 1 alone is written below: it is block 0 that is
    // protected.
    KCHECK_EQ(transfer(md, 0, 0, 0, data, 2 * BLOCK), -EROFS);
    KCHECK_EQ(transfer(md, 0, B_READ, 0, data, 2 * BLOCK), 2 * BLOCK);
    KCHECK_EQ(transfer(md, 0, 0, 1, data, BLOCK), BLOCK);
    KCHECK_EQ(bdev_ioctl(md->number(0), DIO_LABELWRITABLE, &on, FREAD, curlwp), EBADF);
    KCHECK_EQ(bdev_ioctl(md->number(0), DIO_LABELWRITABLE, &on, FWRITE, curlwp), 0);
    KCHECK_EQ(transfer(md, 0, 0, 0, data, 2 * BLOCK), 2 * BLOCK);
    close_and_remove(md);
}

// Hands the driver a read of one block without waiting for it. Without done, the caller waits and
// frees the buffer. With it, done frees the buffer, perhaps before this returns, so the result
// must not be used then.
static buf *send(memory_disk *md, daddr_t block, void *data, void (*done)(buf *) = nullptr)
{
    buf *bp = getiobuf(nullptr, true);
    bp->b_dev = md->number(RAW_PART);
    bp->b_cflags |= BC_BUSY;
    bp->b_flags = B_READ;
    bp->b_blkno = block;
    bp->b_data = data;
    bp->b_bcount = bp->b_bufsize = BLOCK;
    bp->b_iodone = done;
    bp->b_fsprivate = md;
    md->dk.sc_dkdev.dk_driver->d_strategy(bp);
    return bp;
}

/* A busy driver gets the same transfer again, before any other; a new strategy sorts the rest. */
KTEST(a_refused_transfer_is_the_next_one)
{
    static std::uint8_t data[BLOCK];
    memory_disk *md = create_memory_disk(100, 512);
    open_with_partition(md, 0, 100);
    const io_stats *stats = md->dk.sc_dkdev.dk_stats;
    md->started = 0;
    md->refusals = 1000;
    buf *sent[5];
    for (int i = 0; const int block : {50, 70, 10, 60, 20})
        sent[i++] = send(md, block, data);
    KCHECK_EQ(stats->io_wait, 5);
    KCHECK_EQ(stats->io_busy, 0);

    disk_strategy strategy = {.name = "disksort", .args = 1, .argslen = 0};
    KCHECK_EQ(bdev_ioctl(md->number(2), DIO_SETSTRATEGY, &strategy, FWRITE, curlwp), EINVAL);
    strategy.args = 0;
    KCHECK_EQ(bdev_ioctl(md->number(2), DIO_SETSTRATEGY, &strategy, FWRITE, curlwp), 0);
    KCHECK_EQ(bdev_ioctl(md->number(2), DIO_GETSTRATEGY, &strategy, FREAD, curlwp), 0);
    KCHECK(strcmp(strategy.name, "disksort") == 0);

    md->refusals = 0;
    dk_start(&md->dk, nullptr);
    // Block 50 was refused and keeps its place. The sorted queue goes upwards from there, to 60
    // and 70, then starts again at the lowest, 10 and 20.
    static constexpr daddr_t wanted[] = {50, 60, 70, 10, 20};
    for (int i = 0; i < 5; i++) {
        KCHECK_EQ(md->order[i], wanted[i]);
        KCHECK_EQ(biowait(sent[i]), 0);
        putiobuf(sent[i]);
    }
    KCHECK_EQ(stats->io_wait + stats->io_busy, 0);
    close_and_remove(md);
}

/* Whoever is told of the end of a transfer may have the next one ready. */
KTEST(the_end_of_a_transfer_may_start_another)
{
    static std::uint8_t data[BLOCK];
    static int ended, failed;
    ended = failed = 0;
    memory_disk *md = create_memory_disk(100, 512);
    open_with_partition(md, 0, 100);
    static void (*again)(buf *) = [](buf *bp) {
        ended++;
        failed += bp->b_error != 0;
        // Already counted up, ended is also the next block: 0 to 9 are read, and the failure of
        // block 3 does not break the chain.
        if (ended < 10)
            send(static_cast<memory_disk *>(bp->b_fsprivate), ended, data, again);
        putiobuf(bp);
    };
    md->bad_sector = 3;
    send(md, 0, data, again);
    KCHECK_EQ(ended, 10);
    KCHECK_EQ(failed, 1);

    /* The same while the disk goes. */
    md->refusals = 1000;
    // Block 0 waits until dk_drain() fails it; ended becomes 9 and block 9 is sent. The same drain
    // has to fail that one too, which makes 3 failures in all.
    ended = 8;
    send(md, 0, data, again);
    dk_drain(&md->dk);
    KCHECK_EQ(ended, 10);
    KCHECK_EQ(failed, 3);
    close_and_remove(md);
}

/* After a panic, the label that was read last says where swap space is. */
KTEST(a_dump_does_not_go_where_the_whole_disk_was_rewritten)
{
    for (const int flags : {int{FREAD}, FREAD | FWRITE}) {
        memory_disk *md = create_memory_disk(100, 512);
        KCHECK_EQ(bdev_open(md->number(RAW_PART), flags, S_IFBLK, curlwp), 0);
        md->dk.sc_dkdev.dk_label->d_partitions[1] = {
            .p_size = 50, .p_offset = 20, .p_fstype = FS_SWAP};
        KCHECK_EQ(bdev_close(md->number(RAW_PART), flags, S_IFBLK, curlwp), 0);
        int size;
        {
            // With panicstr set, dk_size() reads the label in memory instead of opening the
            // partition. Interrupts stay out meanwhile, so that none of them finds the system in a
            // panic.
            spl_guard guard(IPL_HIGH);
            panicstr = "test";
            size = dk_size(&md->dk, md->number(1));
            panicstr = nullptr;
        }
        // After an open for writing, the last close emptied the partitions, so there is no swap
        // space to find.
        KCHECK_EQ(size, flags & FWRITE ? -1 : 50);
        remove_memory_disk(md);
    }
}

/* A label is from anybody: how large a sector is, the disk knows better. */
KTEST(swap_space_is_counted_in_the_sectors_of_the_disk)
{
    memory_disk *md = create_memory_disk(100, 4096);
    open_with_partition(md, 20, 30);
    disklabel *label = md->dk.sc_dkdev.dk_label;
    label->d_partitions[0].p_fstype = FS_SWAP;
    // Counted by this false size the answer would be 30 blocks; by the disk's own it is 240.
    label->d_secsize = BLOCK;
    KCHECK_EQ(bdev_open(md->number(0), FREAD, S_IFBLK, curlwp), 0);
    KCHECK_EQ(dk_size(&md->dk, md->number(0)), 30 * 4096 / BLOCK);
    KCHECK_EQ(bdev_close(md->number(0), FREAD, S_IFBLK, curlwp), 0);
    close_and_remove(md);
}
