/*
 * Declares mapping memory and changing, locking or querying mappings, which work on whole pages.
 */
#pragma once

#include "abi/mman.h"
#include "abi/types.h"

#define MAP_ANONYMOUS MAP_ANON
/* Failure is all bits set and not null, so results of mmap() and mremap() must be compared with
   this. */
#define MAP_FAILED    (reinterpret_cast<void *>(-1))

extern "C" {
void *mmap(void *, std::size_t, int prot, int flags, int fd, off_t);
int munmap(void *, std::size_t);
int mprotect(void *, std::size_t, int prot);
int madvise(void *, std::size_t, int advice);
int msync(void *, std::size_t, int flags);
int mincore(void *, std::size_t, char *resident);
int mlock(const void *, std::size_t);
int munlock(const void *, std::size_t);
int mlockall(int flags);
int munlockall();
int minherit(void *, std::size_t, int inherit);
void *mremap(void *, std::size_t, void *to, std::size_t, int flags);
}
