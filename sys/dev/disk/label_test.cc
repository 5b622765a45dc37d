/*
 * Tests the label code on a disk in memory. Some tests put a label straight into the bytes of the
 * disk while nothing is open, then open partitions through the block device switch, so that the
 * driver reads it as it would from a real disk. Others call convertdisklabel or setdisklabel
 * directly and look at the label that results. The helpers open and close partitions, send
 * requests through the raw partition's number and give an altered label a matching checksum,
 * without which it would be refused before the altered part mattered.
 */
#include "abi/errno.h"
#include "abi/stat.h"
#include "dev/disk/label.h"
#include "dev/switch/devsw.h"
#include "io/descriptor/open_flags.h"
#include "kern/test/ktest.h"
#include "kern/test/memory_disk.h"
#include "lib/libkern/dkcksum.h"
#include "lib/libkern/string.h"
#include "uvm/pager/buf.h"
#include <array>
#include <initializer_list>

// The usual partitions use the disk up to its end: 100 free sectors, 1000 for a and 900 for b.
static constexpr int SECTORS = 2000;

static int open_partition(const memory_disk *md, int part)
{
    return bdev_open(md->number(part), FREAD | FWRITE, S_IFBLK, curlwp);
}

static void close_partition(const memory_disk *md, int part)
{
    KCHECK_EQ(bdev_close(md->number(part), FREAD | FWRITE, S_IFBLK, curlwp), 0);
}

static int ask(const memory_disk *md, unsigned long command, void *data)
{
    return bdev_ioctl(md->number(RAW_PART), command, data, FREAD | FWRITE, curlwp);
}

static void seal(disklabel *label)
{
    label->d_checksum = 0;
    // The count is cut to 16 because no_label_can_do_harm seals labels with random counts, and a
    // sum over 65535 partitions would run far past the label.
    label->d_checksum = dkcksum_sized(label, label->d_npartitions < 16 ? label->d_npartitions : 16);
}

/* With a partition a of 1000 sectors behind the first 100, and b behind that. */
static disklabel usual_label(memory_disk *md)
{
    disklabel label;
    dk_getdefaultlabel(&md->dk, &label);
    label.d_partitions[0] = {.p_size = 1000, .p_offset = 100, .p_fstype = FS_FFS};
    label.d_partitions[1] = {.p_size = 900, .p_offset = 1100, .p_fstype = FS_SWAP};
    seal(&label);
    return label;
}

KTEST(a_label_outlasts_its_last_close)
{
    for (const std::uint32_t secsize : {512u, 4096u}) {
        memory_disk *md = create_memory_disk(SECTORS, secsize);
        // The pattern around the label shows later whether writing it left the rest of the sector
        // alone.
        memset(md->bytes, 0x55, secsize);
        disklabel label = usual_label(md), found;

        // There is no label yet, so partition a cannot be opened. The driver was opened to find
        // that out, and has to be closed again.
        KCHECK_EQ(open_partition(md, 0), ENXIO);
        KCHECK_EQ(md->opened, 1); /* and it did not stay open */
        KCHECK_EQ(md->closed, 1);
        KCHECK_EQ(open_partition(md, RAW_PART), 0);
        KCHECK_EQ(ask(md, DIO_WRITELABEL, &label), 0);
        close_partition(md, RAW_PART);
        KCHECK(memcmp(md->bytes + 64, &label, sizeof(label)) == 0);
        KCHECK_EQ(md->bytes[63], 0x55);
        KCHECK_EQ(md->bytes[64 + sizeof(label)], 0x55);

        // Nothing was open in between, so the label has to survive the close of the last
        // partition.
        KCHECK_EQ(open_partition(md, 0), 0);
        KCHECK_EQ(ask(md, DIO_GETLABEL, &found), 0);
        KCHECK(memcmp(&label, &found, sizeof(label)) == 0);
        KCHECK_EQ(open_partition(md, 3), ENXIO);
        // A size is given for swap but not for a file system. It counts 512-byte blocks: 900
        // sectors of 4096 bytes are 7200.
        KCHECK_EQ(bdev_size(md->number(0)), -1);
        KCHECK_EQ(bdev_size(md->number(1)), 900 * int(secsize) / 512);
        // Bit 0 alone: the failed open of d and the questions about sizes left no partition open.
        KCHECK_EQ(md->dk.sc_dkdev.dk_openmask, 1);
        close_partition(md, 0);
        remove_memory_disk(md);
    }
}

