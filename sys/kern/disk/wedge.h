/* Wedges: parts of a disk that are devices of their own. */
#pragma once

#include "abi/types.h"

struct device;

/* The one that covers exactly these blocks of the disk, or null. */
extern "C" device *dkwedge_find_partition(device *disk, daddr_t start, std::uint64_t blocks);
