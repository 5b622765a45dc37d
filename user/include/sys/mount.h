#pragma once

#include "abi/statvfs.h"
#include "abi/ufs.h"

extern "C" {
int mount(const char *type, const char *path, int flags, void *data, std::size_t length) asm("__mount50");
int unmount(const char *path, int flags);
int getvfsstat(statvfs *, std::size_t size, int flags) asm("__getvfsstat90");
}

inline constexpr int MNT_WAIT = 1; /* ask the volumes, instead of what they said last */
