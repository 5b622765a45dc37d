/* Labels of disks, as programs write them. */
#pragma once

#include "abi/disklabel.h"

/* All halfwords of a good label together make 0. */
inline void seal(disklabel *label)
{
    const auto *halfword = reinterpret_cast<const std::uint16_t *>(label);
    const auto *end =
        reinterpret_cast<const std::uint16_t *>(&label->d_partitions[label->d_npartitions]);
    std::uint16_t sum = 0;
    label->d_checksum = 0;
    while (halfword < end)
        sum ^= *halfword++;
    label->d_checksum = sum;
}
