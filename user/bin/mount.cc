/*
 * mount: what is mounted
 * mount [-ru] DEVICE FOLDER: read-only, or to change how it is mounted
 * mount [-r] ADDRESS:PATH FOLDER: from an NFS server
 */
#include "options.h"
#include "shown_name.h"
#include <errno.h>
#include <stdio.h>
#include <string.h>
#include <sys/mount.h>
#include <sys/nfs.h>
#include <sys/stat.h>

/* Servers are not asked, as they may be silent. */
static void ask_local(statvfs *fs)
{
    static statvfs now;

    if (!(fs->f_flag & MNT_LOCAL) || statvfs1(fs->f_mntonname, &now, MNT_NOWAIT) != 0 ||
        now.f_fsid != fs->f_fsid)
        return; /* a server's volume may hide it */
    if (statvfs1(fs->f_mntonname, &now, MNT_WAIT) == 0)
        *fs = now;
}

static int list()
{
    static statvfs mounted[32];
    const int count = getvfsstat(mounted, sizeof(mounted), MNT_NOWAIT);

    if (count == -1)
        err(1, "the list of volumes");
    for (int i = 0; i < count; i++) {
        statvfs &fs = mounted[i];
        ask_local(&fs);
        printf("%s on %s type %s%s: %llu of %llu KiB free\n", shown_name(fs.f_mntfromname).text(),
               shown_name(fs.f_mntonname).text(), fs.f_fstypename,
               fs.f_flag & MNT_RDONLY ? ", read-only" : "", fs.f_bfree * fs.f_frsize / 1024,
               fs.f_blocks * fs.f_frsize / 1024);
    }
    return 0;
}

static int mount_remote(const char *name, const char *folder, int flags)
{
    nfs_source source;
    if (find_nfs_source(name, &source) != 0) {
        if (errno == EINVAL)
            errx(1, "%s: not an address and a path", name);
        return -1;
    }
    return mount("nfs", folder, flags, &source.args, sizeof(source.args));
}

int main(int count, char **words)
{
    if (count == 1)
        return list();
    const options given(words, "ru", "mount [-ru] DEVICE|ADDRESS:PATH FOLDER");
    int flags = 0;
    if (given['r'])
        flags |= MNT_RDONLY;
    if (given['u'])
        flags |= MNT_UPDATE;
    given.need(count_words(words) == 3);
    words++;
    const bool remote = words[0][0] != '/' && strchr(words[0], ':');
    /* What should have been mounted must not be looked for in the folder below. */
    struct stat status;
    if (!remote && (stat(words[0], &status) != 0 || (status.st_mode & S_IFMT) != S_IFBLK))
        errx(1, "%s: not a disk", words[0]);
    if ((remote ? mount_remote : mount_volume)(words[0], words[1], flags) != 0)
        err(1, "%s on %s", words[0], words[1]);
    return 0;
}
