/*
 * What every disk has in common, and every part of one that is a device of its own: a name by
 * which the kernel finds it, its size, its label, who has it open, and statistics.
 *
 * A driver embeds a `disk` in its record: disk_init(), disk_attach(), disk_set_info() as soon as
 * the size is known; in the end disk_begindetach(), disk_detach(), disk_destroy().
 *
 * `dk_openlock` serialises opens and closes, and guards the masks, the label and the list of
 * wedges. `dk_rawlock`, which comes before it, is about the vnode that the wedges share.
 */
#pragma once

#include "abi/disk.h"
#include "dev/disk/disklabel.h"
#include "kern/sync/mutex.h"
#include "lib/libkern/list.h"

struct buf;
struct device;
struct dkdriver;
struct dkwedge_softc;
struct io_stats;
struct lwp;
struct prop_dictionary;
struct vnode;

struct disk_geom {
    std::int64_t dg_secperunit;
    std::uint32_t dg_secsize;
    std::uint32_t dg_nsectors; /* in a track */
    std::uint32_t dg_ntracks;  /* in a cylinder */
    std::uint32_t dg_ncylinders;
    std::uint32_t dg_secpercyl; /* these are the driver's affair */
    std::uint32_t dg_pcylinders;
    std::uint32_t dg_sparespertrack;
    std::uint32_t dg_sparespercyl;
    std::uint32_t dg_acylinders;
};

/* A sector beside the label, for what a machine keeps there: the list of bad sectors. */
struct cpu_disklabel {
    std::uint8_t bad[512];
};

/* For a list of records that are declared after it: see link_of(). */
enum class wedge_link {
    parent,
};

struct disk {
    const char *dk_name;
    prop_dictionary *dk_info; /* "disk-info" */
    disk_geom dk_geom;
    /* Partitions that are open as block devices, as character devices, as either. */
    std::uint32_t dk_bopenmask WRITES_GUARDED_BY(dk_openlock);
    std::uint32_t dk_copenmask WRITES_GUARDED_BY(dk_openlock);
    std::uint32_t dk_openmask WRITES_GUARDED_BY(dk_openlock);
    int dk_blkshift; /* see disk_blocks() */
    int dk_byteshift;
    io_stats *dk_stats;
    const dkdriver *dk_driver; /* null for wedges */
    kmutex dk_rawlock;
    unsigned dk_rawopens GUARDED_BY(dk_rawlock);
    vnode *dk_rawvp WRITES_GUARDED_BY(dk_rawlock); /* stays while a wedge is open */
    kmutex dk_openlock;
    unsigned dk_nwedges WRITES_GUARDED_BY(dk_openlock);
    list<dkwedge_softc, wedge_link::parent> dk_wedges GUARDED_BY(dk_openlock);
    daddr_t dk_labelsector;
    disklabel *dk_label;
    cpu_disklabel *dk_cpulabel;
};

/* Sectors in blocks of 512 bytes. A sector may be larger than one, or smaller. */
inline std::int64_t disk_blocks(const disk *dk, std::int64_t sectors)
{
    return dk->dk_blkshift >= 0 ? sectors << dk->dk_blkshift : sectors >> -dk->dk_blkshift;
}

extern "C" {
void disk_init(disk *, const char *name, const dkdriver *);
void disk_attach(disk *);
/* EBUSY: it is open, and nobody insists. Else its last close is done for those who have it open. */
int disk_begindetach(disk *, int (*lastclose)(device *), device *, int flags);
void disk_detach(disk *);
void disk_destroy(disk *);
void disk_rename(disk *, const char *name);
disk *disk_find(const char *name);

/* After the geometry has changed. Completes it, and tells programs. */
void disk_set_info(device *, disk *, const char *type);

/* A transfer waits, is in the device, has ended. With the lock of the driver's queue. */
void disk_wait(disk *);
void disk_busy(disk *);
void disk_unbusy(disk *, long bytes, int read);
bool disk_isbusy(disk *);

/* Says what failed, without the end of the line. A priority of -1 is the console. */
void diskerr(const buf *, const char *driver, const char *what, int priority, int blocks_done,
             const disklabel *);

/* Cut a transfer to what there is. 1: carry it out; 0: it is complete; -1: it has an error. */
int bounds_check_with_mediasize(buf *, int sector_size, std::uint64_t sectors);
int bounds_check_with_label(disk *, buf *, bool label_is_writable);

int disk_ioctl(disk *, dev_t, unsigned long command, void *data, int flags, lwp *);
int disklabel_dev_unit(dev_t); /* for device switches */
}
