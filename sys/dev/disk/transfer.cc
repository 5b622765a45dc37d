/* Transfers of disks: which part of them there is on the disk, and what to say when one fails. */
#include "abi/errno.h"
#include "dev/disk/disk.h"
#include "kern/base/printf.h"
#include "uvm/pager/buf.h"

/* Blocks that a transfer touches. */
static std::int64_t length_in(const buf *bp, int unit)
{
    // Rounds up, so a broken last block counts as touched: with a unit of 512, 513 bytes make 2.
    // The sum is 64 bits wide because the byte count plus the unit might not fit an int.
    return (std::int64_t{bp->b_bcount} + unit - 1) / unit;
}

/* The largest part of the transfer that lies before the end. */
static int cut(buf *bp, std::int64_t rest, int unit)
{
    // Starting exactly at the end is an end of file, not an error: nothing is moved, and b_error
    // stays as it is.
    if (rest == 0) {
        bp->b_resid = bp->b_bcount;
        return 0;
    }
    if (rest < 0) {
        bp->b_error = EINVAL;
        return -1;
    }
    // Fits an int, since callers get here only with fewer blocks left than the transfer touches. 8
    // blocks of 512 with 3 left become 1536 bytes.
    bp->b_bcount = int(rest * unit);
    return 1;
}

// Answers 1 to go on, perhaps with a shorter b_bcount, and 0 when there is nothing to do; b_error
// then tells failure from end of file.
int bounds_check_with_mediasize(buf *bp, int sector_size, std::uint64_t sectors)
{
    if (bp->b_blkno < 0) {
        bp->b_error = EINVAL;
        return 0;
    }
    const std::int64_t rest = std::int64_t(sectors) - bp->b_blkno;
    if (length_in(bp, sector_size) <= rest)
        return 1;
    return cut(bp, rest, sector_size) > 0;
}

int bounds_check_with_label(disk *dk, buf *bp, bool label_is_writable)
{
    const disklabel &label = *dk->dk_label;
    const partition &p = label.d_partitions[DISKPART(bp->b_dev)];

    // The two label values are divisors below: a sector smaller than a block would make the
    // quotient 0.
    if (bp->b_blkno < 0 || label.d_secsize < DEV_BSIZE || label.d_secpercyl == 0) {
        bp->b_error = EINVAL;
        return -1;
    }
    const std::int64_t rest = disk_blocks(dk, p.p_size) - bp->b_blkno;
    if (length_in(bp, DEV_BSIZE) > rest)
        if (int answer = cut(bp, rest, DEV_BSIZE); answer <= 0)
            return answer;

    const std::int64_t protected_block =
        disk_blocks(dk, dk->dk_labelsector + label.d_partitions[RAW_PART].p_offset);
    const std::int64_t start = bp->b_blkno + disk_blocks(dk, p.p_offset);
    // Looks at the length after the cut, so a write that was shortened to end before the label
    // passes.
    if (start <= protected_block && protected_block < start + length_in(bp, DEV_BSIZE) &&
        !(bp->b_flags & B_READ) && !label_is_writable) {
        bp->b_error = EROFS;
        return -1;
    }

    /* The cylinder, for whoever sorts by it. */
    bp->b_resid = int((bp->b_blkno + p.p_offset) / (label.d_secsize / unsigned{DEV_BSIZE}) /
                      label.d_secpercyl);
    return 1;
}

void diskerr(const buf *bp, const char *driver, const char *what, int priority, int blocks_done,
             const disklabel *label)
{
    void (*print)(const char *, ...) = printf;
    if (priority != -1) {
        static const char empty[] = "";
        log(priority, "%s", empty);
        print = addlog;
    }

    const int unit = DISKUNIT(bp->b_dev);
    const int part = DISKPART(bp->b_dev);
    long long sector = bp->b_blkno;
    print("%s%d%c: %s %sing fsbn ", driver, unit, 'a' + part, what,
          bp->b_flags & B_READ ? "read" : "writ");
    if (bp->b_bcount <= DEV_BSIZE) {
        print("%lld", sector);
    } else {
        if (blocks_done >= 0) {
            sector += blocks_done;
            print("%lld of ", sector);
        }
        const long long first = bp->b_blkno;
        print("%lld-%lld", first, first + (bp->b_bcount - 1) / DEV_BSIZE);
    }

    // Without blocks_done, a transfer of several sectors has no single sector to name.
    if (!label || (blocks_done < 0 && std::uint32_t(bp->b_bcount) > label->d_secsize))
        return;
    sector += label->d_partitions[part].p_offset;
    print(" (%s%d bn %lld", driver, unit, sector);
    /* A disk need not have a geometry. */
    if (label->d_secpercyl != 0 && label->d_nsectors != 0) {
        // With 2048 sectors per cylinder and 32 per track, sector 5000 is cn 2, tn 28, sn 8.
        const long long in_cylinder = sector % label->d_secpercyl;
        print("; cn %lld tn %lld sn %lld", sector / label->d_secpercyl,
              in_cylinder / label->d_nsectors, in_cylinder % label->d_nsectors);
    }
    print(")");
}
