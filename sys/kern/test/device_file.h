/* A device behind a descriptor, without a name for it. */
#pragma once

#include "abi/types.h"

/* Opens it for reading and writing. */
int open_device(dev_t, int *fd);
