/* From main() to the last reboot. */
#pragma once

#include "abi/types.h"

struct device;

extern "C" {
extern int desiredvnodes;

/* Where the loader found the kernel, as far as it said so; no blocks: it did not say. */
extern device *booted_device;
extern int booted_partition;
extern daddr_t booted_startblk;
extern std::uint64_t booted_nblks;

extern int dumponpanic;

[[noreturn]] void main();
void rootconf();
/* `pct` percent of memory, at most `va_pct` percent of `vasz` unless that is 0; in bytes. */
vsize_t calc_cache_size(vsize_t vasz, int pct, int va_pct);
}
