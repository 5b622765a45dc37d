/* Where the root file system is, and where crash dumps go. */
#pragma once

#include "abi/types.h"

struct device;

extern "C" {
extern device *root_device;
extern dev_t rootdev;

/* Chooses them, asking on the console when the boot flags say so. */
void setroot(device *booted, int partition);
}
