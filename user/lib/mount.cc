#include <err.h>
#include <errno.h>
#include <sys/mount.h>

int mount_volume(const char *device, const char *folder, int flags)
{
    ufs_mount_args arguments = {as_user_ptr(device)};
    if (mount("ffs", folder, flags | MNT_LOG, &arguments, sizeof(arguments)) == 0)
        return 0;
    const int reason = errno;
    if (reason == ENXIO || reason == ENODEV)
        return -1; /* a disk that comes a moment later would do without its journal, too */
    if (mount("ffs", folder, flags, &arguments, sizeof(arguments)) != 0)
        return -1;
    errno = reason;
    warn("%s has no journal", folder);
    return 0;
}
