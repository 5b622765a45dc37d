/* From what a person or a setting calls a disk to its device and number. */
#pragma once

#include "dev/tree/device.h"

/* Whether the device is a disk with a label that divides it. */
bool uses_partitions(device *);

/* "sd0", "sd0a", "wedge:name", "NAME=name". Null: there is no such device. */
device *parsedisk(const char *text, std::size_t length, int default_partition, dev_t *);

/* The same, and what else may be said at the prompt; tells what there is when it finds nothing. */
device *getdisk(const char *text, std::size_t length, int default_partition, dev_t *,
                bool for_dumps);

/* The device of a block device number; null: none. */
device *finddevice_of(dev_t);

/* The number of a disk's partition, or of a device that has none. -1: the driver has no major. */
int disk_number(device *, int partition, dev_t *);
