/* From main() to the last reboot. */
#pragma once

#include "abi/types.h"

struct device;

extern "C" {

/* Where the loader found the kernel, as far as it said so; no blocks: it did not say. */
extern device *booted_device;
extern int booted_partition;
extern daddr_t booted_startblk;
extern std::uint64_t booted_nblks;

extern int dumponpanic;

[[noreturn]] void main();
void rootconf();
}
