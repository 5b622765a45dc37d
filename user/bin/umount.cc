/* umount [-f] FOLDER...; -f also where files are in use or the disk is gone */
#include "each.h"
#include <string.h>
#include <sys/mount.h>

int main(int, char **paths)
{
    const options given(paths, "f", "umount [-f] FOLDER...");
    const int how = given[0] ? int{MNT_FORCE} : 0;
    return do_to_each(given, paths, [how](const char *path) { return unmount(path, how); });
}
