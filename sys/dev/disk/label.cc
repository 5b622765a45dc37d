/*
 * Reads, checks, completes and writes disk labels through a strategy routine that the driver hands
 * in. readdisklabel fetches the first sector, searches it for a label, has convertdisklabel supply
 * a raw partition if none is there, and may then load the bad sector table. setdisklabel changes
 * just the label in memory and writedisklabel puts one on the disk, so a caller that wants both
 * checks with the first before it writes with the second. Transfers here are synchronous and share
 * one buffer, which is set up anew for each.
 */
#include "dev/disk/label.h"
#include "abi/errno.h"
#include "kern/base/printf.h"
#include "lib/libkern/dkcksum.h"
#include "lib/libkern/string.h"
#include "lib/libkern/text.h"
#include "uvm/pager/buf.h"

static constexpr std::size_t LABELOFFSET = 64; /* where it is written */
static constexpr std::uint32_t BAD_SECTORS_MAGIC = 0x4321;
static constexpr int BAD_SECTORS_COPIES = 5; /* in every other sector of the last track */
// Assumed when the driver does not know the size, so that the raw partition does not end up empty.
static constexpr std::uint32_t ANY_SIZE = 0x1fffffff;

using disk_routine = void (*)(buf *);

/* Carries out one transfer at the start of the buffer. */
static int transfer_label(disk_routine strategy, buf *bp, unsigned direction, daddr_t block,
                          std::uint32_t bytes, std::uint32_t cylinder)
{
    bp->b_blkno = block;
    bp->b_bcount = int(bytes);
    // On the way in, b_resid carries the cylinder; after biowait it is read as the count of bytes
    // not transferred.
    bp->b_resid = int(cylinder);
    bp->b_error = 0;
    buf_reuse(bp, direction);
    strategy(bp);
    if (int error = biowait(bp))
        return error;
    return bp->b_resid == 0 ? 0 : EIO; /* it would be beyond the end of the disk */
}

// Sectors are counted in the label's size and turned into blocks of DEV_BSIZE: with 512-byte
// blocks, sector 10 of 4096 bytes is block 80.
int disk_read_sectors(disk_routine strategy, const disklabel *label, buf *bp, unsigned sector,
                      int count)
{
    const std::uint64_t bytes = std::uint64_t{label->d_secsize} * unsigned(count);
    // These tests come before the divisions by d_secpercyl and keep the transfer within the
    // buffer. A negative count turns into a huge unsigned one and fails here too.
    if (label->d_secsize < DEV_BSIZE || label->d_secpercyl == 0 || bytes > unsigned(bp->b_bufsize))
        return EINVAL;
    return transfer_label(strategy, bp, B_READ,
                          std::uint64_t{sector} * label->d_secsize / DEV_BSIZE,
                          std::uint32_t(bytes), sector / label->d_secpercyl);
}

/* The first good label in the sector, if there is any. */
static const char *find_label(const char *data, std::size_t size, disklabel *label)
{
    const char *message = nullptr;
    // Steps of 4 bytes find a label wherever it is aligned in the sector, not just at LABELOFFSET.
    // A damaged candidate does not end the search: a good one further on still wins, and "disk
    // label corrupted" replaces "no disk label" if none follows.
    for (std::size_t at = 0; at + sizeof(disklabel) <= size; at += 4) {
        auto *candidate = reinterpret_cast<const disklabel *>(data + at);
        if (candidate->d_magic != DISKMAGIC || candidate->d_magic2 != DISKMAGIC) {
            if (!message)
                message = "no disk label";
        } else if (candidate->d_npartitions > MAXPARTITIONS || dkcksum(candidate) != 0 ||
                   !label_secsize_is_valid(candidate->d_secsize)) {
            message = "disk label corrupted";
        } else {
            *label = *candidate;
            return nullptr;
        }
    }
    return message;
}

