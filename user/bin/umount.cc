/* umount [-f] FOLDER|DEVICE...; -f also where files are in use or the disk is gone */
#include "each.h"
#include "streams.h"
#include <sys/mount.h>

static bool leads_to(const char *path, const char *other)
{
    struct stat one, two;
    return stat(path, &one) == 0 && stat(other, &two) == 0 && is_same_file(one, two);
}

/* Of a device, or where a link leads; otherwise the path itself. */
static const char *find_folder(const char *path)
{
    static statvfs mounted[32];

    for (int i = getvfsstat(mounted, sizeof(mounted), MNT_WAIT); i-- > 0;)
        if (leads_to(path, mounted[i].f_mntfromname) || leads_to(path, mounted[i].f_mntonname))
            return mounted[i].f_mntonname;
    return path;
}

int main(int, char **paths)
{
    const options given(paths, "f", "umount [-f] FOLDER|DEVICE...");
    const int how = given[0] ? int{MNT_FORCE} : 0;
    return do_to_each(given, paths, [how](const char *path) {
        if (unmount(path, how) == 0)
            return 0;
        return errno == EINVAL ? unmount(find_folder(path), how) : -1;
    });
}