/* There, the disk may have other sectors; a partition may begin in the middle of one. */
KTEST(a_disk_keeps_its_partitions_in_another_enclosure)
{
    static std::uint8_t data[4096];
    memset(data, 0xaa, sizeof(data));
    for (const std::uint32_t before : {512u, 4096u}) {
        const std::uint32_t now = before == 512 ? 4096 : 512;
        // The disk keeps its size in bytes: 2000 sectors of 512 become 250 of 4096, and 2000 of
        // 4096 become 16000 of 512.
        memory_disk *md = create_memory_disk(std::int64_t{SECTORS} * before / now, now);
        disklabel label = usual_label(md);
        label.d_secsize = before;
        // Sector 1104 of 512 bytes starts at byte 565248, which is sector 138 of 4096 bytes, so b
        // can be opened on either disk.
        label.d_partitions[1] = {.p_size = 800, .p_offset = 1104, .p_fstype = FS_SWAP};
        // Sector 1101 of 512 bytes would start at 137.625 sectors of 4096 bytes, so d cannot be
        // opened there. The other way round it starts at sector 8808.
        label.d_partitions[3] = {.p_size = 8, .p_offset = 1101, .p_fstype = FS_FFS};
        label.d_npartitions = 4;
        seal(&label);
        memcpy(md->bytes + 64, &label, sizeof(label));

        KCHECK_EQ(open_partition(md, 1), 0);
        KCHECK_EQ(bdev_size(md->number(1)), 800 * int(before) / 512);
        KCHECK_EQ(transfer(md, 1, 0, 0, data, sizeof(data)), int{sizeof(data)});
        // Read from the disk's bytes directly, so a wrong conversion of the offset cannot cancel
        // itself out.
        KCHECK(memcmp(md->bytes + 1104 * before, data, sizeof(data)) == 0);
        close_partition(md, 1);
        const int error = open_partition(md, 3);
        KCHECK_EQ(error, before == 512 ? ENXIO : 0);
        if (error == 0)
            close_partition(md, 3);
        remove_memory_disk(md);
    }
}

/* But for the whole disk, which is open for whoever wants to change the label. */
KTEST(a_new_label_leaves_open_partitions_where_they_are)
{
    // Partition a is open and may neither move by one sector nor lose one. Partition b is closed
    // and may do both. RAW_PART is open too, but set_label takes it out of the mask, so its entry
    // may shrink.
    static constexpr struct {
        int part;
        std::uint32_t size, offset;
        int error;
    } cases[] = {
        {0, 1000, 101, EBUSY}, {0, 999, 100, EBUSY},   {0, 1000, 100, 0},
        {1, 800, 1200, 0},     {RAW_PART, 1999, 0, 0},
    };
    memory_disk *md = create_memory_disk(SECTORS, 512);
    const disklabel usual = usual_label(md);
    memcpy(md->bytes + 64, &usual, sizeof(usual));
    KCHECK_EQ(open_partition(md, RAW_PART), 0);
    KCHECK_EQ(open_partition(md, 0), 0);
    for (const auto &c : cases)
        for (const unsigned long command : {DIO_SETLABEL, DIO_WRITELABEL}) {
            // Each round starts from the usual label, so what an earlier case changed does not add
            // up.
            disklabel label = usual;
            label.d_partitions[c.part].p_size = c.size;
            label.d_partitions[c.part].p_offset = c.offset;
            seal(&label);
            KCHECK_EQ(ask(md, command, &label), c.error);
        }
    close_partition(md, 0);
    close_partition(md, RAW_PART);
    remove_memory_disk(md);
}

/* Whoever plugs in a disk chooses every bit of its label. */
KTEST(no_label_can_do_harm)
{
    memory_disk *md = create_memory_disk(SECTORS, 512);
    const disklabel good = usual_label(md);
    static std::uint8_t data[4096];
    // Values at the edges of what a 16-bit word holds, and 0x200, which is 512, the smallest valid
    // sector size.
    static constexpr std::uint16_t values[] = {0, 1, 0x200, 0x8000, 0xffff};

    // Each word of the label is altered in turn, and in about half of the rounds a random one
    // besides.
    for (unsigned word = 0; word < sizeof(disklabel) / 2; word++) {
        disklabel label = good;
        auto *words = reinterpret_cast<std::uint16_t *>(&label);
        words[word] = values[ktest_random() % std::size(values)];
        if (ktest_random() % 2)
            words[ktest_random() % (sizeof(disklabel) / 2)] = std::uint16_t(ktest_random());
        if (ktest_random() % 4 == 0)
            label.d_flags |= D_BADSECT;
        // Seven rounds in eight get a matching checksum, so that the damage reaches the code
        // behind that test; the others mostly check the test itself.
        if (ktest_random() % 8)
            seal(&label);
        memcpy(md->bytes + 64, &label, sizeof(label));

        // Whatever the label holds, the whole disk must open, or nobody could put a better label
        // on it.
        KCHECK_EQ(open_partition(md, RAW_PART), 0);
        for (int part = 0; part < MAXPARTITIONS; part++) {
            if (part == RAW_PART || open_partition(md, part) != 0)
                continue;
            // Sector 105 is the sixth of the usual partition a, so reads that start near its
            // beginning may fail. The results are not looked at; what counts is that the kernel
            // gets through.
            md->bad_sector = ktest_random() % 2 ? 105 : -1;
            transfer(md, part, B_READ, int(ktest_random() % 20), data, sizeof(data));
            md->bad_sector = -1;
            bdev_size(md->number(part));
            close_partition(md, part);
        }
        // 1024 bytes from block 0 take in sectors 0 and 1, so the error shows that the raw
        // partition still begins at the start of the disk.
        md->bad_sector = 1;
        KCHECK_EQ(transfer(md, RAW_PART, B_READ, 0, data, 1024), -EIO);
        md->bad_sector = -1;
        close_partition(md, RAW_PART);
    }
    remove_memory_disk(md);
}

