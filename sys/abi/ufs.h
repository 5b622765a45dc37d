/* What mount() is given for the file systems of local disks. */
#pragma once

#include "kern/base/user_ptr.h"

struct ufs_mount_args {
    user_ptr<const char> fspec; /* the block device */
};

/* Of a volume in the caller's memory. */
struct mfs_mount_args {
    user_ptr<const char> fspec; /* what the mount is said to come from */
    unsigned char export_info[108];
    user_ptr<char> base;
    std::uint32_t size;
};
static_assert(sizeof(mfs_mount_args) == 120);
