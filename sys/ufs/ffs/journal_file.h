/* A journal inside of its file system: a file in one piece, without a name. */
#pragma once

#include "vfs/mount/mount.h"

/* Where it lies, in bytes, and its inode. ENOSPC: there is no such piece. */
int wapbl_create_infs_log(mount *, std::uint64_t size, std::uint64_t *first, std::uint64_t *count,
                          std::uint64_t *inode);
void wapbl_remove_log(mount *);
