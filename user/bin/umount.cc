/* umount [-f] FOLDER|DEVICE...; -f also where files are in use or the disk is gone */
#include "each.h"
#include "streams.h"
#include <sys/mount.h>

static bool leads_to(const char *path, const struct stat &other)
{
    struct stat status;
    return stat(path, &status) == 0 && is_same_file(status, other);
}

/*
 * Of a device, or where a link leads; otherwise the path itself. No volume is asked but the one
 * that the path leads to: others may be on a silent server.
 */
static const char *find_folder(const char *path)
{
    static statvfs mounted[32];
    struct stat status;

    if (stat(path, &status) != 0)
        return path;
    for (int i = getvfsstat(mounted, sizeof(mounted), MNT_NOWAIT); i-- > 0;) {
        const statvfs &fs = mounted[i];
        if ((status.st_mode & S_IFMT) == S_IFBLK
                ? fs.f_flag & MNT_LOCAL && leads_to(fs.f_mntfromname, status)
                : std::uint32_t(fs.f_fsidx.val[0]) == status.st_dev &&
                      leads_to(fs.f_mntonname, status))
            return fs.f_mntonname;
    }
    return path;
}

int main(int, char **paths)
{
    const options given(paths, "f", "umount [-f] FOLDER|DEVICE...");
    const int how = given['f'] ? int{MNT_FORCE} : 0;
    return do_to_each(given, paths, [how](const char *path) {
        if (unmount(path, how) == 0)
            return 0;
        return errno == EINVAL ? unmount(find_folder(path), how) : -1;
    });
}
