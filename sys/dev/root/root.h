/* Where the root file system is, and where crash dumps go. */
#pragma once

#include "abi/types.h"

struct device;

extern "C" {
/* Settings of the build or of the loader; null: whatever the kernel finds. */
extern const char *rootspec; /* "sd0a", "wedge:name", or an interface */
extern const char *bootspec;
extern const char *dumpspec; /* "none": no dumps */

extern device *root_device;
extern bool root_is_mounted;
extern dev_t rootdev;
extern dev_t dumpdev;
extern dev_t dumpcdev;
extern const char *rootfstype; /* ROOT_FSTYPE_ANY: try them all */

/* Chooses them, asking on the console when the boot flags say so. */
void setroot(device *booted, int partition);
}

inline constexpr const char *ROOT_FSTYPE_ANY = "?";
