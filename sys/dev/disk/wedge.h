/*
 * Wedges: parts of a disk that are devices of their own, dk0, dk1 and so on. Each has a name that
 * no other wedge of the system has.
 */
#pragma once

#include "abi/disk.h"
#include "abi/types.h"

struct device;
struct disk;
struct lwp;

extern "C" {
void dkwedge_init();

/* The device's name comes back in the record. ENXIO, EINVAL, EBUSY, EEXIST, ENFILE, ENOMEM. */
int dkwedge_add(dkwedge_info *);
int dkwedge_del(dkwedge_info *); /* by the names of device and parent. ESRCH, ENXIO, EBUSY */
void dkwedge_delall(disk *);     /* open ones too */
void dkwedge_delidle(disk *);    /* only those that nobody has open */
int dkwedge_list(disk *, dkwedge_listbuf *, lwp *);
void dkwedge_discover(disk *); /* those that the disk itself describes */

/* The one that covers exactly these blocks of the disk, or null. */
device *dkwedge_find_partition(device *disk, daddr_t start, std::uint64_t blocks);
device *dkwedge_find_by_wname(const char *);
/* From a unit on; the number tells which one it is. */
device *dkwedge_find_by_parent(const char *disk, std::size_t *unit);
const char *dkwedge_get_parent_name(dev_t); /* null: that is no wedge */
dev_t dkwedge_whole_disk(dev_t);            /* that a block device, a wedge or not, is a part of */
int dkwedge_compute_pdev(const char *disk, dev_t *, bool block); /* all of it. ENXIO */
void dkwedge_print_wnames();                                     /* each behind a blank */
bool dkwedge_is_swap(device *wedge);
}