/* What there is for the kernel to read, and what partition c becomes. */
KTEST(the_whole_disk_always_is_a_partition)
{
    // A bad last sector reveals whether it was read. It stops the second case, but not the third
    // and fourth, where c or d already starts at sector 0. In the fourth, c and d change places;
    // in the fifth, c moves to d to make room. Either way d ends up at 7.
    static constexpr struct {
        int count;
        partition c, d;
        bool last_sector_is_bad;
        const char *message;
        std::uint32_t offset_of_d;
    } cases[] = {
        {2, {}, {}, false, nullptr, 0},
        {2, {}, {}, true, "no raw partition and disk reports bad geometry", 0},
        {8, {.p_size = 50, .p_offset = 0}, {}, true, nullptr, 0},
        {8, {.p_size = 50, .p_offset = 7}, {.p_size = 2000}, true, nullptr, 7},
        {8, {.p_size = 50, .p_offset = 7}, {}, false, nullptr, 7},
        {16,
         {.p_size = 50, .p_offset = 7},
         {},
         false,
         "no raw partition and partition table is full",
         0},
    };
    memory_disk *md = create_memory_disk(SECTORS, 512);
    for (const auto &c : cases) {
        disklabel label = usual_label(md);
        label.d_npartitions = std::uint16_t(c.count);
        label.d_partitions[2] = c.c;
        label.d_partitions[3] = c.d;
        md->bad_sector = c.last_sector_is_bad ? SECTORS - 1 : -1;

        buf *bp = geteblk(512);
        // convertdisklabel may read the last sector through this buffer, and the strategy routine
        // needs the device number for that.
        bp->b_dev = md->number(RAW_PART);
        const char *message =
            convertdisklabel(&label, md->dk.sc_dkdev.dk_driver->d_strategy, bp, SECTORS);
        brelse(bp, 0);
        KCHECK_EQ(message != nullptr, c.message != nullptr);
        if (c.message) {
            KCHECK(message && strcmp(message, c.message) == 0);
            continue;
        }
        KCHECK(label.d_npartitions > RAW_PART);
        KCHECK_EQ(label.d_partitions[RAW_PART].p_offset, 0);
        KCHECK(label.d_partitions[RAW_PART].p_size != 0);
        KCHECK_EQ(label.d_partitions[3].p_offset, c.offset_of_d);
        // Partitions before RAW_PART keep their places, whether entries were moved or not.
        KCHECK_EQ(label.d_partitions[0].p_offset, 100);
    }
    remove_memory_disk(md);
}

KTEST(open_partitions_stay_where_they_are)
{
    static constexpr struct {
        partition wanted;
        int error;
        std::uint32_t size;
    } cases[] = {
        {{.p_size = 1000, .p_offset = 100, .p_fstype = FS_FFS}, 0, 1000},
        {{.p_size = 1001, .p_offset = 100, .p_fstype = FS_FFS}, 0, 1001},
        {{.p_size = 999, .p_offset = 100, .p_fstype = FS_FFS}, EBUSY, 1000},
        {{.p_size = 1000, .p_offset = 99, .p_fstype = FS_FFS}, EBUSY, 1000},
        {{}, 0, 1000}, /* left out, and kept */
    };
    memory_disk *md = create_memory_disk(SECTORS, 512);
    for (const auto &c : cases) {
        disklabel current = usual_label(md), wanted = current;
        wanted.d_partitions[0] = c.wanted;
        seal(&wanted);
        // The mask 1 says that partition a is open.
        KCHECK_EQ(setdisklabel(&current, &wanted, 1, nullptr), c.error);
        KCHECK_EQ(current.d_partitions[0].p_size, c.size);
        // Holds after a refusal, when the old label stays, and after a partition was kept, when
        // setdisklabel had to make the sum again.
        KCHECK_EQ(dkcksum(&current), 0);
    }
    disklabel current = usual_label(md), wanted = current;
    wanted.d_magic = 0xffffffff; /* which makes everything else right, but not this */
    // A multiple of 512, but far above the 65536 that label_secsize_is_valid allows.
    wanted.d_secsize = 0x40000000;
    KCHECK_EQ(setdisklabel(&current, &wanted, 0, nullptr), EINVAL);
    remove_memory_disk(md);
}
