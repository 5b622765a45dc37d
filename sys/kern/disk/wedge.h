/* Wedges: parts of a disk that are devices of their own. */
#pragma once

#include "abi/types.h"

struct device;

extern "C" {
/* The one that covers exactly these blocks of the disk, or null. */
device *dkwedge_find_partition(device *disk, daddr_t start, std::uint64_t blocks);
device *dkwedge_find_by_wname(const char *);
void dkwedge_print_wnames(); /* each behind a blank */
bool dkwedge_is_swap(device *wedge);
}
