/* What mount() is given for the file systems of local disks. */
#pragma once

#include "kern/base/user_ptr.h"

struct ufs_mount_args {
    user_ptr<const char> fspec; /* the block device */
};
