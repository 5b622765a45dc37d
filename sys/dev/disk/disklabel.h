/*
 * Minor numbers of disks that are divided into partitions: 16 of them for each unit. The label
 * that divides the disk is in abi/disklabel.h.
 */
#pragma once

#include "abi/disklabel.h"
#include "dev/switch/number.h"

inline constexpr int RAW_PART = 2; /* covers the whole disk */

constexpr int DISKUNIT(dev_t dev)
{
    return static_cast<int>(minor(dev)) / MAXPARTITIONS;
}
constexpr int DISKPART(dev_t dev)
{
    return static_cast<int>(minor(dev)) % MAXPARTITIONS;
}
constexpr dev_t MAKEDISKDEV(unsigned major, int unit, int part)
{
    return makedev(major, static_cast<unsigned>(unit * MAXPARTITIONS + part));
}
