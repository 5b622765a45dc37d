/*
 * Labels on disks. The label is in the first sector, usually at byte 64 of it; what else that
 * sector holds belongs to others and stays.
 *
 * A label comes from a disk that anybody may have written. Whatever leaves these functions has
 * at most MAXPARTITIONS partitions, sectors of a size that a buffer can hold, and a partition
 * RAW_PART; nothing else is certain, neither its dimensions nor where its partitions lie.
 */
#pragma once

#include "dev/disk/disk.h"

constexpr bool label_secsize_is_valid(std::uint32_t size)
{
    return size % 512 == 0 && size >= 512 && size <= 65536;
}

extern "C" {
/* Into the buffer, which has the room. The sectors are as large as the label says. */
int disk_read_sectors(void (*strategy)(buf *), const disklabel *, buf *, unsigned sector,
                      int count);

/*
 * Null, or a text that tells why there is no label; then the caller's stays, which says how large
 * the disk and its sectors are. The last argument may be null.
 */
const char *readdisklabel(dev_t, void (*strategy)(buf *), disklabel *, cpu_disklabel *);
int writedisklabel(dev_t, void (*strategy)(buf *), const disklabel *, cpu_disklabel *);

/* Replaces the label by another one. EINVAL; EBUSY: an open partition would move or shrink. */
int setdisklabel(disklabel *, disklabel *wanted, unsigned openmask, cpu_disklabel *);

/* Labels of other systems may lack RAW_PART. Null, or why it cannot be added. */
const char *convertdisklabel(disklabel *, void (*strategy)(buf *), buf *, std::uint32_t sectors);
}
