#pragma once

#include "abi/statvfs.h"
#include "abi/ufs.h"

extern "C" {
int mount(const char *type, const char *path, int flags, void *data,
          std::size_t length) asm("__mount50");
/* A volume of this machine: with a journal, or else without, which is said. Null: as before. */
int mount_volume(const char *device, const char *path, int flags);
int unmount(const char *path, int flags);
int getvfsstat(statvfs *, std::size_t size, int flags) asm("__getvfsstat90");
int statvfs1(const char *path, struct statvfs *, int flags) asm("__statvfs190");
int fstatvfs1(int fd, struct statvfs *, int flags) asm("__fstatvfs190");

/* A file's handle, with which it can be found again without a path. */
int getfh(const char *path, void *handle, std::size_t *size) asm("__getfh30");
int fhopen(const void *handle, std::size_t size, int flags) asm("__fhopen40");
int fhstat(const void *handle, std::size_t size, struct stat *) asm("__fhstat50");
int fhstatvfs1(const void *handle, std::size_t size, struct statvfs *,
               int flags) asm("__fhstatvfs190");
}

inline constexpr int MNT_WAIT = 1;   /* ask the volumes */
inline constexpr int MNT_NOWAIT = 2; /* what they said last */