static const char *read_bad_sectors(disk_routine strategy, const disklabel &label, buf *bp,
                                    cpu_disklabel *area)
{
    // Signed, because a label may claim a track longer than its disk. The block then is negative,
    // which dk_translate refuses.
    const std::int64_t last_track = std::int64_t{label.d_secperunit} - label.d_nsectors;
    for (unsigned copy = 0; copy < BAD_SECTORS_COPIES; copy++) {
        // The first copy is tried in any case, the others while they lie on the track: with 6
        // sectors per track, sectors 0, 2 and 4 are tried and 6 is not.
        if (copy > 0 && copy * 2 >= label.d_nsectors)
            break;
        const daddr_t block = (last_track + copy * 2) * (label.d_secsize / DEV_BSIZE);
        if (transfer_label(strategy, bp, B_READ, block, label.d_secsize, label.d_ncylinders - 1) !=
            0)
            continue;
        // A copy that cannot be read gives way to the next, but one that reads well with the wrong
        // second word ends the search.
        if (static_cast<const std::uint32_t *>(bp->b_data)[1] != BAD_SECTORS_MAGIC)
            return "bad sector table corrupted";
        memcpy(area->bad, bp->b_data, sizeof(area->bad));
        return nullptr;
    }
    return "bad sector table I/O error";
}

static buf *get_buffer(dev_t dev, std::uint32_t size)
{
    buf *bp = geteblk(int(size));
    // The strategy routine learns the unit and the partition from b_dev, as dk_translate does, so
    // it has to be set before any transfer.
    bp->b_dev = dev;
    return bp;
}

const char *readdisklabel(dev_t dev, disk_routine strategy, disklabel *label, cpu_disklabel *area)
{
    if (label->d_secsize == 0)
        label->d_secsize = DEV_BSIZE;
    if (label->d_secperunit == 0)
        label->d_secperunit = ANY_SIZE;
    // Until a label is found the caller's own has to do, so it gets a raw partition from sector 0
    // whatever happens next.
    label->d_npartitions = RAW_PART + 1;
    partition &raw = label->d_partitions[RAW_PART];
    if (raw.p_size == 0)
        raw.p_size = label->d_secperunit;
    raw.p_offset = 0;
    // Saved now, as find_label overwrites the whole label with what the disk says.
    const std::uint32_t sectors = label->d_secperunit;
    const std::uint32_t secsize = label->d_secsize;

    buf_guard bp(get_buffer(dev, secsize));
    const char *message = "disk label read error";
    if (disk_read_sectors(strategy, label, bp, 0, 1) == 0)
        message = find_label(static_cast<const char *>(bp->b_data), secsize, label);
    if (!message) {
        /* From here on the label's word counts, also for the room that a sector takes. */
        if (label->d_secsize != secsize)
            *bp.out() = get_buffer(dev, label->d_secsize);
        // The size from before the search is passed on, not the one in the label found, so an
        // added raw partition has the size that the driver gave.
        message = convertdisklabel(label, strategy, bp, sectors);
        if (!message && area && (label->d_flags & D_BADSECT))
            message = read_bad_sectors(strategy, *label, bp, area);
    }
    return message;
}

int writedisklabel(dev_t dev, disk_routine strategy, const disklabel *label, cpu_disklabel *)
{
    const std::uint32_t secsize = label->d_secsize;
    const buf_guard bp(get_buffer(dev, secsize));
    // The sector is read first and only the label's bytes in it are replaced, so the rest is
    // written back as it was.
    if (int error = transfer_label(strategy, bp, B_READ, 0, secsize, 0))
        return error;
    memcpy(bp.bytes(LABELOFFSET), label, sizeof(*label));
    return transfer_label(strategy, bp, 0, 0, secsize, 0);
}

/* May the new label come while the partition is open? It keeps one that the label leaves out. */
static bool may_replace(const partition &current, partition *wanted)
{
    if (wanted->p_fstype == FS_UNUSED && current.p_fstype != FS_UNUSED) {
        *wanted = current;
        return true;
    }
    // With 1000 sectors at 100 open, 1001 at 100 is accepted, while 999 at 100 or 1000 at 101 is
    // not.
    return wanted->p_offset == current.p_offset && wanted->p_size >= current.p_size;
}

