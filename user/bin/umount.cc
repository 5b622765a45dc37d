/* umount [-f] FOLDER...; -f also where files are in use or the disk is gone */
#include "each.h"
#include <string.h>
#include <sys/mount.h>

int main(int, char **paths)
{
    const bool force = options(paths, "f", "umount [-f] FOLDER...")[0];
    return do_to_each(
        paths, [force](const char *path) { return unmount(path, force ? int{MNT_FORCE} : 0); });
}
