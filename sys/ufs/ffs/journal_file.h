/* A journal inside of its file system: a file in one piece, without a name. */
#pragma once

#include "vfs/mount/mount.h"

struct log_file {
    std::uint64_t first, size; /* in bytes */
    ino_t inode;
};

/* As long as wanted or, if the volume has no such piece, as there is one. ENOSPC: below `least`. */
int wapbl_create_infs_log(mount *, std::uint64_t wanted, std::uint64_t least, log_file *);
void wapbl_remove_log(mount *);
