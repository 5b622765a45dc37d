/*
 * Device numbers. Of the 64 bits the low 32 count: the major number names a driver, the minor
 * number what the driver makes of it, for disks a unit and its partition.
 */
#pragma once

#include "abi/types.h"

constexpr unsigned major(dev_t dev)
{
    return dev >> 8 & 0xfff;
}

/* Of the 20 bits of a minor number 8 stand below the major number and 12 above it. */
constexpr unsigned minor(dev_t dev)
{
    return (dev >> 12 & 0xfff00) | (dev & 0xff);
}

constexpr dev_t makedev(unsigned major, unsigned minor)
{
    return (major << 8 & 0xfff00) | (minor << 12 & 0xfff00000) | (minor & 0xff);
}
