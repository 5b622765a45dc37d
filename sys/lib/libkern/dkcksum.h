/* The checksum of a disk label; 0 for a good one. */
#pragma once

#include "abi/disklabel.h"

extern "C" {
/* Check first that the label has no more than MAXPARTITIONS. */
std::uint16_t dkcksum(const disklabel *);
std::uint16_t dkcksum_sized(const disklabel *, std::size_t partitions);
}
