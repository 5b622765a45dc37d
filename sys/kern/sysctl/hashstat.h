/* Hash tables that want to be seen in kern.hashstat. */
#pragma once

#include "abi/hashstat.h"

/* Write name and description; with `fill` also the counts, under the table's own locks. */
using hashstat_func = int(hashstat_record *, bool fill);

extern "C" void hashstat_register(const char *name, hashstat_func *);
