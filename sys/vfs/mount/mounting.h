/* How file systems come and go. */
#pragma once

#include "kern/base/user_ptr.h"
#include "vfs/mount/mount.h"

enum : int {
    EXTATTR_CMD_START = 1,
    EXTATTR_CMD_STOP = 2,
};

/* Of `mnt_flag`: set only while an operation with the mount is under way. */
inline constexpr std::uint32_t MNT_OP_FLAGS = MNT_UPDATE | MNT_RELOAD | MNT_FORCE | MNT_GETARGS;
/* What an update may set and clear. */
inline constexpr std::uint32_t MNT_BASIC_FLAGS =
    MNT_RDONLY | MNT_SYNCHRONOUS | MNT_NOEXEC | MNT_NOSUID | MNT_NODEV | MNT_UNION | MNT_ASYNC |
    MNT_POSIX1EACLS | MNT_NOCOREDUMP | MNT_RELATIME | MNT_NFS4ACLS | MNT_DISCARD | MNT_EXTATTR |
    MNT_LOG | MNT_NOATIME | MNT_EXPUBLIC | MNT_SYMPERM | MNT_NODEVMTIME | MNT_SOFTDEP;

extern "C" {
/*
 * Mount a new file system on a directory, whose reference it takes over (the pointer is null
 * then). The reference to the type is used up in any case.
 */
int mount_domount(lwp *, vnode **, vfsops *, user_ptr<const char> path, std::uint32_t flags,
                  void *data, std::size_t *data_length);
int dounmount(mount *, int flags, lwp *); /* with a reference, which stays the caller's */
/* The same. EBUSY: another file system is mounted on one of its directories. Not even by force. */
int dounmount_unless_covered(mount *, int flags, lwp *);

void vfs_shutdown();
void vfs_sync_all(lwp *);
bool vfs_unmountall(lwp *);
bool vfs_unmountall1(lwp *, bool force, bool verbose); /* has any gone? */
bool vfs_unmount_forceone(lwp *);                      /* the newest */
}

void start_extattr(mount *);
