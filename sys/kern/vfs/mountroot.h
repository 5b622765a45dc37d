/* The root file system. */
#pragma once

#include "abi/types.h"

extern "C" {
extern time_t rootfstime; /* when it was last written, as it says itself */

int vfs_mountroot();
}
