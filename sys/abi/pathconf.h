/* What pathconf() is asked for. */
#pragma once

enum : int {
    PC_LINK_MAX = 1,
    PC_MAX_CANON = 2,
    PC_MAX_INPUT = 3,
    PC_NAME_MAX = 4,
    PC_PATH_MAX = 5,
    PC_PIPE_BUF = 6,
    PC_CHOWN_RESTRICTED = 7,
    PC_NO_TRUNC = 8,
    PC_VDISABLE = 9,
    PC_SYNC_IO = 10,
    PC_FILESIZEBITS = 11,
    PC_SYMLINK_MAX = 12,
    PC_2_SYMLINKS = 13,
    PC_ACL_EXTENDED = 14,
    PC_ON_DISK = 16, /* 3 for files on a disk */
    PC_ACL_NFS4 = 17,
};
