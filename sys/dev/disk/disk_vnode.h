/* Disks, their partitions and wedges, by the vnodes that have them open. */
#pragma once

#include "abi/disk.h"
#include "abi/types.h"

struct vnode;

extern "C" {
int getdisksize(vnode *, std::uint64_t *sectors, unsigned *sector_size);
int getdiskinfo(vnode *, dkwedge_info *); /* a partition is described as if it were a wedge */
}
