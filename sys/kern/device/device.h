/* Devices that autoconfiguration found. */
#pragma once

#include "abi/types.h"

struct device;
struct prop_dictionary;

extern "C" {
/* Attach the root of the device tree, and with it all devices. Null: no driver wants it. */
device *config_rootfound(const char *name, void *aux);

/* The machine adds what it knows of a device before the driver sees it. */
void device_register(device *, void *aux);

const char *device_xname(device *);             /* driver and unit: "com0" */
bool device_is_a(device *, const char *driver); /* false for a null device */
device *device_parent(device *);
prop_dictionary *device_properties(device *);

/* Where the root file system is. */
extern device *root_device;
extern dev_t rootdev;

/* Chooses them, asking on the console when the boot flags say so. */
void setroot(device *booted, int partition);

/* The part of a disk that covers exactly these blocks and is a device of its own, or null. */
device *dkwedge_find_partition(device *disk, daddr_t start, std::uint64_t blocks);
}

/* Of the 20 bits of a minor number 8 stand below the major number and 12 above it. */
constexpr unsigned minor(dev_t dev)
{
    return (dev >> 12 & 0xfff00) | (dev & 0xff);
}

/* The low bits of a disk's minor number. */
constexpr int DISKPART(dev_t dev)
{
    return static_cast<int>(dev % 16);
}