int setdisklabel(disklabel *current, disklabel *wanted, unsigned openmask, cpu_disklabel *)
{
    // Tested before the magic number, as a label with 0xffffffff there is taken without the tests
    // further down.
    if (wanted->d_secpercyl == 0 || !label_secsize_is_valid(wanted->d_secsize) ||
        wanted->d_npartitions > MAXPARTITIONS)
        return EINVAL;
    if (wanted->d_magic == 0xffffffff) {
        *current = *wanted;
        return 0;
    }
    if (wanted->d_magic != DISKMAGIC || wanted->d_magic2 != DISKMAGIC || dkcksum(wanted) != 0)
        return EINVAL;

    // The whole table is walked, not just the new label's part of it, so an open partition beyond
    // the new count gives EBUSY.
    for (int i = 0; i < MAXPARTITIONS; i++) {
        if (!(openmask & 1u << i))
            continue;
        if (i >= wanted->d_npartitions ||
            !may_replace(current->d_partitions[i], &wanted->d_partitions[i]))
            return EBUSY;
    }
    // may_replace can have put old partitions into the new label, so the sum is made again, with
    // its own field zero.
    wanted->d_checksum = 0;
    wanted->d_checksum = dkcksum(wanted);
    *current = *wanted;
    return 0;
}

static bool covers_disk(const partition &p)
{
    // The size is not compared with the disk's: 50 sectors at offset 0 will do.
    return p.p_offset == 0 && p.p_size != 0;
}

/* Most labels have the partition. Some disks hang when their last sector is read. */
template <class Question>
static const char *add_raw_partition(disklabel *label, Question has_good_geometry,
                                     std::uint32_t sectors)
{
    partition *table = label->d_partitions;
    const int count = label->d_npartitions;

    if (count > RAW_PART && covers_disk(table[RAW_PART]))
        return nullptr;
    // Here the whole disk is the partition after RAW_PART. The two change places and the count
    // stays.
    if (count > RAW_PART + 1 && covers_disk(table[RAW_PART + 1])) {
        const partition other = table[RAW_PART];
        table[RAW_PART] = table[RAW_PART + 1];
        table[RAW_PART + 1] = other;
        return nullptr;
    }
    // Asked after the table has been searched, so the last sector is read just when a partition
    // must be added.
    if (!has_good_geometry())
        return "no raw partition and disk reports bad geometry";
    if (count == MAXPARTITIONS)
        return "no raw partition and partition table is full";

    // Moved from the end, so that no entry is overwritten before it is copied. With 8 partitions,
    // entries 2 to 7 become 3 to 8 and the count 9; a full table was refused above, as this writes
    // one entry past the count.
    for (int i = count; i > RAW_PART; i--)
        table[i] = table[i - 1];
    // The label did not vouch for these entries, but the new count takes them in, so they are
    // cleared.
    for (int i = count; i < RAW_PART; i++)
        table[i] = {};
    table[RAW_PART] = {.p_size = sectors};
    label->d_npartitions = std::uint16_t(count > RAW_PART ? count + 1 : RAW_PART + 1);
    return nullptr;
}

static void print_label(const disklabel &label)
{
    // The precision stops printing after 16 characters, even if the name has no terminating zero.
    printf("type = %u, subtype = %u, typename = %.16s\n", label.d_type, label.d_subtype,
           label.d_typename);
    printf("secsize = %u, nsectors = %u, ntracks = %u\n", unsigned(label.d_secsize),
           unsigned(label.d_nsectors), unsigned(label.d_ntracks));
    printf("ncylinders = %u, secpercyl = %u, secperunit = %u\n", unsigned(label.d_ncylinders),
           unsigned(label.d_secpercyl), unsigned(label.d_secperunit));
    printf("npartitions = %u\n", label.d_npartitions);
    for (int i = 0; i < label.d_npartitions && i < MAXPARTITIONS; i++) {
        const partition &p = label.d_partitions[i];
        printf("\t%c: offset = %u size = %u fstype = %u\n", 'a' + i, unsigned(p.p_offset),
               unsigned(p.p_size), p.p_fstype);
    }
}

const char *convertdisklabel(disklabel *label, disk_routine strategy, buf *bp,
                             std::uint32_t sectors)
{
    const auto has_good_geometry = [=] {
        // Zero is tested first, as sectors - 1 would wrap to 4294967295.
        return sectors != 0 && disk_read_sectors(strategy, label, bp, sectors - 1, 1) == 0;
    };
    const char *message = add_raw_partition(label, has_good_geometry, sectors);
    if (message) {
        printf("Bad partition: %s\n", message);
        print_label(*label);
    }
    return message;
}
